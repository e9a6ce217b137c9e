/*
 * Checks screens as converters between device values of 0 to 255 and XYZ, in both directions, and
 * the text form that describes them. Colours that a screen can show must come back within a small
 * tolerance; for others the tests look at what is shown instead. The screens come by name from
 * FindKnownMonitor, from text through ParseMonitor, or as the wide-gamut one, which is tested with
 * its own clipping function.
 */
#include "colourdb/sfm_mon.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "platform/colour/labspace.h"
#include "platform/text/messages.h"

namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pointwise;
using Colour = std::array<double, 3>;

Colour ToXYZ(const SFM_MON& monitor, const Colour& device) {
  Colour xyz;
  sfm_mon_XYZ_from_dev(monitor, device, xyz);
  return xyz;
}

// In CIELUV, in radians.
double HueOf(const SFM_MON& monitor, const Colour& xyz) {
  const auto chromaticity = [](const Colour& xyz) {
    const double sum = xyz[0] + 15 * xyz[1] + 3 * xyz[2];
    return std::array{4 * xyz[0] / sum, 9 * xyz[1] / sum};
  };
  const auto white = chromaticity(ToXYZ(monitor, {255, 255, 255})), colour = chromaticity(xyz);
  // CIELUV multiplies both differences by the same lightness factor, so their angle is already the
  // hue.
  return std::atan2(colour[1] - white[1], colour[0] - white[0]);
}

}  // namespace

TEST(WideGamutMonitor, ConvertsBothWays) {
  const SFM_MON& monitor = GetWideGamutMonitor();
  // Black is a thousandth of white, not zero. Half drive gives 0.5^2.2 = 0.2176, so its Y is 0.1 +
  // 0.2176 * 99.9 = 21.84.
  struct {
    Colour device, xyz;
  } cases[] = {
      {{255, 255, 255}, {96.389, 100, 82.409}},    {{0, 0, 0}, {0.096389, 0.1, 0.082409}},
      {{-1e-14, 0, 0}, {0.096389, 0.1, 0.082409}},  // as sums of doubles give it
      {{255, 0, 0}, {71.3954, 27.8274, 0.0824}},   {{127.5, 127.5, 127.5}, {21.0533, 21.842, 17.9998}},
  };
  for (const auto& [device, xyz] : cases) {
    const Colour there = ToXYZ(monitor, device);
    EXPECT_THAT(there, Pointwise(DoubleNear(1e-3), xyz));
    Colour back;
    ClipToMonitor(monitor, there, back);
    EXPECT_THAT(back, Pointwise(DoubleNear(1e-3), device));
  }
}

TEST(WideGamutMonitor, DoesWhatItCanForOtherColours) {
  const auto device = [](const Colour& xyz) {
    Colour device;
    ClipToMonitor(GetWideGamutMonitor(), xyz, device);
    return device;
  };
  // No light at all lies below this screen's black and is clipped to it.
  EXPECT_THAT(device({0, 0, 0}), ElementsAre(0, 0, 0));
  EXPECT_THAT(device({120, 120, 120}), ElementsAre(255, 255, 255));
  EXPECT_THAT(device({1, 30, 1}), ElementsAre(0, testing::Gt(100), 0));
}

TEST(Monitors, ShowTheirOwnColoursExactly) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> anyValue(0, 255);
  for (const char* const name : {"Default", "calibrator", "CALIBRATOR_2", "lpmonitor"}) {
    const auto monitor = FindKnownMonitor(name);
    ASSERT_TRUE(monitor) << name;
    EXPECT_EQ(monitor->name, name);
    for (int i = 0; i < 1000; ++i) {
      Colour device{anyValue(random), anyValue(random), anyValue(random)}, back;
      // The first eight rounds take the corners of the device cube, where rounding could put a
      // colour just outside the gamut.
      if (i < 8)
        for (int c = 0; c < 3; ++c) device[c] = i >> c & 1 ? 255 : 0;
      EXPECT_TRUE(sfm_mon_dev_from_XYZ(*monitor, ToXYZ(*monitor, device), back));
      EXPECT_THAT(back, Pointwise(DoubleNear(1e-3), device));
    }
  }
  const auto monitor = FindKnownMonitor("calibrator");
  // The three add up to 100, the Y of white.
  EXPECT_THAT(monitor->full,
              ElementsAre(DoubleNear(28.1, 0.05), DoubleNear(65.5, 0.05), DoubleNear(6.4, 0.05)));
  EXPECT_THAT(ToXYZ(*monitor, {255, 255, 255}), Pointwise(DoubleNear(1e-9), Colour{95.3, 100, 93.05}));
}

