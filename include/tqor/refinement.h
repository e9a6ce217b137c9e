#pragma once

#include <cstdint>
#include <utility>
#include <vector>

namespace TQor {

// Of an ink whose ramp was measured, and of the paper.
enum class TLinearizationChannelStatus : std::int32_t {
  NotChecked = -1,
  InTolerance = 0,
  NeedsRelinearization = 1,
  SolidOutOfTolerance = 2,
  HueOutOfTolerance = 3,
};

}  // namespace TQor
