/*
 * Takes measured Labs of printed colours and decides which inks to print next, round by round. A
 * single colour is judged by the errors that the process made in its own earlier rounds, and the
 * search then aims beside the reference by the error still expected. A whole chart is first judged
 * for being the wrong sheet, and if enough patches were measured, a press model learnt from them
 * replaces the process as the predictor. Measurements have to be in the pairs before a chart is
 * handled, while the functions for single colours store them themselves. Device values run from 0
 * for full ink to 1 for none, and the press model takes the opposite, amounts.
 */
#include "refinement/pair_corrector.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <ranges>
#include <utility>

#include "cgats/judged_sheet.h"
#include "library/tlibrary.h"
#include "platform/numeric/finite.h"
#include "platform/numeric/geometry.h"
#include "platform/parallel/parallel_for.h"
#include "refinement/press_model.h"

using enum RefinementAction;

namespace {

// Smaller differences are lost in the noise of printing and measuring.
constexpr double kVisible = 0.5;

// The first rounds go only a part of the way: a press seldom answers as its process says.
double DampingOf(int round) {
  // Rounds up to 2 go 0.6 of the way, round 3 goes 0.75, round 4 about 0.94, and from round 5 on
  // it is the whole way, where the growth would pass 1.
  constexpr double kFirst = 0.6, kGrowth = 1.25;
  return std::min(kFirst * std::pow(kGrowth, std::max(round - 2, 0)), 1.0);
}

// What is worth correcting: where nearly all of the difference is one of lightness, or none of it, the rest
// is noise.
struct Correction {
  RefinementAction action;
  LabColour step;
};

// A difference of (4, 0.5, 0) has a colour part of 0.5, less than a quarter of 4, so only the
// lightness is corrected. With (0.2, 1, 0) it is the other way round and only the colour is. With
// (3, 2, 0) neither part is small and the whole difference is taken.
Correction FindCorrection(const LabColour& printed, const LabColour& reference) {
  constexpr double kLittle = 0.25;  // of the other part
  const LabColour missing{reference[0] - printed[0], reference[1] - printed[1], reference[2] - printed[2]};
  const double lightness = std::abs(missing[0]), colour = std::hypot(missing[1], missing[2]);
  if (lightness < kLittle * colour) return {RefinedChroma, {0, missing[1], missing[2]}};
  if (colour > 0 && colour < kLittle * lightness) return {RefinedLightness, {missing[0], 0, 0}};
  return {Refined, missing};
}

// A part of the way from some device values to others.
std::vector<double> GoTowards(std::span<const double> from, std::span<const double> to, double part) {
  // The part may be above 1, when a tiny step is lengthened, and then the line runs on beyond the
  // second values. The clamp keeps such inks between none and full.
  std::vector<double> device;
  for (std::size_t ink = 0; ink < from.size(); ++ink)
    device.push_back(std::clamp(std::lerp(from[ink], to[ink], part), 0.0, 1.0));
  return device;
}

// Of all inks together, where 1 is a whole one.
double GetChange(std::span<const double> from, std::span<const double> to) {
  double change = 0;
  for (std::size_t ink = 0; ink < from.size(); ++ink) change += std::abs(to[ink] - from[ink]);
  return change;
}

// Presses print whole bytes. The nearest ones are seldom the best together.
template <class MissedBy>
std::vector<double> ChooseBytes(std::span<const double> device, const MissedBy& missedBy) {
  // An ink less than a hundredth of a byte above its lower one counts as whole and isn't tried
  // both ways. This keeps down the number of combinations, which doubles with each ink in between:
  // 16 for four inks, 128 for seven.
  constexpr double kWhole = 0.01;
  const std::vector<std::uint8_t> lower = InkBytes(device, Rounding::down);
  std::vector<std::size_t> between;
  for (std::size_t ink = 0; ink < lower.size(); ++ink)
    if ((1 - device[ink]) * 255 - lower[ink] > kWhole) between.push_back(ink);
  // Stays the answer when no combination can be predicted: missedBy then gives infinity, which
  // never gets below the first least, and the device values come back unrounded.
  std::vector<double> best(device.begin(), device.end());
  double least = std::numeric_limits<double>::infinity();
  // Each bit of the choice raises one of the inks in between to its next byte. With inks 0 and 2
  // in between, choice 2 raises ink 2 alone. Choice 0 comes first, so of equally good ones the one
  // with the least raised wins.
  for (unsigned choice = 0; choice < 1U << between.size(); ++choice) {
    std::vector<std::uint8_t> bytes = lower;
    for (std::size_t i = 0; i < between.size(); ++i)
      if (choice >> i & 1) ++bytes[between[i]];
    std::vector<double> tried = DeviceValues(bytes);
    const double missed = missedBy(tried);
    if (missed >= least) continue;
    least = missed;
    best = std::move(tried);
  }
  return best;
}

// Between device values and amounts of ink.
std::vector<double> Complement(std::span<const double> values) {
  std::vector<double> others;
  for (const double value : values) others.push_back(1 - value);
  return others;
}

// The pointers lead into the caller's pairs, so these mustn't move while the sheet is in use. Rows
// of the sheet aren't indices of the pairs: one without a measurement is left out and those after
// it move up.
std::vector<TRefinementPair*> GetSheet(std::span<TRefinementPair> pairs) {
  std::vector<TRefinementPair*> sheet;
  for (TRefinementPair& pair : pairs)
    if (pair.GetLast().measured) sheet.push_back(&pair);
  return sheet;
}

// A press prints the colours of its process, on other paper and with other gain and strength of each ink.
std::string FindFault(const PressModel& press) {
  // Compared with what the model usually leaves unexplained, before its error is looked at. An
  // empty answer means that the sheet can be used.
  constexpr double kOtherInks = 11;  // in Lab
  if (press.GetUsualRest() > kOtherInks)
    return std::string(kOfOtherChart) + " If an earlier sheet was a wrong one, begin a new refinement.";
  return TellMisread(press.GetError(), press.GetDistances());
}

}  // namespace

