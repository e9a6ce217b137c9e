#pragma once

#include <array>
#include <optional>
#include <vector>

#include "platform/numeric/nearest_mixture.h"
#include "platform/parallel/made_once.h"
#include "separation/ink_lattice.h"

// How differences in L, a and b count where the hue is to be kept: those in hue so much more.
Eigen::Matrix3d ViewAlongHue(const InkObjective::Colour& lab, double ofHue);

// How near inks can come to a colour at best. It is told from the hull of what they print, without a search.
class InkReach {
 public:
  using Colour = InkObjective::Colour;

  // Both outlive it. Behind the sets of the lattice comes that of the inks of a page, where there is one.
  InkReach(const InkObjective& objective, const InkLattice& lattice,
           const std::optional<InkObjective::Bounds>& ofPage);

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
  Aim AimAtSet(int known, double mostInk, const Colour& lab, double ofHue) const;
  // The same for all sets of the lattice, from the nearest one on.
  struct AimOfSet {
    int known;
    Aim aim;
    double distance;  // of the mixture, with what it differs in hue
  };
  std::vector<AimOfSet> AimAtSets(double mostInk, const Colour& lab, double ofHue) const;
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
  std::vector<InkObjective::Bounds> sets_;
  mutable std::vector<Hulls> ofSets_, ofCombinations_;
};
