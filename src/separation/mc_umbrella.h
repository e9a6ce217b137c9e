#pragma once

#include <array>
#include <functional>
#include <vector>

// Two inks that print a part of the gamut together with black, by their numbers; -1 for none. They lie on
// bare paper, or on the solid of a third ink.
struct McPrimaryCombination {
  int first = -1, second = -1, solid = -1;

  friend bool operator==(const McPrimaryCombination&, const McPrimaryCombination&) = default;
};

// The gamut of coloured inks as an umbrella whose tip is the paper. Its ribs are the inks that stand out from
// what the others print, in the order of their hues. Two neighbours span a panel on top, and what all three
// print that meet at a rib hangs down from the solid of the middle one. Neighbouring panels share an edge, so
// the inks change steadily from one to the next.
class McUmbrella {
 public:
  using Lab = std::array<double, 3>;  // relative to the paper
  // The colour of solids over each other. An ink that comes twice is printed once.
  using Overprint = std::function<Lab(int, int)>;

  McUmbrella(int inks, const Overprint& overprint);

  // Around the circle, counter-clockwise. A single ink is a panel without a second one.
  const std::vector<McPrimaryCombination>& GetTopParts() const { return topParts_; }
  const std::vector<McPrimaryCombination>& GetSideParts() const { return sideParts_; }

 private:
  std::vector<McPrimaryCombination> topParts_, sideParts_;
};
