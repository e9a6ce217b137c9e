#include "library/tfngb.h"

#include <cmath>
#include <utility>

void TFNgb::FillMap(Range range, Map& map) {
  for (int i = 0; i < 256; ++i)
    map[i] = static_cast<std::uint8_t>(std::lround((i - range.low) * 255.0 / (range.high - range.low)));
}

TFNgb::TFNgb(int inputs, Range in, Range out, std::vector<std::vector<std::uint8_t>> corners)
    : inputs_(inputs), corners_(std::move(corners)) {
  FillMap(in, weightOf_);
  FillMap(out, outputMap_);
  for (auto& channel : corners_)
    for (std::uint8_t& corner : channel) corner = outputMap_[corner];
}

void TFNgb::Convert(const std::uint8_t* const* inputs, std::ptrdiff_t inputStep, std::uint8_t* const* outputs,
                    std::ptrdiff_t outputStep, std::size_t count) const {
  for (std::size_t channel = 0; channel < corners_.size(); ++channel) {
    std::uint8_t* const out = outputs[channel];
    MixCorners(corners_[channel].data(), inputs_, inputs, inputStep, weightOf_, out, outputStep, count);
    LookUpBytes(out, outputStep, out, outputStep, count, outputMap_);
  }
}
