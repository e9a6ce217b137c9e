/*
 * Asks for the inks of colours and prints them again, to see whether they give back what was
 * asked, with the expected inks and without jumps between neighbours. Device values run from 1 for
 * paper to 0 for a solid. Many tests print chosen inks first, which yields a colour that can be
 * met, and hand it to Find. Others call Convert with XYZ, which also reports a distance: 0 here
 * for colours that are met, below -1 for ones far outside. Special presses are made by replacing
 * toXYZ in a setup before a method is built from it.
 */
#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>
#include <numbers>
#include <numeric>
#include <optional>
#include <random>

#include "platform/parallel/parallel_for.h"
#include "separation/many_inks.h"

TEST_F(ManyInks, PrintTheColoursThatTheyAreFoundFor) {
  const TXYZ2DevMcMethod profile(*library_, SetupOfProfile()), dull(*library_, SetupWithBrown(4));
  for (const TXYZ2DevMcMethod* method : {&method_, &profile, &dull}) {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> anyValue(0, 1);
    std::vector<double> differences;
    while (differences.size() < 2000) {
      constexpr double kMostInk = 3;
      Inks inks(method->GetNrChannels());
      double sum = 0;
      // Draws a value and adds the ink that it means, which is 1 minus the value. Mixtures with
      // more than 3 of ink are drawn again, so the loop ends at 2000 accepted ones. The seed is
      // the same for each method.
      for (double& value : inks) sum += 1 - (value = anyValue(random));
      if (sum > kMostInk) continue;
      const Colour wanted = Print(*method, inks);
      const Inks found = Find(*method, wanted);
      differences.push_back(Difference(Print(*method, found), wanted));
      // With seven channels the values must add up to 4 or more: the wanted colour came from no
      // more than 3 of ink, and the answer may not take more either. 1e-9 allows for rounding in
      // the sum.
      EXPECT_GE(std::accumulate(found.begin(), found.end(), 0.0), method->GetNrChannels() - kMostInk - 1e-9);
    }
    std::ranges::sort(differences);
    // After sorting, element 1000 is the median, and the bound on element 1980 leaves out just the
    // 19 worst. The size is multiplied before it is divided, as 99 / 100 would be 0 in integers.
    EXPECT_LT(differences[differences.size() / 2], 0.02);
    EXPECT_LT(differences[differences.size() * 99 / 100], 0.5);
  }
}

// Two neighbours and a third colour in the place of black are far from there.
TEST_F(ManyInks, PrintDarkBrownsOfAMeasuredPressWithoutBlack) {
  constexpr auto kRelative = TQor::RenderingIntent::Relative;
  const auto press = library_->GetProcFac()->MakeProc("CMYKOGV_ClassicColors");
  const Colour brown{36, 0, 20};
  Inks inks(7);
  Colour printed;
  // The mask has 0 for the fourth channel, black. FromLab and ToLab need the same intent here,
  // otherwise the printed colour could not be compared with the brown. A failure of either ends
  // the test, as the values after it would mean nothing.
  ASSERT_EQ(press->FromLab(brown, inks, {}, {.intent = kRelative, .limits = {.mask = {1, 1, 1, 0, 1, 1, 1}}}),
            0);
  ASSERT_EQ(press->ToLab(inks, printed, {.intent = kRelative}), 0);
  EXPECT_LT(Difference(printed, brown), 1) << testing::PrintToString(inks);
}

// Where a job leaves out the dark ones, a beige is the darkest.
TEST_F(ManyInks, TakeNoPaleInkForBlack) {
  TXYZ2DevSetup setup = SetupOf(Press("cmy"), -1);
  setup.inks = {TQor::InkSetInk::Magenta, TQor::InkSetInk::Yellow, TQor::InkSetInk::None};
  setup.toXYZ = [press = Press("cmyko")](std::span<const double> device, std::span<double> xyz) {
    // One index serves both spans, as this press has three channels just as XYZ has three values.
    // With another number of channels, device would need a stride of its own.
    for (std::size_t i = 0; i < xyz.size(); i += 3) {
      // The third ink is a pale mixture: as a solid it prints black at 0.85 and orange at 0.9. Its
      // device value is turned into an amount first, so 0 becomes 1.
      const double beige = 1 - device[i + 2];
      std::ranges::copy(press.XYZ(Inks{1, device[i], device[i + 1], 1 - 0.15 * beige, 1 - 0.1 * beige}),
                        &xyz[i]);
    }
    return 0;
  };
  const TXYZ2DevMcMethod method(*library_, setup);
  for (const double magenta : {0.0, 0.1, 0.2, 0.3})
    for (const double yellow : {0.0, 0.3, 0.6}) {
      const Colour wanted = Print(method, {1 - magenta, 1 - yellow, 0});
      EXPECT_LT(Difference(Print(method, Find(method, wanted)), wanted), 1) << magenta << ' ' << yellow;
    }
}