// Asked before a measurement is stored: a NaN would make each later comparison of differences
// false.
bool IsColour(const LabColour& lab) { return AllFinite(lab); }

LabColour RoundLab(const LabColour& lab) {
  // Five decimals are kept, so 52.1234567 becomes 52.12346.
  constexpr double kSteps = 1e5;
  LabColour rounded;
  std::ranges::transform(lab, rounded.begin(),
                         [](double value) { return std::nearbyint(value * kSteps) / kSteps; });
  return rounded;
}

// The search reads settings_, as the parameter has been moved from by then. Therefore settings_
// has to be declared before search_ in the class.
PairCorrector::PairCorrector(Settings settings, const TProc::ToXYZPar& par, const TLabSpace& space)
    : settings_(std::move(settings)),
      par_(par),
      space_(space),
      search_(*settings_.process, settings_.rules, settings_.cmykTolerance) {}

std::unique_ptr<const PairCorrector> PairCorrector::Make(Settings settings) {
  if (!settings.process) return nullptr;
  TProc& process = *settings.process;
  const TLibrary& library = *process.GetLibrary();
  const TProc::ToXYZPar par{.intent = settings.rules.intent,
                            .illuminant = library.GetDefaultIlluminant(),
                            .observer = library.GetDefaultObserver(),
                            .geometry = library.GetDefaultGeometry()};
  // Predict calls the process without preparing it, so this has to succeed first, and with the
  // same parameters that the corrector keeps.
  if (process.PrepareToXYZ(par) != 0) return nullptr;
  const auto space = process.GetLabSpace(par.intent, par.illuminant, par.observer);
  if (!space) return nullptr;
  return std::unique_ptr<const PairCorrector>(new PairCorrector(std::move(settings), par, *space));
}

std::optional<LabColour> PairCorrector::Predict(std::span<const double> device) const {
  // Holds XYZ after the first call and is then converted in place.
  LabColour lab;
  if (settings_.process->ToXYZOneInit(device, lab, par_) != 0) return std::nullopt;
  space_.XYZToLab(lab, lab);
  TLabSpace::ClampLab(lab);
  return lab;
}

