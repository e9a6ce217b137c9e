#include "cgats/patch_model.h"

#include <gtest/gtest.h>

#include <cmath>

#include "support/charts.h"

namespace {

// Each ink takes as much lightness whatever lies below it, and the most ink is 100 percent.
TEST(PatchModel, StaysAboveNoLightWhereNobodyPrinted) {
  TCgats::Lists chart;
  for (const auto& patch : FullGrid(2, {0, 25, 50, 75, 100})) {
    const double ink = patch[0] + patch[1];
    if (ink > 100) continue;
    chart.device.push_back(patch);
    chart.lab.push_back({95 - 0.7 * ink, 0, 0.3 * ink});
  }
  const auto lab = PatchModel(TCgats(chart)).At(std::vector<double>{30, 30, 100, 100});
  EXPECT_NEAR(lab[0], 53, 0.5);
  EXPECT_GT(lab[3], 10);
  EXPECT_LT(lab[3], 25);
  EXPECT_LT(std::hypot(lab[4], lab[5]), 30);
}

}  // namespace
