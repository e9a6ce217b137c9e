/*
 * Checks how tone curves of single inks are derived from a measured chart and how such curves are
 * judged. The fixture tests print ramps on a simulated press, hand the readings to
 * SetLinearizationCurves, and then look at the resulting tones, the status of the channels or the
 * message left behind. The simulated print can also run through finished curves, so a second chart
 * can show whether the correction worked. The InkRamps tests call the ramp functions directly,
 * with colours computed from the percentage, so that expected values can be worked out by hand.
 */
#include "refinement/linearisation.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <random>

#include "library/tlibrary.h"
#include "platform/colour/cie.h"
#include "platform/colour/labspace.h"
#include "platform/colour/tcgats.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"
#include "refinement/refinement_converter.h"
#include "refinement/tprocrefinement.h"
#include "support/charts.h"
#include "support/library_tree.h"
#include "support/measuring.h"
#include "support/sample_library.h"
#include "tqor/library.h"

namespace {

using testing::Each;
using Status = TQor::TLinearizationChannelStatus;
using Curves = std::vector<std::vector<double>>;

constexpr const char* kProcess = "Sample press";

// Device values that print so many percent of an ink, through its curve if there is one.
std::vector<double> Ink(int ink, double percent, const Curves& curves = {}) {
  // Device values run against percents: 1 is no ink and 0 is a solid. The inks not named stay at
  // 1.
  std::vector<double> device(4, 1.0);
  if (!curves.empty()) {
    // A curve has a value for each whole percent, so 37.5 percent lands halfway between values 37
    // and 38. At 100 percent the upper neighbour would lie past the end; it is held at 100, where
    // the interpolation adds nothing.
    const auto lower = static_cast<std::size_t>(percent);
    percent =
        std::lerp(curves[ink][lower], curves[ink][std::min<std::size_t>(lower + 1, 100)], percent - lower);
  }
  device[ink] = 1 - percent / 100;
  return device;
}

// A ramp of each ink, as it comes from the instrument: mixed up, with several papers and a grey.
TCgats PrintChart(MeasuredPrint& press, const Curves& curves = {}) {
  // Each ink gives 51 patches, its paper included, so with the grey there are 205 rows. The press
  // gets amounts bent by the curves while the chart states the nominal percent, as in a chart
  // printed through a correction.
  TCgats::Lists chart;
  const auto add = [&](const std::vector<double>& device, int ink, double percent) {
    const auto lab = press.Measure(device);
    chart.lab.emplace_back(lab.begin(), lab.end());
    chart.device.emplace_back(4)[ink] = percent;
  };
  for (int ink = 0; ink < 4; ++ink)
    for (int percent = 100; percent >= 0; percent -= 2) add(Ink(ink, percent, curves), ink, percent);
  add({0.6, 0.7, 0.7, 1}, 0, 40);
  // The helper can fill in one ink alone, so the row of the grey is overwritten with its real
  // percents: device values 0.6, 0.7, 0.7 and 1 are 40, 30, 30 and 0 percent.
  chart.device.back() = {40, 30, 30, 0};
  TCgats table(chart);
  std::vector<int> rows(table.GetNrSamples());
  std::iota(rows.begin(), rows.end(), 0);
  // A fixed seed mixes the rows alike in each run, so a failure can be repeated. After this, ramps
  // can be found by their ink values but not by their position.
  std::ranges::shuffle(rows, std::mt19937(1));
  return {table, rows};
}

class Linearisation : public testing::Test {
 protected:
  // The process is given by name, and the name may be empty, which leaves the refinement without
  // one.
  std::shared_ptr<TProcRefinement> MakeRefinement(std::string_view process = kProcess,
                                                  bool isRelative = false) const {
    auto refinement = std::make_shared<TProcRefinement>(
        opened_->Get(), TProcRefinement::NewRefinement{.inks = 4, .inkSet = TQor::InkSet::CMYK});
    refinement->InitForProfile(process, isRelative, {}, {});
    return refinement;
  }
  // Expects success and a paper in tolerance on the way, so it suits refinements that have curves
  // and a matching paper. The refused ones in WorksWithoutAProcess have to ask for their status
  // directly.
  static std::vector<Status> GetStatus(const TProcRefinement& refinement) {
    std::vector<Status> channels;
    Status paper{};
    EXPECT_EQ(refinement.GetLinearizationStatus(channels, paper, 2, 2, 2), 0);
    EXPECT_EQ(paper, Status::InTolerance);
    return channels;
  }

  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(SampleLibrary().string());
};

// Two rounds for each paper: the first chart must be judged out of tolerance and yield curves, and
// a chart printed through those curves must be judged in tolerance.
TEST_F(Linearisation, BringsAPressBackThatHasDrifted) {
  const struct {
    const char* name;
    bool isRelative;
    double paper;
  } cases[] = {{"on its paper", false, 1}, {"on a darker one, relative to it", true, 0.7}};
  for (const auto& [name, isRelative, paper] : cases) {
    SCOPED_TRACE(name);
    MeasuredPrint press(Press("cmyk", {.gain = 0.18, .paper = paper, .density = 1.15}), Scatter::usual);
    const auto refinement = MakeRefinement(kProcess, isRelative);
    ASSERT_EQ(refinement->SetLinearizationCurves(PrintChart(press), {}, false), 0);
    EXPECT_THAT(GetStatus(*refinement), Each(testing::Ne(Status::InTolerance)));

    // This refers to the tones inside the refinement, not to a copy, so the refinement has to stay
    // alive and unchanged while the curves are in use. The second chart goes to a new one for that
    // reason.
    const Curves& curves = refinement->GetTones().curves;
    const auto process = opened_->Get()->GetProcFac()->MakeProc(kProcess);
    const auto intent = isRelative ? TQor::RenderingIntent::Relative : TQor::RenderingIntent::Absolute;
    LabColour white = WhiteOfD50();
    // In the relative case the process speaks of colours as if the paper were white, while the
    // press reports them with its darker paper. The white point of that paper lets LabToLab bring
    // both to the same footing; in the absolute case both whites are D50 and the colour stays as
    // it is.
    if (isRelative) TLabSpace(white).LabToXYZ(press.LabOf(Ink(0, 0)), white);
    for (int ink = 0; ink < 4; ++ink) {
      EXPECT_TRUE(std::ranges::is_sorted(curves[ink]));
      // Solid black stays solid, and its darkest tones lead up to it.
      for (int percent = 0; percent <= (ink == 3 ? 90 : 100); percent += 5) {
        LabColour wanted;
        ASSERT_EQ(process->ToLab(Ink(ink, percent), wanted, {.intent = intent}), 0);
        TLabSpace::LabToLab(white, WhiteOfD50(), wanted, wanted);
        // Some tones may be beyond what this press can print, so a fixed limit would not do. The
        // ink is tried at each of its 256 byte values, and the curve may be at most 0.5 worse than
        // the best of them.
        double closest = INFINITY;
        for (int byte = 0; byte <= 255; ++byte)
          closest = std::min(closest, Distance(wanted, press.LabOf(Ink(ink, byte / 2.55))));
        EXPECT_LE(Distance(wanted, press.LabOf(Ink(ink, percent, curves))), closest + 0.5)
            << "ink " << ink << " at " << percent;
      }
    }

    EXPECT_EQ(curves[3].back(), 100);
    // A density of 1.15 makes the solid too strong, so the curve has to stop short of full ink.
    // Black is exempt and must end at exactly 100.
    EXPECT_LT(curves[0].back(), 97) << "cyan is too dense";

    const auto next = MakeRefinement(kProcess, isRelative);
    // Same press, now without scatter, so what remains out of tolerance would be due to the curves
    // and not to noise.
    press = {Press("cmyk", {.gain = 0.18, .paper = paper, .density = 1.15}), Scatter::none};
    ASSERT_EQ(next->SetLinearizationCurves(PrintChart(press, curves), {}, false), 0);
    EXPECT_THAT(GetStatus(*next), Each(Status::InTolerance));
  }
}

// One contradicting patch is passed over with a message and the curves hardly change; a whole part
// that is turned, exchanged or converted makes the call fail.
TEST_F(Linearisation, PassesOverOneMisreadPatchAndRefusesMisreadParts) {
  Patches ramps;
  for (int ink = 0; ink < 4; ++ink)
    for (int percent = 0; percent <= 100; percent += 2) ramps.emplace_back(4)[ink] = percent;
  // Rows are in order here, 51 to an ink, so black begins at index 153. Messages count from 1:
  // index 153 + 27 is reported as row 181, and the black solid at 153 + 50 as row 204.
  constexpr int kRamp = 51, kBlack = 3 * kRamp;
  using Labs = std::vector<std::vector<double>>;
  // Each entry spoils a copy of the good readings, then names a part of the last message and the
  // return value: 0 for a chart that is still used, -1 for a refusal.
  const struct {
    const char* name;
    std::function<void(Labs&)> misread;
    const char* told;
    int answer;
  } cases[] = {
      {"a tone",
       [](Labs& labs) {
         labs[kBlack + 27] = {0, 0, 0};
       },
       "Row 181 contradicts", 0},
      {"solid", [](Labs& labs) { labs[kBlack + 50] = labs[0]; }, "Row 204 contradicts", 0},
      {"paper",
       [](Labs& labs) {
         labs[kBlack] = {0, 0, 0};
       },
       "Row 154 contradicts", 0},
      {"turned", [](Labs& labs) { std::ranges::reverse(labs); }, "from its other end", -1},
      {"black from its other end", [](Labs& labs) { std::reverse(labs.begin() + kBlack, labs.end()); },
       "Rows 154 to", -1},
      {"exchanged",
       [](Labs& labs) { std::swap_ranges(labs.begin(), labs.begin() + kRamp, labs.begin() + kRamp); },
       "Cyan measures as Magenta", -1},
      {"relative",
       [](Labs& labs) {
         // A copy is needed, because the loop below overwrites the first row, which is this paper.
         const auto paper = labs[0];
         // The components run from 2 down to 0 since the other two need the lightness before it is
         // rescaled. A paper of lightness 95 becomes 95 * 100 / 95 = 100, and its own tint is
         // subtracted in full, which leaves 0.
         for (auto& lab : labs)
           for (int i = 2; i >= 0; --i)
             lab[i] = i == 0 ? lab[0] * 100 / paper[0] : lab[i] - paper[i] * lab[0] / paper[0];
         // The formula turns just the first paper into a perfect white; the papers of the other
         // ramps are readings of their own, so they are set to it here.
         for (int ink = 0; ink < 4; ++ink) labs[ink * kRamp] = {100, 0, 0};
       },
       "relative to the paper", -1}};
  // Measured once and copied for each case, so that scatter is the same everywhere and differences
  // come from the misreading.
  const auto right = Measure(Press("cmyk", {.gain = 0.2}), ramps, {.scatter = Scatter::usual});
  const auto wanted = MakeRefinement();
  ASSERT_EQ(wanted->SetLinearizationCurves(TCgats(right), {}, false), 0);
  for (const auto& [name, misread, told, answer] : cases) {
    SCOPED_TRACE(name);
    auto sheet = right;
    misread(sheet.lab);
    const auto refinement = MakeRefinement();
    // Empties what earlier calls have left, so that the last message below belongs to this chart.
    TakeMessages();
    EXPECT_EQ(refinement->SetLinearizationCurves(TCgats(sheet), {}, false), answer);
    const auto messages = TakeMessages();
    ASSERT_FALSE(messages.empty());
    EXPECT_THAT(messages.back().text, testing::HasSubstr(told));
    // A refused chart brings no curves to compare.
    if (answer != 0) continue;
    for (int ink = 0; ink < 4; ++ink)
      EXPECT_THAT(refinement->GetTones().curves[ink],
                  testing::Pointwise(testing::DoubleNear(1), wanted->GetTones().curves[ink]));
  }
}

TEST_F(Linearisation, ReadsSpectraAsItReadsLabs) {
  Patches ramps;
  for (int ink = 0; ink < 4; ++ink)
    for (int percent = 0; percent <= 100; percent += 2) ramps.emplace_back(4)[ink] = percent;
  // Gives the magenta curve of one and the same press, so the two results differ by the way of
  // measuring alone. Lab values and spectra of 36 wavelengths must agree within half a percent of
  // ink at each value.
  const auto findCurve = [&](const Measuring& measuring) {
    const auto refinement = MakeRefinement();
    const TCgats chart(Measure(Press("cmyk", {.gain = 0.2}), ramps, measuring));
    EXPECT_EQ(refinement->SetLinearizationCurves(chart, {}, false), 0);
    return refinement->GetTones().curves.at(1);
  };
  EXPECT_THAT(findCurve({.wavelengths = 36}), testing::Pointwise(testing::DoubleNear(0.5), findCurve({})));
}

TEST_F(Linearisation, RefusesFractionsOfInk) {
  // A solid written as 1 would pass for one percent of ink, so a chart whose amounts end there is
  // refused instead of being read as nearly blank.
  TCgats::Lists chart{.device = {{0, 0, 0, 0}, {0.5, 0, 0, 0}, {1, 0, 0, 0}}, .lab = {}};
  chart.lab.resize(3, {50, 0, 0});
  EXPECT_EQ(MakeRefinement()->SetLinearizationCurves(TCgats(chart), {}, false), -1);
  EXPECT_THAT(TakeMessages().back().text, testing::HasSubstr("charts have percents"));
}

// Text and solids would be screened. Those of newsprint hardly gain from their last tenth of ink.
TEST_F(Linearisation, LeavesSolidsSolid) {
  // Neither press has the excess density of the drifted one above, so nothing justifies holding
  // back a solid. The end of each curve is compared exactly: 99.9 would already be screened.
  const Press::Settings coated{.gain = 0.2}, newsprint{.gain = 0.22, .paper = 0.72, .density = 0.55};
  for (const auto& settings : {coated, newsprint}) {
    MeasuredPrint press(Press("cmyk", settings), Scatter::usual);
    const auto refinement = MakeRefinement(kProcess, true);
    ASSERT_EQ(refinement->SetLinearizationCurves(PrintChart(press), {}, false), 0);
    for (const auto& curve : refinement->GetTones().curves) EXPECT_EQ(curve.back(), 100) << settings.paper;
  }
}

// Steps at 0, 2, ... 100 percent; the colour of each is a function of the percentage.
template <class Colour>
InkRamp MakeRamp(const Colour& colour) {
  // The size of the ramp is fixed by its type, so the callable is asked once for each step; step
  // 25, for instance, gets 50 percent.
  InkRamp ramp;
  for (std::size_t step = 0; step < ramp.size(); ++step) ramp[step] = colour(PercentOfStep(step));
  return ramp;
}
// A straight line in Lab: 2 percent more ink always takes 1 from the lightness and adds 0.5 to the
// second component. Equal steps of ink are thus equal steps of colour, and its correction is an
// even curve.
const InkRamp kEvenRamp = MakeRamp([](double percent) {
  return LabColour{95 - percent / 2, percent / 4, 0};
});

TEST(InkRamps, AreFoundInAMeasuredChart) {
  struct Patch {
    std::vector<double> inks;
    double lightness;
  };
  // Builds a chart of two inks without paper, each tone having a lightness of 100 minus its
  // percentage. The step named by left is missing from the first ink; the default of -1 matches
  // none.
  const auto find = [](const std::vector<Patch>& more, double left = -1) {
    TCgats::Lists lists;
    const auto add = [&](const std::vector<double>& inks, double lightness) {
      lists.device.push_back(inks);
      lists.lab.push_back({lightness, 0, 0});
    };
    for (int percent = 2; percent <= 100; percent += 2) {
      if (percent != left) add({double(percent), 0}, 100 - percent);
      add({0, double(percent)}, 100 - percent);
    }
    for (const auto& [inks, lightness] : more) add(inks, lightness);
    return FindInkRamps(TCgats(lists), 2);
  };
  EXPECT_FALSE(find({})) << "no paper";
  EXPECT_FALSE(find({{{0, 0}, 100}}, 50)) << "no step of 50 percent";
  // Patches one percent away on either side don't replace the missing step. Below, 50.5 percent
  // does count for the step at 50.
  EXPECT_FALSE(find({{{0, 0}, 100}, {{49, 0}, 50}, {{51, 0}, 50}}, 50)) << "none near enough";

  const auto ramps = find({{{0, 0}, 94}, {{0, 0}, 98}, {{0, 50.5}, 53}, {{0, 50}, 53}, {{40, 60}, 10}});
  ASSERT_TRUE(ramps);
  // Readings of the same step are averaged. The papers of 94 and 98 give 96 and serve both inks;
  // the second ink has 50, 53 and 53 near 50 percent, which makes 52.
  EXPECT_EQ((*ramps)[0][0][0], 96);
  EXPECT_EQ((*ramps)[1][0][0], 96);
  EXPECT_EQ((*ramps)[1][25][0], 52);
  EXPECT_EQ((*ramps)[0][20][0], 60) << "overprints don't count";
  // Ramps written out as a chart must be found again without the slightest change.
  const auto again = FindInkRamps(MakeRampChart(*ramps), 2);
  ASSERT_TRUE(again);
  EXPECT_EQ(*again, *ramps);
}

TEST(InkRamps, GetEqualSteps) {
  // The second number of each case is how many percent of ink the solid is lowered by; the others
  // are the curve's expected values at 50 and 100.
  const struct {
    const char* name;
    InkRamp ramp;
    double belowSolid, atHalf, atEnd;
  } cases[] = {{"even", kEvenRamp, 0, 50, 100},
               {"to 80 percent", kEvenRamp, 20, 40, 80},
               {"too dark in the middle", MakeRamp([](double percent) {
                  // Lightness falls by 100 in all. Half of that is reached where 10 times the root
                  // is 50, so at 25 percent of ink.
                  return LabColour{100 - 10 * std::sqrt(percent), 0, 0};
                }),
                0, 25, 100},
               {"with a solid that noise makes lighter", MakeRamp([](double percent) {
                  // The solid reads 2.5, though 98 percent already reads 2. The curve must end at
                  // full ink all the same.
                  return LabColour{percent == 100 ? 2.5 : 100 - percent, 0, 0};
                }),
                0, 49.3, 100},
               {"without any ink", MakeRamp([](double) {
                  // With no colour difference there is nothing to divide into equal steps, and an
                  // even curve is expected.
                  return LabColour{95, 0, 0};
                }),
                0, 50, 100}};
  for (const auto& [name, ramp, belowSolid, atHalf, atEnd] : cases) {
    const auto curve = EqualizeRamp(ramp, belowSolid);
    ASSERT_EQ(curve.size(), kCurveValues);
    EXPECT_EQ(curve[0], 0) << name;
    EXPECT_NEAR(curve[50], atHalf, 0.5) << name;
    EXPECT_NEAR(curve[100], atEnd, 1e-6) << name;
  }
  // Takes the last case by position, so the ramp without any ink has to stay at the end of the
  // table. Its tone curve is zero at each of the 51 steps.
  EXPECT_EQ(MeasureToneCurve(std::end(cases)[-1].ramp), std::vector(51, 0.0));
}

// Behind it an ink loses colour again, or only costs: tones don't turn back, and have no ink without colour.
TEST(InkRamps, EndWithTheStrongestTone) {
  constexpr double kStrongest = 70;
  for (const double lost : {1.0, 0.0}) {  // by each percent of ink
    // Up to 70 percent the tone equals the ink. Behind it, a loss of 1 brings 100 percent of ink
    // back to a tone of 40, and a loss of 0 keeps it at 70.
    const auto printed = [&](double percent) {
      return std::min(percent, kStrongest - lost * (percent - kStrongest));
    };
    const InkRamp measured = MakeRamp([&](double percent) {
      return LabColour{100 - printed(percent), 0, 0};
    });
    std::vector<LabColour> wanted;
    for (int percent = 0; percent <= 100; ++percent) wanted.push_back({100.0 - percent, 0, 0});
    const std::vector<double> matched = MatchRamp(measured, wanted, INFINITY),
                              even = EqualizeRamp(measured, 0), limited = EqualizeRamp(measured, 20);
    // Matching follows the wanted tones and then stays at 70. Equal steps are spread over what can
    // be reached, so 50 percent becomes 35. Lowering the solid by 20 changes nothing, since the
    // limit of 80 lies above the strongest tone anyway.
    for (int percent = 0; percent <= 100; percent += 5) {
      EXPECT_NEAR(matched[percent], std::min<double>(percent, kStrongest), 3) << lost << ' ' << percent;
      EXPECT_NEAR(even[percent], kStrongest * percent / 100, 0.1) << lost << ' ' << percent;
      EXPECT_NEAR(limited[percent], kStrongest * percent / 100, 0.1) << lost << ' ' << percent;
    }
  }
}

TEST(InkRamps, AreJudged) {
  using enum Status;
  using enum TQor::InkSetInk;
  // The turn is in radians: 0.01 is about 0.6 degrees. The wanted and the turned ramp are 1.2
  // degrees apart, within the tolerance of 2, although their angles lie near 359 and near 1.
  const auto magenta = [](double turn, double solid = 60) {  // around the hue of 0 degrees
    return MakeRamp([=](double percent) {
      const double chroma = percent / 100 * solid;
      return LabColour{90 - percent / 2, chroma * std::cos(turn), chroma * std::sin(turn)};
    });
  };
  // The wrong ramp is 6.3 degrees off, which also moves its solid by more than 2; the hue is what
  // gets reported. The weak one has the right hue, but its solid misses 5 of 60 in chroma.
  const InkRamp wanted = magenta(-0.01), turned = magenta(0.01), wrong = magenta(0.1),
                weak = magenta(-0.01, 55);
  auto bent = MakeEvenCurve();
  // One value of 53 instead of 50 is enough to ask for a new linearisation.
  bent[50] += 3;
  const struct {
    const char* name;
    TQor::InkSetInk ink;
    // A null pointer means that there is no earlier measurement, and then the curve decides. With
    // one, the comparison with it decides: the bent curve passes if the ramp is unchanged, and an
    // even curve fails if the ramp has changed.
    const InkRamp &measured, *previous;
    std::vector<double> curve;
    Status status;
  } cases[] = {
      {"as wanted", Magenta, wanted, nullptr, MakeEvenCurve(), InTolerance},
      {"hues on both sides of 0 degrees", Magenta, turned, nullptr, MakeEvenCurve(), InTolerance},
      {"another hue", Magenta, wrong, nullptr, MakeEvenCurve(), HueOutOfTolerance},
      {"a weak solid", Magenta, weak, nullptr, MakeEvenCurve(), SolidOutOfTolerance},
      {"a dull black is no weak one", Black, weak, nullptr, MakeEvenCurve(), InTolerance},
      {"a curve that ends early", Magenta, wanted, nullptr, MakeEvenCurve(98.9), NeedsRelinearization},
      {"a bent curve", Magenta, wanted, nullptr, bent, NeedsRelinearization},
      {"the same as before", Magenta, wanted, &wanted, bent, InTolerance},
      {"changed since then", Magenta, wanted, &weak, MakeEvenCurve(), NeedsRelinearization}};
  for (const auto& [name, ink, measured, previous, curve, status] : cases)
    EXPECT_EQ(CheckRamp(measured, {.ink = ink,
                                   .wanted = wanted,
                                   .previous = previous,
                                   .curve = curve,
                                   .difference = TQor::DifferenceFunction::CIE1976,
                                   .hueTolerance = 2,
                                   .solidTolerance = 2}),
              status)
        << name;
}

TEST_F(Linearisation, WorksWithoutAProcess) {
  MeasuredPrint press(Press("cmyk"), Scatter::none);
  const TCgats chart = PrintChart(press);
  // The targets say how much less than full ink a solid gets, ink by ink. Magenta has 20 and ends
  // at 80; black has none and ends at 100.
  TProcRefinement refinement(opened_->Get(), {.inks = 4, .toneTargets = {{10, 20}}});
  // A reference, so it shows the result of each later call.
  const ToneCorrection& tones = refinement.GetTones();
  ASSERT_EQ(refinement.SetLinearizationCurves(chart, {}, false), 0);
  EXPECT_EQ(tones.curves[1], MakeEvenCurve(80));
  EXPECT_EQ(tones.curves[3], MakeEvenCurve());
  EXPECT_TRUE(tones.measured.empty());
  // With true the curves are made from the measured ramps, which are then kept; with false, above,
  // they were even and nothing measured was stored. The new target of 30 replaces the 10 for cyan.
  ASSERT_EQ(refinement.SetLinearizationCurves(chart, {30}, true), 0);
  EXPECT_NEAR(tones.curves[0].back(), 70, 1e-6);
  EXPECT_EQ(tones.measured.size(), 4);
  EXPECT_THAT(GetStatus(refinement), Each(Status::InTolerance));

  // One that corrects a process needs it, and its measured chart.
  const auto profile = MakeRefinement("ISOCoated_v2_eci.icc"), none = MakeRefinement("");
  std::vector<Status> channels;
  Status paper{};
  // A refusal must leave no half-made curves behind, and the status has to say that nothing was
  // checked.
  for (const auto& refused : {profile, none}) {
    EXPECT_EQ(refused->SetLinearizationCurves(chart, {}, false), -1);
    EXPECT_TRUE(refused->GetTones().IsEmpty());
    EXPECT_EQ(refused->GetLinearizationStatus(channels, paper, 2, 2, 2), -1);
    EXPECT_EQ(paper, Status::NotChecked);
  }
}

// Colours that were refined, too, don't count.
TEST_F(Linearisation, IsPrintedAlone) {
  MeasuredPrint press(Press("cmyk", {.gain = 0.18, .density = 1.15}), Scatter::none);
  TProcRefinement refinement(opened_->Get(), {.inks = 4, .inkSet = TQor::InkSet::CMYK, .isGlobal = false});
  refinement.InitForProfile(kProcess, false, {}, {});
  // Bytes count ink upwards, so 102 of 255 is 40 percent of cyan.
  const std::vector<std::uint8_t> colour{102, 0, 0, 0};
  // Takes the conversion as a member pointer, so that both are run on the same single pixel of
  // four interleaved bytes.
  const auto print = [&](int (TProcRefinement::*convert)(const LinkPixels&) const) {
    std::vector<std::uint8_t> printed(4);
    const auto in = PlanesOf(colour.data(), 4);
    const auto out = PlanesOf(printed.data(), 4);
    EXPECT_EQ((refinement.*convert)({.in = in, .inStep = 4, .out = out, .outStep = 4, .count = 1}), 0);
    return printed;
  };
  EXPECT_EQ(print(&TProcRefinement::Linearize), colour) << "there are no curves";
  ASSERT_EQ(refinement.SetLinearizationCurves(PrintChart(press), {}, false), 0);
  // The target is what the press makes of the uncorrected colour. It gives the refinement
  // something to correct beyond the curves.
  ASSERT_GT(refinement.Generate(DeviceValues(colour), press.Measure(colour)), 0);
  ASSERT_EQ(refinement.Iterate(0), 0);
  EXPECT_EQ(refinement.InitConvert(0, 0), -1) << "all would be blank";
  ASSERT_EQ(refinement.InitConvert(0, 255), 0);
  const std::uint8_t cyan = MakeToneTable(refinement.GetTones().curves[0])[102];
  // Makes sure that the curve really alters this tone; otherwise the next check would also pass
  // for a colour that was left alone.
  EXPECT_LT(cyan, 102);
  EXPECT_THAT(print(&TProcRefinement::Linearize), testing::ElementsAre(cyan, 0, 0, 0));
  EXPECT_NE(print(&TProcRefinement::Convert)[0], cyan);
}

TEST_F(Linearisation, TellsInksByTheirNames) {
  // Writes the ramps as text with the inks in the given order and reads them back, so the order of
  // columns reaches the refinement through the names alone.
  const auto findCurves = [this](std::string_view inks) {
    Patches ramps;
    for (std::size_t ink = 0; ink < inks.size(); ++ink)
      for (int percent = 0; percent <= 100; percent += 2) ramps.emplace_back(inks.size())[ink] = percent;
    // Orange can take less ink than the others, which helps to show a curve that landed on the
    // wrong ink.
    const Press press(inks, {.gain = 0.1, .mostOfInk = {{'o', 0.6}}});
    TProcRefinement refinement(
        opened_->Get(), {.inks = 7, .inkSet = TQor::InkSet::CMYKOGV, .toneTargets = std::vector<double>()});
    const TCgats chart = TCgats::FromText(WriteFile(Measure(press, ramps), {.inks = inks}));
    EXPECT_EQ(refinement.SetLinearizationCurves(chart, {}, true), 0);
    return refinement.GetTones().curves;
  };
  EXPECT_EQ(findCurves("cmykvgo"), findCurves("cmykogv"));
}

// Also where no letters stand for the inks.
TEST_F(Linearisation, ComesBackEqualFromAFile) {
  // This test saves, so it works in a library tree of its own and not in the fixture's. The cases
  // share one name, so each save after the first has to replace the one before.
  const LibraryTree tree;
  const auto library = tree.Open();
  const std::pair<int, TQor::InkSet> cases[] = {{4, TQor::InkSet::CMYK},
                                                {1, TQor::InkSet::MonoChrome},
                                                {3, TQor::InkSet::UserDefined},
                                                {2, TQor::InkSet::Unknown}};
  for (const auto& [inks, inkSet] : cases) {
    TProcRefinement refinement(library->Get(),
                               {.inks = inks, .inkSet = inkSet, .toneTargets = std::vector<double>()});
    std::vector<InkRamp> ramps;
    for (int ink = 1; ink <= inks; ++ink)
      ramps.push_back(MakeRamp([=](double percent) {
        // The solids lie 10, 20 and 30 below the paper for the first three inks. Their ramps
        // differ in scale, so a mix-up of channels shows in the measurements compared below.
        return LabColour{95 - std::sqrt(percent) * ink, 0, 0};
      }));
    ASSERT_EQ(refinement.SetLinearizationCurves(MakeRampChart(ramps), {}, true), 0) << inks;
    ASSERT_EQ(refinement.Save("Tones"), 0);
    const auto read = TProcRefinement::Load(library->Get(), "Tones");
    ASSERT_TRUE(read) << inks;
    EXPECT_EQ(read->GetTones().curves, refinement.GetTones().curves);
    EXPECT_TRUE(read->GetTones().ramps->HasSameMeasurementsAs(*refinement.GetTones().ramps));
  }
}

}  // namespace
