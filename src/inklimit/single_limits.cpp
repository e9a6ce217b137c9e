#include "inklimit/single_limits.h"

#include <algorithm>
#include <cmath>

#include "cgats/ramps.h"

std::vector<double> FindSingleLimits(const Ramps& ramps) {
  constexpr std::size_t kBlack = 3;
  std::vector<double> limits;
  for (std::size_t ink = 0; ink < ramps.inks.size(); ++ink) {
    const auto strength = [ink](const Ramps::Patch& patch) {
      return ink == kBlack ? -patch.lab[0] : std::hypot(patch.lab[1], patch.lab[2]);
    };
    // The smallest of equal amounts.
    limits.push_back(std::ranges::max_element(ramps.inks[ink], {}, strength)->amount / 100);
  }
  return limits;
}
