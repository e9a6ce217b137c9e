#include "devicelink/black/tblackpointcompensation.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

using Lab = std::array<double, 3>;

double ChromaOf(const Lab& lab) { return std::hypot(lab[1], lab[2]); }

// No inks print much hue in black, and greys would show a cast that they didn't have.
TEST(BlackPointCompensation, KeepsGreysNeutralAndTheCastOfBlackSlight) {
  const Lab black{23, 2.6, -1.9};
  const TBlackPointCompensation compensation(black, 9.7);
  const auto compensated = [&](Lab lab) {
    compensation.Apply(lab);
    return lab;
  };
  EXPECT_NEAR(compensated(black)[0], 9.7, 0.01);
  EXPECT_LT(ChromaOf(compensated(black)), 1.3 * ChromaOf(black));
  for (const double L : {23.0, 30.0, 50.0, 100.0})
    EXPECT_NEAR(ChromaOf(compensated({L, 0, 0})), 0, 1e-9) << L;
  EXPECT_NEAR(compensated({100, 0, 0})[0], 100, 1e-9);
  // Colours become richer, and none overtakes the next.
  const Lab brown{30, 14, 14};
  EXPECT_GT(ChromaOf(compensated(brown)), 1.3 * ChromaOf(brown));
  for (int chroma = 0; chroma < 20; ++chroma) {
    const double a = chroma, next = chroma + 1;
    EXPECT_GT(compensated({25, next, 0})[1], compensated({25, a, 0})[1] + 0.9) << chroma;
  }
}

}  // namespace
