/*
 * Gathers percentages that lie close together into one value each, and finds the index of such a
 * value again within the same tolerance.
 */
#include "cgats/ink_values.h"

#include <algorithm>
#include <cmath>

InkValues::InkValues(std::vector<double> all) {
  std::ranges::sort(all);
  for (auto begin = all.begin(); begin != all.end();) {
    // Measured from the smallest of the group: 49.96, 50 and 50.03 become 50.
    const auto end = std::upper_bound(begin, all.end(), *begin + kInkTolerance);
    // The usual one, and the ends exactly.
    const double value = *(begin + (end - begin) / 2);
    values_.push_back(IsNone(value) ? 0 : IsSolid(value) ? 100 : value);
    begin = end;
  }
  // Two groups may both end up as 100, as 99.92 and 100.02 do.
  values_.erase(std::unique(values_.begin(), values_.end()), values_.end());
}

int InkValues::Find(double value) const {
  const auto next = std::ranges::lower_bound(values_, value);
  const int above = static_cast<int>(next - values_.begin());
  const auto distance = [&](int i) { return std::abs(values_[i] - value); };
  const int nearest =
      above == Count() || (above > 0 && distance(above - 1) < distance(above)) ? above - 1 : above;
  return nearest >= 0 && distance(nearest) <= kInkTolerance ? nearest : -1;
}
