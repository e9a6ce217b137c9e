#pragma once

#include "tqor/colour.h"

// Brings the darkest colour of one process to that of another, all others in proportion, and leaves the paper
// alone.
class TBlackPointCompensation {
 public:
  // The lightness of both darkest colours.
  TBlackPointCompensation(double darkestOfSource, double darkestPrinted);

  // Lab on the paper. A share below 1 takes the colour only a part of the way.
  void Apply(ColorOut lab, double share = 1) const;

 private:
  double scale_;
};
