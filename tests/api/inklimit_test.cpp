/*
 * Takes modelled presses through the three steps of an ink limitation: cut-offs for single inks,
 * curves for tones, a total for all inks. For a step a test asks the library for a chart, sends
 * its patches through the limits found so far, computes the colours the press would give and hands
 * them back as measurements. Later steps build on earlier ones, so most tests keep the order of
 * kSteps. Other tests enter values directly, and check refusals, reverting, storing, image
 * conversion, a change during a running conversion, and the log.
 */
#include <gmock/gmock.h>

#include <array>
#include <atomic>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <limits>
#include <random>
#include <thread>

#include "devicelink/link_pixels.h"
#include "inklimit/printed_chart.h"
#include "platform/files/files.h"
#include "support/library_tree.h"
#include "support/sample_library.h"
#include "tqor/cgats.h"
#include "tqor/inklimit.h"
#include "tqor/messages.h"

// How a host finds the limits of a press, through exported functions alone.

namespace {

using QorInkLimit::Step;
using TQor::InkSet;
using Limit = std::shared_ptr<TInkLimit>;
using Chart = std::shared_ptr<TCgats>;
using testing::ElementsAre;
using testing::MatchesRegex;

// In the order they have to be done. The loops below rely on it, because each chart is printed
// through the limits of the steps before it.
constexpr Step kSteps[] = {Step::SingleInks, Step::Tones, Step::TotalInk};

// The library is opened once for the whole suite and shared. Each test makes its own limits, so no
// test sees the steps another has done.
class InkLimitSteps : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    library_ = TQor_Init(SampleLibrary().string());
    // The second callback receives failures. Many tests provoke refusals on purpose, and this one
    // drops their text.
    TQorIL_SetLogCallBacks(nullptr, [](const char*) {});
  }
  static void TearDownTestSuite() {
    TQorIL_SetLogCallBacks(nullptr, nullptr);
    library_.reset();
  }

  // Percent of each ink as it is printed with the steps done so far.
  static std::vector<double> Through(const Limit& limit, const std::vector<double>& patch) {
    std::vector<double> printed = patch;
    // Converting is refused until the first step is done, so a new limit has to pass the patch on
    // unchanged here.
    if (TQorIL_InkLimitGetCurrentStep(limit) == Step::None) return printed;
    // Both ranges run from 0 to 100, so amounts go in and come out as percent of ink, with 0 for
    // none.
    TQorIL_InkLimitConvertSample(limit, patch.data(), printed.data(), 0, 100, 0, 100, -1);
    return printed;
  }

  // Prints the chart of a step and measures it.
  static Chart Print(const Press& press, const Limit& limit, Step step, int group = 0,
                     const Measuring& measuring = {}) {
    // One group of a step is expected to be exactly one chart. The exception ends the test, where
    // a failed EXPECT would go on to use a missing chart.
    const auto charts = TQorIL_GetDevCoord(limit, step, group);
    if (charts.size() != 1 || !charts[0]) throw std::runtime_error("no chart");
    Patches patches, printed;
    for (int sample = 0; sample < charts[0]->GetNrSamples(); ++sample) {
      const auto amounts = charts[0]->GetCoordinates(sample);
      patches.emplace_back(amounts.begin(), amounts.end());
      // What reaches the paper is the patch after the limits so far. Without this the tone chart
      // would show the press as it was before its single inks were cut.
      printed.push_back(Through(limit, patches.back()));
    }
    auto measured = Measure(press, printed, measuring);
    // The chart is labelled with the amounts the library asked for, not with those printed. The
    // library thus learns which colour its own coordinates lead to under the present limits.
    measured.device = patches;
    return std::make_shared<TCgats>(measured);
  }

  static std::vector<double> Values(const Limit& limit, Step step) {
    std::vector<double> values;
    // A refusal is only recorded as a failure and the test goes on. Callers that index the result
    // depend on the step having been done.
    EXPECT_EQ(TQorIL_GetValues(limit, step, values), 0);
    return values;
  }

  static inline std::shared_ptr<TQorLibrary> library_;
};

