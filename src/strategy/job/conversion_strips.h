#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <vector>

#include "strategy/job/conversion.h"

// How a running job takes its samples through all roads, strip after strip, on all cores.

// All planes of so many samples stay in the cache from the first stage to the last.
inline constexpr std::size_t kStrip = 4096;

using Plane = const std::uint8_t*;

// Planes of some samples.
class Planes {
 public:
  // Without a byte to fill them, they hold anything.
  Planes(std::size_t planes, std::size_t samples, std::optional<int> fill = {})
      : bytes_(new std::uint8_t[planes * samples]) {
    if (fill) std::memset(bytes_.get(), *fill, planes * samples);
    for (std::size_t i = 0; i < planes; ++i) planes_.push_back(&bytes_[i * samples]);
  }
  Planes(const Planes&) = delete;

  std::uint8_t* operator[](std::size_t i) const { return planes_[i]; }
  std::span<std::uint8_t* const> All() const { return planes_; }

 private:
  const std::unique_ptr<std::uint8_t[]> bytes_;
  std::vector<std::uint8_t*> planes_;
};

int ConvertInks(const Conversion& job, const LinkPixels& pixels, const std::stop_token& end);
