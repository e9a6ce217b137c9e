#pragma once

#include <memory>
#include <span>
#include <vector>

#include "ink/tink.h"

// How a set of measured inks prints, one over the other, on the paper of the last of them: what an ink does
// to the light depends on how much ink lies under it already. Made once, then read on any number of threads.
class TPrintingTechnique {
 public:
  // Null when an ink has no tints.
  static std::shared_ptr<const TPrintingTechnique> Make(std::span<const InkHandle> inks);
  ~TPrintingTechnique();

  // A print in the making, with the amounts of ink on it in steps of 1/255.
  struct Sheet {
    Spectrum printed;
    int ground = 0;  // before the first ink of this technique
    int own = 0;     // of the technique
    // The share of the area that dots of its opaque inks cover, and the light from there where it has any.
    double dots = 0;
    Spectrum ofDots{};
  };
  // One of the inks, by its number. `bare` is what the sheet looked like before the first one.
  void Print(std::size_t ink, double device, const Spectrum& bare, Sheet& sheet) const;

  // All of them, on the paper.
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
