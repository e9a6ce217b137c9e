/*
 * Takes random or listed device colours of a synthetic seven-ink press, where 1 means no ink and 0
 * solid, and lets LimitedInks replace them in place. The tests then either bound the black in the
 * result, or print the asked and the found inks through the same press and bound their Lab
 * distance. The fixture holds the press, the toLab callback handed to LimitedInks, and the random
 * source.
 */
#include "separation/limited_inks.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <random>

#include "support/press.h"

namespace {

constexpr int kColours = 300, kBlack = 3;

struct LimitedInksOfAPress : testing::Test {
  std::vector<double> RollWithoutBlack() {
    std::vector<double> device(press.InkCount());
    for (double& value : device) value = any(random);
    device[kBlack] = 1;
    return device;
  }

  const Press press{"cmykogv"};
  // Captures this and reads press when called, so it works only while the fixture lives.
  const std::function<bool(std::span<const double>, ColorOut)> toLab = [this](auto device, ColorOut lab) {
    std::ranges::copy(press.Lab(device), lab.begin());
    return true;
  };
  // The constant seed and a new fixture for each test make a run repeat its colours.
  std::mt19937 random{1};
  std::uniform_real_distribution<double> any{0, 1};
};

// Also where a little of another ink doesn't help, and much of it is tried.
TEST_F(LimitedInksOfAPress, PrintNoMoreBlackThanTheyMay) {
  for (const double mostBlack : {0.1, 0.3}) {
    const LimitedInks limited({.toLab = toLab, .black = kBlack, .mostBlack = mostBlack}, 1.5);
    for (int i = 0; i < kColours; ++i) {
      const auto asked = RollWithoutBlack();
      auto device = asked;
      ASSERT_TRUE(limited.Apply(device));
      // Black is bounded as a device value: with mostBlack 0.3 it must stay above 0.7, and the
      // 1e-9 lets 0.7 itself pass.
      EXPECT_GT(device[kBlack], 1 - mostBlack - 1e-9) << testing::PrintToString(asked);
    }
  }
}

TEST_F(LimitedInksOfAPress, StayNearTheColourWhereNoneIsBlack) {
  const LimitedInks limited({.toLab = toLab}, 2);
  double apart = 0;
  for (int i = 0; i < kColours; ++i) {
    auto device = RollWithoutBlack();
    const auto asked = press.Lab(device);
    ASSERT_TRUE(limited.Apply(device));
    const auto printed = press.Lab(device);
    apart += std::hypot(asked[0] - printed[0], asked[1] - printed[1], asked[2] - printed[2]);
  }
  // Bounds the mean, a sum below 900 for 300 colours, so single colours may lie further off.
  EXPECT_LT(apart / kColours, 3);
}

// Orange that these hardly have takes the place of magenta and yellow.
TEST_F(LimitedInksOfAPress, FindOthersAmongFourColoursWithoutBlack) {
  constexpr double kNear = 3;
  // True at c, m, y and o; the other three are at 1, unprinted, in both devices below.
  const InkLimits limits{.mask = {true, true, true, false, true, false, false}};
  for (const std::vector<double>& device :
       {std::vector<double>{0.06, 0.37, 0.44, 1, 0.73, 1, 1}, {0.48, 0.2, 0.02, 1, 0.99, 1, 1}}) {
    auto printed = device;
    ASSERT_TRUE(LimitedInks({.toLab = toLab, .limits = limits}, 2).Apply(printed));
    const auto asked = press.Lab(device), found = press.Lab(printed);
    EXPECT_LT(std::hypot(asked[0] - found[0], asked[1] - found[1], asked[2] - found[2]), kNear)
        << testing::PrintToString(device);
  }
}

// Two overprints come near these colours, and what lies between both is far from them.
TEST_F(LimitedInksOfAPress, PrintNoMixtureThatIsWorseThanEither) {
  constexpr double kNear = 4;
  // As amounts, 1 minus the device value, these inks sum to 2.2, 2.7, 3.0 and 2.35, each above the
  // most of its case.
  const struct {
    std::vector<double> device;
    double most;
  } cases[] = {{{1, 0.3, 0.75, 1, 0.5, 0.95, 0.3}, 1.5},
               {{0.7, 0, 0.05, 1, 0.95, 0.75, 0.85}, 2},
               {{0.15, 0.5, 0.55, 1, 0.3, 0.8, 0.7}, 2},
               {{0.25, 0.45, 1, 1, 0.85, 0.1, 1}, 2}};
  for (const auto& [device, most] : cases) {
    auto printed = device;
    ASSERT_TRUE(LimitedInks({.toLab = toLab}, most).Apply(printed));
    const auto asked = press.Lab(device), found = press.Lab(printed);
    EXPECT_LT(std::hypot(asked[0] - found[0], asked[1] - found[1], asked[2] - found[2]), kNear)
        << testing::PrintToString(device);
  }
}

}  // namespace