// The square spares a root where differences are only ranked. Whoever subtracts them or compares
// them with a tolerance in Lab units has to take the root first.
double PairCorrector::SquareDifference(const LabColour& reference, const LabColour& lab) const {
  return TLabSpace::CalcSquareDeltaEConvertedStatic(reference, lab, settings_.rules.difference);
}

// ---- a measurement is judged ----

std::vector<PairCorrector::Print> PairCorrector::GetPrints(const TRefinementPair& pair) const {
  // The latest round comes first, and the callers rely on that: EstimatePrint gives it the most
  // weight, and EvaluatePair takes the first print for the current one. The prints point to rounds
  // of the pair and must be used before it changes.
  std::vector<Print> prints;
  for (const RefinementRound& round : pair.GetRounds() | std::views::reverse) {
    if (!round.measured || round.device.empty()) continue;
    const auto predicted = Predict(round.device);
    if (!predicted) continue;
    // The error starts as the measured colour, from which the predicted one is then taken: L 53
    // measured for 50 predicted leaves 3.
    Print& print = prints.emplace_back(Print{&round, *predicted, *round.measured});
    for (int i = 0; i < 3; ++i) print.error[i] -= print.predicted[i];
  }
  // A measurement that those before and after it contradict was a slip.
  constexpr double kLeastSlip = 3, kTimes = 3;
  // The first and the last print are never dropped, since they have a neighbour on one side only.
  // Errors are compared rather than colours, because the inks differ from round to round. Where
  // the two neighbours' errors are 1 apart, the one between them must be more than 3 + 3 * 1 = 6
  // from the nearer of them to go.
  for (std::size_t i = 1; i + 1 < prints.size(); ++i) {
    const LabColour &later = prints[i - 1].error, &earlier = prints[i + 1].error;
    const double off = std::min(Distance(prints[i].error, later), Distance(prints[i].error, earlier));
    if (off > kLeastSlip + kTimes * Distance(later, earlier))
      prints.erase(prints.begin() + static_cast<std::ptrdiff_t>(i));
  }
  return prints;
}

// The process is wrong in much the same way for colours nearby. What was measured lately counts most: the
// press may have changed since the others.
LabColour PairCorrector::EstimatePrint(std::span<const Print> prints, const LabColour& predicted) {
  // Suppose the latest print has an error of 2 at the predicted colour itself, and the one before
  // has 4 at a distance of 1. Their weights are 1 and 0.5 / 2 = 0.25, and the error becomes (2 +
  // 1) / 1.25 = 2.4. There must be at least one print, or the weights sum to 0 and the result is
  // NaN.
  constexpr double kOfEarlierRound = 0.5;
  LabColour errors{};
  double weights = 0, ofRound = 1;
  for (const Print& print : prints) {
    const double weight = ofRound / (1 + std::pow(Distance(print.predicted, predicted), 2));
    for (int i = 0; i < 3; ++i) errors[i] += weight * print.error[i];
    weights += weight;
    ofRound *= kOfEarlierRound;
  }
  LabColour printed = predicted;
  for (int i = 0; i < 3; ++i) printed[i] += errors[i] / weights;
  return printed;
}

// Judges the last print without looking for new inks: it is kept, or an earlier round that
// promises a better colour is taken up again.
RefinementAction PairCorrector::EvaluatePair(TRefinementPair& pair, const LabColour& measured,
                                             int round) const {
  if (!IsColour(measured)) return None;
  // Keeps a second call for the same round from adding to the pair twice.
  if (pair.CountRounds() > round) return AlreadyRefined;
  if (pair.GetLast().device.empty()) return GridChart;
  pair.SetMeasurement(RoundLab(measured), settings_.rules);
  if (pair.GetLast().isWithinTolerance) {
    pair.AddIteration(OnTarget);
    return OnTarget;
  }
  // Rounds are compared by what they would print now, with the errors of all prints taken into
  // account, and not by their single measurements, which carry noise.
  const std::vector<Print> prints = GetPrints(pair);
  const auto best = std::ranges::min_element(prints, {}, [&](const Print& print) {
    return SquareDifference(pair.GetReference(), EstimatePrint(prints, print.predicted));
  });
  // The first print is the current one, and min_element returns the first of equals, so a tie
  // keeps it. Without any print there is nothing to go back to either.
  if (best == prints.begin() || best == prints.end()) {
    pair.AddIteration(Kept);
    return Kept;
  }
  pair.RevertTo(*best->round, settings_.rules);
  return Reverted;
}

