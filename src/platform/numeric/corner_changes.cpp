#include "platform/numeric/corner_changes.h"

#include <algorithm>

void CornerChanges::Find(std::span<const std::uint64_t> numbers, const float* const* corners,
                         std::vector<float>& changed) const {
  constexpr std::size_t kMostKnown = 1 << 13;  // of noise, which forgets them
  const std::size_t values = numbers.size() * inks_;
  changed.resize(values + 3);
  Place place{};
  std::ranges::copy(numbers, place.begin());
  Part& part = parts_[Hash()(place) % parts_.size()];
  const std::scoped_lock lock(part.mutex);
  if (const auto found = part.known.find(place); found != part.known.end()) {
    std::ranges::copy(found->second, changed.begin());
    return;
  }
  for (std::size_t k = 0; k < numbers.size(); ++k) std::copy_n(corners[k], inks_, &changed[k * inks_]);
  change_(std::span(changed).first(values));
  if (part.known.size() >= kMostKnown) part.known.clear();
  part.known.try_emplace(place, changed);
}
