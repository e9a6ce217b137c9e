#pragma once

#include <optional>
#include <vector>

#include "separation/ink_objective.h"

// The solids of inks that are no duller than cyan, magenta and yellow, by their hues around the greys.
//
// A green between cyan and yellow can be printed with both, or with a green ink and one of them, and half of
// either is dull: where neighbouring colours took turns, images would lose colour. So each vivid colour has
// the two inks beside its hue, and what greys it.
class InkRing {
 public:
  using Colour = InkObjective::Colour;

  // Of inks that are all known together.
  InkRing(const InkObjective& objective, const InkObjective::Bounds& ofCmy);

  // The inks for that colour, and a start for it. Nothing where cyan, magenta and yellow are beside it
  // anyway.
  struct Beside {
    InkObjective::Bounds inks;
    InkObjective::Depths start;
  };
  std::optional<Beside> FindBeside(const Colour& lab) const;

 private:
  struct Ink {
    int number;
    bool isOther;
    std::vector<Colour> tints;  // up to the solid
  };
  const InkObjective& objective_;
  std::vector<Ink> inks_;
};
