/*
 * Makes, compares, stores and checks the tone curves of inks, from ramps that were measured of
 * each ink. ToProcess fits the curves to what a measured press predicts, and ToTargets makes them
 * without a process, for equal steps of colour or as even curves. Both keep the ramps as a chart,
 * from which MeasureSteps, CompareWith and CheckTones find them again. Files hold the curves
 * alone, so what ReadFrom returns has no ramps and can't be compared or checked.
 */
#include "refinement/tone_correction.h"

#include <cmath>
#include <string>

#include "inkset/ink_matching.h"
#include "inkset/inksettable.h"
#include "measured/tprocdata.h"
#include "platform/colour/cie.h"
#include "platform/colour/labspace.h"
#include "platform/colour/tcgats.h"
#include "platform/text/numbers.h"
#include "platform/text/topic_text.h"

using Status = TQor::TLinearizationChannelStatus;

namespace {

// Only a press whose chart was measured tells how its inks rise.
bool HasMeasuredRamps(TProc& process) {
  // The cast gives null for any other kind of process, which then counts as not measured.
  auto* const press = dynamic_cast<TProcData*>(&process);
  const auto data = press ? press->GetData() : nullptr;
  return data && data->IsComplete();
}

// What the process says of an ink for each percent from 0 to 100, as this paper shows it.
std::optional<std::vector<LabColour>> PredictRamp(TProc& process, int ink, TQor::RenderingIntent intent,
                                                  const LabColour& paper) {
  LabColour white = WhiteOfD50();
  // The relative prediction takes the paper as white. Reading it with the measured paper as its
  // white and converting it to D50 makes it comparable with the measured ramp. For other intents
  // both whites are D50.
  if (intent == TQor::RenderingIntent::Relative) TLabSpace(white).LabToXYZ(paper, white);
  std::vector<LabColour> ramp(kCurveValues);
  std::vector<double> device(process.GetNrInks(), 1.0);
  for (std::size_t percent = 0; percent < ramp.size(); ++percent) {
    // Device values run the other way: 30 percent of ink is 0.7. The other inks stay at 1.0,
    // without ink.
    device[ink] = 1 - static_cast<double>(percent) / 100;
    if (process.ToLab(device, ramp[percent], {.intent = intent}) != 0) return std::nullopt;
    TLabSpace::LabToLab(white, WhiteOfD50(), ramp[percent], ramp[percent]);
  }
  return ramp;
}

std::optional<std::vector<InkRamp>> FindRamps(const ToneCorrection& tones) {
  // The number of inks is taken from the curves, so these must be complete before the ramps are
  // looked for.
  return tones.ramps ? FindInkRamps(*tones.ramps, static_cast<int>(tones.curves.size())) : std::nullopt;
}

// ---- in files ----

std::vector<std::string> TopicsOfCurves(TQor::InkSet inkSet, std::size_t inks) {
  // Letters serve only when there is one for each ink. Otherwise inks are numbered from 1, as in
  // LinearizationForInk_1.
  const std::string letters = GetInkAbbreviationsInInkSet(inkSet);
  std::vector<std::string> topics;
  for (std::size_t ink = 0; ink < inks; ++ink)
    topics.push_back("LinearizationForInk_" +
                     (letters.size() == inks ? std::string(1, letters[ink]) : std::to_string(ink + 1)));
  return topics;
}

// Each item holds a part of the curve. The first value, that without ink, is always 0.
constexpr std::size_t kValuesInItem = 20;
// These names are how ReadCurve finds the values again: the first item is
// MappingForPercentages_1-20, the next MappingForPercentages_21-40.
std::string ItemOfCurve(std::size_t first) {
  return "MappingForPercentages_" + std::to_string(first) + "-" + std::to_string(first + kValuesInItem - 1);
}

void WriteCurve(std::span<const double> curve, RdbTopic& topic) {
  constexpr std::size_t kLongest = 255;  // that older programs read
  for (std::size_t first = 1; first < kCurveValues; first += kValuesInItem)
    topic.Set(ItemOfCurve(first), str_itemstr_from_double(curve.subspan(first, kValuesInItem), kLongest));
}

// Nothing for a damaged one.
std::optional<std::vector<double>> ReadCurve(const RdbTopic& topic) {
  // All values start at 0, which leaves the right one at index 0, as that is not in the file.
  std::vector<double> curve(kCurveValues);
  for (std::size_t first = 1; first < kCurveValues; first += kValuesInItem) {
    const std::string* const text = topic.Find(ItemOfCurve(first));
    if (!text || !str_double_from_itemstr(*text, std::span(curve).subspan(first, kValuesInItem)))
      return std::nullopt;
  }
  return curve;
}

}  // namespace

void ToneCorrection::MeasureSteps() {
  // Without ramps the list stays empty, rather than keeping values of an earlier chart.
  measured.clear();
  if (const auto found = FindRamps(*this))
    for (const InkRamp& ramp : *found) measured.push_back(MeasureToneCurve(ramp));
}

void ToneCorrection::OrderInks(std::span<const int> before) {
  OrderValues(curves, before);
  OrderValues(measured, before);
  // The chart is shared and constant, so a reordered copy takes its place and other holders keep
  // theirs.
  if (ramps) ramps = std::make_shared<const TCgats>(*ramps, before, 0.0);
}

