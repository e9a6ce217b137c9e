/*
 * Searches for the ink amounts whose colour and distance from the wanted inks cost least, within
 * ranges that rules narrow step by step. Find keeps a queue of ranges, cheapest first, and splits
 * those whose best build breaks a rule. Nearest solves one set of ranges by two runs of Descend,
 * which repeatedly takes a model from ModelAt, a step from BoundedStep and an allowed place from
 * Clamp. Solved ranges stay in known_, so later searches with other rules reuse them.
 */
#include "strategy/stabilizer/build_search.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <numeric>
#include <queue>
#include <set>
#include <utility>

#include "library/tlibrary.h"
#include "platform/numeric/bounded_step.h"

namespace {

constexpr double kSameTotal = 1e-4;  // amounts are rounded
using Amounts = BoundedStep::Amounts;
using Slopes = BoundedStep::Slopes;

// How the square of the difference changes beside a Lab: by slope * d + d * curve * d.
struct Bowl {
  Eigen::Vector3d slope;
  Eigen::Matrix3d curve;
};

// Measures the square half a unit to both sides of the Lab. If it is d * d and the Lab lies 2
// away, the values 2.25, 4 and 6.25 give a slope of 4 and a curve of 1. The curve is half the
// second derivative, so no further half belongs in the formula above.
template <class Square>
Bowl BowlAt(const double* lab, const Square& square) {
  constexpr double kBeside = 0.5, kFlattest = 0.02;
  const auto at = [&](int i, double di, int j = 0, double dj = 0) {
    std::array<double, 3> near{lab[0], lab[1], lab[2]};
    near[i] += di;
    near[j] += dj;
    return square(near.data());
  };
  const double here = square(lab);
  Bowl bowl;
  std::array<double, 3> more;
  for (int i = 0; i < 3; ++i) {
    more[i] = at(i, kBeside);
    const double less = at(i, -kBeside);
    bowl.slope[i] = (more[i] - less) / (2 * kBeside);
    bowl.curve(i, i) = (more[i] + less - 2 * here) / (2 * kBeside * kBeside);
    for (int j = 0; j < i; ++j)
      bowl.curve(i, j) = bowl.curve(j, i) =
          (at(i, kBeside, j, kBeside) - more[i] - more[j] + here) / (2 * kBeside * kBeside);
  }
  // Formulas bend the other way here and there, far from the colour.
  const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> axes(bowl.curve);
  // Eigenvalues come in rising order, so the first tells whether any is too small. Raising them
  // keeps the matrix positive definite, which the Cholesky root in ModelAt needs.
  if (axes.eigenvalues()[0] < kFlattest)
    bowl.curve = axes.eigenvectors() * axes.eigenvalues().cwiseMax(kFlattest).asDiagonal() *
                 axes.eigenvectors().transpose();
  return bowl;
}

bool Contains(const InkRange& range, double amount) { return amount >= range.least && amount <= range.most; }

}  // namespace

// Amounts below 0.0001 become 0 and those above 0.9999 become 1, so tests for no ink and solid ink
// can compare exactly. The negated test also turns NaN into 0.
double ToAmount(double value) {
  constexpr double kLeast = 1e-4, kSteps = 1e6;
  if (!(value >= kLeast)) return 0;
  return value > 1 - kLeast ? 1 : std::round(value * kSteps) / kSteps;
}

InkAmounts AmountsOf(std::span<const double> device) {
  InkAmounts inks;
  for (const double value : device) inks.push_back(ToAmount(1 - value));
  return inks;
}

void ToDevice(const InkAmounts& inks, std::span<double> device) {
  std::ranges::transform(inks, device.begin(), [](double amount) { return 1 - amount; });
}

double TotalInk(const InkAmounts& inks) { return std::reduce(inks.begin(), inks.end()); }

// par_ reads target before target_ takes it over by move. Members are initialized in the order of
// their declaration, so par_ must stay declared before target_.
BuildSearch::BuildSearch(TProc& proc, Target target, std::vector<InkRanges> combinations)
    : proc_(proc),
      par_{.illuminant = target.illuminant ? target.illuminant : proc.ResolveIlluminant(nullptr)},
      target_(std::move(target)),
      combinations_(std::move(combinations)) {}

