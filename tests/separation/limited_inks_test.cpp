#include "separation/limited_inks.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "support/press.h"

namespace {

// Also where a little of another ink doesn't help, and much of it is tried.
TEST(LimitedInks, PrintNoMoreBlackThanTheyMay) {
  constexpr int kColours = 300, kBlack = 3;
  const Press press("cmykogv");
  const auto toLab = [&](std::span<const double> device, ColorOut lab) {
    std::ranges::copy(press.Lab(device), lab.begin());
    return true;
  };
  std::mt19937 random(1);
  std::uniform_real_distribution<double> any(0, 1);
  for (const double mostBlack : {0.1, 0.3}) {
    const LimitedInks limited({.toLab = toLab, .black = kBlack, .mostBlack = mostBlack}, 1.5);
    for (int i = 0; i < kColours; ++i) {
      std::vector<double> device(press.InkCount());
      for (double& value : device) value = any(random);
      device[kBlack] = 1;
      const auto asked = device;
      ASSERT_TRUE(limited.Apply(device));
      EXPECT_GT(device[kBlack], 1 - mostBlack - 1e-9) << testing::PrintToString(asked);
    }
  }
}

}  // namespace