// How far the tones of an ink are from rising evenly, as a share of the solid.
double Unevenness(const Press& press, const std::function<std::vector<double>(std::vector<double>)>& print,
                  int ink) {
  // Colour distance in Lab between the paper and one ink at the given percent, after it has gone
  // through print.
  const auto distance = [&](double percent) {
    std::vector<double> patch(press.InkCount(), 0.0), device(press.InkCount(), 1.0);
    // Device amounts run the other way from percent: 1 is no ink and 0 is solid, so 40 percent
    // becomes 0.6. The paper has to be taken while device still holds only ones, as it is
    // overwritten below.
    const auto paper = press.Lab(device);
    patch[ink] = percent;
    const auto printed = print(patch);
    std::ranges::transform(printed, device.begin(), [](double amount) { return 1 - amount / 100; });
    const auto lab = press.Lab(device);
    return std::hypot(lab[0] - paper[0], lab[1] - paper[1], lab[2] - paper[2]);
  };
  // Looks at every fifth percent and keeps the largest error. If 50 percent already lies 0.65 of
  // the way from paper to solid, the error there is 0.15.
  double worst = 0;
  for (int percent = 0; percent <= 100; percent += 5)
    worst = std::max(worst, std::abs(distance(percent) / distance(100) - percent / 100.));
  return worst;
}

// Does all steps on a press whose cyan and black stop gaining early, with clean and with scattered
// measurements. Ten seeds each make sure that the result doesn't hang on one lucky set of errors.
TEST_F(InkLimitSteps, FindTheLimitsOfAPressAndMakeItsTonesEven) {
  const Press press("cmyk", {.gain = 0.15, .mostOfInk = {{'c', 0.85}, {'k', 0.95}}});
  // Scattered measurements may leave the tones less even, so they get a wider bound than exact
  // ones. The last case repeats the second with 36 wavelengths.
  const struct {
    Scatter::Amount scatter;
    double worst;
    int wavelengths;
  } cases[] = {{Scatter::none, 0.025, 0}, {Scatter::usual, 0.06, 0}, {Scatter::usual, 0.06, 36}};
  for (const auto& [scatter, worst, wavelengths] : cases)
    for (unsigned seed = 1; seed <= 10; ++seed) {
      // A new limit for each seed, as a chart printed through the limits of the seed before would
      // measure something else.
      const Limit limit = TQorIL_InkLimitNew(library_, InkSet::CMYK);
      ASSERT_TRUE(limit);
      for (const Step step : kSteps) {
        const auto chart =
            Print(press, limit, step, 0, {.wavelengths = wavelengths, .scatter = scatter, .seed = seed});
        ASSERT_EQ(TQorIL_SetValuesFromCgats(limit, step, chart, 0, false), 0);
        EXPECT_EQ(TQorIL_InkLimitGetCurrentStep(limit), step);
      }
      EXPECT_EQ(TQorIL_InkLimitIsComplete(limit), 1);
      // Cut-offs are kept as the share taken away, not the share left. Cyan that is useful up to
      // 0.85 gives about 0.15, and black up to 0.95 about 0.05.
      const auto cutOff = Values(limit, Step::SingleInks);
      EXPECT_NEAR(cutOff[0], 0.15, 0.1);
      EXPECT_NEAR(cutOff[3], 0.05, 0.1);
      // This press is given no most for all inks together, so the total stays at four solids, 400,
      // and the second value at 200.
      EXPECT_THAT(Values(limit, Step::TotalInk), ElementsAre(400, 200));
      for (int ink = 0; ink < 4; ++ink)
        EXPECT_LT(Unevenness(
                      press, [&](const auto& patch) { return Through(limit, patch); }, ink),
                  worst)
            << scatter << ' ' << seed << ' ' << ink;
    }
  // The same press printed as it is must be clearly uneven. Otherwise the bounds above would hold
  // without the curves doing anything.
  EXPECT_GT(Unevenness(press, std::identity(), 0), 0.1) << "without a limitation";
}

