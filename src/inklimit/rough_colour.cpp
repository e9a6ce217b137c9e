/*
 * Turns amounts of ink into the light they leave in red, green and blue, mixes that into XYZ and
 * takes the chroma from Lab. GreyWeight makes a weight of it, so that callers can fade between
 * rules for greys and rules for colours.
 */
#include "inklimit/rough_colour.h"

#include <array>
#include <cmath>
#include <numbers>

#include "platform/colour/labspace.h"

namespace {

double ChromaOf(double red, double green, double blue) {
  static const TLabSpace lab(std::array{0.964188, 1.0, 0.82489});
  std::array colour{0.65 * red + 0.25 * green + 0.1 * blue, 0.1 * red + 0.7 * green + 0.2 * blue,
                    0.05 * red + 0.1 * green + 0.85 * blue};
  lab.XYZToLab(colour, colour);
  return std::hypot(colour[1], colour[2]);
}

}  // namespace

double RoughChroma(std::span<const double> inks) {
  const double light = 1 - inks[3];
  return ChromaOf(1 - inks[0] * light, 1 - inks[1] * light, 1 - inks[2] * light);
}

double GreyWeight(std::span<const double> inks, int version) {
  constexpr double kStrong = 40;
  constexpr int kNewModel = 3;
  // The first model had inks and black the other way round. What was stored with it still converts so.
  const auto oldChroma = [&] {
    const double black = inks[3];
    return ChromaOf(1 - black * (1 - inks[0]), 1 - black * (1 - inks[1]), 1 - black * (1 - inks[2]));
  };
  const double chroma = version >= kNewModel ? RoughChroma(inks) : oldChroma();
  // The cosine has no kink at either end: chroma 0 gives 1, 20 gives 0.5, and at 40 it meets the 0
  // of stronger colours.
  return chroma > kStrong ? 0 : 0.5 + 0.5 * std::cos(std::numbers::pi * chroma / kStrong);
}
