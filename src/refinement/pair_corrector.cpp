#include "refinement/pair_corrector.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <ranges>
#include <utility>

#include "colourdb/patch_grid.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/numeric/finite.h"
#include "platform/parallel/parallel_for.h"
#include "process/gamut_surface.h"
#include "refinement/correction_sections.h"
#include "refinement/press_model.h"
#include "separation/ink_refinement.h"

using enum RefinementAction;

namespace {

// Smaller differences are lost in the noise of printing and measuring.
constexpr double kVisible = 0.5;
// So much is worth a leap to quite other inks, of which the measurements tell less.
constexpr double kFar = 2;

// The first rounds go only a part of the way: a press seldom answers as its process says.
double DampingOf(int round) {
  constexpr double kFirst = 0.6, kGrowth = 1.25;
  return std::min(kFirst * std::pow(kGrowth, std::max(round - 2, 0)), 1.0);
}

// What is worth correcting: where nearly all of the difference is one of lightness, or none of it, the rest
// is noise.
struct Correction {
  RefinementAction action;
  LabColour step;
};

Correction FindCorrection(const LabColour& printed, const LabColour& reference) {
  constexpr double kLittle = 0.25;  // of the other part
  const LabColour missing{reference[0] - printed[0], reference[1] - printed[1], reference[2] - printed[2]};
  const double lightness = std::abs(missing[0]), colour = std::hypot(missing[1], missing[2]);
  if (lightness < kLittle * colour) return {RefinedChroma, {0, missing[1], missing[2]}};
  if (colour > 0 && colour < kLittle * lightness) return {RefinedLightness, {missing[0], 0, 0}};
  return {Refined, missing};
}

double Distance(const LabColour& a, const LabColour& b) {
  return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

// Between device values and amounts of ink.
std::vector<double> Complement(std::span<const double> values) {
  std::vector<double> others;
  for (const double value : values) others.push_back(1 - value);
  return others;
}

// Others were decided by hosts, or belong to charts of neighbours.
bool MayBeRefined(RefinementAction action) {
  constexpr std::array kActions{OutOfGamut, OnTarget, RefinedChroma, RefinedLightness, Refined, NothingLeft};
  return std::ranges::find(kActions, action) != kActions.end();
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
  TProc& process = *settings_.process;
  if (process.GetNrInks() <= 4) return;
  inkOrder_ = process.GetInkOrder();
  const TQor::InkSet set = process.GetInkSet(false);
  const std::vector<TQor::InkSetInk> inks = GetStandardInks(process);
  if (std::ssize(inks) == process.GetNrInks())
    for (const auto& places : GetExtraInkChannelSubstitutions(set))
      sections_.push_back(MakeKeys(set, inks, places));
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

std::vector<PairCorrector::Print> PairCorrector::GetPrints(const TRefinementPair& pair) const {
  std::vector<Print> prints;
  for (const RefinementRound& round : pair.GetRounds() | std::views::reverse) {
    if (!round.measured || round.device.empty()) continue;
    const auto predicted = Predict(round.device);
    if (!predicted) continue;
    Print& print = prints.emplace_back(Print{&round, *predicted, *round.measured});
    for (int i = 0; i < 3; ++i) print.error[i] -= print.predicted[i];
  }
  return prints;
}

// The process is wrong in much the same way for colours nearby. What was measured lately counts most: the
// press may have changed since the others.
LabColour PairCorrector::EstimatePrint(std::span<const Print> prints, const LabColour& predicted) {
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

RefinementAction PairCorrector::EvaluatePair(TRefinementPair& pair, const LabColour& measured,
                                             int round) const {
  if (!IsColour(measured)) return None;
  if (std::ssize(pair.GetRounds()) > round) return AlreadyRefined;
  if (pair.GetLast().device.empty()) return GridChart;
  pair.SetMeasurement(RoundLab(measured), settings_.rules);
  if (pair.GetLast().isWithinTolerance) {
    pair.AddIteration(OnTarget);
    return OnTarget;
  }
  const std::vector<Print> prints = GetPrints(pair);
  const auto best = std::ranges::min_element(prints, {}, [&](const Print& print) {
    return SquareDifference(pair.GetReference(), EstimatePrint(prints, print.predicted));
  });
  if (best == prints.begin() || best == prints.end()) {
    pair.AddIteration(Kept);
    return Kept;
  }
  pair.RevertTo(*best->round, settings_.rules);
  return Reverted;
}

RefinementAction PairCorrector::RefinePair(TRefinementPair& pair, const LabColour& measured,
                                           int round) const {
  if (!IsColour(measured)) return None;
  if (round > 0 && std::ssize(pair.GetRounds()) > round) return AlreadyRefined;
  if (pair.GetLast().device.empty()) return GridChart;
  pair.SetMeasurement(RoundLab(measured), settings_.rules);
  if (!pair.GetInputValuesMeasured()) pair.SetInputValuesMeasured(measured);
  if (pair.GetLast().isWithinTolerance) {
    pair.AddIteration(OnTarget);
    return OnTarget;
  }
  return pair.GetAction() == Eclipsed ? Eclipsed : Project(pair, round);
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

// Colours that were left out of a round know no more when the others were printed.
std::optional<PressModel> PairCorrector::LearnPress(std::span<const TRefinementPair> pairs) const {
  constexpr std::size_t kMostPrints = 4;
  const int inks = settings_.process->GetNrInks();
  std::size_t next = 0;
  for (const TRefinementPair& pair : pairs) next = std::max(next, pair.GetRounds().size() - 1);
  std::vector<PressModel::Print> prints;
  for (std::size_t round = next - std::min(next, kMostPrints); round < next; ++round) {
    PressModel::Print& print = prints.emplace_back(pairs.size());
    for (std::size_t i = 0; i < pairs.size(); ++i) {
      const auto& rounds = pairs[i].GetRounds();
      const RefinementRound& patch = rounds[std::min(round, rounds.size() - 1)];
      if (rounds.size() > next && patch.measured && !patch.device.empty())
        print[i] = {Complement(patch.device), *patch.measured};
    }
    if (std::ranges::count_if(print, &std::optional<PressModel::Patch>::has_value) <
        PressModel::CountNeeded(inks))
      prints.clear();
  }
  if (prints.empty()) return std::nullopt;
  const auto process = [this](std::span<const double> amounts) { return Predict(Complement(amounts)); };
  return PressModel(inks, process, prints);
}

void PairCorrector::RefineTogether(std::span<TRefinementPair> pairs) const {
  const auto press = LearnPress(pairs);
  if (!press) return;
  const auto refine = [&](int first, int end) {
    for (TRefinementPair& pair : pairs.subspan(first, end - first)) RefineNext(pair, *press);
    return 0;
  };
  TQor::ParallelFor(refine, static_cast<int>(pairs.size()), 1);
}

// Presses print whole bytes. The nearest ones are seldom the best together.
std::vector<double> PairCorrector::ChooseBytes(std::span<const double> device, const LabColour& aim,
                                               const Prediction& predict) {
  constexpr double kWhole = 0.01;
  const std::vector<std::uint8_t> lower = InkBytes(device, Rounding::down);
  std::vector<std::size_t> between;
  for (std::size_t ink = 0; ink < lower.size(); ++ink)
    if ((1 - device[ink]) * 255 - lower[ink] > kWhole) between.push_back(ink);
  std::vector<double> best(device.begin(), device.end());
  double least = std::numeric_limits<double>::infinity();
  for (unsigned choice = 0; choice < 1U << between.size(); ++choice) {
    std::vector<std::uint8_t> bytes = lower;
    for (std::size_t i = 0; i < between.size(); ++i)
      if (choice >> i & 1) ++bytes[between[i]];
    std::vector<double> tried = DeviceValues(bytes);
    const auto lab = predict(tried);
    const double missed = lab ? Distance(aim, *lab) : least;
    if (missed >= least) continue;
    least = missed;
    best = std::move(tried);
  }
  return best;
}

// Begins with as much of each ink as the job asks for, so that black, too, rises evenly from colour to
// colour. It gives way as far as that helps.
std::optional<PairCorrector::Proposal> PairCorrector::FindInks(const TRefinementPair& pair,
                                                               const PressModel& press,
                                                               const Prediction& predict) const {
  constexpr double kMet = 0.05, kLeastGain = 0.95;
  constexpr int kMostLooks = 6;
  const auto asked = press.FindAmounts(Complement(DeviceValues(pair.GetInput())));
  std::optional<Proposal> best;
  for (int look = 0; look < kMostLooks; ++look) {
    auto found = FindInks(pair, best ? best->device : Complement(asked), pair.GetReference(), predict);
    if (!found || (best && found->missed > kLeastGain * best->missed)) break;
    best = std::move(found);
    if (best->missed < kMet) break;
  }
  return best;
}

void PairCorrector::RefineNext(TRefinementPair& pair, const PressModel& press) const {
  const RefinementRound& next = pair.GetLast();
  if (next.measured || !MayBeRefined(next.action)) return;
  const Prediction predict = [&](std::span<const double> device) {
    return press.Predict(Complement(device));
  };
  const auto expected = predict(next.device);
  const auto proposal = expected ? FindInks(pair, press, predict) : std::nullopt;
  if (!proposal) return;
  std::vector<double> device = ChooseBytes(proposal->device, pair.GetReference(), predict);
  const auto aim = Predict(device);
  if (!aim) return;
  // Hosts don't measure these any more.
  const bool isDone = next.action == OnTarget || next.action == OutOfGamut || next.action == NothingLeft;
  const double gain = Distance(pair.GetReference(), *expected) - proposal->missed;
  pair.ChangeNext(
      {.device = std::move(device), .aim = *aim, .action = isDone && gain < kVisible ? next.action : Refined},
      settings_.rules);
}

RefinementAction PairCorrector::Project(TRefinementPair& pair, int round) const {
  constexpr double kGrowth = 1.25, kMostGrown = 5, kByte = 1 / 255.0;
  const RefinementRound& last = pair.GetLast();
  // Not what was aimed at then: by now the press may have another process.
  const auto now = Predict(last.device);
  if (!now) return None;
  const Correction correction = FindCorrection(EstimatePrint(GetPrints(pair), *now), pair.GetReference());
  LabColour aim = *now;
  for (int i = 0; i < 3; ++i) aim[i] += correction.step[i];
  const auto proposal =
      FindInks(pair, last.device, aim, [this](std::span<const double> device) { return Predict(device); });
  if (!proposal) return None;
  if (proposal->GainsNothing()) {
    pair.AddIteration(OutOfGamut);
    return OutOfGamut;
  }

  const std::vector<double>& current = last.device;
  double largest = 0;
  for (std::size_t ink = 0; ink < current.size(); ++ink)
    largest = std::max(largest, std::abs(proposal->device[ink] - current[ink]));
  // A step that no byte shows is lengthened, where that is all it needs.
  double factor = DampingOf(round);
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

bool PairCorrector::MayVary(int ink, MayPrint which) const {
  return settings_.rules.MayVary(ink) && (which == MayPrint::all || !settings_.rules.IsExtraInk(ink));
}

PairCorrector::InkGroup PairCorrector::MakeGroup(std::span<const int> codes, MayPrint which) const {
  const int black = settings_.process->GetKInk();
  const auto varies = [&](int ink) { return codes[ink] >= 0 && MayVary(ink, which); };
  InkGroup group;
  for (int ink = 0; ink < std::ssize(codes); ++ink)
    if (ink != black && varies(ink)) group.inks.push_back(ink);
  group.hasBlack = black >= 0 && varies(black);
  if (group.hasBlack) group.inks.push_back(black);
  return group;
}

// Of up to four inks all vary. Of more those do that the process prints together with the given ones.
std::vector<PairCorrector::InkGroup> PairCorrector::GetGroups(std::span<const double> device,
                                                              MayPrint which) const {
  if (device.size() <= 4) return {MakeGroup(std::vector<int>(device.size()), which)};

  std::vector<InkGroup> groups, others;
  for (const std::vector<int>& codes : inkOrder_) {
    InkGroup group = MakeGroup(codes, which);
    if (group.inks.size() <= 4)
      (HasInks(codes, InkBytes(device)) ? groups : others).push_back(std::move(group));
  }
  // Profiles and hosts know builds of more inks than that: some stay as they are.
  return groups.empty() ? others : groups;
}

bool PairCorrector::Proposal::GainsNothing() const { return missed > kVisible && missed > before - kVisible; }

void PairCorrector::Choose(std::optional<Proposal>& best, std::optional<Proposal> other) {
  if (other && (!best || other->missed < best->missed - kVisible)) best = std::move(other);
}

std::optional<PairCorrector::Proposal> PairCorrector::FindInks(const TRefinementPair& pair,
                                                               std::span<const double> current,
                                                               const LabColour& aim,
                                                               const Prediction& predict) const {
  const TQor::CmykPolicy policy = settings_.rules.cmykPolicy;
  if (policy == TQor::CmykPolicy::Off || pair.UsesExtraInks(settings_.rules))
    return FindInks(pair, current, aim, MayPrint::all, predict);
  const auto ofFour = FindInks(pair, current, aim, MayPrint::cmyk, predict);
  const bool isEnough =
      policy == TQor::CmykPolicy::Always || (ofFour && ofFour->missed <= settings_.cmykTolerance);
  return isEnough ? ofFour : FindInks(pair, current, aim, MayPrint::all, predict);
}

// Some processes print three inks together, or all: where three don't help, four do. They may also be those
// that the colour had before it took another one.
std::optional<PairCorrector::Proposal> PairCorrector::FindInks(const TRefinementPair& pair,
                                                               std::span<const double> current,
                                                               const LabColour& aim, MayPrint which,
                                                               const Prediction& predict) const {
  auto best = FindInks(current, aim, which, predict);
  if (!best || !best->GainsNothing() || best->before < kFar) return best;
  const double before = best->before;
  for (const std::vector<int>& codes : sections_) {
    if (!HasInks(codes, InkBytes(current)) && !HasInks(codes, pair.GetInput())) continue;
    std::vector<double> device(current.begin(), current.end());
    for (std::size_t ink = 0; ink < device.size(); ++ink)
      if (codes[ink] == TProcDataStructure::kAbsent) device[ink] = 1;
    Choose(best, FindInks(device, aim, MakeGroup(codes, which), predict));
  }
  best->before = before;
  return best;
}

std::optional<PairCorrector::Proposal> PairCorrector::FindInks(std::span<const double> current,
                                                               const LabColour& aim, MayPrint which,
                                                               const Prediction& predict) const {
  std::optional<Proposal> best;
  for (const InkGroup& group : GetGroups(current, which))
    Choose(best, FindInks(current, aim, group, predict));
  return best;
}

std::optional<PairCorrector::Proposal> PairCorrector::FindInks(std::span<const double> current,
                                                               const LabColour& aim, const InkGroup& group,
                                                               const Prediction& predict) const {
  const auto now = predict(current);
  if (!now || group.inks.empty()) return std::nullopt;
  std::vector<double> begun, device(current.begin(), current.end());
  for (const int ink : group.inks) begun.push_back(current[ink]);
  const auto put = [&](std::span<const double> ofGroup) {
    for (std::size_t i = 0; i < group.inks.size(); ++i) device[group.inks[i]] = ofGroup[i];
  };
  const auto print = [&](std::span<const double> tried, std::span<double> labs) {
    for (std::size_t i = 0; i < labs.size() / 3; ++i) {
      put(tried.subspan(i * begun.size(), begun.size()));
      const auto lab = predict(device);
      if (!lab) return false;
      std::ranges::copy(*lab, &labs[3 * i]);
    }
    return true;
  };
  const auto search = [&](std::vector<double> values,
                          std::optional<double> black) -> std::optional<Proposal> {
    const double missed = RefineInksFromAfar(print, aim, values, black);
    if (!std::isfinite(missed)) return std::nullopt;
    put(values);
    return Proposal{.device = device, .missed = missed, .before = Distance(aim, *now)};
  };
  // Black stays, unless the others can't do without it.
  auto found = search(begun, group.hasBlack ? std::optional(begun.back()) : std::nullopt);
  if (found && found->GainsNothing() && group.hasBlack) Choose(found, search(begun, {}));
  // The way from here may lead uphill.
  if (found && found->GainsNothing() && found->before > kFar)
    Choose(found, search(std::vector(begun.size(), 0.5), {}));
  return found;
}
