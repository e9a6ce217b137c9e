#include "platform/numeric/bent_cells.h"

#include <algorithm>
#include <atomic>
#include <cmath>

BentCells::Way BentCells::FindWay(const Place& place) const {
  // The corners are met when the inputs are taken by falling distance from the first one.
  Way way{.number = 0, .corners = {}, .shares = {}};
  std::array<unsigned, kMostInputs> order{};
  const std::size_t inputs = widths_.size();
  for (unsigned input = 0; input < inputs; ++input) {
    unsigned at = input;
    for (; at > 0 && place.parts[order[at - 1]] < place.parts[input]; --at) order[at] = order[at - 1];
    order[at] = input;
    way.number = way.number * (input + 1) + at;
  }
  float before = 1;
  for (std::size_t i = 0; i < inputs; ++i) {
    way.corners[i + 1] = way.corners[i] | 1U << order[i];
    way.shares[i] = before - place.parts[order[i]];
    before = place.parts[order[i]];
  }
  way.shares[inputs] = before;
  return way;
}

std::optional<BentCells::Inks> BentCells::Mix(const Way& way, const Corner& corner) const {
  Inks mixture(inks_);
  for (std::size_t i = 0; i <= widths_.size(); ++i) {
    if (way.shares[i] == 0) continue;
    const float* const inks = corner(way.corners[i]);
    if (!inks) return std::nullopt;
    for (std::size_t ink = 0; ink < inks_; ++ink) mixture[ink] += way.shares[i] * inks[ink];
  }
  return mixture;
}

std::optional<bool> BentCells::CorrectAt(const Place& place, std::span<float> mixture) const {
  std::array<float, kMostInputs> colour{};
  for (std::size_t i = 0; i < widths_.size(); ++i) colour[i] = place.corner[i] + place.parts[i] * widths_[i];
  return correct_(std::span(colour).first(widths_.size()), mixture);
}

std::optional<bool> BentCells::IsBent(const Place& place, const Corner& corner) const {
  const Way way = FindWay(place);
  const std::uint64_t isStraight = std::uint64_t{1} << 2 * way.number, isBent = isStraight << 1;
  const std::atomic_ref states(states_[place.cell]);
  if (const std::uint64_t known = states & (isStraight | isBent); known != 0) return known == isBent;

  // In the middle of all its corners, and of both ends.
  const std::size_t last = widths_.size();
  Way ofAll = way, ofEnds = way;
  ofAll.shares.fill(1 / static_cast<float>(last + 1));
  ofEnds.shares = {};
  ofEnds.shares[0] = ofEnds.shares[last] = 0.5;
  bool isMissed = false;
  for (const Way& tested : {ofAll, ofEnds}) {
    auto mixture = Mix(tested, corner);
    if (!mixture) return std::nullopt;
    Place middle = place;
    middle.parts = {};
    for (std::size_t i = 0; i <= last; ++i)
      for (std::size_t input = 0; input < last; ++input)
        if (way.corners[i] >> input & 1) middle.parts[input] += tested.shares[i];
    const auto changes = CorrectAt(middle, *mixture);
    if (!changes) return std::nullopt;
    isMissed |= *changes;
  }
  states |= isMissed ? isBent : isStraight;
  return isMissed;
}

std::optional<BentCells::Inks> BentCells::FindInks(const Place& place, const Corner& corner) const {
  auto inks = Mix(FindWay(place), corner);
  return inks && CorrectAt(place, *inks) ? inks : std::nullopt;
}

bool BentCells::Change(const Place& place, const Corner& corner, Recent& recent,
                       std::span<float> mixture) const {
  const auto isBent = IsBent(place, corner);
  if (!isBent || !*isBent) return isBent.has_value();
  // Colours next to each other print the same.
  constexpr int kSteps = 8;
  constexpr std::size_t kRecent = 509, kMostOfPart = 1 << 12;  // noise forgets them
  Place near = place;
  std::uint64_t number = place.cell;
  for (std::size_t i = 0; i < widths_.size(); ++i) {
    const float step = std::round(place.parts[i] * kSteps);
    near.parts[i] = step / kSteps;
    number = number * (kSteps + 1) + static_cast<std::uint64_t>(step);
  }
  recent.colours.resize(kRecent);
  auto& [known, inks] = recent.colours[number % kRecent];
  if (known != number || inks.empty()) {
    Part& part = parts_[(number * 0x9E3779B97F4A7C15 >> 32) % parts_.size()];
    std::unique_lock lock(part.mutex);
    auto found = part.colours.find(number);
    if (found == part.colours.end()) {
      lock.unlock();
      auto made = FindInks(near, corner);
      if (!made) return false;
      lock.lock();
      if (part.colours.size() >= kMostOfPart) part.colours.clear();
      found = part.colours.emplace(number, *std::move(made)).first;
    }
    known = number;
    inks = found->second;
  }
  std::ranges::copy(inks, mixture.begin());
  return true;
}
