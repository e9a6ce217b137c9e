/*
 * Builds a grid over Lab whose points hold good inks for their colours, and mixes them into starts
 * for searches at other colours. Make prints overprints, lays the grid around them, and then
 * either takes points kept for the same overprints or solves them. Solving needs its order: Begin
 * and AskNeighbours gather candidates, Agree chooses among them, and FillOutside spreads the
 * choice to empty points. FindTints comes last, as it calls FindStart on the finished grid.
 * FindStart blends 27 points, pulls the blend towards tints of single inks and then thins out inks
 * that shouldn't print together.
 */
#include "separation/ink_lattice.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <set>
#include <utility>

#include "platform/parallel/parallel_for.h"
#include "separation/txyz2devmethod.h"

namespace {

using Colour = InkLattice::Colour;
using Inks = std::vector<int>;

constexpr double kNever = std::numeric_limits<double>::infinity();

// The axes along which the lattice is even: dark colours are nearer to each other.
constexpr double kDark = 0.7;
// From L 10 to 20 the axis goes from 20 to 32.4, from 80 to 90 only from 85.5 to 92.9, so dark
// colours get more points. Negative lightness becomes 0, since its power would not be a number.
Colour ToAxes(const Colour& lab) {
  return {100 * std::pow(std::max(lab[0], 0.0) / 100, kDark), lab[1], lab[2]};
}
Colour FromAxes(const Colour& axes) { return {100 * std::pow(axes[0] / 100, 1 / kDark), axes[1], axes[2]}; }

// Up to three of them, each combination once.
std::vector<Inks> CombinationsOf(const Inks& inks) {
  // Each ink is added to what was there before it: {0, 1} gives {}, {0}, {1}, {0, 1}. The count is
  // read before the inner loop, so no combination gets the same ink twice. The empty one stands
  // for paper, or for black alone.
  std::vector<Inks> combinations{{}};
  for (const int ink : inks)
    for (std::size_t i = 0, count = combinations.size(); i < count; ++i) {
      if (combinations[i].size() == 3) continue;
      combinations.push_back(combinations[i]);
      combinations.back().push_back(ink);
    }
  return combinations;
}

}  // namespace

std::vector<InkLattice::Overprint> InkLattice::Print(const TXYZ2DevMethod& process,
                                                     const InkObjective& objective) {
  const std::vector<double> blacks{0, 0.4, 0.75, 1};
  const int count = process.GetNrChannels(), black = objective.GetBlack();
  // Dark colours of four inks without black lie far between their solids.
  const std::vector<double> levels =
      count <= 4 && black < 0 ? std::vector{0.3, 0.65, 0.85, 1.0} : std::vector{0.3, 0.65, 1.0};
  std::vector<Overprint> overprints;
  std::vector<double> devices;
  std::set<std::pair<Inks, Inks>> seen;
  int combination = 0;
  for (int known = 0; known < std::ssize(process.GetKnownInks()); ++known) {
    const KnownInks& together = process.GetKnownInks()[known];
    Inks colours = together.printed;
    // Black has levels of its own and doesn't count among the three inks, so it leaves the list.
    // Without a black nothing is erased and this is false.
    const bool hasBlack = std::erase(colours, black) > 0;
    for (const Inks& inks : CombinationsOf(colours)) {
      Inks printed = inks;
      if (hasBlack) printed.push_back(black);
      // Sets that share inks would print the same combination again. It stays with the first set
      // that has it, unless other solid inks go with it.
      if (!seen.insert({std::move(printed), together.solid}).second) continue;
      ++combination;
      const int mixtures = static_cast<int>(std::pow(levels.size(), inks.size()));
      for (const double ofBlack : std::span(blacks).first(hasBlack ? blacks.size() : 1))
        for (int mixture = 0; mixture < mixtures; ++mixture) {
          Overprint overprint{known, combination, KeptDepths::Zero(count), Colour::Zero(), 0};
          const std::size_t first = devices.size();
          // A new row begins as paper. It is found by its index, because the vector may move when
          // it grows.
          devices.resize(first + count, 1.0);
          const auto put = [&](int ink, double amount) {
            devices[first + ink] = 1 - amount;
            overprint.depths[ink] = objective.DepthOf(ink, amount);
          };
          for (const int ink : together.solid) put(ink, 1);
          if (hasBlack) put(black, ofBlack);
          // The digits of the mixture, to the base of the number of levels, choose the level of
          // each ink. With three levels mixture 5 gives 1.0 to the first ink (5 % 3 = 2), 0.65 to
          // the second and 0.3 to a third. No level is 0, as that would be a smaller combination.
          for (int rest = mixture; const int ink : inks) {
            put(ink, levels[rest % levels.size()]);
            rest /= static_cast<int>(levels.size());
          }
          overprints.push_back(std::move(overprint));
        }
    }
  }
  std::vector<double> labs(3 * overprints.size());
  if (!process.ToLab(devices, labs)) return {};
  // The costs had to wait for the Lab values, on which the usual black depends. Row i of the
  // devices belongs to overprint i.
  for (std::size_t i = 0; i < overprints.size(); ++i) {
    Overprint& overprint = overprints[i];
    overprint.lab = Colour::Map(&labs[3 * i]);
    overprint.cost = objective.CostOfInks(overprint.depths, objective.UsualBlack(overprint.lab));
  }
  return overprints;
}

