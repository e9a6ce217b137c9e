#pragma once

#include <map>
#include <optional>
#include <span>
#include <vector>

class TProc;

// How much less of an ink takes where others lie already, as in gravure: all of it up to `start`, which is
// the amount of ink beneath, then less and less, and that rate of it from `end` on.
struct AbsorptionCorrection {
  double rate = 0.7, start = 0.5, end = 1;

  double GetShare(double beneath) const;

  // Corrects device values in the order of printing. Flags below 0 mark spot inks, which have all inks
  // beneath them. The others belong to a process that knows how they print over each other: only spot inks
  // count. Opaque ones, with their opacities by their number, take on what they hide as on paper.
  void Apply(std::span<double> device, const std::vector<int>& flags,
             const std::map<int, double>& opacities = {}) const;
};

// As the configuration tells. Otherwise it is the one by which the process prints its own inks over each
// other; nothing for a process with fewer than three colours beside black.
std::optional<AbsorptionCorrection> FindAbsorptionCorrection(TProc& proc);
