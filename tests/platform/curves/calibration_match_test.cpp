/*
 * Checks the search for the named curve that best fits measured points. PointsOf samples a known
 * curve at even steps, and the matcher, given these points, a curve to start from and a mode, has
 * to name the known curve again. The other tests deal with points that say nothing, a single
 * point, weights and repeated inputs, and the environment variable that limits the search.
 */
#include "platform/curves/calibration/calvora_match.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <vector>

#include "platform/curves/calibration/calvora_curve.h"

namespace {

const CCalibrationCurveParams kLinear;

CCalibrationCurveParams ParamsOf(const std::string& name) {
  CCalibrationCurveParams params;
  params.Parse(name);
  return params;
}

std::vector<CalibrationPoint> PointsOf(const std::string& name, int steps = 100) {
  CCalvoraCurve curve;
  curve.Init(ParamsOf(name));
  std::vector<CalibrationPoint> points;
  // Both ends are included, so 100 steps give 101 points.
  for (int i = 0; i <= steps; ++i) {
    const double x = static_cast<double>(i) / steps;
    points.push_back({x, curve.GetY(x)});
  }
  return points;
}

TEST(CalibrationMatch, FindsTheCurveThatThePointsCameFrom) {
  struct {
    // Written exactly as GetText prints it, because the name both makes the points and is compared
    // with the answer as text.
    const char* curve;
    const char* start;
    double mode;
  } cases[] = {
      {"<D50>", "<none>", 2},
      {"<B33>", "<Z50>", 2},
      {"<H70>", "<D50>", 5},
      {"<A20>0.0200000|0.9000000", "<E50>0.02|0.9", 2},
      {"<F61>0.0300000|0.9500000|0.0500000|0|0.0000000|0", "<E50>0.03|0.95|0.05|33|0|44", 2},
      {"<D50>0.0000000|1.0000000|0.0000000|45|1.0000000|63", "<none>", 25},
      {"<D50>0.0000000|1.0000000|0.0000000|15033|1.0000000|65", "<D50>0|1|0|10000|1|10000", 15},
  };
  for (const auto& [curve, start, mode] : cases) {
    const auto match = MatchCalibrationCurve(PointsOf(curve), ParamsOf(start), mode);
    ASSERT_TRUE(match) << curve;
    EXPECT_EQ(match->params.GetText(), curve);
    EXPECT_LT(match->error, 0.005) << curve;
  }
}

TEST(CalibrationMatch, AnswersTheStartWhereNothingWasMeasured) {
  const auto start = ParamsOf("<C40>0.02|0.95|0.1|0|1|0");
  EXPECT_FALSE(MatchCalibrationCurve({}, start, 2));
  // The curve of the start begins at 0.1, so these inputs lie at its ends or before them and leave
  // nothing to fit. The start then comes back with error 0, whereas an empty list of points gives
  // no match at all.
  const CalibrationPoint outside[] = {{0, 0.5}, {0.1, 0.5}, {1, 0.5}};
  const auto match = MatchCalibrationCurve(outside, start, 2);
  ASSERT_TRUE(match);
  EXPECT_EQ(match->params.GetText(), start.GetText());
  EXPECT_EQ(match->error, 0);
  // The range from 2 to 3 holds none of the inputs, which end at 1.
  EXPECT_EQ(MatchCalibrationCurveInRange(PointsOf("<D50>"), start, 2, {2, 3})->params.GetText(),
            start.GetText());
}

TEST(CalibrationMatch, TakesTheLetterOfTheStartForASinglePoint) {
  // A point in the middle fixes only the number, 0.33 giving 33; A and H can both pass through it,
  // so the start has to decide the letter.
  const CalibrationPoint point[] = {{0.5, 0.33}};
  for (const char letter : {'A', 'H'}) {
    const auto match = MatchCalibrationCurve(point, ParamsOf(std::string{'<', letter} + "50>"), 2);
    ASSERT_TRUE(match);
    EXPECT_EQ(match->params.GetLetter(), letter);
    EXPECT_EQ(match->params.GetNumber(), 33);
  }
}

TEST(CalibrationMatch, WeighsPointsAndKeepsTheFirstOfTwoAtOneInput) {
  // Two printings that disagree: the heavier one decides, and a repeated input says nothing new.
  std::vector<CalibrationPoint> points;
  for (auto [x, y, weight] : PointsOf("<D40>", 10)) points.push_back({x, y, 100});
  for (auto [x, y, weight] : PointsOf("<D60>", 10)) {
    // An input only 0.00005 from a D40 point counts as the same one, and the D40 point came first,
    // so even the weight 1000 has no effect. Shifted by 0.03 the points are new inputs, but weigh
    // 0.001 against 100.
    points.push_back({x + 0.00005, y, 1000});
    points.push_back({x + 0.03, y, 0.001});
  }
  EXPECT_EQ(MatchCalibrationCurve(points, kLinear, 2)->params.GetText(), "<D40>");
}

TEST(CalibrationMatch, SearchesShapesAsFarAsTheEnvironmentAllows) {
  // The middle alone suggests other neighbours than the whole curve.
  const auto points = PointsOf("<F52>0|1|0|95|1|95");
  const auto near = MatchCalibrationCurve(points, kLinear, 65);
  // A search has already run by now, so the limit must be read anew. Under it mode 65 finds the
  // same curve as mode 15; without it, a different one with a smaller error.
  setenv("CVCALC_FITPOWERMODE_MAX", "0", 1);
  const auto limited = MatchCalibrationCurve(points, kLinear, 65),
             own = MatchCalibrationCurve(points, kLinear, 15);
  // Removed again so that later tests in this process search without the limit.
  unsetenv("CVCALC_FITPOWERMODE_MAX");
  ASSERT_TRUE(near && limited && own);
  EXPECT_EQ(limited->params.GetText(), own->params.GetText());
  EXPECT_NE(limited->params.GetText(), near->params.GetText());
  EXPECT_LT(near->error, limited->error);
}

}  // namespace
