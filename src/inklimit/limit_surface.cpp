/*
 * Scales cyan, magenta and yellow by a common factor, so that they stay within a measured surface
 * and keep their proportions. The constructor turns the measured reaches into layers over black,
 * each a grid of reciprocal reaches. ReduceToMeasuredSurface asks ReachOf for the reach in the
 * layers below and above the given black, makes a scale of each and blends the two.
 */
#include "inklimit/limit_surface.h"

#include <algorithm>
#include <cmath>

#include "inklimit/rough_colour.h"

namespace {

using Layer = LimitSurface::Layer;
using Reach = std::array<double, std::tuple_size_v<MeasuredReach>>;  // at one black

using Halves = std::array<int, 3>;  // of cyan, magenta and yellow
// A number of base 3: {2, 1, 0} gives 18 + 3 + 0 = 21, and {2, 2, 2} the last place, 26.
constexpr int PlaceIn(const Halves& halves) { return 9 * halves[0] + 3 * halves[1] + halves[2]; }

// The rows must keep the order of kOverprints, with 2 for 100 % and 1 for 50 %, because MakeLayer
// pairs them with the reaches by index.
constexpr std::array<Halves, std::tuple_size_v<Reach>> kMeasured{{{2, 0, 0},
                                                                  {0, 2, 0},
                                                                  {0, 0, 2},
                                                                  {2, 2, 0},
                                                                  {2, 0, 2},
                                                                  {0, 2, 2},
                                                                  {2, 2, 2},
                                                                  {1, 2, 2},
                                                                  {2, 1, 2},
                                                                  {2, 2, 1},
                                                                  {1, 1, 2},
                                                                  {2, 1, 1},
                                                                  {1, 2, 1}}};

// An ink with half of another isn't measured: it reaches as far as these three beside it on average.
struct Between {
  Halves place, alone, both, withHalfOfThird;
};
// For half cyan on full magenta, {1, 2, 0}, the three are magenta alone, both solid, and both with
// half of yellow. Each of the three is a measured place, so no row depends on another.
constexpr std::array<Between, 6> kBetween{{{{1, 2, 0}, {0, 2, 0}, {2, 2, 0}, {1, 2, 1}},
                                           {{1, 0, 2}, {0, 0, 2}, {2, 0, 2}, {1, 1, 2}},
                                           {{0, 1, 2}, {0, 0, 2}, {0, 2, 2}, {1, 1, 2}},
                                           {{2, 1, 0}, {2, 0, 0}, {2, 2, 0}, {2, 1, 1}},
                                           {{2, 0, 1}, {2, 0, 0}, {2, 0, 2}, {2, 1, 1}},
                                           {{0, 2, 1}, {0, 2, 0}, {0, 2, 2}, {1, 2, 1}}}};

Layer MakeLayer(const Reach& reach) {
  Layer layer;
  // Of the 27 places 19 have a full ink: 13 measured and 6 between them. The other 8 keep this 1
  // and are not read, as ReachOf sets one ink to full.
  layer.fill(1);
  for (std::size_t row = 0; row < reach.size(); ++row) layer[PlaceIn(kMeasured[row])] = reach[row];
  for (const auto& [place, alone, both, withHalfOfThird] : kBetween)
    layer[PlaceIn(place)] =
        (layer[PlaceIn(alone)] + layer[PlaceIn(both)] + layer[PlaceIn(withHalfOfThird)]) / 3;
  // Has to come last, since the averages above are taken of reaches, not of their reciprocals.
  // Reaches must be above 0.
  for (double& value : layer) value = 1 / value;
  return layer;
}

// How far the surface lies in the direction of some inks, whose largest is `most`: 1 where that one is solid.
double ReachOf(const Layer& layer, std::span<const double, 3> inks, double most) {
  Halves corner;
  std::array<double, 3> rest;
  for (int ink = 0; ink < 3; ++ink) {
    // From 0 to 2: with `most` 0.8 an ink of 0.6 gives 1.5, so corner 1 and rest 0.5. An ink as
    // large as `most` gives 2 and keeps corner 1 with rest 1, so that a step up from the corner
    // stays within the grid.
    const double halves = 2 * inks[ink] / most;
    corner[ink] = std::min(static_cast<int>(halves), 1);
    rest[ink] = halves - corner[ink];
  }
  // The inks beside the largest one tell the place in a square of two triangles.
  const auto full = std::ranges::find(inks, most) - inks.begin();
  const auto a = (full + 1) % 3, b = (full + 2) % 3;
  const auto at = [&](int stepA, int stepB) {
    Halves place = corner;
    place[full] = 2;
    place[a] += stepA;
    place[b] += stepB;
    return layer[PlaceIn(place)];
  };
  // The triangle at the corner starts there and steps up, the other starts at the opposite corner
  // and steps back. Rests 0.75 and 0.5 add up to more than 1, so the value starts at (1, 1) and
  // goes 0.25 of the way towards (0, 1) and 0.5 towards (1, 0). On the diagonal both triangles
  // agree.
  const bool isFirst = rest[a] + rest[b] <= 1;
  const double start = isFirst ? at(0, 0) : at(1, 1);
  const double shareA = isFirst ? rest[a] : 1 - rest[a], shareB = isFirst ? rest[b] : 1 - rest[b];
  const double besideA = isFirst ? at(1, 0) : at(0, 1), besideB = isFirst ? at(0, 1) : at(1, 0);
  return 1 / (start + shareA * (besideA - start) + shareB * (besideB - start));
}

// Greys beyond the surface are partly compressed, strong colours cut.
double SoftnessOf(double chroma) {
  // Up to chroma 15 the softness is 0.6, from 35 on it is 0; chroma 25 gives 0.6 * 10 / 20 = 0.3.
  constexpr double kMost = 0.6, kGrey = 15, kStrong = 35;
  return kMost * std::clamp((kStrong - chroma) / (kStrong - kGrey), 0.0, 1.0);
}

}  // namespace

