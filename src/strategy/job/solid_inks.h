#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "strategy/job/conversion.h"

// Inks that have solids of their own in each channel, printed over each other.
class SolidInks {
 public:
  explicit SolidInks(const std::vector<Conversion::OpaqueInk>& inks);

  // Of planes without gaps. False when none of the inks prints there, which leaves nothing.
  bool Print(std::span<const std::uint8_t* const> inks, std::size_t count, int channel,
             std::uint8_t* layer) const;

 private:
  std::vector<std::vector<std::uint8_t>> solids_{};
};
