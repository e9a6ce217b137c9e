#pragma once

#include <memory>
#include <span>
#include <vector>

#include "ink/tink.h"

// How measured inks print one over the other, on the paper of the last of them: what an ink does to the light
// depends on how much ink lies under it already. Made once, then read on any number of threads.
class TPrintingTechnique {
 public:
  // Of the measured ones among the inks, which may be null. Null without any.
  static std::shared_ptr<const TPrintingTechnique> Make(std::span<const InkHandle> inks);
  ~TPrintingTechnique();

  // A print in the making.
  struct Sheet {
    Spectrum printed;
    int ink = 0;  // on it, in steps of 1/255
    // The share of the area that dots of its opaque inks cover, and the light from there where it has any.
    double dots = 0;
    Spectrum ofDots{};
  };
  // One of the measured inks, by its number. `bare` is what the sheet looked like before any ink.
  void Print(std::size_t ink, double device, const Spectrum& bare, Sheet& sheet) const;

 private:
  struct Ink;

  TPrintingTechnique(std::vector<Ink> inks, const Spectrum& paper);

  std::vector<Ink> inks_;
  Spectrum paper_;
};
