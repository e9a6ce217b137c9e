#pragma once

#include <array>
#include <cmath>
#include <memory>
#include <vector>

#include "platform/numeric/lin_interp.h"
#include "tqor/colour.h"

class LimitedInks;
class LinkProcesses;

// How much black a link asks for, by its classic set of black-generation values.
//
// Greys get most of it. How much, the values tell by the amount of all inks together that has the lightness:
// black comes in at the start, grows by the strength, and from the keep to the break it reaches its maximum.
// Pure colours get only the black that darkens them, since their inks leave no choice. Without a set there is
// as little as greys can do with. All changes are gentle, so that ramps show no steps.
class ClassicBlack {
 public:
  // Null for a destination without black among four inks or more, and when it fails. The limit may be null.
  static std::unique_ptr<const ClassicBlack> Make(const LinkProcesses& processes, const LimitedInks* limit);

  // As a device value, for a Lab on the paper.
  double BlackOf(ColorIn lab) const;
  // Greys that are too dark for that end of the others come near the darkest one little by little, so that
  // shadows keep their steps. Where others are darker, as on brown paper, black goes on to these.
  void LiftShadows(ColorOut lab) const;

 private:
  // A colour that leaves the inks no choice, and how much black is in it.
  struct Pure {
    double a, b, black;
  };
  // What there is of one lightness: the black of grey, and around it the purest colours.
  struct Level {
    double black;
    std::array<Pure, 6> around;
  };
  struct Place {
    double black;
    double purity;  // from 0 for a grey to 1
  };
  static constexpr int kLevels = 201;

  ClassicBlack() = default;
  bool FindBlackOfGreys(const LinkProcesses& processes, const LimitedInks* limit);
  bool FindPureColours(const LinkProcesses& processes);
  double LightnessOf(int level) const { return std::lerp(darkest_, 100.0, level / (kLevels - 1.0)); }
  Place Find(ColorIn lab) const;

  double darkest_ = 0;            // of the greys that are printed
  double darkestOfAll_ = 0;       // that would be printed without an end of cyan, magenta and yellow
  double black_ = 0;              // what black asks for: that grey, unless another colour is clearly darker
  std::vector<Level> levels_{};   // from the darkest to the paper
  lin_interp_double ofPurity_{};  // how far a colour gets the black of the purest
};
