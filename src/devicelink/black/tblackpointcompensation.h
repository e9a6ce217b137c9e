#pragma once

#include <array>
#include <optional>

#include "tqor/colour.h"
#include "tqor/rendering.h"

class TProc;
struct TProcLinkPar;

// Brings the darkest colour of one process to that of another, all others in proportion, and leaves the paper
// alone. Neutral greys stay neutral.
class TBlackPointCompensation {
 public:
  // The Lab of the darkest colour of the source, and how light the other one is.
  TBlackPointCompensation(ColorIn darkestOfSource, double darkestPrinted);

  // Lab on the paper. A share below 1 takes the colour only a part of the way.
  void Apply(ColorOut lab, double share = 1) const;

 private:
  void KeepCast(double chroma, ColorOut lab) const;

  double scale_;
  double cast_;  // the chroma of the source's darkest colour
};

// The Lab of the darkest overprint of the first inks. All of them together can be lighter: some presses lose
// colour where they get too much ink. Nothing when the process fails.
std::optional<std::array<double, 3>> FindDarkestOverprint(TProc& process, const TProcLinkPar& par,
                                                          TQor::RenderingIntent intent);

// The Lab of the black that the press of the source prints on its paper, by that intent: of the one
// that its profile makes, since images have none that is darker, or else of its darkest overprint. Nothing
// when it fails.
std::optional<std::array<double, 3>> FindDarkestOfSource(const TProcLinkPar& par,
                                                         TQor::RenderingIntent intent);
