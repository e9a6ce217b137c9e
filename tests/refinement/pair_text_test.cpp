/*
 * Takes a sample colour of two inks through text and back, and through the reports drawn from it.
 * Print and PrintNeighbours build rounds, MakePair puts them into a pair, Write turns that into
 * file text and Read parses it under kRules. The tests write what was read once more, hand in cut
 * or altered copies, and check report rows, action lines and the history for hosts.
 */
#include "refinement/pair_text.h"

#include <gmock/gmock.h>

#include <cmath>

#include "platform/text/topic_text.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using enum RefinementAction;
using TQor::RefinementStatus;
using TQor::RefinementStep;

const RefinementRules kRules{.tolerance = 0.5};
// They differ by 2 in L alone, so the difference is exactly 2 and lies beyond the tolerance of
// 0.5.
constexpr LabColour kTarget{50, -3.2, 4.1}, kMeasured{52, -3.2, 4.1};

// Device values count down from 1 for no ink, so {1, 0.4} is the same print as the bytes 0 and 153
// in MakePair: 1 - 153 / 255 = 0.4.
RefinementRound Print(RefinementAction action, std::optional<LabColour> measured = kMeasured) {
  return {.device = {1, 0.4}, .aim = {49, -3, 4}, .action = action, .measured = measured};
}

// Has no device values of its own, as no point is selected yet. One point stays unmeasured so that
// both kinds go through the tests.
RefinementRound PrintNeighbours() {
  RefinementRound round{.device = {}, .aim = {}, .action = GridChart};
  round.grid = RefinementGrid{.points = {{0.9, 0.4}, {1, 0.45}}, .labs = {std::nullopt, kMeasured}};
  return round;
}

TRefinementPair MakePair(std::vector<RefinementRound> rounds) {
  return {{0, 128}, {0, 153}, kTarget, std::move(rounds)};
}

TRefinementPair MakePair(std::initializer_list<RefinementAction> actions) {
  std::vector<RefinementRound> rounds;
  for (const RefinementAction action : actions) rounds.push_back(Print(action));
  return MakePair(std::move(rounds));
}

std::string Write(const TRefinementPair& pair) {
  TopicText file;
  WritePairs({pair}, file);
  return file.Format("=");
}

std::optional<std::vector<TRefinementPair>> Read(std::string_view text, int pairs = 1) {
  return ReadPairs(TopicText::Parse(text), pairs, 2, kRules);
}

TEST(PairText, KeepsAColourWithItsRounds) {
  RefinementRound chosen = PrintNeighbours();
  chosen.grid->selected = 1;
  chosen.device = chosen.grid->points[1];
  chosen.measured = LabColour{50.1, -3.2, 4.1};
  TRefinementPair pair = MakePair(
      {Print(FirstMeasurement), Print(Reverted, std::nullopt), chosen, Print(Refined), PrintNeighbours()});
  pair.SetIdeal({51, 0, 1});
  pair.SetInputValuesMeasured({40, 1, 2});
  const std::string text = Write(pair);
  const TopicText file = TopicText::Parse(text);
  EXPECT_EQ(*file.Find("Pair_0")->Find("Input"), " 0  128  ");
  EXPECT_EQ(*file.Find("Pair_0")->Find("Target"), " 50.00000  -3.20000  4.10000  ");

  const auto read = Read(text);
  ASSERT_TRUE(read);
  EXPECT_EQ(Write(read->front()), text);
  const auto& rounds = read->front().GetRounds();
  ASSERT_EQ(rounds.size(), 5u);
  EXPECT_FALSE(rounds[1].measured) << "zeros stand for a round that nobody measured";
  EXPECT_THAT(rounds[2].device, ElementsAre(1, 0.45));
  // The measured colour is 0.1 from the target but about 4.5 from the ideal {51, 0, 1}, so the
  // tolerance of 0.5 shows which of the two counted.
  EXPECT_FALSE(rounds[2].isWithinTolerance) << "judged against the ideal";
  EXPECT_THAT(rounds[4].device, IsEmpty());
}

TEST(PairText, KeepsWholeBytes) {
  // Five decimals can leave a value just short of its byte: ink 1 gives 0.996078, rounded 0.99608,
  // and 255 * (1 - 0.99608) = 0.9996, which plain truncation would turn into 0.
  for (int ink = 0; ink < 256; ++ink)
    for (const double device : {1 - ink / 255.0, std::round((1 - ink / 255.0) * 1e5) / 1e5})
      EXPECT_THAT(InkBytes({&device, 1}, Rounding::down), ElementsAre(ink));
}

