#include <algorithm>

#include "colourdb/patch_grid.h"

namespace {

// Grades are percent: 100 for a sample in the series. Those that are much worse than the best one fade out.
// When even that is near 0, all do, so that samples without any series are no step away.
void TurnGradesIntoWeights(std::span<double> grades, double best) {
  constexpr double kFarAway = 10;
  const double upper = std::max(best - std::min(10.0, (100 - best) * 0.5), 0.0);
  const double lower = ((100 - best) * 0.5 * upper + upper * best) / 100;
  double sum = 0;
  for (double& grade : grades) {
    if (grade <= lower)
      grade = 0;
    else if (grade <= upper)
      grade = upper * (grade - lower) / (upper - lower);
    sum += grade;
  }
  const double share = std::min(1.0, best / kFarAway);
  for (double& grade : grades) grade *= share / sum;
}

}  // namespace

std::vector<double> TProcDataStructure::GetSeriesWeights8(std::span<const std::uint8_t* const> planes,
                                                          std::size_t count) const {
  // What each sample has of inks that a series lacks, and lacks of those that it prints fully.
  const std::size_t candidates = CountMixedSeries();
  std::vector<std::uint16_t> distances(candidates * count);
  for (std::size_t series = 0; series < candidates; ++series) {
    std::uint16_t* const distance = &distances[series * count];
    for (int ink = 0; ink < inks_; ++ink) {
      const int key = series_[series].keys[ink];
      const std::uint8_t* const plane = planes[ink];
      if (key > kAbsent) continue;
      const std::uint8_t flip = key == kSolid ? 255 : 0;
      for (std::size_t i = 0; i < count; ++i)
        distance[i] = static_cast<std::uint16_t>(distance[i] + (plane[i] ^ flip));
    }
  }

  std::vector<double> weights(series_.size() * count), grades(candidates);
  for (std::size_t i = 0; i < count; ++i) {
    std::size_t nearest = 0;
    for (std::size_t series = 1; series < candidates; ++series)
      if (distances[series * count + i] < distances[nearest * count + i]) nearest = series;
    if (candidates > 0 && distances[nearest * count + i] == 0) {
      weights[nearest * count + i] = 1;
      continue;
    }
    for (std::size_t series = 0; series < candidates; ++series)
      grades[series] = std::max(100 - distances[series * count + i] * 100 / 255.0, 0.0);
    const double best = candidates > 0 ? std::ranges::max(grades) : 0;
    if (best <= 0) continue;
    TurnGradesIntoWeights(grades, best);
    for (std::size_t series = 0; series < candidates; ++series) weights[series * count + i] = grades[series];
  }
  return weights;
}