// Stores the measurement but adds no round. The action returned tells what a correction would go
// for, from the measurement alone.
RefinementAction PairCorrector::Record(TRefinementPair& pair, const LabColour& measured) const {
  if (!IsColour(measured)) return None;
  if (pair.GetLast().device.empty()) return GridChart;
  pair.SetMeasurement(RoundLab(measured), settings_.rules);
  // Only the first measurement is taken for the input values; later rounds were printed with other
  // inks.
  if (!pair.GetInputValuesMeasured()) pair.SetInputValuesMeasured(measured);
  if (pair.GetLast().isWithinTolerance) return OnTarget;
  return pair.GetAction() == Eclipsed ? Eclipsed : FindCorrection(measured, pair.GetReference()).action;
}

// Round 0 skips the test for a repeated call. None and GridChart come back from Record before
// anything was stored, so there is nothing to refine then.
RefinementAction PairCorrector::RefinePair(TRefinementPair& pair, const LabColour& measured,
                                           int round) const {
  if (round > 0 && pair.CountRounds() > round) return AlreadyRefined;
  const RefinementAction asked = Record(pair, measured);
  return asked == None || asked == GridChart ? asked : RefineAlone(pair, round);
}

// Nothing is returned when the Labs don't belong to a grid of this pair, by being too many or too
// few, while None means that they do but can't be used.
std::optional<RefinementAction> PairCorrector::ProcessPoints(TRefinementPair& pair,
                                                             std::span<const LabColour> labs, int round,
                                                             BestPoint next) const {
  const auto& grid = pair.GetLast().grid;
  if (!grid || grid->points.empty() || labs.size() != grid->points.size()) return std::nullopt;
  if (!std::ranges::all_of(labs, IsColour)) return None;
  std::vector<LabColour> rounded(labs.size());
  std::ranges::transform(labs, rounded.begin(), RoundLab);
  const auto square = [&](const LabColour& lab) { return SquareDifference(pair.GetReference(), lab); };
  const auto nearest = std::ranges::min_element(rounded, {}, square);
  const int best = static_cast<int>(nearest - rounded.begin());
  const auto aim = Predict(grid->points[best]);
  if (!aim) return None;

  // The old measurement and the prediction's index belong to the pair and are read before the
  // calls below change it. Without an old measurement the difference before is infinite, so the
  // grid counts neither as worse nor as a small gain.
  const LabColour* const last = pair.GetLastMeasurement();
  const double before = last ? square(*last) : INFINITY;
  const int prediction = grid->prediction;
  pair.SetGridPointLabs(rounded);
  pair.SelectGridPoint(best, *aim);
  if (prediction > 0 && !pair.GetInputValuesMeasured()) pair.SetInputValuesMeasured(rounded[prediction]);
  // Even the best point is worse than what was printed before. It is still recorded, and then the
  // pair goes back.
  if (square(*nearest) > before) {
    pair.SetMeasurement(*nearest, settings_.rules);
    pair.RevertToPrevious(settings_.rules);
    return Reverted;
  }
  // Roots are needed since squares don't subtract: from 9 to 4 the gain is 1, not 5.
  const bool gainsLittle = std::sqrt(before) - std::sqrt(square(*nearest)) <= settings_.smallestGain;
  if (next == BestPoint::kept || gainsLittle) return EvaluatePair(pair, *nearest, round);
  return next == BestPoint::recorded ? Record(pair, *nearest) : RefinePair(pair, *nearest, round);
}

// ---- the next inks ----

