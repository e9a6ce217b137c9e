#pragma once

#include <memory>
#include <span>
#include <vector>

#include "devicelink/link_pixels.h"
#include "refinement/refined_colour.h"

// Corrects single colours, and with them those that are a few bytes away. All others stay as they are. Null
// for no colours, and for more than seven inks.
std::shared_ptr<const LinkConverter> MakeLocalConverter(std::span<const RefinedColour> colours,
                                                        ImageCurves curves);

// A point of the grid that takes corrections, every five bytes: by how much the printed inks change there.
struct CorrectedPoint {
  std::vector<int> inks;
  std::vector<double> change;
};
// The colour itself or, where it lies between points, those around it: between them it changes as it was
// refined.
std::vector<CorrectedPoint> CorrectPoints(const RefinedColour& colour);
