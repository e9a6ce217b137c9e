#pragma once

#include <array>
#include <optional>

#include "tqor/colour.h"
#include "tqor/rendering.h"

class TProc;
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

// The Lab of the darkest overprint of the first inks. All of them together can be lighter: some presses lose
// colour where they get too much ink. Nothing when the process fails.
std::optional<std::array<double, 3>> FindDarkestOverprint(TProc& process, const TProcLinkPar& par,
                                                          TQor::RenderingIntent intent);

// The lightness of the black that the press of the source prints on its paper, by that intent: of the one
// that its profile makes, since images have none that is darker, or else of its darkest overprint. Nothing
// when it fails.
std::optional<double> FindDarkestOfSource(const TProcLinkPar& par, TQor::RenderingIntent intent);
