#include "platform/numeric/minimise.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>

TEST(Minimise, FindsTheLowestPointOfABoxFromItsCorner) {
  struct {
    const char* what;
    std::function<double(const double*)> cost;
    std::array<double, 3> lowest;
  } cases[] = {
      {"a narrow valley across the values",
       [](const double* x) {
         const double across = x[0] + x[1] - 1, along = x[0] - x[1] + 0.4, third = x[2] - 0.25 - 0.3 * x[0];
         return std::sqrt(400 * across * across + along * along + 50 * third * third);
       },
       {0.3, 0.7, 0.34}},
      {"a lowest point outside the box",
       [](const double* x) { return std::hypot(x[0] + 0.5, x[1] - 0.5, x[2] - 2); },
       {0, 0.5, 1}},
  };
  for (const auto& [what, cost, lowest] : cases) {
    std::array<double, 3> x{1, 1, 1};
    const double value = condirmin(x, 1e-4, cost);
    EXPECT_DOUBLE_EQ(value, cost(x.data())) << what;
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(x[i], lowest[i], 1e-3) << what << ", value " << i;
  }
}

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
