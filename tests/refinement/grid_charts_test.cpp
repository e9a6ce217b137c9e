/*
 * Tests which ink combinations a refinement pair puts on a grid chart around its colour. Each test
 * builds a pair, has it generate a chart and reads the points back from the pair's last round,
 * checking which inks vary, how far, and where the unchanged colour stands.
 */
#include <gmock/gmock.h>

#include <algorithm>

#include "refinement/refinement_pair.h"

namespace {

using enum RefinementAction;
using Inks = std::vector<std::uint8_t>;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

constexpr LabColour kTarget{50, 0, 0};

TRefinementPair PairOf(const Inks& inks) {
  const RefinementRound round{.device = DeviceValues(inks), .aim = kTarget, .action = Refined};
  return {inks, inks, kTarget, std::vector(2, round)};
}

// Reads the grid of the last round, so a chart must have been generated before.
std::vector<Inks> PointsOf(const TRefinementPair& pair) {
  std::vector<Inks> points;
  for (const auto& point : pair.GetLast().grid->points) points.push_back(InkBytes(point));
  return points;
}

TEST(GridCharts, VaryInksThatThePressPrintsTogether) {
  // An ink with -1 isn't part of that series. Inks 1 to 3 fit both series, so all five vary;
  // adding ink 0 or 4 settles on one, and the mask then takes away ink 2.
  const std::vector<std::vector<int>> series{{1, 2, 3, 0, -1}, {-1, 1, 2, 0, 3}};
  const RefinementRules withoutYellow{.inkMask = {true, true, false, true, true}};
  const struct {
    Inks inks;
    RefinementRules rules;
    std::vector<int> varied;
  } cases[] = {{{100, 100, 100, 100, 0}, {}, {0, 1, 2, 3}},
               {{0, 100, 100, 100, 100}, {}, {1, 2, 3, 4}},
               {{0, 100, 100, 100, 0}, {}, {0, 1, 2, 3, 4}},
               {{0, 100, 100, 100, 100}, withoutYellow, {1, 3, 4}}};
  for (const auto& c : cases) {
    TRefinementPair pair = PairOf(c.inks);
    ASSERT_EQ(pair.GenerateGridChartAround(100, series, c.rules), 0);
    std::vector<int> varied;
    for (int ink = 0; ink < 5; ++ink)
      if (std::ranges::any_of(PointsOf(pair), [&](const Inks& point) { return point[ink] != c.inks[ink]; }))
        varied.push_back(ink);
    EXPECT_EQ(varied, c.varied);
  }
}

TEST(GridCharts, SurroundASpotColour) {
  TRefinementPair pair = PairOf({100, 0, 254, 50});
  ASSERT_EQ(pair.GenerateGridChartAround(5, {}, {}), 0);
  // Steps are 4 either way, but 0 can't go down nor 254 up. Five points are used up before ink 3
  // gets its turn; the colour itself comes last, at index 4.
  EXPECT_THAT(PointsOf(pair),
              UnorderedElementsAre(Inks{96, 0, 254, 50}, Inks{104, 0, 254, 50}, Inks{100, 4, 254, 50},
                                   Inks{100, 0, 250, 50}, Inks{100, 0, 254, 50}));
  EXPECT_EQ(pair.GetLast().grid->prediction, 4);
  EXPECT_EQ(PointsOf(pair).back(), (Inks{100, 0, 254, 50}));

  // Nobody has measured it: the next one begins from the same inks.
  ASSERT_EQ(pair.GenerateGridChartAround(1, {}, {}), 0);
  EXPECT_THAT(PointsOf(pair), ElementsAre(Inks{100, 0, 254, 50}));

  const RefinementRules onlyBlack{.inkMask = {false, false, false, true}};
  ASSERT_EQ(pair.GenerateGridChartAround(1000, {}, onlyBlack), 0);
  for (const Inks& point : PointsOf(pair)) EXPECT_THAT(point, ElementsAre(100, 0, 254, testing::_));
}

}  // namespace
