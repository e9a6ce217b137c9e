/*
 * Checks the course that MakeToneCurve computes from pairs and settings, and its inversion by
 * InverseOf. Random settings test the general rules, that a curve does not fall, stays between 0
 * and 100 and can be inverted, while tables of worked cases fix the exact results. Inputs and
 * outputs are percentages, except where a measured type of 1 turns a side of the pairs into
 * densities.
 */
#include "platform/curves/tonecurve.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace {

using Pairs = std::vector<std::array<double, 2>>;

DotGainData WithPairs(Pairs pairs) {
  DotGainData data;
  data.pairs = std::move(pairs);
  return data;
}

// Any settings that a curve may have, ends of their ranges and repeated inputs among them.
DotGainData AnyCurve(std::mt19937& random) {
  // The count must be above zero, as it is the divisor of the remainder.
  const auto below = [&](int count) { return static_cast<int>(random() % count); };
  // About one draw in four is 0, 25, 50, 75 or 100, which brings in the ends of the range and
  // makes repeated inputs frequent.
  const auto percent = [&] {
    return below(4) ? std::uniform_real_distribution(0.0, 100.0)(random) : 25.0 * below(5);
  };
  DotGainData data;
  data.leftMeasuredType = below(8) == 0;
  data.rightMeasuredType = below(4) == 0;
  data.maxDensity = 0.1 + below(30) / 10.0;
  // Densities reach 100 / 80, or 1.25 times the highest density, so some lie beyond it. The braces
  // in the loop below fix the order of the two draws, which a plain function call would leave
  // open.
  const auto number = [&](int type) { return type ? percent() * data.maxDensity / 80 : percent(); };
  for (int i = below(12); i > 0; --i)
    data.pairs.push_back({number(data.leftMeasuredType), number(data.rightMeasuredType)});
  data.keep0 = below(2);
  data.keep0Range = below(2) ? 0 : percent() / 5;
  data.keep100 = below(2);
  // Sorts the two draws, because a lowest value above the highest is not a valid setting.
  if (below(3) == 0) std::tie(data.minValue, data.maxValue) = std::minmax({percent(), percent()});
  data.smoothingFactor = below(2) ? 0 : percent();
  data.optimize = below(2);
  data.bumpLeft = below(2);
  data.leftBumpRange = percent();
  data.leftDerivativeValue = below(4) ? below(40) / 10.0 : 1e6;
  return data;
}

}  // namespace

// A rounded course may waver in its last bits where it is flat.
TEST(ToneCurve, NeverFallsNorLeavesItsRangeAndIsInverted) {
  // A fixed seed repeats the same curves on each run, though the real numbers drawn may differ
  // between standard libraries.
  std::mt19937 random(7);
  for (int run = 0; run < 100'000; ++run) {
    const auto curve = MakeToneCurve(AnyCurve(random));
    // Starting from 0 makes the first comparison a check of the lower bound as well.
    double before = 0;
    for (int i = 0; i <= 40; ++i) {
      const double input = i * 100.0 / 40, output = curve(input);
      ASSERT_GE(output, before - 1e-12) << "curve " << run << " at " << input;
      ASSERT_LE(output, 100) << "curve " << run << " at " << input;
      before = output;
    }
    const double input = random() % 1001 / 10.0, output = curve(input), inverse = InverseOf(curve, output);
    ASSERT_GE(curve(inverse), output) << "curve " << run << " at " << input;
    // The inverse is the first input that reaches the output, so it may lie before the input but
    // not after it. An output of 100 is the exception, as it leads to 100 even where the curve
    // gets there earlier.
    ASSERT_LE(inverse, output < 100 ? input + 1e-6 : 100) << "curve " << run;
  }
}

