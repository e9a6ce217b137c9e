#pragma once

#include <functional>
#include <span>

#include "library/ink_limits.h"
#include "tqor/colour.h"

// Keeps the amounts of all inks of a colour together below a limit, also as bytes, and does without those
// that may not print. Black takes the place of the others, as far as there may be more of it; beyond that the
// colour becomes the nearest one.
class LimitedInks {
 public:
  struct Press {
    std::function<bool(std::span<const double> device, ColorOut lab)> toLab;  // false when it fails
    InkLimits limits{};
    int black = -1;  // the channel that can stand in for the others; -1 without one
    double mostBlack = 1;
  };
  // 1 for one solid.
  LimitedInks(Press press, double most);

  double GetMost() const { return most_; }
  // False when the press fails.
  bool Apply(std::span<double> device) const;
  // The same for inks that were found for a colour: their distance, as searches tell it, grows by what the
  // limit costs.
  bool Apply(std::span<double> device, double& distance) const;

 private:
  Press press_;
  const double most_;
};
