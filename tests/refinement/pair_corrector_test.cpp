/*
 * Checks how the device values of single colours are corrected from one print to the next. A pair
 * starts with the process's prediction as its target; a simulated press prints its output, and the
 * reading goes back through RefinePair, or through Record and then RefineTogether for a whole
 * chart. Each step adds a round to the pair, so the order of calls and the round numbers matter.
 * Some tests follow the mean difference over many rounds, others feed in exact offsets and check
 * the decision taken.
 */
#include "refinement/pair_corrector.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <random>

#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "support/charts.h"
#include "support/measuring.h"
#include "support/sample_library.h"
#include "tqor/library.h"
#include "tqor/process.h"

namespace {

using enum RefinementAction;

// Lab differences below this count as on target, which is why offsets such as 0.2 and 0.4 are used
// for that outcome further down.
constexpr RefinementRules kRules{.tolerance = 0.5};
constexpr auto kRefined = PairCorrector::BestPoint::refined;

class PairCorrection : public testing::Test {
 protected:
  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(SampleLibrary().string());

  // The result can be null, so the tests assert it before they use it.
  std::unique_ptr<const PairCorrector> MakeFor(std::string_view process,
                                               RefinementRules rules = kRules) const {
    return PairCorrector::Make(
        {.process = opened_->Get()->GetProcFac()->MakeProc(process), .rules = std::move(rules)});
  }
};

// What a process says of device values, and what a press makes of them.
TRefinementPair StartPair(const PairCorrector& corrector, std::vector<double> device) {
  // Target and bytes are worked out first because the device values are moved into the round at
  // the end. Input and output begin as the same bytes.
  const auto target = corrector.Predict(device).value();
  const auto bytes = InkBytes(device);
  return {bytes, bytes, target, {.device = std::move(device), .aim = target, .action = FirstMeasurement}};
}

// Judges the present outputs, not the inputs. The list must not be empty, as the sum is divided by
// its size.
double MeanDifference(const std::vector<TRefinementPair>& pairs, const MeasuredPrint& press) {
  double sum = 0;
  for (const auto& pair : pairs) sum += Distance(pair.GetTarget(), press.LabOf(pair.GetOutput()));
  return sum / static_cast<double>(pairs.size());
}

// How far the prints are off, before the first round and after each.
std::vector<double> MeanDifferences(const PairCorrector& corrector, std::vector<TRefinementPair>& pairs,
                                    MeasuredPrint& press, int rounds) {
  std::vector<double> means;
  // Round 0 is followed by 2: the first refinement leaves a pair with two entries, the starting
  // one and its first correction. For 5 rounds this makes six means and refinements numbered 0, 2,
  // 3, 4 and 5.
  for (int round = 0;; round += round == 0 ? 2 : 1) {
    means.push_back(MeanDifference(pairs, press));
    if (std::ssize(means) > rounds) return means;
    for (auto& pair : pairs) corrector.RefinePair(pair, press.Measure(pair.GetOutput()), round);
  }
}

TEST_F(PairCorrection, BringsColoursToTheirTargetsRoundAfterRound) {
  // The mean must begin above one limit and end below the other. Without the first check a press
  // that was right from the start would pass as well.
  const struct {
    const char *process, *inks;
    double before, after;
  } cases[] = {{"ISOCoated_v2_eci.icc", "cmyk", 4, 1.3}, {"Seven inks.icc", "cmykogv", 3, 1.3}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.process);
    const auto corrector = MakeFor(c.process);
    ASSERT_TRUE(corrector);
    MeasuredPrint press(Press(c.inks, {.gain = 0.08, .density = 0.95}), Scatter::usual);
    std::mt19937 random(7);
    // 3 stands for no extra ink. The number is drawn for four inks too, so both cases use the
    // random sequence in the same way.
    std::uniform_int_distribution<int> byte(0, 255), extra(3, 6);
    std::vector<TRefinementPair> pairs;
    for (int i = 0; i < 300; ++i) {
      // Values of 1 leave the extra inks unprinted at first. A draw of 4 then swaps the amounts of
      // inks 4 and 0, so that ink 0 goes unprinted; 5 pairs with 1, and 6 with 2.
      std::vector<double> device(press.InkCount(), 1.0);
      for (int ink = 0; ink < 4; ++ink) device[ink] = byte(random) / 255.0;
      // An extra ink takes the place of its complement.
      if (const int ink = extra(random); press.InkCount() > 4 && ink > 3)
        std::swap(device[ink], device[ink - 4]);
      pairs.push_back(StartPair(*corrector, std::move(device)));
    }
    const auto means = MeanDifferences(*corrector, pairs, press, 5);
    EXPECT_GT(means.front(), c.before);
    EXPECT_LT(means.back(), c.after) << testing::PrintToString(means);
  }
}