TEST(ToneCurve, GivesBackItsInputOnTheDiagonal) {
  Pairs diagonal;
  for (double x : {3.3, 10.0, 33.333333, 47.1, 80.0}) diagonal.push_back({x, x});
  DotGainData rounded = WithPairs(diagonal), smoothed = rounded;
  rounded.optimize = 1;
  smoothed.smoothingFactor = 20;
  for (const auto& data : {DotGainData{}, WithPairs(diagonal), rounded, smoothed}) {
    const auto curve = MakeToneCurve(data);
    for (int i = 0; i <= 255; ++i) {
      const double input = i * 100.0 / 255;
      // Equality has to be exact: a result one bit below i * 100 / 255 could be truncated to i - 1
      // in the conversion to a byte.
      EXPECT_EQ(curve(input), input);
      EXPECT_EQ(static_cast<int>(255 * curve(input) / 100), i) << "truncated to a byte";
      EXPECT_EQ(static_cast<int>(255 - 255 * curve((255 - i) * 100.0 / 255) / 100), i);
    }
  }
}

TEST(ToneCurve, FollowsItsPairsAndSettings) {
  // Works on a fresh copy of the defaults for each case, so no setting carries over.
  const auto with = [](Pairs pairs, auto change) {
    DotGainData data = WithPairs(std::move(pairs));
    change(data);
    return data;
  };
  const auto nothing = [](DotGainData&) {};
  // Inputs outside 0 to 100 get the value at the nearer end. Inputs 0.0005 apart count as one, so
  // 60, 70 and 80 give 70. A fall from 50 to 30 is levelled at the mean, 40. A density of 0.5
  // under a highest density of 1.5 is (1 - 10^-0.5) / (1 - 10^-1.5), or 70.61 percent. Limits
  // spare the ends: with a lowest value of 3, input 0 stays 0 but 0.01 gives 3. The outlier 56
  // goes halfway to the 50 of its neighbours' line, which is 53.
  struct {
    const char* what;
    DotGainData data;
    Pairs course;
  } cases[] = {
      {"straight lines between pairs in any order",
       with({{75, 90}, {50, 65}}, nothing),
       {{-5, 0}, {0, 0}, {25, 32.5}, {50, 65}, {62.5, 77.5}, {75, 90}, {100, 100}, {120, 100}}},
      {"repeated inputs give their mean", with({{50, 60}, {50, 70}, {50.0005, 80}}, nothing), {{50, 70}}},
      {"what falls is levelled",
       with({{20, 50}, {40, 30}, {60, 70}}, nothing),
       {{20, 40}, {30, 40}, {40, 40}, {60, 70}}},
      {"densities of the outputs",
       with({{50, 0.5}}, [](auto& data) { data.rightMeasuredType = 1; }),
       {{50, 70.6101111696542}}},
      {"densities of the inputs",
       with({{0.5, 80}}, [](auto& data) { data.leftMeasuredType = 1; }),
       {{70.6101111696542, 80}}},
      {"ends as measured",
       with({{0, 4}, {100, 93}}, [](auto& data) { data.keep0 = data.keep100 = 0; }),
       {{0, 4}, {50, 48.5}, {100, 93}}},
      {"ends kept", with({{0, 4}, {100, 93}}, nothing), {{0, 0}, {50, 50}, {100, 100}}},
      {"a press that holds no dot below 3 %",
       with({}, [](auto& data) { data.minValue = 3; }),
       {{0, 0}, {0.01, 3}, {3, 3}, {5, 5}}},
      {"a highest value",
       with({}, [](auto& data) { data.maxValue = 95; }),
       {{95, 95}, {99.9, 95}, {100, 100}}},
      {"highlights held at 0", with({}, [](auto& data) { data.keep0Range = 4; }), {{4, 0}, {4.01, 4.01}}},
      {"one outlier smoothed",
       with({{40, 40}, {50, 56}, {60, 60}}, [](auto& d) { d.smoothingFactor = 20; }),
       {{50, 53}}},
      {"points beyond the reach of the smoothing",
       with({{40, 50}, {50, 62}}, [](auto& data) { data.smoothingFactor = 10; }),
       {{40, 50}, {50, 62}}},
      {"a step with nothing near it",
       with({{89.91, 32.1}, {89.92, 57.8}}, [](auto& data) { data.smoothingFactor = 10; }),
       {{89.91, 32.1}, {89.92, 57.8}}},
      // Slopes 1.3 and 0.7 meet in 1.3 * 0.7 / 1.
      {"a rounded course",
       with({{50, 65}}, [](auto& data) { data.optimize = 1; }),
       {{25, 35.1351351351}, {50, 65}, {75, 83.7209302326}}},
      {"a bump in the highlights",
       with({},
            [](auto& data) {
              // Just above 0 the course starts at the lowest value 2 with slope 0, and it meets
              // the diagonal at 10, where the default bump range ends. It is therefore below the
              // diagonal at 5, while input 0 itself stays 0.
              data.bumpLeft = 1;
              data.minValue = 2;
              data.leftDerivativeValue = 0;
            }),
       {{0, 0}, {5, 4.4615384615}, {10, 10}, {11, 11}}},
  };
  for (const auto& [what, data, course] : cases) {
    const auto curve = MakeToneCurve(data);
    for (const auto& [input, output] : course)
      EXPECT_NEAR(curve(input), output, 1e-8) << what << " at " << input;
  }
}

