#include "devicelink/table/table_resolution.h"

#include <algorithm>
#include <array>

#include "devicelink/table/table_sampling.h"
#include "library/tconfig.h"
#include "platform/text/fold.h"

namespace {

constexpr TQor::Resolution kStored{2};
constexpr std::array kAccurate{TQor::Resolution{1}, TQor::Resolution{5}};

// With these, a photograph differs by some tenths of delta E from what single colours give, and a table is
// made in some milliseconds.
constexpr int kPoints[]{0, 256, 86, 33, 16};
// With these, by a quarter less. More for four inputs would leave the cache and take half as long again.
constexpr int kAccuratePoints[]{0, 256, 86, 52, 16};
// More of them would need gigabytes.
constexpr int kMostPoints = 65;

bool IsAccurate(const TProcLinkPar& par) { return std::ranges::count(kAccurate, par.resolution) > 0; }

const Settings::TablePoints& FindSettings(TProc& source, TProc& destination) {
  const int inks = source.GetNrInks(), printed = destination.GetNrInks();
  if (EqualsCi(destination.GetType(), "mon"))
    return inks > 4 ? Settings::kScreen6 : inks == 4 ? Settings::kScreen4 : Settings::kScreen3;
  if (inks > 4) return destination.IsICCProc() ? Settings::kProfile6 : Settings::kPrint6;
  const bool areCMYK = inks == 4 && printed == 4 && source.GetKInk() >= 0 && destination.GetKInk() >= 0;
  return !areCMYK && (inks == 4 || printed == 4) ? Settings::kPrint4 : Settings::kPrint3;
}

// 0 for the usual number.
int GetPointsOfSettings(const TProcLinkPar& par) {
  if (par.resolution == kStored) return 0;
  const auto& [fast, accurate] = FindSettings(*par.source, *par.destination);
  return GetSetting(*par.GetLibrary(), IsAccurate(par) ? accurate : fast);
}

}  // namespace

int GetTablePoints(const TProcLinkPar& par, int inputs) {
  const int told = inputs < 3 ? 0 : GetPointsOfSettings(par);
  return told ? std::clamp(told, 2, kMostPoints) : (IsAccurate(par) ? kAccuratePoints : kPoints)[inputs];
}

TableLayout GetTableLayout(const TProcLinkPar& par) {
  return {.points = GetTablePoints(par, par.source->GetNrInks()), .scale = GetInputScale(par)};
}

int GetManyInkTablePoints(const TProcLinkPar& par, int usual, int most) {
  const int told = par.source->IsInkProc() ? 0 : GetPointsOfSettings(par);
  return told ? std::clamp(told, 2, most) : usual;
}
