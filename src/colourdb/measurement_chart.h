#pragma once

#include <array>
#include <optional>

#include "tqor/measurement_file.h"

// How many colours each part of a measurement file's chart has, in their order.
struct MeasurementChart {
  static constexpr int kMostInks = 4;

  int inks;  // with black
  int grid = 0, olderBlackWedge = 0, overprints, wedges;
  int wedgeSteps;

  // Nothing for more inks or colours than any chart has.
  static std::optional<MeasurementChart> Of(const SFM_PROC_ID& header);
  int Colours() const { return grid + olderBlackWedge + overprints + wedges; }
};

// What was printed for a colour of the chart.
struct MeasurementPatch {
  int inks;                                                   // with black
  std::array<double, MeasurementChart::kMostInks> amounts{};  // percent of each, black last
  // Of the grid: the number of its step on each ink that the grid has.
  int inksOfGrid = 0;
  std::array<int, MeasurementChart::kMostInks> steps{};
};

// Nothing behind the last colour, and for a damaged grid.
std::optional<MeasurementPatch> FindPatch(const SFM_PROC_ID& header, int index);
