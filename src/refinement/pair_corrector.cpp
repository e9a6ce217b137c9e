#include "refinement/pair_corrector.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "colourdb/patch_grid.h"
#include "library/tlibrary.h"
#include "platform/numeric/finite.h"
#include "separation/ink_refinement.h"

using enum RefinementAction;

namespace {

// Smaller differences are lost in the noise of printing and measuring.
constexpr double kVisible = 0.5;

// The first rounds go only a part of the way: a press seldom answers as its process says.
double DampingOf(int round) {
  constexpr double kFirst = 0.6, kGrowth = 1.25;
  return std::min(kFirst * std::pow(kGrowth, std::max(round - 2, 0)), 1.0);
}

// Where much ink changes, the process knows less of where that leads.
double StepFactor(double damping, double change) {
  constexpr double kMuch = 0.4, kVeryMuch = 0.8, kCareful = 0.3;
  const double part = std::clamp((change - kMuch) / (kVeryMuch - kMuch), 0.0, 1.0);
  return std::lerp(damping, kCareful, part);
}

// How much of a difference is corrected at once.
double WeightOf(double difference) {
  constexpr double kSmall = 2.5, kLarge = 7.5, kWeightOfLarge = 0.5;
  const double part = std::clamp((difference - kSmall) / (kLarge - kSmall), 0.0, 1.0);
  return std::lerp(1, kWeightOfLarge, part);
}

// What is worth correcting: where nearly all of the difference is one of lightness, or none of it, the rest
// is noise.
struct Correction {
  RefinementAction action;
  LabColour step;
};

Correction FindCorrection(const LabColour& measured, const LabColour& reference) {
  constexpr double kMostlyColour = 0.5, kMostlyLightness = 2;
  const LabColour missing{reference[0] - measured[0], reference[1] - measured[1], reference[2] - measured[2]};
  const double lightness = std::abs(missing[0]), colour = std::hypot(missing[1], missing[2]);
  double ofLightness = WeightOf(lightness), ofColour = WeightOf(colour);
  RefinementAction action = Refined;
  if (colour > 0 && lightness < kMostlyColour * colour) {
    action = RefinedChroma;
    ofLightness = 0;
  } else if (colour > 0 && lightness > kMostlyLightness * colour) {
    action = RefinedLightness;
    ofColour = 0;
  }
  return {action, {ofLightness * missing[0], ofColour * missing[1], ofColour * missing[2]}};
}

double Distance(const LabColour& a, const LabColour& b) {
  return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

}  // namespace

bool IsColour(const LabColour& lab) { return AllFinite(lab); }

LabColour RoundLab(const LabColour& lab) {
  constexpr double kSteps = 1e5;
  LabColour rounded;
  std::ranges::transform(lab, rounded.begin(),
                         [](double value) { return std::nearbyint(value * kSteps) / kSteps; });
  return rounded;
}

PairCorrector::PairCorrector(Settings settings, const TProc::ToXYZPar& par, const TLabSpace& space)
    : settings_(std::move(settings)), par_(par), space_(space) {
  if (settings_.process->GetNrInks() > 4) inkOrder_ = settings_.process->GetInkOrder();
}

std::unique_ptr<const PairCorrector> PairCorrector::Make(Settings settings) {
  if (!settings.process) return nullptr;
  TProc& process = *settings.process;
  const TLibrary& library = *process.GetLibrary();
  const TProc::ToXYZPar par{
      .intent = settings.isRelative ? TQor::RenderingIntent::Relative : TQor::RenderingIntent::Absolute,
      .illuminant = library.GetDefaultIlluminant(),
      .observer = library.GetDefaultObserver(),
      .geometry = library.GetDefaultGeometry()};
  if (process.PrepareToXYZ(par) != 0) return nullptr;
  const auto space = process.GetLabSpace(par.intent, par.illuminant, par.observer);
  if (!space) return nullptr;
  return std::unique_ptr<const PairCorrector>(new PairCorrector(std::move(settings), par, *space));
}

std::optional<LabColour> PairCorrector::Predict(std::span<const double> device) const {
  LabColour lab;
  if (settings_.process->ToXYZOneInit(device, lab, par_) != 0) return std::nullopt;
  space_.XYZToLab(lab, lab);
  TLabSpace::ClampLab(lab);
  return lab;
}

double PairCorrector::SquareDifference(const LabColour& reference, const LabColour& lab) const {
  return TLabSpace::CalcSquareDeltaEConvertedStatic(reference, lab, settings_.rules.difference);
}

// ---- a measurement is judged ----

RefinementAction PairCorrector::EvaluatePair(TRefinementPair& pair, const LabColour& asMeasured,
                                             int round) const {
  if (!IsColour(asMeasured)) return None;
  if (std::ssize(pair.GetRounds()) > round) return AlreadyRefined;
  if (pair.GetLast().device.empty()) return GridChart;
  const LabColour* const last = pair.GetLastMeasurement(true);
  const double before = last ? SquareDifference(pair.GetReference(), *last) : INFINITY;
  const LabColour measured = RoundLab(asMeasured);
  const bool isNew = pair.SetMeasurement(measured, settings_.rules) == 0;
  if (pair.GetLast().isWithinTolerance) {
    pair.AddIteration(OnTarget);
    return OnTarget;
  }
  if (round == 1) return Kept;
  if (isNew && SquareDifference(pair.GetReference(), measured) > before) {
    pair.RevertToPrevious(settings_.rules);
    return Reverted;
  }
  pair.AddIteration(Kept);
  return Kept;
}

RefinementAction PairCorrector::RefinePair(TRefinementPair& pair, const LabColour& asMeasured,
                                           int round) const {
  if (!IsColour(asMeasured)) return None;
  if (round > 0 && std::ssize(pair.GetRounds()) > round) return AlreadyRefined;
  if (pair.GetLast().device.empty()) return GridChart;
  Judgement judgement{.measured = RoundLab(asMeasured), .previous = {}, .square = 0, .squareBefore = 0};
  if (const LabColour* const last = pair.GetLastMeasurement(true); last && round > 0)
    judgement.previous = *last;
  pair.SetMeasurement(judgement.measured, settings_.rules);
  if (!pair.GetInputValuesMeasured()) pair.SetInputValuesMeasured(asMeasured);
  if (pair.GetLast().isWithinTolerance) {
    pair.AddIteration(OnTarget);
    return OnTarget;
  }
  if (pair.LastStepFailed() || pair.GetAction() == Eclipsed) return pair.GetAction();

  judgement.square = SquareDifference(pair.GetReference(), judgement.measured);
  judgement.squareBefore =
      judgement.previous ? SquareDifference(pair.GetReference(), *judgement.previous) : judgement.square;
  if (const auto corrected = CorrectOvershoot(pair, judgement)) return *corrected;
  return Project(pair, judgement.measured, round);
}

// A step that went too far in the right direction is shortened; any other that leads away is taken back.
std::optional<RefinementAction> PairCorrector::CorrectOvershoot(TRefinementPair& pair,
                                                                const Judgement& judgement) const {
  constexpr double kTooFar = 1.25;
  if (judgement.square <= judgement.squareBefore) return std::nullopt;
  const LabColour &previous = *judgement.previous, &reference = pair.GetReference();
  double way = 0;
  for (int i = 0; i < 3; ++i) way += (judgement.measured[i] - previous[i]) * (reference[i] - previous[i]);
  if (pair.GetAction() != OvershootCorrected && way > kTooFar * judgement.squareBefore) {
    auto device = pair.BlendLastIterations(judgement.squareBefore / way);
    const auto aim = device.empty() ? std::nullopt : Predict(device);
    if (aim) {
      pair.AddIterationWithValues(std::move(device), *aim, OvershootCorrected, settings_.rules);
      return OvershootCorrected;
    }
  }
  pair.RevertToPrevious(settings_.rules);
  return Reverted;
}

std::optional<RefinementAction> PairCorrector::ProcessPoints(TRefinementPair& pair,
                                                             std::span<const LabColour> labs, int round,
                                                             bool acceptAsMeasured) const {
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

  const LabColour* const last = pair.GetLastMeasurement();
  const double before = last ? square(*last) : INFINITY;
  const int prediction = grid->prediction;
  pair.SetGridPointLabs(rounded);
  pair.SelectGridPoint(best, *aim);
  if (prediction > 0 && !pair.GetInputValuesMeasured()) pair.SetInputValuesMeasured(rounded[prediction]);
  if (square(*nearest) > before) {
    pair.SetMeasurement(*nearest, settings_.rules);
    pair.RevertToPrevious(settings_.rules);
    return Reverted;
  }
  const bool gainsLittle = std::sqrt(before) - std::sqrt(square(*nearest)) <= settings_.smallestGain;
  return acceptAsMeasured || gainsLittle ? EvaluatePair(pair, *nearest, round)
                                         : RefinePair(pair, *nearest, round);
}

// ---- the next inks ----

RefinementAction PairCorrector::Project(TRefinementPair& pair, const LabColour& measured, int round) const {
  constexpr double kGrowth = 1.25, kMostGrown = 5, kByte = 1 / 255.0;
  const RefinementRound& last = pair.GetLast();
  const Correction correction = FindCorrection(measured, pair.GetReference());
  // Not what was aimed at then: by now the press may have another process.
  const auto now = Predict(last.device);
  if (!now) return None;
  LabColour aim = *now;
  for (int i = 0; i < 3; ++i) aim[i] += correction.step[i];
  const auto proposal = FindInks(pair, aim);
  if (!proposal) return None;
  if (proposal->missed > kVisible && proposal->missed > Distance(aim, *now) - kVisible) {
    pair.AddIteration(OutOfGamut);
    return OutOfGamut;
  }

  const std::vector<double>& current = last.device;
  double change = 0, largest = 0;
  for (std::size_t ink = 0; ink < current.size(); ++ink) {
    const double ofInk = std::abs(proposal->device[ink] - current[ink]);
    change += ofInk;
    largest = std::max(largest, ofInk);
  }
  // A step that no byte shows is lengthened, where that is all it needs.
  double factor = StepFactor(DampingOf(round), change);
  while (largest * factor < kByte / 2 && factor < kMostGrown) factor *= kGrowth;
  const RefinementAction action = largest * factor < kByte / 2 ? NothingLeft : correction.action;
  std::vector<double> device = current;
  for (std::size_t ink = 0; ink < device.size(); ++ink)
    device[ink] = std::clamp(std::lerp(device[ink], proposal->device[ink], factor), 0.0, 1.0);
  const auto printed = Predict(device);
  if (!printed) return None;
  pair.AddIterationWithValues(std::move(device), *printed, action, settings_.rules);
  return action;
}

// Of up to four inks all vary. Of more those do that the process prints together with the given ones.
std::vector<PairCorrector::InkGroup> PairCorrector::GetGroups(std::span<const double> device,
                                                              MayPrint which) const {
  const int count = static_cast<int>(device.size()), black = settings_.process->GetKInk();
  const auto isAllowed = [&](int ink) {
    return settings_.rules.MayVary(ink) && (which == MayPrint::all || !settings_.rules.IsExtraInk(ink));
  };
  const auto makeGroup = [&](const auto& varies) {
    InkGroup group;
    for (int ink = 0; ink < count; ++ink)
      if (ink != black && isAllowed(ink) && varies(ink)) group.inks.push_back(ink);
    group.hasBlack = black >= 0 && isAllowed(black) && varies(black);
    if (group.hasBlack) group.inks.push_back(black);
    return group;
  };
  if (count <= 4) return {makeGroup([](int) { return true; })};

  std::vector<InkGroup> groups, others;
  for (const std::vector<int>& codes : inkOrder_) {
    bool fits = true;
    for (int ink = 0; ink < count; ++ink)
      fits &= codes[ink] >= 0 || device[ink] == (codes[ink] == TProcDataStructure::kAbsent ? 1 : 0);
    InkGroup group = makeGroup([&](int ink) { return codes[ink] >= 0; });
    if (group.inks.size() <= 4) (fits ? groups : others).push_back(std::move(group));
  }
  // Profiles and hosts know builds of more inks than that: some stay as they are.
  return groups.empty() ? others : groups;
}

std::optional<PairCorrector::Proposal> PairCorrector::FindInks(const TRefinementPair& pair,
                                                               const LabColour& aim) const {
  const std::vector<double>& device = pair.GetLast().device;
  const TQor::CmykPolicy policy = settings_.rules.cmykPolicy;
  if (policy == TQor::CmykPolicy::Off || pair.UsesExtraInks(settings_.rules))
    return FindInks(device, aim, MayPrint::all);
  const auto ofFour = FindInks(device, aim, MayPrint::cmyk);
  const bool isEnough =
      policy == TQor::CmykPolicy::Always || (ofFour && ofFour->missed <= settings_.cmykTolerance);
  return isEnough ? ofFour : FindInks(device, aim, MayPrint::all);
}

std::optional<PairCorrector::Proposal> PairCorrector::FindInks(std::span<const double> current,
                                                               const LabColour& aim, MayPrint which) const {
  std::optional<Proposal> best;
  for (const InkGroup& group : GetGroups(current, which)) {
    if (group.inks.empty()) continue;
    std::vector<double> values, device(current.begin(), current.end());
    for (const int ink : group.inks) values.push_back(current[ink]);
    const auto put = [&](std::span<const double> ofGroup) {
      for (std::size_t i = 0; i < group.inks.size(); ++i) device[group.inks[i]] = ofGroup[i];
    };
    const auto print = [&](std::span<const double> tried, std::span<double> labs) {
      for (std::size_t i = 0; i < labs.size() / 3; ++i) {
        put(tried.subspan(i * values.size(), values.size()));
        const auto lab = Predict(device);
        if (!lab) return false;
        std::ranges::copy(*lab, &labs[3 * i]);
      }
      return true;
    };
    // Black stays, unless the others can't do without it.
    const double missed =
        RefineInksFromAfar(print, aim, values, group.hasBlack ? std::optional(values.back()) : std::nullopt);
    // Other inks have to gain something: colours beside this one, and jobs that lack them, do without.
    if (!std::isfinite(missed) || (best && best->missed - kVisible <= missed)) continue;
    put(values);
    best = {std::move(device), missed};
  }
  return best;
}
