#pragma once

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
