/*
 * Tests how colours are separated into four inks when a certain black is asked for. Two methods
 * are tried, one built from the press model and one from a profile in the sample library, and the
 * tests share both. A request goes through Separate(), which converts Lab to XYZ, asks for inks
 * and then computes the colour those inks print, so that results are judged by colour as well as
 * by ink. Device values run from 1 for no ink to 0 for solid, and a distance of 0 means that the
 * colour was reached, a negative one that it was missed.
 */
#include "separation/black_separation.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <random>
#include <thread>

#include "library/tlibrary.h"
#include "process/tproc.h"
#include "process/tprocfac.h"
#include "separation/known_ends.h"
#include "separation/press_method.h"
#include "support/sample_library.h"
#include "tqor/library.h"

namespace {

using Colour = std::array<double, 3>;
using Inks = std::array<double, 4>;

constexpr int kBlack = 3, kGridLevels = 17;

TXYZ2DevSetup SetupOfProfile() {
  const auto library = TQor_Init(SampleLibrary().string());
  const auto proc = library->Get()->GetProcFac()->MakeProc("ISOCoated_v2_eci.icc");
  // The lambda keeps its own copies of both handles, because it is called long after this function
  // has returned.
  return {.channels = 4, .blackChannel = kBlack, .toXYZ = [library, proc](auto device, auto xyz) {
            return proc->ToXYZ(device, xyz, {});
          }};
}

const TXYZ2DevS2SMethod& PressMethod() {
  // Built on first use and then shared, also between threads. It is const, so no test can change
  // its setup for the next.
  static const TXYZ2DevS2SMethod method(SetupOf(Press("cmyk"), kBlack), kGridLevels);
  return method;
}
const TXYZ2DevS2SMethod& ProfileMethod() {
  static const TXYZ2DevS2SMethod method(SetupOfProfile(), kGridLevels);
  return method;
}

// An empty value leaves the choice of black to the method. A black of 1 asks for none of that ink,
// 0 for solid.
TMap AskFor(std::optional<double> black) {
  TMap options;
  options.backProjection = kToNearest;
  options.blackValue = black;
  return options;
}

struct Answer {
  Inks device;
  double distance;
  Colour lab;  // of what it prints
};
Answer Separate(const TXYZ2DevMethod& method, const TMap& options, const Colour& lab) {
  Colour xyz;
  method.GetLabSpace().LabToXYZ(lab, xyz);
  Answer answer;
  // ASSERT_TRUE would not compile in a function that returns a value, so a failure is recorded
  // here and the test goes on.
  EXPECT_TRUE(method.Convert(options, xyz, answer.device, answer.distance));
  EXPECT_TRUE(method.ToLab(answer.device, answer.lab));
  return answer;
}

double Difference(ColorIn a, ColorIn b) { return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]); }

// From the first colour over the second to the third.
std::vector<Inks> SeparateRamp(const TXYZ2DevMethod& method, const TMap& options,
                               const std::array<Colour, 3>& ramp, int steps) {
  std::vector<Inks> inks;
  for (int i = 0; i <= steps; ++i) {
    // Runs from 0 to 2, one unit for each leg. With 255 steps, i = 51 gives 0.4, on the first leg,
    // and i = 204 gives 1.6, which is 0.6 of the second. Both ends are included, so there are
    // steps + 1 results.
    const double place = 2.0 * i / steps;
    const auto& [from, to] = place < 1 ? std::pair(ramp[0], ramp[1]) : std::pair(ramp[1], ramp[2]);
    Colour lab;
    for (int j = 0; j < 3; ++j) lab[j] = std::lerp(from[j], to[j], place < 1 ? place : place - 1);
    inks.push_back(Separate(method, options, lab).device);
  }
  return inks;
}

}  // namespace

TEST(BlackSeparation, PrintsEveryColourWithTheBlackAskedForOrTheNearest) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> any(0, 1);
  for (const auto* method : {&PressMethod(), &ProfileMethod()}) {
    for (const double asked : {1.0, 0.75, 0.5, 0.25, 0.0}) {
      std::vector<double> differences;
      for (int i = 0; i < 2000; ++i) {
        // Starting from inks rather than from Lab makes sure that the colour can be printed.
        const Inks device{any(random), any(random), any(random), any(random)};
        Colour lab;
        ASSERT_TRUE(method->ToLab(device, lab));
        const Answer answer = Separate(*method, AskFor(asked), lab);
        differences.push_back(Difference(answer.lab, lab));
        // The colour can be had with the black of `device`, so none farther from the one asked for will do.
        constexpr double kSame = 0.01;
        // If the drawn black is 0.3 and 1 is asked for, the answer must be at least 0.29.
        EXPECT_LE(std::abs(answer.device[kBlack] - asked), std::abs(device[kBlack] - asked) + kSame);
      }
      std::ranges::sort(differences);
      // Of 2000 sorted differences this is number 1980 counted from 0, so at most 19 may be larger
      // than the limit.
      EXPECT_LT(differences[differences.size() * 99 / 100], 0.05) << "black " << asked;
      EXPECT_LT(differences.back(), 0.5) << "black " << asked;
    }
  }
}

