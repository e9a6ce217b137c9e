/*
 * Prints charts on a simulated press whose weak points are known, measures them with or without
 * scatter, and checks that the limits, curves and reach found from the sheets fit that press.
 * Patches go through Measure or PrintChart into a TCgats. From there ReadRamps feeds
 * FindSingleLimits and FindToneCurves, while FindReach takes overprint sheets directly. Other
 * tests hand the sheets to a whole ink limit, whose steps build on each other and so run in order.
 * Charts come from one library that the suite shares.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <numeric>

#include "cgats/ramps.h"
#include "cgats/table_patch.h"
#include "inklimit/overprint_limits.h"
#include "inklimit/reference_charts.h"
#include "inklimit/single_limits.h"
#include "inklimit/tinklimit.h"
#include "inklimit/tone_curves.h"
#include "library/tlibrary.h"
#include "printed_chart.h"
#include "support/sample_library.h"
#include "tqor/cgats.h"
#include "tqor/messages.h"

// What measured charts tell of the limits of a press.

namespace {

using testing::HasSubstr;
using TQor::InkSet;

// The library is made once before the first test and let go after the last, so tests may hold
// limits made from it but must not replace it.
class MeasuredLimits : public testing::Test {
 protected:
  static void SetUpTestSuite() { library_ = TQor_Init(SampleLibrary().string()); }
  static void TearDownTestSuite() { library_.reset(); }

  static TCgats PrintRamps(const Press& press, RampChart kind, const Measuring& measuring = {}) {
    return PrintChart(press, *LoadRampChart(*library_->Get(), InkSet::CMYK, kind), measuring);
  }

  static inline std::shared_ptr<TQorLibrary> library_;
};

TEST_F(MeasuredLimits, InksEndWhereTheyAreStrongest) {
  const Press press("cmyk", {.gain = 0.15, .mostOfInk = {{'c', 0.85}, {'k', 0.95}}});
  // Magenta and yellow have no entry in mostOfInk, so their limits must be exactly 1 with each of
  // the 20 seeds. Cyan and black may be off by 0.1, since scatter blurs where an ink is strongest.
  for (unsigned seed = 1; seed <= 20; ++seed) {
    const auto ramps =
        ReadRamps(PrintRamps(press, RampChart::singleInks, {.scatter = Scatter::usual, .seed = seed}), 4);
    ASSERT_TRUE(ramps);
    const auto limits = FindSingleLimits(*ramps);
    EXPECT_NEAR(limits[0], 0.85, 0.1) << seed;
    EXPECT_EQ(limits[1], 1) << seed;
    EXPECT_EQ(limits[2], 1) << seed;
    EXPECT_NEAR(limits[3], 0.95, 0.1) << seed;
  }
}

// As on many inkjet presses, which bring ink without colour from there on.
TEST_F(MeasuredLimits, InksEndWhereTheirColourDoes) {
  const struct {
    const char* board;
    Press::Settings settings;
  } boards[] = {{"white", {.gain = 0.15}}, {"brown", {.gain = 0.1, .paper = 0.35, .brown = 0.85}}};
  for (const auto& [board, settings] : boards)
    for (const double full : {60, 70, 80, 100})
      for (const int step : {10, 5, 2})
        for (const auto scatter : {Scatter::none, Scatter::usual}) {
          Patches patches, printed;
          for (int ink = 0; ink < 4; ++ink)
            for (int percent = 0; percent <= 100; percent += step) {
              // The row of four zeros is added first and then one ink of it is set, so each patch
              // holds a single ink and each ramp begins with a patch of bare paper.
              patches.emplace_back(4, 0.0)[ink] = percent;
              // The press gets its full ink at the asked amount `full` and no more behind it. With
              // full = 60, an asked 30 prints 50, 60 prints 100, and 70 to 100 print 100 as well.
              printed.emplace_back(4, 0.0)[ink] = std::min(100.0, 100 * percent / full);
            }
          auto sheet = Measure(Press("cmyk", settings), printed, {.scatter = scatter});
          // The sheet was measured from the printed amounts but has to name the asked ones.
          // Otherwise the ramps would show an ink that rises up to 100, and there would be no end
          // to find at `full`.
          sheet.device = patches;
          // An ink that rises up to its solid must not be limited at all, hence no tolerance for
          // 100. For the others the limit may miss by 5 without scatter and by 20 with it, in
          // percent of ink.
          for (const double limit : FindSingleLimits(*ReadRamps(TCgats(sheet), 4)))
            EXPECT_NEAR(100 * limit, full,
                        full == 100                ? 0
                        : scatter == Scatter::none ? 5
                                                   : 20)
                << board << ' ' << step << ' ' << scatter;
        }
}

// Near the end of an ink a patch that was read as the next one looks like an ink that loses colour there.
TEST_F(MeasuredLimits, NoSinglePatchMovesTheEndOfAnInk) {
  const auto chart = LoadRampChart(*library_->Get(), InkSet::CMYK, RampChart::singleInks);
  Patches patches;
  for (int row = 0; row < chart->GetNrSamples(); ++row)
    patches.emplace_back(chart->GetCoordinates(row).begin(), chart->GetCoordinates(row).end());
  // Index of solid black. The rows below count back from it: 0 is the solid itself, 1 and 2 are
  // the patches before it in the chart.
  const auto solid = std::ranges::find(patches, std::vector<double>{0, 0, 0, 100}) - patches.begin();
  for (const double mostBlack : {1.0, 0.97, 0.93, 0.9, 0.85, 0.8}) {
    // Black that loses much before its solid may then look as if it had its full colour from a tint on.
    const double seen = mostBlack < 0.9 ? 6 : 1;
    const Press press("cmyk", {.gain = 0.15, .mostOfInk = {{'k', mostBlack}}});
    const auto right = Measure(press, patches, {.scatter = Scatter::usual});
    // Compares limits by the lightness they print, not by their amounts, so a limit that moves
    // where black hardly changes counts for little. Press takes 1 as no ink: a black limit of 0.9
    // becomes the device value 0.1.
    const auto getLightness = [&](const TCgats::Lists& sheet) {
      return press.Lab(
          std::vector<double>{1, 1, 1, 1 - FindSingleLimits(*ReadRamps(TCgats(sheet), 4))[3]})[0];
    };
    for (const int row : {0, 1, 2})
      for (const int from : {row - 1, row + 1}) {
        // Row 0 would take its reading from the patch behind the solid, which is no neighbour on
        // the black ramp.
        if (from < 0) continue;
        // Starts from the right sheet each time, so that there is never more than one wrong patch.
        // With row 0 and from 1 the solid reads as the tint before it; with row 1 and from 0 that
        // tint reads as the solid.
        auto sheet = right;
        sheet.lab[solid - row] = right.lab[solid - from];
        EXPECT_NEAR(getLightness(sheet), getLightness(right), seen) << mostBlack << ' ' << row << ' ' << from;
      }
  }
}

TEST_F(MeasuredLimits, PatchesThatWereMeasuredTwiceTellTheEndOfAnInk) {
  const Press press("cmyk", {.mostOfInk = {{'m', 0.9}}});
  // Two patches of paper come first and the tints start at 10, so paper isn't repeated for each
  // ink.
  Patches patches(2, std::vector<double>(4, 0.0));
  for (int percent = 10; percent <= 100; percent += 10)
    for (int ink = 0; ink < 4; ++ink) patches.emplace_back(4, 0.0)[ink] = percent;
  // Takes patches by reference, so the second call below measures the doubled list.
  const auto getLimit = [&] {
    return FindSingleLimits(*ReadRamps(TCgats(Measure(press, patches, {.scatter = Scatter::usual})), 4))[1];
  };
  EXPECT_GT(getLimit(), 0.9) << "the solid may have been misread";
  // The copy is needed because a vector must not be given a range of its own elements to insert.
  // After the insertion each patch is there twice, and two readings that agree about the solid
  // allow the limit to go down to exactly 0.9.
  const Patches once = patches;
  patches.insert(patches.end(), once.begin(), once.end());
  EXPECT_EQ(getLimit(), 0.9);
}

TEST_F(MeasuredLimits, RampsAreFoundInAnyChart) {
  // Falling, with overprints between them, and a single patch of paper behind them.
  Patches patches;
  for (int percent = 100; percent > 0; percent -= 20)
    for (int ink = 0; ink < 4; ++ink) {
      patches.emplace_back(4, 0.0)[ink] = percent;
      patches.emplace_back(4, double(percent));
    }
  patches.emplace_back(4, 0.0);
  const Press press("cmyk", {.mostOfInk = {{'m', 0.6}}});
  const auto ramps = ReadRamps(TCgats(Measure(press, patches)), 4);
  ASSERT_TRUE(ramps);
  // The tints are 20 apart, so 60 is a patch of its own. Without scatter the limit of magenta has
  // to be exactly that tint, and the overprints must not have changed the other three.
  EXPECT_EQ(FindSingleLimits(*ramps), (std::vector<double>{1, 0.6, 1, 1}));
}

// When measuring is broken off, an ink would end with the last tint that was measured.
TEST_F(MeasuredLimits, ChartsWithoutASolidAreRefused) {
  const TCgats chart = PrintRamps(Press(), RampChart::singleInks);
  std::vector<int> rows;
  // Takes away just the patches with more than 70 of black. The other ramps keep their solids, so
  // the refusal has to name black.
  for (int row = 0; row < chart.GetNrSamples(); ++row)
    if (chart.GetCoordinates(row)[3] <= 70) rows.push_back(row);
  const auto limit = TQorIL_InkLimitNew(library_, InkSet::CMYK);
  EXPECT_EQ(TQorIL_SetValuesFromCgats(limit, QorInkLimit::Step::SingleInks,
                                      std::make_shared<TCgats>(chart, std::span<const int>(rows))),
            -1);
  EXPECT_THAT(TQor_TakeMessages(), HasSubstr("no solid Black"));
}

// As an operator or an instrument misreads them.
TEST_F(MeasuredLimits, OneMisreadPatchDecidesNothing) {
  const auto chart = LoadRampChart(*library_->Get(), InkSet::CMYK, RampChart::singleInks);
  Patches patches;
  for (int row = 0; row < chart->GetNrSamples(); ++row)
    patches.emplace_back(chart->GetCoordinates(row).begin(), chart->GetCoordinates(row).end());
  const auto find = [&](double black) {
    return std::ranges::find(patches, std::vector<double>{0, 0, 0, black}) - patches.begin();
  };
  // Only Lab gets scatter, the spectra stay exact. That is why the predicted spectrum can be
  // compared with the press to within 0.01 further down.
  auto sheet = Measure(Press(), patches, {.wavelengths = 36});
  sheet.lab = Measure(Press(), patches, {.scatter = Scatter::usual}).lab;
  const auto right = sheet;
  // Overwrites Lab and spectrum of one row alike, so that they don't contradict each other:
  // lightness 0 gives a spectrum of 0 throughout, lightness 100 one of 1. Going back to `right`
  // first undoes the misreading of the call before.
  const auto misread = [&](std::ptrdiff_t row, double lightness) {
    sheet = right;
    sheet.lab[row] = {lightness, 0, 0};
    std::ranges::fill(sheet.spectra[row], lightness / 100);
    return std::make_shared<TCgats>(sheet);
  };
  const auto limit = TQorIL_InkLimitNew(library_, InkSet::CMYK);
  const auto set = [&](const std::shared_ptr<TCgats>& measured) {
    // Empties the messages, so that those taken after the call can only come from it.
    TQor_TakeMessages();
    return TQorIL_SetValuesFromCgats(limit, QorInkLimit::Step::SingleInks, measured);
  };
  const auto half = find(50), solid = find(100);
  ASSERT_LT(solid, std::ssize(patches));
  ASSERT_EQ(set(misread(half, 0)), 0);
  // Messages count rows from 1, the index counts from 0.
  EXPECT_THAT(TQor_TakeMessages(), HasSubstr("Row " + std::to_string(half + 1)));
  EXPECT_EQ(limit->GetValues().singleLimits, std::vector<double>(4, 1));
  // The tint that was read as 0 must not reach the prediction. Value 18 of the 36 has to be what
  // the press prints with half its black, which Press takes as 1 - 0.5.
  const auto predicted = TQorIL_GetPredictedColorFromSingleInkLimit(limit, {0, 0, 0, 50});
  EXPECT_NEAR(predicted->GetUniformSpectrum()[18], Press().Print(std::vector<double>{1, 1, 1, 0.5})[18],
              0.01);

  // Where the limit may lie there.
  ASSERT_EQ(set(misread(solid, 100)), -1);
  EXPECT_THAT(TQor_TakeMessages(), HasSubstr("Measure again: Row " + std::to_string(solid + 1)));

  // Now Lab runs backwards against the device values, so nearly no patch has its own colour. A new
  // measurement like this is refused, but a stored limit that holds the same sheet can still be
  // made.
  sheet = right;
  std::ranges::reverse(sheet.lab);
  const auto turned = std::make_shared<TCgats>(sheet);
  EXPECT_EQ(set(turned), -1);
  const InkLimitContent former{.values = {.inkSet = InkSet::CMYK}, .charts = {.singleInks = turned}};
  EXPECT_TRUE(TInkLimit::Make(library_->Get(), former, "former")) << "older limits stay readable";
}

// A chart that was printed through what its own step had found shows a press that needs no limit.
TEST_F(MeasuredLimits, AStepThatLosesWhatItHadFoundIsTold) {
  using QorInkLimit::Step;
  const Press press("cmyk", {.gain = 0.18, .mostOfInk = {{'c', 0.8}}, .mostInk = 3});
  const auto limit = TQorIL_InkLimitNew(library_, InkSet::CMYK);
  // Prints the chart of a step through what the limit has found so far, sets the step from it, and
  // returns whether a message told of a loss. The sheet names the amounts of the chart, not the
  // converted ones, because the limit has to see what was asked for.
  const auto setStep = [&](Step step) {
    const auto chart = TQorIL_GetDevCoord(limit, step).front();
    TCgats::Lists sheet{.device = {}, .lab = {}};
    for (const auto& device : TQor_CGATSGetSampleList(chart)) {
      auto printed = device;
      TQorIL_InkLimitConvertSample(limit, device.data(), printed.data(), 1, 0, 1, 0, -1);
      const auto lab = press.Lab(printed);
      sheet.lab.emplace_back(lab.begin(), lab.end());
    }
    sheet.device = CopyRows(*chart, &TCgats::GetCoordinates);
    TQor_TakeMessages();
    EXPECT_EQ(TQorIL_SetValuesFromCgats(limit, step, std::make_shared<TCgats>(sheet)), 0);
    return TQor_TakeMessages().find("had found before") != std::string::npos;
  };
  EXPECT_FALSE(setStep(Step::SingleInks));
  EXPECT_EQ(TQorIL_SetValuesFromCgats(limit, Step::Tones, TQorIL_GetMeasuredLab(limit, Step::SingleInks)), -1)
      << "the sheet of the step before";
  // Each step is first set on top of the one before it, which must not be told as a loss. The last
  // one is then set again without going back. For single inks, cyan is by then printed up to about
  // 0.8, where it is strongest, so its ramp rises to the end and seems to need no limit.
  for (const Step last : {Step::SingleInks, Step::Tones, Step::TotalInk}) {
    for (int step = 1; step <= static_cast<int>(last); ++step) {
      TQorIL_InkLimitRevert(limit, Step{step - 1});
      EXPECT_FALSE(setStep(Step{step})) << step;
    }
    EXPECT_TRUE(setStep(last)) << static_cast<int>(last);
  }
}

// A solid that loses a little colour looks like one that was read as the tint beside it. The chart of the
// first step tells which.
TEST_F(MeasuredLimits, TonesEndWithTheSolidThatWasPrintedBefore) {
  const struct {
    const char* what;
    double mostBlack;
    bool isMisread;
  } cases[] = {{"right", 1, false}, {"right, and black loses colour", 0.965, false}, {"misread", 1, true}};
  for (const auto& [what, mostBlack, isMisread] : cases) {
    SCOPED_TRACE(what);
    const Press press("cmyk", {.gain = 0.15, .mostOfInk = {{'k', mostBlack}}});
    const auto limit = TInkLimit::Make(library_->Get(), InkSet::CMYK);
    ASSERT_EQ(limit->SetStep1fromCgats(PrintRamps(press, RampChart::singleInks, {.scatter = Scatter::usual})),
              0);
    // The tones below are printed without conversion, which is right only if the first step has
    // left black whole.
    ASSERT_EQ(limit->GetValues().singleLimits[3], 1);
    const auto chart = LoadRampChart(*library_->Get(), InkSet::CMYK, RampChart::tones);
    Patches patches;
    for (int row = 0; row < chart->GetNrSamples(); ++row)
      patches.emplace_back(chart->GetCoordinates(row).begin(), chart->GetCoordinates(row).end());
    auto sheet = Measure(press, patches, {.scatter = Scatter::usual, .seed = 2});
    const auto solid = std::ranges::find(patches, std::vector<double>{0, 0, 0, 100}) - patches.begin();
    // Gives the solid the reading of the patch before it, which looks much like a black that loses
    // colour at its end.
    if (isMisread) sheet.lab[solid] = sheet.lab[solid - 1];
    ASSERT_EQ(limit->SetStep2fromCgats(TCgats(sheet), SolidBlack::asMeasured), 0);
    // How much darker than paper a black gets once it has been converted. The conversion works in
    // place and turns percent into the values Press takes, 0 to 1 and 100 to 0. Evenly rising
    // tones then mean that 50 has half the darkness of 100, give or take 0.03.
    const auto darkness = [&](double black) {
      std::vector<double> device{0, 0, 0, black};
      limit->ConvertSample(device.data(), {0, 100}, device.data(), {1, 0}, -1);
      return press.Lab(std::vector<double>(4, 1))[0] - press.Lab(device)[0];
    };
    for (const double black : {25, 50, 75, 90})
      EXPECT_NEAR(darkness(black) / darkness(100), black / 100, 0.03) << black;
  }
}

// It shares the limit that greys have, and was measured with it.
TEST_F(MeasuredLimits, GreysFollowAnInkWithTheHighestLimit) {
  const Press press("cmyk", {.gain = 0.15, .mostOfInk = {{'c', 0.7}}});
  const auto limit = TInkLimit::Make(library_->Get(), InkSet::CMYK);
  ASSERT_EQ(limit->SetStep1fromCgats(PrintRamps(press, RampChart::singleInks)), 0);
  const double most = limit->GetValues().singleLimits[0];
  ASSERT_LT(most, 0.8);
  const auto chart = LoadRampChart(*library_->Get(), InkSet::CMYK, RampChart::tones);
  Patches patches, printed;
  for (int row = 0; row < chart->GetNrSamples(); ++row) {
    patches.emplace_back(chart->GetCoordinates(row).begin(), chart->GetCoordinates(row).end());
    printed.push_back(patches.back());
    // Cyan is printed through the limit of the first step, as a real second chart would be: with a
    // limit of 0.7, a cyan of 100 goes to the press as 70. The sheet still names 100.
    printed.back()[0] *= most;
  }
  auto tones = Measure(press, printed);
  tones.device = patches;
  ASSERT_EQ(limit->SetStep2fromCgats(TCgats(tones), SolidBlack::asMeasured), 0);
  // Cyan, ink 0, was limited to less than 0.8 while magenta, ink 1, may be used in full, so the
  // greys must not follow cyan.
  EXPECT_EQ(limit->GetValues().referenceInk, 1);
}

TEST_F(MeasuredLimits, MisreadOverprintsLimitNothing) {
  const auto chart = LoadOverprintChart(*library_->Get(), GetOverprintGroups(InkSet::CMYK)[0]);
  ASSERT_TRUE(chart);
  Patches patches;
  for (int row = 0; row < chart->GetNrSamples(); ++row)
    patches.emplace_back(chart->GetCoordinates(row).begin(), chart->GetCoordinates(row).end());
  const auto least = std::ranges::find(patches, std::vector<double>{60, 60, 60, 100}) - patches.begin();
  ASSERT_LT(least, std::ssize(patches));
  auto sheet = Measure(Press("cmyk", {.gain = 0.15}), patches, {.scatter = Scatter::usual});
  // Lab 0 is darker than the patches with more ink, so on this sheet more ink seems to take colour
  // away again. One such patch must not bring a limit.
  sheet.lab[least] = {0, 0, 0};
  const auto limit = TInkLimit::Make(library_->Get(), InkSet::CMYK);
  ASSERT_EQ(limit->SetStep1fromVisual(std::vector<double>(4, 100)), 0);
  // Sends four solids through the limit and adds up what is left of them: 400 means that nothing
  // was taken away.
  const auto printSolids = [&] {
    std::vector<double> solids(4, 100);
    limit->ConvertSample(solids.data(), {0, 100}, solids.data(), {0, 100}, -1);
    return std::lround(std::reduce(solids.begin(), solids.end()));
  };
  ASSERT_EQ(limit->SetStep3fromCgats(TCgats(sheet), 0), 0);
  EXPECT_EQ(printSolids(), 400);

  // A sheet that is wrong throughout is refused, and the limit keeps working as it did before the
  // call.
  std::ranges::reverse(sheet.lab);
  EXPECT_NE(limit->SetStep3fromCgats(TCgats(sheet), 0), 0);
  EXPECT_EQ(printSolids(), 400);
}

TEST_F(MeasuredLimits, RampsThatDontDoAreRefused) {
  // Puts the patches of one ink after those of another. With four amounts, ink 1 has patches 4 to
  // 7, and patch 0 is paper.
  const auto ramps = [](int inks, const std::vector<double>& amounts) {
    Patches patches;
    for (int ink = 0; ink < inks; ++ink)
      for (const double amount : amounts) patches.emplace_back(4, 0.0)[ink] = amount;
    return Measure(Press(), patches);
  };
  // hasNoLab is copied before isBlank is changed, so each of them has only its own fault.
  auto isBlank = ramps(4, {0, 50, 75, 100}), hasNoLab = isBlank;
  for (int patch = 4; patch < 8; ++patch) isBlank.lab[patch] = isBlank.lab[0];
  hasNoLab.lab.clear();
  const struct {
    const char* what;
    TCgats::Lists chart;
    int inks = 4;
  } cases[] = {{"an ink is missing", ramps(3, {0, 50, 75, 100})},
               {"two patches of each ink", ramps(4, {0, 50, 100})},
               {"no paper", ramps(4, {50, 75, 100})},
               {"an ink that doesn't print", isBlank},
               {"no Lab", hasNoLab},
               {"four inks for five", ramps(4, {0, 50, 75, 100}), 5}};
  for (const auto& [what, chart, inks] : cases) EXPECT_FALSE(ReadRamps(TCgats(chart), inks)) << what;
  // The same ramps without a fault are read, so the refusals above come from the faults and not
  // from the way these charts are made.
  EXPECT_TRUE(ReadRamps(TCgats(ramps(4, {0, 50, 75, 100})), 4));
}

// Colours printed through the curves are as far from the paper as they should be, as a share of the solid.
TEST_F(MeasuredLimits, TonesRiseEvenlyThroughTheirCurves) {
  const Press press("cmyk", {.gain = 0.15});
  // Largest gap between the tone a curve gives and the one it should give. Point i of a curve
  // holds the percentage to print, and its colour should lie i / (size - 1) of the way from paper
  // to the solid: the middle point half as far as the solid.
  const auto worstTone = [&](const ToneCurves& curves) {
    double worst = 0;
    for (int ink = 0; ink < 4; ++ink) {
      const auto distance = [&](double percent) {
        std::vector<double> device(4, 1.0);
        const auto paper = press.Lab(device);
        device[ink] = 1 - percent / 100;
        const auto lab = press.Lab(device);
        return std::hypot(lab[0] - paper[0], lab[1] - paper[1], lab[2] - paper[2]);
      };
      const auto& curve = curves.inks[ink];
      // A curve that fell anywhere would print less ink for a darker tone.
      EXPECT_TRUE(std::ranges::is_sorted(curve));
      for (std::size_t i = 0; i < curve.size(); ++i)
        worst = std::max(worst, std::abs(distance(curve[i]) / distance(100) - i / (curve.size() - 1.0)));
    }
    return worst;
  };
  const std::pair<Scatter::Amount, double> cases[] = {{Scatter::none, 0.001}, {Scatter::usual, 0.07}};
  for (const auto& [scatter, worst] : cases)
    for (unsigned seed = 1; seed <= 20; ++seed) {
      const auto ramps =
          ReadRamps(PrintRamps(press, RampChart::tones, {.scatter = scatter, .seed = seed}), 4);
      ASSERT_TRUE(ramps);
      const auto curves = FindToneCurves(*ramps, SolidBlack::asMeasured);
      ASSERT_TRUE(curves) << scatter << ' ' << seed;
      EXPECT_LT(worstTone(*curves), worst) << scatter << ' ' << seed;
    }
}

TEST_F(MeasuredLimits, RampsMayBeMeasuredTwice) {
  const auto chart = LoadRampChart(*library_->Get(), InkSet::CMYK, RampChart::tones);
  std::vector<int> twice;
  // Halving the counter names each row twice in a row: 0, 0, 1, 1, 2, 2 and so on.
  for (int sample = 0; sample < 2 * chart->GetNrSamples(); ++sample) twice.push_back(sample / 2);
  const auto ramps = ReadRamps(PrintChart(Press(), TCgats(*chart, twice), {.scatter = Scatter::usual}), 4);
  ASSERT_TRUE(ramps);
  EXPECT_TRUE(FindToneCurves(*ramps, SolidBlack::asMeasured));
}

TEST_F(MeasuredLimits, BlackCanEndWithItsSolid) {
  // Black gains nothing behind 80 %.
  const Press press("cmyk", {.mostOfInk = {{'k', 0.8}}});
  const auto ramps = ReadRamps(PrintRamps(press, RampChart::tones), 4);
  ASSERT_TRUE(ramps);
  const auto measured = FindToneCurves(*ramps, SolidBlack::asMeasured),
             full = FindToneCurves(*ramps, SolidBlack::full);
  ASSERT_TRUE(measured && full);
  EXPECT_NEAR(measured->inks[3].back(), 80, 1);
  EXPECT_EQ(full->inks[3].back(), 100);
  // Both curves are still the same at point 89, so the way up to the full solid is made only
  // behind it. It must not fall there either, and the other inks keep their curves.
  EXPECT_EQ(full->inks[3][89], measured->inks[3][89]);
  EXPECT_TRUE(std::ranges::is_sorted(full->inks[3]));
  EXPECT_EQ(full->inks[0], measured->inks[0]);
}

TEST_F(MeasuredLimits, ColoursEndWhereMoreInkTakesThemAway) {
  const auto group = GetOverprintGroups(InkSet::CMYK)[0];
  const auto chart = LoadOverprintChart(*library_->Get(), group);
  ASSERT_TRUE(chart);
  const struct {
    double mostInk, share;  // of three inks on solid black
  } cases[] = {{4, 1}, {3.4, 0.82}, {3.2, 0.8}, {3, 0.65}};
  for (const auto& [mostInk, share] : cases) {
    const auto reach =
        FindReach(PrintChart(Press("cmyk", {.gain = 0.15, .mostInk = mostInk}), *chart), group);
    ASSERT_TRUE(reach);
    EXPECT_EQ((*reach)[kAllThreeInks][2], share) << mostInk;
    // This entry stays whole even with the lowest mostInk, so a press that takes little ink on
    // solid black doesn't lose reach everywhere.
    EXPECT_EQ((*reach)[0][0], 1) << mostInk;
  }
}

TEST_F(MeasuredLimits, ScatterLimitsNoPressThatTakesAllInk) {
  const auto group = GetOverprintGroups(InkSet::CMYK)[0];
  const auto chart = LoadOverprintChart(*library_->Get(), group);
  ASSERT_TRUE(chart);
  const Press press("cmyk", {.gain = 0.15});
  int unlimited = 0;
  for (unsigned seed = 1; seed <= 100; ++seed) {
    const auto reach = FindReach(PrintChart(press, *chart, {.scatter = Scatter::usual, .seed = seed}), group);
    ASSERT_TRUE(reach);
    // Counts the sheets whose share is exactly 1. Scatter may feign a limit on 2 of the 100 sheets
    // at most.
    unlimited += (*reach)[kAllThreeInks][2] == 1;
  }
  EXPECT_GE(unlimited, 98);
}

TEST_F(MeasuredLimits, ChartsWithoutAllOverprintsAreRefused) {
  const auto group = GetOverprintGroups(InkSet::CMYK)[0];
  const auto chart = LoadOverprintChart(*library_->Get(), group);
  ASSERT_TRUE(chart);
  std::vector<int> samples(chart->GetNrSamples() - 1);
  // Numbers all samples but the last, so a single missing overprint is enough for the refusal.
  std::iota(samples.begin(), samples.end(), 0);
  const TCgats printed = PrintChart(Press(), *chart);
  EXPECT_FALSE(FindReach(TCgats(printed, samples), group));
  EXPECT_FALSE(FindReach(*chart, group)) << "not measured";
}

}  // namespace
