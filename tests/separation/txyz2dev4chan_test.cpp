/*
 * Converts colours to three or four inks with TXYZ2Dev4Chan and prints them again on the same
 * synthetic press. Colours within reach must come back closely, and those out of reach must get
 * nearly the best inks that a coarse search finds. Two further tests follow ramps and lines in
 * small steps, to see that inks neither turn back nor jump. Device values run from 0, solid, to 1,
 * blank, and a negative distance tells of a missed colour.
 */
#include "separation/txyz2dev4chan.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "library/tlibrary.h"
#include "platform/numeric/geometry.h"
#include "separation/press_method.h"

namespace {

using Colour = std::array<double, 3>;

// Shared by all tests here; the methods are built from it and it outlives them.
const TLibrary library("", "");
constexpr TMap kWithBlack{.separationMode = 1}, kWithoutBlack{};
constexpr TMap kMapped{.separationMode = 1, .gamutMapping = TQor::GamutMapping::AlongHue};

}  // namespace

TEST(FourInks, AreFoundWithAndWithoutBlack) {
  const Press press("cmyk"), threeInks("cmy");
  const TXYZ2Dev4Chan four(library, SetupOf(press, 3), 9), three(library, SetupOf(threeInks, -1), 4);
  // The methods and options are references, so they must outlive the table. The three-ink case
  // without black asks for blank paper, {1, 1, 1}.
  const struct {
    const TXYZ2Dev4Chan& method;
    const TMap& options;
    std::vector<double> printed;
  } cases[] = {{four, kWithBlack, {0.4, 0.5, 0.6, 0.3}},
               {four, kWithoutBlack, {0.4, 0.5, 0.6, 1}},
               {three, kWithBlack, {0.4, 0.5, 0.6}},
               {three, kWithoutBlack, {1, 1, 1}}};
  for (const auto& [method, options, printed] : cases) {
    Colour xyz, again;
    ASSERT_TRUE(method.ToXYZ(printed, xyz));
    std::vector<double> device(printed.size());
    // Starts at a value that a hit never gives, so the check for 0 shows that Convert has set it.
    double distance = -1;
    ASSERT_TRUE(method.Convert(options, xyz, device, distance));
    EXPECT_EQ(distance, 0);
    EXPECT_TRUE(method.IsInGamut(options, xyz));
    ASSERT_TRUE(method.ToXYZ(device, again));
    EXPECT_LT(method.GetLabSpace().CalcDeltaE(xyz, again, {}), 1);
    // With separationMode 0 the last ink must come back exactly: black unused at 1, or, of three
    // inks, yellow at 1.
    EXPECT_TRUE(options.separationMode != 0 || device.back() == printed.back());

    const double none = std::nan("");
    // Device still holds the inks found above, so the count of ones shows that a failed Convert
    // blanks them all.
    EXPECT_FALSE(method.Convert(options, Colour{none, none, none}, device, distance));
    EXPECT_EQ(std::ranges::count(device, 1), std::ssize(device));
  }
}

// As when one of four inks may not be used: of the missing hue there is nothing but paper.
TEST(FourInks, PrintTheNearestColourWhereAHueIsMissing) {
  const struct {
    const char* inks;
    Colour lab;
  } cases[] = {{"myk", {40, 40, -50}}, {"myk", {50, -50, 10}}, {"cyk", {65, 56, 60}}, {"cmk", {60, 50, 60}}};
  for (const auto& [inks, lab] : cases) {
    const TXYZ2Dev4Chan method(library, SetupOf(Press(inks), 2), 9);
    const auto differenceOf = [&](std::span<const double> device) {
      Colour printed;
      EXPECT_TRUE(method.ToLab(device, printed));
      return vect_distance(printed.data(), lab.data(), 3);
    };
    // Tries 11 levels of each of three inks, 1331 mixtures, by reading i as three digits to base
    // 11: 137 gives 0.5, 0.1 and 0.1. Convert may do better than this grid, so only the upper side
    // is bounded.
    double nearest = 1000;
    for (int i = 0; i < 11 * 11 * 11; ++i)
      nearest = std::min(nearest, differenceOf(Colour{i % 11 / 10.0, i / 11 % 11 / 10.0, i / 121 / 10.0}));
    Colour xyz, device;
    method.GetLabSpace().LabToXYZ(lab, xyz);
    double distance;
    ASSERT_TRUE(method.Convert(kWithBlack, xyz, device, distance));
    EXPECT_LT(differenceOf(device), nearest + 0.5) << inks << " " << testing::PrintToString(lab);
  }
}

