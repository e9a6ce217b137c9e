#pragma once

#include <Eigen/Core>
#include <array>
#include <optional>

#include "separation/txyz2devmethod.h"

// Finds the inks of all colours of a press, also of those that are lighter than whatever it prints.
//
// By the absolute intent the nearest colour to the white of a brighter page is far darker than the bare
// board, and nearer by next to nothing: it would lay a veil under the whole page. So inks that lay on a white
// sheet are looked for as if they lay on the board, the more, the lighter the colour is. Vignettes begin on
// the bare board then, and pass gradually into what the press does print.
class LightColours {
 public:
  // The method outlives it. `light` is the XYZ of a perfect white.
  LightColours(const TXYZ2DevMethod& method, ColorIn light);

  // As TXYZ2DevMethod::Convert.
  bool Convert(const TMap& options, ColorIn xyz, std::span<double> device, double& distance) const;

 private:
  // Nothing for a colour that is no lighter than all that is printed.
  std::optional<std::array<double, 3>> OnBoard(ColorIn xyz) const;

  const TXYZ2DevMethod& method_;
  // What the cones see, as shares of the perfect white.
  Eigen::Matrix3d toCones_, toXYZ_;
  Eigen::Array3d board_, lightest_;  // the latter of all that is printed
};
