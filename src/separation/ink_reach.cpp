#include "separation/ink_reach.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <set>

namespace {

// Evenly over the sphere.
std::vector<InkReach::Colour> Directions() {
  constexpr int kCount = 500;
  std::vector<InkReach::Colour> directions;
  for (int i = 0; i < kCount; ++i) {
    const double height = 1 - (2 * i + 1.0) / kCount, around = i * 2 * std::numbers::pi / std::numbers::phi,
                 radius = std::sqrt(1 - height * height);
    directions.emplace_back(height, radius * std::cos(around), radius * std::sin(around));
  }
  return directions;
}

// Corners of a hull, as seen from a colour, and how much of each there is in a mixture.
struct Mixture {
  static constexpr int kMost = 4;
  using Weights = Eigen::Matrix<double, Eigen::Dynamic, 1, 0, kMost, 1>;

  std::array<Eigen::Index, kMost> corners{};
  Eigen::Matrix<double, 3, Eigen::Dynamic, 0, 3, kMost> ways{};
  Weights weights{};

  bool Has(Eigen::Index corner) const {
    return std::find(corners.begin(), corners.begin() + weights.size(), corner) !=
           corners.begin() + weights.size();
  }
  void Add(Eigen::Index corner, const InkReach::Colour& way) {
    const auto count = weights.size();
    corners[count] = corner;
    ways.conservativeResize(3, count + 1);
    ways.col(count) = way;
    weights.conservativeResize(count + 1);
    weights[count] = 0;
  }
  void Remove(Eigen::Index number) {
    const auto last = weights.size() - 1;
    corners[number] = corners[last];
    ways.col(number) = ways.col(last).eval();
    weights[number] = weights[last];
    ways.conservativeResize(3, last);
    weights.conservativeResize(last);
  }
  // Goes to the nearest one of all, and leaves out the corners that are on the far side of it.
  void GoNearest() {
    constexpr double kNothing = 1e-9;
    for (;;) {
      const auto count = weights.size();
      const Weights ones = Weights::Ones(count);
      Weights wanted = (ways.transpose() * ways + ones * ones.transpose()).ldlt().solve(ones);
      wanted /= wanted.sum();
      double share = 1;
      Eigen::Index first = -1;
      for (Eigen::Index i = 0; i < count; ++i) {
        if (wanted[i] > kNothing) continue;
        const double way = weights[i] - wanted[i], part = way > 0 ? std::max(weights[i], 0.0) / way : 0;
        if (first < 0 || part < share) share = part, first = i;
      }
      weights += share * (wanted - weights);
      if (first < 0) return;
      Remove(first);
    }
  }
};

}  // namespace

InkReach::InkReach(const InkObjective& objective, const InkLattice& lattice)
    : objective_(objective),
      lattice_(lattice),
      ofSets_(lattice.GetBounds().size()),
      ofCombinations_(lattice.GetOverprints().back().combination + 1) {}

template <class Find>
const InkReach::Hull& InkReach::Get(Hulls& hulls, double mostInk, const Find& find) {
  constexpr double kStep = 0.25;
  const double steps = std::ceil(mostInk / kStep);
  const int limit = steps < kLimits - 1 ? std::max(0, static_cast<int>(steps)) : kLimits - 1;
  const double most = limit < kLimits - 1 ? limit * kStep : std::numeric_limits<double>::infinity();
  return *hulls[limit].Get({}, [&] { return find(most); });
}

const InkReach::Hull& InkReach::GetHullOfSet(int known, double mostInk) const {
  const auto find = [&](double most) { return FindHull(lattice_.GetBounds()[known], most); };
  return Get(ofSets_[known], mostInk, find);
}

bool InkReach::IsBeyondSet(int known, double mostInk, const Colour& lab, double distance) const {
  return IsBeyond(GetHullOfSet(known, mostInk), lab, distance);
}