// With seven inks the chart for the total comes in four groups. All can be handed in, but only
// group 0 sets the limit and finishes the step.
TEST_F(InkLimitSteps, OnlyTheFirstGroupOfInksTellsTheTotal) {
  const Press press("cmykogv", {.gain = 0.15, .mostInk = 3.2});
  const Limit limit = TQorIL_InkLimitNew(library_, InkSet::CMYKOGV);
  ASSERT_TRUE(limit);
  for (const Step step : {Step::SingleInks, Step::Tones})
    ASSERT_EQ(TQorIL_SetValuesFromCgats(limit, step, Print(press, limit, step), 0, false), 0);
  int groups, width, levels, blackLevels, seriesLength, one;
  EXPECT_EQ(TQorIL_GetTotalInkLimitFormat(limit, &groups, &width, &levels, &blackLevels, &seriesLength, &one),
            0);
  EXPECT_THAT((std::array{groups, width, levels, blackLevels, seriesLength, one}),
              ElementsAre(4, 4, 13, 3, 15, 1));

  // All groups are printed before one is handed in, so that none of them goes through a total that
  // is already set.
  std::vector<Chart> charts;
  for (int group = 0; group < groups; ++group) charts.push_back(Print(press, limit, Step::TotalInk, group));
  // These groups are accepted, yet the current step stays at Tones however many of them have
  // arrived.
  for (const int group : {3, 1, 2}) {
    EXPECT_EQ(TQorIL_SetValuesFromCgats(limit, Step::TotalInk, charts[group], group, false), 0);
    EXPECT_EQ(TQorIL_InkLimitGetCurrentStep(limit), Step::Tones);
  }
  EXPECT_EQ(TQorIL_SetValuesFromCgats(limit, Step::TotalInk, charts[0], 0, false), 0);
  EXPECT_EQ(TQorIL_InkLimitIsComplete(limit), 1);
  const double total = Values(limit, Step::TotalInk)[0];
  // The press takes 3.2 solids, or 320 percent, and a result from 320 to 360 passes.
  EXPECT_NEAR(total, 340, 20);
  // Measurements of a group that doesn't decide the total are kept all the same.
  EXPECT_TRUE(TQorIL_GetMeasuredLab(limit, Step::TotalInk, 3));
  EXPECT_EQ(TQorIL_InkLimitGetVersionNumber(limit), 6);
}

TEST_F(InkLimitSteps, RefusedValuesLeaveEverythingAsItWas) {
  const Press press("cmyk", {.gain = 0.15, .mostOfInk = {{'c', 0.85}}, .mostInk = 3.2});
  const Limit limit = TQorIL_InkLimitNew(library_, InkSet::CMYK);
  // All that a refused call could disturb: version, step, the values of each step, whether it has
  // measurements, and one patch as converted. The result of TQorIL_GetValues is ignored, since
  // steps not yet done have no values to give.
  const auto state = [&] {
    std::vector<double> all{double(TQorIL_InkLimitGetVersionNumber(limit)),
                            double(TQorIL_InkLimitGetCurrentStep(limit))};
    for (const Step step : kSteps) {
      std::vector<double> values;
      TQorIL_GetValues(limit, step, values);
      all.insert(all.end(), values.begin(), values.end());
      all.push_back(TQorIL_GetMeasuredLab(limit, step, 0) != nullptr);
    }
    for (const double value : Through(limit, {90, 80, 70, 60})) all.push_back(value);
    return all;
  };

  constexpr double kNoNumber = std::numeric_limits<double>::quiet_NaN();
  // Runs at four stages, before the first step and after each one, because a refusal has more to
  // damage the more has been done.
  const auto refusesAll = [&] {
    const auto before = state();
    for (const Step step : kSteps) {
      // The chart as the library gives it out has ink amounts but no measured colours, so it can't
      // serve as a measurement.
      const Chart unmeasured = TQorIL_GetDevCoord(limit, step, 0)[0];
      EXPECT_EQ(TQorIL_SetValuesFromCgats(limit, step, unmeasured, 0, false), -1);
      EXPECT_EQ(TQorIL_SetValuesFromCgats(limit, step, nullptr, 0, false), -1);
    }
    // Properly measured, but for another step. Its patches are not those of the total, whichever
    // group is claimed.
    const Chart ramps = Print(press, limit, Step::SingleInks);
    for (const int group : {0, 1, -1})
      EXPECT_EQ(TQorIL_SetValuesFromCgats(limit, Step::TotalInk, ramps, group, false), -1) << group;
    // In turn: a value too few for four inks, one above 100, one that is no number, no total at
    // all, a negative total, a total that is no number, and a good total with a bad second value.
    // The last must not be taken by halves.
    const struct {
      Step step;
      std::vector<double> values;
    } cases[] = {{Step::SingleInks, {90, 90, 90}},
                 {Step::SingleInks, {90, 90, 90, 101}},
                 {Step::SingleInks, {90, 90, 90, kNoNumber}},
                 {Step::TotalInk, {}},
                 {Step::TotalInk, {-1}},
                 {Step::TotalInk, {kNoNumber}},
                 {Step::TotalInk, {300, -1}}};
    for (const auto& [step, values] : cases)
      EXPECT_EQ(TQorIL_SetValuesFromVisual(limit, step, values), -1) << testing::PrintToString(values);
    for (const double white : {-1., 101., kNoNumber})
      EXPECT_EQ(TQorIL_SetValueForWhite(limit, white), -1) << white;
    // Numbers that are no step to go back to. This call answers 1, not the -1 of the others, and
    // still changes nothing.
    for (const int step : {-1, 4, 5}) EXPECT_EQ(TQorIL_InkLimitRevert(limit, Step(step)), 1) << step;
    // A NaN is unequal even to itself, so one that slipped into the state would fail here too.
    EXPECT_EQ(state(), before);
  };
  refusesAll();
  for (const Step step : kSteps) {
    ASSERT_EQ(TQorIL_SetValuesFromCgats(limit, step, Print(press, limit, step), 0, false), 0);
    refusesAll();
  }
}

