#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <span>
#include <vector>

#include "platform/parallel/made_once.h"
#include "separation/gamut_map.h"
#include "separation/txyz2devmethod.h"
#include "tqor/colour.h"

// Distances of colours that are printed; those beyond the inks are less.
constexpr double kReachedDistance = -0.1;

// Less chroma is a grey, which has no hue to keep: any other grey would get quite another one.
inline double ShareOfHue(ColorIn lab) {
  constexpr double kGrey = 20;
  return std::min(std::hypot(lab[1], lab[2]) / kGrey, 1.0);
}

// How much a colour beyond the inks keeps its hue, at the price of a larger difference: from 0 for the
// nearest colour to 1. It grows with the distance, which is below 0.
inline double WeightOfHue(ColorIn lab, double distance) {
  constexpr double kNearestUpTo = -20, kHueFrom = -50;
  return std::clamp((distance - kNearestUpTo) / (kHueFrom - kNearestUpTo), 0.0, 1.0) * ShareOfHue(lab);
}

// How pale a colour of the hue is beside the nearest one of all: from 0 where it keeps so much of the chroma,
// too, to 1 where it loses as much. Of a hue that the inks don't print there is next to nothing but paper, or
// a grey, while others come near the colour.
inline double PalenessOf(ColorIn lab, ColorIn nearest, ColorIn ofHue, double clean) {
  constexpr double kLeast = 0.25;  // of the colour's own chroma, where the nearest one has less of the hue
  const auto chroma = [&](ColorIn printed) { return printed[1] * lab[1] + printed[2] * lab[2]; };
  const double most = std::max(chroma(nearest), kLeast * chroma(lab));
  return most > 0 ? std::clamp((clean - chroma(ofHue) / most) / (2 * clean - 1), 0.0, 1.0) : 0;
}

// Where a way along the hue led: nowhere, to inks that print some hues alone, or to inks of all hues.
enum class WayAlongHue { none, toSomeHues, toAllHues };

// How much that which a way along the hue led to is worth beside the nearest colour of all. It costs up to
// twice the difference. Where it costs far more, or ends at some `distance` from the inks, it led past them.
// A pale end tells that the hue isn't printed, unless all are: there it belongs to a colour that is lighter
// than the paper, as on board, and darker ones of its ramp get ever more vivid by themselves.
inline double WorthOfWay(ColorIn lab, ColorIn nearest, ColorIn mapped, double distance, WayAlongHue way) {
  constexpr double kUsual = 2, kLost = 3;
  constexpr double kClean = 0.6;
  constexpr double kAtEdge = 0.2, kPast = 0.3;  // the latter of the difference of the nearest colour
  constexpr double kOfTints = 4;  // of a hue that isn't printed, light ones would become much darker greys
  const auto missed = [&](ColorIn printed) {
    return std::hypot(printed[0] - lab[0], printed[1] - lab[1], printed[2] - lab[2]);
  };
  const double least = std::max(missed(nearest), -kReachedDistance), cost = missed(mapped) / least;
  const double paleness = way == WayAlongHue::toAllHues ? 0 : PalenessOf(lab, nearest, mapped, kClean);
  return (1 - std::min(kOfTints * ShareOfHue(lab), 1.0) * paleness) *
         std::clamp((kLost - cost) / (kLost - kUsual), 0.0, 1.0) *
         std::clamp(1 + (distance + kAtEdge) / (kPast * least), 0.0, 1.0);
}

// For few inks, which change steadily.
struct KeepMixture {
  void operator()(const TMap&, ColorIn, std::span<double>) const {}
};

// Finds the inks of any colour, also of those that the inks miss. `search` looks for them by the options it
// is given: bool(const TMap&, std::span<double> device, double& distance); where these are to keep the hue,
// `device` begins with the inks of the nearest colour. `mapAlongHue` starts with these for requests of that
// gamut mapping; it takes the same arguments, answers a WayAlongHue, and changes nothing when that is none.
// Either way the hue is kept as far as it is worth it by what is printed then. `findBetween` gets the mixture
// that prints a part of the hue, with the colour that it should have: void(const TMap&, ColorIn lab,
// std::span<double> device). The distance that comes back is that of the colour before it was mapped.
template <class Process, class Search, class Map, class FindBetween = KeepMixture>
bool FindInksOfAny(const Process& process, const TMap& request, ColorIn lab, std::span<double> device,
                   double& distance, const Search& search, const Map& mapAlongHue,
                   const FindBetween& findBetween = {}) {
  // Colours that are lighter than a dark paper get pale within a few steps of a vignette. They go over to the
  // nearest ones slowly enough for no ink to turn back.
  constexpr double kClean = 0.9;
  TMap options = request;
  options.backProjection = kToNearest;
  if (!search(options, device, distance)) return false;
  if (distance >= kReachedDistance || device.size() < 3) return true;
  if (options.gamutMapping > TQor::GamutMapping::AlongHue) return true;

  const double weightOfHue = WeightOfHue(lab, distance);
  std::vector<double> ofHue(device.begin(), device.end());
  double distanceOfHue = distance, ofEnd = distance;
  const WayAlongHue way = options.gamutMapping == TQor::GamutMapping::AlongHue
                              ? mapAlongHue(options, ofHue, ofEnd)
                              : WayAlongHue::none;
  const bool isMapped = way != WayAlongHue::none;
  options.backProjection = kKeepHue;
  if (!isMapped && (weightOfHue == 0 || !search(options, ofHue, distanceOfHue))) return true;
  std::array<double, 3> nearest, printed;
  if (!process.ToLab(device, nearest) || !process.ToLab(ofHue, printed)) return true;
  const double weight = isMapped
                            ? WorthOfWay(lab, nearest, printed, ofEnd, way)
                            : weightOfHue * (1 - ShareOfHue(lab) * PalenessOf(lab, nearest, printed, kClean));
  for (std::size_t i = 0; i < device.size(); ++i) device[i] = std::lerp(device[i], ofHue[i], weight);
  distance = std::lerp(distance, distanceOfHue, weight);
  if (weight == 0 || weight == 1) return true;
  for (std::size_t i = 0; i < nearest.size(); ++i) nearest[i] = std::lerp(nearest[i], printed[i], weight);
  findBetween(request, nearest, device);
  return true;
}

// The last argument of that, for a colour. The map is made for the first one that needs it.
inline auto MapAlongHue(MadeOnce<std::unique_ptr<const TGamutMapFocus>>& map, const TLibrary& library,
                        const TXYZ2DevMethod& method, ColorIn xyz) {
  return [&, xyz](const TMap& options, std::span<double> device, double& distance) {
    const auto make = [&] { return std::make_unique<const TGamutMapFocus>(library, method); };
    const TGamutMapFocus& focus = **map.Get({}, make);
    if (!focus.MapColour(options, xyz, device, distance)) return WayAlongHue::none;
    return focus.HasAllHues() ? WayAlongHue::toAllHues : WayAlongHue::toSomeHues;
  };
}
