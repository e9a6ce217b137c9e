/*
 * Builds curves from points given in any order and reads them by linear interpolation, forwards
 * and, after inversion, from y back to x. An empty curve answers with nothing either way.
 */
#include "platform/numeric/lin_interp.h"

#include <gtest/gtest.h>

namespace {

lin_interp_double Through(std::initializer_list<std::pair<double, double>> points) {
  lin_interp_double curve;
  for (const auto& [x, y] : points) curve.insert(x, y);
  return curve;
}

}  // namespace

TEST(LinInterp, FollowsItsPointsAndHoldsItsEnds) {
  // At 25 the curve gives 10 + 60 / 2 = 40; had the later (50, 20) replaced (50, 70), it would
  // give 15.
  const auto curve = Through({{50, 70}, {0, 10}, {100, 100}, {50, 20}});
  EXPECT_EQ(curve.num(), 3u);
  EXPECT_EQ(curve.getp(1), std::pair(50.0, 70.0)) << "the first of equal x stays";
  struct {
    double x, y;
  } cases[] = {{-5, 10}, {0, 10}, {25, 40}, {50, 70}, {75, 85}, {100, 100}, {110, 100}};
  for (const auto& [x, y] : cases) EXPECT_DOUBLE_EQ(*curve.inter(x), y) << "at " << x;
  EXPECT_FALSE(lin_interp_double().inter(1));
  EXPECT_FALSE(lin_interp_double().invert().inter(1));
}

TEST(LinInterp, InvertsCurvesThatRiseFallOrRest) {
  struct {
    const char* what;
    lin_interp_double curve;
    double y, x;
  } cases[] = {
      {"rising", Through({{0, 10}, {50, 70}, {100, 100}}), 40, 25},
      {"falling", Through({{0, 100}, {50, 30}, {100, 0}}), 65, 25},
      {"the middle of a level piece", Through({{0, 0}, {20, 50}, {40, 50}, {100, 90}}), 50, 30},
      {"paper where the curve starts level", Through({{0, 5}, {20, 5}, {100, 90}}), 5, 0},
      {"solid where it ends level", Through({{0, 0}, {80, 255}, {100, 255}}), 255, 100},
      {"what runs back", Through({{0, 0}, {40, 60}, {50, 55}, {100, 100}}), 80, 70},
  };
  // In the last case the dip to (50, 55) is left out: between (40, 60) and (100, 100), y = 80
  // comes at 40 + 60 / 2 = 70.
  for (const auto& [what, curve, y, x] : cases) EXPECT_DOUBLE_EQ(*curve.invert().inter(y), x) << what;
}
