/*
 * Computes from tints measured on white how an ink looks on grey and black, and compares this with
 * what simple optics tell. Measure prints the tints with a test press, paper first;
 * BuildInkColoursFromMeasurements returns them the other way round, with fraction 0 for the solid
 * and 1 for the bare ground. The opacity passed to it decides how much of the ground shows
 * through.
 */
#include "ink/inkcolours.h"

#include <gtest/gtest.h>

#include "ink/spectra.h"
#include "support/press.h"

namespace {

Spectrum Flat(double value) {
  Spectrum spectrum;
  spectrum.fill(value);
  return spectrum;
}

// Tints of an ink of the press, the paper first.
std::vector<TintOnWhite> Measure(char ink, double paper = 1) {
  const Press press({&ink, 1}, {.paper = paper});
  std::vector<TintOnWhite> measured;
  // The press takes 1 for no ink, so 30 percent becomes 0.7.
  for (const double percentage : {0, 30, 70, 100})
    measured.push_back({percentage, press.Print({{1 - percentage / 100}})});
  return measured;
}

}  // namespace

TEST(TintsOnOtherGrounds, AreThoseOfAClearInkThatColoursItsGround) {
  const auto measured = Measure('c');
  const auto tints = BuildInkColoursFromMeasurements(measured, 0);
  ASSERT_EQ(tints.size(), 4u);
  EXPECT_EQ(tints.front().fraction, 0);
  EXPECT_EQ(tints.back().fraction, 1);
  EXPECT_EQ(tints.back().onGrey, GetStandardGreySpectrum());
  EXPECT_EQ(tints.back().onBlack, GetStandardBlackSpectrum());
  const Spectrum &solid = measured.back().spectrum, &paper = measured.front().spectrum;
  for (const std::size_t i : {5, 18, 30}) {
    // A clear ink lets the same share of light through on each ground, and solid over paper tells
    // that share.
    const double passes = solid[i] / paper[i];
    EXPECT_NEAR(tints.front().onGrey[i], GetStandardGreySpectrum()[i] * passes, 1e-12);
    EXPECT_NEAR(tints.front().onBlack[i], GetStandardBlackSpectrum()[i] * passes, 1e-12);
  }
  // Light that spreads in the paper lets the dots cover more than their own area.
  const double grey = GetStandardGreySpectrum()[25],
               covered = (grey - tints[2].onGrey[25]) / (grey - tints[0].onGrey[25]);
  // The third tint is the measured one of 30 percent. It would reach 0.3 of the solid's darkening
  // if its dots covered just their own area.
  EXPECT_GT(covered, 0.35);
  EXPECT_LT(covered, 0.5);
}

TEST(TintsOnOtherGrounds, HideTheGroundsAsFarAsTheInkIsOpaque) {
  for (const char ink : std::string_view("cmykv"))
    for (const double opacity : {0.02, 0.1, 0.5, 1.0, 1.2}) {
      const auto tints = BuildInkColoursFromMeasurements(Measure(ink), opacity);
      const auto measured = TRealInk::Make(tints);
      EXPECT_NEAR(measured->GetOpacity(), std::min(1.0, opacity), 1e-9) << ink;
      // Also a dark ink is no lighter on black than on white.
      EXPECT_LE(LuminanceOf(tints.front().onBlack), LuminanceOf(tints.front().onWhite) + 1e-9) << ink;
      EXPECT_LT(LuminanceOf(tints.back().onBlack), LuminanceOf(tints.front().onWhite)) << ink;
      // The loop runs only from an opacity of 1 on, where nothing of the ground may show. An
      // opacity of 1.2 counts as 1.
      for (std::size_t i = 0; opacity >= 1 && i < TSpectrum::kCount; ++i)
        EXPECT_NEAR(tints.front().onGrey[i], tints.front().onWhite[i], 1e-9) << ink;
    }
}

// Measured on board, an ink filters others as it does when it was measured on white paper.
TEST(TintsOnOtherGrounds, TellTheSameOfAnInkOnAnyPaper) {
  const auto filter = [](char ink, double paper, std::size_t tint) {
    const auto measured = TRealInk::Make(BuildInkColoursFromMeasurements(Measure(ink, paper), 0));
    const Spectrum& white = measured->GetWhite();
    // The ink is printed on 0.3 of its paper's white and the result divided by that white, which
    // makes papers comparable: a clear tint that lets through a share t gives about 0.3 * t on
    // each.
    Spectrum beneath = white, printed;
    for (double& value : beneath) value *= 0.3;
    measured->GetLayer(measured->GetTints()[tint].fraction, nullptr).Print(beneath, printed);
    for (std::size_t i = 0; i < printed.size(); ++i) printed[i] /= white[i];
    return printed;
  };
  for (const char ink : std::string_view("cmy"))
    for (const std::size_t tint : {0, 1, 2}) {
      const Spectrum onWhite = filter(ink, 1, tint);
      for (const double paper : {0.7, 0.45, 0.4, 0.38, 0.35, 0.2}) {
        const Spectrum onBoard = filter(ink, paper, tint);
        for (std::size_t i = 0; i < onBoard.size(); ++i)
          EXPECT_NEAR(onBoard[i], onWhite[i], 0.03) << ink << " on " << paper << " at " << i;
      }
    }
}

TEST(TintsOnOtherGrounds, CoverAsAskedForWhenTheDensityTellsNothing) {
  // A white on brown paper.
  const auto tints = BuildInkColoursFromMeasurements({{0, Flat(0.4)}, {60, Flat(0.6)}, {100, Flat(0.8)}}, 1);
  // The solid is lighter than the paper, so darkening can't tell what the dots cover and the
  // nominal 60 percent holds: 0.6 of the opaque ink's 0.8 and 0.4 of the black ground.
  EXPECT_NEAR(tints[1].onBlack[20], 0.6 * 0.8 + 0.4 * GetStandardBlackSpectrum()[20], 1e-9);
}

TEST(TintsOnOtherGrounds, AreFiniteForAnyMeasurement) {
  // A solid of 0 has no finite density, a paper of 0 would make the filter 0 / 0, and a paper
  // alone has no solid. Without any measurement there are no tints either.
  for (const double opacity : {0.0, 0.5})
    for (const auto& measured : {std::vector<TintOnWhite>{{0, Flat(0.9)}, {100, Flat(0)}},
                                 {{0, Flat(0)}, {100, Flat(0)}},
                                 {{0, Flat(0.9)}}})
      EXPECT_TRUE(TRealInk::Make(BuildInkColoursFromMeasurements(measured, opacity))) << opacity;
  EXPECT_TRUE(BuildInkColoursFromMeasurements({}, 0).empty());
}