// Takes the number of inks from the size of wanted, which must therefore have one amount for each.
// A failed conversion gives NaN for the whole batch; the costs then become NaN and lose each
// comparison in the search.
std::vector<double> BuildSearch::Labs(std::span<const double> inks) {
  std::vector<double> device(inks.size()), labs(3 * (inks.size() / target_.wanted.size()));
  std::ranges::transform(inks, device.begin(), [](double amount) { return 1 - amount; });
  if (proc_.ToLab(device, labs, par_) != 0) std::ranges::fill(labs, std::nan(""));
  return labs;
}

double BuildSearch::SquareDifference(const double* lab) const {
  return TLabSpace::CalcSquareDeltaEConvertedStatic(target_.lab, ColorIn(lab, 3), target_.difference);
}

// Adds squares, so a colour difference of 3 and an ink 0.2 off at a weight of 20 cost 5 together,
// the root of 9 + 16. Too much ink costs infinity, with a little tolerance so that rounded amounts
// at the limit still count.
double BuildSearch::SquareCost(const double* inks, const double* lab) const {
  if (std::reduce(inks, inks + target_.wanted.size()) > target_.mostInk + kSameTotal)
    return std::numeric_limits<double>::infinity();
  double square = SquareDifference(lab);
  for (std::size_t i = 0; i < target_.wanted.size(); ++i)
    square += std::pow(target_.weights[i] * (inks[i] - target_.wanted[i]), 2);
  return square;
}

BuildSearch::Build BuildSearch::At(const InkAmounts& inks) {
  const auto lab = Labs(inks);
  return {inks, std::sqrt(SquareDifference(lab.data())), std::sqrt(SquareCost(inks.data(), lab.data()))};
}

// Tries four amounts of each ink that may change and one of each fixed ink, so four free inks make
// 256 builds. They are converted in one call. This gives Descend a start that does not depend on
// the wanted inks.
InkAmounts BuildSearch::NearestOnGrid(const InkRanges& ranges) {
  constexpr int kSteps = 3;
  std::vector<double> grid;
  const auto add = [&](auto& self, InkAmounts& inks, std::size_t ink) -> void {
    if (ink == ranges.size()) {
      grid.insert(grid.end(), inks.begin(), inks.end());
      return;
    }
    const auto [least, most] = ranges[ink];
    for (int i = 0; i <= (least < most ? kSteps : 0); ++i) {
      inks[ink] = least + (most - least) * i / kSteps;
      self(self, inks, ink + 1);
    }
  };
  InkAmounts inks(ranges.size());
  add(add, inks, 0);
  const auto labs = Labs(grid);
  double best = std::numeric_limits<double>::infinity();
  for (std::size_t i = 0; i < labs.size() / 3; ++i) {
    const double* const amounts = &grid[i * ranges.size()];
    const double cost = SquareCost(amounts, &labs[3 * i]);
    // Written so that NaN is skipped too. Of equal costs the first one stays, which keeps results
    // repeatable.
    if (!(cost < best)) continue;
    best = cost;
    inks.assign(amounts, amounts + ranges.size());
  }
  return inks;
}

// Brings inks into their ranges, then takes what exceeds the limit from them in proportion to what
// each can lose. With 1, 0.6 and a fixed 0.8 under a limit of 2, 0.4 of 1.6 must go, which leaves
// 0.75, 0.45 and 0.8.
InkAmounts BuildSearch::Clamp(InkAmounts inks, const InkRanges& ranges) const {
  for (std::size_t ink = 0; ink < inks.size(); ++ink)
    inks[ink] = std::clamp(inks[ink], ranges[ink].least, ranges[ink].most);
  const double tooMuch = TotalInk(inks) - target_.mostInk;
  if (!(tooMuch > 0)) return inks;
  double mayGo = 0;
  for (std::size_t ink = 0; ink < inks.size(); ++ink) mayGo += inks[ink] - ranges[ink].least;
  // When even the least amounts exceed the limit, the inks stop at those, and SquareCost then
  // refuses the place.
  const double share = std::min(tooMuch / mayGo, 1.0);
  for (std::size_t ink = 0; mayGo > 0 && ink < inks.size(); ++ink)
    inks[ink] -= share * (inks[ink] - ranges[ink].least);
  return inks;
}

BuildSearch::Place BuildSearch::PlaceAt(InkAmounts inks) {
  auto lab = Labs(inks);
  const double square = SquareCost(inks.data(), lab.data());
  return {std::move(inks), std::move(lab), square};
}