// By P. Wolfe's way to the nearest point of a polytope: the corner that lies farthest towards the colour
// joins the mixture, until none brings it nearer.
InkReach::Colour InkReach::FindNearest(int known, double mostInk, const Colour& lab,
                                       const Eigen::Matrix3d& view) const {
  constexpr int kMostSteps = 50;
  constexpr double kNearer = 1e-6;
  const Hull& hull = GetHullOfSet(known, mostInk);
  if (hull.rows() == 0) return lab;
  const Hull ways = (hull.rowwise() - lab.transpose()) * view.transpose();
  Mixture mixture;
  Eigen::Index corner = 0;
  Colour way;
  const auto join = [&] {
    mixture.Add(corner, ways.row(corner));
    mixture.GoNearest();
    way = mixture.ways * mixture.weights;
  };
  ways.rowwise().squaredNorm().minCoeff(&corner);
  join();
  for (int step = 0; step < kMostSteps && mixture.weights.size() < Mixture::kMost; ++step) {
    if ((ways * way).minCoeff(&corner) >= way.squaredNorm() - kNearer || mixture.Has(corner)) break;
    join();
  }
  Colour nearest = Colour::Zero();
  for (Eigen::Index i = 0; i < mixture.weights.size(); ++i)
    nearest += mixture.weights[i] * hull.row(mixture.corners[i]).transpose();
  return nearest;
}

bool InkReach::IsBeyondInksOf(const InkLattice::Overprint& overprint, double mostInk, const Colour& lab,
                              double distance) const {
  const auto find = [&](double most) {
    InkObjective::Bounds bounds = lattice_.GetBounds()[overprint.known];
    for (int ink = 0; ink < overprint.depths.size(); ++ink)
      if (overprint.depths[ink] == 0 && ink != objective_.GetBlack()) bounds.high[ink] = 0;
    return FindHull(bounds, most);
  };
  return IsBeyond(Get(ofCombinations_[overprint.combination], mostInk, find), lab, distance);
}

// The overprints go in steps of a third of a solid: those a little beyond the limit stand for what lies
// between them.
InkReach::Hull InkReach::FindHull(const InkObjective::Bounds& bounds, double mostInk) const {
  constexpr double kBetween = 0.35;
  std::vector<const InkLattice::Overprint*> printed;
  for (const InkLattice::Overprint& overprint : lattice_.GetOverprints())
    if ((overprint.depths >= bounds.low && overprint.depths <= bounds.high).all() &&
        objective_.SumOf(overprint.depths) <= mostInk + kBetween)
      printed.push_back(&overprint);
  Hull labs(printed.size(), 3);
  for (std::size_t i = 0; i < printed.size(); ++i) labs.row(i) = printed[i]->lab;
  std::set<Eigen::Index> corners;
  for (const Colour& direction : Directions()) {
    Eigen::Index farthest = 0;
    if (!printed.empty()) (labs * direction).maxCoeff(&farthest), corners.insert(farthest);
  }
  Hull hull(corners.size(), 3);
  for (Eigen::Index next = 0; const Eigen::Index corner : corners) hull.row(next++) = labs.row(corner);
  return hull;
}

bool InkReach::IsBeyond(const Hull& hull, const Colour& lab, double distance) {
  constexpr int kSteps = 12;
  constexpr double kRounding = 0.2;  // of the hull between the overprints
  if (hull.rows() == 0) return false;
  // Walks through the hull towards the colour, until a plane parts them or it is near enough.
  Colour at = hull.colwise().mean();
  for (int step = 0; step < kSteps; ++step) {
    const Colour way = lab - at;
    const double left = way.norm();
    if (left <= distance) return false;
    Eigen::Index corner = 0;
    const double nearest = (hull * way).maxCoeff(&corner);
    if (lab.dot(way) - nearest > (distance + kRounding) * left) return true;
    const Colour towards = hull.row(corner).transpose() - at;
    const double length = towards.squaredNorm();
    if (!(length > 0)) return false;
    at += std::clamp(towards.dot(way) / length, 0.0, 1.0) * towards;
  }
  return false;
}
