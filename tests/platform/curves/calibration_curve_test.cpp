/*
 * Checks calibration curves built from text names against known values and general properties,
 * then the base curves and the matrix and fitting tools. Most curve tests go through CurveOf,
 * which reads a name into parameters and initialises a curve from them. Sweeps over the letters A
 * to H and the numbers 20 to 70 look for falls, jumps and oversensitive shape codes, while stored
 * values pin down single courses.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <sstream>
#include <vector>

#include "platform/curves/calibration/base_curve.h"
#include "platform/curves/calibration/calvora_curve.h"
#include "platform/curves/calibration/least_squares.h"

namespace {

using namespace CalvoraLib_Calibration;

// Both steps must answer 0. A failure is reported with the name, but the curve is still returned,
// since EXPECT does not end the test.
CCalvoraCurve CurveOf(const std::string& name) {
  CCalibrationCurveParams params;
  EXPECT_EQ(params.Parse(name), 0) << name;
  CCalvoraCurve curve;
  EXPECT_EQ(curve.Init(params), 0) << name;
  return curve;
}

TEST(CalibrationCurve, RunsThroughTheValuesOfItsLetterAndNumber) {
  const CCalvoraCurve curve = CurveOf("<D50>");
  // Inputs outside 0 to 1 take the value of the nearer end: -1 gives 0 and 1.5 gives 1.
  struct {
    double x, y;
  } cases[] = {{-1, 0}, {0, 0}, {0.25, 0.2601512935}, {0.5, 0.5}, {0.75, 0.73205}, {1, 1}, {1.5, 1}};
  for (const auto [x, y] : cases) EXPECT_NEAR(curve.GetY(x), y, 1e-10) << x;
  EXPECT_EQ(curve.GetHighlightEnd(), 0);
  EXPECT_EQ(curve.GetShadowStart(), 1);
}

TEST(CalibrationCurve, StartsAndEndsAsItsParametersAsk) {
  const CCalvoraCurve gap = CurveOf("<D50>0.03|0.95|0.05|0|0|0");
  // The third field is the input at which the curve starts. At 0.05 itself the output is still 0,
  // and just beyond it leaps to the 0.03 of the first field.
  EXPECT_EQ(gap.GetY(0.05), 0);
  EXPECT_NEAR(gap.GetY(0.050001), 0.03, 1e-4);
  EXPECT_NEAR(gap.GetY(0.999999), 0.95, 1e-4);
  // With 0 in the fifth field the input 1 gives 0.95; the short name with the same 0.95 gives 1
  // there.
  EXPECT_EQ(gap.GetY(1), 0.95);
  EXPECT_EQ(CurveOf("<D50>0.03|0.95").GetY(1), 1);

  // Too flat by themselves.
  EXPECT_LT(CurveOf("<A70>").GetShadowStart(), 1);
  EXPECT_GT(CurveOf("<H20>").GetHighlightEnd(), 0);
  EXPECT_EQ(CurveOf("<D50>0.07").GetHighlightEnd(), 0.49);
}

// Every letter and number, with each kind of end: no course falls or jumps where two pieces meet.
TEST(CalibrationCurve, RisesWithoutJumps) {
  const char* const ends[] = {"",
                              "0.02|0.97",
                              "0|1|0.1|0|1|0",
                              "0.05|0.9|0.02|45|0|45",
                              "0|1|0|10000|1|10000",
                              "0.01|1|0|15050|1|19900",
                              "0|1|0|9999|1|0",
                              "0|1|0|0|1|500",
                              "0|1|0|190|1|1990"};
  // A rise below 0.02 in a step of 0.001 allows any slope under 20, so steep ends pass and real
  // jumps do not.
  constexpr double kStep = 0.001, kJump = 0.02;
  for (char letter = 'A'; letter <= 'H'; ++letter)
    for (int number = 20; number <= 70; number += 10)
      for (const char* end : ends) {
        const std::string name = std::string{'<', letter} + std::to_string(number) + '>' + end;
        const CCalvoraCurve curve = CurveOf(name);
        // The latest start among the ends is 0.1, so beginning at 0.11 keeps the intended leap at
        // the start out of the comparison. The loop stops short of 1 for the same reason at the
        // other end.
        double before = 0.11;
        for (double x = before + kStep; x < 1; x += kStep) {
          const double rise = curve.GetY(x) - curve.GetY(x - kStep);
          ASSERT_GE(rise, -1e-9) << name << " at " << x;
          ASSERT_LT(rise, kJump) << name << " at " << x;
        }
      }
}

// The lowest slope of a shape code is a borderline case of the geometry.
TEST(CalibrationCurve, ChangesLittleFromOneHighlightToTheNext) {
  for (char letter = 'A'; letter <= 'H'; ++letter)
    for (int number = 20; number <= 70; ++number)
      for (const int code : {10100, 14000, 19900}) {
        const std::string name = std::string{'<', letter} + std::to_string(number) + ">0|1|0|";
        // Codes one apart, such as 14000 and 14001, must stay within 0.005 of each other on inputs
        // below 0.5.
        const CCalvoraCurve lowest = CurveOf(name + std::to_string(code) + "|1|0"),
                            next = CurveOf(name + std::to_string(code + 1) + "|1|0");
        for (double x = 0.01; x < 0.5; x += 0.01)
          ASSERT_NEAR(lowest.GetY(x), next.GetY(x), 0.005) << name << code;
      }
}

// Up to 199 an end may reach beyond the middle.
TEST(CalibrationCurve, ReachesAsFarAsItsShapeCodeSays) {
  // 0.25 * 15 / 9 is about 0.4167, so the highlight ends near 0.6567 and the shadow, its mirror
  // image, starts near 0.3433.
  EXPECT_NEAR(CurveOf("<D50>0|1|0|150|1|0").GetHighlightEnd(), 0.24 + 0.25 * 15 / 9, 1e-12);
  EXPECT_NEAR(CurveOf("<D50>0|1|0|0|1|150").GetShadowStart(), 0.76 - 0.25 * 15 / 9, 1e-12);
  // Taken singly the two ends would overlap, 0.6567 against 0.3433, so together they have to give
  // way to each other.
  const CCalvoraCurve both = CurveOf("<D50>0|1|0|150|1|150");
  EXPECT_LT(both.GetHighlightEnd(), both.GetShadowStart());
}

// In the shadows rounding decides the borderline case. The first three names have the course that differs
// from that of the next code, the others the one that resembles it.
TEST(CalibrationCurve, KeepsTheShadowsOfStoredNames) {
  struct {
    const char* name;
    double x, y;
  } cases[] = {{"<A20>0|1|0|0|1|1", 0.87, 0.629031},        {"<G28>0|1|0|0|1|81", 0.81, 0.645749},
               {"<A21>0|0.97|0|0|1|15400", 0.89, 0.816906}, {"<D50>0|0.97|0|0|1|21", 0.85, 0.874158},
               {"<C40>0|1|0|0|1|31", 0.85, 0.878729},       {"<H60>0|0.95|0|0|1|1", 0.9, 0.930278}};
  for (const auto& [name, x, y] : cases) EXPECT_NEAR(CurveOf(name).GetY(x), y, 1e-6) << name;
}

TEST(CalibrationCurve, FindsTheInputOfAnOutput) {
  for (const char* name : {"<D50>", "<A70>", "<H20>0.02|0.97|0.05|0|1|0"}) {
    const CCalvoraCurve curve = CurveOf(name);
    // Going back through GetY needs no list of expected inputs; the tolerance therefore bounds the
    // error of the output, not of the input.
    for (double y = 0.05; y < 0.97; y += 0.01) EXPECT_NEAR(curve.GetY(curve.GetX(y)), y, 1e-4) << name;
  }
  const CCalvoraCurve gap = CurveOf("<D50>0.03|0.95|0.05|0|0|0");
  // Outputs at the edge of a leap belong to the input where the leap happens: 0.03 to the start at
  // 0.05, 0.95 to the very end.
  EXPECT_EQ(gap.GetX(0.03), 0.05);
  EXPECT_EQ(gap.GetX(0.95), 1);
}

TEST(CalibrationBaseCurve, PassesItsPointsWithTheSlopesOfItsFamily) {
  // The small d is deliberate: the curve must equal the one made from a capital D below.
  const CurveFitTo50PercentValue d50(0.5, 0, 1, CalvoraIngredient('d')),
      h20(0.2, 0, 1, CalvoraIngredient('H'));
  EXPECT_NEAR(d50.GetSlope(0), 1.0667, 1e-4);
  EXPECT_NEAR(d50.GetSlope(1), 1.2331, 1e-4);
  EXPECT_NEAR(h20.GetSlope(0), -0.054, 1e-3);
  // With a slope of about -0.054 at the start the course would lie near -0.00005 here, so the
  // output has to be held at 0.
  EXPECT_EQ(h20.GetValue(0.001), 0);
  EXPECT_TRUE(d50.IsEqual(BaseCurveOf('D', 50)));
  EXPECT_FALSE(d50.IsEqual(BaseCurveOf('D', 51)));

  const CalvoraIngredient e('E');
  const CurveFitTo50PercentValue from10(0.5, e);
  EXPECT_NEAR(from10.GetValue(0.1), 0.09195, 1e-10);
  EXPECT_NEAR(from10.GetValue(0.75), e.Get75PercentValue(0.5), 1e-10);
}

TEST(CalibrationMatrix, InvertsWithRowsInAnyOrder) {
  Matrix swapped(2, 2), singular(2, 2);
  // Both diagonal entries are 0, so elimination without an exchange of rows would divide by zero.
  swapped[0][1] = swapped[1][0] = 2;
  EXPECT_TRUE(swapped.IsInvertible());
  Matrix inverse = swapped;
  inverse.Invert();
  std::ostringstream text;
  // Invert works in place, hence the copy. The inverse has 0.5 in the two places off the diagonal,
  // and the product prints each entry six characters wide.
  text << swapped * inverse;
  EXPECT_EQ(text.str(), "     1     0\n     0     1\n");

  // The second row is twice the first, so the determinant is 1 * 4 - 2 * 2 = 0.
  singular[0][0] = 1;
  singular[0][1] = singular[1][0] = 2;
  singular[1][1] = 4;
  EXPECT_FALSE(singular.IsInvertible());
}

TEST(CalibrationMatrix, FitsWeightedPointsAndBlendsTheirPolynomials) {
  // 1 + 2x, and a point that hardly counts.
  const std::vector<FitPoint> points{{0, 1}, {1, 3}, {2, 5}, {3, 100, 1e-12}};
  // The 2 is the number of coefficients, constant first. The last point lies 93 above the line's
  // value of 7, yet with its tiny weight it may shift the result by less than 1e-9.
  const std::vector<double> line = LeastSquaresFit(points, 2);
  ASSERT_EQ(line.size(), 2);
  EXPECT_NEAR(line[0], 1, 1e-9);
  EXPECT_NEAR(line[1], 2, 1e-9);
  // The shorter polynomial counts as having 0 for its missing coefficient: 0.75 * 4 + 0.25 * 0 = 3
  // and 0.75 * 0 + 0.25 * 8 = 2.
  EXPECT_EQ(BlendCoefficients(std::vector{4.0}, std::vector{0.0, 8.0}, 0.25), (std::vector{3.0, 2.0}));
}

}  // namespace
