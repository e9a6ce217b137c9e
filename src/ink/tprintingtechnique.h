#pragma once

#include <memory>
#include <span>
#include <vector>

#include "ink/tink.h"

// How a set of measured inks prints, one over the other, on the paper of the last of them: what an ink does
// to the light depends on how much ink lies under it already. Made once, then read on any number of threads.
class TPrintingTechnique {
 public:
  static constexpr std::size_t kMostInks = 20;  // further ones are left out

  // Null when an ink has no tints.
  static std::shared_ptr<const TPrintingTechnique> Make(std::span<const InkHandle> inks);
  ~TPrintingTechnique();

  // On the paper.
  void Apply(std::span<const double> device, Spectrum& printed) const;
  // On a print that has that much ink already: 1 minus its amounts, which may be below 0. `printed` may be
  // `ground`.
  void Apply(std::span<const double> device, Spectrum& printed, const Spectrum& ground,
             double freeGround) const;

 private:
  struct Ink;

  TPrintingTechnique(std::vector<Ink> inks, const Spectrum& paper);

  std::vector<Ink> inks_;
  Spectrum paper_;
};
