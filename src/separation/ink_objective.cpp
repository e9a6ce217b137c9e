#include "separation/ink_objective.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <utility>
#include <vector>

#include "separation/txyz2devmethod.h"

namespace {

constexpr double kNever = std::numeric_limits<double>::infinity();

// What inks cost, against half the square of a Lab difference. Found by trying on random presses.
constexpr double kPrice = 0.09;  // of each depth, for an ink whose solid has the depth 1
constexpr double kBend = 0.02;   // of its square: halves of two inks cost a little less than one
constexpr double kExcess = 5;    // of the square of what is beyond the usual ink
// Of the square of the way from the inks of similar colours. It counts as parts of the solids, since pale
// inks would have to change a lot to mend a little.
constexpr double kHome = 4;

double Smooth(double value, double from, double to) {
  const double t = std::clamp((value - from) / (to - from), 0.0, 1.0);
  return t * t * (3 - 2 * t);
}

// What a solid takes away of X, Y and Z, as depths.
Eigen::Array3d DepthsOf(const TXYZ2DevMethod& process, const std::vector<double>& device) {
  constexpr double kLeastLight = 0.01;
  std::array<double, 3> xyz{};
  process.ToXYZ(device, xyz);
  Eigen::Array3d depths;
  for (int i = 0; i < 3; ++i)
    depths[i] = -std::log(std::clamp(xyz[i] / process.GetWhite()[i], kLeastLight, 1.0));
  return depths;
}

// Dull inks take away what purer ones leave.
double DullnessOf(const Eigen::Array3d& solid) {
  return solid.maxCoeff() > 0 ? solid.minCoeff() / solid.maxCoeff() : 0;
}

// How nearly an ink does the same as another one that is preferred: the first, unless it is much weaker.
double LikenessTo(const std::vector<Eigen::Array3d>& solids, int other, int ink) {
  constexpr double kMuchWeaker = 0.7, kUnlike = 0.97;
  const double strength = solids[ink].matrix().norm(), ofOther = solids[other].matrix().norm();
  const bool isPreferred = ofOther * (other < ink ? 1 / kMuchWeaker : kMuchWeaker) >= strength;
  if (!isPreferred || !(strength > 0)) return 0;
  const double cosine = solids[ink].matrix().dot(solids[other].matrix()) / (strength * ofOther);
  return std::max(0.0, (cosine - kUnlike) / (1 - kUnlike));
}

// A white that hides other inks and can't be told from the paper. Colours could be had with more of the
// others under it, which nobody wants.
bool IsOpaqueWhite(const TXYZ2DevMethod& process, int ink) {
  constexpr double kFromPaper = 8, kHides = 20;
  const auto print = [&](const std::vector<double>& device) {
    InkObjective::Colour lab;
    return process.ToLab(device, std::span(lab.data(), 3)) ? lab : InkObjective::Colour(100, 0, 0);
  };
  std::vector<double> alone(process.GetNrChannels(), 1.0), others(alone.size(), 0.0), all(others);
  const InkObjective::Colour paper = print(alone);
  alone[ink] = 0;
  others[ink] = 1;
  return (print(alone) - paper).norm() < kFromPaper && print(all)[0] - print(others)[0] > kHides;
}

}  // namespace

struct InkObjective::Place {
  // Without it, the room for all inks that a press can have would be cleared each time.
  explicit Place(const Depths& its) : depths(its) {}

  Depths depths;
  // As printed.
  Depths amounts{};
  double sum = 0;  // of these
  Colour lab{};
  BoundedStep::Slopes slopes{};

  double ExcessOver(const Bounds& bounds) const { return std::max(0.0, sum - bounds.usualInk); }
};

