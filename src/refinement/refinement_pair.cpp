/*
 * Keeps the history of one colour while it is refined: what is asked for, what is printed for it
 * now, and the rounds of printing and measuring in between. The last round is the current one.
 * SetMeasurement judges it, and then one of the methods that end in Append starts the next, mostly
 * with other device values. Ink bytes rise with the ink from 0 to 255, whereas device values fall
 * from 1 to 0, and InkBytes and DeviceValues lead from one to the other. A decision can be tried
 * by DecideForNow, which keeps the whole former pair for TakeBackDecision.
 */
#include "refinement/refinement_pair.h"

#include <algorithm>
#include <cmath>
#include <ranges>

#include "inkset/ink_matching.h"
#include "platform/colour/labspace.h"

std::vector<std::uint8_t> InkBytes(std::span<const double> device, Rounding rounding) {
  // Device values of whole bytes lie just below them, by the last digits of a double or of a file.
  constexpr double kLostDigits = 0.002;
  // The cast cuts off what is behind the point. So 99.7 becomes 100 if rounded to the nearest and
  // 99 otherwise, while 99.9999 becomes 100 either way.
  const double added = rounding == Rounding::nearest ? 0.5 : kLostDigits;
  std::vector<std::uint8_t> bytes;
  for (const double value : device)
    bytes.push_back(static_cast<std::uint8_t>(std::clamp((1 - value) * 255 + added, 0.0, 255.0)));
  return bytes;
}

// Byte 51 becomes 0.8, and no ink becomes 1.
std::vector<double> DeviceValues(std::span<const std::uint8_t> inks) {
  std::vector<double> device;
  for (const std::uint8_t ink : inks) device.push_back(1 - ink / 255.0);
  return device;
}

TRefinementPair::TRefinementPair(std::vector<std::uint8_t> input, std::vector<std::uint8_t> output,
                                 const LabColour& target, RefinementRound first)
    : input_(std::move(input)), output_(std::move(output)), target_(target) {
  rounds_.push_back(std::move(first));
}

// The rounds must not be empty, since other methods read the last one without a test.
TRefinementPair::TRefinementPair(std::vector<std::uint8_t> input, std::vector<std::uint8_t> output,
                                 const LabColour& target, std::vector<RefinementRound> rounds, int forgotten)
    : input_(std::move(input)),
      output_(std::move(output)),
      target_(target),
      rounds_(std::move(rounds)),
      forgotten_(forgotten) {}

// Tries the current output first, then the rounds from the newest to the oldest. The input is the
// last resort and is returned even if it has some of these inks.
std::vector<std::uint8_t> TRefinementPair::GetOutputWithout(std::span<const int> inks) const {
  const auto doesWithout = [&](const std::vector<std::uint8_t>& printed) {
    return std::ranges::all_of(inks, [&](int ink) { return printed[ink] == 0; });
  };
  if (doesWithout(output_)) return output_;
  for (const RefinementRound& round : rounds_ | std::views::reverse)
    if (auto printed = InkBytes(round.device); !printed.empty() && doesWithout(printed)) return printed;
  return input_;
}

// Whatever is listed by ink must change its order together, also in the pair kept for taking back
// a decision. Otherwise that would return with its inks in the old order.
void TRefinementPair::OrderInks(std::span<const int> before) {
  for (TRefinementPair& undecided : undecided_) undecided.OrderInks(before);
  OrderValues(input_, before);
  OrderValues(output_, before);
  for (RefinementRound& round : rounds_) {
    OrderValues(round.device, before);
    if (round.grid)
      for (auto& point : round.grid->points) OrderValues(point, before);
  }
}

// The pointer leads into the rounds, so it holds only until these change.
const LabColour* TRefinementPair::GetLastMeasurement() const {
  for (const RefinementRound& round : rounds_ | std::views::reverse)
    if (round.measured) return &*round.measured;
  return nullptr;
}

// Squares are compared and the root is taken once at the end. The result is 0 if nothing was
// measured, just as for a perfect match.
double TRefinementPair::GetBestDeltaE(TQor::DifferenceFunction difference) const {
  std::optional<double> best;
  for (const RefinementRound& round : rounds_) {
    if (!round.measured) continue;
    const double square =
        TLabSpace::CalcSquareDeltaEConvertedStatic(GetReference(), *round.measured, difference);
    best = std::min(square, best.value_or(square));
  }
  return std::sqrt(best.value_or(0));
}