TEST(ToneCurve, HoldsCalibrationCurvesInItsRange) {
  DotGainData data;
  // The upper numbers exceed 1, so the calibration alone would go past 100 percent and the curve
  // has to hold it there.
  for (const char* name : {"<A69>0|1.05", "<D70>0|1.05", "<H70>0|1.099"}) {
    data.calibration = name;
    const auto curve = MakeToneCurve(data);
    double before = 0;
    for (double x = 0; x <= 100; x += 0.25) {
      EXPECT_GE(curve(x), before) << name << " at " << x;
      EXPECT_LE(curve(x), 100) << name << " at " << x;
      before = curve(x);
    }
  }
  data.calibration = "<I50>";
  EXPECT_FALSE(MakeToneCurve(data));
}

TEST(ToneCurve, RoundsWithoutOvershooting) {
  // The steep rise after 40 would make a common cubic spline swing away from 60 between 20 and 40.
  DotGainData data = WithPairs({{20, 60}, {40, 60}, {45, 95}});
  data.optimize = 1;
  const auto curve = MakeToneCurve(data);
  for (double x : {20.0, 27.0, 33.0, 40.0}) EXPECT_DOUBLE_EQ(curve(x), 60) << "at " << x;
  // A straight line from 0 to the pair at 20 gives 57 here; more than 58 shows that the course
  // bends toward the level stretch.
  EXPECT_GT(curve(19), 58) << "comes in level";
}

// In a moment: the time does not grow with the square of their number.
TEST(ToneCurve, SmoothsTensOfThousandsOfPairs) {
  DotGainData data;
  data.smoothingFactor = 100;
  for (int i = 1; i < 50'000; ++i) data.pairs.push_back({i / 500.0, 10 + 0.8 * i / 500 + (i % 2 ? 5 : -5)});
  const auto curve = MakeToneCurve(data);
  for (double x : {1.0, 30.0, 50.0, 99.0}) EXPECT_NEAR(curve(x), 10 + 0.8 * x, 0.01) << x;
}

TEST(ToneCurve, InvertsToTheFirstInputThatReachesAndKeepsSolids) {
  const auto curve = MakeToneCurve(WithPairs({{20, 40}, {60, 40}, {80, 90}, {95, 100}}));
  // The output 40 holds from 20 to 60, and the first input wins. 65 lies halfway between the pairs
  // at 60 and 80, so it gives 70. 99 gives 80 + 9 * 15 / 10 = 93.5, but 100 gives 100 and not 95,
  // which keeps solids solid.
  struct {
    double output, input;
  } cases[] = {{-1, 0}, {0, 0}, {20, 10}, {40, 20}, {65, 70}, {90, 80}, {99, 93.5}, {100, 100}, {101, 100}};
  for (const auto& [output, input] : cases) EXPECT_NEAR(InverseOf(curve, output), input, 1e-9) << output;
}
