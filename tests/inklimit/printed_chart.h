#pragma once

#include "support/charts.h"

// Such a chart as a press prints it and a device measures it.
inline TCgats PrintChart(const Press& press, const TCgats& chart, const Measuring& measuring = {}) {
  Patches patches;
  for (int sample = 0; sample < chart.GetNrSamples(); ++sample) {
    const auto amounts = chart.GetCoordinates(sample);
    patches.emplace_back(amounts.begin(), amounts.end());
  }
  return TCgats(Measure(press, patches, measuring));
}
