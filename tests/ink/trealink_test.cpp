/*
 * Checks how a measured ink, given as tints on white, grey and black grounds, predicts its print
 * on any ground. Measure() takes the tints from the test press and TRealInk::Make() builds the
 * ink; GetLayer() then gives a layer for one fraction, whose Print() turns the spectrum beneath
 * into the printed one. Results are compared with the press or with values worked out by hand.
 * Fractions tell how much is free of ink: 0 is the solid, 1 the bare paper.
 */
#include "ink/trealink.h"

#include <gtest/gtest.h>

#include <limits>
#include <numeric>

#include "ink/tpit.h"
#include "platform/colour/cie.h"
#include "platform/colour/labspace.h"
#include "platform/curves/tonecurve.h"
#include "platform/numeric/every_target.h"
#include "support/press.h"

namespace {

// Reflectances of the two darker grounds on which Measure() prints each tint; the light one is 1.
constexpr double kGrey = 0.2, kBlack = 0.02;

// With a device value of 1 no ink is printed, so the result is the bare paper whatever the letter.
// Several tests get their papers this way.
Spectrum Printed(char ink, double device, double paper, double gain = 0) {
  return Press({&ink, 1}, {.gain = gain, .paper = paper}).Print({{device}});
}

// An ink of the press, in tints from the solid to the paper.
std::shared_ptr<const TRealInk> Measure(char ink, std::vector<double> fractions = {0, 0.25, 0.5, 0.75, 1},
                                        double gain = 0) {
  std::vector<TRealInk::Tint> tints;
  for (const double fraction : fractions)
    tints.push_back({fraction, Printed(ink, fraction, 1, gain), Printed(ink, fraction, kGrey, gain),
                     Printed(ink, fraction, kBlack, gain)});
  return TRealInk::Make(std::move(tints));
}

// The weights are static, so they are worked out once and not for each of the many comparisons.
double Difference(const Spectrum& a, const Spectrum& b) {
  static const ObserverWeights d50 = StandardIlluminants().front().GetWeights(TObserver("2 degree"));
  std::array<double, 3> xyzA, xyzB;
  d50.GetXYZ(a, xyzA);
  d50.GetXYZ(b, xyzB);
  return TLabSpace(WhiteOfD50()).CalcDeltaE(xyzA, xyzB, TQor::DifferenceFunction::CIE2000);
}

}  // namespace

TEST(TRealInk, PrintsOnOtherPapersAsThePressDoes) {
  OnEveryTarget([] {
    for (const char ink : std::string_view("cmykrogbv")) {
      // Tints are measured in steps of 0.1, while 0.05, 0.35 and 0.95 below fall between them, and
      // papers such as 0.5 between the measured grounds. Both have to be interpolated.
      const auto measured = Measure(ink, {0, 0.1, 0.2, 0.3, 0.4, 0.5, 0.6, 0.7, 0.8, 0.9, 1});
      for (const double paper : {1.0, 0.8, 0.5, 0.2, 0.1})
        for (const double fraction : {0.0, 0.05, 0.1, 0.35, 0.6, 0.95, 1.0}) {
          Spectrum printed = Printed(ink, 1, paper);
          // The same spectrum is ground and result, so Print() must not read a ground value after
          // it has overwritten it.
          measured->GetLayer(fraction, nullptr).Print(printed, printed);
          EXPECT_LT(Difference(printed, Printed(ink, fraction, paper)), 1.2)
              << ink << " at " << fraction << " on " << paper;
        }
    }
  });
}

// Light of nothing at all has no logarithm.
TEST(TRealInk, PrintsOnPerfectBlackWhatItSendsBackByItself) {
  const auto measured = Measure('y');
  Spectrum printed{};
  const auto layer = measured->GetLayer(0.4, nullptr);
  layer.Print(printed, printed);
  // With no light from below, only the layer's own scattering is left, and exactly that.
  EXPECT_EQ(printed, layer.scattering);
  // The first print left its scattering here, so the ground has to be made black again.
  printed.fill(0);
  measured->GetLayer(1, nullptr).Print(printed, printed);
  EXPECT_EQ(printed, Spectrum{});
}