InkObjective::InkObjective(const TXYZ2DevMethod& process, int black)
    : process_(process), black_(black), isOnDarkPaper_(process.IsOnDarkPaper()) {
  constexpr double kLeastTaken = 0.02, kMostTaken = 0.8;
  const int count = process.GetNrChannels();
  std::vector<Eigen::Array3d> solids;
  std::vector<double> device(count, 1.0);
  taken_.resize(count);
  solids_.resize(count);
  prices_.resize(count);
  for (int ink = 0; ink < count; ++ink) {
    device[ink] = 0;
    solids.push_back(DepthsOf(process, device));
    device[ink] = 1;
    taken_[ink] = std::clamp(1 - std::exp(-solids[ink].maxCoeff()), kLeastTaken, kMostTaken);
    solids_[ink] = DepthOf(ink, 1);
    prices_[ink] = ink == black ? 0 : kPrice / solids_[ink];
  }
  for (int ink = 0; ink < count; ++ink) {
    if (ink == black) continue;
    double alike = 0;
    for (int other = 0; other < count; ++other)
      if (other != black && other != ink) alike = std::max(alike, LikenessTo(solids, other, ink));
    prices_[ink] *= (1 + DullnessOf(solids[ink])) * (1 + alike);
  }
  for (int ink = 0; ink < count; ++ink) isUsed_.push_back(ink == black || !IsOpaqueWhite(process, ink));
}

double InkObjective::AmountOf(int ink, double depth) const {
  return std::min(-std::expm1(-depth) / taken_[ink], 1.0);
}

double InkObjective::DepthOf(int ink, double amount) const { return -std::log1p(-amount * taken_[ink]); }

double InkObjective::SumOf(const Depths& depths) const {
  double sum = 0;
  for (int ink = 0; ink < depths.size(); ++ink) sum += AmountOf(ink, depths[ink]);
  return sum;
}

void InkObjective::KeepWithin(const Bounds& bounds, Depths& depths) const {
  depths = depths.max(bounds.low).min(bounds.high);
  const double sum = SumOf(depths);
  if (sum <= bounds.mostInk) return;
  // Inks keep what they must have, as long as there is room for it.
  const double least = SumOf(bounds.low), share = (bounds.mostInk - least) / (sum - least);
  for (int ink = 0; ink < depths.size(); ++ink) {
    const double amount = AmountOf(ink, depths[ink]);
    depths[ink] = DepthOf(ink, share < 0 ? amount * bounds.mostInk / sum
                                         : std::lerp(AmountOf(ink, bounds.low[ink]), amount, share));
  }
}

InkObjective::Black InkObjective::UsualBlack(const Colour& lab) const {
  constexpr double kPull = 0.5, kNearlyClean = 0.002;
  const double clean = Smooth(lab[0], 50, 75) * Smooth(lab.tail<2>().norm(), 0, 15);
  return {0, kPull * clean / (1 - clean + kNearlyClean)};
}

InkObjective::Bounds InkObjective::BoundsOf(int known) const {
  // Paper holds three solids well, and more where they were measured.
  constexpr double kUsualInk = 3, kMostInk = 4;
  const KnownInks& inks = process_.GetKnownInks()[known];
  Bounds bounds{.low = Depths::Zero(solids_.size()),
                .high = Depths::Zero(solids_.size()),
                .mostInk = kMostInk,
                .usualInk = process_.GetKnownInks().size() > 1 ? kMostInk : kUsualInk};
  for (const int ink : inks.printed)
    if (isUsed_[ink]) bounds.high[ink] = solids_[ink];
  for (const int ink : inks.solid) bounds.low[ink] = bounds.high[ink] = solids_[ink];
  return bounds;
}

void InkObjective::ToDevice(Place& place, std::span<double> device) const {
  place.sum = 0;
  place.amounts.resize(place.depths.size());
  for (int ink = 0; ink < place.depths.size(); ++ink) {
    const double amount = place.amounts[ink] = AmountOf(ink, place.depths[ink]);
    place.sum += amount;
    device[ink] = 1 - amount;
  }
}

bool InkObjective::Print(const Depths& depths, Colour& lab) const {
  Place place{depths};
  if (!Print(place)) return false;
  lab = place.lab;
  return true;
}

