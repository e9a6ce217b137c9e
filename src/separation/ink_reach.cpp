/*
 * Judges from hulls of printed overprints in Lab how near some inks can come to a colour, and
 * gives a search its aim and start. A hull is made at the first question for its inks and ink
 * limit, then kept for later ones. One path walks through it to prove a colour too far; the other
 * finds the nearest mixture of its corners and mixes their depths by the same weights.
 */
#include "separation/ink_reach.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <set>

#include "separation/txyz2devmethod.h"

namespace {

// Evenly over the sphere.
std::vector<InkReach::Colour> Directions() {
  // Equal steps in height cut bands of equal area. Heights run from 0.998 to -0.998, so the root
  // is not taken of a negative number.
  constexpr int kCount = 500;
  std::vector<InkReach::Colour> directions;
  for (int i = 0; i < kCount; ++i) {
    const double height = 1 - (2 * i + 1.0) / kCount, around = i * 2 * std::numbers::pi / std::numbers::phi,
                 radius = std::sqrt(1 - height * height);
    directions.emplace_back(height, radius * std::cos(around), radius * std::sin(around));
  }
  return directions;
}

}  // namespace

Eigen::Matrix3d ViewOf(const InkObjective::Colour& lab, int backProjection) {
  constexpr double kVivid = 100, kOfLightness = 4, kOfHue = 15;
  const double chroma = lab.tail<2>().norm(), vivid = std::pow(std::min(chroma / kVivid, 1.0), 2);
  const bool keepsHue = backProjection == kKeepHue;
  Eigen::Matrix3d view = Eigen::Matrix3d::Identity();
  if (chroma > 0)
    view.bottomRightCorner<2, 2>() << lab[1] / chroma, lab[2] / chroma, -lab[2] / chroma, lab[1] / chroma;
  view.row(keepsHue ? 2 : 0) *= std::lerp(1, keepsHue ? kOfHue : kOfLightness, vivid);
  return view;
}

// The size comes from the last overprint, so the lattice needs at least one, and the last must
// carry the highest combination number.
InkReach::InkReach(const InkObjective& objective, const InkLattice& lattice)
    : objective_(objective),
      lattice_(lattice),
      ofSets_(lattice.GetBounds().size()),
      ofCombinations_(lattice.GetOverprints().back().combination + 1) {}

template <class Find>
const InkReach::Hull& InkReach::Get(Hulls& hulls, double mostInk, const Find& find) {
  // Rounds the limit up, so that a colour beyond the kept hull is beyond the exact limit too: 2.1
  // uses the hull for 2.25. Above 3.75 there is no limit. Comparing before the cast keeps an
  // infinite amount from overflowing the int.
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

bool InkReach::IsBeyondInksOf(const InkLattice::Overprint& overprint, double mostInk, const Colour& lab,
                              double distance) const {
  // The hull is kept by combination alone, so overprints with the same number must agree in their
  // set and in which inks besides black are zero: the first one asked for decides.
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
  Mixture::Points labs(printed.size(), 3);
  for (std::size_t i = 0; i < printed.size(); ++i) labs.row(i) = printed[i]->lab;
  std::set<Eigen::Index> corners;
  if (!printed.empty())
    for (const Colour& direction : Directions()) corners.insert(Mixture::FindFarthest(labs, direction).point);
  Hull hull{Mixture::Points(corners.size(), 3), {}};
  for (const Eigen::Index corner : corners) {
    // The count so far is the row, so this must come before the push.
    hull.corners.row(std::ssize(hull.overprints)) = labs.row(corner);
    hull.overprints.push_back(printed[corner]);
  }
  return hull;
}

InkReach::Aim InkReach::AimAtSet(int known, double mostInk, const Colour& lab, int backProjection) const {
  constexpr double kNear = 5;  // such colours have one nearest colour
  const Hull& hull = GetHullOfSet(known, mostInk);
  if (hull.overprints.empty()) return {lab, lab, lattice_.GetBounds()[known].low};
  const Mixture mixture = Mixture::Nearest(hull.corners, lab, ViewOf(lab, backProjection));
  const Colour nearest = mixture.Of(hull.corners);
  // Up to 5 away the colour itself stays the aim, from 10 on it is the mixture, and at 7.5 the
  // point halfway.
  const double share = std::clamp(((lab - nearest).norm() - kNear) / (kFarBeyond - kNear), 0.0, 1.0);
  InkObjective::Depths start = InkObjective::Depths::Zero(lattice_.GetBounds()[known].low.size());
  mixture.ForEach(
      [&](Eigen::Index corner, double weight) { start += weight * hull.overprints[corner]->depths; });
  return {lab + share * (nearest - lab), nearest, start};
}

std::vector<InkReach::AimOfSet> InkReach::AimAtSets(double mostInk, const Colour& lab,
                                                    int backProjection) const {
  const Eigen::Matrix3d view = ViewOf(lab, backProjection);
  std::vector<AimOfSet> sets;
  for (int known = 0; known < std::ssize(lattice_.GetBounds()); ++known) {
    auto aim = AimAtSet(known, mostInk, lab, backProjection);
    const double distance = (view * (lab - aim.nearest)).norm();
    sets.push_back({known, std::move(aim), distance});
  }
  std::ranges::sort(sets, {}, &AimOfSet::distance);
  return sets;
}

bool InkReach::IsBeyond(const Hull& hull, const Colour& lab, double distance) {
  constexpr int kSteps = 12;
  const Mixture::Points& corners = hull.corners;
  if (corners.rows() == 0) return false;
  // Walks through the hull towards the colour, until a plane parts them or it is near enough.
  Colour at = corners.colwise().mean().transpose();
  for (int step = 0; step < kSteps; ++step) {
    const Colour way = lab - at;
    const double left = way.norm();
    if (left <= distance) return false;
    const auto [corner, nearest] = Mixture::FindFarthest(corners, way);
    // The hull ends at the plane through its farthest corner, so the distance to that plane is a
    // lower bound for the whole hull. Both sides are scaled by the length of the way.
    if (lab.dot(way) - nearest > (distance + kRounding) * left) return true;
    const Colour towards = corners.row(corner).transpose() - at;
    const double length = towards.squaredNorm();
    // Already at the farthest corner: there is no way left, and the division below would be by
    // zero.
    if (!(length > 0)) return false;
    // Goes to the point nearest to the colour between here and that corner, which stays inside the
    // hull.
    at += std::clamp(towards.dot(way) / length, 0.0, 1.0) * towards;
  }
  return false;
}
