#pragma once

#include <array>
#include <optional>
#include <utility>
#include <vector>

#include "tqor/inkinfo.h"

// What a user changed of an ink: the Lab of some tints, and its opacity.
struct TInkModification {
  TQor::InkInfo ink;
  std::vector<std::pair<double, std::array<double, 3>>> labOffsets{};  // by percentage
  std::optional<double> opacity{};
};
