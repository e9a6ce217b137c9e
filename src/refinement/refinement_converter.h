#pragma once

#include <memory>
#include <span>
#include <vector>

#include "devicelink/link_pixels.h"
#include "refinement/refined_colour.h"
#include "tqor/inkset.h"

class TLibrary;

// The colours of a refinement, for images.
struct RefinedColours {
  std::vector<RefinedColour> colours;
  TQor::InkSet inkSet{};
  std::vector<TQor::InkSetInk> inks{};  // their order; empty for that of the set
  bool isGlobal = true;                 // they stand for all colours, not just for their neighbours
};

// Null without colours, and when global ones make no whole chart.
std::shared_ptr<const LinkConverter> MakeColourConverter(TLibrary& library, const RefinedColours& refined,
                                                         ImageCurves curves);

// Tone curves alone, or none.
std::shared_ptr<const LinkConverter> MakeCurveConverter(const ImageCurves& curves);

// What a tone curve makes of ink bytes. It has percentages to print, for 0 to 100 percent of ink.
ByteCurve MakeToneTable(std::span<const double> curve);
