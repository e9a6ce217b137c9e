#pragma once

#include <array>
#include <vector>

#include "platform/numeric/nearest_mixture.h"
#include "platform/parallel/made_once.h"
#include "separation/ink_lattice.h"

// How much differences from a colour count. Those in hue count more where it is to be kept, and else those in
// lightness: ramps to solids beyond the inks would get lighter again. The duller the colour, the less more.
Eigen::Matrix3d ViewOf(const InkObjective::Colour& lab, int backProjection);

// How near inks can come to a colour at best. It is told from the hull of what they print, without a search.
class InkReach {
 public:
  using Colour = InkObjective::Colour;

  // Both outlive it.
  InkReach(const InkObjective& objective, const InkLattice& lattice);

  // Whether all colours that a set of inks prints, with at most so much ink, are further away than that. The
  // answer may be false for some of those that are.
  bool IsBeyondSet(int known, double mostInk, const Colour& lab, double distance) const;
  // The same for the inks of an overprint alone, with any black.
  bool IsBeyondInksOf(const InkLattice::Overprint& overprint, double mostInk, const Colour& lab,
                      double distance) const;
  // What a set of inks is to print for a colour: itself, and far beyond the inks the nearest mixture of
  // colours that they print. That moves as steadily as the colour, while the nearest one of all that are
  // printed jumps from one side to another. In hue a difference may count more.
  struct Aim {
    Colour lab;
    Colour nearest;              // the mixture
    InkObjective::Depths start;  // its overprints, mixed: a search has hardly any way left from there
  };
  Aim AimAtSet(int known, double mostInk, const Colour& lab, int backProjection) const;
  // The same for all sets of the lattice, from the nearest one on.
  struct AimOfSet {
    int known;
    Aim aim;
    double distance;  // of the mixture, as the view shows it
  };
  std::vector<AimOfSet> AimAtSets(double mostInk, const Colour& lab, int backProjection) const;
  static constexpr double kFarBeyond = 10;
  static constexpr double kRounding = 0.2;  // of the hull between the overprints

 private:
  struct Hull {
    Mixture::Points corners;
    std::vector<const InkLattice::Overprint*> overprints;  // that print them
  };
  static constexpr int kLimits = 17;  // in quarters of a solid, the last one for any amount
  using Hulls = std::array<MadeOnce<Hull>, kLimits>;

  static bool IsBeyond(const Hull& hull, const Colour& lab, double distance);
  template <class Find>
  static const Hull& Get(Hulls& hulls, double mostInk, const Find& find);
  Hull FindHull(const InkObjective::Bounds& bounds, double mostInk) const;
  const Hull& GetHullOfSet(int known, double mostInk) const;

  const InkObjective& objective_;
  const InkLattice& lattice_;
  mutable std::vector<Hulls> ofSets_, ofCombinations_;
};