bool InkObjective::Print(Place& place) const {
  std::array<double, BoundedStep::kMostInks> device;
  ToDevice(place, device);
  return process_.ToLab(std::span(device).first(place.depths.size()), std::span(place.lab.data(), 3));
}

// The colour, and what a little more or less of each ink does to it, as it is to change: many presses bend
// where they were measured. Inks that can't change have no slopes.
bool InkObjective::PrintWithSlopes(Place& place, const Bounds& bounds, const Depths& change) const {
  constexpr double kBeside = 0.03;
  const auto count = place.depths.size();
  constexpr std::size_t kMostColours = BoundedStep::kMostInks + 1;
  std::array<double, BoundedStep::kMostInks * kMostColours> devices;
  std::array<double, 3 * kMostColours> labs;
  std::array<int, BoundedStep::kMostInks> inks;
  std::size_t changed = 0;
  // From the last one: processes keep what lies under an ink that changes.
  for (int ink = static_cast<int>(count); ink-- > 0;)
    if (bounds.low[ink] < bounds.high[ink]) inks[changed++] = ink;
  ToDevice(place, devices);
  Depths changes(count);
  for (std::size_t i = 0; i < changed; ++i) {
    const int ink = inks[i];
    double* const device = &devices[(i + 1) * count];
    std::copy_n(devices.begin(), count, device);
    const bool isMore = change[ink] == 0 ? device[ink] >= 0.5 : change[ink] > 0;
    const double beside = device[ink] + (isMore ? -kBeside : kBeside);
    device[ink] = beside == std::clamp(beside, 0.0, 1.0) ? beside : 2 * device[ink] - beside;
    changes[ink] = DepthOf(ink, 1 - device[ink]) - place.depths[ink];
  }
  if (!process_.ToLab(std::span(devices).first(count * (changed + 1)),
                      std::span(labs).first(3 * (changed + 1))))
    return false;
  place.lab = Colour::Map(labs.data());
  place.slopes.setZero(3, count);
  for (std::size_t i = 0; i < changed; ++i)
    place.slopes.col(inks[i]) = (Colour::Map(&labs[3 * (i + 1)]) - place.lab) / changes[inks[i]];
  return true;
}

// Beside the inks of similar colours all are dearer, and most of all those of which there is next to nothing.
// Inks that were measured a few at a time are few without that, and a low price doesn't lead them astray.
InkObjective::Depths InkObjective::PricesFor(const Home* home) const {
  constexpr double kOfTraces = 3.3, kTrace = 0.47;
  const double dearer = process_.GetKnownInks().size() > 1 ? 0.2 : 3.5;
  Depths prices = prices_;
  if (home)
    for (int ink = 0; ink < prices.size(); ++ink)
      prices[ink] *= dearer * (1 + kOfTraces * std::max(0.0, 1 - AmountOf(ink, home->depths[ink]) / kTrace));
  return prices;
}

double InkObjective::CostOfInks(const Depths& depths, double ofBlack, const Black& black,
                                const Depths& prices) const {
  const double missing = ofBlack - black.wanted;
  return (depths * (prices + kBend / 2 * depths)).sum() + black.pull / 2 * missing * missing;
}

double InkObjective::CostOfInks(const Depths& depths, const Black& black) const {
  return CostOfInks(depths, black_ < 0 ? 0 : AmountOf(black_, depths[black_]), black, prices_);
}

double InkObjective::CostOf(const Wish& wish, const Depths& prices, const Place& place) const {
  const double excess = place.ExcessOver(wish.bounds),
               fromHome =
                   wish.home
                       ? (wish.home->hold * ((place.depths - wish.home->depths) / solids_).square()).sum()
                       : 0;
  return (wish.view * (wish.lab - place.lab)).squaredNorm() / 2 +
         CostOfInks(place.depths, black_ < 0 ? 0 : place.amounts[black_], wish.black, prices) +
         kExcess / 2 * excess * excess + kHome / 2 * fromHome;
}

