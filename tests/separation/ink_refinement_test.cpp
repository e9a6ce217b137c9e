#include "separation/ink_refinement.h"

#include <gtest/gtest.h>

#include <array>

// Half the way is worth as much as half the colour there. A search that looks anew starts from where it was.
TEST(InkRefinement, HoldsInksToWhereTheyWere) {
  constexpr double kSolid = 50;  // by how much it is darker
  const PrintedLabs print = [](std::span<const double> values, std::span<double> labs) {
    for (std::size_t i = 0; i < values.size(); ++i) {
      labs[3 * i] = 100 - kSolid * values[i];
      labs[3 * i + 1] = labs[3 * i + 2] = 0;
    }
    return true;
  };
  std::array<double, 1> value{0};
  const double remaining =
      RefineInksFromAfar(print, std::array{100 - kSolid, 0.0, 0.0}, value, {}, {.hold = kSolid});
  EXPECT_NEAR(value[0], 0.5, 0.01);
  EXPECT_NEAR(remaining, kSolid / 2, 0.5);
}
