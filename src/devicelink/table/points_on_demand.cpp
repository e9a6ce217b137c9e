#include "devicelink/table/points_on_demand.h"

#include <algorithm>

PointsOnDemand::PointsOnDemand(md_tetrab& table, int inputs, bool isParallel)
    : table_(table), corners_{0}, partsInUse_(isParallel ? parts_.size() : 1) {
  std::size_t step = 1;
  for (; inputs-- > 0; step *= table.points)
    for (std::size_t corner = corners_.size(); corner-- > 0;) corners_.push_back(corners_[corner] + step);
  cells_ = decltype(cells_)(step);
  points_.resize(step);
}

bool PointsOnDemand::Complete(std::span<const std::uint32_t> cells, const Make& make) {
  const std::size_t bytes = md_tetrab_get_nrpoints(table_) * table_.outputs / points_.size();
  std::vector<std::uint8_t> vertices;
  for (const std::uint32_t cell : cells) {
    if (cells_[cell].load(std::memory_order_acquire)) continue;
    for (const std::size_t corner : corners_) {
      const std::size_t point = cell + corner;
      const std::scoped_lock lock(parts_[point % partsInUse_]);
      if (points_[point]) continue;
      vertices.resize(bytes);
      if (!make(point, vertices)) return false;
      const std::scoped_lock turn(turn_);
      const std::scoped_lock alone(inUse_);
      std::ranges::copy(vertices, &table_.vertices[point * bytes]);
      points_[point] = true;
    }
    cells_[cell].store(true, std::memory_order_release);
  }
  return true;
}

void PointsOnDemand::Put(std::size_t point, std::span<const std::uint8_t> vertices) {
  std::ranges::copy(vertices, &table_.vertices[point * vertices.size()]);
  points_[point] = true;
}