// Also where that reflects as much as the grey on which the ink was measured.
TEST(TRealInk, DoesToLightOnAnotherPaperWhatItDoesOnItsOwn) {
  // The ink is printed over a yellow tint as well as its paper, so the rule is tested on a ground
  // that is not the bare sheet.
  const Spectrum white = Printed('y', 1, 1), print = Printed('y', 0.3, 1);
  for (const char ink : std::string_view("cmk")) {
    const auto measured = Measure(ink);
    for (const double paper : {0.8, kGrey + 0.001, kGrey, 0.1}) {
      const Spectrum board = Printed('y', 1, paper);
      const auto moved = measured->OnPaper(board);
      for (const double fraction : {0.0, 0.4, 0.75}) {
        Spectrum own, beneath = print, onBoard;
        measured->GetLayer(fraction, nullptr).Print(print, own);
        // Scales the yellow print to the board, wavelength by wavelength. Where the board reflects
        // half as much as the white, the ground is halved, and the result must come out halved
        // too; hence the ratios compared below.
        for (std::size_t i = 0; i < beneath.size(); ++i) beneath[i] *= board[i] / white[i];
        moved->GetLayer(fraction, nullptr).Print(beneath, onBoard);
        for (std::size_t i = 0; i < own.size(); ++i)
          EXPECT_NEAR(onBoard[i] / board[i], own[i] / white[i], 1e-9) << ink << " on " << paper;
      }
    }
  }
}

// On dark board an ink may have to look lighter than that. Over other inks it is no paint nevertheless.
TEST(TRealInk, ShowsAnotherLookOnBarePaperAlone) {
  const Spectrum board = Printed('y', 1, 0.08);
  const auto onBoard = Measure('c')->OnPaper(board);
  std::vector<TRealInk::Tint> tints(onBoard->GetTints().begin(), onBoard->GetTints().end());
  for (TRealInk::Tint& tint : tints)
    for (double& value : tint.onWhite) value += 0.3 * (1 - tint.fraction);
  const auto ink = onBoard->WithLook(*TRealInk::Make(tints));
  for (const double fraction : {0.0, 0.25, 0.6}) {
    const auto layer = ink->GetLayer(fraction, nullptr);
    const Spectrum look = ink->GetSpectrumAtTint(fraction, nullptr);
    Spectrum print;
    // The argument works both ways: it says how much of the paper is bare before this layer, and
    // Print() leaves in it how much is bare afterwards.
    TRealInk::PaperBeneath paper{.bare = 1};
    layer.Print(board, print, paper);
    for (std::size_t i = 0; i < print.size(); ++i) EXPECT_NEAR(print[i], look[i], 1e-9) << fraction;
    EXPECT_NEAR(paper.bare, fraction, 0.1);  // light that spreads in the paper is lost, too

    // A copy is kept because print is overwritten by the second layer.
    const Spectrum beneath = print;
    // With no bare paper left the lighter look must not apply, so a second layer can only keep or
    // darken what is there.
    paper.bare = 0;
    layer.Print(beneath, print, paper);
    for (std::size_t i = 0; i < print.size(); ++i) EXPECT_LE(print[i], beneath[i]) << fraction;
  }
}

TEST(TRealInk, TakesTheNearestTintBeyondItsEnds) {
  const auto ink = Measure('m', {1, 0.5, 0});  // in any order
  struct {
    // Fractions beyond 0 and 1 take the end tint. One next to a tint, such as 0.5004 beside 0.5,
    // takes it exactly and is not interpolated.
    double fraction, asAt;
  } cases[] = {{0, 0}, {-0.1, 0}, {0.0005, 0}, {0.5004, 0.5}, {1, 1}, {1.2, 1}};
  for (const auto& [fraction, asAt] : cases) {
    EXPECT_EQ(ink->GetSpectrumAtTint(fraction, nullptr), Printed('m', asAt, 1)) << fraction;
    Spectrum printed;
    ink->GetLayer(fraction, nullptr).Print(ink->GetWhite(), printed);
    for (std::size_t i = 0; i < printed.size(); ++i)
      EXPECT_NEAR(printed[i], Printed('m', asAt, 1)[i], 1e-12) << fraction;
  }
  // No ink leaves what lies under it as it is.
  Spectrum print = Printed('k', 0.3, 0.4);
  // Fraction 1 has to return the ground bit for bit, even when the ground is a print with another
  // ink on another paper.
  ink->GetLayer(1, nullptr).Print(print, print);
  EXPECT_EQ(print, Printed('k', 0.3, 0.4));
}

