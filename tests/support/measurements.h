#pragma once

#include "platform/files/paths.h"
#include "support/press.h"
#include "tqor/measurement_file.h"

// A chart of every overprint of solids and a wedge of each ink, behind a grid of so many steps of all inks
// but black.
SFM_PROC_ID ChartFor(const Press& press, int gridSteps = 0);
// The measurement file of the press that printed the chart.
void SaveMeasurements(const fs::path& file, const Press& press, const SFM_PROC_ID& chart);
std::string Measure(const Press& press, const SFM_PROC_ID& chart);
