#pragma once

#include <vector>

struct Ramps;

// For each ink the amount beyond which more of it gains nothing, 0 to 1: where colours have most chroma, and
// black is darkest.
std::vector<double> FindSingleLimits(const Ramps& ramps);
