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
  // The same ink, whose tints look like those of the other one, on the same paper, where they print on it. To
  // other inks it does what it did.
  std::shared_ptr<const TRealInk> WithLook(const TRealInk& look) const;
  // With other tints. An ink that has another look does to other inks what it did.
  std::shared_ptr<const TRealInk> WithTints(std::vector<Tint> tints) const;
  // What it does to other inks; the ink itself where it has no other look.
  const TRealInk& WithoutLook() const { return withoutLook_ ? *withoutLook_ : *this; }
  bool HasLook() const { return withoutLook_ != nullptr; }

  // How much is seen of the paper under an ink: the share that is bare, and the one that opaque inks hide.
  struct PaperBeneath {
    double bare = 0, hidden = 0;
    void Cover(double free, double opacity) {  // by an ink that leaves so much free
      bare *= free;
      hidden += (1 - hidden) * opacity * (1 - free);
    }
  };

  // What the ink, at one amount, does to the light from whatever lies under it.
  struct Layer {
    // On the ink's own paper, whose logarithm is kept; from there the exponent leads to other grounds.
    Spectrum passing, scattering, logPaper, exponent;
    Spectrum mostPassing;  // of the ground's light: 1, or more for an ink that glows, or an opaque one
    double bare;           // the share of the ground that stays free
    double opacity = 0;    // of the ink elsewhere
    Spectrum changeOfPaper{};
    // Where an ink has another look: what that adds on its bare paper.
    bool hasLook = false;
    Spectrum look{};

    // Without what scatters in the ink nothing is lighter than its ground. Never more than both the ground
    // and the ink can send back. On opaque inks, which hide the paper, the ink does what it did where it was
    // measured. `printed` may be `ground`.
    void Print(std::span<const double, TSpectrum::kCount> ground,
               std::span<double, TSpectrum::kCount> printed, double hiddenPaper = 0) const;
    // Also tells what is still seen of the paper.
    void Print(std::span<const double, TSpectrum::kCount> ground,
               std::span<double, TSpectrum::kCount> printed, PaperBeneath& paper) const;
    // The last step of that, for inks that were printed in another way.
    void AddLook(std::span<double, TSpectrum::kCount> printed, PaperBeneath& paper) const;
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

  static std::shared_ptr<const TRealInk> Make(std::vector<Tint> tints, const Spectrum& changeOfPaper);
  TRealInk(std::vector<Tint> tints, const Spectrum& changeOfPaper);
  Place Find(double fraction, const TPit* dotGain) const;
  Tint MixTint(Place place) const;
  Layer MakeLayer(const Tint& from, const Tint& to, double share) const;
  Layer MakeLayerWithLook(double fraction, const TPit* dotGain) const;

  std::vector<Tint> tints_;
  Spectrum changeOfPaper_;  // the logarithm of this one beside that on which the ink was measured
  std::shared_ptr<const TRealInk> withoutLook_;  // null unless it has one
  // 1 over the paper, its logarithm, and 1 over that of its ratio to grey: 0 where they are alike.
  Spectrum perPaper_, logPaper_, perContrast_;
  std::vector<Layer> layers_;  // of each tint
  double opacity_;
};

// The dot gain that the tints themselves show, in the light and for the eyes that the library takes for
// granted. Null for fewer than three tints, and when they print as asked for.
std::shared_ptr<const TPit> MakePitFromTints(const TRealInk& ink, const TIlluminant& illuminant,
                                             const TObserver& observer);