// Each print is judged as it leaves the press, which has changed since the last one was measured.
TEST_F(PairCorrection, FollowsAPressThatChanges) {
  const struct {
    const char* what;
    double once, always;  // part of the density that goes: after the third round, and after each
    int from;
    double most;  // from that round on
    bool isChart;
  } cases[] = {{"once", 0.05, 0, 7, 2, false},
               {"all the time", 0, 0.02, 3, 2, false},
               {"both, a whole chart", 0.05, 0.02, 5, 1, true}};
  const auto corrector = MakeFor("ISOCoated_v2_eci.icc");
  ASSERT_TRUE(corrector);
  for (const auto& c : cases) {
    std::mt19937 random(7);
    std::uniform_real_distribution<double> any(0.2, 1);  // solid inks could not make up for thinner ones
    std::vector<TRefinementPair> pairs;
    for (int i = 0; i < 100; ++i)
      pairs.push_back(StartPair(*corrector, {any(random), any(random), any(random), any(random)}));
    double density = 1;
    for (int print = 0; print < 10; ++print) {
      MeasuredPrint press(Press("cmyk", {.gain = 0.08, .density = density}), Scatter::usual, print);
      // The outputs were corrected for the press before its latest change, so some difference
      // remains. Earlier prints are exempt because the correction needs a few rounds to settle.
      if (print >= c.from) {
        EXPECT_LT(MeanDifference(pairs, press), c.most) << c.what << ", " << print;
      }
      // Prints 0, 1 and 2 are rounds 0, 2 and 3, up to round 10 for the last one. The final
      // evaluation below therefore is round 11.
      const int round = print == 0 ? 0 : print + 1;
      for (auto& pair : pairs) {
        const LabColour lab = press.Measure(pair.GetOutput());
        // For a chart the reading is merely noted here; the correction follows once for the whole
        // list, after the last pair has been recorded.
        c.isChart ? corrector->Record(pair, lab) : corrector->RefinePair(pair, lab, round);
      }
      if (c.isChart) corrector->RefineTogether(pairs, round);
      // In the third case print 3 multiplies the density by 0.93 and the other prints by 0.98.
      density *= 1 - c.always - (print == 3 ? c.once : 0);
    }
    // The last print stays, though earlier ones were nearer in their time.
    MeasuredPrint press(Press("cmyk", {.gain = 0.08, .density = density}), Scatter::usual);
    // EvaluatePair may return to an earlier print, whose reading dates from a denser press. The
    // margin of 0.4 shows up a return to values that no longer suit the press.
    const double before = MeanDifference(pairs, press);
    for (auto& pair : pairs) corrector->EvaluatePair(pair, press.Measure(pair.GetOutput()), 11);
    EXPECT_LT(MeanDifference(pairs, press), before + 0.4) << c.what;
  }
}

