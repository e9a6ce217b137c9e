#pragma once

#include <array>
#include <span>

#include "inklimit/ink_limit_values.h"

// How far cyan, magenta and yellow go together before more ink gains no colour, in every direction and at
// every black. Inks are 0 to 1.
class LimitSurface {
 public:
  explicit LimitSurface(const MeasuredReach& reach);

  // Takes cyan, magenta and yellow back behind the surface. Black stays.
  void ReduceToMeasuredSurface(std::span<double> inks) const;

  // For each ink at 0, half and full, by PlaceIn: 1 / reach where one of them is full. The surface is flat
  // between such points, and along flat pieces that number changes evenly.
  using Layer = std::array<double, 27>;

 private:
  std::array<Layer, 6> layers_;  // at black 0, 20, 40, 60, 80 and 100 %
};