TEST(TRealInk, TakesTheShareOfEachTintFromTheDotGain) {
  const auto ink = Measure('c', {0, 1});
  // The curve turns 50 percent of ink into 70. At fraction 0.5 the solid then has a share of 0.7
  // and the paper 0.3, where without a curve each has half.
  const TPit gain(MakeToneCurve({.pairs = {{50, 70}}}));
  const Spectrum solid = ink->GetSolid(), paper = ink->GetWhite();
  const Spectrum linear = ink->GetSpectrumAtTint(0.5, nullptr), printed = ink->GetSpectrumAtTint(0.5, &gain);
  EXPECT_NEAR(linear[20], 0.5 * solid[20] + 0.5 * paper[20], 1e-12);
  EXPECT_NEAR(printed[20], 0.7 * solid[20] + 0.3 * paper[20], 1e-9);
  Spectrum layered;
  ink->GetLayer(0.5, &gain).Print(paper, layered);
  EXPECT_NEAR(layered[20], printed[20], 1e-9);
}

TEST(TRealInk, RunsOnThroughTintsThatTheDotGainTakesForSolid) {
  const auto ink = Measure('c', {0, 0.2, 1});
  // Ink of 80 percent, which is fraction 0.2, already prints as solid. The tints at 0 and 0.2 then
  // both have a printed fraction of 0, and a weight taken from those would be 0 / 0.
  const TPit gain(MakeToneCurve({.pairs = {{80, 100}}}));
  ASSERT_EQ(gain.NominalToPrinted(0.2), 0);
  constexpr double kStep = 0.002;
  // Just below and just above the tint the bare share must nearly agree, or a gradient would show
  // a step there.
  const auto below = ink->GetLayer(0.2 - kStep, &gain), above = ink->GetLayer(0.2 + kStep, &gain);
  EXPECT_NEAR(below.bare, above.bare, 3 * kStep);
  // Between the two tints the nominal fraction has to decide: 0.1 is halfway from 0 to 0.2, so the
  // result is the mean of both.
  EXPECT_NEAR(ink->GetSpectrumAtTint(0.1, &gain)[20],
              std::midpoint(ink->GetSolid()[20], Printed('c', 0.2, 1)[20]), 1e-12);
}

// Brightened paper and fluorescent inks send back more light than falls on them at a wavelength.
TEST(TRealInk, GlowsAsMeasured) {
  TRealInk::Tint paper{1, Printed('y', 1, 1), Printed('y', 1, kGrey), Printed('y', 1, kBlack)},
      solid{0, Printed('y', 0, 1), Printed('y', 0, kGrey), Printed('y', 0, kBlack)};
  // Values above 1 have to survive. Limiting the result to 1 would lose both the 1.4 of the ink
  // and the 1.1 of the paper under a trace of cyan.
  paper.onWhite[6] = 1.1;
  solid.onWhite[20] = 1.4;
  const auto ink = TRealInk::Make({paper, solid});
  Spectrum printed, trace;
  ink->GetLayer(0, nullptr).Print(paper.onWhite, printed);
  EXPECT_NEAR(printed[20], 1.4, 1e-9);
  Measure('c')->GetLayer(0.999, nullptr).Print(paper.onWhite, trace);
  EXPECT_NEAR(trace[6], 1.1, 0.001);
}

TEST(TRealInk, HidesTheGroundAsFarAsItIsOpaque) {
  const auto flat = [](double value) {
    Spectrum spectrum;
    spectrum.fill(value);
    return spectrum;
  };
  const TRealInk::Tint paper{1, flat(0.9), flat(0.3), flat(0.02)};
  struct {
    TRealInk::Tint solid;
    // The second opacity equals (0.26 - 0.02) / (0.5 - 0.02) = 0.5, the rise above the black
    // ground on black against that on white. In the third case this would fall below 0, in the
    // last it is 0 / 0, and both have to give 0. For the third print, the ground of 0.1 lies 0.29
    // of the way from 0.02 to 0.3, so about 0.01 + 0.29 * 0.14 = 0.05 is expected.
    double opacity, onBrown;  // on a ground of 0.1
  } cases[] = {
      {{0, flat(0.5), flat(0.5), flat(0.5)}, 1, 0.5},
      {{0, flat(0.5), flat(0.38), flat(0.26)}, 0.5, 0.3},
      {{0, flat(0.45), flat(0.15), flat(0.01)}, 0, 0.05},
      {{0, flat(0.02), flat(0.02), flat(0.02)}, 0, 0.02},
  };
  for (const auto& [solid, opacity, onBrown] : cases) {
    const auto ink = TRealInk::Make({solid, paper});
    EXPECT_NEAR(ink->GetOpacity(), opacity, 1e-9);
    Spectrum printed;
    ink->GetLayer(0, nullptr).Print(flat(0.1), printed);
    EXPECT_NEAR(printed[18], onBrown, 0.02) << opacity;
  }
}

