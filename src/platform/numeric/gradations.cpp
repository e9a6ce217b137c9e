/*
 * Thins out or fills up a list of rising amounts until it is long enough or short enough. Gaps are
 * searched anew after each change, since every removal or insertion alters them.
 */
#include "platform/numeric/gradations.h"

#include <algorithm>
#include <functional>
#include <utility>

namespace {

// The place behind the narrowest or the widest gap, the first of equal ones.
template <class Compare>
Gradations::iterator FindGap(Gradations& list, Compare isBetter) {
  auto found = list.begin() + 1;
  for (auto at = found; at != list.end(); ++at)
    if (isBetter(*at - at[-1], *found - found[-1])) found = at;
  return found;
}

}  // namespace

Gradations ReduceGradations(Gradations list, std::size_t count) {
  while (list.size() > std::max<std::size_t>(count, 2)) {
    const auto behind = FindGap(list, std::less());
    // The amount before the gap goes, unless it is the first: of 0, 10, 100 and 255 it is 10.
    list.erase(behind == list.begin() + 1 ? behind : behind - 1);
  }
  return list;
}

Gradations ExpandGradations(Gradations list, std::size_t count) {
  if (list.size() >= count) return list;
  std::size_t even = 3;
  while (even < list.size()) even = 2 * even - 1;
  while (list.size() < even) {
    const auto behind = FindGap(list, std::greater());
    list.insert(behind, behind[-1] + (*behind - behind[-1]) / 2);
  }
  // Halving every gap takes n amounts to 2n - 1: 0, 127, 255 becomes 0, 63, 127, 191, 255.
  while (list.size() < count) {
    Gradations finer{list.front()};
    for (std::size_t i = 1; i < list.size(); ++i) {
      finer.push_back((list[i - 1] + list[i]) / 2);
      finer.push_back(list[i]);
    }
    list = std::move(finer);
  }
  return list;
}