std::optional<ToneCorrection> ToneCorrection::ToProcess(TProc& process, const std::vector<InkRamp>& ramps,
                                                        const RefinementRules& rules) {
  // Needs one ramp for each ink of the process, in the same order, since both are reached by the
  // same index.
  if (process.GetNrInks() != std::ssize(ramps) || !HasMeasuredRamps(process)) return std::nullopt;
  ToneCorrection tones{.ramps = std::make_shared<const TCgats>(MakeRampChart(ramps))};
  for (int ink = 0; ink < std::ssize(ramps); ++ink) {
    // The first patch of a ramp is bare paper, and the prediction is adapted to it.
    const auto wanted = PredictRamp(process, ink, rules.intent, ramps[ink][0]);
    if (!wanted) return std::nullopt;
    // A press must keep solid black solid, as RefinementRules::IsKept has it too, so there the
    // solid is given infinite worth in the match.
    const bool isKept = rules.isPress && ink == rules.black;
    tones.curves.push_back(MatchRamp(ramps[ink], *wanted, isKept ? INFINITY : kWorthOfSolid));
  }
  // Only now, as the ramps are found by the number of curves.
  tones.MeasureSteps();
  return tones;
}

ToneCorrection ToneCorrection::ToTargets(std::vector<double> belowSolid, const std::vector<InkRamp>& ramps,
                                         Steps steps) {
  const bool areEqual = steps == Steps::ofColour;
  ToneCorrection tones{.ramps = std::make_shared<const TCgats>(MakeRampChart(ramps))};
  // Inks without a value of their own get 0, which is full solid; values beyond the last ink are
  // dropped.
  belowSolid.resize(ramps.size());
  // An even curve for an ink that shall stay 15 below solid is made for 85, whatever its ramp
  // says.
  for (std::size_t ink = 0; ink < ramps.size(); ++ink)
    tones.curves.push_back(areEqual ? EqualizeRamp(ramps[ink], belowSolid[ink])
                                    : MakeEvenCurve(100 - belowSolid[ink]));
  if (areEqual) tones.MeasureSteps();
  return tones;
}

double ToneCorrection::CompareWith(TProc& process, const RefinementRules& rules) const {
  const auto found = FindRamps(*this);
  // The curves are made anew from the same ramps, so a difference comes from the process or the
  // rules.
  const auto now = found ? ToProcess(process, *found, rules) : std::nullopt;
  // 0 also stands for what can't be compared, not just for equal curves.
  if (!now) return 0;
  double sum = 0;
  for (std::size_t ink = 0; ink < curves.size(); ++ink)
    for (std::size_t i = 0; i < kCurveValues; ++i) sum += std::abs(now->curves[ink][i] - curves[ink][i]);
  // The mean over all inks and percents: when one ink of four is off by 4 throughout and the
  // others agree, the answer is 1.
  return sum / static_cast<double>(curves.size() * kCurveValues);
}

void ToneCorrection::WriteTo(TopicText& file, TQor::InkSet inkSet) const {
  const auto topics = TopicsOfCurves(inkSet, curves.size());
  for (std::size_t ink = 0; ink < curves.size(); ++ink) WriteCurve(curves[ink], file.Add(topics[ink]));
}

std::optional<ToneCorrection> ToneCorrection::ReadFrom(const TopicText& file, TQor::InkSet inkSet, int inks) {
  ToneCorrection tones;
  for (const std::string& name : TopicsOfCurves(inkSet, inks)) {
    const RdbTopic* const topic = file.Find(name, NameCase::any);
    auto curve = topic ? ReadCurve(*topic) : std::nullopt;
    // One missing or damaged curve rejects the whole set, so that no ink goes without its
    // correction.
    if (!curve) return std::nullopt;
    tones.curves.push_back(std::move(*curve));
  }
  return tones;
}

std::optional<ToneStatus> CheckTones(const ToneCorrection& tones, const ToneCheck& check) {
  // Both are found from their charts, so tones that were read from a file give no status. A
  // missing previous correction is no obstacle: the inks are then checked without it.
  const auto measured = FindRamps(tones);
  const auto previous = check.previous ? FindRamps(*check.previous) : std::nullopt;
  const std::size_t inks = check.inks.size();
  if (!measured || measured->size() != inks || check.process.GetNrInks() != std::ssize(check.inks))
    return std::nullopt;

  ToneStatus status{.paper = Status::NotChecked, .inks = {}};
  InkRamp wanted;
  for (std::size_t ink = 0; ink < inks; ++ink) {
    const auto predicted =
        PredictRamp(check.process, static_cast<int>(ink), check.rules.intent, (*measured)[ink][0]);
    if (!predicted) return std::nullopt;
    // The prediction has a value for each percent and the ramp a patch for every second one, so
    // step 10 is compared with 20 percent.
    for (std::size_t step = 0; step < wanted.size(); ++step) wanted[step] = (*predicted)[2 * step];
    status.inks.push_back(CheckRamp((*measured)[ink], {.ink = check.inks[ink],
                                                       .wanted = wanted,
                                                       .previous = previous ? &(*previous)[ink] : nullptr,
                                                       .curve = tones.curves[ink],
                                                       .difference = check.rules.difference,
                                                       .hueTolerance = check.hueTolerance,
                                                       .solidTolerance = check.solidTolerance}));
  }
  // All ramps begin with the same paper.
  const double square =
      TLabSpace::CalcSquareDeltaEConvertedStatic(measured->back()[0], wanted[0], check.rules.difference);
  // Squares are compared, so a tolerance of 3 admits up to 9. A negative tolerance accepts any
  // paper.
  if (check.paperTolerance < 0 || square <= check.paperTolerance * check.paperTolerance)
    status.paper = Status::InTolerance;
  return status;
}
