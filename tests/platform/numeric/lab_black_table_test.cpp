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
  return static_cast<float>(100 + ink * l / 8 - a / 4 + b / 8 + 20 * ink * black);
}

constexpr int kInks = 5;

}  // namespace

TEST(LabBlackTable, CalculatesOnlyWhatColoursNeedAndOnce) {
  std::atomic<int> calculated = 0;
  const LabBlackTable table(kInks, [&] {
    return [&](const std::array<double, 3>& lab, double black, std::any& ofLab, std::span<float> inks) {
      ++calculated;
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
    const float colour[] = {50 + 3 * place, -20 + 5 * place * place, 10 - 4 * place, std::sqrt(place) / 4};
    for (int k = 0; k < 4; ++k) planes[k].push_back(colour[k]);
  }
  planes[0].insert(planes[0].end(), {128, 0});
  planes[1].insert(planes[1].end(), {128, -128});
  planes[2].insert(planes[2].end(), {128, -128});
  planes[3].insert(planes[3].end(), {1, 0});
  std::vector<float> inks(kInks * planes[0].size());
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
  const float light = 90;
  EXPECT_FALSE(table.Interpolate({&light, planes[1].data(), planes[2].data(), planes[3].data()}, 1,
                                 inks.data(), job.get_token()));
  EXPECT_EQ(calculated, before);
}

TEST(LabBlackTable, AsksAgainForWhatFailed) {
  bool works = false;
  const LabBlackTable table(1, [&] {
    return [&](const auto&, double, std::any&, std::span<float> inks) {
      inks[0] = 7;
      return works;
    };
  });
  const float grey = 50, none = 0, outside = std::numeric_limits<float>::quiet_NaN();
  float ink = 0;
  EXPECT_FALSE(table.Interpolate({&grey, &none, &none, &none}, 1, &ink, {}));
  works = true;
  EXPECT_TRUE(table.Interpolate({&grey, &none, &none, &outside}, 1, &ink, {}));
  EXPECT_EQ(ink, 7);
}

TEST(LabBlackTable, PrintsColoursBetweenOthersThatMixBadly) {
  // One ink gives way to another within a cell. Both together would print something else, as tints do whose
  // neighbours are beyond the inks.
  constexpr float kFold = 50.6F, kHump = 30;
  const auto inksOf = [](float l, std::span<float> inks) {
    std::ranges::fill(inks, 0.0F);
    inks[l < kFold ? 0 : 1] = 200;
    inks[2] = std::max(0.0F, 4 * (kHump + 1 - std::abs(l - 31)) - 4 * kHump);
  };
  std::atomic<int> corrected = 0;
  const auto correct = [&](std::span<const float> colour, std::span<float> mixture) {
    ++corrected;
    EXPECT_EQ(colour[3], 0) << "Colours with black tell nothing of those without.";
    std::vector<float> own(mixture.size());
    inksOf(colour[0], own);
    const bool isMissed =
        !std::ranges::equal(own, mixture, [](float a, float b) { return std::abs(a - b) < 1; });
    std::ranges::copy(own, mixture.begin());
    return isMissed;
  };
  const LabBlackTable table(
      kInks,
      [&] {
        return [&](const auto& lab, double, std::any&, std::span<float> inks) {
          inksOf(static_cast<float>(lab[0]), inks.first(kInks));
          inks[kInks] = std::abs(lab[0] - 31) < 2 ? LabBlackTable::kBeyond : 0;
          return true;
        };
      },
      correct);
  const float none = 0, lights[]{50.25F, 50.5F, 50.75F, 51.25F, 30.5F, 31, 31.25F, 90.5F};
  for (const float light : lights) {
    std::vector<float> found(kInks), own(kInks);
    ASSERT_TRUE(table.Interpolate({&light, &none, &none, &none}, 1, found.data(), {}));
    inksOf(light, own);
    for (int ink = 0; ink < kInks; ++ink) EXPECT_NEAR(found[ink], own[ink], 0.02) << ink << " at " << light;
  }
  // What mixes well is left alone, and what is known isn't asked for again.
  const int before = corrected;
  float found[kInks];
  for (const float light : {20.5F, 90.25F, 50.5F, 31.0F})
    ASSERT_TRUE(table.Interpolate({&light, &none, &none, &none}, 1, found, {}));
  EXPECT_EQ(corrected, before);
}

TEST(LabBlackTable, ExchangesBlackForThreeInksWithoutJumps) {
  constexpr int kFourInks = 4;
  constexpr float kLightness = 50, kSlope = 150, kSolid = 240, kStep = 0.05F;
  const auto inksOf = [&](float l, std::span<float> inks) {
    const float black = std::clamp(kSlope * (l - kLightness), 0.0F, kSolid);
    std::ranges::fill(inks, kSolid - black);
    inks[3] = black;
  };
  const LabBlackTable table(
      kFourInks,
      [&] {
        return [&](const auto& lab, double, std::any&, std::span<float> inks) {
          inksOf(static_cast<float>(lab[0]), inks.first(kFourInks));
          inks[kFourInks] = LabBlackTable::kBeyond;
          return true;
        };
      },
      [&](std::span<const float> colour, std::span<float> mixture) {
        inksOf(colour[0], mixture);
        return true;
      });
  const float none = 0;
  float before = 0;
  for (float light = kLightness; light < kLightness + 4; light += kStep) {
    std::array<float, kFourInks> found{};
    ASSERT_TRUE(table.Interpolate({&light, &none, &none, &none}, 1, found.data(), {}));
    EXPECT_LT(found[3] - before, 1.5F * kSlope * kStep) << light;
    before = found[3];
  }
}

TEST(LabBlackTable, ListsColoursWhoseNeighboursPrintOthers) {
  // Beyond the inks, one that takes over can print quite another colour, and so can a little of it.
  constexpr float kStep = 50.6F;
  for (const float amount : {200.0F, 10.0F}) {
    SCOPED_TRACE(amount);
    const auto inksOf = [=](float l, std::span<float> inks) {
      std::ranges::fill(inks, 0.0F);
      inks[l < kStep ? 0 : 1] = amount;
    };
    const auto correct = [&](std::span<const float> colour, std::span<float> mixture) {
      inksOf(colour[0], mixture);
      return BentCells::Corrected(true, {colour[0] < kStep ? 0.0F : 9.0F});
    };
    const LabBlackTable table(
        kInks,
        [&] {
          return [&](const auto& lab, double, std::any&, std::span<float> inks) {
            inksOf(static_cast<float>(lab[0]), inks.first(kInks));
            inks[kInks] = LabBlackTable::kBeyond;
            return true;
          };
        },
        correct);
    const std::vector<float> lights{50.25F, 50.55F, 51.25F, 50.65F}, none(lights.size());
    std::vector<float> found(kInks * lights.size());
    std::vector<std::uint32_t> steep;
    const std::array<const float*, 4> planes{lights.data(), none.data(), none.data(), none.data()};
    ASSERT_TRUE(table.Interpolate(planes, lights.size(), found.data(), {}, &steep));
    EXPECT_EQ(steep, (std::vector<std::uint32_t>{1, 3}));
    // Nobody knows more of them.
    ASSERT_TRUE(table.Interpolate(planes, lights.size(), found.data(), {}));
    for (std::size_t i = 0; i < lights.size(); ++i)
      EXPECT_NEAR(found[kInks * i + (lights[i] < kStep ? 0 : 1)], amount, 0.1) << lights[i];
  }
}
