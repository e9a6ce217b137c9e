#pragma once

#include <array>
#include <memory>
#include <span>
#include <vector>

#include "tqor/colour.h"

class TPit;

// Reflectances of a colour, from 380 to 730 nm in steps of 10.
using Spectrum = std::array<double, TSpectrum::kCount>;

// What an ink was measured to print: its tints on white paper, on grey and on black. From these it can be
// printed, by calculation, on anything else. Never changes, so any number of threads may use it.
class TRealInk {
 public:
  struct Tint {
    double fraction;  // of the ground that stays free: 0 for the solid, 1 for the bare ground
    Spectrum onWhite, onGrey, onBlack;
  };

  // In any order. Null without a tint, and for numbers that are not finite.
  static std::shared_ptr<const TRealInk> Make(std::vector<Tint> tints);

  // From the solid to the bare ground.
  std::span<const Tint> GetTints() const { return tints_; }
  const Spectrum& GetSolid() const { return tints_.front().onWhite; }
  const Spectrum& GetWhite() const { return tints_.back().onWhite; }  // the paper

  // The same ink on another paper. What it sends back by itself stays. The rest changes with the paper, as do
  // the grey and the black ground: beside the paper, the ink does to them what it did before.
  std::shared_ptr<const TRealInk> OnPaper(const Spectrum& paper) const;

  // What the ink, at one amount, does to the light from whatever lies under it.
  struct Layer {
    Spectrum absorption, exponent, scattering;
    Spectrum most;  // 1, or more where a glowing ink on its own paper sends back more

    // Never more than both the ground and the ink can send back. `printed` may be `ground`.
    void Print(std::span<const double, TSpectrum::kCount> ground,
               std::span<double, TSpectrum::kCount> printed) const;
  };
  // Between the measured tints the dot gain tells which share each of them has; null stands for none.
  Layer GetLayer(double fraction, const TPit* dotGain) const;
  Tint GetTint(double fraction, const TPit* dotGain) const;
  // On the ink's own paper.
  Spectrum GetSpectrumAtTint(double fraction, const TPit* dotGain) const;

  // How much of the ground the solid hides: 0 to 1.
  double GetOpacity() const { return opacity_; }

 private:
  // Where an amount lies: at a tint, or a share of the way to the next one.
  struct Place {
    std::size_t tint;
    double share;
  };

  explicit TRealInk(std::vector<Tint> tints);
  Place Find(double fraction, const TPit* dotGain) const;
  Tint MixTint(Place place) const;
  Layer MakeLayer(Tint tint) const;

  std::vector<Tint> tints_;
  // The logarithm of the paper, and 1 over that of its ratio to grey: 0 where they are alike.
  Spectrum logPaper_, perContrast_;
  std::vector<Layer> layers_;  // of each tint
  double opacity_;
};

// The dot gain that the tints themselves show, in the light and for the eyes that the library takes for
// granted. Null for fewer than three tints, and when they print as asked for.
std::shared_ptr<const TPit> MakePitFromTints(const TRealInk& ink, const TIlluminant& illuminant,
                                             const TObserver& observer);
