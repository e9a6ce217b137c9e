#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "platform/numeric/bytes.h"

// Interpolates bytes between the corners of a cube of inks, where each ink is absent or solid. Converts on
// many threads at once.
class TFNgb {
 public:
  // The bytes that stand for 0 and for full.
  struct Range {
    int low = 0, high = 255;
  };

  static constexpr std::size_t kMostInputs = kMostMixed;

  // One list of 2^inputs bytes for each output channel, with at most kMostInputs; bit d of a corner's number
  // tells whether input d is solid there. The map of the outputs is applied to the corners and again to the
  // results. Values outside a range are not limited: they wrap.
  TFNgb(int inputs, Range in, Range out, std::vector<std::vector<std::uint8_t>> corners);

  // One plane for each input and output; steps are the bytes between neighbouring samples.
  void Convert(const std::uint8_t* const* inputs, std::ptrdiff_t inputStep, std::uint8_t* const* outputs,
               std::ptrdiff_t outputStep, std::size_t count) const;

 private:
  using Map = std::uint8_t[256];
  static void FillMap(Range range, Map& map);

  int inputs_;
  Map weightOf_, outputMap_;
  std::vector<std::vector<std::uint8_t>> corners_;
};