RefinementAction PairCorrector::RefineAlone(TRefinementPair& pair, int round) const {
  // A step shows when it reaches half a byte, about 0.00196.
  constexpr double kGrowth = 1.25, kMostGrown = 5, kByte = 1 / 255.0;
  const RefinementRound& last = pair.GetLast();
  if (last.isWithinTolerance || last.action == Eclipsed) {
    // Copied, because last refers to a round inside the pair, which AddIteration changes.
    const RefinementAction action = last.action == Eclipsed ? Eclipsed : OnTarget;
    pair.AddIteration(action);
    return action;
  }
  // Not what was aimed at then: by now the press may have another process.
  const auto now = Predict(last.device);
  if (!now) return None;
  // The correction starts from the estimated print instead of the bare measurement, so that the
  // noise of one reading is evened out by earlier rounds.
  const Correction correction = FindCorrection(EstimatePrint(GetPrints(pair), *now), pair.GetReference());
  // The search knows only the process, so the aim is shifted by the error expected of it. If the
  // process says L 50, the print is estimated as 53 and 51 is wanted, the step is -2 and the aim
  // 48, which should print as 51.
  LabColour aim = *now;
  for (int i = 0; i < 3; ++i) aim[i] += correction.step[i];
  const InkSearch::Prediction predict = [this](std::span<const double> device) { return Predict(device); };
  const auto found = search_.Find({pair, aim, predict}, last.device);
  if (!found) return None;
  if (found->GainsNothing()) {
    pair.AddIteration(OutOfGamut);
    return OutOfGamut;
  }

  const std::vector<double>& current = last.device;
  double largest = 0;
  for (std::size_t ink = 0; ink < current.size(); ++ink)
    largest = std::max(largest, std::abs(found->device[ink] - current[ink]));
  // A step that no byte shows is lengthened, where that is all it needs.
  double factor = DampingOf(round);
  while (largest * factor < kByte / 2 && factor < kMostGrown) factor *= kGrowth;
  // A largest change of 0.001 begins at 0.6 and grows to a factor of 2.29, which makes 0.0023 and
  // shows. One of 0.0003 ends at 5.59 with 0.0017, still too little, and is reported as
  // NothingLeft.
  const RefinementAction action = largest * factor < kByte / 2 ? NothingLeft : correction.action;
  std::vector<double> device = GoTowards(current, found->device, factor);
  const auto printed = Predict(device);
  if (!printed) return None;
  pair.AddIterationWithValues(std::move(device), *printed, action, settings_.rules);
  return action;
}

// ---- a chart ----

// From the last print of each colour backwards. Those that were left out know no more when the others were
// printed.
std::optional<PressModel> PairCorrector::LearnPress(const Sheet& sheet, End end) const {
  constexpr std::size_t kMostPrints = 4;
  std::vector<PressModel::Print> prints;
  for (std::size_t before = 0; before < kMostPrints; ++before) {
    PressModel::Print print(sheet.size());
    for (std::size_t row = 0; row < sheet.size(); ++row) {
      // Rounds are counted back from each colour's own last one. A colour with fewer rounds leaves
      // its row empty, so that rows stay aligned between the prints.
      const auto& rounds = sheet[row]->GetRounds();
      if (rounds.size() <= before) continue;
      const RefinementRound& patch = rounds[rounds.size() - 1 - before];
      // Supposes that the sheet was read from its other end: the first row gets the last row's
      // measurement, and so on. Only the latest print is turned.
      const bool isTurned = before == 0 && end == End::last;
      const auto& measured = isTurned ? sheet[sheet.size() - 1 - row]->GetLast().measured : patch.measured;
      // What follows from others is printed as these tell by then.
      if (measured && !patch.device.empty() && patch.action != Eclipsed)
        print[row] = {Complement(patch.device), *measured};
    }
    // Too few patches end the search, so prints older than a sparse one aren't used. If already
    // the latest has too few, there is no model and the callers go by the process alone.
    if (std::ranges::count_if(print, &std::optional<PressModel::Patch>::has_value) <
        PressModel::CountNeeded(settings_.process->GetNrInks()))
      break;
    // Read from the latest backwards, but handed over with the oldest first.
    prints.insert(prints.begin(), std::move(print));
  }
  if (prints.empty()) return std::nullopt;
  const auto process = [this](std::span<const double> amounts) { return Predict(Complement(amounts)); };
  return PressModel(settings_.process->GetNrInks(), process, prints);
}