// By how much an amount grows with its depth.
double InkObjective::SizeAt(const Place& place, int ink) const {
  return 1 / taken_[ink] - place.amounts[ink];
}

// The excess is one more ink, which has no colour and makes room.
BoundedStep::Task InkObjective::StepFrom(const Place& place, const Wish& wish, const Depths& prices,
                                         double damping) const {
  const auto count = static_cast<int>(place.depths.size());
  const Bounds& bounds = wish.bounds;
  const double excess = place.ExcessOver(bounds);
  BoundedStep::Task task;
  task.rest = wish.view * (wish.lab - place.lab);
  task.slopes.resize(3, count + 1);
  for (Depths* const values : {&task.prices, &task.bends, &task.sizes, &task.low, &task.high})
    values->resize(count + 1);

  for (int ink = 0; ink < count; ++ink) {
    const double depth = place.depths[ink];
    task.slopes.col(ink) = wish.view * place.slopes.col(ink);
    task.prices[ink] = prices[ink] + kBend * depth;
    task.bends[ink] = kBend + damping;
    task.sizes[ink] = SizeAt(place, ink);
    task.low[ink] = bounds.low[ink] - depth;
    task.high[ink] = bounds.high[ink] - depth;
    if (!wish.home) continue;
    const double hold = kHome * wish.home->hold[ink] / (solids_[ink] * solids_[ink]);
    task.prices[ink] += hold * (depth - wish.home->depths[ink]);
    task.bends[ink] += hold;
  }
  if (black_ >= 0) {
    const double size = task.sizes[black_];
    task.prices[black_] += wish.black.pull * (place.amounts[black_] - wish.black.wanted) * size;
    task.bends[black_] += wish.black.pull * size * size;
  }

  task.slopes.col(count).setZero();
  task.prices[count] = kExcess * excess;
  task.bends[count] = kExcess;
  task.sizes[count] = -1;
  task.low[count] = -excess;
  task.high[count] = bounds.mostInk - bounds.usualInk - excess;
  task.room = std::max(0.0, bounds.usualInk + excess - place.sum);
  return task;
}

