#include "ink/inkcolours.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "ink/spectra.h"

namespace {

constexpr Spectrum kGrey{0.015, 0.013, 0.04,  0.155, 0.303, 0.374, 0.384, 0.377, 0.367, 0.356, 0.347, 0.341,
                         0.337, 0.333, 0.332, 0.33,  0.329, 0.331, 0.333, 0.335, 0.335, 0.334, 0.334, 0.333,
                         0.333, 0.332, 0.331, 0.33,  0.33,  0.329, 0.329, 0.328, 0.327, 0.327, 0.326, 0.326};
constexpr Spectrum kBlack{0.002, 0.0,  0.009, 0.023, 0.033, 0.035, 0.034, 0.032, 0.028, 0.026, 0.024, 0.022,
                          0.021, 0.02, 0.02,  0.019, 0.019, 0.019, 0.019, 0.02,  0.02,  0.02,  0.02,  0.02,
                          0.021, 0.02, 0.02,  0.021, 0.02,  0.021, 0.021, 0.021, 0.021, 0.021, 0.021, 0.021};

// The standard grounds stand beside white paper. An ink on a darker one needs darker ones: on three that are
// much alike, nothing tells what it does to any other.
struct Grounds {
  explicit Grounds(const Spectrum& paper) {
    constexpr double kMostOfLighter = 0.5;
    for (std::size_t i = 0; i < paper.size(); ++i) {
      grey[i] = std::min(grey[i], kMostOfLighter * std::max(paper[i], 0.0));
      black[i] = std::min(black[i], kMostOfLighter * grey[i]);
    }
  }
  Spectrum grey = kGrey, black = kBlack;
};

Spectrum Times(Spectrum spectrum, double factor) {
  for (double& value : spectrum) value *= factor;
  return spectrum;
}

// What passes through the ink comes from the ground, and the rest looks as on paper.
Spectrum PrintSolid(const Spectrum& solid, const Spectrum& paper, const Spectrum& ground, double opacity) {
  constexpr double kLeast = 1e-6;
  Spectrum printed;
  for (std::size_t i = 0; i < printed.size(); ++i)
    printed[i] = std::max(ground[i], kLeast) * (1 - opacity) * solid[i] / std::max(paper[i], kLeast) +
                 opacity * solid[i];
  return printed;
}

// How much of the ground a tint covers, by its density where the solid has most of it (Murray and Davies).
// An ink that is no denser than the paper doesn't tell.
std::function<double(const TintOnWhite&)> CoverageBy(const Spectrum& solid, const Spectrum& paper) {
  constexpr double kLeastDensity = 0.001;
  const int channel = TSpectrum(solid).GetDensity().channel;
  const auto density = [channel](const Spectrum& s) { return TSpectrum(s).GetDensity().value[channel]; };
  const double ground = density(paper), most = density(solid) - ground;
  if (most <= 0) return [](const TintOnWhite& tint) { return tint.percentage / 100; };
  const auto covered = [](double aboveGround) { return 1 - std::pow(10, -aboveGround); };
  return [=](const TintOnWhite& tint) {
    return std::min(
        1.0, covered(std::abs(density(tint.spectrum) - ground)) / covered(std::max(most, kLeastDensity)));
  };
}

}  // namespace

const Spectrum& GetStandardGreySpectrum() { return kGrey; }
const Spectrum& GetStandardBlackSpectrum() { return kBlack; }

std::vector<TRealInk::Tint> BuildInkColoursFromMeasurements(std::vector<TintOnWhite> measured,
                                                            double opacity) {
  // Below this an ink counts as clear.
  constexpr double kLeastOpacity = 0.02;
  // How much darker than the solid the black ground is at least.
  constexpr double kDarker = 0.9;

  if (measured.empty()) return {};
  std::ranges::stable_sort(measured, std::greater(), &TintOnWhite::percentage);
  const Spectrum &solid = measured.front().spectrum, &paper = measured.back().spectrum;
  opacity = std::clamp(opacity, 0.0, 1.0);

  auto [grey, black] = Grounds(paper);
  const double solidY = LuminanceOf(solid);
  if (opacity >= kLeastOpacity && LuminanceOf(black) > solidY)
    black = Times(black, kDarker * solidY / LuminanceOf(black));
  Spectrum onGrey = PrintSolid(solid, paper, grey, opacity),
           onBlack = PrintSolid(solid, paper, black, opacity);
  if (const double y = LuminanceOf(onBlack); opacity >= kLeastOpacity && y > 0) {
    // The solid hides that much of the difference between the grounds in luminance, too.
    const double factor = std::lerp(LuminanceOf(black), solidY, opacity) / y;
    onBlack = Times(onBlack, factor);
    onGrey = Times(onGrey, std::pow(factor, 0.25));
  }

  const auto coverage = CoverageBy(solid, paper);
  std::vector<TRealInk::Tint> tints;
  for (const TintOnWhite& tint : measured) {
    const double covered = &tint == &measured.back() ? 0 : coverage(tint);
    tints.push_back({1 - tint.percentage / 100, tint.spectrum, MixSpectra(grey, onGrey, covered),
                     MixSpectra(black, onBlack, covered)});
  }
  return tints;
}
