/*
 * Separates Lab colours with MinimalBlackSeparation and checks the black used, the colour error,
 * and that inks change without jumps along paths through Lab. Separation writes a configuration
 * into a temporary folder, loads a library from it, and builds the method and the separation on
 * top. At hands the separation a search callback that leads back to the method's Convert, and
 * FindInks turns the resulting device values into ink amounts. FindJump works on any such
 * separating function.
 */
#include "separation/minimal_black.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <cmath>
#include <functional>
#include <numbers>
#include <optional>
#include <random>

#include "library/tlibrary.h"
#include "separation/press_method.h"
#include "separation/txyz2devmcmethod.h"
#include "support/sample_library.h"

namespace {

using Colour = std::array<double, 3>;

constexpr int kBlack = 3, kInks = 7;
const std::string kLetters = "cmykogv";

double Difference(const Colour& a, const Colour& b) {
  return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

// The configuration has to be on disk before ReloadConfig. Settings are lines that follow the
// section header, each ended by a newline.
std::shared_ptr<const TLibrary> LibraryWith(const TemporaryFolder& root, const std::string& settings) {
  fs::create_directories(root.Path() / "w" / "cmn");
  EXPECT_TRUE(SaveFile(root.Path() / "w" / "cmn" / "qor.cfg", "[mcseparation]\n" + settings));
  const auto library = std::make_shared<TLibrary>(root.Path(), root.Path());
  library->ReloadConfig();
  return library;
}

// Letters without k make find return npos, which the cast turns into -1, no black channel.
TXYZ2DevSetup SetupOf(const std::string& letters) {
  return SetupOf(Press(letters), static_cast<int>(letters.find('k')));
}

// Distance is 0 or negative: minus the Lab difference between the asked and the printed colour.
struct Found {
  std::vector<double> amounts;  // 1 for solid
  double distance;
  Colour printed;
};

template <class Separate>
Found FindInks(const TXYZ2DevMcMethod& method, const Colour& lab, const Separate& separate) {
  Colour xyz;
  method.GetLabSpace().LabToXYZ(lab, xyz);
  Found found{std::vector<double>(kInks), 0, {}};
  EXPECT_TRUE(separate(xyz, found.amounts, found.distance));
  EXPECT_TRUE(method.ToLab(found.amounts, found.printed));
  // Flipped only after ToLab, which takes device values, where 1 is no ink.
  for (double& amount : found.amounts) amount = 1 - amount;
  return found;
}

// Names inks of more than half a percent in the order of kLetters, so amounts must be in that
// order too; a press with shuffled inks would get wrong letters.
std::string LettersOf(const Found& found) {
  std::string letters;
  for (int i = 0; i < kInks; ++i)
    if (found.amounts[i] > 0.005) letters += kLetters[i];
  return letters;
}

// Hue is in radians: lightness 50, chroma 48 and hue pi / 6 give about {50, 41.6, 24}.
Colour ColourOf(double lightness, double chroma, double hue) {
  return {lightness, chroma * std::cos(hue), chroma * std::sin(hue)};
}

// The largest change of an ink that remains between two colours of a way, from 0 to 1, however near they
// come to each other. Colours that the inks miss don't count: the nearest ones may lie anywhere.
template <class Separate>
double FindJump(const Separate& separate, const std::function<Colour(double part)>& colourAt) {
  // Twelve halvings narrow a step of 1/60 to about 0.000004 of the way. A steady change shrinks
  // with the interval, while a jump keeps its size.
  constexpr int kSteps = 60, kHalvings = 12;
  // Distances are negative, so below -1 means that the colour is missed by more than 1. One such
  // end makes the change count as 0.
  constexpr double kMissed = -1;
  const auto separateAt = [&](double part) { return separate(colourAt(part)); };
  const auto change = [](const Found& a, const Found& b) {
    double most = 0;
    for (int i = 0; i < kInks; ++i) most = std::max(most, std::abs(a.amounts[i] - b.amounts[i]));
    return std::min(a.distance, b.distance) < kMissed ? 0 : most;
  };
  double jump = 0;
  Found before = separateAt(0.0);
  for (int step = 0; step < kSteps; ++step) {
    double from = step / double{kSteps}, to = (step + 1) / double{kSteps};
    Found first = before, last = separateAt(to);
    // Kept before the halving overwrites last, so that the next step starts from this grid colour
    // without separating it again.
    before = last;
    // An interval that changes no more than the largest jump so far is given up at once, which
    // spares many separations.
    for (int i = 0; i < kHalvings && change(first, last) > jump; ++i) {
      const double middle = (from + to) / 2;
      const Found between = separateAt(middle);
      // Follows the half with the larger change: from 0.2 over 0.3 to 0.6 the halves change by 0.1
      // and 0.3, so the second is kept. The larger half holds at least half of the change, so a
      // jump isn't lost.
      const bool isInFirstHalf = change(first, between) > change(between, last);
      (isInFirstHalf ? to : from) = middle;
      (isInFirstHalf ? last : first) = between;
    }
    jump = std::max(jump, change(first, last));
  }
  return jump;
}

// A press, and how its library separates for it.
struct Separation {
  explicit Separation(const std::string& settings, const std::string& letters = kLetters)
      : library(LibraryWith(root, settings)), method(*library, SetupOf(letters)) {}

  // Needs a press that Make accepts, since separation is null otherwise and is used here
  // unchecked. Without blackValue the separation chooses the black itself.
  Found At(const Colour& lab, std::optional<double> blackValue = {}) const {
    TMap options;
    options.blackValue = blackValue;
    return FindInks(method, lab, [&](ColorIn xyz, std::span<double> device, double& distance) {
      // The separation picks the options and colours of each search; the method merely answers,
      // which keeps its own choice of separation out of the way.
      const auto search = [&](const TMap& asked, ColorIn colour, std::span<double> found, double& remaining) {
        return method.Convert(asked, colour, found, remaining);
      };
      return separation->Convert(options, xyz, device, distance, search);
    });
  }

  // The order matters: library reads the folder that root has made, method is built from library,
  // and separation from both.
  const TemporaryFolder root{};
  const std::shared_ptr<const TLibrary> library;
  const TXYZ2DevMcMethod method;
  const std::unique_ptr<const MinimalBlackSeparation> separation =
      MinimalBlackSeparation::Make(*library, method);
};

class MinimalBlack : public testing::Test {
 protected:
  const Separation press_{"useminimalblack=1\n"};
};

}  // namespace

TEST_F(MinimalBlack, PrintsTheColoursOfAllGroupsWithLessBlack) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> anyValue(0, 1);
  double black = 0, usualBlack = 0;
  for (const char* group : {"mok", "yok", "cgk", "ygk", "cvk", "mvk", "cmk", "cyk", "myk"})
    for (int i = 0; i < 200; ++i) {
      // Starts from blank paper and prints only the inks of the group, so each lab is a colour
      // that the press can reach.
      std::vector<double> device(kInks, 1.0);
      for (const char ink : std::string(group)) device[kLetters.find(ink)] = anyValue(random);
      Colour lab;
      ASSERT_TRUE(press_.method.ToLab(device, lab));
      const Found found = press_.At(lab);
      EXPECT_LT(Difference(found.printed, lab), 0.6)
          << group << " at " << lab[0] << " " << lab[1] << " " << lab[2];
      EXPECT_NEAR(found.distance, -Difference(found.printed, lab), 1e-6);
      black += found.amounts[kBlack];
      usualBlack += 1 - device[kBlack];
    }
  // Compares totals over 1800 colours: at least 3% less black altogether, though a single colour
  // may get more than it was rolled with.
  EXPECT_LT(black, 0.97 * usualBlack);
}

