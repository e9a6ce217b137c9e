/*
 * Finds which ink outside the groups should print a colour, and how much of it. The constructor
 * prints a row of tints in Lab for each ink and keeps the inks whose solid no other one has,
 * together with rivals of similar solids. FindShare then only measures how far a colour lies from
 * these rows and makes a share from that.
 */
#include "separation/ungrouped_inks.h"

#include <Eigen/Dense>
#include <algorithm>

#include "separation/txyz2devmethod.h"

namespace {

using Colour = std::array<double, 3>;
using Vector = Eigen::Vector3d;

constexpr int kTints = 16;
// How far from its tints an ink is used, by their difference from the paper.
constexpr double kReach = 0.2;

Vector ToVector(const Colour& lab) { return {lab[0], lab[1], lab[2]}; }

std::vector<Colour> PrintTints(const TXYZ2DevMethod& process, int ink) {
  std::vector<Colour> tints(kTints + 1);
  std::vector<double> device(process.GetNrChannels(), 1.0);
  for (int i = 0; i <= kTints; ++i) {
    device[ink] = 1 - double(i) / kTints;
    process.ToLab(device, tints[i]);
  }
  return tints;
}

double DistanceOf(const Colour& a, const Colour& b) { return (ToVector(a) - ToVector(b)).norm(); }

struct Nearest {
  double distance, amount;
  double strength;  // of the tint: its difference from the paper
};

// Follows straight lines between neighbouring tints, so amounts fall between them too: half-way
// from tint 3 to tint 4 is 3.5 / 16, about 0.22. Two equal tints have no length and count as one
// point.
Nearest FindNearest(std::span<const Colour> tints, const Vector& colour) {
  Nearest nearest{std::numeric_limits<double>::infinity(), 0, 0};
  for (int i = 0; i < kTints; ++i) {
    const Vector start = ToVector(tints[i]), way = ToVector(tints[i + 1]) - start;
    const double length = way.squaredNorm();
    const double t = length > 0 ? std::clamp(way.dot(colour - start) / length, 0.0, 1.0) : 0;
    const Vector tint = start + t * way;
    const double distance = (colour - tint).norm();
    if (distance < nearest.distance)
      nearest = {distance, (i + t) / kTints, (tint - ToVector(tints[0])).norm()};
  }
  return nearest;
}

}  // namespace

UngroupedInks::UngroupedInks(const TXYZ2DevMethod& process, std::span<const int> inks,
                             std::span<const int> others) {
  constexpr double kSameInk = 2;  // Lab difference of the solids
  std::vector<std::vector<Colour>> otherTints;
  if (!inks.empty())
    for (const int ink : others) otherTints.push_back(PrintTints(process, ink));
  for (const int ink : inks) {
    Spot spot{ink, PrintTints(process, ink), {}};
    const double reach = kReach * DistanceOf(spot.tints.front(), spot.tints.back());
    double nearest = std::numeric_limits<double>::infinity();
    for (const auto& tints : otherTints) {
      const double distance = DistanceOf(tints.back(), spot.tints.back());
      nearest = std::min(nearest, distance);
      // A solid 80 from the paper reaches 16, so others within 32 may claim the same colours.
      if (distance < 2 * reach) spot.rivals.push_back(tints);
    }
    // Of two inks with the same solid, the one that comes first in inks stays.
    for (const Spot& other : spots_)
      nearest = std::min(nearest, DistanceOf(other.tints.back(), spot.tints.back()));
    if (nearest > kSameInk) spots_.push_back(std::move(spot));
  }
}

UngroupedInks::Share UngroupedInks::FindShare(ColorIn lab) const {
  const Vector colour(lab[0], lab[1], lab[2]);
  Share best;
  double second = 0;
  for (const Spot& spot : spots_) {
    const auto [distance, amount, strength] = FindNearest(spot.tints, colour);
    // The reach is a fifth of the tint's difference from the paper. At the paper it is 0, so any
    // distance ends here, before the next line would divide by zero.
    if (distance >= kReach * strength) continue;
    double share = 1 - distance / (kReach * strength);
    for (const auto& rival : spot.rivals) {
      const double other = FindNearest(rival, colour).distance;
      if (distance > 0) share *= other / (other + distance);
    }
    // Has to come before best changes, else the best share would be taken from itself. Shares of
    // 0.75 and 0.5 leave 0.25, in either order.
    second = std::max(second, std::min(share, best.share));
    if (share > best.share) best = {spot.ink, share, 1 - amount};
  }
  // Half-way between two spots neither has a share, so that there is no jump from one to the other.
  best.share -= second;
  return best.share > 0 ? best : Share();
}
