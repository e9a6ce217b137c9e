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

// A job on one of several grounds leaves the limits to the whole job, which applies curves before them. In
// their place it tells how much black they have to keep, unless there is no plane for that.
struct OfPart {
  std::uint8_t* keptBlack;
};

// What all strips of a call share.
struct Run {
  Run(const Conversion& job, const std::stop_token& end, const OfPart* part = nullptr);

  const Conversion& job;
  const std::stop_token& end;
  const OfPart* const part;  // null for a whole job
  const std::vector<const ByteTable*> inputCurves, outputCurves;
};

int ConvertInks(const Run& run, const LinkPixels& pixels);

// The last steps. Into the planes of the caller, where what was printed may lie already.
int WriteOutput(const Run& run, std::span<std::uint8_t* const> printed, std::ptrdiff_t step, Plane keptBlack,
                const LinkPixels& output);