// Charts for later steps can be had from a new limit, but neither measurements nor chosen values
// for them are taken before the single inks are done, and no colour is converted.
TEST_F(InkLimitSteps, NeedTheFirstOne) {
  const Limit limit = TQorIL_InkLimitNew(library_, InkSet::CMYK);
  const Press press;
  for (const Step step : {Step::Tones, Step::TotalInk})
    EXPECT_EQ(TQorIL_SetValuesFromCgats(limit, step, Print(press, limit, step), 0, false), -1);
  EXPECT_EQ(TQorIL_SetValuesFromVisual(limit, Step::TotalInk, {300}), -1);
  const double in[4]{};
  double out[4];
  EXPECT_EQ(TQorIL_InkLimitConvertSample(limit, in, out, 0, 1, 0, 1, -1), -1);
}

// Reverting to a step and doing it again differ: both drop the results of later steps, but only
// the first keeps their measurements.
TEST_F(InkLimitSteps, TakeBackThoseBehindThem) {
  const Press press("cmyk", {.gain = 0.15});
  const Limit limit = TQorIL_InkLimitNew(library_, InkSet::CMYK);
  const auto doAll = [&] {
    for (const Step step : kSteps)
      ASSERT_EQ(TQorIL_SetValuesFromCgats(limit, step, Print(press, limit, step), 0, false), 0);
  };
  std::vector<double> values;

  doAll();
  // The step named is kept and those after it are undone, so the tones have no values any more.
  EXPECT_EQ(TQorIL_InkLimitRevert(limit, Step::SingleInks), 0);
  EXPECT_EQ(TQorIL_GetValues(limit, Step::Tones, values), -1);
  EXPECT_EQ(Through(limit, {50, 0, 0, 0})[0], 50);
  // The total is accepted straight after the single inks, as the tones may be left out. It must
  // not bring back the curves that were reverted.
  EXPECT_EQ(TQorIL_SetValuesFromVisual(limit, Step::TotalInk, {300}), 0);
  EXPECT_EQ(Through(limit, {50, 0, 0, 0})[0], 50) << "the curves came back";
  EXPECT_TRUE(TQorIL_GetMeasuredLab(limit, Step::Tones, 0)) << "to be used again";

  doAll();
  // New cut-offs change what every later chart would print, so the old measurements of the tones
  // no longer fit and are dropped.
  EXPECT_EQ(TQorIL_SetValuesFromVisual(limit, Step::SingleInks, {100, 100, 100, 100}), 0);
  EXPECT_EQ(TQorIL_InkLimitGetCurrentStep(limit), Step::SingleInks);
  EXPECT_FALSE(TQorIL_GetMeasuredLab(limit, Step::Tones, 0)) << "measured with other limits";
}

