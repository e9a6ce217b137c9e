/*
 * Describes test charts as series of ink grids and checks their patches, the interpolation between
 * them, the weights of the series and the charts that Make refuses. A series has one key per ink:
 * 0 marks the primary ink, 1 and up number the secondary ones, -1 is an ink left at paper and -2
 * one kept solid. Device values run from 0 for solid to 1 for paper. Patches are numbered through
 * all series, so a corner's number leads straight into what GeneratePatches returns.
 */
#include "colourdb/patch_grid.h"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>

namespace {

using Structure = TProcDataStructure;
using testing::ElementsAre;

const std::vector<double> kHalves{1, 0.5, 0};

std::vector<Structure::Level> Levels(const std::vector<double>& primaries,
                                     const std::vector<double>& secondaries) {
  std::vector<Structure::Level> levels;
  for (const double primary : primaries) levels.push_back({primary, secondaries});
  return levels;
}

// CMYK in one grid, with a coarser one on solid black, and then the grid of cyan and black again with a finer
// wedge.
Structure TwoSeries() {
  auto whole = Levels(kHalves, kHalves);
  // On solid black the other inks have two steps, so there are 2 * 2 * 2 = 8 patches there, and 27
  // on each of the other two levels.
  whole.back().secondary = {1, 0};
  return *Structure::Make(4, {{{1, 2, 3, 0}, whole}, {{1, -1, -1, 0}, Levels({1, 0.5}, {1, 0.75, 0.5, 0})}});
}

TEST(PatchGrid, OrdersPatchesFromTheDarkestToThePaper) {
  const Structure grid = TwoSeries();
  ASSERT_EQ(grid.CountPatches(), 8 + 27 + 27 + 4 + 4);
  const std::vector<double> patches = grid.GeneratePatches();
  const auto patch = [&](int number) {
    return std::vector(patches.begin() + number * 4, patches.begin() + number * 4 + 4);
  };
  EXPECT_THAT(patch(0), ElementsAre(0, 0, 0, 0));
  EXPECT_THAT(patch(1), ElementsAre(1, 0, 0, 0));
  EXPECT_THAT(patch(8), ElementsAre(0, 0, 0, 0.5));
  EXPECT_THAT(patch(9), ElementsAre(0.5, 0, 0, 0.5));
  EXPECT_THAT(patch(61), ElementsAre(1, 1, 1, 1));
  // Patch 62 is the first of the second series. Magenta and yellow, which that series lacks, stand
  // at paper.
  EXPECT_THAT(patch(62), ElementsAre(0, 1, 1, 0.5));

  // Each patch stands where its levels say, and is its own corner.
  for (int number = 0; number < grid.GetSeriesEnd(0); ++number) {
    const auto corners = grid.GetInterpolationCorners(patch(number));
    ASSERT_EQ(corners.size(), 1) << number;
    EXPECT_THAT(
        std::vector(patches.begin() + corners[0].patch * 4, patches.begin() + corners[0].patch * 4 + 4),
        patch(number));
  }
}

TEST(PatchGrid, MixesThePatchesAroundAValue) {
  const Structure grid = TwoSeries();
  const std::vector<double> patches = grid.GeneratePatches();
  for (const std::vector<double>& device :
       {std::vector{0.3, 0.6, 0.9, 0.7}, {0.25, 0.5, 1.0, 0.1}, {0.9, 0.8, 0.05, 0.5}}) {
    std::vector<double> mean(4);
    for (const auto& corner : grid.GetInterpolationCorners(device)) {
      // The weighted patches must give back the device value itself, as linear interpolation does.
      for (int ink = 0; ink < 4; ++ink) mean[ink] += corner.weight * patches[corner.patch * 4 + ink];
    }
    for (int ink = 0; ink < 4; ++ink) EXPECT_NEAR(mean[ink], device[ink], 1e-12);
  }
  // A chart that ends before the solid serves it with its darkest patch.
  const auto wedge = *Structure::Make(1, {{{0}, Levels({1, 0.5, 0.02}, {})}});
  const std::vector<double> solid{0};
  ASSERT_EQ(wedge.GetInterpolationCorners(solid).size(), 1);
  EXPECT_EQ(wedge.GetInterpolationCorners(solid)[0].patch, 0);
}

TEST(PatchGrid, TellsWhatOneSeriesHasOfAnother) {
  const Structure grid = TwoSeries();
  EXPECT_EQ(grid.CountPatches(Structure::Patches::unrepeated), 62 + 2);  // 25 % cyan on both blacks
  EXPECT_EQ(grid.CountPatches(Structure::Patches::ofNewInks), 62);
  EXPECT_EQ(grid.CountPatches(Structure::Patches::betweenLevels), 2);
  EXPECT_EQ(grid.CountOuterPatches(0, 0), 27 - 8);
  EXPECT_EQ(grid.CountOuterPatches(1, 0), 1);

  // Removal changes the grid in place, hence the copies. By inks the second series goes, as the
  // first has both cyan and black; by levels it stays, because 0.75 is no cyan level of the first.
  Structure byInks = grid, byLevels = grid;
  byInks.RemoveContainedSeries(Structure::Match::inks);
  byLevels.RemoveContainedSeries(Structure::Match::levels);
  EXPECT_EQ(byInks.CountPatches(), 62);
  EXPECT_TRUE(byLevels.IsSameStructure(grid));

  std::vector<int> kept;
  const std::vector<int> blackAndCyan{3, 0}, cyanAlone{0};
  const auto part = grid.AssignInks(blackAndCyan, true, &kept);
  ASSERT_TRUE(part);
  EXPECT_THAT(kept, ElementsAre(1));
  // Ink 0 is now black, still the primary one, and ink 1 is cyan. The first series is gone, since
  // it needs magenta and yellow too.
  EXPECT_THAT(part->GetSeries()[0].keys, ElementsAre(0, 1));
  EXPECT_FALSE(grid.AssignInks(cyanAlone, false));
}

TEST(PatchGrid, DescribesOtherMixturesBySeries) {
  const auto levels = Levels(kHalves, kHalves);
  const auto grid = *Structure::Make(
      4,
      {{{1, 2, -1, 0}, levels}, {{-1, 1, 2, 0}, levels}, {{1, -1, 2, 0}, levels}, {{-2, 1, 2, 0}, levels}});
  const auto weigh = [&](std::vector<double> device) { return grid.GetSeriesWeights(device); };

  const auto within = weigh({1, 0.4, 0.2, 0.5});
  ASSERT_EQ(within.series.size(), 1);
  EXPECT_EQ(within.series[0].series, 1);
  EXPECT_EQ(within.residual, 0);
  // Bare paper fits the first three series, and the first of them wins.
  EXPECT_EQ(weigh({1, 1, 1, 1}).series[0].series, 0);

  const auto outside = weigh({0.9, 0.2, 0.9, 1});
  EXPECT_TRUE(grid.GetInterpolationCorners(std::vector{0.9, 0.2, 0.9, 1.0}).empty());
  double sum = outside.residual;
  for (const auto& part : outside.series) sum += part.weight;
  EXPECT_NEAR(sum, 1, 1e-12);
  ASSERT_EQ(outside.series.size(), 2);
  // Yellow is 0.1 too much for series 0 and cyan 0.1 too much for series 1, so 0.1 stays
  // unexplained and the two share the other 0.9.
  EXPECT_NEAR(outside.residual, 0.1, 1e-12);
  EXPECT_EQ(outside.series[0].series, 0);
  EXPECT_EQ(outside.series[1].series, 1);
}

TEST(PatchGrid, WeighsTheSeriesOfManySamples) {
  const auto levels = Levels(kHalves, kHalves);
  const auto grid = *Structure::Make(
      5, {{{1, 2, -1, -1, 0}, levels}, {{-1, 1, 2, -1, 0}, levels}, {{1, -1, -2, -1, 0}, levels}});
  // Here 0 is no ink and 255 is solid, the reverse of the device values. The fourth sample has 40
  // of an ink that series 0 lacks and 40 of one that series 1 lacks, hence the halves. The last
  // has 255 of ink 3, which no series uses, so its weights stay zero.
  const struct {
    std::array<std::uint8_t, 5> inks;
    std::array<double, 3> weights;
  } cases[] = {{{0, 0, 0, 0, 9}, {1, 0, 0}},        // in two series: the first one
               {{0, 9, 9, 0, 9}, {0, 1, 0}},        //
               {{9, 0, 255, 0, 9}, {0, 0, 1}},      //
               {{40, 9, 40, 0, 9}, {0.5, 0.5, 0}},  // as near to one as to the other
               {{9, 9, 90, 0, 0}, {0, 1, 0}},       // much nearer to one
               {{9, 9, 9, 255, 0}, {0, 0, 0}}};     // near none
  std::array<std::array<std::uint8_t, std::size(cases)>, 5> planes;
  std::vector<const std::uint8_t*> starts;
  for (std::size_t ink = 0; ink < planes.size(); ++ink) {
    // Turns the samples into one plane per ink. The starts point into planes, which must outlive
    // the call.
    for (std::size_t i = 0; i < std::size(cases); ++i) planes[ink][i] = cases[i].inks[ink];
    starts.push_back(planes[ink].data());
  }
  const auto weights = grid.GetSeriesWeights8(starts, std::size(cases));
  ASSERT_EQ(weights.size(), 3 * std::size(cases));
  for (std::size_t i = 0; i < std::size(cases); ++i)
    for (std::size_t series = 0; series < 3; ++series)
      EXPECT_NEAR(weights[series * std::size(cases) + i], cases[i].weights[series], 1e-12)
          << "sample " << i << ", series " << series;
}

TEST(PatchGrid, RefusesWhatNoChartHas) {
  const auto good = Levels(kHalves, kHalves);
  const double nan = std::numeric_limits<double>::quiet_NaN();
  const std::vector<std::vector<Structure::Series>> wrong{
      {{{1, 0}, Levels({0, 1}, kHalves)}},       // rising
      {{{1, 0}, Levels({1, 1, 0}, kHalves)}},    // twice
      {{{1, 0}, Levels({1, nan, 0}, kHalves)}},  //
      {{{1, 0}, Levels(kHalves, {1, -0.5})}},    //
      {{{1, 0}, Levels(kHalves, {1})}},          //
      {{{1, 2}, good}},                          // without a primary ink
      {{{0, 0}, good}},                          //
      {{{1, 0, -1}, good}},                      // one ink too many
      {{{1, 0}, good}, {{1, -3}, good}},         //
  };
  // The difference of the addresses prints the index of the failing case.
  for (const auto& series : wrong) EXPECT_FALSE(Structure::Make(2, series)) << &series - &wrong[0];

  std::vector<double> many(200);
  for (std::size_t i = 0; i < many.size(); ++i) many[i] = 1 - double(i) / double(many.size());
  // The 200 falling levels are fine in themselves, but eight inks make 200^8 patches, about
  // 2.6e18.
  EXPECT_FALSE(Structure::Make(8, {{{1, 2, 3, 0, 4, 5, 6, 7}, Levels(many, many)}}));
}

}  // namespace
