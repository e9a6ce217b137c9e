#include "separation/far_colours.h"

#include <gtest/gtest.h>

#include <array>

TEST(FarColours, KeepTheirHueTheMoreTheFartherTheyAre) {
  const std::array blue{40.0, 20.0, -60.0}, grey{140.0, 0.0, 0.0}, pale{140.0, 6.0, 8.0};
  constexpr TQor::GamutMapping kMapped{1}, kAlwaysNearest{2};
  const struct {
    std::array<double, 3> lab;
    double distance;
    TQor::GamutMapping mapping;
    double ink, remaining;   // 0.2 for the nearest colour, 0.8 for the hue, 0.5 as mapped
    double costOfHue = 1.2;  // how much farther off the hue is
  } cases[] = {
      {blue, 0, {}, 0.2, 0},
      {blue, -0.05, kMapped, 0.2, -0.05},
      {blue, -5, kMapped, 0.5, -5},
      {blue, -90, kAlwaysNearest, 0.2, -90},
      {blue, -20, {}, 0.2, -20},
      {blue, -35, {}, 0.5, -38.5},
      {blue, -42.5, {}, 0.65, -48.875},
      {blue, -50, {}, 0.8, -60},
      {blue, -90, {}, 0.8, -108},
      {grey, -90, {}, 0.2, -90},
      {pale, -90, {}, 0.5, -99},
      // No ink has the hue: paper would be left.
      {blue, -60, {}, 0.2, -60, 1.6},
      {blue, -60, {}, 0.5, -72.75, 1.425},
  };
  for (const auto& [lab, distance, mapping, ink, remaining, costOfHue] : cases) {
    std::array<double, 4> device{};
    double found = 0;
    const auto search = [&](const TMap& options, std::span<double> result, double& left) {
      std::ranges::fill(result, options.backProjection == kToNearest ? 0.2 : 0.8);
      left = options.backProjection == kToNearest ? distance : costOfHue * distance;
      return true;
    };
    const auto map = [](const TMap&, std::span<double> result, double&) {
      std::ranges::fill(result, 0.5);
      return true;
    };
    ASSERT_TRUE(FindInksOfAny({.gamutMapping = mapping}, lab, device, found, search, map));
    EXPECT_NEAR(device[3], ink, 1e-9) << distance;
    EXPECT_NEAR(found, remaining, 1e-6) << distance;
  }
}
