#include "cgats/patch_model.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <utility>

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
  EXPECT_NEAR(lab[0], 53, 0.1);
  EXPECT_GT(lab[3], 10);
  EXPECT_LT(lab[3], 25);
  EXPECT_LT(std::hypot(lab[4], lab[5]), 30);
}

// Paper lies in a corner of the chart, where the others tell least.
TEST(PatchModel, LeavesOutOnlyTheMisreadPatchOfACoarseChart) {
  const auto right = Measure(Press("cmyk", {.gain = 0.15}), FullGrid(4, {0, 50, 100}), {.noise = 0.3});
  for (int row = 1; row < std::ssize(right.lab); ++row) {
    auto sheet = right;
    sheet.lab[row] = right.lab[(row + 40) % right.lab.size()];
    const PatchModel model{TCgats(sheet)};
    for (const int slip : model.GetSlips()) EXPECT_EQ(slip, row);
  }
}

// Off by little, which looks like noise of the whole chart.
TEST(PatchModel, FindsSmallMisreadingsInACoarseChart) {
  const auto right = Measure(Press("cmyk", {.gain = 0.15}), FullGrid(4, {0, 50, 100}), {.noise = 0.3});
  for (const int row : {12, 19, 44, 75}) {
    auto sheet = right;
    sheet.lab[row][0] += 4.8;
    sheet.lab[row][1] -= 3.6;
    EXPECT_EQ(PatchModel(TCgats(sheet)).GetSlips(), std::vector{row});
  }
}

// Beside others that are off by much, less is one.
TEST(PatchModel, FindsSmallMisreadingsBesideLargeOnes) {
  const auto right = Measure(Press("cmyk", {.gain = 0.15}), FullGrid(4, {0, 50, 100}), {.noise = 0.3});
  const std::pair<int, double> cases[] = {{0, 5.5}, {8, 4}, {73, 3.5}};
  for (const auto& [row, off] : cases) {
    auto sheet = right;
    sheet.lab[20] = sheet.lab[70] = {0, 0, 0};
    sheet.lab[row][1] += off;
    std::vector<int> misread{20, 70, row};
    std::ranges::sort(misread);
    EXPECT_EQ(PatchModel(TCgats(sheet)).GetSlips(), misread);
  }
}

// There colours differ by little. The press has black in the last third of the rows.
TEST(PatchModel, FindsMisreadingsOverSolidBlackInACoarseChart) {
  const auto right = Measure(Press("cmyk", {.gain = 0.15}), FullGrid(4, {0, 50, 100}), {.noise = 0.3});
  auto slips = right;
  for (const int row : {59, 68, 77}) slips.lab[row] = {0, 0, 0};
  const PatchModel model{TCgats(slips)};
  EXPECT_EQ(model.GetSlips(), (std::vector{59, 68, 77}));
  EXPECT_TRUE(model.IsOfPress());

  auto exchanged = right;
  std::swap_ranges(exchanged.lab.begin() + 54, exchanged.lab.begin() + 60, exchanged.lab.begin() + 72);
  EXPECT_FALSE(PatchModel(TCgats(exchanged)).IsOfPress());
}

// There nothing but the tints of black below tells how colours run, and from the other end they run as well.
TEST(PatchModel, TakesSolidBlackAsItIsWhereDotsSpreadMuch) {
  Patches patches;
  for (const double black : {0, 30, 60, 100})
    for (Patches colours = FullGrid(3, {0, 20, 40, 70, 100}); auto& patch : colours) {
      patch.push_back(black);
      patches.push_back(patch);
    }
  for (const double gain : {0.12, 0.16, 0.2, 0.24})
    for (const double density : {0.9, 1.0, 1.1, 1.2}) {
      const auto sheet = Measure(Press("cmyk", {.gain = gain, .density = density}), patches);
      EXPECT_TRUE(PatchModel(TCgats(sheet)).IsOfPress()) << gain << ' ' << density;
    }
}

// Patches of any chart that are off by more than presses are made to miss.
TEST(PatchModel, FindsSmallMisreadingsOfDarkPatches) {
  const Patches patches = FullGrid(4, {0, 40, 70, 100});
  auto sheet = Measure(Press("cmyk", {.gain = 0.15}), patches, {.noise = 0.3});
  const auto dark = std::ranges::find(patches, std::vector<double>{70, 70, 40, 100}) - patches.begin();
  sheet.lab[dark][0] += 3.7;
  sheet.lab[dark][2] += 2.8;
  EXPECT_EQ(PatchModel(TCgats(sheet)).GetSlips(), std::vector{static_cast<int>(dark)});
}

// Where much ink loses colour again, the darkest patches are lighter than the others tell.
TEST(PatchModel, LeavesPatchesOfPressesThatTurnAsTheyAre) {
  const Press press("cmyk", {.gain = 0.15, .paper = 0.9, .brown = 0.6, .mostInk = 3});
  const PatchModel model{TCgats(Measure(press, FullGrid(4, {0, 50, 100}), {.noise = 0.3}))};
  EXPECT_EQ(model.GetSlips(), std::vector<int>());
  EXPECT_TRUE(model.IsOfPress());
}

// There all colours lie near each other, and what an instrument adds is a good part of that.
TEST(PatchModel, TellsOtherChartsFromNoiseOnDarkBoard) {
  const Press press("cmyk", {.gain = 0.2, .paper = 0.07, .brown = 0.3});
  for (unsigned seed = 1; seed <= 10; ++seed) {
    auto sheet = Measure(press, FullGrid(4, {0, 50, 100}), {.noise = 0.6, .seed = seed});
    EXPECT_TRUE(PatchModel(TCgats(sheet)).HasAgreement()) << seed;
    std::ranges::shuffle(sheet.lab, std::mt19937(seed));
    EXPECT_FALSE(PatchModel(TCgats(sheet)).HasAgreement()) << seed;
  }
}

}  // namespace