// Needs a press and a patch without any ink, which has all device values at 1; otherwise nothing
// can be told.
std::string PairCorrector::TellOtherWhiteOf(const Sheet& sheet) const {
  const auto paper = std::ranges::find_if(sheet, [](const TRefinementPair* pair) {
    return std::ranges::all_of(pair->GetLast().device, [](double value) { return value == 1; });
  });
  if (!settings_.rules.isPress || paper == sheet.end()) return {};
  return TellOtherWhite(
      *settings_.process,
      settings_.rules.intent == TQor::RenderingIntent::Relative ? White::ofPaper : White::ofLight,
      *(*paper)->GetLast().measured);
}

JudgedPatches PairCorrector::Judge(const Sheet& sheet, const std::optional<PressModel>& press) const {
  if (std::string other = TellOtherWhiteOf(sheet); !other.empty()) return {.fault = std::move(other)};
  if (press) {
    std::string fault = FindFault(*press);
    // Learnt again from the turned sheet, and if that has no fault, the reading direction was the
    // mistake. The second model surely exists: each row of the sheet has a last measurement, so
    // turning them leaves as many patches as before.
    if (!fault.empty() && FindFault(*LearnPress(sheet, End::last)).empty()) fault = kReadFromOtherEnd;
    return {.slips = press->GetSlips(), .fault = std::move(fault)};
  }
  // Without a model the patches are held against the process. One that it can't predict is
  // expected to be as measured and so adds no difference.
  std::vector<MeasuredPatch> patches;
  for (const TRefinementPair* pair : sheet) {
    const RefinementRound& last = pair->GetLast();
    patches.push_back({last.device, Predict(last.device).value_or(*last.measured), *last.measured});
  }
  return JudgePatches(patches);
}

// A fault returns before any pair is touched, so the same pairs can be measured again.
JudgedPatches PairCorrector::RefineTogether(std::span<TRefinementPair> pairs, int round) const {
  const Sheet sheet = GetSheet(pairs);
  const auto press = LearnPress(sheet, End::first);
  JudgedPatches judged = Judge(sheet, press);
  if (!judged.fault.empty()) return judged;
  // Runs in parallel over rows. Each row changes only its own pair, while the model and the
  // judgement are just read.
  const auto refine = [&](int first, int end) {
    for (int row = first; row < end; ++row) {
      TRefinementPair& pair = *sheet[row];
      const RefinementRound& last = pair.GetLast();
      // With a model, slips are refined too, since it tells their colour from the others. Without
      // one they are kept as they are, and so is a colour for which RefineAlone finds nothing. The
      // search among the slips needs them in ascending order.
      if (settings_.rules.IsKept(pair.GetInput()))
        pair.KeepInput();
      else if (press && !last.isWithinTolerance && last.action != Eclipsed)
        RefineBy(*press, pair);
      else if ((!press && std::ranges::binary_search(judged.slips, row)) || RefineAlone(pair, round) == None)
        pair.AddIteration(Kept);
    }
    return 0;
  };
  TQor::ParallelFor(refine, static_cast<int>(sheet.size()), 1);
  return judged;
}

JudgedPatches PairCorrector::EvaluateTogether(std::span<TRefinementPair> pairs, std::span<const int> last,
                                              int round) const {
  const Sheet sheet = GetSheet(pairs);
  JudgedPatches judged = Judge(sheet, LearnPress(sheet, End::first));
  if (!judged.fault.empty()) return judged;
  for (std::size_t row = 0; row < sheet.size(); ++row) {
    TRefinementPair& pair = *sheet[row];
    // The caller's indices count all pairs and must ascend, while slips count rows of the sheet.
    // If pair 1 of three has no measurement, pair 2 is found in row 1.
    if (!std::ranges::binary_search(last, &pair - pairs.data())) continue;
    if (std::ranges::binary_search(judged.slips, static_cast<int>(row)))
      pair.AddIteration(Kept);
    else
      EvaluatePair(pair, LabColour(*pair.GetLast().measured), round);
  }
  return judged;
}

