/*
 * Minimises parabolas whose lowest point lies inside the interval, at its ends or beyond them, and
 * expects the limit flag once 3 is passed last.
 */
#include "platform/numeric/minimise.h"

#include <gtest/gtest.h>

#include <cmath>

TEST(Minimise, FindsALowestPointOnALineOrAtItsEnds) {
  for (double lowest : {-1.0, 0.0, 0.3, 1.0, 2.0}) {
    const auto best = dhsm_solve([&](double t) { return (t - lowest) * (t - lowest) + 1; }, 0, 1);
    EXPECT_FALSE(best.limit);
    if (lowest == 0.3) {
      EXPECT_NEAR(best.t, 0.3, 1e-6);
    } else {
      EXPECT_EQ(best.t, lowest <= 0 ? 0 : 1);
    }
  }
  EXPECT_TRUE(dhsm_solve([](double t) { return std::abs(t - 0.3); }, 0, 1, 3).limit);
}
