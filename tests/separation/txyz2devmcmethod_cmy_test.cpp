#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>
#include <span>

#include "separation/many_inks.h"

// In pictures that keep their black. Green alone would print a little more of the colour.
TEST_F(ManyInks, KeepCyanMagentaAndYellowNextToWhatTheyReach) {
  constexpr double kFurther = 4, kStep = 0.25;
  for (const Inks& edge :
       {Inks{0.1, 1, 0.2, 1, 1, 1, 1}, Inks{0.1, 1, 0.4, 1, 1, 1, 1}, Inks{0.2, 1, 0.1, 1, 1, 1, 1}}) {
    const Colour reached = Print(method_, edge);
    const double chroma = std::hypot(reached[1], reached[2]);
    Inks before = edge;
    for (double further = 0; further <= kFurther; further += kStep) {
      const double larger = 1 + further / chroma;
      const Colour colour{reached[0], larger * reached[1], larger * reached[2]};
      const Inks found = Find(method_, colour, {.blackValue = 1, .cmyFirst = true});
      for (std::size_t ink = 0; ink < found.size(); ++ink)
        EXPECT_NEAR(found[ink], before[ink], 0.3) << ink << " at " << further;
      EXPECT_LT(Difference(Print(method_, found), colour), further + 0.2);
      before = found;
    }
  }
}

TEST_F(ManyInks, LeaveToCyanMagentaAndYellowWhatThesePrint) {
  constexpr double kTrace = 0.02;
  for (const TXYZ2DevMcMethod* const method : {&method_, &measured_})
    for (const double cyan : {0.0, 0.3, 0.7, 1.0})
      for (const double magenta : {0.0, 0.3, 0.7, 1.0})
        for (const double yellow : {0.0, 0.3, 0.7, 1.0}) {
          const Colour colour = Print(*method, {cyan, magenta, yellow, 1, 1, 1, 1});
          const Inks found = Find(*method, colour, {.blackValue = 1, .cmyFirst = true});
          EXPECT_GT(std::ranges::min(std::span(found).subspan(kBlack + 1)), 1 - kTrace)
              << cyan << ' ' << magenta << ' ' << yellow;
        }
}

// A page with a green ink has its greens printed with it, though cyan and yellow come near them.
TEST_F(ManyInks, PrintVividPagesWithTheirOwnInksAndGreysWithCyanMagentaAndYellow) {
  constexpr int kGreen = 5;
  const TMap options{.blackValue = 1, .cmyFirst = true};
  for (const TXYZ2DevMcMethod* const method : {&method_, &measured_}) {
    for (const Inks& green :
         {Inks{1, 1, 1, 1, 1, 0, 1}, Inks{1, 1, 1, 1, 1, 0.1, 1}, Inks{0.5, 1, 1, 1, 1, 0, 1}}) {
      const Colour colour = Print(*method, green);
      const Inks found = Find(*method, colour, options);
      EXPECT_LT(Difference(Print(*method, found), colour), 0.5) << green[kGreen];
      EXPECT_LT(found[kGreen], 0.2) << green[kGreen];
    }
    for (const double lightness : {80.0, 60.0, 45.0}) {
      const Inks found = Find(*method, {lightness, 3, 5}, options);
      for (int ink = kBlack; ink < std::ssize(found); ++ink)
        EXPECT_EQ(found[ink], 1) << ink << " at " << lightness;
    }
  }
}

// On the way to a vivid solid, in pictures that keep their black. Others take over within a few colours, from
// where cyan, magenta and yellow miss them.
TEST_F(ManyInks, JoinCyanMagentaAndYellowLittleByLittle) {
  constexpr double kJump = 0.2;
  constexpr int kSteps = 256;
  for (const Colour& solid : {Colour{52, -78, 31}, Colour{54, -72, 40}, Colour{26, 24, -62}}) {
    Inks before(method_.GetNrChannels(), 1.0);
    for (int step = 0; step < kSteps; ++step) {
      const double share = step / (kSteps - 1.0);
      const Colour colour{std::lerp(100, solid[0], share), share * solid[1], share * solid[2]};
      const Inks found = Find(method_, colour, {.blackValue = 1, .cmyFirst = true});
      for (std::size_t ink = 0; ink < found.size(); ++ink)
        EXPECT_NEAR(found[ink], before[ink], kJump) << ink << " at " << step << " of " << solid[0];
      before = found;
    }
  }
}

// A pink ink meets the page's violet, which cyan and magenta miss, up to the last steps.
TEST_F(ManyInks, KeepTheInksOfOverprintsUpToTheSolids) {
  constexpr double kJump = 0.2;
  constexpr int kSteps = 256;
  const auto method = MakeWithInk({72, 66, -24});
  const auto page = library_->GetProcFac()->MakeProc("ISOCoated_v2_eci.icc");
  Inks before(method->GetNrChannels(), 1.0);
  for (int step = 0; step < kSteps; ++step) {
    const double paper = 1 - step / (kSteps - 1.0);
    Colour colour{};
    ASSERT_EQ(page->ToLab(Inks{paper, paper, 1, 1}, colour, {.intent = TQor::RenderingIntent::Relative}), 0);
    const Inks found = Find(*method, colour, {.blackValue = 1, .cmyFirst = true});
    for (std::size_t ink = 0; ink < found.size(); ++ink)
      EXPECT_NEAR(found[ink], before[ink], kJump) << ink << " at " << step;
    before = found;
  }
}

