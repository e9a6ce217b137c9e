#include <gmock/gmock.h>

#include "colourdb/patch_grid.h"
#include "refinement/refinement_pair.h"

namespace {

using enum RefinementAction;
using Inks = std::vector<std::uint8_t>;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

constexpr LabColour kTarget{50, 0, 0}, kOff{53.2, 0, 0};

// Printed and measured with the first inks, to be printed with the second ones next.
TRefinementPair PairOf(const Inks& printed, const Inks& next, RefinementAction action = Refined) {
  return {printed,
          next,
          kTarget,
          {{.device = DeviceValues(printed), .aim = kTarget, .action = FirstMeasurement, .measured = kOff},
           {.device = DeviceValues(next), .aim = kTarget, .action = action}}};
}

std::vector<Inks> PointsOf(const TRefinementPair& pair) {
  std::vector<Inks> points;
  for (const auto& point : pair.GetLast().grid->points) points.push_back(InkBytes(point));
  return points;
}

TEST(GridCharts, HaveAStepToEitherSideOfEachInk) {
  const struct {
    const char* what;
    TRefinementPair pair;
    int counted;
    std::vector<Inks> points;
  } cases[] = {
      {"as far as the last step",
       PairOf({100, 100, 0, 50}, {110, 106, 0, 50}),
       6,
       {{102, 106, 0, 50}, {118, 106, 0, 50}, {110, 98, 0, 50}, {110, 114, 0, 50}, {110, 106, 8, 50}}},
      {"around the last print when the step failed, as far as that was off",
       PairOf({100, 0, 255, 50}, {100, 0, 255, 50}, NothingLeft),
       4,
       {{96, 0, 255, 50}, {104, 0, 255, 50}, {100, 4, 255, 50}, {100, 0, 251, 50}}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    TRefinementPair pair = c.pair;
    EXPECT_EQ(pair.CountGridPoints(nullptr, {}), c.counted);
    ASSERT_EQ(pair.GenerateGridChart(nullptr, {}), 0);
    EXPECT_EQ(PointsOf(pair), c.points);
    EXPECT_EQ(pair.GetAction(), GridChart);
    EXPECT_EQ(pair.GetRounds().size(), 2);
  }
  TRefinementPair fresh({0}, {0}, kTarget, RefinementRound{.device = {1}});
  EXPECT_EQ(fresh.GenerateGridChart(nullptr, {}), -1);
}

TEST(GridCharts, VaryInksThatTheChartPrintsTogether) {
  const auto series = [](std::vector<int> keys) {
    return TProcDataStructure::Series{std::move(keys), {{1, {1, 0}}, {0, {1, 0}}}};
  };
  const auto chart = TProcDataStructure::Make(5, {series({1, 2, 3, 0, -1}), series({-1, 1, 2, 0, 3})});
  ASSERT_TRUE(chart);
  const RefinementRules withoutYellow{.inkMask = {true, true, false, true, true}};
  const struct {
    Inks inks;
    RefinementRules rules;
    int counted;
  } cases[] = {{{100, 100, 100, 100, 0}, {}, 9},
               {{0, 100, 100, 100, 100}, {}, 9},
               {{0, 100, 100, 100, 0}, {}, 9},
               {{0, 100, 100, 100, 100}, withoutYellow, 7}};
  for (const auto& c : cases) EXPECT_EQ(PairOf(c.inks, c.inks).CountGridPoints(&*chart, c.rules), c.counted);
}

TEST(GridCharts, SurroundASpotColour) {
  TRefinementPair pair = PairOf({100, 0, 254, 50}, {100, 0, 254, 50});
  ASSERT_EQ(pair.GenerateGridChartAround(5, {}, {}), 0);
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
