/*
 * Turns the values of a set into limits of ink and the black of greys, compares sets, and writes
 * the values of two kinds as text and back. Classic and ink-saving values are brought into range
 * once, in the constructor, so later calculations rely on that; those of presets stay raw and are
 * limited where they are used. Comparing starts in the base class, which hands over to HasValuesOf
 * only after the kinds have turned out equal.
 */
#include "devicelink/black/tproc_link_gcr_par.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <tuple>
#include <type_traits>
#include <vector>

#include "platform/text/fold.h"
#include "platform/text/numbers.h"

namespace {

// Closer values of ink saving count as the same.
constexpr double kTolerance = 0.01;

double Fraction(double value) { return std::clamp(value, 0.0, 1.0); }

// Strength alone has no upper limit. BlackOfGrey counts on the fractions being within 0 to 1: its
// last clamp needs an upper bound that is not below 0.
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

// Presets keep any number, so the limits are applied here: 130 gives 1.0 and -5 gives 0.
double OfPercent(int percent) { return std::clamp(percent, 0, 100) / 100.0; }

// ---- values as text ----

// In the order of the text.
auto FieldsOf(auto& values) {
  // The tie holds references, so one list serves both AsText and Read. A changed order would give
  // the numbers of stored texts to other fields.
  if constexpr (std::is_same_v<std::remove_cvref_t<decltype(values)>, TProcLinkGCRParPreset::Values>)
    return std::tie(values.totalInkCoverage, values.blackStart, values.maxBlack, values.blackCurve,
                    values.blackWidth, values.fullBlackSeparation, values.useIntelligentBlack,
                    values.keepSingleColorBlack);
  else
    return std::tie(values.mode, values.start, values.maxK, values.range, values.tac);
}

// Flags and modes become numbers too: the defaults of a preset give 400, 30, 100, 4, 50, 0, 1 and
// 1.
std::string AsText(const auto& values) {
  const auto numbers = std::apply(
      [](const auto&... field) { return std::vector{static_cast<double>(field)...}; }, FieldsOf(values));
  return str_itemstr_from_double(numbers);
}

// False when one is missing.
bool Read(std::string_view text, auto& values) {
  const auto read = [&](auto& field) {
    using Field = std::remove_cvref_t<decltype(field)>;
    const auto number = ScanNumber<std::conditional_t<std::is_floating_point_v<Field>, double, int>>(text);
    if (number) field = static_cast<Field>(*number);
    return number.has_value();
  };
  // Goes from left to right and stops at the first missing number. The fields before it are
  // changed by then, so the values are of no use after false.
  return std::apply([&](auto&... field) { return (read(field) && ...); }, FieldsOf(values));
}

}  // namespace

std::shared_ptr<const TProcLinkGCRPar> TProcLinkGCRPar::FromValuesText(Kind kind, std::string_view text,
                                                                       std::string name, GCRFlags flags) {
  // The kind is tested before the text is read. The smoothBlack flag isn't passed on, as the
  // constructor of ink saving sets it itself.
  if (TProcLinkGCRParInkSave::Values values; kind == Kind::InkSaving && Read(text, values))
    return std::make_shared<TProcLinkGCRParInkSave>(std::move(name), values, flags.singleColorBlack);
  if (TProcLinkGCRParPreset::Values values; kind == Kind::Preset && Read(text, values))
    return std::make_shared<TProcLinkGCRParPreset>(std::move(name), values, flags);
  return nullptr;
}

std::shared_ptr<const TProcLinkGCRPar> TProcLinkGCRPar::NewDefault(GCRFlags flags) {
  // std::make_shared can't reach the protected constructor.
  return std::shared_ptr<const TProcLinkGCRPar>(new TProcLinkGCRPar(Kind::None, {}, flags));
}

bool TProcLinkGCRPar::IsEqual(const TProcLinkGCRPar& other) const {
  return GetSingleColorBlack() == other.GetSingleColorBlack() &&
         GetUseSmoothBlack() == other.GetUseSmoothBlack() && IsSameSet(other);
}

bool TProcLinkGCRPar::IsSameSet(const TProcLinkGCRPar& other) const {
  if (IsEmpty() != other.IsEmpty()) return false;
  // Here both are empty or neither is. Empty sets of different kinds are the same, such as
  // NewDefault and a classic set of zeros. This must come before HasValuesOf, which casts without
  // a check.
  if (kind_ != other.kind_) return IsEmpty();
  return (IsEmpty() || EqualsCi(name_, other.name_)) && HasValuesOf(other);
}

