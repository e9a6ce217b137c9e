#include "separation/limited_inks.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>
#include <utility>
#include <vector>

#include "platform/numeric/bounded_step.h"
#include "separation/between_overprints.h"
#include "separation/black_ink.h"

namespace {

constexpr double kDamping = 20;  // of changes, in squares of Lab
constexpr double kNear = 2;
using Amounts = BoundedStep::Amounts;
using Colour = BoundedStep::Colour;
using Slopes = BoundedStep::Slopes;

bool Print(const LimitedInks::Press& press, std::span<const double> device, Colour& lab) {
  return press.toLab(device, std::span<double, 3>(lab.data(), 3));
}

// Of the colour, by the amount of each ink that may be used.
bool FindSlopes(const LimitedInks::Press& press, std::span<double> device, const Colour& printed,
                Slopes& slopes) {
  constexpr double kBeside = 0.02;
  slopes.setZero(3, std::ssize(device));
  for (std::size_t ink = 0; ink < device.size(); ++ink) {
    if (!press.limits.Allows(ink)) continue;
    const double value = device[ink], beside = value < 0.5 ? kBeside : -kBeside;
    Colour lab;
    device[ink] += beside;
    if (!Print(press, device, lab)) return false;
    device[ink] = value;
    slopes.col(static_cast<int>(ink)) = (printed - lab) / beside;
  }
  return true;
}

// The smallest change of the amounts that moves the colour by `rest`, or as far as there is room for all of
// them together. Each stays from 0 to `most`.
Amounts FindChange(const Slopes& slopes, const Colour& rest, double room, const Amounts& amounts,
                   const Amounts& most) {
  const auto count = amounts.size();
  const Amounts change = BoundedStep::Find({.slopes = slopes,
                                            .rest = rest,
                                            .prices = Amounts::Zero(count),
                                            .bends = Amounts::Constant(count, kDamping),
                                            .low = -amounts,
                                            .high = most - amounts,
                                            .sizes = Amounts::Ones(count),
                                            .room = room});
  // Inks that have to go altogether leave no more room than there is.
  const double all = (amounts + change).sum(), allowed = amounts.sum() + room;
  return all > allowed && all > 0 ? Amounts((amounts + change) * (std::max(allowed, 0.0) / all) - amounts)
                                  : change;
}

// Amounts that may change from 0 to the most, and the device values without them.
struct Range {
  Amounts withoutThem, amounts, most;
};

// Black that took the place of pure colours gives way to them again, as far as that brings the colour nearer.
// The difference that remains; nothing when the press fails.
std::optional<double> ComeNearer(const LimitedInks::Press& press, const Colour& target, double limit,
                                 Range range, std::span<double> device) {
  constexpr int kSteps = 6;
  constexpr double kMostAtOnce = 0.3;
  Colour printed;
  const auto print = [&](const Amounts& amounts) {
    for (int ink = 0; ink < amounts.size(); ++ink)
      if (range.most[ink] > 0) device[ink] = std::clamp(range.withoutThem[ink] - amounts[ink], 0.0, 1.0);
    return Print(press, device, printed);
  };
  if (!print(range.amounts)) return std::nullopt;
  double missed = (target - printed).norm();
  for (int step = 0; step < kSteps && missed >= kNear; ++step) {
    const Colour rest = target - printed;
    Slopes slopes;
    if (!FindSlopes(press, device, printed, slopes)) return std::nullopt;
    // Begins gently, where colours are near enough as they are.
    Amounts change = FindChange(slopes, rest * (1 - kNear / missed), limit - range.amounts.sum(),
                                range.amounts, range.most);
    if (const double largest = change.abs().maxCoeff(); largest > kMostAtOnce)
      change *= kMostAtOnce / largest;
    Amounts next = range.amounts + change;
    if (next.sum() > limit) next *= limit / next.sum();
    if (!print(next)) return std::nullopt;
    if ((target - printed).norm() >= missed)
      return print(range.amounts) ? std::optional(missed) : std::nullopt;
    missed = (target - printed).norm();
    range.amounts = next;
  }
  return missed;
}

// Among many inks, one that is not used can come nearer than those that are, though a little of it doesn't.
// Neighbouring colours go over to it little by little, since elsewhere both come equally near.
bool ComeNearest(const LimitedInks::Press& press, const Colour& target, double limit, const Range& range,
                 std::span<double> device) {
  constexpr int kFewColours = 3;  // beside black
  constexpr double kUnused = 0.3, kHalf = 0.5, kLeastGain = 1, kClearGain = 4;
  const auto missed = ComeNearer(press, target, limit, range, device);
  const bool hasBlack = press.black >= 0 && range.most[press.black] > 0;
  if (!missed || *missed < kNear + kLeastGain || (range.most > 0).count() - hasBlack <= kFewColours)
    return missed.has_value();
  std::vector<double> best, tried(device.begin(), device.end());
  double least = *missed;
  for (int ink = 0; ink < std::ssize(device); ++ink) {
    if (range.most[ink] <= 0 || 1 - device[ink] > kUnused) continue;
    Range other = range;
    other.amounts *= kHalf;
    other.amounts[ink] = std::min(kHalf * limit, range.most[ink]);
    const auto missedSo = ComeNearer(press, target, limit, other, tried);
    if (!missedSo) return false;
    if (*missedSo >= least) continue;
    least = *missedSo;
    best = tried;
  }
  const double share = std::clamp((*missed - least - kLeastGain) / (kClearGain - kLeastGain), 0.0, 1.0);
  if (share <= 0) return true;
  // What lies halfway comes nearer, too, once its inks may change. So colours go over by way of that.
  Range between = range;
  for (int ink = 0; ink < std::ssize(device); ++ink)
    if (range.most[ink] > 0)
      between.amounts[ink] = range.withoutThem[ink] - std::midpoint(device[ink], best[ink]);
  std::vector<double>& halfway = tried;
  const auto missedHalfway = ComeNearer(press, target, limit, between, halfway);
  if (!missedHalfway) return false;
  const double passed = 2 * ShareOfNearer(share, *missedHalfway - std::midpoint(*missed, least));
  const std::vector<double> own(device.begin(), device.end());
  const bool isBefore = passed < 1;
  const auto goOver = [&](double part) {
    std::ranges::transform(isBefore ? own : halfway, isBefore ? halfway : best, device.begin(),
                           [&](double from, double to) { return std::lerp(from, to, part); });
  };
  goOver(kHalf);
  Colour printed;
  if (!Print(press, device, printed)) return false;
  goOver(ShareOfNearer(isBefore ? passed : passed - 1, (target - printed).norm() - *missed));
  return true;
}

// Bytes for these amounts can be more by so much, since each ink is rounded. Solids stay what they are.
double FindRounding(const Amounts& amounts) {
  constexpr double kHalfByte = 0.5 / 255;
  return (amounts > 0 && amounts < 1).any() ? kHalfByte * static_cast<double>(amounts.size()) : 0;
}

}  // namespace

