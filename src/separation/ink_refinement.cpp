/*
 * Improves ink amounts for a colour by printing them, measuring slopes with small changes and
 * taking bounded steps down the remaining difference. One pass measures the slopes once and
 * corrects them as it goes; from afar, passes are repeated with fresh slopes while they still
 * gain. Amounts run from 0 to 1, while device values run the other way and are converted at the
 * edge. A failed first print of a pass gives infinity and leaves that pass's values as they were.
 */
#include "separation/ink_refinement.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>
#include <vector>

#include "platform/numeric/bounded_step.h"

using BoundedStep::Amounts;
using BoundedStep::Colour;

namespace {

// A true copy, because the refinement overwrites the values while the start must stay known.
Amounts Copy(std::span<const double> values) { return Amounts::Map(values.data(), std::ssize(values)); }

// The limits hold the values near to `home`.
double Refine(const PrintedLabs& print, ColorIn lab, std::span<double> values,
              std::optional<double> wantedOfLast, const ValueLimits& limits, const Amounts& home) {
  constexpr double kBeside = 0.05;  // more than the steps in which some processes print
  constexpr double kClose = 0.02, kLeastGain = 0.9, kNoStep = 4e-8;
  constexpr double kWeightOfWanted = 5;  // Lab differences for a whole ink
  constexpr double kDamping = 0.05;      // keeps inks in place that hardly change the colour
  constexpr int kMostSteps = 6;
  // There must be at least one value, for the last one has limits and a wish of its own.
  const auto count = static_cast<int>(values.size()), last = count - 1;
  const double wanted = wantedOfLast.value_or(0), weight = wantedOfLast ? kWeightOfWanted : 0;
  const double ofHold = limits.hold * limits.hold;
  const Colour target = Colour::Map(lab.data());
  Amounts most = (home + limits.more).min(1);
  most[last] = std::min(most[last], limits.last);
  // Capping by `most` comes last, so that the range can't turn empty: with the last ink at 0.6,
  // 0.1 less allowed and a limit of 0.4, both ends become 0.4.
  const Amounts least = (home - limits.less).max(0).min(most);
  const auto missedBy = [&](const Colour& printed, const Amounts& inks) {
    return std::hypot(std::hypot((target - printed).norm(), weight * (wanted - inks[last])),
                      limits.hold * (inks - home).matrix().norm());
  };

  // The colour now, and with a little more or less of each ink.
  std::vector<double> tried((count + 1) * count), labs((count + 1) * 3);
  for (int i = 0; i <= count; ++i) std::ranges::copy(values, &tried[i * count]);
  // Steps away from the nearer end, so that amounts from 0 to 1 stay within that range.
  const auto beside = [&](int ink) { return values[ink] < 0.5 ? kBeside : -kBeside; };
  for (int i = 0; i < count; ++i) tried[(i + 1) * count + i] += beside(i);
  if (!print(tried, labs)) return std::numeric_limits<double>::infinity();
  Amounts now = Amounts::Map(values.data(), count);
  Colour printed = Colour::Map(labs.data());
  BoundedStep::Task task;
  task.slopes.resize(3, count);
  for (int i = 0; i < count; ++i)
    task.slopes.col(i) = (Colour::Map(&labs[3 * (i + 1)]) - printed) / beside(i);
  task.sizes = Amounts::Ones(count);
  // The hold and the wanted amount also appear in the prices below, but the damping doesn't: it
  // restrains a step without pulling towards a certain amount.
  task.bends = Amounts::Constant(count, kDamping + ofHold);
  task.bends[last] += weight * weight;

  double remaining = missedBy(printed, now);
  BoundedStep::Prices worth = BoundedStep::Prices::Zero();
  for (int i = 0; i < kMostSteps && remaining > kClose; ++i) {
    task.rest = target - printed;
    task.prices = ofHold * (now - home);
    task.prices[last] += weight * weight * (now[last] - wanted);
    // The bounds are for the change, not the amount: an ink at 0.7 that may reach 0.8 has 0.1
    // left.
    task.low = least - now;
    task.high = most - now;
    task.room = limits.sum - now.sum();
    const Amounts step = BoundedStep::Find(task, worth);
    const double length = step.square().sum();
    // The length is squared, so this stops at steps of 0.0002. It also keeps the division below
    // from being by zero.
    if (!(length > kNoStep)) break;
    const Amounts next = (now + step).max(0).min(1);
    Colour found;
    if (!print(std::span(next.data(), count), std::span(found.data(), 3))) break;
    // What the step has shown of the slopes.
    task.slopes += (found - printed - task.slopes * step.matrix()) * step.matrix().transpose() / length;
    const double left = missedBy(found, next);
    if (!(left < remaining)) continue;  // the next step knows better
    // Compared before `remaining` is replaced. A gain from 1 to 0.95 is still taken, but ends the
    // search.
    const bool isDone = left > kLeastGain * remaining;
    now = next;
    printed = found;
    remaining = left;
    if (isDone) break;
  }
  std::ranges::copy(now, values.begin());
  return (target - printed).norm();
}

}  // namespace