std::unique_ptr<InkLattice> InkLattice::Make(const TXYZ2DevMethod& process, const InkObjective& objective) {
  auto overprints = Print(process, objective);
  const auto isNumber = [](const Overprint& overprint) { return overprint.lab.allFinite(); };
  // A single value that isn't finite would spoil the extent of the whole grid.
  if (overprints.empty() || !std::ranges::all_of(overprints, isNumber)) return nullptr;
  std::unique_ptr<InkLattice> lattice(new InkLattice(objective));
  lattice->overprints_ = std::move(overprints);
  // In the order of the process's sets, so that the known of a point or an overprint is also its
  // index here. Solve needs them.
  for (int known = 0; known < std::ssize(process.GetKnownInks()); ++known)
    lattice->bounds_.push_back(objective.BoundsOf(known));
  // Before Take, which compares the length of what was kept with the number of points.
  lattice->Place();
  const auto kept = process.FindKept(lattice->TellOverprints());
  if (const auto points = kept ? kept->Read() : std::nullopt; points && lattice->Take(*points)) {
    kept->Use();
  } else {
    lattice->Begin();
    lattice->AskNeighbours();
    lattice->Agree();
    lattice->FillOutside();
    if (kept) kept->Save(lattice->TellPoints());
  }
  // Only solving compares amounts and candidates. What lookups need are the depths, the set and
  // what was missed.
  lattice->candidates_.clear();
  for (Point& point : lattice->points_) point.amounts.resize(0);
  lattice->FindTints(process);
  return lattice;
}

// What they print and cost tells nearly all of the process.
std::string InkLattice::TellOverprints() const {
  // The doubles go in as raw bytes, without rounding: a difference in the last bit already makes
  // another text.
  std::string text;
  const auto tell = [&](const double* values, std::size_t count) {
    text.append(reinterpret_cast<const char*>(values), count * sizeof *values);
  };
  for (const Overprint& overprint : overprints_) {
    tell(overprint.depths.data(), overprint.depths.size());
    tell(overprint.lab.data(), overprint.lab.size());
    tell(&overprint.cost, 1);
  }
  return text;
}

// Each point becomes its set, cost, miss and depths, in the order in which Take reads them: with
// four inks these are 7 doubles or 56 bytes.
std::string InkLattice::TellPoints() const {
  std::vector<double> values;
  for (const Point& point : points_) {
    values.insert(values.end(), {static_cast<double>(point.known), point.cost, point.missed});
    values.insert(values.end(), point.depths.begin(), point.depths.end());
  }
  return {reinterpret_cast<const char*>(values.data()), values.size() * sizeof(double)};
}