LimitedInks::LimitedInks(Press press, double most) : press_(std::move(press)), most_(most) {
  if (press_.black >= 0 && !press_.limits.Allows(press_.black)) press_.black = -1;
}

bool LimitedInks::Apply(std::span<double> device, double& distance) const {
  constexpr double kReached = 0.1;
  if (std::ssize(device) - std::accumulate(device.begin(), device.end(), 0.0) <= most_) return true;
  Colour wanted, printed;
  if (!Print(press_, device, wanted) || !Apply(device) || !Print(press_, device, printed)) return false;
  const double missed = (printed - wanted).norm();
  if (missed > kReached) distance = std::min(distance, 0.0) - missed;
  return true;
}

// Black takes the place of grey until there is room. What is still too much is taken away from the other
// inks. All goes little by little, so that neighbouring colours go the same way.
bool LimitedInks::Apply(std::span<double> device) const {
  constexpr int kSteps = 8, kLastSteps = 2;
  constexpr double kLeastGain = 0.4, kMostAtOnce = 0.3;
  constexpr double kSettled = 2e-4;  // far less than a byte
  Amounts amounts = 1 - Eigen::Map<const Eigen::ArrayXd>(device.data(), std::ssize(device));
  Amounts unusable = Amounts::Zero(amounts.size()), most = Amounts::Ones(amounts.size());
  for (int ink = 0; ink < amounts.size(); ++ink)
    if (!press_.limits.Allows(ink)) {
      most[ink] = 0;
      unusable[ink] = std::exchange(amounts[ink], 0);
    }
  const bool isAnyAllowed = most_ >= static_cast<double>(amounts.size());
  const double sum = amounts.sum(), allowed = isAnyAllowed ? most_ : most_ - FindRounding(amounts);
  constexpr double kNoByte = 1e-5;  // what searches within the limit may be beyond it
  if (sum <= allowed + kNoByte && !unusable.any()) return true;
  double black = 0, leastBlack = 0, mostBlack = 0;
  if (press_.black >= 0) {
    black = leastBlack = std::min(std::exchange(amounts[press_.black], 0), allowed);
    // Neighbouring colours get a little more, even where only much more would make room.
    const double inReach = black + kBlackForExcess * std::max(0.0, sum + unusable.sum() - allowed);
    mostBlack = std::max(black, std::min({press_.mostBlack, allowed, inReach}));
    most[press_.black] = 0;
  }

  Colour target, printed;
  if (!Print(press_, device, target)) return false;
  for (int step = 1; step <= kSteps; ++step) {
    const double left = std::max(0.0, 1 - static_cast<double>(step) / (kSteps - kLastSteps));
    for (int ink = 0; ink < amounts.size(); ++ink)
      if (unusable[ink] > 0) device[ink] = 1 - left * unusable[ink];
    Slopes slopes;
    if (!Print(press_, device, printed) || !FindSlopes(press_, device, printed, slopes)) return false;
    Colour rest = target - printed;
    const double blackBefore = black;
    if (press_.black >= 0) {
      const Colour ofBlack = slopes.col(press_.black);
      slopes.col(press_.black).setZero();
      const auto squares = (slopes * slopes.transpose() + kDamping * Eigen::Matrix3d::Identity()).ldlt();
      const Colour together = squares.solve(slopes.rowwise().sum());
      const double excess = amounts.sum() + black + together.dot(rest) - allowed;
      const double gain = together.dot(ofBlack) - 1;
      const double more = std::clamp(excess / std::max(gain, kLeastGain), -kMostAtOnce, kMostAtOnce);
      const double now = std::clamp(black + more, leastBlack, mostBlack);
      rest -= ofBlack * (now - black);
      black = now;
      device[press_.black] = 1 - black;
    }
    const double room =
        step > kSteps - kLastSteps ? allowed - black - amounts.sum() : static_cast<double>(amounts.size());
    const Amounts change = FindChange(slopes, rest, room, amounts, most);
    amounts += change;
    for (int ink = 0; ink < amounts.size(); ++ink)
      if (most[ink] > 0) device[ink] = std::clamp(1 - amounts[ink], 0.0, 1.0);
    // Further steps like that would find the same: only the last ones are left.
    const bool isSettled =
        !unusable.any() && std::max(change.abs().maxCoeff(), std::abs(black - blackBefore)) < kSettled;
    if (isSettled) step = std::max(step, kSteps - kLastSteps);
  }

  Amounts withoutThem = Amounts::Ones(amounts.size());
  if (press_.black >= 0) {
    amounts[press_.black] = black - leastBlack;
    most[press_.black] = mostBlack - leastBlack;
    withoutThem[press_.black] = 1 - leastBlack;
  }
  return ComeNearest(press_, target, allowed - leastBlack, {withoutThem, amounts, most}, device);
}