TEST_F(MinimalBlack, ChangesSteadilyFromColourToColour) {
  constexpr double kSmall = 0.03;
  const auto separate = [&](const Colour& lab) { return press_.At(lab); };
  // From the grey axis out to chroma 80 in steps of 15 degrees. Stretches beyond the gamut drop
  // out through kMissed.
  for (const double lightness : {25.0, 40.0, 55.0, 70.0, 85.0})
    for (int i = 0; i < 24; ++i) {
      const double hue = i * std::numbers::pi / 12;
      EXPECT_LT(FindJump(separate, [&](double part) { return ColourOf(lightness, 80 * part, hue); }), kSmall)
          << "from grey " << lightness << " towards " << hue;
    }
  for (const double lightness : {25.0, 40.0, 55.0, 70.0})
    for (const double chroma : {5.0, 15.0, 30.0, 50.0}) {
      // A part from 0 to 1 goes once round the circle and ends where it began, so the seam is
      // checked too.
      const auto around = [&](double part) {
        return ColourOf(lightness, chroma, 2 * std::numbers::pi * part);
      };
      EXPECT_LT(FindJump(separate, around), kSmall) << "around grey " << lightness << " at " << chroma;
    }
  EXPECT_LT(FindJump(separate, [](double part) { return Colour{100 - 95 * part, 0, 0}; }), kSmall);
}

TEST_F(MinimalBlack, GivesBlackByLightnessAndPurity) {
  // blackValue is a device value, while the bounds are amounts: 0.9 asks for 0.1 of black, hence
  // 0.095 to 0.105. Printed lists inks in the order of kLetters.
  const struct {
    const char* what;
    Colour lab;
    std::optional<double> blackValue;
    double leastBlack, mostBlack;
    const char* printed;
  } cases[] = {
      {"light grey", {85, 0, 0}, {}, 0, 0.005, "cmy"},
      {"light grey with some black", {85, 0, 0}, 0.9, 0.095, 0.105, "cmyk"},
      {"dark grey", {35, 0, 0}, {}, 0.8, 0.9, "cmk"},
      {"light violet", {50, 30, -50}, {}, 0, 0.1, "cv"},
      {"darker than black", {10, 0, 0}, {}, 0.99, 1, "cmyk"},
      {"paper", {100, 0, 0}, {}, 0, 0, ""},
  };
  for (const auto& [what, lab, blackValue, leastBlack, mostBlack, printed] : cases) {
    const Found found = press_.At(lab, blackValue);
    EXPECT_GE(found.amounts[kBlack], leastBlack) << what;
    EXPECT_LE(found.amounts[kBlack], mostBlack) << what;
    EXPECT_EQ(LettersOf(found), printed) << what;
  }
}

