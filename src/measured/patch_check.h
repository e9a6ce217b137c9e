#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "tqor/colour.h"

class TInk;
class TLibrary;

// A patch that was sampled as a square of so many rows. Only what lies in the circle in that square counts.
// The samples belong to the caller.
class SampledPatch {
 public:
  using Sample = std::vector<std::uint8_t>;  // for each ink, 255 for solid

  // Nothing when the samples make no such square, or one of them has other inks.
  static std::optional<SampledPatch> Make(std::span<const Sample> samples, int rows, std::size_t inks);

  const Sample& GetAverage() const { return average_; }
  // Whether no sample differs from the average by more than that.
  bool IsEven(int maxDeviation) const;

 private:
  std::vector<const Sample*> inside_;
  Sample average_;
};

// Whether the inks print so nearly the colour of that spectrum. False for a spectrum that is none.
bool PrintsColour(TLibrary& library, const std::vector<std::shared_ptr<TInk>>& inks,
                  const SampledPatch::Sample& amounts, const TSpectrum& colour, double maxDeltaE,
                  TQor::DifferenceFunction difference);