// The first sheet tells what a press is like, however far it is from its process. Later ones are of that
// press.
TEST_F(PairCorrection, TakesLaterSheetsOfTheSamePressAlone) {
  const Press::Settings dark{.gain = 0.22}, darker{.gain = 0.24, .density = 1.05},
      board{.paper = 0.35, .brown = 0.7};
  // The flag for corrected tells whether the new sheet was printed from the outputs or again from
  // the uncorrected inputs. The old chart is refused although the press is the same one.
  const struct {
    const char* what;
    Press::Settings press;
    bool isCorrected, isTaken;
  } cases[] = {{"the next day", darker, true, true},
               {"the first chart again", dark, false, false},
               {"another press", board, true, false}};
  const auto corrector = MakeFor("ISOCoated_v2_eci.icc");
  ASSERT_TRUE(corrector);
  std::vector<TRefinementPair> chart;
  for (const auto& patch : AnyPatches("cmyk", 200)) {
    std::vector<double> device;
    for (const double percent : patch) device.push_back(1 - percent / 100);
    chart.push_back(StartPair(*corrector, std::move(device)));
  }
  const auto measure = [&](std::vector<TRefinementPair>& pairs, const Press::Settings& press,
                           bool isCorrected) {
    MeasuredPrint print(Press("cmyk", press), Scatter::usual);
    for (auto& pair : pairs)
      corrector->Record(pair, print.Measure(isCorrected ? pair.GetOutput() : pair.GetInput()));
  };
  measure(chart, dark, true);
  ASSERT_EQ(corrector->RefineTogether(chart, 0).fault, "");
  for (const auto& [what, press, isCorrected, isTaken] : cases) {
    // Each case starts from its own copy of the chart as it was after the first sheet, so the
    // cases don't build on each other.
    std::vector<TRefinementPair> pairs = chart;
    measure(pairs, press, isCorrected);
    EXPECT_EQ(corrector->RefineTogether(pairs, 2).fault.empty(), isTaken) << what;
  }
}

// Of a press that runs thin, only the half of a chart with little black is measured. How much of it would
// make up for the other inks, nobody knows.
TEST_F(PairCorrection, PrintsNoAmountsOnAGuess) {
  const auto corrector = MakeFor("ISOCoated_v2_eci.icc");
  ASSERT_TRUE(corrector);
  const MeasuredPrint press(Press("cmyk", {.gain = 0.16, .density = 0.7}), Scatter::none);
  std::vector<TRefinementPair> pairs;
  // Black is given as a device value, so these are 0 and 33 percent. Nothing darker is measured,
  // and the corrector has no evidence of what more black would do on this press.
  for (const double black : {1., 0.67})
    for (const auto& percents : FullGrid(3, {0, 50, 80, 100}))
      pairs.push_back(StartPair(
          *corrector, {1 - percents[0] / 100, 1 - percents[1] / 100, 1 - percents[2] / 100, black}));
  std::vector<double> before;
  for (auto& pair : pairs) {
    const LabColour printed = press.LabOf(pair.GetOutput());
    before.push_back(Distance(pair.GetTarget(), printed));
    corrector->Record(pair, printed);
  }
  corrector->RefineTogether(pairs, 0);
  // Each pair is checked by itself, as a mean could hide a single colour spoilt by too much black.
  // The thin press can't reach many targets, so the test asks just that none gets worse by 1 or
  // more.
  for (std::size_t i = 0; i < pairs.size(); ++i)
    EXPECT_LT(Distance(pairs[i].GetTarget(), press.LabOf(pairs[i].GetOutput())), before[i] + 1)
        << testing::PrintToString(pairs[i].GetInput()) << testing::PrintToString(pairs[i].GetOutput());
}

// As far from the target as the offset tells.
LabColour Off(const TRefinementPair& pair, const LabColour& offset) {
  // Readings made this way are exact, so a decision depends on the offset alone. A value that is
  // no number passes through into the reading.
  LabColour lab = pair.GetTarget();
  for (int i = 0; i < 3; ++i) lab[i] += offset[i];
  return lab;
}