bool InkLattice::Take(std::string_view points) {
  constexpr std::size_t kBeforeInks = 3;
  const std::size_t inks = overprints_.front().depths.size();
  std::vector<double> values(points_.size() * (kBeforeInks + inks));
  // Checked before any point changes, so after false the lattice can still be solved from the
  // beginning.
  if (points.size() != values.size() * sizeof(double)) return false;
  // Copied, because the text need not be aligned for doubles.
  std::memcpy(values.data(), points.data(), points.size());
  const double* next = values.data();
  for (Point& point : points_) {
    point.known = static_cast<int>(next[0]);
    point.cost = next[1];
    point.missed = next[2];
    point.depths = Depths::Map(next += kBeforeInks, static_cast<Eigen::Index>(inks));
    next += inks;
  }
  return true;
}

// A point's number is the sum of its places times the strides. With sizes 5, 4, 3 the strides are
// 1, 5, 20, and point 33 has the places 3, 2 and 1.
Colour InkLattice::ColourOf(int point) const {
  Colour axes;
  for (int i = 0; i < 3; ++i) axes[i] = low_[i] + steps_[i] * (point / strides_[i] % sizes_[i]);
  return FromAxes(axes);
}

int InkLattice::CellOf(const Colour& lab, Colour& way) const {
  const Colour axes = ToAxes(lab);
  int cell = 0;
  for (int i = 0; i < 3; ++i) {
    // Colours beyond the grid count as those on its border.
    const double place = std::clamp((axes[i] - low_[i]) / steps_[i], 0.0, sizes_[i] - 1.0);
    // The last point of an axis begins no cell. It belongs to the one before it: of 5 points,
    // place 4 gives cell 3 and way 1. This needs two points on each axis, which Place provides.
    const int first = std::min(static_cast<int>(place), sizes_[i] - 2);
    way[i] = place - first;
    cell += first * strides_[i];
  }
  return cell;
}

// Bit i of the corner chooses the farther side of axis i, so corner 5 goes one step along the
// first and the third axis.
int InkLattice::CornerOf(int cell, int corner) const {
  for (int i = 0; i < 3; ++i) cell += (corner >> i & 1) * strides_[i];
  return cell;
}

std::vector<int> InkLattice::NeighboursOf(int point) const {
  std::vector<int> neighbours;
  // Up to six, one step away along an axis. Without the checks a step over the border would land
  // in another row.
  for (int i = 0; i < 3; ++i) {
    const int place = point / strides_[i] % sizes_[i];
    if (place > 0) neighbours.push_back(point - strides_[i]);
    if (place + 1 < sizes_[i]) neighbours.push_back(point + strides_[i]);
  }
  return neighbours;
}

// On a dark paper the same inks lie much further apart. They take no more cells than on a white one.
void InkLattice::Place() {
  constexpr double kLeastCell = 8, kLeastStep = 1e-3, kMostCells = 8000;
  Colour high = low_ = ToAxes(overprints_.front().lab);
  for (const Overprint& overprint : overprints_) {
    const Colour axes = ToAxes(overprint.lab);
    low_ = low_.cwiseMin(axes);
    high = high.cwiseMax(axes);
  }
  // The edge of a cell such that about kMostCells of them fill the box, but not below kLeastCell.
  // A box of 100 by 240 by 240 has 5760000 / 8000 = 720 for each cell, so the edge is about 9 and
  // there are 12, 27 and 27 cells. Sides count as at least kLeastCell, so a flat box still has a
  // volume.
  const double room = (high - low_).cwiseMax(kLeastCell).prod(),
               cell = std::max(kLeastCell, std::cbrt(room / kMostCells));
  int count = 1;
  for (int i = 0; i < 3; ++i) {
    const int cells = std::max(1, static_cast<int>(std::ceil((high[i] - low_[i]) / cell)));
    // CellOf and FindShares divide by the step, which would be 0 where all overprints agree on an
    // axis.
    steps_[i] = std::max((high[i] - low_[i]) / cells, kLeastStep);
    sizes_[i] = cells + 1;
    strides_[i] = count;
    count *= sizes_[i];
  }
  points_.resize(count);
  candidates_.resize(count);
}