// An ink like cyan is nearer to the greens of a page than cyan, until its solid is.
TEST_F(ManyInks, DarkenOverprintsSteadilyWhereAnInkJoinsAndLeaves) {
  constexpr double kLighter = 0.5;
  constexpr int kSteps = 256;
  const auto method = MakeWithInk({65, -45, -37});
  const auto page = library_->GetProcFac()->MakeProc("ISOCoated_v2_eci.icc");
  double darkest = 100;
  for (int step = 0; step < kSteps; ++step) {
    const double paper = 1 - step / (kSteps - 1.0);
    Colour colour{};
    ASSERT_EQ(page->ToLab(Inks{paper, 1, paper, 1}, colour, {.intent = TQor::RenderingIntent::Relative}), 0);
    const double printed = Print(*method, Find(*method, colour, {.blackValue = 1, .cmyFirst = true}))[0];
    EXPECT_LT(printed, darkest + kLighter) << "at " << step;
    darkest = std::min(darkest, printed);
  }
}

// A way along the hue to what cyan and yellow reach would leave out a vivid green ink.
TEST_F(ManyInks, PrintColoursBeyondAllOfThemVividAlongTheHue) {
  constexpr double kMostLost = 13, kJump = 3;
  const TMap options{.gamutMapping = TQor::GamutMapping::AlongHue, .blackValue = 1, .cmyFirst = true};
  const auto method = MakeWithInk({60, -70, 10});
  std::optional<Colour> before;
  for (int chroma = 60; chroma <= 75; ++chroma) {
    const Colour colour{57, -0.985 * chroma, 0.17 * chroma};
    const Colour printed = Print(*method, Find(*method, colour, options));
    EXPECT_LT(Difference(printed, colour), kMostLost) << chroma;
    EXPECT_LT(Difference(printed, before.value_or(printed)), kJump) << chroma;
    before = printed;
  }
}

// Some greens between cyan and the green ink are more vivid of cyan and yellow than of both.
TEST_F(ManyInks, PrintPagesNoWorseThanCyanMagentaAndYellowDo) {
  constexpr double kMostLost = 2;
  const auto method = MakeWithInk({55, -65, 30});
  const TMap options{.blackValue = 1, .cmyFirst = true};
  for (double cyan = 0.7; cyan < 1.05; cyan += 0.1)
    for (double yellow = 0.1; yellow < 1.05; yellow += 0.1) {
      const Colour lab = Print(*method, {1 - std::min(cyan, 1.0), 1, 1 - std::min(yellow, 1.0), 1, 1});
      EXPECT_LT(Difference(Print(*method, Find(*method, lab, options)), lab), kMostLost)
          << cyan << ' ' << yellow;
    }
}

// Beyond the inks the nearest colour can be one of cyan and yellow, and that of the hue one of a green ink.
// Half of both is much duller.
TEST_F(ManyInks, PrintWhatLiesBetweenTheNearestColourAndThatOfItsHue) {
  constexpr double kMostTimes = 3, kSome = 1;
  const TMap ofHue{.gamutMapping = TQor::GamutMapping::AlongHue, .blackValue = 1, .cmyFirst = true};
  TMap nearest = ofHue;
  nearest.gamutMapping = TQor::GamutMapping{2};
  const auto method = MakeWithInk({55, -62, 28});
  for (double a = -74; a < -60; ++a)
    for (double b = 4; b < 28; ++b) {
      const Colour lab{55, a, b};
      const auto miss = [&](const TMap& options) {
        return Difference(Print(*method, Find(*method, lab, options)), lab);
      };
      EXPECT_LT(miss(ofHue), kMostTimes * miss(nearest) + kSome) << a << ' ' << b;
    }
}

// Dark olives and violets in pictures that keep their black lie beyond the inks. Brown and green are equally
// far.
TEST_F(ManyInks, PrintTheLikeForDarkNeighboursBeyondAll) {
  constexpr int kSteps = 400;
  constexpr double kMostAtOnce = 3;  // colours are 0.3 apart at most
  for (const TXYZ2DevMcMethod* const method : {&method_, &measured_})
    for (const double lightness : {6, 9, 12})
      for (const double chroma : {12, 16, 20}) {
        std::optional<Colour> before;
        for (int step = 0; step <= kSteps; ++step) {
          const double hue = 2 * std::numbers::pi * step / kSteps;
          const Colour printed =
              Print(*method, Find(*method, {lightness, chroma * std::cos(hue), chroma * std::sin(hue)},
                                  {.blackValue = 1, .cmyFirst = true}));
          EXPECT_LT(Difference(before.value_or(printed), printed), kMostAtOnce) << lightness << ' ' << hue;
          before = printed;
        }
      }
}