// Light colours of white paper are lighter than board: there they are pale, and solids vivid.
TEST(FourInks, RiseSteadilyOnBoardAlongRampsOfWhitePaper) {
  constexpr int kSteps = 50;
  constexpr double kTurnsBack = 0.02;
  const Press white("cmyk");
  for (const Press::Settings& settings :
       {Press::Settings{.paper = 0.5, .brown = 0.5}, {.paper = 0.45, .brown = 0.8}, {.paper = 0.35}}) {
    const TXYZ2Dev4Chan method(library, SetupOf(Press("cmyk", settings), 3), 9);
    for (const Colour& solids : {Colour{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 1, 0}, {1, 0, 1}, {0, 1, 1}}) {
      // Keeps the largest amount of each ink so far, not the last one, so many small drops can't
      // add up unnoticed: after 0.40 an ink must stay above 0.38.
      Colour most{};
      for (int step = 0; step <= kSteps; ++step) {
        const double t = step / double{kSteps};
        std::array<double, 4> device;
        double distance;
        ASSERT_TRUE(method.Convert(
            kMapped, white.XYZ(std::array{1 - t * solids[0], 1 - t * solids[1], 1 - t * solids[2], 1.0}),
            device, distance));
        for (int ink = 0; ink < 3; ++ink) {
          // Inks that the ramp doesn't use may come and go, as board can need them to match white
          // paper.
          if (solids[ink] == 0) continue;
          EXPECT_GT(1 - device[ink], most[ink] - kTurnsBack)
              << settings.paper << ' ' << testing::PrintToString(solids) << ' ' << ink << " at " << t;
          most[ink] = std::max(most[ink], 1 - device[ink]);
        }
      }
    }
  }
}

// Along any line through Lab, which leaves the gamut far behind, no ink jumps.
TEST(FourInks, ChangeGraduallyForColoursBeyondThem) {
  constexpr int kLines = 100, kSteps = 1000;
  const TXYZ2Dev4Chan method(library, SetupOf(Press("cmyk"), 3), 9);
  std::mt19937 random(1);
  const auto anyColour = [&] {
    std::uniform_real_distribution<double> lightness(0, 110), chroma(-130, 130);
    // Braces evaluate the draws from left to right, which keeps the colours repeatable; as
    // function arguments their order would be open.
    return Colour{lightness(random), chroma(random), chroma(random)};
  };
  for (const TMap& options : {kWithBlack, kMapped}) {
    double largest = 0;
    Colour where;
    for (int line = 0; line < kLines; ++line) {
      const Colour from = anyColour(), to = anyColour();
      std::array<double, 4> before, device;
      for (int step = 0; step <= kSteps; ++step) {
        Colour lab, xyz;
        // A line is at most about 384 long in Lab, so one step moves the colour by less than 0.4.
        for (int i = 0; i < 3; ++i) lab[i] = std::lerp(from[i], to[i], step / double{kSteps});
        method.GetLabSpace().LabToXYZ(lab, xyz);
        double distance;
        ASSERT_TRUE(method.Convert(options, xyz, device, distance));
        // Step 0 has no predecessor and before is still unset. Changes count only where the colour
        // is missed by more than 1.
        for (int i = 0; i < 4 && step > 0; ++i)
          if (distance < -1 && std::abs(device[i] - before[i]) > largest) {
            largest = std::abs(device[i] - before[i]);
            where = lab;
          }
        before = device;
      }
    }
    EXPECT_LT(largest, 0.1) << testing::PrintToString(where) << " " << static_cast<int>(options.gamutMapping);
  }
}
