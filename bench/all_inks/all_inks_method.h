#pragma once

#include <memory>

#include "separation/txyz2devmethod.h"

// A peer of the engine's search for the inks of a colour on presses of more than four inks. It weighs all
// inks at once by one objective, instead of a few of them at a time: it begins with what the colours around
// are printed with, and goes down from there.
//
// It misses fewer colours than the engine, but can't take its place yet. On measured presses plates jump more
// often: where sets of inks meet that were measured together, the cheaper one wins at once. If black took the
// grey there, what the sets don't share would end before they change. Dark colours at the edge of the inks
// jump where a second start takes over; the lattice should hold the starts at the edge itself. It also lacks
// gamut mapping and the separation with little black, and takes longer to set up.
class AllInksMethod : public TXYZ2DevMethod {
 public:
  explicit AllInksMethod(TXYZ2DevSetup setup);
  ~AllInksMethod() override;

  bool Convert(const TMap& options, ColorIn xyz, std::span<double> device, double& distance) const override;
  bool IsInGamut(const TMap& options, ColorIn xyz) const override;

 private:
  struct Parts;
  std::unique_ptr<Parts> parts_;
};
