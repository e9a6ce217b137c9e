#include "inklimit/tone_curves.h"

#include <algorithm>
#include <cmath>
#include <ranges>

#include "cgats/ramps.h"
#include "inklimit/fitted_curve.h"
#include "platform/colour/cie.h"
#include "platform/colour/labspace.h"
#include "platform/curves/end_with_solid.h"

namespace {

constexpr std::size_t kBlack = 3, kFewestPoints = 3;
constexpr int kCurvePoints = 100;

// How far each patch is from the paper, seen on it, as a share of the farthest one: x. Its ink: y. Both 0
// to 1.
std::vector<CurvePoint> MeasureRamp(const std::vector<Ramps::Patch>& ramp,
                                    const std::array<double, 3>& paper) {
  std::array<double, 3> white;
  TLabSpace(WhiteOfD50()).LabToXYZ(paper, white);
  std::vector<CurvePoint> points{{0, 0}};
  for (const auto& [amount, lab] : ramp) {
    std::array<double, 3> onPaper;
    TLabSpace::LabToLab(WhiteOfD50(), white, lab, onPaper);
    points.push_back({std::hypot(onPaper[0] - 100, onPaper[1], onPaper[2]), std::min(amount / 100, 1.0)});
  }
  const double farthest = std::ranges::max(points, {}, &CurvePoint::x).x;
  for (CurvePoint& point : points) point.x /= farthest;
  return points;
}

// Leaves points that rise, so that they have an inverse. False when too many don't.
bool CleanUp(std::vector<CurvePoint>& points) {
  constexpr int kMostRounds = 19;
  constexpr double kLeastRise = 0.005, kLeastRiseAtLast = 0.006;
  const auto findFlat = [&points](double least) {
    return std::ranges::adjacent_find(
        points, [least](const CurvePoint& a, const CurvePoint& b) { return b.x - a.x < least; });
  };
  for (int round = 0;; ++round) {
    const auto flat = findFlat(kLeastRise);
    if (flat == points.end()) break;
    if (round == kMostRounds || points.size() < kFewestPoints) return false;
    // At the end more ink adds nothing: the curve stops before it.
    const bool isEnd = points.end() - flat == 2;
    points.erase(isEnd ? flat : flat + 1, flat + 2);
  }
  for (auto flat = findFlat(kLeastRiseAtLast); flat != points.end(); flat = findFlat(kLeastRiseAtLast))
    points.erase(points.end() - flat == 2 ? flat : flat + 1);
  return points.size() >= kFewestPoints;
}

// Nothing when the ramp can't be used.
std::optional<std::vector<double>> FindCurve(std::vector<CurvePoint> points) {
  // A first tint stronger than the solid: these are no tints of one ink.
  if (points[1].x > points.back().x) return std::nullopt;
  points.erase(std::ranges::max_element(points, {}, &CurvePoint::x) + 1, points.end());
  if (!CleanUp(points)) return std::nullopt;

  constexpr int kSamples = 400;
  const auto inverse = FitAndSampleCurve(points, kSamples, 100);
  if (!inverse) return std::nullopt;
  std::vector<double> curve;
  for (int i = 0; i < kCurvePoints; ++i) {
    constexpr double kSnap = 0.3;  // to no ink and to solid
    const double place = i * (kSamples - 1.0) / (kCurvePoints - 1);
    const auto before = std::min<std::size_t>(place, kSamples - 2);
    const double value = std::lerp((*inverse)[before], (*inverse)[before + 1], place - before);
    const double snapped = value < kSnap ? 0 : value > 100 - kSnap ? 100 : value;
    curve.push_back(curve.empty() ? snapped : std::max(snapped, curve.back()));
  }
  return curve;
}

}  // namespace

std::optional<ToneCurves> FindToneCurves(const Ramps& ramps, SolidBlack solidBlack) {
  ToneCurves curves;
  for (const auto& ramp : ramps.inks) {
    auto curve = FindCurve(MeasureRamp(ramp, ramps.paper));
    if (!curve) return std::nullopt;
    curves.inks.push_back(*std::move(curve));
  }
  if (solidBlack == SolidBlack::full) EndWithSolid(curves.inks[kBlack]);
  curves.reference = FindReferenceInk(curves.inks);
  return curves;
}

int FindReferenceInk(const std::vector<std::vector<double>>& curves) {
  const auto end = [](const std::vector<double>& curve) { return curve.back(); };
  return static_cast<int>(std::ranges::max_element(curves, {}, end) - curves.begin());
}

std::vector<double> JoinCurves(const std::vector<std::vector<double>>& curves) {
  std::vector<double> values;
  for (const auto& curve : curves) values.insert(values.end(), curve.begin(), curve.end());
  return values;
}
