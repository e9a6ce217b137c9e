#include <algorithm>
#include <numeric>
#include <random>

#include "separation/many_inks.h"

TEST_F(ManyInks, PrintColoursWithinALimitWhereOthersDo) {
  constexpr double kMostInk = 2;
  const double rounding = 0.5 / 255 * method_.GetNrChannels();  // by which bytes can be more
  std::mt19937 random(1);
  std::uniform_real_distribution<double> anyValue(0, 1);
  for (int i = 0; i < 300; ++i) {
    // A solid, a tint and black.
    Inks inks(method_.GetNrChannels(), 1.0);
    inks[i % kBlack] = 0;
    inks[4 + i % 2] = anyValue(random);
    inks[kBlack] = 1 - inks[4 + i % 2];
    const Colour wanted = Print(method_, inks);
    const Inks found = Find(method_, wanted, {.mostInk = kMostInk + rounding});
    EXPECT_LT(Difference(Print(method_, found), wanted), 1) << testing::PrintToString(inks);
    EXPECT_GE(std::accumulate(found.begin(), found.end(), 0.0), method_.GetNrChannels() - kMostInk - 1e-9);
  }
}

// A limit that acts at once would exchange plates, and print lighter again behind it.
TEST_F(ManyInks, DarkenGreysSteadilyWithinAnInkLimit) {
  constexpr double kLighter = 0.5, kJump = 0.2, kLeastBlack = 0.3;
  constexpr int kSteps = 256;
  const TXYZ2DevMcMethod profile(*library_, SetupOfProfile());
  for (const TXYZ2DevMcMethod* method : {&method_, &measured_, &profile})
    for (const double mostInk : {2.0, 2.4, 2.8}) {
      double darkest = 100;
      Inks before(method->GetNrChannels(), 1.0);
      for (int step = 0; step < kSteps; ++step) {
        const double lightness = 100 - 100.0 * step / (kSteps - 1);
        const TMap options{.blackValue = std::clamp(lightness / 60, kLeastBlack, 1.0),
                           .blackFloor = kLeastBlack,
                           .cmyFirst = true,
                           .mostInk = mostInk};
        const Inks found = Find(*method, {lightness, 0, 0}, options);
        const double printed = Print(*method, found)[0];
        EXPECT_LT(printed, darkest + kLighter) << lightness << " within " << mostInk;
        darkest = std::min(darkest, printed);
        for (std::size_t ink = 0; ink < found.size(); ++ink)
          EXPECT_NEAR(found[ink], before[ink], kJump) << ink << " at " << lightness << " within " << mostInk;
        EXPECT_GE(std::accumulate(found.begin(), found.end(), 0.0), method->GetNrChannels() - mostInk - 1e-4);
        before = found;
      }
    }
}

// Cyan, magenta and yellow that fill the limit leave no room for the black that would make some.
TEST_F(ManyInks, ReachDarkColoursWithinAnInkLimit) {
  constexpr double kNear = 1.5;
  const TMap options{.blackValue = 1, .cmyFirst = true, .mostInk = 2.4};
  for (const double lightness : {26, 30, 34, 38, 42})
    for (const double a : {-10, -2, 6, 14})
      for (const double b : {-10, -2, 6, 14}) {
        const Colour wanted{lightness, a, b};
        EXPECT_LT(Difference(Print(method_, Find(method_, wanted, options)), wanted), kNear)
            << lightness << " " << a << " " << b;
      }
}

// Of these shadows, too, which only much more of it leaves room for.
TEST_F(ManyInks, BringBlackLittleByLittleWithinAnInkLimit) {
  constexpr double kNear = 0.5, kJump = 0.1;
  for (const double mostInk : {2.4, 2.6, 2.8}) {
    const TMap options{.blackValue = 1, .cmyFirst = true, .mostInk = mostInk};
    Inks before;
    for (double lightness = 45; lightness > 18; lightness -= 0.25) {
      const Colour wanted{lightness, 6, 5};
      const Inks found = Find(method_, wanted, options);
      EXPECT_LT(Difference(Print(method_, found), wanted), kNear) << lightness << " within " << mostInk;
      for (std::size_t ink = 0; ink < before.size(); ++ink)
        EXPECT_NEAR(found[ink], before[ink], kJump) << ink << " at " << lightness << " within " << mostInk;
      before = found;
    }
  }
}

// Two overprints come near these colours, and what lies between both is far from them.
TEST_F(ManyInks, PrintNoMixtureWithinAnInkLimitThatIsWorseThanEither) {
  constexpr double kNear = 6;
  for (const Colour& wanted : {Colour{51, -76, 27}, {39, 13, 45}, {28, 37, 19}})
    EXPECT_LT(Difference(Print(method_, Find(method_, wanted, {.mostInk = 2})), wanted), kNear)
        << testing::PrintToString(wanted);
}

// Solids of two inks print these colours and fill the limit. Others with black miss them, and what lies
// between both is worse.
TEST_F(ManyInks, PrintWhatSolidsThatFillAnInkLimitDo) {
  constexpr double kNear = 2;
  for (const Colour& wanted :
       {Colour{22.9, 39.5, 9.2}, {40.8, -1.7, 47.6}, {21.4, -5.3, -25.4}, {27.4, 39.4, 13.3}})
    EXPECT_LT(Difference(Print(method_, Find(method_, wanted, {.mostInk = 2})), wanted), kNear)
        << testing::PrintToString(wanted);
}

// Where two solids fill the limit and miss the page's, black would end to make them more vivid, and others
// would take their place.
TEST_F(ManyInks, DarkenOverprintsSteadilyWithinAnInkLimit) {
  constexpr double kLighter = 0.5, kJump = 0.3, kMostInk = 1.98;
  constexpr int kSteps = 256;
  const auto page = library_->GetProcFac()->MakeProc("ISOCoated_v2_eci.icc");
  const TXYZ2DevMcMethod pale(*library_, SetupOf(Press("cmykrb", {.gain = 0.1, .density = 0.85}), kBlack));
  for (const int without : {0, 1, 2}) {
    double darkest = 100;
    Inks before(pale.GetNrChannels(), 1.0);
    for (int step = 0; step < kSteps; ++step) {
      const double share = step / (kSteps - 1.0);
      Inks overprint{1 - share, 1 - share, 1 - share, 1};
      overprint[without] = 1;
      Colour colour{};
      ASSERT_EQ(page->ToLab(overprint, colour, {.intent = TQor::RenderingIntent::Relative}), 0);
      const TMap options{.blackValue = 1 - 0.2 * share, .cmyFirst = true, .mostInk = kMostInk};
      const Inks found = Find(pale, colour, options);
      const double printed = Print(pale, found)[0];
      EXPECT_LT(printed, darkest + kLighter) << step << " without " << without;
      darkest = std::min(darkest, printed);
      for (std::size_t ink = 0; ink < found.size(); ++ink)
        EXPECT_NEAR(found[ink], before[ink], kJump) << ink << " at " << step << " without " << without;
      before = found;
    }
  }
}

// Nothing that was printed with these inks is below such a limit.
TEST_F(ManyInks, KeepLimitsThatAreLessThanASolidTheyWereMeasuredWith) {
  constexpr double kMostInk = 0.3;
  const TXYZ2DevMcMethod method(*library_, SetupOfMeasured({{{1, 2, 3}, {4}}}));
  const Inks found = Find(method, {50, -60, 20}, {.mostInk = kMostInk});
  EXPECT_GE(std::accumulate(found.begin(), found.end(), 0.0), method.GetNrChannels() - kMostInk - 1e-9);
}