// Solids under a white print tints that are a little more vivid.
TEST_F(ManyInks, HideNoneUnderAnOpaqueWhite) {
  constexpr double kWhite = 0.9;
  const Press press("cmyko");
  // The white comes behind the five inks of the press, so its index equals their count.
  const int white = static_cast<int>(press.InkCount());
  const auto paper = press.XYZ(Inks(white, 1.0));
  TXYZ2DevSetup setup = SetupOf(press, kBlack);
  setup.channels = white + 1;
  setup.inks.push_back(TQor::InkSetInk::None);
  // This holds references to press, paper and white, so these must outlive the method that calls
  // it.
  setup.toXYZ = [&](std::span<const double> device, std::span<double> xyz) {
    for (std::size_t i = 0; i < xyz.size(); i += 3, device = device.subspan(white + 1)) {
      const auto below = press.XYZ(device.first(white));
      // At 0 the white hides what is below and gives 0.9 of the paper, and at 1 it changes
      // nothing. In between, square roots are mixed and the result is squared: with a paper of 100
      // and 25 below, half a white mixes 9.49 and 5 to 7.24, which gives 52.5.
      for (int axis = 0; axis < 3; ++axis)
        xyz[i + axis] =
            std::pow(std::lerp(std::sqrt(kWhite * paper[axis]), std::sqrt(below[axis]), device[white]), 2);
    }
    return 0;
  };
  const TXYZ2DevMcMethod method(*library_, setup);
  for (int ink = 0; ink < kBlack; ++ink)
    for (const double tint : {0.3, 0.5, 0.7})
      for (const double other : {0.4, 0.6, 0.8}) {
        constexpr double kMoreVivid = 1.1;
        Inks inks(method.GetNrChannels(), 1.0);
        inks[ink] = tint;
        // The remainder pairs the last ink before black with the first, so black never takes part.
        inks[(ink + 1) % kBlack] = other;
        const Colour lab = Print(method, inks);
        const Inks found = Find(method, {lab[0], kMoreVivid * lab[1], kMoreVivid * lab[2]});
        EXPECT_EQ(found[white], 1) << testing::PrintToString(inks);
      }
}

TEST_F(ManyInks, ReachColoursBetweenTheStepsOfAProcess) {
  const auto print = [whole = SetupOf(press_, kBlack).toXYZ](std::span<const double> device,
                                                             std::span<double> xyz) {
    constexpr double kSteps = 100;
    Inks rounded(device.begin(), device.end());
    // Prints in whole percents, so 0.334 and 0.33 give the same colour. A small change of an ink
    // can thus change nothing, and a search that trusted such changes alone would stand still.
    for (double& value : rounded) value = std::round(value * kSteps) / kSteps;
    return whole(rounded, xyz);
  };
  const TXYZ2DevMcMethod method(*library_, {.channels = 7, .blackChannel = kBlack, .toXYZ = print});
  for (int i = 0; i < 140; ++i) {
    const double lightness = 20 + i / 2.0;
    Colour xyz;
    method.GetLabSpace().LabToXYZ(Colour{lightness, 5, 5}, xyz);
    Inks inks(7);
    double distance;
    ASSERT_TRUE(method.Convert(TMap(), xyz, inks, distance));
    // The steps may leave out the exact colour, yet the distance has to be 0 as for a colour that
    // is met. The next check allows the print itself a difference of up to 1.
    EXPECT_EQ(distance, 0) << lightness;
    EXPECT_LT(Difference(Print(method, inks), {lightness, 5, 5}), 1) << lightness;
  }
}