TEST_F(InkLimitSteps, TakeWhatPeopleChoose) {
  const Limit limit = TQorIL_InkLimitNew(library_, InkSet::CMYK);
  ASSERT_EQ(TQorIL_SetValuesFromVisual(limit, Step::SingleInks, {90, 100, 100, 100}), 0);
  // People choose what is left and the library keeps what is cut: 90 becomes 1 - 0.9, or 0.1 but
  // for rounding, hence DoubleEq.
  EXPECT_THAT(Values(limit, Step::SingleInks), ElementsAre(testing::DoubleEq(0.1), 0, 0, 0));
  // Tones can't be chosen by eye. The call succeeds without effect, and the current step doesn't
  // move.
  EXPECT_EQ(TQorIL_SetValuesFromVisual(limit, Step::Tones, {1}), 0);
  EXPECT_EQ(TQorIL_InkLimitGetCurrentStep(limit), Step::SingleInks);
  const struct {
    std::vector<double> chosen;
    double total, secondaries;
  } cases[] = {{{300}, 300, 200}, {{320, 170}, 320, 170}, {{450, 250}, 400, 200}};
  for (const auto& [chosen, total, secondaries] : cases) {
    EXPECT_EQ(TQorIL_SetValuesFromVisual(limit, Step::TotalInk, chosen), 0);
    EXPECT_THAT(Values(limit, Step::TotalInk), ElementsAre(total, secondaries));
  }
}

// The version is that of the newest rule a limit makes use of. Seven inks alone need 5, and a
// cut-off of 80 for the fifth ink raises that to 6; cutting black needs 6 even with four inks.
TEST_F(InkLimitSteps, RaiseTheVersionForRulesThatOlderProgramsLack) {
  const struct {
    const char* what;
    InkSet inkSet;
    std::vector<double> singleLimits;
    double white, total;
    int version;
  } cases[] = {{"nothing", InkSet::CMYK, {100, 100, 100, 100}, 100, 300, 1},
               {"a limit for a colour", InkSet::CMYK, {90, 100, 100, 100}, 100, 300, 3},
               {"white", InkSet::CMYK, {100, 100, 100, 100}, 99.5, 300, 4},
               {"seven inks", InkSet::CMYKOGV, {100, 100, 100, 100, 100, 100, 100}, 100, 300, 5},
               {"a limit for an extra ink", InkSet::CMYKOGV, {100, 100, 100, 100, 80, 100, 100}, 100, 300, 6},
               {"a limit for black", InkSet::CMYK, {100, 100, 100, 90}, 100, 300, 6}};
  // White is set between the two steps in each case, and 100 for it counts as no limit. Half a
  // percent less is enough to raise the version.
  for (const auto& [what, inkSet, singleLimits, white, total, version] : cases) {
    const Limit limit = TQorIL_InkLimitNew(library_, inkSet);
    EXPECT_EQ(TQorIL_SetValuesFromVisual(limit, Step::SingleInks, singleLimits), 0);
    EXPECT_EQ(TQorIL_SetValueForWhite(limit, white), 0);
    EXPECT_EQ(TQorIL_SetValuesFromVisual(limit, Step::TotalInk, {total}), 0);
    EXPECT_EQ(TQorIL_InkLimitGetVersionNumber(limit), version) << what;
  }
}

// Being supported and being possible to make are separate answers. CMYKG can be made though it is
// not supported: it has ramps for single inks, but no charts to judge the total by eye.
TEST_F(InkLimitSteps, HaveChartsForTheirInks) {
  const struct {
    InkSet inkSet;
    bool isSupported, canBeMade;
    std::size_t chartsForEye;
  } cases[] = {{InkSet::CMYK, true, true, 1},      {InkSet::CMYKO, true, true, 1},
               {InkSet::CMYKOG, true, true, 2},    {InkSet::IndiChromePlus, true, true, 1},
               {InkSet::CMYKG, false, true, 0},    {InkSet::CMY, false, false, 0},
               {InkSet::Unknown, false, false, 0}, {InkSet(99), false, false, 0}};
  for (const auto& [inkSet, isSupported, canBeMade, chartsForEye] : cases) {
    const int number = static_cast<int>(inkSet);
    EXPECT_EQ(TQorIL_IsInkSetSupported(library_, inkSet, true), isSupported) << number;
    const Limit limit = TQorIL_InkLimitNew(library_, inkSet);
    ASSERT_EQ(limit != nullptr, canBeMade) << number;
    // Sets that can't be made give no limit, and there is nothing more to ask of them.
    if (!limit) continue;
    EXPECT_EQ(TQorIL_GetDevCoordForVisual(limit, Step::TotalInk).size(), chartsForEye) << number;
    const auto ramps = TQorIL_GetDevCoordForVisual(limit, Step::SingleInks);
    ASSERT_TRUE(ramps.size() == 1 && ramps[0]);
  }
}

