#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "separation/ink_lattice.h"
#include "separation/ink_reach.h"

// What is printed for colours far beyond inks that never met. There several sets of inks come nearly as near,
// from sides that are far apart. Each of them finds its own nearest colour, and those that are nearly as good
// as the best are mixed: so neighbouring colours pass from one set to another little by little.
class FarInks {
 public:
  using Colour = InkObjective::Colour;
  using Depths = InkObjective::Depths;

  // All of them outlive it.
  FarInks(const InkObjective& objective, const InkLattice& lattice, const InkReach& reach);

  // Whether a colour that the nearest one misses by so much is one of these.
  static bool AreFor(double missed) { return missed > kFar; }
  static constexpr double kFar = 5;

  struct Wish {
    Colour lab;
    const Depths& nearest;  // the best inks that are known
    double missed;          // by these
    double mostInk;
    int backProjection;
  };
  // Looks for the best amounts of these inks from a start.
  using Search = std::function<InkObjective::Found(const Colour& lab, const InkObjective::Bounds& inks,
                                                   const Depths& start)>;
  // Nothing when the process fails.
  std::optional<InkObjective::Found> Find(const Wish& wish, const Search& search) const;

 private:
  // What one of them prints.
  struct Answer {
    Depths depths;
    double missed;
  };
  Depths Mix(const std::vector<Answer>& answers, double least, double room) const;

  const InkObjective& objective_;
  const InkReach& reach_;
  const std::vector<InkObjective::Bounds>& sets_;
};
