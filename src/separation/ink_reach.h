#pragma once

#include <array>
#include <vector>

#include "platform/parallel/made_once.h"
#include "separation/ink_lattice.h"

// How differences in L, a and b count where the hue is to be kept: those in hue so much more.
Eigen::Matrix3d ViewAlongHue(const InkObjective::Colour& lab, double ofHue);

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
  Colour GoToSet(int known, double mostInk, const Colour& lab, double ofHue) const;
  static constexpr double kFarBeyond = 10;

 private:
  using Hull = Eigen::Matrix<double, Eigen::Dynamic, 3>;  // corners in rows
  static constexpr int kLimits = 17;  // in quarters of a solid, the last one for any amount
  using Hulls = std::array<MadeOnce<Hull>, kLimits>;

  // By how `view` sees differences.
  Colour FindNearest(int known, double mostInk, const Colour& lab, const Eigen::Matrix3d& view) const;
  static bool IsBeyond(const Hull& hull, const Colour& lab, double distance);
  template <class Find>
  static const Hull& Get(Hulls& hulls, double mostInk, const Find& find);
  Hull FindHull(const InkObjective::Bounds& bounds, double mostInk) const;
  const Hull& GetHullOfSet(int known, double mostInk) const;

  const InkObjective& objective_;
  const InkLattice& lattice_;
  mutable std::vector<Hulls> ofSets_, ofCombinations_;
};