InkLattice::Point InkLattice::Solve(int point, int known, const Depths& start) const {
  const Colour lab = ColourOf(point);
  // There is no home in this wish, as homes come from the finished lattice. The search stays
  // within the inks of the given set.
  const auto found =
      objective_.Descend({.lab = lab, .bounds = bounds_[known], .black = objective_.UsualBlack(lab)}, start);
  // The depths go in a second time just to give the amounts their size. The loop then overwrites
  // them.
  Point solved{found.depths, known, found.cost, found.missed, found.depths};
  for (int ink = 0; ink < solved.amounts.size(); ++ink)
    solved.amounts[ink] = objective_.AmountOf(ink, found.depths[ink]);
  return solved;
}

// Each point from the best overprints around it.
void InkLattice::Begin() {
  // Makes distance and ink cost comparable: an overprint 8 away from the point counts as 0.1
  // dearer.
  constexpr double kOfDistance = 1.0 / 80;
  constexpr int kMostStarts = 2;
  std::vector<std::vector<std::pair<double, int>>> around(points_.size());
  for (int number = 0; number < std::ssize(overprints_); ++number) {
    const Overprint& overprint = overprints_[number];
    Colour way;
    // Each overprint is offered to the eight corners of its cell. Points that get none stay empty
    // until FillOutside.
    const int cell = CellOf(overprint.lab, way);
    for (int corner = 0; corner < 8; ++corner) {
      const int point = CornerOf(cell, corner);
      around[point].emplace_back(kOfDistance * (overprint.lab - ColourOf(point)).norm() + overprint.cost,
                                 number);
    }
  }
  // Writes only to the points of its own range and reads only what is finished, so the result
  // doesn't depend on how the points are shared out.
  const auto solve = [&](int first, int end) {
    for (int point = first; point < end; ++point) {
      // Equal costs are ordered by the overprint's number, so they don't leave the choice to
      // chance.
      std::ranges::sort(around[point]);
      std::set<int> tried;
      for (const auto& [cost, number] : around[point]) {
        const Overprint& overprint = overprints_[number];
        if (std::ssize(tried) == kMostStarts) break;
        // Starts of one combination would mostly lead to the same inks. Only its best one is
        // tried, and the next start comes from other inks.
        if (!tried.insert(overprint.combination).second) continue;
        const Point& found = candidates_[point].emplace_back(Solve(point, overprint.known, overprint.depths));
        if (points_[point].known < 0 || found.cost < points_[point].cost) points_[point] = found;
      }
    }
    return 0;
  };
  TQor::ParallelFor(solve, static_cast<int>(points_.size()), 1);
}

// What is good for a neighbour may be good here, too.
void InkLattice::AskNeighbours() {
  constexpr double kOther = 0.25;
  // Adds candidates but leaves points_ alone. Were points_ changed here, what a thread finds at a
  // neighbour would depend on how far the others have come.
  const auto solve = [&](int first, int end) {
    for (int point = first; point < end; ++point) {
      if (points_[point].known < 0) continue;
      for (const int neighbour : NeighboursOf(point)) {
        const Point& other = points_[neighbour];
        // Alike means that no ink differs by more than kOther of a solid. A search from there
        // would hardly find anything new, so it is spared.
        const auto isLikeIt = [&](const Point& candidate) {
          return (candidate.amounts - other.amounts).abs().maxCoeff() <= kOther;
        };
        if (other.known >= 0 && std::ranges::none_of(candidates_[point], isLikeIt))
          candidates_[point].push_back(Solve(point, other.known, other.depths));
      }
    }
    return 0;
  };
  TQor::ParallelFor(solve, static_cast<int>(points_.size()), 1);
}

// Where inks are nearly as good as others, those that the neighbours print are better.
void InkLattice::Agree() {
  constexpr double kOfNeighbour = 0.04;
  constexpr int kRounds = 4;
  // Choices take effect at once, and later points of the same round already see them. So this runs
  // in order on one thread. More rounds carry a choice further.
  for (int round = 0; round < kRounds; ++round)
    for (int point = 0; point < std::ssize(points_); ++point) {
      double least = kNever;
      const Point* best = nullptr;
      const std::vector<int> neighbours = NeighboursOf(point);
      for (const Point& candidate : candidates_[point]) {
        // Six neighbours that each differ by 0.5 in the sum of amounts add 6 * 0.5 * 0.04 = 0.12.
        // This extra decides here but isn't kept in the point's cost.
        double cost = candidate.cost;
        for (const int neighbour : neighbours)
          if (const Point& other = points_[neighbour]; other.known >= 0)
            cost += kOfNeighbour * (candidate.amounts - other.amounts).abs().sum();
        if (cost < least) {
          least = cost;
          best = &candidate;
        }
      }
      // Points without candidates, or with none of finite cost, stay as they are.
      if (best) points_[point] = *best;
    }
}