TEST(TRealInk, OpaqueSolidsLookTheSameOnAnyPaper) {
  Spectrum gold, paper, grey, black, board;
  gold.fill(0.5);
  paper.fill(0.9);
  grey.fill(0.3);
  black.fill(0.02);
  board.fill(0.1);
  // The solid is alike on all three grounds, so moving the ink to a board must leave it untouched,
  // while its white becomes the board.
  const auto ink = TRealInk::Make({{0, gold, gold, gold}, {1, paper, grey, black}})->OnPaper(board);
  EXPECT_EQ(ink->GetSolid(), gold);
  EXPECT_NEAR(ink->GetWhite()[0], board[0], 1e-9);
}

// Where paper and grey are alike, nothing tells how the ink depends on its ground; it prints nevertheless.
TEST(TRealInk, PrintsWhereItsGroundsAreAlike) {
  for (const double difference : {0.0, 0.0002, -0.0002, 0.002}) {
    TRealInk::Tint paper{1, Printed('k', 1, 0.4), Printed('k', 1, 0.2), Printed('k', 1, 0.02)},
        solid{0, Printed('k', 0, 0.4), Printed('k', 0, 0.2), Printed('k', 0, 0.02)};
    // At this wavelength the grounds differ by next to nothing, but the solid by a tenth of
    // itself. A slope from these would be huge or a division by zero, so the print must stay near
    // the solid on white.
    paper.onGrey[20] = paper.onWhite[20] + difference;
    solid.onGrey[20] = 1.1 * solid.onWhite[20];
    Spectrum printed;
    TRealInk::Make({paper, solid})->GetLayer(0, nullptr).Print(Printed('k', 1, 0.39), printed);
    EXPECT_NEAR(printed[20], solid.onWhite[20], 0.01) << difference;
  }
  // Next to nothing was measured.
  TRealInk::Tint paper{1, {}, {}, {}}, solid{0, {}, {}, {}};
  paper.onWhite.fill(0.0001);
  Spectrum printed = Printed('k', 1, 1);
  TRealInk::Make({paper, solid})->GetLayer(0.5, nullptr).Print(printed, printed);
  // A NaN fails both comparisons, so this catches it along with values out of range.
  for (const double value : printed) EXPECT_TRUE(value >= 0 && value <= 1) << value;
}

TEST(TRealInk, IsNotMadeOfNothingOrOfNoNumbers) {
  EXPECT_EQ(TRealInk::Make({}), nullptr);
  TRealInk::Tint tint{0, Printed('c', 0, 1), Printed('c', 0, kGrey), Printed('c', 0, kBlack)};
  // One tint is enough. A single NaN in one of its spectra, set next, makes the whole ink fail.
  EXPECT_NE(TRealInk::Make({tint}), nullptr);
  tint.onBlack[3] = std::numeric_limits<double>::quiet_NaN();
  EXPECT_EQ(TRealInk::Make({tint}), nullptr);
}

TEST(TRealInk, ShowsItsDotGain) {
  const IlluminantData d50 = StandardIlluminants().front();
  const TIlluminant light(std::make_unique<const IlluminantData>(d50));
  const TObserver eyes("2 degree");
  const std::vector<double> fractions{0, 0.25, 0.5, 0.75, 1};
  const auto pit = MakePitFromTints(*Measure('k', fractions, 0.15), light, eyes);
  ASSERT_TRUE(pit);
  // The light that spreads in the paper adds to what the dots gain.
  EXPECT_NEAR(pit->NominalToPrinted(0.5), 0.22, 0.03);
  EXPECT_EQ(pit->NominalToPrinted(1), 1);
  EXPECT_EQ(pit->NominalToPrinted(0), 0);

  // With just the solid and the paper there is no tint between to show a gain, so there is no
  // curve.
  EXPECT_EQ(MakePitFromTints(*Measure('k', {0, 1}, 0.15), light, eyes), nullptr);
  std::vector<TRealInk::Tint> linear;
  // An ink of two tints mixes them by the fraction alone. Tints taken from it have no gain, and
  // for those no curve is made either.
  const auto ink = Measure('k', {0, 1});
  for (const double fraction : fractions) {
    const Spectrum tint = ink->GetSpectrumAtTint(fraction, nullptr);
    linear.push_back({fraction, tint, tint, tint});
  }
  EXPECT_EQ(MakePitFromTints(*TRealInk::Make(linear), light, eyes), nullptr);
}
