#pragma once

#include <cmath>
#include <limits>

// To three decimals, as most numbers that a book writes of its inks. Halves go away from zero, also those
// that lie a little below in binary: 1.0005 gives 1.001.
inline double RoundToStep(double value) {
  constexpr double kSteps = 1000;
  int exponent = 0;
  std::frexp(value, &exponent);
  const double nudge = std::ldexp(std::numeric_limits<double>::epsilon(), exponent);
  return std::round((value + std::copysign(nudge, value)) * kSteps) / kSteps;
}