TEST_F(PairCorrection, DecidesByWhatTheLastStepBrought) {
  const auto corrector = MakeFor("ISOCoated_v2_eci.icc");
  ASSERT_TRUE(corrector);
  const double nan = std::numeric_limits<double>::quiet_NaN();
  // The first offset is fed in at round 0 and the second at round 2, whose decision is checked.
  // What is still off names the action: lightness alone, colour alone, or both. 0.2 and 0.2 make a
  // difference of about 0.28, which is within the tolerance.
  const struct {
    const char* what;
    LabColour first, second;  // what is measured, as offsets from the target
    RefinementAction decision;
  } cases[] = {{"nearer", {8, 0, 0}, {4, 0, 0}, RefinedLightness},
               {"nearer, in colour", {8, 6, 0}, {0, 3, 0}, RefinedChroma},
               {"as far", {4, 4, 0}, {4, 4, 0}, Refined},
               {"there", {4, 4, 0}, {0.2, 0.2, 0}, OnTarget},
               {"farther", {4, 0, 0}, {5, 0, 0}, RefinedLightness},
               {"no number", {4, 0, 0}, {nan, 0, 0}, None}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    auto pair = StartPair(*corrector, {0.5, 0.5, 0.5, 0.8});
    corrector->RefinePair(pair, Off(pair, c.first), 0);
    EXPECT_EQ(corrector->RefinePair(pair, Off(pair, c.second), 2), c.decision);
    // A reading that is no number adds no round, so the pair keeps the two entries it had. Even a
    // colour on target gets its third.
    EXPECT_EQ(pair.GetRounds().size(), c.decision == None ? 2 : 3);
  }
}

TEST_F(PairCorrection, JudgesTheLastPrintWithoutANewCorrection) {
  const auto corrector = MakeFor("ISOCoated_v2_eci.icc");
  ASSERT_TRUE(corrector);
  // The print before was 4 off. An equal or smaller distance keeps the present values and a larger
  // one goes back; -8 shows that the distance counts, not its direction.
  const struct {
    double lightness;  // off, after 4 before
    RefinementAction decision;
  } cases[] = {{0.4, OnTarget}, {3, Kept}, {4, Kept}, {8, Reverted}, {-8, Reverted}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.lightness);
    auto pair = StartPair(*corrector, {0.5, 0.5, 0.5, 0.8});
    // Copied, since the next call adds a round and the last one is then another.
    const std::vector<double> first = pair.GetLast().device;
    corrector->RefinePair(pair, Off(pair, {4, 0, 0}), 0);
    const std::vector<double> second = pair.GetLast().device;
    EXPECT_EQ(corrector->EvaluatePair(pair, Off(pair, {c.lightness, 0, 0}), 2), c.decision);
    EXPECT_EQ(pair.GetLast().device, c.decision == Reverted ? first : second);
  }
}

TEST_F(PairCorrection, GoesOnFromTheBestNeighbourOrBackToTheBestPrint) {
  const auto corrector = MakeFor("ISOCoated_v2_eci.icc");
  ASSERT_TRUE(corrector);
  // A neighbour must beat the last measured print to be used. At 6 it is the best of the
  // neighbours but worse than 4, so the pair goes back; at 3 the correction goes on from it.
  const struct {
    double second;  // how far the second neighbour is off; the others are 8, the last print was 4
    RefinementAction decision;
  } cases[] = {{6, Reverted}, {3, RefinedLightness}, {0.2, OnTarget}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.second);
    auto pair = StartPair(*corrector, {0.5, 0.5, 0.5, 0.8});
    corrector->RefinePair(pair, Off(pair, {7, 0, 0}), 0);
    corrector->RefinePair(pair, Off(pair, {4, 0, 0}), 2);
    // Entry 1 holds the values whose print was 4 off. Entry 2 is the proposal made from that
    // reading, and the grid is laid around it.
    const std::vector<double> best = pair.GetRounds()[1].device;
    ASSERT_EQ(pair.GenerateGridChartAround(5, {}, kRules), 0);
    std::vector<LabColour> labs(pair.GetLast().grid->points.size(), Off(pair, {8, 0, 0}));
    // One reading for a grid of several points is refused, and the pair must stay as it was,
    // because the same round is processed in full right after.
    EXPECT_FALSE(corrector->ProcessPoints(pair, std::span(labs).first(1), 3, kRefined)) << "too few";
    labs[1] = Off(pair, {c.second, 0, 0});
    EXPECT_EQ(corrector->ProcessPoints(pair, labs, 3, kRefined), c.decision);
    // The best neighbour is noted in the grid even if the pair returns to an older print.
    EXPECT_EQ(pair.GetRounds()[2].grid->selected, 1);
    if (c.decision == Reverted) {
      EXPECT_EQ(pair.GetLast().device, best);
    }
  }
}