// Colours beyond the inks begin with those of the nearest ones.
void InkLattice::FillOutside() {
  std::vector<int> empty;
  for (int point = 0; point < std::ssize(points_); ++point)
    if (points_[point].known < 0) empty.push_back(point);
  // Each round fills one layer around the filled points. It comes to an end because the grid is
  // connected and Begin has filled the corners around every overprint.
  while (!empty.empty()) {
    std::vector<std::pair<int, Point>> filled;
    std::erase_if(empty, [&](int point) {
      Point mixture;
      int count = 0;
      for (const int neighbour : NeighboursOf(point)) {
        const Point& other = points_[neighbour];
        // The first filled neighbour decides on the set. Averaging over several sets would mix
        // inks that may never have met.
        if (other.known < 0 || (count > 0 && other.known != mixture.known)) continue;
        if (count++ == 0)
          mixture = other;
        else
          mixture.depths += other.depths;
      }
      if (count == 0) return false;
      mixture.depths /= count;
      // Tells FindStart that colours around here aren't printed.
      mixture.missed = kNever;
      filled.emplace_back(point, std::move(mixture));
      return true;
    });
    // Only now, so that a layer is made from the one before and not from points that happened to
    // come earlier in it.
    for (auto& [point, mixture] : filled) points_[point] = std::move(mixture);
  }
}

// Of inks in whose place others would be printed. Varnishes and near-copies of other inks don't matter, and
// of measured ones only black does: others would part what the sets of inks have in common.
void InkLattice::FindTints(const TXYZ2DevMethod& process) {
  constexpr int kTints = 16;
  constexpr double kFromPaper = 8, kFromOthers = 15, kMost = 0.9;
  std::vector<std::vector<Colour>> all(process.GetNrChannels());
  std::vector<double> device(all.size(), 1.0);
  for (std::size_t ink = 0; ink < all.size(); ++ink) {
    for (int tint = 0; tint <= kTints; ++tint) {
      device[ink] = 1 - static_cast<double>(tint) / kTints;
      process.ToLab(device, std::span(all[ink].emplace_back().data(), 3));
    }
    device[ink] = 1;
  }
  const auto isReplaced = [&](int ink) {
    if (bounds_.size() > 1) return ink == objective_.GetBlack();
    const Colour &paper = all[ink].front(), &solid = all[ink].back();
    // Every ink is near itself, so only a count above 1 means that another one is like it.
    const auto isNear = [&](const auto& tints) { return (tints.back() - solid).norm() < kFromOthers; };
    if ((solid - paper).norm() < kFromPaper || std::ranges::count_if(all, isNear) > 1) return false;
    // Looks at a quarter, a half, three quarters and the solid. At the half, the start must hold
    // at least 0.9 * 8 / 16 = 0.45 of the ink, else others have taken its place.
    for (int tint = kTints / 4; tint <= kTints; tint += kTints / 4)
      if (objective_.AmountOf(ink, FindStart(all[ink][tint]).home.depths[ink]) < kMost * tint / kTints)
        return true;
    return false;
  };
  // Collected aside, because FindStart reads tints_ through GoToTints. With tints_ still empty,
  // each ink is judged by the plain lattice and not by the inks before it.
  std::vector<std::vector<Colour>> replaced(all.size());
  for (int ink = 0; ink < std::ssize(all); ++ink)
    if (isReplaced(ink)) replaced[ink] = all[ink];
  tints_ = std::move(replaced);
}

