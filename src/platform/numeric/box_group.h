#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <limits>

#include "platform/numeric/box_tree.h"

// The boxes around the items of a group of a BoxTree, to ask all of them at once.
class BoxGroup {
 public:
  static constexpr std::size_t kSize = BoxTree::kGroup;

  // Where nothing is put, a place holds no point.
  BoxGroup() {
    for (int axis = 0; axis < 3; ++axis)
      for (std::size_t place = 0; place < kSize; ++place) low_[axis][place] = kNowhere;
  }
  void Put(std::size_t place, const Box& box) {
    for (int axis = 0; axis < 3; ++axis)
      low_[axis][place] = box.low[axis], high_[axis][place] = box.high[axis];
  }
  // A bit for each box that holds the point, the lowest for the first one.
  std::uint32_t FindAround(const std::array<float, 3>& point) const;

 private:
  static constexpr float kNowhere = std::numeric_limits<float>::infinity();

  alignas(64) float low_[3][kSize];
  alignas(64) float high_[3][kSize]{};
};
