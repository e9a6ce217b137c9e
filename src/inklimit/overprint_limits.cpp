/*
 * Finds in a measured chart how far each combination of inks goes before more ink stops adding
 * chroma or darkness. For each black and combination FindReach has FindSeries collect the Lab
 * values from solid down to the lowest level, and FindReachOf look for the knee in them. One
 * missing patch ends the search without a result, so a reach is never handed out half filled.
 */
#include "inklimit/overprint_limits.h"

#include <Eigen/Dense>
#include <cmath>
#include <utility>
#include <vector>

#include "platform/colour/tcgats.h"

namespace {

constexpr int kBlackPlace = 3;
constexpr std::size_t kLevels = kOverprintLevels.size();

using Series = Eigen::Matrix<double, kLevels, 3>;  // the Lab at each level

// The first match counts. An exact patch of the next level isn't taken by mistake: half inks may
// differ by only 1, as 50 and 49 do, but the full ink of the combination differs by 2 or more.
std::optional<std::size_t> FindPatch(const TCgats& chart, std::span<const double> wanted) {
  constexpr double kTolerance = 1;  // percent
  for (int sample = 0; sample < chart.GetNrSamples(); ++sample)
    if (std::ranges::equal(chart.GetCoordinates(sample), wanted,
                           [](double a, double b) { return std::abs(a - b) <= kTolerance; }))
      return sample;
  return std::nullopt;
}

// Nothing when a patch is missing.
std::optional<Series> FindSeries(const TCgats& chart, std::span<const int> places,
                                 const std::array<double, 3>& overprint, double black) {
  Series series;
  for (std::size_t level = 0; level < kLevels; ++level) {
    std::vector<double> wanted;
    // Black keeps its amount at every level. With places {3, 0, 1, 2, -1}, overprint {50, 100,
    // 100} and black 60, level 80 asks for {60, 40, 80, 80, 0}.
    for (const int place : places)
      wanted.push_back(place < 0              ? 0
                       : place == kBlackPlace ? black
                                              : overprint[place] * kOverprintLevels[level] / 100);
    const auto sample = FindPatch(chart, wanted);
    if (!sample) return std::nullopt;
    const auto lab = chart.GetLab(static_cast<int>(*sample));
    series.row(level) << lab[0], lab[1], lab[2];
  }
  // A value that is not a number would fail the comparisons in FindKnee unnoticed, so it counts as
  // a missing patch.
  if (!series.allFinite()) return std::nullopt;
  return series;
}

// The same without noise: on a parabola.
Series Smooth(const Series& series) {
  // Multiplying by this matrix fits a parabola over the level by least squares and returns its
  // values, for L, a and b at once. It depends on the levels alone, so it is built once.
  static const Eigen::Matrix<double, kLevels, kLevels> toParabola = [] {
    Eigen::Matrix<double, kLevels, 3> powers;
    for (std::size_t level = 0; level < kLevels; ++level) {
      const double x = kOverprintLevels[level] / 100;
      powers.row(level) << 1, x, x * x;
    }
    // The explicit matrix type computes the product now. A returned Eigen expression would still
    // refer to `powers`, which ends with the lambda.
    return Eigen::Matrix<double, kLevels, kLevels>(powers * (powers.transpose() * powers).inverse() *
                                                   powers.transpose());
  }();
  return toParabola * series;
}

Eigen::Vector<double, kLevels> ChromaOf(const Series& series) {
  return series.rightCols<2>().rowwise().norm();
}
Eigen::Vector<double, kLevels> DarknessOf(const Series& series) {
  return Eigen::Vector<double, kLevels>::Constant(100) - series.col(0);
}

// The last level at which less ink still gives `step` more than all levels before it. Without `step` at all
// the last one counts.
struct Knee {
  std::size_t level;
  double highest;
};
// Level 0 is the solid, and higher levels have less ink. Strengths 50, 51, 53, 54 with step 2 give
// level 2: 51 isn't above 52, 53 is, and 54 isn't above 55. If the solid has no more than `least`,
// the search starts from 0.
Knee FindKnee(const Eigen::Vector<double, kLevels>& strengths, double step, double least) {
  Knee knee = strengths[0] > least ? Knee{0, strengths[0]} : Knee{kLevels - 1, 0};
  for (std::size_t level = 1; level < kLevels; ++level)
    if (strengths[level] > knee.highest + step) knee = {level, strengths[level]};
  return knee;
}

double FindReachOf(const Series& series, std::size_t overprint) {
  constexpr double kChromaStep = 2, kDarknessStep = 1, kColourful = 25;
  const Knee chroma = FindKnee(ChromaOf(series), kChromaStep, kChromaStep);
  const Knee darkness = FindKnee(DarknessOf(series), kDarknessStep, kDarknessStep);

  const bool byChroma = overprint < kAllThreeInks || chroma.highest > kColourful;
  // While no lighter level is darker than the solid by a step, a chroma knee at 96 % or below
  // doesn't count and the solid stays. A knee at 98 % is still taken.
  const std::size_t level = !byChroma                                 ? darkness.level
                            : darkness.level == 0 && chroma.level > 1 ? 0
                                                                      : chroma.level;
  // A single noisy patch is no limit.
  const Series smooth = Smooth(series);
  const auto strengths = byChroma ? ChromaOf(smooth) : DarknessOf(smooth);
  const double step = byChroma ? kChromaStep : kDarknessStep;
  // The smoothed curve must confirm at least half a step over the solid. A chroma knee at 92 %
  // with 60 at the solid gives 0.92 if the curve has 62 there, but 1 if it has 60.4.
  return strengths[level] - strengths[0] >= step / 2 ? kOverprintLevels[level] / 100 : 1;
}

}  // namespace

std::optional<MeasuredReach> FindReach(const TCgats& chart, std::span<const int> places) {
  if (chart.GetErrorCode() != 0 || !chart.ContainsLab() ||
      std::cmp_not_equal(chart.GetNrProcessColors(), places.size()))
    return std::nullopt;
  MeasuredReach reach;
  for (std::size_t black = 0; black < kOverprintBlacks.size(); ++black)
    for (std::size_t overprint = 0; overprint < kOverprints.size(); ++overprint) {
      const auto series = FindSeries(chart, places, kOverprints[overprint], kOverprintBlacks[black]);
      if (!series) return std::nullopt;
      // LimitSurface relies on this order, combination before black: it takes one black out of
      // every row.
      reach[overprint][black] = FindReachOf(*series, overprint);
    }
  return reach;
}