TEST_F(InkLimitSteps, HaveNoChartsInALibraryWithoutThem) {
  const LibraryTree tree;
  const Limit limit = TQorIL_InkLimitNew(tree.Open(), InkSet::CMYK);
  // Takes away what opening the library and making the limit may have left, so that the messages
  // read below come from asking for charts.
  TQor_TakeMessages();
  for (const Step step : kSteps) {
    EXPECT_TRUE(TQorIL_GetDevCoord(limit, step).empty());
    EXPECT_THAT(TQor_TakeMessages(), testing::HasSubstr("r/inklimit/reference"));
  }
}

// Hands in the same measurements twice, the second time with the columns in another order. Cyan
// alone has an early limit, so columns mixed up would make the two limits differ.
TEST_F(InkLimitSteps, FindTheInksOfAChartByTheirNames) {
  const Press press("cmyk", {.gain = 0.15, .mostOfInk = {{'c', 0.7}}});
  const auto measure = [&](const Limit& limit, std::string_view inks) {
    for (const Step step : {Step::SingleInks, Step::Tones}) {
      const Chart chart = Print(press, limit, step);
      TCgats::Lists lists{.inks = std::string(inks)};
      for (int sample = 0; sample < chart->GetNrSamples(); ++sample) {
        const auto amounts = chart->GetCoordinates(sample), lab = chart->GetLab(sample);
        auto& row = lists.device.emplace_back();
        // Looks up where each ink stands in the chart. For "kymc" the columns 3, 2, 1, 0 are
        // taken, while the colour of the row stays the same.
        for (const char ink : inks) row.push_back(amounts[std::string_view("cmyk").find(ink)]);
        lists.lab.emplace_back(lab.begin(), lab.end());
      }
      EXPECT_EQ(TQorIL_SetValuesFromCgats(limit, step, std::make_shared<TCgats>(lists), 0, false), 0);
    }
  };
  const Limit inOrder = TQorIL_InkLimitNew(library_, InkSet::CMYK),
              inAnother = TQorIL_InkLimitNew(library_, InkSet::CMYK);
  measure(inOrder, "cmyk");
  measure(inAnother, "kymc");
  EXPECT_TRUE(TQorIL_InkLimitEquals(inOrder, inAnother));
}

// The chart was made for orange but printed on a press with red. With true the limit tells the
// inks of the measurements, or its own as long as there are none; with false it tells its own.
TEST_F(InkLimitSteps, TellTheInksThatWereMeasured) {
  const Limit limit = TQorIL_InkLimitNew(library_, InkSet::CMYKO);
  EXPECT_EQ(TQorIL_InkLimitGetInkSetNumber(limit, true), InkSet::CMYKO);
  const Press press("cmykr");
  ASSERT_EQ(
      TQorIL_SetValuesFromCgats(limit, Step::SingleInks, Print(press, limit, Step::SingleInks), 0, false), 0);
  EXPECT_EQ(TQorIL_InkLimitGetInkSetNumber(limit, true), InkSet::CMYKR);
  EXPECT_EQ(TQorIL_InkLimitGetInkSetNumber(limit, false), InkSet::CMYKO);
}