// How the cost changes with the inks that may change.
struct BuildSearch::Model {
  // Entry k of the task belongs to the ink free[k]; fixed inks have none.
  std::vector<int> free;
  BoundedStep::Task task;
};

// Describes the cost around a place as a least-squares task: measured slopes of Lab for each free
// ink, the bowl of the colour difference, and the pull towards the wanted inks.
BuildSearch::Model BuildSearch::ModelAt(const Place& place, const InkRanges& ranges) {
  constexpr double kBeside = 0.01;
  const InkAmounts& inks = place.inks;
  // Steps towards the middle, so that the tried amount stays between 0 and 1.
  const auto beside = [&](int ink) { return inks[ink] < 0.5 ? kBeside : -kBeside; };
  Model model;
  std::vector<double> tried;
  for (int ink = 0; ink < std::ssize(inks); ++ink) {
    if (ranges[ink].least >= ranges[ink].most) continue;
    model.free.push_back(ink);
    tried.insert(tried.end(), inks.begin(), inks.end());
    tried[tried.size() - inks.size() + ink] += beside(ink);
  }
  const int count = static_cast<int>(model.free.size());
  const auto labs = Labs(tried);
  Slopes slopes(3, count);
  for (int k = 0; k < count; ++k)
    for (int i = 0; i < 3; ++i) slopes(i, k) = (labs[3 * k + i] - place.lab[i]) / beside(model.free[k]);

  const Bowl bowl = BowlAt(place.lab.data(), [this](const double* near) { return SquareDifference(near); });
  // The bowl is the square of a distance from its bottom.
  const Eigen::LLT<Eigen::Matrix3d> root(bowl.curve);
  BoundedStep::Task& task = model.task;
  task.slopes = root.matrixU() * slopes;
  // With curve = L * Lᵀ, the bowl equals |Lᵀ * d - rest|² less a constant when rest is L⁻¹ * slope
  // / -2. A slope of 4 and a curve of 1 give -2, as (d + 2)² = d² + 4d + 4.
  task.rest = root.matrixL().solve(bowl.slope) / -2;
  task.prices.resize(count);
  task.bends.resize(count);
  task.sizes = Amounts::Ones(count);
  for (int k = 0; k < count; ++k) {
    constexpr double kLeastBend = 1e-6;
    const int ink = model.free[k];
    const double weight = target_.weights[ink] * target_.weights[ink];
    // An ink without weight still gets a slight bend, so its part of the cost is never flat.
    task.bends[k] = std::max(weight, kLeastBend);
    task.prices[k] = weight * (inks[ink] - target_.wanted[ink]);
  }
  return model;
}

// Goes downhill in steps that change no ink by more than reach before clamping. Reach doubles
// after a gain and shrinks after a failure, for which the same model is tried again since the
// place has not moved. It ends once a gain or the reach is tiny, or after kMostSteps gains.
BuildSearch::Build BuildSearch::Descend(const InkRanges& ranges, const InkAmounts& start) {
  constexpr int kMostSteps = 30;
  constexpr double kFirstReach = 0.3, kLeastReach = 1e-4, kLeastGain = 1e-4;
  const bool isFixed =
      std::ranges::all_of(ranges, [](const auto& range) { return range.least >= range.most; });
  Place place = PlaceAt(start);
  // Without a free ink or a finite cost there is nothing to follow, so the loop is skipped and the
  // start is returned as it is.
  double reach = isFixed || !std::isfinite(place.squareCost) ? 0 : kFirstReach;
  for (int taken = 0; taken < kMostSteps && reach > kLeastReach; ++taken) {
    Model model = ModelAt(place, ranges);
    const int count = static_cast<int>(model.free.size());
    double gain = 0;
    while (gain <= 0 && reach > kLeastReach) {
      Amounts &low = model.task.low, &high = model.task.high;
      low.resize(count);
      high.resize(count);
      for (int k = 0; k < count; ++k) {
        const int ink = model.free[k];
        low[k] = std::max(ranges[ink].least - place.inks[ink], -reach);
        high[k] = std::min(ranges[ink].most - place.inks[ink], reach);
      }
      model.task.room = target_.mostInk - TotalInk(place.inks);
      const Amounts step = BoundedStep::Find(model.task);
      InkAmounts inks = place.inks;
      for (int k = 0; k < count; ++k) inks[model.free[k]] += step[k];
      Place next = PlaceAt(Clamp(std::move(inks), ranges));
      if (next.squareCost < place.squareCost) {
        gain = std::sqrt(place.squareCost) - std::sqrt(next.squareCost);
        place = std::move(next);
        reach *= 2;
      } else {
        // Starts from the step really taken: one of 0.08 within a reach of 0.3 leaves 0.02. A
        // reach still wider than the failed step could yield the same step again.
        reach = std::min(reach, step.abs().maxCoeff()) / 4;
      }
    }
    if (gain < kLeastGain) break;
  }
  // Rounding must not push an amount out of its range, for instance a locked one with more digits.
  // Such an amount stays unrounded.
  for (std::size_t ink = 0; ink < ranges.size(); ++ink)
    if (const double amount = ToAmount(place.inks[ink]); Contains(ranges[ink], amount))
      place.inks[ink] = amount;
  return At(place.inks);
}

