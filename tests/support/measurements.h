#pragma once

#include <array>
#include <span>
#include <string>

#include "support/press.h"
#include "tqor/measurement_file.h"

// A chart of every overprint of solids and a wedge of each ink, behind a grid of so many steps of all inks
// but black.
SFM_PROC_ID ChartFor(const Press& press, int gridSteps = 0);
// A measurement file of the paper and the colours of a chart.
std::string FormatMeasurements(const SFM_PROC_ID& chart, std::span<const std::array<double, 3>> colours);
// That of the press that printed the chart.
std::string Measure(const Press& press, const SFM_PROC_ID& chart);