TEST(MinimalBlackOfOldVersions, GrowsWithTheChroma) {
  const Separation press("useminimalblack=1\noldblackgeneration=2\n");
  // At lightness 50 and hue 30 degrees: black joins between chroma 36 and 48, then orange stands
  // in for cyan, and at 82 yellow is gone as well.
  const struct {
    double chroma;
    const char* printed;
  } cases[] = {{0, "cmy"}, {36, "cmy"}, {48, "cmyk"}, {64, "myko"}, {82, "mko"}};
  for (const auto& [chroma, printed] : cases) {
    const Colour lab = ColourOf(50, chroma, std::numbers::pi / 6);
    const Found found = press.At(lab);
    EXPECT_EQ(LettersOf(found), printed) << "at chroma " << chroma;
    EXPECT_LT(Difference(found.printed, lab), 0.5) << "at chroma " << chroma;
  }
  const auto separate = [&](const Colour& lab) { return press.At(lab); };
  for (int i = 0; i < 12; ++i) {
    const double hue = i * std::numbers::pi / 6;
    EXPECT_LT(FindJump(separate, [&](double part) { return ColourOf(50, 80 * part, hue); }), 0.03) << hue;
  }
}

TEST(MinimalBlackSetting, GivesTheSameInksInAnyOrder) {
  const std::string shuffled = "kvgoymc";
  for (const char* const settings : {"useminimalblack=1\n", "useminimalblack=1\noldblackgeneration=1\n"}) {
    const Separation press(settings), other(settings, shuffled);
    for (int i = 0; i < 60; ++i) {
      // The factor 13 scatters chroma over 0 to 69 while lightness climbs from 20 to 79; i = 10
      // gives lightness 30, chroma 60 and a hue of 10 radians.
      const Colour lab = ColourOf(20 + i, i * 13 % 70, i);
      const Found expected = press.At(lab), found = other.At(lab);
      // Amounts come in the order of each press, so they are matched by letter: c is number 0 in
      // expected but 6 in found.
      for (int ink = 0; ink < kInks; ++ink)
        EXPECT_NEAR(found.amounts[shuffled.find(kLetters[ink])], expected.amounts[ink], 0.001)
            << settings << kLetters[ink] << " of " << lab[0] << " " << lab[1] << " " << lab[2];
    }
  }
}

TEST(MinimalBlackSetting, NeedsAPressThatItKnows) {
  const TemporaryFolder root;
  const auto library = LibraryWith(root, "useminimalblack=1\n");
  // Takes the setup by value, as callers alter theirs first. The separation is destroyed before
  // the method it was made from.
  const auto isMade = [&](TXYZ2DevSetup setup) {
    const TXYZ2DevMcMethod method(*library, std::move(setup));
    return MinimalBlackSeparation::Make(*library, method) != nullptr;
  };
  EXPECT_TRUE(isMade(SetupOf("okmyc")));
  EXPECT_FALSE(isMade(SetupOf("cmyogv")));
  TXYZ2DevSetup withSpot = SetupOf("cmykg");
  withSpot.inks.back() = TQor::InkSetInk::None;
  EXPECT_FALSE(isMade(withSpot));
  // The groups are cmk, myko and cykg: none holds cyan, magenta and yellow together.
  TXYZ2DevSetup neverTogether = SetupOf(kLetters);
  neverTogether.known = {{{0, 1, 3}}, {{1, 2, 3, 4}}, {{0, 2, 3, 5}}};
  EXPECT_FALSE(isMade(neverTogether));
}

TEST(MinimalBlackSetting, ChoosesTheWayForMeasuredProcesses) {
  const Colour lightGrey{85, 0, 0}, darkGrey{35, 0, 0};
  // Calls the method's own Convert, without a MinimalBlackSeparation made by the test. The same
  // light grey loses its black only with both the setting and multichannel, and hasBlack means an
  // amount above 0.1.
  const struct {
    const char* settings;
    Colour lab;
    bool multichannel;
    bool hasBlack;
  } cases[] = {
      {"", lightGrey, true, true},
      {"useminimalblack=1\n", lightGrey, true, false},
      {"useminimalblack=1\n", lightGrey, false, true},
      {"useminimalblack=1\n", darkGrey, true, true},
      {"useminimalblack=1\noldblackgeneration=2\n", darkGrey, true, false},
  };
  for (const auto& [settings, lab, multichannel, hasBlack] : cases) {
    const Separation press(settings);
    TMap options;
    options.multichannel = multichannel;
    const Found found =
        FindInks(press.method, lab, [&](ColorIn xyz, std::span<double> device, double& distance) {
          return press.method.Convert(options, xyz, device, distance);
        });
    EXPECT_EQ(found.amounts[kBlack] > 0.1, hasBlack) << settings;
    EXPECT_LT(Difference(found.printed, lab), 0.5) << settings;
  }
}