// Results are kept by ranges alone, so start matters just the first time. The reference stays
// valid while others are added, because a std::map does not move its entries; the branches in Find
// rely on that.
const BuildSearch::Build& BuildSearch::Nearest(const InkRanges& ranges, const InkAmounts& start) {
  const auto [known, isNew] = known_.try_emplace(ranges);
  if (!isNew) return known->second;
  // A descent can end in a local dip, so a second one starts from the grid. On a tie the build
  // found from start stays.
  known->second = Descend(ranges, Clamp(start, ranges));
  Build other = Descend(ranges, NearestOnGrid(ranges));
  if (other.cost < known->second.cost) known->second = std::move(other);
  return known->second;
}

// The first branch taken from the queue that breaks no rule is the answer. This rests on costs
// that do not fall when ranges narrow or prices are added, so branches still waiting cannot end up
// cheaper.
std::optional<BuildSearch::Build> BuildSearch::Find(std::span<const Rule> rules, double mostCost) {
  struct Branch {
    double cost;
    int number;  // of equal ones the first
    const Build* build;
    InkRanges ranges;
    double price;

    // Reversed, because std::priority_queue hands out the largest entry first.
    bool operator<(const Branch& other) const {
      return std::tie(other.cost, other.number) < std::tie(cost, number);
    }
  };
  std::priority_queue<Branch> open;
  std::set<InkRanges> seen;
  const auto add = [&](const InkRanges& ranges, const InkAmounts& start, double price) {
    if (!seen.insert(ranges).second) return;
    const Build& build = Nearest(ranges, start);
    const double cost = build.cost + price;
    if (std::isfinite(cost) && cost <= mostCost)
      open.push({cost, static_cast<int>(seen.size()), &build, ranges, price});
  };
  // Asks for the first broken rule alone. Further broken ones show up when the narrowed branches
  // are taken from the queue.
  const auto broken = [&](const InkAmounts& inks, const InkRanges& ranges) {
    std::optional<std::vector<Way>> ways;
    for (auto rule = rules.begin(); rule != rules.end() && !ways; ++rule) ways = (*rule)(inks, ranges);
    return ways;
  };
  const auto go = [&](const std::vector<Way>& ways, const InkRanges& from, const InkAmounts& start,
                      double price) {
    for (const Way& way : ways) {
      InkRanges ranges = from;
      InkRange& range = ranges[way.ink];
      // Narrows by intersection: 0 to 1 with a way of 1 to 1 leaves 1 to 1. A later way of 0 to 0
      // for that ink leaves nothing and is dropped.
      range = {std::max(range.least, way.range.least), std::min(range.most, way.range.most)};
      if (range.least <= range.most) add(ranges, start, price + way.price);
    }
  };
  for (const InkRanges& ranges : combinations_) {
    // When the wanted inks already break a rule, the combination is split at once, without a
    // descent over its full ranges.
    if (const auto ways = broken(target_.wanted, ranges))
      go(*ways, ranges, target_.wanted, 0);
    else
      add(ranges, target_.wanted, 0);
  }
  while (!open.empty()) {
    const Branch branch = open.top();
    open.pop();
    const auto ways = broken(branch.build->inks, branch.ranges);
    if (!ways) return Build{branch.build->inks, branch.build->difference, branch.cost};
    go(*ways, branch.ranges, branch.build->inks, branch.price);
  }
  return std::nullopt;
}
