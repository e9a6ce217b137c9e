#include "devicelink/black/tproc_link_gcr_par.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "platform/text/fold.h"

namespace {

// Closer values of ink saving count as the same.
constexpr double kTolerance = 0.01;

double Fraction(double value) { return std::clamp(value, 0.0, 1.0); }

TProcLinkGCRParClassic::Values WithinRange(TProcLinkGCRParClassic::Values values) {
  values.strength = std::max(values.strength, 0.0);
  values.start = Fraction(values.start);
  values.maxK = Fraction(values.maxK);
  values.ucrSelection = std::clamp(values.ucrSelection, 0.0, 10'000.0);
  std::ranges::transform(values.keep, values.keep.begin(), Fraction);
  std::ranges::transform(values.breaks, values.breaks.begin(), Fraction);
  std::ranges::transform(values.endCMY, values.endCMY.begin(), Fraction);
  return values;
}

TProcLinkGCRParInkSave::Values WithinRange(TProcLinkGCRParInkSave::Values values) {
  for (double* value : {&values.start, &values.maxK, &values.range, &values.tac}) *value = Fraction(*value);
  return values;
}

}  // namespace

std::shared_ptr<const TProcLinkGCRPar> TProcLinkGCRPar::NewDefault(GCRFlags flags) {
  return std::shared_ptr<const TProcLinkGCRPar>(new TProcLinkGCRPar(Kind::None, {}, flags));
}

bool TProcLinkGCRPar::IsEqual(const TProcLinkGCRPar& other) const {
  if (GetSingleColorBlack() != other.GetSingleColorBlack() ||
      GetUseSmoothBlack() != other.GetUseSmoothBlack() || IsEmpty() != other.IsEmpty())
    return false;
  if (kind_ != other.kind_) return IsEmpty();
  return (IsEmpty() || EqualsCi(name_, other.name_)) && HasValuesOf(other);
}

double TProcLinkGCRPar::GetVersion() const {
  if (kind_ == Kind::Preset) return 3;
  if (kind_ == Kind::InkSaving) return 2;
  if (GetUseSmoothBlack()) return 1.2;
  return GetSingleColorBlack() ? 1.1 : 1;
}

int TProcLinkGCRPar::GetMinimumBuild() const {
  const double version = GetVersion();
  if (version >= 3) return 26200;
  if (version >= 1.2) return 1202;
  return version >= 1.1 ? 711 : 76;
}

TProcLinkGCRParClassic::TProcLinkGCRParClassic(std::string name, const Values& values, GCRFlags flags)
    : TProcLinkGCRPar(Kind::Classic, std::move(name), flags), values_(WithinRange(values)) {}

double TProcLinkGCRParClassic::GetMostInk() const {
  constexpr double kNoEnd = 0.001;
  const auto& end = values_.endCMY;
  if (end[0] <= kNoEnd) return TProcLinkGCRPar::GetMostInk();
  return 4 - values_.maxK - std::accumulate(end.begin(), end.end(), 0.0);
}

double TProcLinkGCRParClassic::BlackOfGrey(double grey) const {
  if (IsEmpty()) return 0;
  const double start = 1 - values_.start, most = 1 - values_.maxK;
  const double keep = std::max(1 - values_.keep[0], start), end = 1 - values_.breaks[0];
  const double straight = values_.strength * (std::min(grey, keep) - start);
  const double last = end > keep ? std::clamp((grey - keep) / (end - keep), 0.0, 1.0) : 0;
  return std::clamp(std::lerp(straight, most, last), 0.0, most);
}

bool TProcLinkGCRParClassic::HasValuesOf(const TProcLinkGCRPar& other) const {
  return values_ == static_cast<const TProcLinkGCRParClassic&>(other).values_;
}

TProcLinkGCRParInkSave::TProcLinkGCRParInkSave(std::string name, const Values& values, bool singleColorBlack)
    : TProcLinkGCRPar(Kind::InkSaving, std::move(name),
                      {.smoothBlack = true, .singleColorBlack = singleColorBlack}),
      values_(WithinRange(values)) {}

double TProcLinkGCRParInkSave::GetMostInk() const {
  return values_.tac > 0 ? 4 * (1 - values_.tac) : TProcLinkGCRPar::GetMostInk();
}

bool TProcLinkGCRParInkSave::IsEmpty() const {
  return values_.start == 0 && values_.maxK == 0 && std::abs(values_.range - 0.5) <= kTolerance &&
         values_.tac == 0;
}

bool TProcLinkGCRParInkSave::HasValuesOf(const TProcLinkGCRPar& other) const {
  const Values& theirs = static_cast<const TProcLinkGCRParInkSave&>(other).values_;
  const auto isNear = [](double a, double b) { return std::abs(a - b) <= kTolerance; };
  return values_.mode == theirs.mode && isNear(values_.start, theirs.start) &&
         isNear(values_.maxK, theirs.maxK) && isNear(values_.range, theirs.range) &&
         isNear(values_.tac, theirs.tac);
}