LimitSurface::LimitSurface(const MeasuredReach& reach) {
  const auto at = [&](int black) {
    Reach column;
    std::ranges::transform(reach, column.begin(), [black](const auto& row) { return row[black]; });
    return column;
  };
  const Reach withoutBlack = at(0), at60 = at(1);
  Reach at40;
  constexpr double kShareOf60 = 0.4552;
  // Reaches of 0.9 without black and 0.7 at 60 % give about 0.809 at 40 %.
  std::ranges::transform(withoutBlack, at60, at40.begin(),
                         [](double a, double b) { return std::lerp(a, b, kShareOf60); });
  // Neighbouring layers are repeated, so the surface stays the same from 0 to 20 % black and from
  // 60 to 80 %.
  layers_ = {MakeLayer(withoutBlack), MakeLayer(withoutBlack), MakeLayer(at40),
             MakeLayer(at60),         MakeLayer(at60),         MakeLayer(at(2))};
}

void LimitSurface::ReduceToMeasuredSurface(std::span<double> inks) const {
  const auto colours = inks.first<3>();
  const double most = std::ranges::max(colours);
  // Without colour there is nothing to scale, and ReachOf would divide by zero.
  if (most <= 0) return;
  const double softness = SoftnessOf(RoughChroma(inks));
  const auto scaleAt = [&](const Layer& layer) {
    const double reach = ReachOf(layer, colours, most);
    // With reach 0.8 and softness 0, an ink of 0.6 keeps its amount and an ink of 1 is cut to 0.8.
    // With softness 0.5 everything up to 0.9 is scaled by 0.8 / 0.9, so amounts between 0.8 and
    // 0.9 stay apart instead of meeting at the surface.
    return reach / std::max(most, std::lerp(reach, 1, softness));
  };
  const double place = inks[3] * static_cast<double>(layers_.size() - 1);
  // Black 0.5 gives place 2.5, halfway between the layers of 40 and 60 %. Black 1 gives place 5,
  // where `below` is held at 4 so that a layer above it exists; the blend then takes all of that
  // one.
  const std::size_t below = std::min(static_cast<std::size_t>(place), layers_.size() - 2);
  const double scale =
      std::lerp(scaleAt(layers_[below]), scaleAt(layers_[below + 1]), place - static_cast<double>(below));
  for (double& colour : colours) colour *= scale;
}
