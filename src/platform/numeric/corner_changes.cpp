/*
 * Blends a colour from what change_ makes of the corners around it. Mix asks Find for that record,
 * and Find works it out or takes it from one of the parts, each with its own lock. A null record
 * is kept as well and tells the caller to use the plain mixture.
 */
#include "platform/numeric/corner_changes.h"

CornerChanges::Changed CornerChanges::Find(std::span<const std::uint64_t> numbers,
                                           const float* const* corners) const {
  constexpr std::size_t kMostKnown = 1 << 13;  // of noise, which forgets them
  Place place{};
  std::ranges::copy(numbers, place.begin());
  Part& part = parts_[Hash()(place) % parts_.size()];
  const std::scoped_lock lock(part.mutex);
  if (const auto found = part.known.find(place); found != part.known.end()) return found->second;

  const std::size_t ofCorners = numbers.size() * inks_;
  std::vector<float> inks;
  for (std::size_t k = 0; k < numbers.size(); ++k) inks.insert(inks.end(), corners[k], corners[k] + inks_);
  inks.resize(ofCorners + CountPairs(numbers.size()) * inks_);
  const std::vector<float> before = inks;
  change_(std::span(inks).first(ofCorners), std::span(inks).subspan(ofCorners));
  // What is added starts as zeros, so untouched corners with nothing added compare equal and are
  // kept as null.
  const Changed changed =
      inks == before ? nullptr : std::make_shared<const std::vector<float>>(std::move(inks));
  // Records that other threads still read outlive this, as they share ownership.
  if (part.known.size() >= kMostKnown) part.known.clear();
  part.known.try_emplace(place, changed);
  return changed;
}

bool CornerChanges::Mix(std::span<const std::uint64_t> numbers, const float* const* corners,
                        const float* shares, float* colour) const {
  const Changed changed = Find(numbers, corners);
  if (!changed) return false;
  const float* next = changed->data();
  std::fill_n(colour, inks_, 0.0F);
  const auto add = [&](float share) {
    for (std::size_t ink = 0; ink < inks_; ++ink) colour[ink] += share * next[ink];
    next += inks_;
  };
  // The order has to match the record: for three corners these, then pairs 1-0, 2-0 and 2-1.
  // Halfway, a pair's weight is 4 * 0.5 * 0.5 = 1.
  for (std::size_t k = 0; k < numbers.size(); ++k) add(shares[k]);
  // One halfway between two corners.
  for (std::size_t k = 0; k < numbers.size(); ++k)
    for (std::size_t before = 0; before < k; ++before) add(4 * shares[k] * shares[before]);
  return true;
}
