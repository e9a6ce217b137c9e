#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <stop_token>
#include <vector>

#include "devicelink/unified/grid_points.h"
#include "platform/numeric/sparse_points.h"

// The Labs of all inks together, where these are few enough: one table finds them without asking which inks a
// pixel has.
class LabsOfInks {
 public:
  // Null for too many inks, and when a colour fails. Colours come from the points, which outlive it, as the
  // grid does.
  static std::unique_ptr<const LabsOfInks> Make(const UnifiedGrid& grid, const GridPoints& points,
                                                std::size_t mostMemory);

  // From a plane for each ink, in the order of the grid. False when a point fails or the work is to end.
  bool Find(std::span<const std::uint8_t* const> planes, std::size_t count, std::array<float*, 3> labs,
            const std::stop_token& end) const;

  std::size_t GetMemory() const { return table_.GetMemory(); }

 private:
  LabsOfInks(const UnifiedGrid& grid, const GridPoints& points, std::size_t mostMemory,
             std::span<const int> counts);

  bool FindPlaces();
  bool MakePoint(std::uint32_t point) const;

  const UnifiedGrid& grid_;
  const GridPoints& points_;
  const std::size_t mostMemory_;
  mutable SparsePoints table_;
  std::vector<std::array<SparsePoints::Place, 256>> places_;  // of each byte, in the order of the grid
};