// Of the colours beyond a screen those nearby become as light as they were, and the others at least keep
// their hue.
TEST(Monitors, ShowTheNearestOfOtherColours) {
  const auto monitor = FindKnownMonitor("calibrator");
  const TLabSpace space(ToXYZ(*monitor, {255, 255, 255}));
  std::mt19937 random(1);
  std::uniform_real_distribution<double> anyValue(0, 1);
  for (int i = 0; i < 2000; ++i) {
    const Colour lhc{2 + 96 * anyValue(random), 2 * M_PI * anyValue(random), 200 * anyValue(random)};
    Colour xyz, device;
    space.LHCToXYZ(lhc, xyz);
    if (std::ranges::min(xyz) < 0) continue;  // no light has that colour
    const bool isShown = sfm_mon_dev_from_XYZ(*monitor, xyz, device);
    const double distance = sfm_mon_proj_upon_gamut_bound_cl(*monitor, xyz).distance;
    const Colour shown = ToXYZ(*monitor, device);
    // Lightness is checked up to a distance of 20 and hue beyond 50; in between, nothing is asked.
    if (isShown) {
      EXPECT_THAT(shown, Pointwise(DoubleNear(1e-6), xyz));
    } else if (distance < 20) {
      EXPECT_NEAR(shown[1], xyz[1], 1e-6);
    } else if (distance > 50) {
      // The remainder brings angles on both sides of the turn together: 3.1 and -3.1 differ by
      // 6.2, which becomes -0.08.
      EXPECT_NEAR(std::remainder(HueOf(*monitor, shown) - HueOf(*monitor, xyz), 2 * M_PI), 0, 1e-3);
    }
  }
  // The test before finds the screen's own black shown, so zero light counts as outside. Both ends
  // answer false and still fill in the nearest device value.
  const std::pair<Colour, Colour> ends[] = {{{0, 0, 0}, {0, 0, 0}}, {{120, 126, 117}, {255, 255, 255}}};
  for (const auto& [xyz, device] : ends) {
    Colour found;
    EXPECT_FALSE(sfm_mon_dev_from_XYZ(*monitor, xyz, found));
    EXPECT_THAT(found, Pointwise(DoubleNear(1e-6), device));
  }
}

TEST(MonitorFiles, ReadBackEqual) {
  auto monitor = FindKnownMonitor("lpmonitor");
  monitor->gammas = {1.8, 2.123456789012345, 2.4};
  // The second argument looks like data, but the values read must be the monitor's. The exact
  // comparison needs every digit of 2.123456789012345 to be written.
  const auto read = ParseMonitor(FormatMonitor(*monitor, "gamma=1 red= 0.5 0.5"));
  ASSERT_TRUE(read);
  EXPECT_EQ(read->name, "");
  EXPECT_EQ(read->white, monitor->white);
  EXPECT_EQ(read->primaries, monitor->primaries);
  EXPECT_EQ(read->gammas, monitor->gammas);
  EXPECT_EQ(read->drive, 0.7);
  EXPECT_EQ(read->full, monitor->full);
}

TEST(MonitorFiles, CanBeWrittenByHand) {
  const std::string content =
      "My screen\r\n"
      "name=My screen\r\n"
      "a remark\r\n"
      "cvx= 0.95300 cvy=1.00000 cvz=  0.93050\r\n"
      "Y0R=5 YCR=5 Y0G=5 YCG=5 Y0B=5 YCB=5 red= 1 1\r\n"
      "red=  0.61610 0.34710\r\n"
      "green=0.28 0.6056\r\n"
      "blue= 0.1528 0.0645\r\n"
      "gamma= 2.200 2.200 2.200\r\n"
      "ctn=0";
  const auto read = ParseMonitor(content);
  ASSERT_TRUE(read);
  EXPECT_EQ(read->name, "My screen");
  // The red= 1 1 in the middle of a line must not count, but the red= that starts a line must, or
  // full would differ.
  EXPECT_EQ(read->full, FindKnownMonitor("calibrator")->full);

  for (const char* const missing : {"cvz=", "green=", "gamma="}) {
    std::string changed = content;
    // Spoils the first letter of the key, so that cvz= becomes _vz= and counts as missing.
    changed.replace(changed.find(missing), 1, "_");
    TakeMessages();
    EXPECT_FALSE(ParseMonitor(changed)) << missing;
    const auto messages = TakeMessages();
    ASSERT_EQ(messages.size(), 1u);
    EXPECT_EQ(messages[0].text, "sfm_mon_select : Invalid monitor phosphors");
  }
}
