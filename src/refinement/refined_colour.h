#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "devicelink/table/table_sampling.h"
#include "tqor/inkset.h"

class LinkConverter;

// What the converters of refinements are made of. Ink bytes are 0 for none and 255 for solid, whatever an
// image has.

// A colour that was refined: the inks that a job asks for, and those that are printed for it.
struct RefinedColour {
  std::span<const std::uint8_t> inks, printed;
  bool follows = false;  // from others, which tell what is printed for it
};

// The colours of a refinement.
struct RefinedColours {
  std::vector<RefinedColour> colours;
  TQor::InkSet inkSet{};
  std::vector<TQor::InkSetInk> inks{};  // their order; empty for that of the set
  bool isGlobal = true;                 // they stand for all colours, not just for their neighbours
};

// Between the bytes of an image and ink bytes.
struct ImageCurves {
  ByteCurve in{};                // of all inks
  std::vector<ByteCurve> out{};  // of each ink

  // Of an image that has ink bytes.
  static ImageCurves Plain(int inks);
};

// A colour that comes out of a converter with other inks than it was refined to, since others near it were,
// too, or since it is no part of the chart that they make.
struct MissedColour {
  std::size_t number;  // among all
  std::vector<std::uint8_t> printed;
};
// For a converter of images that have ink bytes.
std::vector<MissedColour> FindMissedColours(const LinkConverter& converter,
                                            std::span<const RefinedColour> colours);