TEST(PairText, RefusesDamagedFiles) {
  TRefinementPair pair = MakePair({Print(FirstMeasurement), PrintNeighbours()});
  const std::string text = Write(pair);
  // Cuts the text at each line break but the last, where nothing would be missing. The text has to
  // end in a line break: otherwise find returns npos, npos + 1 wraps to 0 and the loop goes on.
  for (std::size_t end = text.find('\n'); end + 1 < text.size(); end = text.find('\n', end + 1))
    EXPECT_FALSE(Read(text.substr(0, end))) << text.substr(0, end);
  // The first match of the left string is replaced by the right one. Index 2 is one past the end
  // of a grid with two points.
  const std::pair<std::string, std::string> damages[] = {
      {"NrIterations=2", "NrIterations=0"},
      {"NrIterations=2", "NrIterations=2000000000"},
      {"NrGridPoints_1=2", "NrGridPoints_1=2000000000"},
      {"Measured=0", "SelectedGridPointIndex_1=2\nMeasured=0"},
      {R"(Proofed_0=\ 1.0)", "Proofed_0=nan"},
      {R"(Input=\ 0)", "Input=x"},
      {R"(Target=\ 50.00000)", "Target=inf"},
      {"Action_0=-3", "Action_0="},
  };
  for (const auto& [sound, damaged] : damages) {
    std::string copy = text;
    ASSERT_NE(copy.find(sound), std::string::npos) << sound;
    EXPECT_FALSE(Read(copy.replace(copy.find(sound), sound.size(), damaged))) << damaged;
  }
  EXPECT_FALSE(Read(text, 2'000'000'000));
}

TEST(PairText, ReportsWhatWasMeasuredAndDecided) {
  EXPECT_EQ(ReportHeader("cm"),
            "        c        m       deltaE         L-in     a-in     b-in        L-out    a-out    b-out");
  // The last round has no measurement, so the row takes the colour of the one before. The ink
  // columns show the print, 60.0%, and not the input, as 128 / 255 would give 50.2%.
  const auto measured = ReportRow(MakePair({Print(FirstMeasurement), Print(Refined, std::nullopt)}), {});
  EXPECT_EQ(measured.row,
            "      0.0     60.0         2.00        50.00    -3.20     4.10        52.00    -3.20     4.10");
  EXPECT_DOUBLE_EQ(measured.difference.value(), 2);
  const auto unmeasured = ReportRow(MakePair({Print(LinkCorrected, std::nullopt)}), {});
  EXPECT_EQ(unmeasured.row, "      0.0     60.0");
  EXPECT_FALSE(unmeasured.difference);

  EXPECT_EQ(ActionText(MakePair({Refined})), "  0 128  -   0 153  - Lab refined");
  EXPECT_EQ(ActionText(MakePair({HeldBack})), "  0 128  -   0 153  - Error: Unknown action");
}

TEST(PairText, TellsHostsHowAColourGoesOn) {
  const struct {
    std::vector<RefinementAction> actions;
    RefinementStatus status;
    std::vector<RefinementStep> steps;
  } cases[] = {
      {{FirstMeasurement}, RefinementStatus::GoesOn, {}},
      {{FirstMeasurement, Refined, OnTarget},
       RefinementStatus::OnTarget,
       {RefinementStep::Refined, RefinementStep::Kept}},
      {{FirstMeasurement, OutOfGamut}, RefinementStatus::GoesOn, {RefinementStep::Failed}},
      {{FirstMeasurement, GridChart, Reverted},
       RefinementStatus::GoesOn,
       {RefinementStep::GridChart, RefinementStep::Reverted}},
  };
  // A first measurement tells no step, so there is one step fewer than rounds.
  for (const auto& [actions, status, steps] : cases) {
    std::vector<RefinementRound> rounds;
    for (const RefinementAction action : actions) rounds.push_back(Print(action));
    const auto history = GetHistory(MakePair(rounds));
    EXPECT_EQ(history.status, status);
    EXPECT_THAT(history.inputValues, ElementsAre(1, 1 - 128 / 255.0));
    std::vector<RefinementStep> told;
    for (const auto& step : history.iterations) told.push_back(step.stepKind);
    EXPECT_EQ(told, steps);
  }
  EXPECT_THAT(GetHistory(MakePair({Eclipsed})).inputValues, IsEmpty());
  RefinementRound paper = Print(OutOfGamut);
  paper.device = {1, 1};
  EXPECT_EQ(GetHistory(MakePair({paper})).status, RefinementStatus::CannotGoOn);

  // The neighbours come at index 0 because the first measurement tells no step. Their round holds
  // no measurement itself, yet a colour is told for it.
  const auto grid = GetHistory(MakePair({Print(FirstMeasurement), PrintNeighbours()})).iterations.at(0);
  EXPECT_THAT(grid.measuredLab, ElementsAre(52, -3.2, 4.1));
  EXPECT_THAT(grid.gridPoints, ElementsAre(testing::Pair(ElementsAre(0.9, 0.4), IsEmpty()),
                                           testing::Pair(ElementsAre(1, 0.45), ElementsAre(52, -3.2, 4.1))));
}

}  // namespace