TEST_F(ManyInks, PrintColoursThatTheNearestInkMisses) {
  // Red is near to what magenta and orange print together, but can't print it.
  const Press press("cmykor");
  const TXYZ2DevMcMethod method(*library_, SetupOf(press, kBlack));
  for (const double magenta : {0.4, 0.5, 0.6})
    for (const double orange : {0.4, 0.5, 0.6}) {
      // Magenta and orange print this colour, so a miss comes from the choice of inks and not from
      // a colour out of reach.
      const Colour wanted = Print(method, {1, magenta, 1, 1, orange, 1});
      EXPECT_LT(Difference(Print(method, Find(method, wanted)), wanted), 1) << magenta << " " << orange;
    }
}

TEST_F(ManyInks, PrintEverySolidWithItsOwnInk) {
  for (int ink = 0; ink < method_.GetNrChannels(); ++ink) {
    Inks solid(method_.GetNrChannels(), 1.0);
    solid[ink] = 0;
    // All channels are compared, so a mixture that prints the same colour as the solid fails too.
    const Inks found = Find(method_, Print(method_, solid));
    for (int i = 0; i < method_.GetNrChannels(); ++i)
      EXPECT_NEAR(found[i], solid[i], 0.01) << ink << ' ' << i;
  }
}

// Black dots show in skin, though orange and black would print it.
TEST_F(ManyInks, PrintLightCleanColoursWithoutBlack) {
  struct {
    Colour colour;
    double mostBlack;
  } cases[] = {{{82, 16, 20}, 0.06}, {{85, -18, 12}, 0.06}, {{72, 23, 33}, 0.15}};
  for (const TXYZ2DevMcMethod* method : {&method_, &measured_}) {
    for (const auto& [colour, mostBlack] : cases) {
      const Inks found = Find(*method, colour);
      EXPECT_LT(1 - found[kBlack], mostBlack) << testing::PrintToString(found);
      EXPECT_LT(Difference(Print(*method, found), colour), 0.1);
    }
    // Keeps the checks above from being met by leaving out black altogether: this shadow must have
    // more than 40 percent of it.
    EXPECT_LT(Find(*method, {35, 5, 10})[kBlack], 0.6) << "shadows have it";
  }
}

TEST_F(ManyInks, PrintTintsOfASpotInkWithItAlone) {
  const TXYZ2DevMcMethod method(*library_, SetupWithBrown(5)), cream(*library_, SetupWithBrown(5, 0.2));
  for (const TXYZ2DevMcMethod* const press : {&method, &cream})
    for (const double value : {0.75, 0.5, 0.0}) {
      // Brown is the sixth channel. The other five have to stay at paper, even where a mixture of
      // them would print the same tint.
      const Inks tint{1, 1, 1, 1, 1, value}, found = Find(*press, Print(*press, tint));
      for (int i = 0; i < 6; ++i) EXPECT_NEAR(found[i], tint[i], 0.01) << value << ' ' << i;
    }
  const Colour brighter{62, 45, 60};
  const Inks found = Find(method, brighter);
  // Here the brown has to be gone entirely, without a trace, and the others must still meet the
  // colour closely.
  EXPECT_EQ(found[5], 1);
  EXPECT_LT(Difference(Print(method, found), brighter), 0.1);
}

// The way along the hue first comes to what cyan prints with yellow, and then to what it prints with green.
TEST_F(ManyInks, KeepTheInksOfTheirNeighboursAlongTheHue) {
  constexpr double kJump = 0.05;
  const auto method = MakeWithInk({55, -65, 30});
  std::optional<Inks> before;
  for (double lightness = 58; lightness < 63; lightness += 0.05) {
    const Inks found = Find(*method, {lightness, -57, -3}, {.gamutMapping = TQor::GamutMapping::AlongHue});
    for (std::size_t ink = 0; ink < found.size(); ++ink)
      EXPECT_NEAR(found[ink], before.value_or(found)[ink], kJump) << ink << " at " << lightness;
    before = found;
  }
}

