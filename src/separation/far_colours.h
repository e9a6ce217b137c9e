#pragma once

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

#include "separation/txyz2devmethod.h"
#include "tqor/colour.h"

// Distances of colours that are printed; those beyond the inks are less.
constexpr double kReachedDistance = -0.1;

// How much a colour beyond the inks keeps its hue, at the price of a larger difference: from 0 for the
// nearest colour to 1. It grows with the distance, which is below 0, and with the chroma: a grey has no hue
// to keep, and any other grey would get quite another one.
inline double WeightOfHue(ColorIn lab, double distance) {
  constexpr double kNearestUpTo = -20, kHueFrom = -50, kGrey = 20;
  return std::clamp((distance - kNearestUpTo) / (kHueFrom - kNearestUpTo), 0.0, 1.0) *
         std::min(std::hypot(lab[1], lab[2]) / kGrey, 1.0);
}

// Of a hue that no inks print there is next to nothing but paper, or a grey: from 1 where the hue costs
// little more than the nearest colour to 0.
inline double WorthOfHue(double distance, double distanceOfHue) {
  constexpr double kCheap = 1.25, kDear = 1.6;
  return std::clamp((kDear - distanceOfHue / distance) / (kDear - kCheap), 0.0, 1.0);
}

// Finds the inks of any colour, also of those that the inks miss. `search` looks for them by the options it
// is given: bool(const TMap&, std::span<double> device, double& distance); where these are to keep the hue,
// `device` begins with the inks of the nearest colour. `mapAlongHue` starts with these for requests of that
// gamut mapping; it takes the same arguments, and changes nothing when it answers false. The distance that
// comes back is that of the colour before it was mapped.
template <class Search, class Map>
bool FindInksOfAny(const TMap& request, ColorIn lab, std::span<double> device, double& distance,
                   const Search& search, const Map& mapAlongHue) {
  constexpr TQor::GamutMapping kAlongHue{1};
  TMap options = request;
  options.backProjection = kToNearest;
  if (!search(options, device, distance)) return false;
  if (distance >= kReachedDistance || device.size() < 3) return true;
  if (options.gamutMapping > kAlongHue) return true;
  double mapped = distance;
  if (options.gamutMapping == kAlongHue && mapAlongHue(options, device, mapped)) return true;

  double weight = WeightOfHue(lab, distance);
  if (weight == 0) return true;
  options.backProjection = kKeepHue;
  std::vector<double> ofHue(device.begin(), device.end());
  double distanceOfHue;
  if (!search(options, ofHue, distanceOfHue)) return true;
  weight *= WorthOfHue(distance, distanceOfHue);
  for (std::size_t i = 0; i < device.size(); ++i) device[i] = std::lerp(device[i], ofHue[i], weight);
  distance = std::lerp(distance, distanceOfHue, weight);
  return true;
}
