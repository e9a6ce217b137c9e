/*
 * Checks the search for the inks that give a colour. A typical test turns chosen inks into Lab,
 * lets the press search for that Lab, and compares the inks or the difference that is left. Inks
 * are percents with 0 for none, while device values run the other way, from 1 for no ink to 0 for
 * a solid; LabOf converts between them. The tests share one folder tree, but each opens the
 * library anew.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <tuple>

#include "filter_press.h"
#include "support/library_tree.h"

namespace {

// About 25.1 and 62.7 percent, which give the device values 191/255 and 95/255.
constexpr double kLight = 100 * 64 / 255.0, kDark = 100 * 160 / 255.0;

class ProcessMatch : public testing::Test {
 protected:
  static inline const LibraryTree tree;
  const std::shared_ptr<TQorLibrary> handle = tree.Open();
  const std::shared_ptr<TLibrary> library = handle->Get();

  std::array<double, 3> LabOf(TProc& press, const std::vector<double>& percents) const {
    std::vector<double> device;
    for (const double percent : percents) device.push_back(1 - percent / 100);
    std::array<double, 3> lab;
    EXPECT_EQ(press.ToLab(device, lab, {}), 0);
    return lab;
  }
};

TEST_F(ProcessMatch, FindsTheInksOfAColour) {
  using Inks = std::vector<double>;
  const auto press = std::make_shared<FilterPress>(library);
  const auto lab = LabOf(*press, {kLight, kDark, kDark, 0});
  // An expected amount below 0 is not compared. Inks that start at 0 or 100 keep their amount, so
  // from {0, 100, 50, 0} just the third can move, even if the colour is then missed.
  const struct {
    const char* what;
    TProc::MatchOptions options;
    Inks inks;
  } cases[] = {
      {"from nothing", {}, {kLight, kDark, kDark, 0}},
      {"from other inks", {.start = Inks{kLight, kDark, 70, 0}}, {kLight, kDark, kDark, 0}},
      {"solids and unused inks stay", {.start = Inks{0, 100, 50, 0}}, {0, 100, -1, 0}},
      {"black stays without black", {.start = Inks{50, 50, 50, 10}, .withoutBlack = true}, {-1, -1, -1, 10}},
      {"black stays under a mask",
       {.start = Inks{50, 50, 50, 10}, .limits = {.mask = {true, true, true, false}}},
       {-1, -1, -1, 10}},
  };
  for (const auto& c : cases) {
    const auto match = press->FindBestMatch(lab, c.options);
    for (int ink = 0; ink < 4; ++ink)
      EXPECT_TRUE(c.inks[ink] < 0 || std::abs(match.inks[ink] - c.inks[ink]) < 3)
          << c.what << ": ink " << ink << " is " << match.inks[ink];
    const auto found = LabOf(*press, match.inks);
    // The difference must belong to the inks that are returned, not to an earlier try, even where
    // the colour was not reached.
    EXPECT_NEAR(match.difference, std::hypot(found[0] - lab[0], found[1] - lab[1], found[2] - lab[2]), 1e-9);
  }
}

TEST_F(ProcessMatch, FindsTheSameRelativeToThePaper) {
  const auto press = std::make_shared<FilterPress>(library);
  std::array<double, 3> lab;
  // These are device values, so the last one, 1, means no black. The Lab is relative to the paper,
  // and the match has to be asked for in the same way.
  press->ToLab(std::array{1 - kLight / 100, 1 - kDark / 100, 0.5, 1.}, lab,
               {.intent = TQor::RenderingIntent::Relative});
  const auto match = press->FindBestMatch(lab, {.relative = true});
  EXPECT_NEAR(match.inks[0], kLight, 0.5);
  EXPECT_NEAR(match.inks[1], kDark, 0.5);
}

// A fifth ink that takes more from X than the first can.
struct DeepPress : FilterPress {
  explicit DeepPress(std::shared_ptr<TLibrary> lib) : FilterPress(std::move(lib), 5) {}
  // The fifth ink multiplies X by the fourth power of its device value: without ink by 1, at 50
  // percent by 0.0625.
  int DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const override {
    const int result = FilterPress::DoToXYZ(device, xyz, par);
    xyz[0] *= std::pow(device[4], 4);
    return result;
  }
  int DoFromXYZ(ColorIn xyz, std::span<double> device, double& quality,
                const FromXYZPar& par) const override {
    FilterPress::DoFromXYZ(xyz, device, quality, par);
    // A solid first ink hints that the colour is too deep for it. The guess then drops it for half
    // of the fifth ink, unless the limits forbid that one.
    if (device[0] == 0 && par.limits.Allows(4)) std::tie(device[0], device[4]) = std::pair(1, 0.5);
    return 0;
  }
  // Each position is an ink, and -1 leaves it out. The second combination gives the fifth ink the
  // place of the first.
  std::vector<std::vector<int>> GetInkOrder() override { return {{1, 2, 3, 0, -1}, {-1, 2, 3, 0, 1}}; }
};

TEST_F(ProcessMatch, TriesCombinationsOfManyInks) {
  const auto press = std::make_shared<DeepPress>(library);
  // At 62.7 percent the fifth ink leaves about 0.019 of X, which the first four cannot reach.
  const std::vector<double> deep{0, kLight, kLight, 0, kDark}, plain{50, kLight, kLight, 0, 0};
  const struct {
    const char* what;
    std::vector<double> colour;
    // With searchesFromStart the start also settles the combination: plain lacks the fifth ink, so
    // it is not added although the colour is missed.
    TProc::MatchOptions options;
    bool usesFifth;
  } cases[] = {
      {"a deep colour", deep, {}, true},
      {"four inks only", deep, {.cmykPolicy = TQor::CmykPolicy::Always}, false},
      {"the fifth is masked", deep, {.limits = {.mask = {true, true, true, true, false}}}, false},
      {"a start without the fifth", deep, {.start = plain, .searchesFromStart = true}, false},
      {"a start with it", deep, {.start = {{0, kLight, kLight, 0, 50}}, .searchesFromStart = true}, true},
  };
  for (const auto& c : cases) {
    const auto match = press->FindBestMatch(LabOf(*press, c.colour), c.options);
    EXPECT_EQ(match.inks[4] > 0, c.usesFifth) << c.what;
    // Without the fifth ink a clear difference must remain, which shows that the options held the
    // search back.
    EXPECT_EQ(match.difference < 1, c.usesFifth) << c.what << " misses by " << match.difference;
  }
}

TEST_F(ProcessMatch, EndsForColoursThatAreNone) {
  const auto press = std::make_shared<FilterPress>(library);
  // Comparisons with NaN are false, which can mislead a search loop. The value 1e300 is finite,
  // but its powers overflow, so a test of the input for infinity would not catch it.
  for (const double value : {std::nan(""), double{INFINITY}, -double{INFINITY}, 1e300})
    for (const auto& start : {std::optional<std::vector<double>>(), {{50, 50, value, 0}}}) {
      const auto match = press->FindBestMatch(std::array{50., value, 0.}, {.start = start});
      // A difference of 1e6 with all inks at 0 is the answer for no match.
      EXPECT_EQ(match.difference, 1e6);
      EXPECT_EQ(match.inks, std::vector<double>(4));
    }
}

TEST_F(ProcessMatch, BeginsWithTheInksThatAreGuessed) {
  const auto press = std::make_shared<FilterPress>(library);
  const auto lab = LabOf(*press, {kLight, kDark, kDark, 0});
  EXPECT_LT(press->MatchLabGuess(lab, {}, {}).difference, 0.5);
  const auto pure = press->MatchLabGuess(lab, {.withoutBlack = true}, {});
  EXPECT_LT(pure.difference, 0.5);
  EXPECT_EQ(pure.inks[3], 0);
  // A device value of 0.8 is 20 percent of each ink, black included. The search without black
  // leaves that ink as guessed, so 20 comes back here, where the built-in guess above gave 0.
  const auto guess = [](std::span<double> device, ColorIn) { std::ranges::fill(device, 0.8); };
  const auto match = press->MatchLabGuess(lab, {.withoutBlack = true}, {}, guess);
  EXPECT_NEAR(match.inks[3], 20, 0.5);
}

}  // namespace