// With yellow and magenta barred, red and green print oranges as browns at best.
TEST_F(ManyInks, PassSteadilyFromHuesThatTheyPrintToOthersAlongTheHue) {
  const TXYZ2DevMcMethod method(*library_, SetupOf(Press("ckrgb"), 1));
  // Hues run from 34 to 115 degrees and are 0.36 apart at this chroma. Printed colours may move by
  // up to 6 at once, so a fast passage is allowed but no leap.
  constexpr double kMostAtOnce = 6, kStep = 0.005, kChroma = 72;
  std::optional<Colour> before;
  for (double hue = 0.6; hue < 2; hue += kStep) {
    const Colour asked{69, kChroma * std::cos(hue), kChroma * std::sin(hue)};
    const Colour printed = Print(method, Find(method, asked, {.gamutMapping = TQor::GamutMapping::AlongHue}));
    EXPECT_LT(Difference(before.value_or(printed), printed), kMostAtOnce) << hue;
    before = printed;
  }
}

TEST_F(ManyInks, ChangeSteadilyFromColourToColour) {
  const auto change = [](const Inks& a, const Inks& b) {
    double most = 0;
    // The ink that moves most decides, so that a jump of one isn't averaged away by others that
    // rest.
    for (std::size_t i = 0; i < a.size(); ++i) most = std::max(most, std::abs(a[i] - b[i]));
    return most;
  };
  // All around at several lightnesses and chromas.
  for (const double lightness : {25.0, 40.0, 55.0, 70.0, 85.0}) {
    for (const double chroma : {2.0, 15.0, 30.0, 45.0}) {
      const auto at = [&](double hue) {
        return Find(method_, {lightness, chroma * std::cos(hue), chroma * std::sin(hue)});
      };
      constexpr int kHues = 200;
      // One step is 1.8 degrees, and eight halvings bring it down to 0.007. A steep but even
      // change shrinks along with it, while a jump keeps its size and fails.
      constexpr double kStep = 2 * std::numbers::pi / kHues, kSteady = 0.1;
      for (int i = 0; i < kHues; ++i) {
        double from = i * kStep, to = from + kStep;
        Inks first = at(from), last = at(to);
        // Where the inks change fast, only a jump stays when the way becomes shorter.
        for (int halvings = 0; halvings < 8 && change(first, last) > kSteady; ++halvings) {
          const double middle = (from + to) / 2;
          Inks between = at(middle);
          // This must be decided before between is moved from. Bounds and inks then follow the
          // same choice: if the first half changes more, middle becomes the new end and its inks
          // the new last. The other end is kept, so a halving costs one search.
          const bool isInFirstHalf = change(first, between) > change(between, last);
          (isInFirstHalf ? to : from) = middle;
          (isInFirstHalf ? last : first) = std::move(between);
        }
        EXPECT_LE(change(first, last), kSteady) << lightness << ' ' << chroma << ' ' << from;
      }
    }
  }
}

// Yellow greys lie beyond these inks. Black is as near to some as cyan under orange is to others.
TEST_F(ManyInks, TurnFromBlackToOthersOnceWithoutYellow) {
  const auto database = library_->GetInkDatabase();
  // kInk is an index into the order in which the loops below add the inks, where black comes
  // third. That order also has to agree with the letters of the press from which the setup is
  // made.
  TProcInk::Inks inks{.inks = {}, .kInk = 2};
  for (const char* const name : {"Cyan", "Magenta", "Black"})
    inks.inks.push_back(database->NewInkByName("process", name));
  for (const char* const name : {"Orange", "Violet"})
    inks.inks.push_back(database->NewInkByName("ClassicColors", name));
  TXYZ2DevSetup setup = SetupOf(Press("cmkov"), inks.kInk);
  // Copies of this function share one press through the pointer, which keeps it alive as long as
  // one of them exists.
  setup.toXYZ = [press = std::make_shared<TProcInk>(library_, inks)](std::span<const double> device,
                                                                     std::span<double> xyz) {
    return press->ToXYZ(device, xyz, {});
  };
  const TXYZ2DevMcMethod method(*library_, setup);
  for (const double lightness : {15.0, 20.0, 22.5, 25.0, 30.0}) {
    constexpr double kOthers = 0.3;
    int turns = 0;
    double before = 1;
    for (double yellow = 0; yellow < 12; yellow += 0.1) {
      const double black = Find(method, {lightness, -0.2 * yellow, yellow})[inks.kInk];
      // Counts steps in which black moves by more than 0.3, up or down. The first colour is left
      // out, since before holds no answer yet. Leaving black and coming back to it at once would
      // count as 2.
      turns += yellow > 0 && std::abs(black - before) > kOthers;
      before = black;
    }
    EXPECT_LE(turns, 1) << lightness;
  }
}

