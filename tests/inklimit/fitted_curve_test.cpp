/*
 * Curves are fitted through a few points and sampled at even distances, and single samples are
 * compared with values known beforehand. The cases cover the points themselves, the ends, points
 * that nearly coincide, and the limits of the scale.
 */
#include "inklimit/fitted_curve.h"

#include <gmock/gmock.h>

#include <algorithm>

namespace {

TEST(FittedCurve, GoesThroughItsPoints) {
  // Sample i of 101 lies at x = i / 100 and is scaled by 100, so sample 37 of the straight line is
  // 37. Points at 0.4996 and 0.5004 count as one, with the mean of 0.4 and 0.6.
  struct {
    const char* what;
    std::vector<CurvePoint> points;
    int sample;  // of 101
    double y;
  } cases[] = {
      {"a straight line", {{0, 0}, {0.5, 0.5}, {1, 1}}, 37, 0.37},
      {"its first point", {{0, 0.1}, {0.3, 0.4}, {0.6, 0.5}, {1, 0.9}}, 0, 0.1},
      {"an inner point", {{0, 0.1}, {0.3, 0.4}, {0.6, 0.5}, {1, 0.9}}, 60, 0.5},
      {"its last point", {{0, 0.1}, {0.3, 0.4}, {0.6, 0.5}, {1, 0.9}}, 100, 0.9},
      {"level before the first point", {{0.2, 0.3}, {0.5, 0.5}, {1, 1}}, 11, 0.3},
      {"the mean of points side by side", {{0, 0}, {0.4996, 0.4}, {0.5004, 0.6}, {1, 1}}, 50, 0.5},
      {"a bend at the end", {{0, 0}, {2.0 / 3, 8.0 / 15}, {1, 1}}, 68, 0.54688},
      {"no more than the scale", {{0, 0}, {1.0 / 3, 1}, {1, 1}}, 50, 1},
  };
  for (const auto& [what, points, sample, y] : cases) {
    const auto samples = FitAndSampleCurve(points, 101, 100);
    ASSERT_TRUE(samples) << what;
    EXPECT_NEAR((*samples)[sample], 100 * y, 0.001) << what;
  }
}

TEST(FittedCurve, RisesWithItsPoints) {
  // A cubic with the slopes of these points would overshoot the level part.
  const std::vector<CurvePoint> points{{0, 0}, {0.2, 0.5}, {0.6, 0.55}, {1, 0.7}};
  const auto samples = FitAndSampleCurve(points, 256, 1);
  ASSERT_TRUE(samples);
  // Equal neighbours count as sorted, so a level part passes.
  EXPECT_TRUE(std::ranges::is_sorted(*samples));
}

TEST(FittedCurve, NeedsThreePoints) {
  EXPECT_FALSE(FitAndSampleCurve(std::vector<CurvePoint>{{0, 0}, {1, 1}}, 100, 1));
}

}  // namespace
