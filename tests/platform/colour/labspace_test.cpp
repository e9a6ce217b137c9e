/*
 * Checks colour arithmetic: conversions among XYZ, Lab and LHC, moves from one white to another,
 * difference formulas, tone values and colour spaces picked by number. Colours are arrays of three
 * doubles, and the conversions write into an output argument, which for some of them is the input
 * array itself. The difference formulas return a square, so the tests compare its root. Tolerances
 * mostly follow the source of the expected number: tight where it is worked out here, wider where
 * it was printed with few decimals.
 */
#include "platform/colour/labspace.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>

#include "platform/colour/cie.h"

namespace {

using Color = std::array<double, 3>;
using TQor::DifferenceFunction;

TEST(LabSpace, XYZComesBackExactlyAlsoAboveTheWhiteAndBelowZero) {
  const TLabSpace space(WhiteOfD50());
  // The fixed seed gives the same colours in each run, so a failure can be repeated.
  std::mt19937 random(1);
  // Components run past the D50 white of about 96, 100 and 82 and also below zero, so both the
  // cube root and the straight line that replaces it near black are used.
  std::uniform_real_distribution<double> component(-20, 300);
  for (int i = 0; i < 10'000; ++i) {
    const Color xyz{component(random), component(random), component(random)};
    Color lab, back, lhc;
    space.XYZToLab(xyz, lab);
    space.LabToXYZ(lab, back);
    for (int c = 0; c < 3; ++c) ASSERT_NEAR(back[c], xyz[c], 1e-9);
    space.XYZToLHC(xyz, lhc);
    ASSERT_GE(lhc[1], 0);
    ASSERT_LE(lhc[1], 2 * std::numbers::pi);
    // Input and output are one array here, so the conversion must not overwrite a value it still
    // needs.
    space.LHCToXYZ(lhc, lhc);
    for (int c = 0; c < 3; ++c) ASSERT_NEAR(lhc[c], xyz[c], 1e-9);
  }
}

TEST(LabSpace, ConvertsKnownColours) {
  const Color white{80, 90, 70};
  // The third case step by step: L is 116 * 0.5 - 16 = 42, a is 500 * (0.6 - 0.5) = 50 and b is
  // 200 * (0.5 - 0.7) = -40. The last case lies on the straight part, where L is 24389 / 27 times
  // the share.
  const struct {
    Color shares, lab;  // of the white
  } cases[] = {{{1, 1, 1}, {100, 0, 0}},
               {{0, 0, 0}, {0, 0, 0}},
               {{0.216, 0.125, 0.343}, {42, 50, -40}},  // cubes of 0.6, 0.5 and 0.7
               {{0.001, 0.001, 0.001}, {24.389 / 27, 0, 0}}};
  for (const auto& [shares, expected] : cases) {
    Color lab;
    TLabSpace(white).XYZToLab(Color{80 * shares[0], 90 * shares[1], 70 * shares[2]}, lab);
    for (int c = 0; c < 3; ++c) EXPECT_NEAR(lab[c], expected[c], 1e-9) << expected[0];
  }
  Color lhc;
  // With a at 0 and b negative the hue is 270 degrees, which must come as 1.5 pi and not as the
  // -pi / 2 of a bare atan2.
  TLabSpace::LabToLHC(Color{50, 0, -20}, lhc);
  EXPECT_DOUBLE_EQ(lhc[0], 50);
  EXPECT_DOUBLE_EQ(lhc[1], 1.5 * std::numbers::pi);
  EXPECT_DOUBLE_EQ(lhc[2], 20);
}

TEST(LabSpace, AWhiteWithoutLightIsAnError) {
  EXPECT_EQ(TLabSpace(Color{96, 100, 82}).GetError(), 0);
  // A Y of 0 cannot serve as divisor. NaN is tried too because it fails each comparison, so a
  // check for values of 0 or less would let it pass.
  EXPECT_NE(TLabSpace(Color{96, 0, 82}).GetError(), 0);
  EXPECT_NE(TLabSpace(Color{96, 100, std::nan("")}).GetError(), 0);
}

TEST(LabSpace, ChangingTheWhiteKeepsLabOrColour) {
  const Color paper{85, 88, 70}, d50 = WhiteOfD50();
  Color xyz{20, 30, 40}, before, after;
  TLabSpace(paper).XYZToLab(xyz, before);
  // Rewrites xyz in place so that its Lab on d50 equals its former Lab on paper, which is why
  // before has to be taken first.
  TLabSpace::XYZToLabToXYZ(paper, d50, xyz);
  TLabSpace(d50).XYZToLab(xyz, after);
  for (int c = 0; c < 3; ++c) EXPECT_NEAR(after[c], before[c], 1e-9);

  Color white{100, 0, 0}, absolute;
  // The opposite promise: the colour stays and its Lab changes. 100, 0, 0 on the paper is the
  // paper itself, so the result must match the paper's XYZ converted on D50.
  TLabSpace::LabToLab(paper, d50, white, white);
  TLabSpace(d50).XYZToLab(paper, absolute);
  for (int c = 0; c < 3; ++c) EXPECT_NEAR(white[c], absolute[c], 1e-9);
}

// G. Sharma, W. Wu, E. N. Dalal: The CIEDE2000 color-difference formula, table 1.
TEST(Differences, Ciede2000AgreesWithItsPublishedPairs) {
  // Rows that differ in the last digit, such as a b of 0.0010 and 0.0011, lie on either side of a
  // hue difference of 180 degrees, where the mean hue flips and the result jumps from 7.1792 to
  // 7.2195.
  const struct {
    Color a, b;
    double difference;
  } pairs[] = {
      {{50, 2.6772, -79.7751}, {50, 0, -82.7485}, 2.0425},
      {{50, 3.1571, -77.2803}, {50, 0, -82.7485}, 2.8615},
      {{50, 2.8361, -74.0200}, {50, 0, -82.7485}, 3.4412},
      {{50, -1.3802, -84.2814}, {50, 0, -82.7485}, 1.0000},
      {{50, -1.1848, -84.8006}, {50, 0, -82.7485}, 1.0000},
      {{50, -0.9009, -85.5211}, {50, 0, -82.7485}, 1.0000},
      {{50, 0, 0}, {50, -1, 2}, 2.3669},
      {{50, -1, 2}, {50, 0, 0}, 2.3669},
      {{50, 2.4900, -0.0010}, {50, -2.4900, 0.0009}, 7.1792},
      {{50, 2.4900, -0.0010}, {50, -2.4900, 0.0010}, 7.1792},
      {{50, 2.4900, -0.0010}, {50, -2.4900, 0.0011}, 7.2195},
      {{50, 2.4900, -0.0010}, {50, -2.4900, 0.0012}, 7.2195},
      {{50, -0.0010, 2.4900}, {50, 0.0009, -2.4900}, 4.8045},
      {{50, -0.0010, 2.4900}, {50, 0.0010, -2.4900}, 4.8045},
      {{50, -0.0010, 2.4900}, {50, 0.0011, -2.4900}, 4.7461},
      {{50, 2.5, 0}, {50, 0, -2.5}, 4.3065},
      {{50, 2.5, 0}, {73, 25, -18}, 27.1492},
      {{50, 2.5, 0}, {61, -5, 29}, 22.8977},
      {{50, 2.5, 0}, {56, -27, -3}, 31.9030},
      {{50, 2.5, 0}, {58, 24, 15}, 19.4535},
      {{50, 2.5, 0}, {50, 3.1736, 0.5854}, 1.0000},
      {{50, 2.5, 0}, {50, 3.2972, 0}, 1.0000},
      {{50, 2.5, 0}, {50, 1.8634, 0.5757}, 1.0000},
      {{50, 2.5, 0}, {50, 3.2592, 0.3350}, 1.0000},
      {{60.2574, -34.0099, 36.2677}, {60.4626, -34.1751, 39.4387}, 1.2644},
      {{63.0109, -31.0961, -5.8663}, {62.8187, -29.7946, -4.0864}, 1.2630},
      {{61.2901, 3.7196, -5.3901}, {61.4292, 2.2480, -4.9620}, 1.8731},
      {{35.0831, -44.1164, 3.7933}, {35.0232, -40.0716, 1.5901}, 1.8645},
      {{22.7233, 20.0904, -46.6940}, {23.0331, 14.9730, -42.5619}, 2.0373},
      {{36.4612, 47.8580, 18.3852}, {36.2715, 50.5065, 21.2231}, 1.4146},
      {{90.8027, -2.0831, 1.4410}, {91.1528, -1.6435, 0.0447}, 1.4441},
      {{90.9257, -0.5406, -0.9208}, {88.6381, -0.8985, -0.7239}, 1.5381},
      {{6.7747, -0.2908, -2.4247}, {5.8714, -0.0985, -2.2286}, 0.6377},
      {{2.0776, 0.0795, -1.1350}, {0.9033, -0.0636, -0.5514}, 0.9082},
  };
  for (const auto& [a, b, difference] : pairs) {
    const double square = TLabSpace::CalcSquareDeltaEConvertedStatic(a, b, DifferenceFunction::CIE2000);
    EXPECT_NEAR(std::sqrt(square), difference, 1e-4) << a[0] << " " << a[1] << " " << a[2];
  }
}

TEST(Differences, EachNumberHasItsFormula) {
  // Worked by hand from the published formulas: 4 in lightness, then 3 in chroma or in hue.
  const Color reference{50, 30, 0}, stronger{54, 33, 0},
      turned{50, 30 * 0.995, 30 * std::sqrt(1 - 0.995 * 0.995)};
  // 30 * sqrt(2 - 2 * 0.995) = 3, because the turned colour keeps chroma 30 and the cosine of its
  // angle is 0.995.
  const double hue = 3;  // the chord
  // About 1.088 and 2.012, both from the reference alone. CMC21 doubles the first, which makes its
  // difference about 2.37 against 3.97 for CMC11.
  const double cmcL = 0.040975 * 50 / (1 + 0.01765 * 50), cmcC = 0.0638 * 30 / (1 + 0.0131 * 30) + 0.638;
  // The cube turns L back into Y, which holds for L above 8, as the 50 and 60 below are.
  const auto bfdL = [](double L) { return 54.6 * std::log10(100 * std::pow((L + 16) / 116, 3) + 1.5); };
  // The weights use the reference's chroma of 30, not the 33 of the other colour, so the order of
  // the two arguments matters.
  const struct {
    DifferenceFunction function;
    Color a, b;
    double difference;
  } cases[] = {{DifferenceFunction::CIE1976, reference, stronger, 5},
               {DifferenceFunction::CIE1994, reference, stronger, std::hypot(4, 3 / (1 + 0.045 * 30))},
               {DifferenceFunction::CIE1994, reference, turned, hue / (1 + 0.015 * 30)},
               {DifferenceFunction::CMC21, reference, stronger, std::hypot(4 / (2 * cmcL), 3 / cmcC)},
               {DifferenceFunction::CMC11, reference, stronger, std::hypot(4 / cmcL, 3 / cmcC)},
               {DifferenceFunction::BFD, {50, 0, 0}, {60, 0, 0}, bfdL(60) - bfdL(50)}};
  for (const auto& [function, a, b, difference] : cases) {
    const double square = TLabSpace::CalcSquareDeltaEConvertedStatic(a, b, function);
    EXPECT_NEAR(std::sqrt(square), difference, 1e-9) << static_cast<int>(function);
  }
  ASSERT_EQ(TColorSpace::GetDifferenceFunctionList(0).size(), 6u);
  EXPECT_STREQ(TColorSpace::GetDifferenceFunctionList(0)[2], "CIE 2000");
}

// A magenta whose hue passes 0, and a blue, where hue and chroma count together.
TEST(Differences, BfdIsTheSameBothWays) {
  // The magenta hues are about 357.7 and 0.8 degrees: 3.1 apart, though their plain mean of 179
  // points to the far side of the circle.
  const struct {
    Color a, b;
    double difference;
  } pairs[] = {{{48, 74, -3}, {48, 73.9, 1}, 2.266328}, {{30, 15, -45}, {30, 18, -48}, 1.647688}};
  for (const auto& [a, b, difference] : pairs)
    for (const double square : {TLabSpace::CalcSquareDeltaEConvertedStatic(a, b, DifferenceFunction::BFD),
                                TLabSpace::CalcSquareDeltaEConvertedStatic(b, a, DifferenceFunction::BFD)})
      EXPECT_NEAR(std::sqrt(square), difference, 1e-5) << a[0];
}

TEST(Differences, ToneValuesRunFromPaperToSolid) {
  // middle is halfway between the other two in each component, hence the 0.5.
  const Color paper{95, 0, -3}, solid{50, 70, 20}, middle{72.5, 35, 8.5};
  EXPECT_DOUBLE_EQ(TLabSpace::CalcSCTV(paper, paper, solid), 0);
  EXPECT_DOUBLE_EQ(TLabSpace::CalcSCTV(middle, paper, solid), 0.5);
  EXPECT_DOUBLE_EQ(TLabSpace::CalcSCTV(solid, paper, solid), 1);
  // Solid and paper are equal here, so there is no range to divide by; the answer is 0 and not
  // NaN.
  EXPECT_DOUBLE_EQ(TLabSpace::CalcSCTV(solid, paper, paper), 0);
}

TEST(BradfordMatrix, TakesOneWhiteToTheOther) {
  // The published matrix from D65 to D50.
  const auto matrix = BradfordMatrix(Color{95.047, 100, 108.883}, Color{96.422, 100, 82.521});
  // Row by row. The first row takes the D65 white to 1.0478 * 95.047 + 0.0229 * 100 - 0.0501 *
  // 108.883, about 96.42, the X of D50.
  const double published[] = {1.0478112,  0.0228866,  -0.0501270, 0.0295424, 0.9904844,
                              -0.0170491, -0.0092345, 0.0150436,  0.7521316};
  for (int i = 0; i < 9; ++i) EXPECT_NEAR(matrix[i], published[i], 1e-6) << i;
}

TEST(ColorSpace, ConvertsToTheSpaceOfItsNumber) {
  const Color white{96.422, 100, 82.521}, grey{48.211, 50, 41.2605};
  const double L = 116 * std::cbrt(0.5) - 16;
  const Color expected[] = {{L, 0, 0}, {L, 0, 0}, grey, {96.422 / 278.943, 100 / 278.943, 50}};
  ASSERT_EQ(TColorSpace::GetColorSpaceList().size(), std::size(expected));
  for (int number = 0; number < 4; ++number) {
    const TColorSpace space(white, number);
    Color values;
    space.FromXYZ(grey, values);
    EXPECT_EQ(space.GetError(), 0);
    // The middle value is left out: a grey has chroma 0, so its hue in space 1 means nothing.
    EXPECT_NEAR(values[0], expected[number][0], 1e-6);
    EXPECT_NEAR(values[2], expected[number][2], 1e-6);
  }
  EXPECT_NE(TColorSpace(white, 4).GetError(), 0);
  // Two greys lie 50 apart in Y, and in X and Z as the white has them.
  const double inXYZ =
      TColorSpace(white, 2).CalcSquareDeltaE(Color{100, 0, 0}, Color{L, 0, 0}, DifferenceFunction::CIE2000);
  // The inputs are Lab, yet the result is the plain squared distance in XYZ, about 6526.7,
  // although CIE2000 is passed.
  EXPECT_NEAR(inXYZ, 2500 + 48.211 * 48.211 + 41.2605 * 41.2605, 1e-6);
}

}  // namespace
