#pragma once

#include <optional>

#include "tqor/colour.h"

struct TProcLinkPar;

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

// The lightness of the source's black on its paper: of the one that its profile makes, since images have none
// that is darker, or else of the darkest overprint of its first inks. Nothing when it fails.
std::optional<double> FindDarkestOfSource(const TProcLinkPar& par);