double RefineInks(const PrintedLabs& print, ColorIn lab, std::span<double> values,
                  std::optional<double> wantedOfLast, const ValueLimits& limits) {
  return Refine(print, lab, values, wantedOfLast, limits, Copy(values));
}

double RefineInksFromAfar(const PrintedLabs& print, ColorIn lab, std::span<double> values,
                          std::optional<double> wantedOfLast, const ValueLimits& limits) {
  constexpr int kMostLooks = 6;
  constexpr double kMet = 0.05, kLeastGain = 0.98;
  constexpr double kNear = 0.05;  // slopes hold so far
  // Taken once, before the looks: limits around each look's own start would let the inks drift
  // further every time.
  const Amounts home = Copy(values);
  double remaining = std::numeric_limits<double>::infinity();
  for (int look = 0; look < kMostLooks; ++look) {
    const Amounts from = Copy(values);
    const double before = std::exchange(remaining, Refine(print, lab, values, wantedOfLast, limits, home));
    // No ink has left the range in which its slope was measured, so another look would add little.
    // A failed first print ends here too, as nothing has moved.
    if ((Copy(values) - from).abs().maxCoeff() < kNear) break;
    if (remaining < kMet || !(remaining < kLeastGain * before)) break;
  }
  return remaining;
}

double RefineInksOf(std::span<const int> inks, const PrintedLab& print, ColorIn lab, std::span<double> device,
                    std::optional<double> wantedOfLast, const ValueLimits& limits) {
  constexpr double kHalfByte = 0.5 / 255;
  std::vector<double> amounts, changed(device.begin(), device.end());
  double others = std::ssize(device) - std::accumulate(device.begin(), device.end(), 0.0);
  for (const int ink : inks) others -= amounts.emplace_back(1 - device[ink]);
  const auto printAll = [&](std::span<const double> values, std::span<double> labs) {
    for (; !labs.empty(); labs = labs.subspan(3), values = values.subspan(inks.size())) {
      for (std::size_t i = 0; i < inks.size(); ++i) changed[inks[i]] = 1 - values[i];
      if (!print(changed, labs.first<3>())) return false;
    }
    return true;
  };
  // Rounding to bytes can add half a step per refined ink. For two inks that is about 0.004, taken
  // off the sum beforehand together with the ink of the other channels.
  const double rounding = kHalfByte * static_cast<double>(inks.size());
  ValueLimits ofInks = limits;
  ofInks.sum -= others + rounding;
  const double remaining = RefineInksFromAfar(printAll, lab, amounts, wantedOfLast, ofInks);
  if (std::isfinite(remaining))
    for (std::size_t i = 0; i < inks.size(); ++i) device[inks[i]] = 1 - std::clamp(amounts[i], 0.0, 1.0);
  return remaining;
}