double TProcLinkGCRPar::GetVersion() const {
  // The kind goes before the flags: ink saving always has smooth black and would otherwise end as
  // 1.2.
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
  // The first end alone decides whether there is a limit. Else the amounts 1 - value of all four
  // inks are added: maxK 0.1 with ends of 0.4, 0.3 and 0.3 gives 4 - 0.1 - 1.0 = 2.9.
  if (end[0] <= kNoEnd) return TProcLinkGCRPar::GetMostInk();
  return 4 - values_.maxK - std::accumulate(end.begin(), end.end(), 0.0);
}

double TProcLinkGCRParClassic::BlackOfGrey(double grey) const {
  if (IsEmpty()) return 0;
  // From here on these are amounts, 1 for solid. Black grows by strength from start to keep, then
  // runs on to the most at end. With strength 1, start 0.2, keep 0.5, end 1 and most 0.9, a grey
  // of 0.5 gets 0.3, one of 0.75 gets 0.6 and one of 1 gets 0.9.
  const double start = 1 - values_.start, most = 1 - values_.maxK;
  const double keep = std::max(1 - values_.keep[0], start), end = 1 - values_.breaks[0];
  const double straight = values_.strength * (std::min(grey, keep) - start);
  // Without room between keep and end there is no second part, and no division by zero.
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
  // A tac of 0.25 gives 4 * 0.75 = 3, which is 300 %.
  return values_.tac > 0 ? 4 * (1 - values_.tac) : TProcLinkGCRPar::GetMostInk();
}

bool TProcLinkGCRParInkSave::IsEmpty() const {
  return values_.start == 0 && values_.maxK == 0 && std::abs(values_.range - 0.5) <= kTolerance &&
         values_.tac == 0;
}

bool TProcLinkGCRParInkSave::HasValuesOf(const TProcLinkGCRPar& other) const {
  const Values& theirs = static_cast<const TProcLinkGCRParInkSave&>(other).values_;
  // Nearness doesn't carry over: 0.300 is near 0.308 and that is near 0.316, but the first and the
  // last differ. So it can't serve as the order or key of a container.
  const auto isNear = [](double a, double b) { return std::abs(a - b) <= kTolerance; };
  return values_.mode == theirs.mode && isNear(values_.start, theirs.start) &&
         isNear(values_.maxK, theirs.maxK) && isNear(values_.range, theirs.range) &&
         isNear(values_.tac, theirs.tac);
}

std::string TProcLinkGCRParInkSave::GetValuesText() const { return AsText(values_); }

// An empty preset has a maxBlack of 0, which would otherwise come out as 1, no black at all.
double TProcLinkGCRParPreset::GetMaxK() const { return IsEmpty() ? 0 : 1 - OfPercent(values_.maxBlack); }

double TProcLinkGCRParPreset::GetMostInk() const {
  constexpr int kAnyCoverage = 400;
  const int percent = values_.totalInkCoverage;
  return percent > 0 && percent < kAnyCoverage ? percent / 100.0 : TProcLinkGCRPar::GetMostInk();
}

// The defaults as a whole have always left black to the press.
bool TProcLinkGCRParPreset::AsksForBlack() const {
  // Curve, width and the flags don't count here: a preset that differs from the defaults in those
  // alone still asks for no black.
  const bool isDefault =
      values_.blackStart == Values().blackStart && GetMaxK() == 0 && std::isinf(GetMostInk());
  return !IsEmpty() && !isDefault;
}

double TProcLinkGCRParPreset::BlackOfGrey(double grey) const {
  const double start = OfPercent(values_.blackStart);
  if (!AsksForBlack() || grey <= start) return 0;
  // Reaches maxBlack at a grey of 1. With a start of 30 and a maxBlack of 80, a grey of 0.65 gets
  // 0.8 * 0.35 / 0.7 = 0.4.
  return OfPercent(values_.maxBlack) * (grey - start) / (1 - start);
}

std::string TProcLinkGCRParPreset::GetValuesText() const { return AsText(values_); }

bool TProcLinkGCRParPreset::HasValuesOf(const TProcLinkGCRPar& other) const {
  // Compares the raw numbers, so a maxBlack of 100 and one of 120 differ although they give the
  // same black.
  return values_ == static_cast<const TProcLinkGCRParPreset&>(other).values_;
}
