/*
 * Fits a smooth function to random points in the unit cube, with two values each, and reads it at
 * 100 other places. Some values are then displaced: the fit must name the points concerned and
 * still come close to the true function.
 */
#include "platform/numeric/scattered_values.h"

#include <gmock/gmock.h>

#include <cmath>
#include <random>

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Two values for each point, which bend and depend on each other.
std::vector<double> Tell(std::span<const double> points) {
  std::vector<double> values;
  // Coordinates come in threes and values in twos: point k has values 2k and 2k + 1.
  for (std::size_t i = 0; i + 2 < points.size(); i += 3) {
    const double x = points[i], y = points[i + 1], z = points[i + 2];
    values.insert(values.end(), {std::exp(-x) * (1 - 0.7 * y) - 0.2 * z, x * y * z - std::sqrt(1 + y)});
  }
  return values;
}

std::vector<double> AnyPoints(int count, unsigned seed) {
  std::mt19937 random(seed);
  std::vector<double> points(3 * count);
  for (double& value : points) value = std::uniform_real_distribution<>()(random);
  return points;
}

// Goes by the length of a, so b must be at least as long.
double MostDifference(std::span<const double> a, std::span<const double> b) {
  double most = 0;
  for (std::size_t i = 0; i < a.size(); ++i) most = std::max(most, std::abs(a[i] - b[i]));
  return most;
}

TEST(ScatteredValues, AreSmoothBetweenTheirPointsWithoutSlips) {
  constexpr int kPoints = 200, kSlip = 70;
  const std::vector<double> points = AnyPoints(kPoints, 1), places = AnyPoints(100, 2), told = Tell(places);
  std::vector<double> values = Tell(points), found(told.size());
  const ScatteredValues clean(3, points, 2, values, {1, 0.003});
  EXPECT_THAT(clean.GetSlips(), IsEmpty());
  clean.At(places, found);
  EXPECT_LT(MostDifference(found, told), 0.03);

  // Changes only the first value of point 70; the slip is reported by point, not by value.
  values[2 * kSlip] += 0.2;
  const ScatteredValues slipped(3, points, 2, values, {1, 0.003});
  EXPECT_THAT(slipped.GetSlips(), ElementsAre(kSlip));
  slipped.At(places, found);
  EXPECT_LT(MostDifference(found, told), 0.03);
}

// As when a strip was measured backwards.
TEST(ScatteredValues, FindManySlipsAtOnce) {
  const std::vector<double> points = AnyPoints(240, 1), places = AnyPoints(100, 2), told = Tell(places);
  std::vector<double> values = Tell(points), found(told.size());
  std::vector<int> slips;
  // Twenty of the 240 points, shifted by 3 and -2 in turn: 5 % 24 is 5, 17 % 24 is 17, 29 % 24 is
  // 5 again.
  for (int slip = 5; slip < 240; slip += 12) {
    slips.push_back(slip);
    values[2 * slip] += slip % 24 < 12 ? 3 : -2;
  }
  const ScatteredValues slipped(3, points, 2, values, {1, 0.003});
  EXPECT_THAT(slipped.GetSlips(), testing::ElementsAreArray(slips));
  slipped.At(places, found);
  EXPECT_LT(MostDifference(found, told), 0.06);
}

}  // namespace