// Another one opens the library anew and reads what was stored.
TEST_F(InkLimitSteps, GiveTheSameBytesInOtherPrograms) {
  // Saving writes to the library, so this test works on a copy and leaves the shared one alone.
  const SampleCopy sample;
  const auto openAnew = [&] { return TQor_Init(sample.root.string(), "", nullptr, false, true); };
  const struct {
    const char* inks;
    InkSet inkSet;
  } cases[] = {{"cmyk", InkSet::CMYK}, {"cmyko", InkSet::CMYKO}, {"cmykogv", InkSet::CMYKOGV}};
  for (const auto& [inks, inkSet] : cases) {
    const Press press(inks, {.gain = 0.15, .mostOfInk = {{'c', 0.85}, {'k', 0.95}}, .mostInk = 3});
    // Each call opens the library again. The limit read back below therefore comes from what was
    // saved, not from an object still in memory.
    const Limit limit = TQorIL_InkLimitNew(openAnew(), inkSet);
    for (const Step step : kSteps)
      ASSERT_EQ(TQorIL_SetValuesFromCgats(
                    limit, step, Print(press, limit, step, 0, {.scatter = Scatter::usual}), 0, false),
                0);
    ASSERT_EQ(TQorIL_InkLimitSave(limit, inks), 0);
    const Limit stored = TQorIL_InkLimitDBNew(openAnew(), inks);
    ASSERT_TRUE(stored);
    EXPECT_TRUE(TQorIL_InkLimitEquals(stored, limit)) << inks;

    constexpr int kColours = 20000;
    const int count = static_cast<int>(press.InkCount());
    // The standard fixes the numbers of mt19937 for a given seed, so the page has the same bytes
    // on every platform.
    std::mt19937 random(1);
    std::vector<std::uint8_t> page(std::size_t{kColours} * count);
    std::ranges::generate(page, [&] { return static_cast<std::uint8_t>(random() % 256); });
    const auto convert = [&](const Limit& with) {
      std::vector<std::uint8_t> printed = page;
      // The inks of a pixel lie next to each other, so a plane advances by count bytes. Input and
      // output are the same planes, which makes this a conversion in place.
      const auto planes = PlanesOf(printed.data(), count);
      EXPECT_EQ(TQorIL_InkLimitConvert(with, planes.data(), count, planes.data(), count, kColours), 0);
      return printed;
    };
    // The limit has to change the page, or two equal results would prove nothing.
    EXPECT_NE(convert(limit), page);
    EXPECT_TRUE(convert(stored) == convert(limit)) << inks;
  }
}

// Four inks in another order, with a white one between them and a mask that has nothing to do with inks.
TEST_F(InkLimitSteps, LimitImagesAsTheirPlanesAreTold) {
  const Limit limit = TQorIL_InkLimitNew(library_, InkSet::CMYK);
  ASSERT_EQ(TQorIL_SetValuesFromVisual(limit, Step::SingleInks, {80, 80, 80, 60}), 0);
  ASSERT_EQ(TQorIL_SetValueForWhite(limit, 50), 0);
  const int order[] = {3, 2, 1, 0};
  // Plane 0 is black, 1 yellow, 2 magenta and 3 cyan. Input has 0 for no ink and 255 for full ink,
  // output the reverse.
  ASSERT_EQ(TQorIL_InkLimitInitConvert(limit, 0, 255, 255, 0, 1, order, 4), 0);
  // Refused, and the settings of the call before stay in force, as the results below show.
  EXPECT_EQ(TQorIL_InkLimitInitConvert(limit, 0, 0, 255, 0, 1, order, 4), -1) << "no ink is full ink";

  constexpr int kPlanes = 6;
  std::array<std::uint8_t, kPlanes> pixel{255, 0, 0, 255, 255, 77}, result{};
  std::array<const std::uint8_t*, kPlanes> in;
  std::array<std::uint8_t*, kPlanes> out;
  // The image is a single pixel, so each plane points at its own byte.
  for (int plane = 0; plane < kPlanes; ++plane) in[plane] = &pixel[plane], out[plane] = &result[plane];
  ASSERT_EQ(TQorIL_InkLimitConvertExt(limit, in.data(), kPlanes, out.data(), kPlanes, 1, kPlanes), 0);
  // Solid black and cyan, at 60 and 80 %; white at 50 %.
  EXPECT_THAT(result, ElementsAre(102, 255, 255, 51, 128, 77));
  for (const bool isInput : {true, false}) {
    auto someIn = in;
    auto someOut = out;
    // Takes away one plane at a time from fresh copies, so each refusal has one cause. The casts
    // to void are needed because the two assignments have different types.
    isInput ? void(someIn[2] = nullptr) : void(someOut[5] = nullptr);
    EXPECT_EQ(TQorIL_InkLimitConvertExt(limit, someIn.data(), kPlanes, someOut.data(), kPlanes, 1, kPlanes),
              -1);
  }
}

