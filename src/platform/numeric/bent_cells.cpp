/*
 * Corrects mixtures of inks where interpolating between the corners of a cell is not enough.
 * Change is the way in: it asks IsBent whether the correction alters the mixture there, and only
 * then lets FindAround collect corrected points from a finer division of the cell, between which
 * it interpolates. Results are kept in three places: bits for each cell in states_, points under
 * locks in parts_, and the caller's own Recent. A missing corner or a correction without an answer
 * travels up as an empty result and ends as Found::nothing.
 */
#include "platform/numeric/bent_cells.h"

#include <algorithm>
#include <atomic>
#include <cmath>

BentCells::Way BentCells::FindWay(const Place& place) const {
  // The corners are met when the inputs are taken by falling distance from the first one.
  Way way{.number = 0, .corners = {}, .shares = {}};
  std::array<unsigned, kMostInputs> order{};
  const std::size_t inputs = place.inputs;
  for (unsigned input = 0; input < inputs; ++input) {
    // Insertion by falling part, where equal parts keep the order of the inputs. The places make
    // up a number that differs for each order. Parts 0.2, 0.7, 0.5 give the order 1, 2, 0, the
    // number 1, corners 0, 2, 6, 7 and shares 0.3, 0.2, 0.3, 0.2.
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
  if (inputs < widths_.size()) way.number += kWaysThrough;
  return way;
}

std::optional<BentCells::Inks> BentCells::Mix(const Way& way, const Corner& corner) const {
  Inks mixture(inks_);
  for (std::size_t i = 0; i < way.shares.size(); ++i) {
    // A corner without a share is not asked for, so it may be missing.
    if (way.shares[i] == 0) continue;
    const float* const inks = corner(way.corners[i]);
    if (!inks) return std::nullopt;
    for (std::size_t ink = 0; ink < inks_; ++ink) mixture[ink] += way.shares[i] * inks[ink];
  }
  return mixture;
}

std::optional<BentCells::Corrected> BentCells::CorrectAt(const Place& place, std::span<float> mixture) const {
  std::array<float, kMostInputs> colour{};
  for (std::size_t i = 0; i < widths_.size(); ++i) colour[i] = place.corner[i] + place.parts[i] * widths_[i];
  return correct_(std::span(colour).first(widths_.size()), mixture);
}

std::optional<bool> BentCells::IsBent(const Place& place, const Corner& corner) const {
  const Way way = FindWay(place);
  // Two bits for each way; none set means not yet tested. They are set by an atomic or, which
  // keeps what other threads set in the same cell meanwhile.
  const std::uint64_t isStraight = std::uint64_t{1} << 2 * way.number, isBent = isStraight << 1;
  const std::atomic_ref states(states_[place.cell]);
  if (const std::uint64_t known = states & (isStraight | isBent); known != 0) return known == isBent;
  // All ways have the same middle of both ends.
  const std::size_t last = place.inputs;
  const std::uint64_t areEndsStraight = std::uint64_t{1}
                                        << (last < widths_.size() ? 2 * kWays + 2 : 2 * kWays),
                      areEndsBent = areEndsStraight << 1;

  // In the middle of all its corners, and of both ends.
  Way ofAll = way, ofEnds = way;
  std::fill_n(ofAll.shares.begin(), last + 1, 1 / static_cast<float>(last + 1));
  ofEnds.shares = {};
  ofEnds.shares[0] = ofEnds.shares[last] = 0.5;
  // Asks whether the correction changes the mixture at the tested shares. An input's part there is
  // the sum of the shares whose corners include it: a quarter each for corners 0, 2, 6, 7 gives
  // parts 0.25, 0.75, 0.5.
  const auto misses = [&](const Way& tested) -> std::optional<bool> {
    auto mixture = Mix(tested, corner);
    if (!mixture) return std::nullopt;
    Place middle = place;
    middle.parts = {};
    for (std::size_t i = 0; i <= last; ++i)
      for (std::size_t input = 0; input < last; ++input)
        if (way.corners[i] >> input & 1) middle.parts[input] += tested.shares[i];
    const auto changes = CorrectAt(middle, *mixture);
    return changes ? std::optional(changes->hasChanged) : std::nullopt;
  };
  if ((states & (areEndsStraight | areEndsBent)) == 0) {
    const auto areMissed = misses(ofEnds);
    if (!areMissed) return std::nullopt;
    states |= *areMissed ? areEndsBent : areEndsStraight;
  }
  // Bent ends settle it without a second test. An empty answer sets no bit, so the next call tries
  // again.
  const auto isMissed = (states & areEndsBent) != 0 ? std::optional(true) : misses(ofAll);
  if (isMissed) states |= *isMissed ? isBent : isStraight;
  return isMissed;
}

std::optional<BentCells::Point> BentCells::MakePoint(const Place& place, const Corner& corner) const {
  auto inks = Mix(FindWay(place), corner);
  // The point keeps the mixture as it is after the correction, so this has to come before the inks
  // are moved.
  const auto corrected = inks ? CorrectAt(place, *inks) : std::nullopt;
  return corrected ? std::optional(Point{*std::move(inks), corrected->off}) : std::nullopt;
}

std::optional<BentCells::Point> BentCells::GetPoint(const Place& place, const Corner& corner) const {
  constexpr std::size_t kMostOfPart = 1 << 12;  // noise forgets them
  std::uint64_t number = 0;
  for (std::size_t i = 0; i < widths_.size(); ++i) {
    const float steps = (place.corner[i] / widths_[i] + place.parts[i]) * kSteps;
    // Counts small steps over the whole grid, so that neighbouring cells share the points between
    // them: part 1 of one cell and part 0 of the next give the same number. Each count has to fit
    // 16 bits.
    number = number << 16 | static_cast<std::uint16_t>(std::lround(steps));
  }
  Part& part = (*parts_)[(number * 0x9E3779B97F4A7C15 >> 32) % parts_->size()];
  std::unique_lock lock(part.mutex);
  if (const auto found = part.colours.find(number); found != part.colours.end()) return found->second;
  // Others can use this part while the point is made. Two threads may make the same one; emplace
  // then keeps the first. Points found are copied under the lock, since another thread may clear
  // the part.
  lock.unlock();
  auto made = MakePoint(place, corner);
  if (!made) return std::nullopt;
  lock.lock();
  if (part.colours.size() >= kMostOfPart) part.colours.clear();
  part.colours.emplace(number, *made);
  return made;
}

bool BentCells::FindAround(const Place& place, const Way& way, const Corner& corner, Around& around) const {
  const std::size_t inputs = place.inputs;
  around.inks.clear();
  std::array<float, 3> least, most;
  around.found = Found::others;
  for (std::size_t i = 0; i <= inputs; ++i) {
    Place at = place;
    for (std::size_t input = 0; input < inputs; ++input)
      if (way.corners[i] >> input & 1) at.parts[input] += 1.0F / kSteps;
    const auto point = GetPoint(at, corner);
    if (!point) return false;
    around.inks.insert(around.inks.end(), point->inks.begin(), point->inks.end());
    if (i == 0) least = most = point->off;
    for (std::size_t k = 0; k < least.size(); ++k) {
      least[k] = std::min(least[k], point->off[k]);
      most[k] = std::max(most[k], point->off[k]);
    }
    // Ends early with Found::others. The inks are then incomplete, but Change does not read them
    // in that case.
    if (std::hypot(most[0] - least[0], most[1] - least[1], most[2] - least[2]) >= kSameOff) return true;
  }
  float apart = 0;
  for (std::size_t i = inks_; i < around.inks.size(); ++i)
    apart = std::max(apart, std::abs(around.inks[i] - around.inks[i % inks_]));
  around.found = apart > kSameInks && inks_ > kFewInks ? Found::inksOfOne : Found::inks;
  return true;
}

BentCells::Found BentCells::Change(const Place& place, const Corner& corner, Recent& recent,
                                   std::span<float> mixture) const {
  const auto isBent = IsBent(place, corner);
  if (!isBent) return Found::nothing;
  // Here the mixture stays as the caller gave it.
  if (!*isBent) return Found::inks;
  constexpr std::size_t kRecent = 509;
  // Where it lies between the points that divide the cell.
  Place first = place, within = place;
  std::uint64_t number = place.cell;
  for (std::size_t i = 0; i < widths_.size(); ++i) {
    // At part 1 floor gives kSteps, which is outside the cell: the last step is taken instead, and
    // within becomes 1.
    const float at = place.parts[i] * kSteps, step = std::min(std::floor(at), kSteps - 1.0F);
    first.parts[i] = step / kSteps;
    within.parts[i] = at - step;
    number = number * kSteps + static_cast<std::uint64_t>(step);
  }
  const Way way = FindWay(within);
  number = number * kWays + way.number;
  recent.colours.resize(kRecent);
  Around& around = recent.colours[number % kRecent];
  if (around.number != number || around.inks.empty()) {
    if (!FindAround(first, way, corner, around)) {
      // Otherwise the slot's old number could match inks that were only half collected.
      around.inks.clear();
      return Found::nothing;
    }
    around.number = number;
  }
  if (around.found == Found::others) return around.found;
  auto shares = way.shares;
  // One point counts whole. Shares 0.5, 0.5, 0, 0 choose point 1, because the search runs from the
  // end and a tie goes to the higher index.
  if (around.found == Found::inksOfOne) {
    // Halfway, as numbers are rounded: the next one.
    const auto most = shares.rend() - std::max_element(shares.rbegin(), shares.rend()) - 1;
    shares = {};
    shares[most] = 1;
  }
  std::ranges::fill(mixture, 0.0F);
  for (std::size_t i = 0; i <= place.inputs; ++i)
    for (std::size_t ink = 0; ink < inks_; ++ink) mixture[ink] += shares[i] * around.inks[i * inks_ + ink];
  return Found::inks;
}
