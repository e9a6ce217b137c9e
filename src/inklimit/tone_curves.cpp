/*
 * Turns measured ramps into curves that tell how much ink gives an evenly rising strength. Each
 * ramp becomes tones with their distance from the paper, joined with those of a former run if one
 * is given. The tones are cut at the end of the ink, cleaned, inverted by a fit and resampled to
 * 100 values. A single ink that fails leaves no curves at all.
 */
#include "inklimit/tone_curves.h"

#include <algorithm>
#include <cmath>

#include "cgats/ramps.h"
#include "inklimit/fitted_curve.h"
#include "inklimit/ink_end.h"
#include "platform/colour/cie.h"
#include "platform/colour/labspace.h"
#include "platform/curves/end_with_solid.h"

namespace {

constexpr std::size_t kBlack = 3, kFewestPoints = 3;
constexpr int kCurvePoints = 100;

// How far each patch is from the paper, seen on it. From the paper on.
std::vector<Tone> MeasureRamp(const Ramps& ramps, std::size_t ink) {
  std::array<double, 3> white;
  TLabSpace(WhiteOfD50()).LabToXYZ(ramps.paper, white);
  std::vector<Tone> tones{{0, 0}};
  for (const auto& [amount, lab, isSure] : ramps.inks[ink]) {
    std::array<double, 3> onPaper;
    TLabSpace::LabToLab(WhiteOfD50(), white, lab, onPaper);
    // Seen on itself the paper has L 100 and no a or b, so a patch at 60, 30, 0 has the strength
    // hypot(-40, 30, 0) = 50.
    tones.push_back({amount, std::hypot(onPaper[0] - 100, onPaper[1], onPaper[2]), isSure});
  }
  return tones;
}

// Leaves tones up to the last one that rise, as shares of it, so that they have an inverse. Nothing when too
// many don't.
std::optional<std::vector<CurvePoint>> CleanUp(const std::vector<Tone>& tones) {
  constexpr std::size_t kMostFlat = 19;
  constexpr double kLeastRise = 0.006;
  const Tone& end = tones.back();
  std::vector<CurvePoint> points;
  for (const Tone& tone : tones) {
    const CurvePoint point{tone.strength / end.strength, tone.amount / 100};
    // Compares with the last tone kept, not the last one read: of the shares 0.5, 0.503 and 0.51
    // the second goes. The end fails the test too, as it is added below.
    if (points.empty() || (point.x - points.back().x >= kLeastRise && 1 - point.x >= kLeastRise))
      points.push_back(point);
  }
  points.push_back({1, end.amount / 100});
  if (points.size() < kFewestPoints || tones.size() - points.size() > kMostFlat) return std::nullopt;
  return points;
}

// Nothing when the ramp can't be used.
std::optional<std::vector<double>> FindCurve(std::vector<Tone> tones) {
  // A first tint stronger than the solid: these are no tints of one ink.
  if (tones[1].strength > tones.back().strength) return std::nullopt;
  const Tone end = FindInkEnd(std::span(tones).subspan(1));
  // CleanUp takes the last tone as the whole, so the end has to stand behind all smaller amounts.
  std::erase_if(tones, [&](const Tone& tone) { return tone.amount >= end.amount; });
  tones.push_back(end);
  const auto points = CleanUp(tones);
  if (!points) return std::nullopt;

  constexpr int kSamples = 400;
  const auto inverse = FitAndSampleCurve(*points, kSamples, 100);
  if (!inverse) return std::nullopt;
  std::vector<double> curve;
  for (int i = 0; i < kCurvePoints; ++i) {
    constexpr double kSnap = 0.3;  // to no ink and to solid
    const double place = i * (kSamples - 1.0) / (kCurvePoints - 1);
    // Stops one sample early so that the next one exists: for i = 99 the place is 399, which is
    // sample 398 with a fraction of 1.
    const auto before = std::min<std::size_t>(place, kSamples - 2);
    const double value = std::lerp((*inverse)[before], (*inverse)[before + 1], place - before);
    const double snapped = value < kSnap ? 0 : value > 100 - kSnap ? 100 : value;
    // A dip in the fit is levelled out, so the curve never falls.
    curve.push_back(curve.empty() ? snapped : std::max(snapped, curve.back()));
  }
  return curve;
}

}  // namespace

std::optional<ToneCurves> FindToneCurves(const Ramps& ramps, SolidBlack solidBlack, const Ramps* before) {
  ToneCurves curves;
  for (std::size_t ink = 0; ink < ramps.inks.size(); ++ink) {
    const std::vector<Tone> tones = MeasureRamp(ramps, ink);
    auto curve = FindCurve(before ? JoinTones(tones, MeasureRamp(*before, ink)) : tones);
    if (!curve) return std::nullopt;
    curves.inks.push_back(*std::move(curve));
  }
  // Has to come before the search for the reference ink, which compares last values.
  if (solidBlack == SolidBlack::full) EndWithSolid(curves.inks[kBlack]);
  curves.reference = FindReferenceInk(curves.inks);
  return curves;
}

int FindReferenceInk(const std::vector<std::vector<double>>& curves) {
  const auto end = [](const std::vector<double>& curve) { return curve.back(); };
  // Of equal ends the first wins.
  return static_cast<int>(std::ranges::max_element(curves, {}, end) - curves.begin());
}

std::vector<double> JoinCurves(const std::vector<std::vector<double>>& curves) {
  std::vector<double> values;
  for (const auto& curve : curves) values.insert(values.end(), curve.begin(), curve.end());
  return values;
}
