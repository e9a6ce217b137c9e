#pragma once

#include <cstdint>

// How colours go from one printing condition to another. The numbers stand in stored files.
namespace TQor {

enum class RenderingIntent : std::int32_t {
  None = -1,
  Perceptual = 2,
  Relative = 3,  // to the paper
  Saturation = 4,
  Absolute = 5
};

// What is printed for a colour beyond the inks.
enum class GamutMapping : std::int32_t { OfProcess = -1, Default = 0 };

// How black takes the place of the other inks.
enum class BlackGeneration : std::int32_t { None = -1 };

// How much the first four inks are preferred to further ones.
enum class CmykPolicy : std::int32_t { Off = 0 };

// How fine the tables are, from 0 to 5, as the kind of process or link tells.
enum class Resolution : std::int32_t { Coarsest = 0 };

}  // namespace TQor