// Solid cyan and yellow come nearer to some vivid greens than a green ink, but mixtures of all three are
// dull: images would print these between the two.
TEST_F(ManyInks, GiveWayOnlyToOthersThatMeetAColour) {
  constexpr double kMet = 0.5;
  constexpr int kSteps = 60;
  const auto method = MakeWithInk({55, -65, 30});
  int others = 0;
  for (int step = 0; step < kSteps; ++step) {
    const double dark = step / double{kSteps};
    const Colour green{std::lerp(54.3, 45.2, dark), std::lerp(-73.1, -60, dark), std::lerp(33.8, 27.6, dark)};
    const Inks found = Find(*method, green);
    // A value above 0.5 means less than half of cyan, so cyan and yellow haven't taken over and
    // there is nothing to judge.
    if (found[0] > 0.5) continue;
    ++others;
    EXPECT_LT(Difference(green, Print(*method, found)), kMet) << "at " << step;
  }
  // Without this the test would also pass if no colour had got past the check for cyan.
  EXPECT_GT(others, 0);
}

// What is printed to find inks takes most of the time of a job that begins.
TEST_F(ManyInks, TakeFewTriesForDarkPapersAndColoursBeyondThem) {
  std::atomic<int> printed = 0;
  TXYZ2DevSetup setup = SetupOf(Press("cmkgv"), 2);
  // print takes a copy of the function before the assignment replaces it. A reference to
  // setup.toXYZ would make the new function call itself without end. The counter adds up colours,
  // with three values each, and not calls.
  setup.toXYZ = [&, print = setup.toXYZ](std::span<const double> device, std::span<double> xyz) {
    printed += static_cast<int>(xyz.size() / 3);
    return print(device, xyz);
  };
  const TXYZ2DevMcMethod method(*library_, setup);
  // This is what building the method printed. The exchange also sets the counter back to 0, so
  // that the searches below are counted alone.
  const int ofWhite = printed.exchange(0);
  constexpr int kColours = 100, kMostTries = 300;
  for (int i = 0; i < kColours; ++i) {
    Colour xyz;
    // Spreads the colours over three axes with integer steps: i = 37 gives a lightness of 65, an a
    // of -8 and a b of 40.
    method.GetLabSpace().LabToXYZ(Colour{30.0 + i % 10 * 5, i / 10 * 4.0 - 20, 30.0 + i % 7 * 5}, xyz);
    Inks inks(5);
    double distance;
    EXPECT_TRUE(method.Convert({.gamutMapping = TQor::GamutMapping::AlongHue}, xyz, inks, distance));
  }
  EXPECT_LT(printed.exchange(0), kColours * kMostTries) << "yellow without a yellow ink";
  setup.paper = {0.01, 0.01, 0.01};  // others are hundreds of times as far apart
  const TXYZ2DevMcMethod onBlack(*library_, setup);
  // The exchange in the check above emptied the counter, so this counts just the building of
  // onBlack, measured against that on the usual paper.
  EXPECT_LT(printed, 10 * ofWhite);
}

TEST_F(ManyInks, AreFoundOnAllThreadsAsOnOne) {
  constexpr int kColours = 500;
  const auto colourAt = [](int i) {
    // Works like the digits of a number, so all 500 colours differ: i = 437 gives 70, -10 and 40.
    return Colour{i % 10 * 10.0, i / 10 % 8 * 20.0 - 70, i / 80 * 20.0 - 60};
  };
  // Nothing has been asked of this method before the threads start, so anything that it fills on
  // demand would be filled by several at once. The answers must equal those of method_ exactly,
  // whatever the order of the searches.
  const TXYZ2DevMcMethod fresh(*library_, SetupOf(press_, kBlack));
  std::vector<Inks> found(kColours);
  const auto find = [&](int first, int end) {
    for (int i = first; i < end; ++i) found[i] = Find(fresh, colourAt(i));
    return 0;
  };
  EXPECT_EQ(TQor::ParallelFor(find, kColours, 1), 0);
  for (int i = 0; i < kColours; ++i) EXPECT_EQ(found[i], Find(method_, colourAt(i))) << i;
}