// Tints of one ink are printed with it alone. The nearer a colour is to them, the more it is one.
void InkLattice::GoToTints(const Colour& lab, InkObjective::Home& home) const {
  constexpr double kReach = 0.2;  // by the tint's difference from the paper
  constexpr double kNone = 1e-3, kPull = 0.3;
  double weights = 1;
  for (int ink = 0; ink < std::ssize(tints_); ++ink) {
    const std::vector<Colour>& tints = tints_[ink];
    double nearest = kNever, amount = 0, reach = 0;
    // Inks without tints give -1 here. The loop is skipped, nearest stays infinite and the ink is
    // passed over.
    const int steps = static_cast<int>(tints.size()) - 1;
    for (int i = 0; i < steps; ++i) {
      const Colour &from = tints[i], way = tints[i + 1] - from;
      // The nearest place on the line between two tints, limited to its ends. Two equal tints have
      // no direction, so the first one counts.
      const double length = way.squaredNorm(),
                   part = length > 0 ? std::clamp(way.dot(lab - from) / length, 0.0, 1.0) : 0;
      const Colour tint = from + part * way;
      if (const double apart = (lab - tint).norm(); apart < nearest) {
        nearest = apart;
        amount = (i + part) / steps;
        // A tint 50 away from the paper reaches 10 far, while the paper itself reaches nowhere and
        // stays free of ink.
        reach = kReach * (tint - tints[0]).norm();
      }
    }
    if (!(nearest < reach)) continue;
    // Begins at 0 where the reach ends, so inks don't jump there. With a reach of 10 and a
    // distance of 2 it is 0.3 * (5 - 1) = 1.2. On the tint itself kNone keeps the division finite.
    const double weight = kPull * (reach / std::max(nearest, kNone) - 1);
    home.depths[ink] += weight * objective_.DepthOf(ink, amount);
    weights += weight;
  }
  // Only the tint's own ink was added to, so the division makes the others fade: with a weight of
  // 1.2 they keep 1 / 2.2 of their depth. The same sum holds the search closer to this home.
  home.depths /= weights;
  home.hold = Depths::Constant(home.depths.size(), weights);
}

// Where a set of inks takes over from another one, both have ended what the other lacks. So plates don't
// jump.
void InkLattice::KeepApart(InkObjective::Home& home) const {
  constexpr double kFirm = 100, kSome = 0.01;
  // A copy, as every ink must meet its rivals at their full depth and not as already reduced.
  const Depths mixture = home.depths;
  for (int ink = 0; ink < mixture.size(); ++ink) {
    double rival = 0;
    for (int other = 0; other < mixture.size(); ++other) {
      const auto haveMet = [&](const auto& bounds) { return bounds.high[ink] > 0 && bounds.high[other] > 0; };
      // The rival is the deepest ink that shares no set with this one.
      if (mixture[other] > rival && std::ranges::none_of(bounds_, haveMet)) rival = mixture[other];
    }
    // Depths of 0.6 and 0.4 become 0.2 and 0. At equal depths both are 0, so the change from one
    // to the other is gradual.
    home.depths[ink] = std::max(0.0, mixture[ink] - rival);
    // In that example both get about 100 * 0.4 / 1.01 = 39.6 more hold, or the search would bring
    // back what was just removed. Far from such a change the rival is 0 and nothing is added.
    home.hold[ink] += kFirm * rival / (mixture[ink] + rival + kSome);
  }
}

// Three colours beside black are enough. Where a fourth takes the place of one of them, both have ended.
void InkLattice::KeepToThree(Depths& depths) const {
  constexpr int kMost = 3, kSteepness = 4;
  Depths colours = depths;
  if (objective_.GetBlack() >= 0) colours[objective_.GetBlack()] = 0;
  // With black set to 0, the entry after the first three is the fourth deepest colour. If it is 0,
  // there is nothing to thin out.
  std::ranges::sort(colours, std::greater());
  const double fourth = colours.size() > kMost ? colours[kMost] : 0;
  // With a fourth of 0.4, a depth of 0.8 keeps 1 - 0.5^4 = 0.9375 of itself and becomes 0.75. The
  // fourth and all that are shallower drop to 0.
  for (int ink = 0; fourth > 0 && ink < depths.size(); ++ink)
    if (ink != objective_.GetBlack())
      depths[ink] *= std::max(0.0, 1 - std::pow(fourth / depths[ink], kSteepness));
}

