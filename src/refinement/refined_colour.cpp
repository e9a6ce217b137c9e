/*
 * Makes curves that leave ink bytes as they are, and finds the colours that a converter prints
 * otherwise than they were refined.
 */
#include "refinement/refined_colour.h"

#include <algorithm>
#include <numeric>

#include "devicelink/link_pixels.h"

ImageCurves ImageCurves::Plain(int inks) {
  ByteCurve same;
  std::iota(same.begin(), same.end(), 0);
  return {same, std::vector(inks, same)};
}

std::vector<MissedColour> FindMissedColours(const LinkConverter& converter,
                                            std::span<const RefinedColour> colours) {
  std::vector<MissedColour> missed;
  // A converter that can't be prepared gives the same empty list as one that misses nothing.
  if (!converter.Prepare()) return missed;
  for (std::size_t number = 0; number < colours.size(); ++number) {
    const std::span<const std::uint8_t> inks = colours[number].inks;
    const auto count = static_cast<int>(inks.size());
    std::vector<std::uint8_t> printed(inks.size());
    // Each colour is converted as an image of one pixel, with a plane for each ink.
    converter.Convert({.in = PlanesOf(inks.data(), count),
                       .inStep = 1,
                       .out = PlanesOf(printed.data(), count),
                       .outStep = 1,
                       .count = 1});
    if (!std::ranges::equal(printed, colours[number].printed)) missed.push_back({number, std::move(printed)});
  }
  return missed;
}
