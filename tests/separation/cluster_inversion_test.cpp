/*
 * Simulated presses are inverted with TXYZ2DevClgMethod, and the inks found are printed again to
 * see which colour they give. Device values run from 1 for no ink down to 0 for a solid. The
 * distance is 0 for a colour that the inks reach, and otherwise about the negative Lab difference
 * that remains. Printable colours, one beyond the inks, and input or processes without an answer
 * take their turns, and IsInGamut has to agree with Convert on them.
 */
#include "separation/cluster_inversion.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "separation/press_method.h"

namespace {

// The modes from kKeepHue up to this one also index the arrays of four in the test of a colour
// beyond the inks, so it has to stay the last index there.
constexpr int kNone = 3;  // no back projection

constexpr int kLevels = 16;

std::array<double, 3> LabOf(const TXYZ2DevMethod& method, std::span<const double> device) {
  std::array<double, 3> lab{};
  EXPECT_TRUE(method.ToLab(device, lab));
  return lab;
}

double Difference(ColorIn a, ColorIn b) { return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]); }

}  // namespace

TEST(ClusterInversion, FindsTheInksOfWhatItsChannelsPrint) {
  const Press press("cmyk");
  struct {
    const char* name;
    std::vector<double> levels;
  } cases[] = {{"even levels", {}}, {"levels given", {0, 0.1, 0.25, 0.4, 0.5, 0.6, 0.7, 0.8, 0.9, 1}}};
  for (const auto& [name, levels] : cases) {
    SCOPED_TRACE(name);
    // Three channels are inverted on a press of four inks, so the black one has to be set to 1 by
    // the method itself.
    const TXYZ2DevClgMethod method(SetupOf(press, 3), kLevels, 3, levels);
    for (const std::vector<double>& printed : {std::vector{0.3, 0.7, 0.9, 1.0},
                                               {0.85, 0.2, 0.45, 1.0},
                                               {0.5, 0.5, 0.5, 1.0},
                                               {1.0, 1.0, 1.0, 1.0}}) {
      // Neither 0.5 nor a distance of 1 is a right answer here, so values that Convert leaves
      // alone are noticed.
      std::vector<double> device(4, 0.5);
      double distance = 1;
      ASSERT_TRUE(method.Convert({.backProjection = kToNearest}, press.XYZ(printed), device, distance));
      EXPECT_EQ(distance, 0);
      EXPECT_EQ(device[3], 1) << "the fourth ink is not asked for";
      EXPECT_LT(Difference(LabOf(method, device), LabOf(method, printed)), 1);
      EXPECT_TRUE(method.IsInGamut({}, press.XYZ(printed)));
    }
  }
}

TEST(ClusterInversion, KeepsOfAColourBeyondTheInksWhatTheRequestNames) {
  const Press press("cmy");
  const TXYZ2DevClgMethod method(SetupOf(press, -1), kLevels, 3);
  const std::array<double, 3> wanted{70, 60, 60};
  std::array<double, 3> xyz;
  method.GetLabSpace().LabToXYZ(wanted, xyz);
  EXPECT_FALSE(method.IsInGamut({}, xyz));

  std::array<std::array<double, 3>, 4> found;
  std::array<double, 4> distance;
  for (int mode = kKeepHue; mode <= kNone; ++mode) {
    std::vector<double> device(3);
    ASSERT_TRUE(method.Convert({.backProjection = mode}, xyz, device, distance[mode]));
    found[mode] = LabOf(method, device);
    EXPECT_NEAR(distance[mode], -Difference(found[mode], wanted), 1) << "mode " << mode;
  }
  EXPECT_NEAR(std::atan2(found[kKeepHue][2], found[kKeepHue][1]), std::atan2(wanted[2], wanted[1]), 0.02);
  EXPECT_NEAR(found[kKeepLightness][0], wanted[0], 0.5);
  // Distances are negative, so the nearest colour has the greatest one.
  EXPECT_GT(distance[kToNearest], std::max(distance[kKeepHue], distance[kKeepLightness]));
  // Without back projection the paper stays bare, and that has a lightness of 100.
  EXPECT_NEAR(found[kNone][0], 100, 1e-9);
}

TEST(ClusterInversion, AnswersFalseWithoutInkWhenThereIsNothingToFind) {
  const auto works = SetupOf(Press("cmy"), -1);
  auto fails = works, failsLater = works;
  fails.toXYZ = [](auto, auto) { return -1; };
  // Bare paper can still be printed, but a call whose first value has ink in it fails. The working
  // setup is captured by value, so the lambda needs nothing from outside.
  failsLater.toXYZ = [works](std::span<const double> device, std::span<double> xyz) {
    return device[0] == 1 ? works.toXYZ(device, xyz) : -1;
  };
  const double notANumber = std::nan(""), infinite = std::numeric_limits<double>::infinity();
  const struct {
    const char* name;
    TXYZ2DevSetup setup;
    std::array<double, 3> xyz;
  } cases[] = {{"no number", works, {20, notANumber, 20}},
               {"infinite", works, {20, 20, infinite}},
               {"dead process", fails, {20, 20, 20}},
               {"process that prints only paper", failsLater, {20, 20, 20}}};
  for (const auto& [name, setup, xyz] : cases) {
    SCOPED_TRACE(name);
    const TXYZ2DevClgMethod method(setup, kLevels, 3);
    for (int mode = kKeepHue; mode <= kNone; ++mode) {
      std::vector<double> device(3, 0.5);
      double distance;
      EXPECT_FALSE(method.Convert({.backProjection = mode}, xyz, device, distance));
      // Inks that were 0.5 must come back as 1, so a caller who overlooks the failure prints
      // nothing.
      EXPECT_EQ(device, std::vector<double>(3, 1.0));
    }
    EXPECT_FALSE(method.IsInGamut({}, xyz));
  }
}