// The first correction begins with as much of each ink as the job asks for, so that black, too, rises evenly
// from colour to colour. It gives way as far as that helps.
std::optional<InkSearch::Found> PairCorrector::FindInks(const TRefinementPair& pair, const PressModel& press,
                                                        const InkSearch::Prediction& print) const {
  // Another look must miss by at most 0.95 of the best so far: after 1.0, a 0.94 is taken and a
  // 0.96 ends the search, unused. Below 0.05 no further look is worth it.
  constexpr double kMet = 0.05, kLeastGain = 0.95;
  constexpr int kMostLooks = 6;
  // The input holds the amounts that the job asks for, and the model tells which ones print like
  // them. Later corrections start from the inks of the last round.
  const std::vector<double> start =
      pair.GetRounds().size() > 1 ? pair.GetLast().device
                                  : Complement(press.FindAmounts(Complement(DeviceValues(pair.GetInput()))));
  std::optional<InkSearch::Found> best;
  for (int look = 0; look < kMostLooks; ++look) {
    // The aim is the reference itself, unlike in RefineAlone, because the predictions come from
    // the press model and already contain the errors of the press.
    auto found = search_.Find({pair, pair.GetReference(), print}, best ? best->device : start);
    if (!found || (best && found->missed > kLeastGain * best->missed)) break;
    best = std::move(found);
    if (best->missed < kMet) break;
  }
  return best;
}

// What is printed now was measured. The farther other inks and their colour are from it, the less is known of
// them: where much changes for a little gain, half of the way is better, or none.
void PairCorrector::RefineBy(const PressModel& press, TRefinementPair& pair) const {
  // Lab differences for a whole ink, for one that nobody measured in such amounts, and for a difference of 1.
  constexpr double kUnknownOfInk = 1, kUnknownOfUnprinted = 200, kUnknownOfLab = 0.3;
  constexpr double kParts[] = {1, 0.5, 0.25};
  // The Lab difference that single patches seldom lie farther off, for an error of 1.
  constexpr double kScatter = 4.5;
  const RefinementRound& last = pair.GetLast();
  const LabColour& wanted = pair.GetReference();
  const InkSearch::Prediction print = [&](std::span<const double> device) {
    return press.Predict(Complement(device));
  };
  const auto now = print(last.device);
  const auto found = now ? FindInks(pair, press, print) : std::nullopt;
  if (!found) {
    pair.AddIteration(Kept);
    return;
  }
  // Inks that can't be predicted miss infinitely and are never chosen.
  const auto missedBy = [&](std::span<const double> device) {
    const auto lab = print(device);
    return lab ? Distance(wanted, *lab) : std::numeric_limits<double>::infinity();
  };
  const double before = Distance(wanted, *now);
  // Staying with the present inks costs only what they miss, so a change must win with its
  // uncertainty added. Suppose 3 is missed now. The whole way misses 0.5, changes the inks by 0.8
  // and the colour by 3: 0.5 + 0.8 + 0.9 = 2.2, and it is taken. Half of the way, at 1.7 + 0.4 +
  // 0.45 = 2.55, is then no better.
  double least = before;
  std::vector<double> next = last.device;
  for (const double part : kParts) {
    std::vector<double> tried = ChooseBytes(GoTowards(last.device, found->device, part), missedBy);
    const double unknown = kUnknownOfInk * GetChange(last.device, tried) +
                           kUnknownOfUnprinted * press.GetUnprinted(Complement(tried)) +
                           kUnknownOfLab * Distance(*now, print(tried).value_or(*now));
    if (missedBy(tried) + unknown >= least) continue;
    least = missedBy(tried) + unknown;
    next = std::move(tried);
  }
  // The round keeps what the process says of the new inks, as in RefineAlone, and not what the
  // model says.
  const auto aim = Predict(next);
  // With a model error of 0.2 the limit is 4.5 * 0.2 = 0.9. A smaller gain can't be told from
  // scatter: the new inks are still stored, but the round is marked NothingLeft.
  const bool gainsLittle = before - missedBy(next) < std::max(kVisible, kScatter * press.GetError());
  if (aim && next != last.device)
    pair.AddIterationWithValues(std::move(next), *aim,
                                gainsLittle ? NothingLeft : FindCorrection(*last.measured, wanted).action,
                                settings_.rules);
  else
    pair.AddIteration(before < kVisible ? NothingLeft : OutOfGamut);
}