TEST_F(PairCorrection, RefinesAColourOnceInARound) {
  const auto corrector = MakeFor("ISOCoated_v2_eci.icc");
  ASSERT_TRUE(corrector);
  auto pair = StartPair(*corrector, {0.5, 0.5, 0.5, 0.8});
  corrector->RefinePair(pair, Off(pair, {6, 0, 0}), 0);
  corrector->RefinePair(pair, Off(pair, {4, 0, 0}), 2);
  // The second reading would call for another step, but round 2 is done. Both calls have to report
  // that and leave the three entries alone.
  EXPECT_EQ(corrector->RefinePair(pair, Off(pair, {2, 0, 0}), 2), AlreadyRefined);
  EXPECT_EQ(corrector->EvaluatePair(pair, Off(pair, {2, 0, 0}), 2), AlreadyRefined);
  EXPECT_EQ(pair.GetRounds().size(), 3);
}

TEST_F(PairCorrection, LeavesBlackWhereOtherInksCorrectTheColour) {
  const auto corrector = MakeFor("ISOCoated_v2_eci.icc");
  ASSERT_TRUE(corrector);
  // Too dark a colour is lightened through the other inks if there are any. With black alone it is
  // black that must give way, and with no ink at all nothing can be taken off, so the target is
  // out of gamut.
  const struct {
    const char* what;
    std::vector<double> device;
    LabColour measured;
    RefinementAction decision;
    bool keepsBlack;
  } cases[] = {{"too dark", {0.5, 0.5, 0.5, 0.7}, {-4, 2, 0}, Refined, true},
               {"too dark, of black alone", {1, 1, 1, 0.5}, {-4, 0, 0}, RefinedLightness, false},
               {"too dark, without ink", {1, 1, 1, 1}, {-4, 0, 0}, OutOfGamut, true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    auto pair = StartPair(*corrector, c.device);
    EXPECT_EQ(corrector->RefinePair(pair, Off(pair, c.measured), 0), c.decision);
    // The limit is little more than one byte step of 1/255, so rounding isn't taken for a change
    // of black.
    const double change = pair.GetLast().device[3] - c.device[3];
    EXPECT_EQ(std::abs(change) < 0.005, c.keepsBlack) << change;
  }
}

TEST_F(PairCorrection, BringsInFurtherInksAsThePolicyAllows) {
  // With a tolerance of 1 the four process inks can't come near enough and orange joins; with 100
  // they are good enough without it.
  const struct {
    TQor::CmykPolicy policy;
    double tolerance;
    bool usesOrange;
  } cases[] = {{TQor::CmykPolicy::Off, 0, true},
               {TQor::CmykPolicy::Always, 0, false},
               {TQor::CmykPolicy::WithinTolerance, 1, true},
               {TQor::CmykPolicy::WithinTolerance, 100, false}};
  for (const auto& c : cases) {
    const auto corrector =
        PairCorrector::Make({.process = opened_->Get()->GetProcFac()->MakeProc("Seven inks.icc"),
                             .rules = {.tolerance = 0.5, .cmykPolicy = c.policy},
                             .cmykTolerance = c.tolerance});
    ASSERT_TRUE(corrector);
    // Magenta and yellow can't be purer.
    auto pair = StartPair(*corrector, {1, 0.2, 0, 1, 1, 1, 1});
    // The reading is far less colourful than the target. Yellow is solid already, so purity has to
    // come from elsewhere; a device value below 1 for ink 4 shows that it is printed.
    corrector->RefinePair(pair, Off(pair, {-3, -10, -12}), 0);
    EXPECT_EQ(pair.GetLast().device[4] < 1, c.usesOrange)
        << static_cast<int>(c.policy) << ", " << c.tolerance;
  }
}

// They would not print between the colours beside this one.
TEST_F(PairCorrection, BringsInNoInkThatTheColourCanDoWithout) {
  const auto corrector = MakeFor("Seven inks.icc");
  ASSERT_TRUE(corrector);
  // Sixteen builds of magenta and yellow, with room left in both inks. The small correction must
  // keep ink 4 at exactly 1, not merely close to it.
  for (const double magenta : {0.2, 0.4, 0.6, 0.8})
    for (const double yellow : {0.2, 0.4, 0.6, 0.8}) {
      auto pair = StartPair(*corrector, {1, magenta, yellow, 1, 1, 1, 1});
      corrector->RefinePair(pair, Off(pair, {-2, 3, 2}), 0);
      EXPECT_EQ(pair.GetLast().device[4], 1) << magenta << ", " << yellow;
    }
}

// As profiles propose them for spot colours.
TEST_F(PairCorrection, CorrectsBuildsOfMoreInksThanChartsPrintTogether) {
  const auto corrector = MakeFor("Seven inks.icc");
  ASSERT_TRUE(corrector);
  MeasuredPrint press(Press("cmykogv", {.gain = 0.08, .density = 0.95}), Scatter::none);
  // Both builds print six of the seven inks. The press has no scatter here, which permits a limit
  // as low as 0.6 after four corrections.
  std::vector pairs{StartPair(*corrector, {0.4, 0.85, 0.2, 0.6, 0.9, 0.45, 1}),
                    StartPair(*corrector, {0.45, 0.4, 0.9, 0.85, 1, 0.95, 0.8})};
  const auto differences = MeanDifferences(*corrector, pairs, press, 4);
  EXPECT_GT(differences.front(), 3);
  EXPECT_LT(differences.back(), 0.6);
}

// Thinner inks can't print it as the process says: others join, black changes, or an extra ink goes again.
TEST_F(PairCorrection, LeavesNoColourFarOffThatThePressCanPrint) {
  using Bytes = std::vector<std::uint8_t>;
  const auto inks = TQor_ProcGetInks(TQor_ProcDBNew(opened_, "Seven inks.icc"));
  // A second process made from the same inks, so that the cases don't depend on the profile alone.
  const auto ofInks = TQor_ProcNew(opened_, inks, 3, "Press", nullptr, 0, nullptr, true);
  const struct {
    std::shared_ptr<TProc> process;
    Bytes colour;
    double gain, solid;
  } cases[] = {
      {opened_->Get()->GetProcFac()->MakeProc("Seven inks.icc"), {179, 179, 0, 102, 0, 0, 179}, 0.2, 0.93},
      {ofInks, {0, 0, 179, 255, 0, 0, 0}, 0.1, 0.93},
      {ofInks, {0, 102, 0, 255, 0, 0, 0}, 0.1, 0.93},
      {ofInks, {255, 0, 179, 0, 0, 0, 0}, 0.1, 0.93}};
  for (const auto& [process, colour, gain, solid] : cases) {
    const auto corrector = PairCorrector::Make({.process = process, .rules = kRules});
    ASSERT_TRUE(corrector);
    // The press is the process itself, fed with altered amounts. Half an ink with a gain of 0.2
    // becomes 0.5 + 4 * 0.2 * 0.25 = 0.7, and a solid of 0.93 turns that into 0.651, or a device
    // value of 0.349. Full ink still leaves 0.07, which is why other inks have to help.
    const auto print = [&](const Bytes& bytes) {
      std::vector<double> device;
      for (const std::uint8_t byte : bytes) {
        const double ink = byte / 255.0;
        device.push_back(std::max(0.0, 1 - solid * (ink + 4 * gain * ink * (1 - ink))));
      }
      return corrector->Predict(device).value();
    };
    TRefinementPair pair = StartPair(*corrector, DeviceValues(colour));
    // Six corrections, with 1 left out of the numbering as above. The limit holds for each colour
    // and not for a mean, so one that gets stuck is noticed.
    for (const int round : {0, 2, 3, 4, 5, 6}) corrector->RefinePair(pair, print(pair.GetOutput()), round);
    EXPECT_LT(Distance(print(pair.GetOutput()), pair.GetTarget()), 2) << testing::PrintToString(colour);
  }
}

}  // namespace
