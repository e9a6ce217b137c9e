#pragma once

#include <vector>

#include "ink/trealink.h"

// A grey and a black ground that stand for those on which an ink was never measured.
const Spectrum& GetStandardGreySpectrum();
const Spectrum& GetStandardBlackSpectrum();

struct TintOnWhite {
  double percentage;  // of ink: 100 for the solid, 0 for the paper
  Spectrum spectrum;
};
// What tints that were measured on paper alone would be on grey and on black, for an ink that hides that much
// of its ground (0 to 1). In any order: the lowest percentage is the paper, the highest the solid.
std::vector<TRealInk::Tint> BuildInkColoursFromMeasurements(std::vector<TintOnWhite> measured,
                                                            double opacity);