TEST_F(ManyInks, AnswerForAnyNumber) {
  constexpr double kNaN = std::numeric_limits<double>::quiet_NaN(),
                   kInfinity = std::numeric_limits<double>::infinity();
  // With six equal inks, very different device values print the same colour, and no choice between
  // them brings another hue.
  Press alike("kkkkkk");
  const TXYZ2DevMcMethod sameInks(*library_, SetupOf(alike, -1));
  for (const TXYZ2DevMcMethod* method : {&method_, &sameInks}) {
    const Inks none(method->GetNrChannels(), 1.0);
    Inks inks(method->GetNrChannels());
    double distance;
    for (const Colour& xyz : {Colour{kNaN, 50, 50}, {50, kInfinity, 50}}) {
      EXPECT_FALSE(method->Convert(TMap(), xyz, inks, distance));
      // inks starts with zeros, which are solids, so this shows that Convert writes bare paper
      // even when it returns false.
      EXPECT_EQ(inks, none);
    }
    for (const Colour& xyz : {Colour{1e5, 0, 0}, {0, 1e5, 0}, {-50, 20, 300}, {0, 0, 0}}) {
      EXPECT_TRUE(method->Convert(TMap(), xyz, inks, distance));
      EXPECT_LT(distance, -1);
      // Put as what must hold, so that NaN, for which both comparisons are false, fails as well.
      for (const double value : inks) EXPECT_TRUE(value >= 0 && value <= 1);
    }
    EXPECT_TRUE(method->Convert(TMap(), method->GetWhite(), inks, distance));
    EXPECT_EQ(inks, none);
    EXPECT_EQ(distance, 0);
  }
}

TEST_F(ManyInks, PrintOnlyWithThoseThatAreKnownTogether) {
  const struct {
    const char* what;
    std::vector<KnownInks> known;
  } cases[] = {
      {"further inks with two others and black",
       {{{0, 1, 2, 3}}, {{1, 2, 3, 4}}, {{0, 2, 3, 5}}, {{0, 1, 3, 6}}}},
      {"ramps of further inks", {{{4}}, {{5}}, {{0, 1, 2, 3}}, {{3, 6}}}},
      {"pairs with black, also on the solid between them",
       {{{0, 3, 6}},
        {{1, 3, 6}},
        {{1, 3, 4}},
        {{2, 3, 4}},
        {{2, 3, 5}},
        {{0, 3, 5}},
        {{1, 2, 3}, {4}},
        {{0, 2, 3}, {5}}}},
      {"without black", {{{0, 1, 2}}, {{3}}, {{4, 5}}}},
      {"nothing", {{{0}}, {{1}}, {{2}}}},
  };
  for (const auto& [what, known] : cases) {
    const TXYZ2DevMcMethod method(*library_, SetupOfMeasured(known));
    std::mt19937 random(1);
    std::uniform_real_distribution<double> anyValue(0, 1);
    std::vector<double> differences;
    for (int i = 0; i < 1000; ++i) {
      // The sets take turns. The inks in printed get random values, those in solid are fully on,
      // and the rest stay at paper, so the wanted colour can be met within that one set.
      const auto& [printed, solid] = known[i % known.size()];
      Inks inks(method.GetNrChannels(), 1.0);
      for (const int ink : printed) inks[ink] = anyValue(random);
      for (const int ink : solid) inks[ink] = 0;
      const Colour wanted = Print(method, inks);
      const Inks found = Find(method, wanted);
      differences.push_back(Difference(Print(method, found), wanted));
      EXPECT_TRUE(std::ranges::any_of(
          known,
          [&](const KnownInks& together) {
            for (int ink = 0; ink < std::ssize(found); ++ink) {
              const bool isSolid = std::ranges::count(together.solid, ink) > 0;
              // A set is ruled out when one of its solids isn't full or when an ink outside it
              // leaves any trace. For {{1, 2, 3}, {4}}, ink 4 fits at 0 but not at 0.1. It is
              // enough that one set fits, which need not be the one that the colour was printed
              // with.
              if (isSolid ? found[ink] > 0 : found[ink] < 1 && std::ranges::count(together.printed, ink) == 0)
                return false;
            }
            return true;
          }))
          << what << ": " << testing::PrintToString(found);
    }
    EXPECT_LT(std::accumulate(differences.begin(), differences.end(), 0.0) / differences.size(), 0.05)
        << what;
    // The mean above would hide a single bad search among 1000, which this bound catches.
    EXPECT_LT(std::ranges::max(differences), 2) << what;
  }
}
