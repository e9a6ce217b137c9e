#include "platform/numeric/corner_changes.h"

std::vector<float> CornerChanges::Find(std::span<const std::uint64_t> numbers,
                                       const float* const* corners) const {
  constexpr std::size_t kMostKnown = 1 << 13;  // of noise, which forgets them
  Place place{};
  std::ranges::copy(numbers, place.begin());
  Part& part = parts_[Hash()(place) % parts_.size()];
  const std::scoped_lock lock(part.mutex);
  if (const auto found = part.known.find(place); found != part.known.end()) return found->second;

  std::vector<float> inks;
  for (std::size_t k = 0; k < numbers.size(); ++k) inks.insert(inks.end(), corners[k], corners[k] + inks_);
  const std::vector<float> before = inks;
  change_(inks);
  std::vector<float> changed;
  if (inks != before) {
    changed.resize(numbers.size() * GetRoom());
    for (std::size_t k = 0; k < numbers.size(); ++k)
      std::copy_n(&inks[k * inks_], inks_, &changed[k * GetRoom()]);
  }
  if (part.known.size() >= kMostKnown) part.known.clear();
  part.known.try_emplace(place, changed);
  return changed;
}
