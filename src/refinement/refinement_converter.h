#pragma once

#include <memory>
#include <span>

#include "devicelink/link_pixels.h"
#include "refinement/refined_colour.h"

// Null without colours, and when global ones can't stand for all others.
std::shared_ptr<const LinkConverter> MakeColourConverter(const RefinedColours& refined, ImageCurves curves);

// Tone curves alone, or none.
std::shared_ptr<const LinkConverter> MakeCurveConverter(const ImageCurves& curves);

// What a tone curve makes of ink bytes. It has percentages to print, for 0 to 100 percent of ink.
ByteCurve MakeToneTable(std::span<const double> curve);
