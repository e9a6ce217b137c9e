#pragma once

#include <cmath>
#include <span>

// Without a way out, which is faster.
inline bool AllFinite(std::span<const double> values) {
  bool all = true;
  for (const double value : values) all &= std::isfinite(value);
  return all;
}
