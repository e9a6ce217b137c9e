#include "devicelink/table/points_on_demand.h"

#include <algorithm>

PointsOnDemand::PointsOnDemand(int inputs, int points, bool isParallel)
    : corners_{0}, partsInUse_(isParallel ? parts_.size() : 1) {
  std::size_t step = 1;
  for (; inputs-- > 0; step *= points)
    for (std::size_t corner = corners_.size(); corner-- > 0;) corners_.push_back(corners_[corner] + step);
  cells_ = std::vector<std::atomic<bool>>(step);
  points_.resize(step);
}

bool PointsOnDemand::Complete(std::span<const std::uint32_t> cells, const Make& make) {
  for (const std::uint32_t cell : cells) {
    if (cells_[cell].load(std::memory_order_acquire)) continue;
    for (const std::size_t corner : corners_) {
      const std::size_t point = cell + corner;
      const std::scoped_lock lock(parts_[point % partsInUse_]);
      if (!points_[point] && !make(point)) return false;
      points_[point] = true;
    }
    cells_[cell].store(true, std::memory_order_release);
  }
  return true;
}
