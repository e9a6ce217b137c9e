#pragma once

#include <cstddef>
#include <vector>

// Which inks of a process may print a colour, and how much of them together. Whoever finds inks keeps to it.
struct InkLimits {
  std::vector<bool> mask{};  // by ink; those beyond its end may print
  int maxCoverage = 0;       // percent of one solid; 0: any amount

  bool Allows(std::size_t ink) const { return ink >= mask.size() || mask[ink]; }
};
