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

// What became of one colour, round by round. Device values are 1.0 for no ink and 0.0 for solid.
enum class RefinementStatus : std::int32_t { OnTarget = 0, GoesOn = 1, CannotGoOn = 2 };
enum class RefinementStep : std::int32_t { Kept = 0, Refined = 1, Failed = 2, GridChart = 3, Reverted = 4 };

struct TProcRefinementIterationHistory {
  std::vector<double> deviceValues;  // printed before the step
  std::vector<double> measuredLab;   // of that print
  // Of a grid chart, the neighbours that were printed next: device values and Lab, which is empty before the
  // measurement.
  std::vector<std::pair<std::vector<double>, std::vector<double>>> gridPoints;
  RefinementStep stepKind{};
};

struct TProcRefinementPairHistory {
  std::vector<double> inputValues;  // empty for a colour without a history
  std::vector<double> currentValues;
  std::vector<double> targetLab;
  std::vector<TProcRefinementIterationHistory> iterations;
  RefinementStatus status{};
};

}  // namespace TQor