TEST(BlackSeparation, AnswersTheSameWhateverBlackWasAskedForBefore) {
  const TXYZ2DevMethod& method = PressMethod();
  constexpr std::array kBlacks{1.0, 0.7, 0.3, 0.0};
  constexpr Colour kBeyondInks{50, 110, -90};
  for (const Colour& lab : {Colour{60, 10, 20}, {35, -20, -15}, {80, 0, 60}, {20, 5, 5}, kBeyondInks}) {
    // Lives through all the blacks of one colour, so later requests meet what earlier ones left in
    // it.
    KnownEnds known;
    for (const double black : kBlacks) {
      // Asked before a KnownEnds is in use in this round, as the reference. The comparison with it
      // allows small differences.
      const Answer plain = Separate(method, AskFor(black), lab);
      const KnownEnds::InUse inUse(known);
      const Answer answer = Separate(method, AskFor(black), lab);
      EXPECT_LT(Difference(answer.lab, plain.lab), 0.05);
      EXPECT_NEAR(answer.device[kBlack], plain.device[kBlack], 0.01);
      // An empty KnownEnds must lead to exactly the same inks as the one already used for other
      // blacks.
      KnownEnds nothing;
      const KnownEnds::InUse first(nothing);
      EXPECT_EQ(Separate(method, AskFor(black), lab).device, answer.device);
    }
    // Another colour on the way gets its own inks.
    constexpr Colour kOther{70, -10, 10};
    // Again the reference comes first, then the same request with the KnownEnds that served the
    // colour above.
    const Answer other = Separate(method, AskFor(0.5), kOther);
    const KnownEnds::InUse inUse(known);
    EXPECT_EQ(Separate(method, AskFor(0.5), kOther).device, other.device);
  }
}

// A walk that leaves the inks and comes back, by short and long steps. A new thread remembers no colour.
TEST(BlackSeparation, AnswersTheSameWhateverColourWasAskedForBefore) {
  constexpr int kSteps = 400;
  constexpr double kShort = 2, kLong = 40, kBack = 0.02;
  constexpr Colour kGrey{50, 0, 0};
  std::mt19937 dice(1);
  std::uniform_real_distribution<double> change(-1, 1);
  Colour lab = kGrey;
  for (int step = 0; step < kSteps; ++step) {
    // Each step pulls the colour 2 percent back towards grey, so the walk cannot drift off for
    // good. Every fifth step moves each coordinate by up to 40, the others by up to 2.
    for (int i = 0; i < 3; ++i)
      lab[i] = std::lerp(lab[i], kGrey[i], kBack) + (step % 5 ? kShort : kLong) * change(dice);
    TMap options = AskFor(1);
    // Every seventh request keeps the hue instead, so a change of mode between neighbouring
    // requests is covered too.
    options.backProjection = step % 7 ? kToNearest : kKeepHue;
    Inks alone;
    // The join makes sure that the inks are written before they are read below.
    std::jthread([&] { alone = Separate(PressMethod(), options, lab).device; }).join();
    // This thread has been through all the earlier steps, and its inks must still equal those of
    // the new thread exactly.
    ASSERT_EQ(Separate(PressMethod(), options, lab).device, alone) << "step " << step;
  }
}

TEST(BlackSeparation, ChangesNoInkInSteps) {
  constexpr Colour kWhite{100, 0, 0}, kDarkest{0, 0, 0};
  constexpr std::array<Colour, 3> kRamps[] = {
      {kWhite, {50, 0, 0}, kDarkest},
      {kWhite, {50, 60, 40}, kDarkest},
      {kWhite, {40, 10, -40}, kDarkest},
      {kWhite, {65, 22, 20}, kDarkest},
      {{{60, 0, 0}, {60, 50, 50}, {60, 100, 100}}},
  };
  const struct {
    const TXYZ2DevMethod& method;
    double bend;  // by which a slope may change from one colour to the next, but for few places
  } cases[] = {{PressMethod(), 0.3 / 255}, {ProfileMethod(), 1.0 / 255}};  // whose table has 9 levels
  constexpr int kSteps = 255, kPlaces = 40;
  constexpr double kFastest = 0.15;  // all inks come within a few dark greys when black has had to do alone
  for (const auto& [method, bend] : cases) {
    for (const double black : {1.0, 0.6, 0.2, 0.0}) {
      for (const auto& ramp : kRamps) {
        const auto inks = SeparateRamp(method, AskFor(black), ramp, kSteps);
        for (int ink = 0; ink < 4; ++ink) {
          int bends = 0;
          for (int i = 1; i < kSteps; ++i) {
            // The change of slope at a colour: inks of 0.500, 0.510 and 0.530 have slopes of 0.010
            // and 0.020, and the difference of 0.010 counts as a bend for both methods. The loop
            // stops one short of the last colour, since it looks ahead by one.
            const double before = inks[i][ink] - inks[i - 1][ink], after = inks[i + 1][ink] - inks[i][ink];
            bends += std::abs(after - before) > bend;
            EXPECT_LT(std::abs(after), kFastest) << "black " << black << " ink " << ink << " at " << i;
          }
          EXPECT_LT(bends, kPlaces) << "black " << black << " ink " << ink << " to " << ramp[1][1];
        }
      }
    }
  }
}

