#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "devicelink/link_pixels.h"
#include "inklimit/ink_limit_values.h"
#include "inklimit/single_inks.h"
#include "inklimit/total_ink.h"

// Converts by an ink limitation. It only reads: any number of threads convert with it at once, and the same
// bytes come out however an image is cut.
class InkLimiter {
 public:
  // Null for values out of range, and before the first step.
  static std::shared_ptr<const InkLimiter> Make(const InkLimitValues& values);
  InkLimiter(const InkLimiter&) = delete;

  // One colour: 1.0 for no ink and 0.0 for solid.
  void Convert(std::span<const double> in, std::span<double> out) const;

  // What the bytes of an image mean, and where its inks lie. These planes may lie behind those that
  // LinkPixels counts.
  struct Encoding {
    std::uint8_t noInkIn = 255, fullInkIn = 0, noInkOut = 255, fullInkOut = 0;
    std::vector<int> channelOrder{};  // for each ink its plane, negative for none; empty: in order
    int whitePlane = 0;               // below 1 for none
  };
  // On all cores, also in place. An ink without a plane doesn't print, and counted planes behind those of the
  // inks are copied. The bytes for no ink and full ink differ. -1, with a message, when a plane is missing.
  int Convert(const LinkPixels& pixels, const Encoding& encoding) const;

  const InkLimitValues& GetValues() const { return values_; }

 private:
  explicit InkLimiter(const InkLimitValues& values);

  const InkLimitValues values_;
  const SingleInks singleInks_;
  const TotalInk totalInk_;
  const std::uint64_t number_;  // no other one has it
};