std::vector<int> InkLattice::WithMostOf(const Depths& depths) const {
  constexpr double kNothing = 0.003;
  // The total depth of those inks that a set can't print at all.
  const auto lackOf = [&](const auto& bounds) { return (bounds.high > 0).select(0, depths).sum(); };
  const double least = lackOf(*std::ranges::min_element(bounds_, {}, lackOf));
  std::vector<int> known;
  // Sets that lack almost equally little are all named: lacks of 0.1, 0.102 and 0.3 give the first
  // two. There must be at least one set.
  for (int i = 0; i < std::ssize(bounds_); ++i)
    if (lackOf(bounds_[i]) <= least + kNothing) known.push_back(i);
  return known;
}

std::array<InkLattice::Share, 27> InkLattice::FindShares(const Colour& lab) const {
  const Colour axes = ToAxes(lab);
  std::array<std::array<Share, 3>, 3> sides;
  for (int i = 0; i < 3; ++i) {
    const double place = std::clamp((axes[i] - low_[i]) / steps_[i], 0.0, sizes_[i] - 1.0);
    const int nearest = static_cast<int>(std::lround(place));
    const double way = place - nearest;
    // In the middle of a point's range the parts are 0.125, 0.75, 0.125. Where the nearest point
    // changes they are 0, 0.5, 0.5 before and 0.5, 0.5, 0 after, for the same two points, so
    // nothing jumps. They add up to 1.
    const std::array parts{(0.5 - way) * (0.5 - way) / 2, 0.75 - way * way, (0.5 + way) * (0.5 + way) / 2};
    // On the border the missing side falls to the border point itself, which keeps the sum at 1.
    for (int side = 0; side < 3; ++side)
      sides[i][side] = {strides_[i] * std::clamp(nearest + side - 1, 0, sizes_[i] - 1), parts[side]};
  }
  std::array<Share, 27> shares;
  auto next = shares.begin();
  for (const Share& c : sides[2])
    for (const Share& b : sides[1])
      for (const Share& a : sides[0]) *next++ = {a.point + b.point + c.point, a.part * b.part * c.part};
  return shares;
}

InkLattice::Start InkLattice::FindStart(const Colour& lab) const {
  constexpr double kPrinted = 1;
  Start start;
  start.home.depths = Depths::Zero(points_.front().depths.size());
  for (const auto& [number, part] : FindShares(lab)) {
    const Point& point = points_[number];
    // A point without a share must not make the colour count as outside.
    if (part == 0) continue;
    start.isInside &= point.missed < kPrinted;
    start.home.depths += part * point.depths;
  }
  // Tints come before the thinning, which also has to cut what they add. The sets are chosen last,
  // from the depths that remain.
  GoToTints(lab, start.home);
  if (bounds_.size() > 1)
    KeepApart(start.home);
  else
    KeepToThree(start.home.depths);
  start.known = WithMostOf(start.home.depths);
  return start;
}

std::vector<const InkLattice::Overprint*> InkLattice::FindOverprintsNear(const Colour& lab,
                                                                         double asNear) const {
  constexpr double kBetween = 20;  // hardly any colour is further from the nearest overprint
  constexpr std::size_t kMost = 6;
  std::vector<std::pair<double, const Overprint*>> near;
  // Combinations are numbered from 1, so the first overprint within reach always opens an entry.
  int combination = -1;
  for (const Overprint& overprint : overprints_) {
    const std::pair found((overprint.lab - lab).norm(), &overprint);
    if (found.first > asNear + kBetween) continue;
    // Keeps the nearest overprint of each combination. This relies on those of one combination
    // standing together in overprints_.
    if (std::exchange(combination, overprint.combination) != overprint.combination)
      near.push_back(found);
    else
      near.back() = std::min(near.back(), found);
  }
  // Nearest first, so the cut to kMost drops the farthest. The pointers lead into overprints_ and
  // are good only as long as the lattice.
  std::ranges::sort(near);
  near.resize(std::min(near.size(), kMost));
  std::vector<const Overprint*> overprints;
  for (const auto& [apart, overprint] : near) overprints.push_back(overprint);
  return overprints;
}