InkObjective::Found InkObjective::Descend(const Wish& wish, const Depths& start) const {
  // Beside the inks of similar colours many others cost nearly the same. Neighbours find the same ones only
  // where the search goes on until hardly any are better.
  constexpr int kSteps = 8, kStepsFromHome = 16;
  // As long as steps gain much, there are a few more: else a colour would end short of what its neighbours
  // find.
  constexpr int kFurtherSteps = 8;
  constexpr double kMuch = 1;
  constexpr double kFar = 0.5;  // for slopes to hold
  constexpr double kDamping = 0.03, kShorter = 4;
  constexpr double kByte = 4e-3;  // of an ink
  // In Lab: what hardly any colour gains with one more step. Most of those on dark paper lie beyond the inks,
  // where steps go on along the edge.
  constexpr double kSeen = 0.02;
  const double leastStep = isOnDarkPaper_ ? kByte : kByte / 4;
  // By how much more than `asNear` a step may miss. Beyond the inks many searches come equally near, and all
  // but the first one would go on to their ends in vain.
  constexpr double kAtEnd = 0.05, kOfStep = 2;
  const Depths prices = PricesFor(wish.home);
  Place now{start};
  KeepWithin(wish.bounds, now.depths);
  if (!PrintWithSlopes(now, wish.bounds, Depths::Zero(start.size()))) return {now.depths, kNever, kNever};
  // Where the hue counts that much more, only as much more damping shortens a step that led too far.
  const double worthOfHue = wish.view.bottomRightCorner<2, 2>().squaredNorm() / 2;
  double cost = CostOf(wish, prices, now), gain = 0, damping = worthOfHue * kDamping;
  bool isEnd = false;
  BoundedStep::Prices worth = BoundedStep::Prices::Zero();
  const int steps = wish.home ? kStepsFromHome : kSteps;
  for (int step = 0; step < steps || (gain > kMuch && step < steps + kFurtherSteps); ++step) {
    const Depths change = BoundedStep::Find(StepFrom(now, wish, prices, damping), worth).head(start.size());
    const double largest = change.abs().maxCoeff();
    isEnd = largest < leastStep;
    if (largest <= kFar &&
        (wish.lab - now.lab - now.slopes * change.matrix()).norm() > wish.asNear + kAtEnd + kOfStep * largest)
      return {now.depths, kNever, kNever};
    if (isEnd) break;

    Place next{(now.depths + change).max(wish.bounds.low).min(wish.bounds.high)};
    const bool isFar = largest > kFar;
    if (!(isFar ? PrintWithSlopes(next, wish.bounds, change) : Print(next)))
      return {now.depths, kNever, kNever};
    const double found = CostOf(wish, prices, next);
    if (found >= cost) {
      damping *= kShorter;
      if (!PrintWithSlopes(now, wish.bounds, change)) return {now.depths, kNever, kNever};
      continue;
    }
    if (!isFar) {
      // What the step has shown of the slopes.
      const Colour unknown = next.lab - now.lab - now.slopes * change.matrix();
      next.slopes = now.slopes + unknown * change.matrix().transpose() / change.square().sum();
    }
    now = next;
    gain = std::exchange(cost, found) - found;
    isEnd = isOnDarkPaper_ && gain < kSeen * std::sqrt(2 * cost);
    if (isEnd) break;
  }
  if (!wish.home || !wish.home->isPreferred) Close(wish, now);
  return {now.depths, cost, (wish.lab - now.lab).norm(), isEnd};
}

// Prices keep colours a little short of what is wanted. Small changes make up for it: the rest isn't worth
// large ones, which would differ from colour to colour.
void InkObjective::Close(const Wish& wish, Place& place) const {
  constexpr int kMostSteps = 4;
  constexpr double kMet = 0.02, kFar = 3, kStiffness = 60;
  const double leastGain = isOnDarkPaper_ ? kMet : 0;  // most colours there lie beyond the inks
  // Lightness counts as in the search. Hues need no more than to stay near.
  const Eigen::DiagonalMatrix<double, 3> view(wish.view(0, 0), 1, 1);
  BoundedStep::Task task;
  BoundedStep::Prices worth = BoundedStep::Prices::Zero();
  for (int step = 0; step < kMostSteps; ++step) {
    const double missed = (view * (wish.lab - place.lab)).norm();
    if (missed < kMet || missed > kFar) return;
    task.slopes = view * place.slopes;
    task.rest = view * (wish.lab - place.lab);
    task.prices = Depths::Zero(place.depths.size());
    task.bends = kStiffness / solids_.square();
    task.low = wish.bounds.low - place.depths;
    task.high = (wish.bounds.high - place.depths).min(place.depths).max(0);
    task.sizes.resize(place.depths.size());
    for (int ink = 0; ink < task.sizes.size(); ++ink) task.sizes[ink] = SizeAt(place, ink);
    task.room = std::abs(wish.bounds.usualInk - place.sum);
    const Depths change = BoundedStep::Find(task, worth);
    const double length = change.square().sum();
    if (!(length > 0) || missed - (task.rest - task.slopes * change.matrix()).norm() < leastGain) return;
    Place next{place.depths + change};
    KeepWithin(wish.bounds, next.depths);
    if (!Print(next)) return;
    if (!((view * (wish.lab - next.lab)).norm() < missed)) {
      if (!PrintWithSlopes(place, wish.bounds, change)) return;  // the press bends here
      continue;
    }
    next.slopes = place.slopes + (next.lab - place.lab - place.slopes * change.matrix()) *
                                     change.matrix().transpose() / length;
    place = next;
  }
}
