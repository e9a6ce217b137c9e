/*
 * Mixes the inks of a colour from a finer grid inside one cell of a table, whose points are
 * calculated on demand and shared by threads. Mix looks for the cell in the caller's Recent, then
 * in the locked parts, and asks FindPoint for the grid points around the colour. FindPoint mixes
 * the corners of the whole cell, has the mixture corrected and publishes it. Both weigh with
 * ForCorners, once within the fine grid and once within the cell.
 */
#include "platform/numeric/points_between.h"

#include <atomic>
#include <cmath>
#include <vector>

namespace {

// Calls visit(inputs, share) for the corners of a cell between which a colour lies: those that are met when
// the inputs are taken by falling distance from the first one. Ends with the first that answers false.
template <class Visit>
bool ForCorners(std::span<const float> distances, const Visit& visit) {
  std::array<unsigned, PointsBetween::kMostInputs> order{};
  const auto inputs = std::span(order).first(distances.size());
  for (unsigned input = 0; input < inputs.size(); ++input) {
    std::size_t place = input;
    for (; place > 0 && distances[inputs[place - 1]] < distances[input]; --place)
      inputs[place] = inputs[place - 1];
    inputs[place] = input;
  }
  // Shares are the steps between sorted distances and add up to 1. Distances 0.75, 0.25 and 0.5
  // visit the sets 0, 1, 5 and 7 with 0.25 each. Corners without a share are skipped, so they
  // cannot fail.
  float before = 1;
  unsigned set = 0;
  for (const unsigned input : inputs) {
    if (before > distances[input] && !visit(set, before - distances[input])) return false;
    before = distances[input];
    set |= 1U << input;
  }
  return before <= 0 || visit(set, before);
}

}  // namespace

struct PointsBetween::Cell {
  explicit Cell(std::size_t inks) : inks(inks), values(new float[kCount * inks]) {}
  static constexpr std::size_t kCount = std::size_t{2} * kPoints * kPoints * kPoints;
  const std::size_t inks;
  // Not initialised: a point may be read only once its flag in areThere is set.
  std::unique_ptr<float[]> values;
  std::array<std::atomic<bool>, kCount> areThere{};
  std::mutex mutex{};  // of who makes one
};

std::shared_ptr<PointsBetween::Cell> PointsBetween::FindCell(std::uint64_t number) const {
  constexpr std::size_t kMostKnown = 1 << 7;  // of noise, which forgets them
  Part& part = parts_[(number * 0x9E3779B97F4A7C15 >> 32) % parts_.size()];
  const std::scoped_lock lock(part.mutex);
  if (const auto found = part.known.find(number); found != part.known.end()) return found->second;
  // Cells that a Recent still holds survive this, so two cells with the same number may exist for
  // a while.
  if (part.known.size() >= kMostKnown) part.known.clear();
  return part.known.emplace(number, std::make_shared<Cell>(inks_)).first->second;
}

const float* PointsBetween::FindPoint(Cell& cell, const std::array<int, kMostInputs>& index,
                                      const Corner& corner) const {
  // The fourth input counts highest: index 1, 2, 3 with 1 for it gives ((1 * 5 + 1) * 5 + 2) * 5 +
  // 3 = 163.
  std::size_t number = inputs_ > kLab ? index[kLab] : 0;
  for (std::size_t i = 0; i < kLab; ++i) number = number * kPoints + index[i];
  float* const point = &cell.values[number * inks_];
  // Pairs with the release below: whoever sees the flag also sees the finished inks, without a
  // lock.
  if (cell.areThere[number].load(std::memory_order_acquire)) return point;

  std::array<float, kMostInputs> distances{};
  for (std::size_t i = 0; i < inputs_; ++i)
    distances[i] = static_cast<float>(index[i]) / (i < kLab ? kParts : 1);
  std::vector<float> corners, shares, mixture(inks_);
  const bool areThere = ForCorners(std::span(distances).first(inputs_), [&](unsigned set, float share) {
    const float* const inks = corner(set);
    if (!inks) return false;
    corners.insert(corners.end(), inks, inks + inks_);
    shares.push_back(share);
    for (std::size_t ink = 0; ink < inks_; ++ink) mixture[ink] += share * inks[ink];
    return true;
  });
  if (!areThere) return nullptr;
  const std::scoped_lock lock(cell.mutex);
  // Another thread may have made the point while this one gathered corners or waited. The lock is
  // held during correct_, which therefore must not ask for a new point of this cell.
  if (cell.areThere[number].load(std::memory_order_relaxed)) return point;
  // A single share means that the point is a corner of the table, whose inks stay as they are.
  if (shares.size() > 1) correct_(corners, shares, mixture);
  std::ranges::copy(mixture, point);
  cell.areThere[number].store(true, std::memory_order_release);
  return point;
}

bool PointsBetween::Mix(const Place& place, const Corner& corner, Recent& recent, float* colour) const {
  // Changed without a lock, so threads must not share a Recent.
  auto& [number, cell] = recent.cells[place.cell % recent.cells.size()];
  if (!cell || number != place.cell) {
    number = place.cell;
    cell = FindCell(number);
  }
  std::array<int, kMostInputs> first{};
  std::array<float, kMostInputs> distances = place.parts;
  for (std::size_t i = 0; i < kLab; ++i) {
    const float part = place.parts[i] * kParts;
    // The upper end belongs to the last part: 0.6 gives part 2 and distance 0.4, but 1 gives part
    // 3 and distance 1, which keeps index + 1 within the grid.
    first[i] = std::min(static_cast<int>(part), kParts - 1);
    distances[i] = part - static_cast<float>(first[i]);
  }
  Cell& here = *cell;
  std::array<const float*, kMostInputs + 1> points{};
  std::array<float, kMostInputs + 1> shares{};
  std::size_t count = 0;
  if (!ForCorners(std::span(distances).first(inputs_), [&](unsigned set, float share) {
        std::array<int, kMostInputs> index = first;
        for (std::size_t i = 0; i < inputs_; ++i) index[i] += static_cast<int>(set >> i & 1);
        shares[count] = share;
        return (points[count++] = FindPoint(here, index, corner)) != nullptr;
      }))
    return false;
  // Unused shares are 0 and cannot win.
  const float* const nearest = points[std::ranges::max_element(shares) - shares.begin()];
  std::fill_n(colour, inks_, 0.0F);
  float sum = 0;
  for (std::size_t k = 0; k < count; ++k) {
    if (AreFar(points[k], nearest)) continue;
    sum += shares[k];
    for (std::size_t ink = 0; ink < inks_; ++ink) colour[ink] += shares[k] * points[k][ink];
  }
  // Makes up for points left out: of shares 0.5, 0.3 and 0.2 without the last, 0.625 and 0.375
  // remain. The nearest one always counts, so sum is above 0.
  for (std::size_t ink = 0; ink < inks_; ++ink) colour[ink] /= sum;
  return true;
}

bool PointsBetween::AreFar(const float* a, const float* b) const {
  constexpr float kJump = 48;
  for (std::size_t ink = 0; ink < inks_; ++ink)
    if (std::abs(a[ink] - b[ink]) > kJump) return true;
  return false;
}