TEST(BlackSeparation, PrintsPureColoursWithTheirInksAlone) {
  // With no black asked for, one or two of the first three inks must come back without any. With
  // solid black asked for, grey must come back as black alone and not as a mixture of the other
  // three.
  const struct {
    double black;  // asked for
    std::vector<int> inks;
  } cases[] = {{1, {0}},    {1, {1}},    {1, {2}},      {1, {0, 1}},
               {1, {0, 2}}, {1, {1, 2}}, {0, {kBlack}}, {0, {2, kBlack}}};
  constexpr double kSame = 0.002;
  for (const auto* method : {&PressMethod(), &ProfileMethod()}) {
    for (const auto& [black, inks] : cases) {
      for (const double amount : {0.02, 0.3, 0.7, 1.0}) {
        Inks device{1, 1, 1, 1};
        // Inks not listed stay at 1. An amount of 0.3 sets the listed ones to 0.7.
        for (const int ink : inks) device[ink] = 1 - amount;
        Colour lab;
        ASSERT_TRUE(method->ToLab(device, lab));
        const Answer answer = Separate(*method, AskFor(black), lab);
        for (int i = 0; i < 4; ++i)
          EXPECT_NEAR(answer.device[i], device[i], kSame) << inks[0] << " " << amount;
      }
    }
  }
}

TEST(BlackSeparation, KeepsBlackWithinTheLimitsOfTheRequest) {
  constexpr Colour kGrey{50, 0, 0}, kShadow{15, 0, 0};  // with any black, and with much of it
  // The floor is the lowest device value black may take, so the most ink, and it goes before the
  // wish. The reach is how far black may move from the wish to get the colour. A wish of 0.1 with
  // a reach of 0.1 stops at 0.2 and misses the grey, while a reach of 0.5 lets black go on to
  // where the grey can be printed, between 0.3 and 0.5.
  const struct {
    const char* name;
    TMap options;
    Colour lab;
    double low, high;  // of the black
    bool isReached;
  } cases[] = {
      {"no wish", {}, kGrey, 1, 1, true},
      {"no wish", {}, kShadow, 0.3, 0.7, true},
      {"wish", {.blackValue = 0.7}, kGrey, 0.7, 0.7, true},
      {"too much", {.blackValue = 0.0}, kGrey, 0.3, 0.5, true},
      {"floor", {.blackValue = 0.0, .blackFloor = 0.8}, kGrey, 0.8, 0.8, true},
      {"no black", {.blackFloor = 1}, kShadow, 1, 1, false},
      {"exact", {.blackValue = 0.1, .blackReach = 0.0}, kGrey, 0.1, 0.1, false},
      {"exact", {.blackValue = 0.9, .blackReach = 0.0}, kShadow, 0.9, 0.9, false},
      {"exact beyond the floor",
       {.blackValue = 0.1, .blackReach = 0.0, .blackFloor = 0.7},
       kGrey,
       0.7,
       0.7,
       true},
      {"near", {.blackValue = 0.1, .blackReach = 0.1}, kGrey, 0.2, 0.2, false},
      {"farther", {.blackValue = 0.1, .blackReach = 0.5}, kGrey, 0.3, 0.5, true},
  };
  constexpr double kSame = 1e-6;
  for (const auto& [name, options, lab, low, high, isReached] : cases) {
    const Answer answer = Separate(PressMethod(), options, lab);
    EXPECT_GE(answer.device[kBlack], low - kSame) << name;
    EXPECT_LE(answer.device[kBlack], high + kSame) << name;
    // Reached means a distance of exactly 0, not merely a small one.
    EXPECT_EQ(answer.distance == 0, isReached) << name << answer.distance;
  }
}

