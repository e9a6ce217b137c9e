/*
 * Fills a table bit by bit while other threads read it. A cell is complete once its corner points
 * are made, and flags let later calls skip finished cells and points. Making a point holds one of
 * several locks, and copying it into the table shuts out readers for a moment.
 */
#include "devicelink/table/points_on_demand.h"

#include <algorithm>

#include "devicelink/table/table_sampling.h"

namespace {

// The points around a cell of a table with so many on each input, from its first one on.
std::vector<std::size_t> FindCorners(int inputs, int points) {
  std::vector<std::size_t> corners{0};
  // The corners double with each input: 3 inputs of 42 points give 0, 1, 42, 43, 1764, 1765, 1806,
  // 1807.
  for (std::size_t step = 1; inputs-- > 0; step *= points)
    for (std::size_t i = 0, count = corners.size(); i < count; ++i) corners.push_back(corners[i] + step);
  return corners;
}

}  // namespace

PointsOnDemand::PointsOnDemand(md_tetrab& table, int inputs)
    : table_(table),
      corners_(FindCorners(inputs, table.points)),
      cells_(CountVertices({.points = table.points}, inputs)),
      points_(cells_.size()) {}

bool PointsOnDemand::Complete(std::span<const std::uint32_t> cells, const Make& make) {
  for (const std::uint32_t cell : cells) {
    if (cells_[cell].load(std::memory_order_acquire)) continue;
    for (const std::size_t corner : corners_)
      if (!Complete(cell + corner, make)) return false;
    cells_[cell].store(true, std::memory_order_release);
  }
  return true;
}

bool PointsOnDemand::Complete(std::size_t point, const Make& make) {
  if (points_[point].load(std::memory_order_acquire)) return true;
  Locks& locks = *locks_;
  const std::scoped_lock lock(locks.parts[point % locks.parts.size()]);
  // Another thread may have made the point while this one waited.
  if (points_[point].load(std::memory_order_relaxed)) return true;
  std::vector<std::uint8_t> vertices(md_tetrab_get_nrpoints(table_) * table_.outputs / points_.size());
  // Runs under the part's lock, so make must not complete points itself.
  if (!make(point, vertices)) return false;
  // Taken before inUse, as in Read, so that new readers queue behind a waiting writer.
  const std::scoped_lock turn(locks.turn);
  const std::scoped_lock alone(locks.inUse);
  std::ranges::copy(vertices, &table_.vertices[point * vertices.size()]);
  points_[point].store(true, std::memory_order_release);  // last, for children of a fork
  return true;
}

void PointsOnDemand::Put(std::size_t point, std::span<const std::uint8_t> vertices) {
  std::ranges::copy(vertices, &table_.vertices[point * vertices.size()]);
  points_[point] = true;
}