bool TRefinementPair::UsesExtraInks(const RefinementRules& rules) const {
  for (int ink = 0; ink < GetNrChannels(); ++ink)
    if (input_[ink] > 0 && rules.IsExtraInk(ink)) return true;
  return false;
}

int TRefinementPair::SetMeasurement(const LabColour& lab, const RefinementRules& rules) {
  RefinementRound& last = rounds_.back();
  // Whatever Judge finds within tolerance was measured, too, so this test must come first for -2
  // to be returned at all.
  if (last.isWithinTolerance) return -2;
  if (last.measured) return -1;
  last.measured = lab;
  Judge(last, rules);
  return 0;
}

void TRefinementPair::TakeBackMeasurement() {
  RefinementRound& last = rounds_.back();
  if (!last.measured) return;
  last.measured.reset();
  last.missed = INFINITY;
  last.isWithinTolerance = false;
  // The only round left is the first one, so the measurement kept for the input goes with it.
  if (rounds_.size() == 1) inputValuesMeasured_.reset();
  if (!last.grid || last.grid->selected < 0) return;
  // Without device values the round is again one whose patch is still to be selected, and
  // GetNextDevice turns to the prediction of the grid.
  last.grid->selected = -1;
  last.device.clear();
}

// Takes the newest round that has a measurement, which need not be the last. Its device values and
// its grid stay as they are.
void TRefinementPair::ForgetLastMeasurement() {
  const auto last = std::ranges::find_if(
      rounds_ | std::views::reverse, [](const RefinementRound& round) { return round.measured.has_value(); });
  if (last == rounds_.rend()) return;
  last->measured.reset();
  last->missed = INFINITY;
  last->isWithinTolerance = false;
}

void TRefinementPair::JudgeMeasurements(const RefinementRules& rules) {
  for (RefinementRound& round : rounds_) Judge(round, rules);
}

// Both sides are squares: with a tolerance of 2, a square of 3.9 is within it and 4 is not. A
// round without measurement is infinitely far off, so it never passes and loses against any that
// was measured.
void TRefinementPair::Judge(RefinementRound& round, const RefinementRules& rules) const {
  round.missed = round.measured ? TLabSpace::CalcSquareDeltaEConvertedStatic(*round.measured, GetReference(),
                                                                             rules.difference)
                                : INFINITY;
  round.isWithinTolerance = round.missed < rules.tolerance * rules.tolerance;
}

// Keeps six rounds at most: the first, the best of those after it, and the last four. With seven,
// the second and third compete for one place, the better one is swapped to the front, and
// forgotten_ grows by one.
int TRefinementPair::Append(RefinementRound round) {
  constexpr std::size_t kLast = 4, kKept = kLast + 2;
  rounds_.push_back(std::move(round));
  if (rounds_.size() <= kKept) return 0;
  const auto second = rounds_.begin() + 1, last = rounds_.end() - kLast;
  std::iter_swap(second, std::ranges::min_element(second, last, {}, &RefinementRound::missed));
  forgotten_ += static_cast<int>(last - second) - 1;
  rounds_.erase(second + 1, last);
  return 0;
}

// Prints the same values once more, so output_ stays. Unlike AddIterationWithValues, it also goes
// on from a round within tolerance.
int TRefinementPair::AddIteration(RefinementAction action) {
  const RefinementRound& last = GetLast();
  if (!last.measured) return -1;
  return Append({.device = last.device, .aim = last.aim, .action = action});
}

int TRefinementPair::AddIterationWithValues(std::vector<double> device, const LabColour& aim,
                                            RefinementAction action, const RefinementRules& rules) {
  if (!GetLast().measured) return -1;
  if (GetLast().isWithinTolerance) return -2;
  // The bytes must be made before the device values are moved into the round.
  output_ = InkBytes(device, rules.rounding);
  return Append({.device = std::move(device), .aim = aim, .action = action});
}

// The measured round stays in the history, and the next one aims at the same colour with the inks
// that were asked for.
int TRefinementPair::KeepInput() {
  const RefinementRound& last = GetLast();
  if (!last.measured) return -1;
  output_ = input_;
  return Append({.device = DeviceValues(input_), .aim = last.aim, .action = RefinementAction::OnTarget});
}

