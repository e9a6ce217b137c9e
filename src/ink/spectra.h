#pragma once

#include <algorithm>
#include <cmath>

#include "ink/trealink.h"

// What is measured on white and on grey is at least such a trace of light, where it is a divisor or has a
// logarithm.
inline constexpr double kLeastOnWhite = 0.0002, kLeastOnGrey = 0.0001;

// `to` has that share.
inline Spectrum MixSpectra(const Spectrum& from, const Spectrum& to, double share) {
  Spectrum mixed;
  for (std::size_t i = 0; i < mixed.size(); ++i) mixed[i] = from[i] + share * (to[i] - from[i]);
  return mixed;
}

// The Y in light of equal energy.
inline double LuminanceOf(const Spectrum& reflectance) {
  std::array<double, 3> xyz;
  TObserver("2 degree").GetXYZ(TSpectrum(reflectance), xyz);
  return xyz[1];
}

// How much of its ground a tint shows by what both send back, and its solid; `otherwise` where the solid is
// like the ground.
inline double GetShareOfGround(double tint, double solid, double ground, double otherwise) {
  constexpr double kLeastContrast = 0.02;  // of the ground
  const double share =
      std::abs(ground - solid) <= kLeastContrast * ground ? otherwise : (tint - solid) / (ground - solid);
  return std::clamp(share, 0.0, 1.0);
}
