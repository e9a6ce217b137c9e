#pragma once

#include <algorithm>
#include <cstddef>
#include <span>

// Raises the last tenth of some hundred even steps of a curve in percent, so that it ends with the solid.
inline void EndWithSolid(std::span<double> curve, double solid = 100) {
  constexpr std::size_t kRaised = 10;
  const double missing = solid - curve.back();
  for (std::size_t i = 0; i <= kRaised; ++i) {
    double& value = curve[curve.size() - 1 - kRaised + i];
    value = std::min(value + missing * static_cast<double>(i) / kRaised, solid);
  }
}