// The round may be one of rounds_ itself. Its values are copied into the new round before Append
// moves or erases any.
int TRefinementPair::RevertTo(const RefinementRound& printed, const RefinementRules& rules) {
  if (printed.device.empty()) return -1;
  output_ = InkBytes(printed.device, rules.rounding);
  return Append({.device = printed.device, .aim = printed.aim, .action = RefinementAction::Reverted});
}

int TRefinementPair::RevertToPrevious(const RefinementRules& rules) {
  return RevertTo(GetBestRound(), rules);
}

// The prediction of a grid counts only while the last round has no values of its own. Otherwise
// the newest round with values tells, and if there is none, the result is empty.
const std::vector<double>& TRefinementPair::GetNextDevice() const {
  const auto& grid = GetLast().grid;
  if (GetLast().device.empty() && grid && grid->prediction >= 0) return grid->points[grid->prediction];
  const auto isPrinted = [](const RefinementRound& round) { return !round.device.empty(); };
  const auto last = std::ranges::find_if(rounds_ | std::views::reverse, isPrinted);
  return last == rounds_.rend() ? GetLast().device : last->device;
}

int TRefinementPair::UseInputMeasurement(const RefinementRules& rules) {
  if (GetAction() == RefinementAction::HeldBack) return 0;
  // A copy, since GetNextDevice refers to values within the rounds, which are replaced or moved
  // below.
  RefinementRound held{.device = GetNextDevice(), .aim = GetLast().aim, .action = RefinementAction::HeldBack};
  if (held.device.empty()) return -1;
  // A chart that nobody measured is forgotten.
  if (GetLast().device.empty()) {
    rounds_.back() = std::move(held);
    return 0;
  }
  const bool isInput = held.device == rounds_.front().device;
  // The last round prints the same values as the first, so the measurement of the input holds for
  // it, too. SetMeasurement leaves a round alone that already has one. This must happen before
  // Append, while that round is still the last.
  if (isInput && inputValuesMeasured_) SetMeasurement(*inputValuesMeasured_, rules);
  return Append(std::move(held));
}

// The former pair takes its own undecided one along, so decisions can be nested and are taken back
// one by one, the latest first.
void TRefinementPair::DecideForNow(TRefinementPair decided) {
  decided.undecided_ = {std::move(*this)};
  *this = std::move(decided);
}

void TRefinementPair::TakeBackDecision() {
  if (undecided_.empty()) return;
  // Moved out first, because the assignment to this pair replaces the list that holds it.
  TRefinementPair undecided = std::move(undecided_.front());
  *this = std::move(undecided);
}

// Only a round that waits for its measurement can change. Once measured, its values must stay
// those that the measurement belongs to.
void TRefinementPair::SetPrinted(std::span<const std::uint8_t> bytes) {
  RefinementRound& next = rounds_.back();
  if (!next.device.empty() && !next.measured) next.device = DeviceValues(bytes);
}

// Changes the last round in place instead of adding one, so its measurement and aim are kept.
int TRefinementPair::SetEclipsedOutput(std::span<const std::uint8_t> bytes) {
  output_.assign(bytes.begin(), bytes.end());
  RefinementRound& last = rounds_.back();
  last.action = RefinementAction::Eclipsed;
  last.device = DeviceValues(bytes);
  return 0;
}

// Curves go from percent to percent of ink, so device values are turned round before and after. A
// value of 0.6 is 40 percent, and if the curve makes 46 of it, 0.54 results. The input stays, as
// it is what the job asks for. Rounds without values stay empty.
void TRefinementPair::ReplaceTones(std::span<const ToneCurve> percents) {
  for (TRefinementPair& undecided : undecided_) undecided.ReplaceTones(percents);
  const auto replace = [&](std::vector<double> device) {
    for (std::size_t ink = 0; ink < device.size(); ++ink)
      device[ink] = 1 - percents[ink](100 * (1 - device[ink])) / 100;
    return device;
  };
  output_ = InkBytes(replace(DeviceValues(output_)));
  for (RefinementRound& round : rounds_) round.device = replace(std::move(round.device));
}