TEST(BlackSeparation, BringsColoursBeyondTheInksToThoseAskedFor) {
  constexpr double kOfHollows = 0.5;  // which the way to the nearest colour passes over
  constexpr Colour kColours[] = {{60, 90, 60}, {40, -70, 30}, {30, 30, -80}, {90, -30, 110}};
  for (const Colour& lab : kColours) {
    const auto separate = [&](BackProjection mode) {
      TMap options = AskFor(0.5);
      options.backProjection = mode;
      const Answer answer = Separate(PressMethod(), options, lab);
      // The distance is the colour difference with its sign turned: a colour missed by 10 gives
      // about -10.
      EXPECT_NEAR(answer.distance, -Difference(answer.lab, lab), 0.1);
      return answer;
    };
    const Answer nearest = separate(kToNearest), ofHue = separate(kKeepHue),
                 asLight = separate(kKeepLightness);
    EXPECT_LT(nearest.distance, -5);
    // Keeping the hue limits the choice, so the result lies farther away, which makes the number
    // smaller.
    EXPECT_LT(ofHue.distance, nearest.distance);
    EXPECT_LT(asLight.distance, nearest.distance + kOfHollows);
    // The angle of a and b is the hue, compared here in radians.
    EXPECT_NEAR(std::atan2(ofHue.lab[2], ofHue.lab[1]), std::atan2(lab[2], lab[1]), 0.01);
    EXPECT_NEAR(asLight.lab[0], lab[0], 0.5);
  }
}

TEST(BlackSeparation, AnswersWhateverItIsAskedAndOfAnyProcess) {
  constexpr double kNaN = std::numeric_limits<double>::quiet_NaN(),
                   kInfinity = std::numeric_limits<double>::infinity();
  constexpr Inks kNoInk{1, 1, 1, 1};
  // Starts as all solid, so the first refusal shows that the method writes bare paper even when it
  // fails.
  Inks device{};
  double distance = -1;
  for (const Colour& xyz : {Colour{kNaN, 50, 50}, Colour{50, kInfinity, 50}, Colour{50, 50, -kInfinity}}) {
    EXPECT_FALSE(PressMethod().Convert(AskFor(0.5), xyz, device, distance));
    EXPECT_EQ(device, kNoInk);
    EXPECT_FALSE(PressMethod().IsInGamut({}, xyz));
  }
  // Finite values are answered however absurd they are, with a distance that tells how far off
  // they lie.
  for (const Colour& xyz : {Colour{1e9, 0, 0}, Colour{-1e6, 1e6, 0}, Colour{0, 0, 1e7}}) {
    EXPECT_TRUE(PressMethod().Convert(AskFor(0.5), xyz, device, distance));
    EXPECT_LT(distance, -100);
  }
  // Solid black is asked for, but white can only be had from bare paper, so the colour wins over
  // the wish.
  EXPECT_TRUE(PressMethod().Convert(AskFor(0), PressMethod().GetWhite(), device, distance));
  EXPECT_EQ(device, kNoInk);

  // Four times the same ink.
  TXYZ2DevSetup alike{.channels = 4, .toXYZ = [](auto inks, auto xyz) {
                        // Colours are packed in threes and inks in fours, and one call may bring
                        // several: xyz[4] belongs to the second colour and reads inks 4 to 7. X, Y
                        // and Z are always equal, from 91 on bare paper down to 1 with any ink
                        // solid.
                        for (std::size_t i = 0; i < xyz.size(); ++i)
                          xyz[i] = 1 + inks[i / 3 * 4] * inks[i / 3 * 4 + 1] * inks[i / 3 * 4 + 2] *
                                           inks[i / 3 * 4 + 3] * 90;
                        return 0;
                      }};
  const TXYZ2DevS2SMethod grey(alike, kGridLevels);
  EXPECT_TRUE(grey.Convert(AskFor(0.5), Colour{40, 40, 40}, device, distance));
  EXPECT_EQ(distance, 0);
  // Three different values cannot come from inks that print X, Y and Z alike, so the nearest is
  // given.
  EXPECT_TRUE(grey.Convert(AskFor(0.5), Colour{10, 40, 90}, device, distance));
  EXPECT_LT(distance, -10);

  // A setup whose conversion fails can still be made into a method, but its requests are refused
  // with bare paper.
  alike.toXYZ = [](auto, auto) { return -1; };
  EXPECT_FALSE(TXYZ2DevS2SMethod(alike, kGridLevels).Convert({}, Colour{40, 40, 40}, device, distance));
  EXPECT_EQ(device, kNoInk);
}

TEST(BlackSeparation, TakesTheDarkestInkForBlack) {
  // Black is the first ink here and -1 names no channel for it, so the method has to find it. The
  // wish must then show up at index 0.
  const TXYZ2DevS2SMethod method(SetupOf(Press("kcmy"), -1), kGridLevels);
  const Answer answer = Separate(method, AskFor(0.6), {50, 0, 0});
  EXPECT_NEAR(answer.device[0], 0.6, 1e-6);
  EXPECT_EQ(answer.distance, 0);
}
