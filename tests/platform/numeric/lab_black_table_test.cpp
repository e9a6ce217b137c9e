/*
 * Checks LabBlackTable, which interpolates inks from Lab and black and calls a given function for
 * the values it lacks. The tests hand it functions with known results and look at three things:
 * how often it calls them, what it does when one fails or the job is stopped, and how it passes
 * between neighbouring colours with quite different inks. Inputs are four separate planes, while
 * the inks of a colour come out side by side.
 */
#include "platform/numeric/lab_black_table.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <any>
#include <array>
#include <atomic>
#include <cmath>
#include <limits>
#include <span>
#include <vector>

#include "platform/parallel/parallel_for.h"

namespace {

// Five inks, each even over Lab and black, from 0 to 255.
float InkOf(int ink, double l, double a, double b, double black) {
  // Being linear in all four values, this is met by interpolation except for rounding, so the test
  // can ask for 0.05.
  return static_cast<float>(100 + ink * l / 8 - a / 4 + b / 8 + 20 * ink * black);
}

constexpr int kInks = 5;

}  // namespace

TEST(LabBlackTable, CalculatesOnlyWhatColoursNeedAndOnce) {
  // Atomic, because ParallelFor may run the function on several threads at once.
  std::atomic<int> calculated = 0;
  const LabBlackTable table(kInks, 1, [&] {
    return [&](const std::array<double, 3>& lab, double black, std::any& ofLab, LabBlackTable::Known,
               std::span<float> inks) {
      ++calculated;
      // The table keeps one std::any for each Lab colour and passes it again for other amounts of
      // black. The first call fills it, and later ones must find the same Lab in it.
      if (!ofLab.has_value()) ofLab = lab;
      const auto* const kept = std::any_cast<std::array<double, 3>>(&ofLab);
      EXPECT_TRUE(kept && *kept == lab);
      for (int ink = 0; ink < kInks; ++ink) inks[ink] = InkOf(ink, lab[0], lab[1], lab[2], black);
      return true;
    };
  });
  // The last two lie at the ends.
  constexpr int kCount = 1000;
  std::vector<float> planes[4];
  for (int i = 0; i < kCount; ++i) {
    const float place = static_cast<float>(i) / kCount;
    // The colours stay within L 50 to 53, a -20 to -15, b 6 to 10 and black up to 0.25, so they
    // need few calculated values.
    const float colour[] = {50 + 3 * place, -20 + 5 * place * place, 10 - 4 * place, std::sqrt(place) / 4};
    for (int k = 0; k < 4; ++k) planes[k].push_back(colour[k]);
  }
  planes[0].insert(planes[0].end(), {128, 0});
  planes[1].insert(planes[1].end(), {128, -128});
  planes[2].insert(planes[2].end(), {128, -128});
  planes[3].insert(planes[3].end(), {1, 0});
  std::vector<float> inks(kInks * planes[0].size());
  // Each part of the range writes only its own inks, from kInks * first on, so the parts can run
  // side by side.
  const auto convert = [&](std::int32_t first, std::int32_t end) {
    return table.Interpolate({&planes[0][first], &planes[1][first], &planes[2][first], &planes[3][first]},
                             end - first, &inks[kInks * first], {})
               ? 0
               : -1;
  };
  ASSERT_EQ(TQor::ParallelFor(convert, kCount + 2, 10), 0);
  for (int i = 0; i < kCount + 2; ++i)
    for (int ink = 0; ink < kInks; ++ink)
      ASSERT_NEAR(inks[kInks * i + ink], InkOf(ink, planes[0][i], planes[1][i], planes[2][i], planes[3][i]),
                  0.05)
          << "ink " << ink << " of colour " << i;
  EXPECT_LT(calculated, 200);
  const int before = calculated;
  ASSERT_EQ(convert(0, kCount + 2), 0);
  EXPECT_EQ(calculated, before);

  // Ended jobs calculate nothing more.
  std::stop_source job;
  job.request_stop();
  // L 90 is far from the colours converted so far, so an answer would need new calculations.
  const float light = 90;
  EXPECT_FALSE(table.Interpolate({&light, planes[1].data(), planes[2].data(), planes[3].data()}, 1,
                                 inks.data(), job.get_token()));
  EXPECT_EQ(calculated, before);
}

TEST(LabBlackTable, AsksAgainForWhatFailed) {
  bool works = false;
  const LabBlackTable table(1, 1, [&] {
    return [&](const auto&, double, std::any&, auto, std::span<float> inks) {
      // The ink is written even when the function reports failure, so the return value alone tells
      // the table not to keep it.
      inks[0] = 7;
      return works;
    };
  });
  const float grey = 50, none = 0, outside = std::numeric_limits<float>::quiet_NaN();
  float ink = 0;
  EXPECT_FALSE(table.Interpolate({&grey, &none, &none, &none}, 1, &ink, {}));
  works = true;
  // Black that is not a number still has to give an ink, here 7 as for any black.
  EXPECT_TRUE(table.Interpolate({&grey, &none, &none, &outside}, 1, &ink, {}));
  EXPECT_EQ(ink, 7);
}

TEST(LabBlackTable, PassesSteadilyFromOneSetOfInksToAnother) {
  // One ink gives way to another. Both together would print too little, and get some of a third one.
  constexpr float kLightness = 50.6F, kAmount = 200;
  const LabBlackTable table(3, 4, [&] {
    return [&](const auto& lab, double, std::any&, LabBlackTable::Known known, std::span<float> inks) {
      // With nothing known, the function chooses between the first two inks. Otherwise these
      // amounts are already in the span, and it adds only the third ink that goes with them.
      if (known == LabBlackTable::Known::nothing) {
        std::ranges::fill(inks, 0.0F);
        inks[lab[0] < kLightness ? 0 : 1] = kAmount;
      } else {
        inks[2] = std::min(inks[0], inks[1]);
      }
      return true;
    };
  });
  // The whole change of 200 must be spread over about four units of L: 50 for each unit and 1 to
  // spare, so at most 12.75 for a step of 0.25.
  constexpr float kStep = 0.25, kSteepest = kAmount / 4 + 1;
  const float none = 0;
  std::array<float, 3> before{kAmount, 0, 0}, inks{};
  for (float light = 40; light < 60; light += kStep) {
    ASSERT_TRUE(table.Interpolate({&light, &none, &none, &none}, 1, inks.data(), {}));
    EXPECT_NEAR(inks[0] + inks[1], kAmount, 0.1) << light;
    // Halfway both inks are 100, and so is the third. Mixing the inks of the two sides alone would
    // leave it at 0.
    EXPECT_NEAR(inks[2], std::min(inks[0], inks[1]), 0.1) << light;
    for (int ink = 0; ink < 3; ++ink)
      EXPECT_LE(std::abs(inks[ink] - before[ink]), kSteepest * kStep) << light;
    before = inks;
  }
  EXPECT_EQ(std::lround(inks[1]), std::lround(kAmount));
}