// One thread converts without pause while another changes the limit. Each conversion has to use
// one limit from start to end, either the old or the new.
TEST_F(InkLimitSteps, DontMeetARunningJob) {
  const Limit limit = TQorIL_InkLimitNew(library_, InkSet::CMYK);
  ASSERT_EQ(TQorIL_SetValuesFromVisual(limit, Step::SingleInks, {80, 80, 80, 80}), 0);
  // Declared before the thread, so it is still there when the thread is joined at the end of the
  // test.
  std::atomic<bool> isDone = false;
  std::jthread job([&] {
    const std::vector<std::uint8_t> solid(10000, 0);
    std::vector<std::uint8_t> printed(solid.size());
    const std::uint8_t* in[] = {solid.data(), solid.data(), solid.data(), solid.data()};
    // All inks share one output buffer. That works only because they have the same solid input and
    // the same limit, so each writes the same value.
    std::uint8_t* out[] = {printed.data(), printed.data(), printed.data(), printed.data()};
    while (!isDone) {
      ASSERT_EQ(TQorIL_InkLimitConvert(limit, in, 1, out, 1, printed.size()), 0);
      // Solid is 0 here: 80 percent of ink gives 255 - 204 = 51, and 60 percent gives 255 - 153 =
      // 102. Any other value would be a mixture of the two.
      ASSERT_TRUE(printed[0] == 51 || printed[0] == 102) << int{printed[0]};
      // A change taking effect halfway would leave both values in one buffer.
      ASSERT_EQ(std::ranges::count(printed, printed[0]), std::ssize(printed));
    }
  });
  for (int i = 0; i < 200; ++i) {
    const double percent = i % 2 ? 80 : 60;
    EXPECT_EQ(TQorIL_SetValuesFromVisual(limit, Step::SingleInks, std::vector(4, percent)), 0);
  }
  // Must come before the end of the test, where the jthread waits for its loop to finish.
  isDone = true;
}

// ---- the log ----

std::string shown, failures;  // NOLINT

TEST(InkLimitLog, TellsOfFailuresAndOfWhatIsAskedFor) {
  TQorIL_SetLogCallBacks([](const char* text) { shown += text; }, [](const char* text) { failures += text; });
  const TemporaryFolder folder;
  const fs::path first = folder.Path() / "first.log", second = folder.Path() / "second.log";
  ASSERT_EQ(TQorIL_OpenLogFile(first.c_str()), 0);
  // A missing limit is the failure that should show up both in the callback and in the open log
  // file.
  EXPECT_EQ(TQorIL_InkLimitGetCurrentStep(nullptr), QorInkLimit::Step(-1));
  // Opening a second file ends the session in the first, which is why the first is expected to
  // finish with a closing line.
  ASSERT_EQ(TQorIL_OpenLogFile(second.c_str()), 0);
  EXPECT_EQ(TQorIL_CloseLogFile(), 0);
  EXPECT_EQ(TQorIL_OpenLogFile((folder.Path() / "missing/third.log").c_str()), -1);
  TQorIL_SetLogCallBacks(nullptr, nullptr);

  EXPECT_EQ(failures, "TQorIL - ERROR - API - Error in TQorIL_InkLimitGetCurrentStep\n");
  // What is asked for is told only with this variable set, while failures are told in either case.
  // The pattern for the first file has its LOG line optional for the same reason.
  EXPECT_EQ(shown, std::getenv("QORINKLIMIT_DEBUG") ? "TQorIL - LOG - API - Get current step\n" : "");
  const std::string time = "[0-9][0-9]:[0-9][0-9]:[0-9][0-9]", day = " on [0-9][0-9]-[0-9][0-9]-[0-9]+: ";
  EXPECT_THAT(ReadFile(first).value_or(""),
              MatchesRegex(time + day + "Opened session\\.\n(.*LOG.*\n)?" + time +
                           ":  ERROR  - API - Error in TQorIL_InkLimitGetCurrentStep\n" + time + day +
                           "Closed session\\.\n"));
  EXPECT_THAT(ReadFile(second).value_or(""), MatchesRegex(time + day + "Opened session\\.\n.*"));
}

}  // namespace
