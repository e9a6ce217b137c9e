#include "platform/numeric/corner_changes.h"

#include <algorithm>

bool CornerChanges::Find(std::span<const std::uint64_t> numbers, const float* const* corners,
                         std::vector<float>& changed) const {
  constexpr std::size_t kMostKnown = 1 << 13;  // of noise, which forgets them
  Place place{};
  std::ranges::copy(numbers, place.begin());
  Part& part = parts_[Hash()(place) % parts_.size()];
  const std::scoped_lock lock(part.mutex);
  if (const auto found = part.known.find(place); found != part.known.end()) {
    if (!found->second.empty()) changed = found->second;
    return !found->second.empty();
  }
  const std::size_t values = numbers.size() * inks_;
  changed.resize(values + 3);
  for (std::size_t k = 0; k < numbers.size(); ++k) std::copy_n(corners[k], inks_, &changed[k * inks_]);
  const std::vector<float> before = changed;
  change_(std::span(changed).first(values));
  if (part.known.size() >= kMostKnown) part.known.clear();
  const bool isChanged = changed != before;
  part.known.try_emplace(place, isChanged ? changed : std::vector<float>());
  return isChanged;
}
