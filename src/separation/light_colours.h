#pragma once

#include <array>

#include "separation/txyz2devmethod.h"

// Finds the inks of all colours of a press, also of those that are lighter than whatever it prints.
//
// Of the whites and light greys of a brighter paper the nearest colour can be far darker than the bare board,
// and nearer to them by next to nothing: it would lay a veil under the whole page. So the lightness that such
// colours miss counts more, the more it is. Tints of other hues need their inks on any board.
class LightColours {
 public:
  // The method outlives it. `light` is the XYZ of a perfect white.
  LightColours(const TXYZ2DevMethod& method, ColorIn light);

  // As TXYZ2DevMethod::Convert.
  bool Convert(const TMap& options, ColorIn xyz, std::span<double> device, double& distance) const;

 private:
  std::array<double, 3> Raise(ColorIn xyz) const;

  const TXYZ2DevMethod& method_;
  TLabSpace inLight_;
  double lightest_;  // the Y of all that is printed
};
