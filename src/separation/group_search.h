#pragma once

#include <span>

#include "separation/txyz2devmethod.h"

struct InkGroup;
class SpotInks;

// Finds the group that comes nearest to the colour, and its inks. As TXYZ2DevMethod::Convert, for the
// back-projections 0, which keeps the hue, and 1. Spot inks may be null.
bool SearchSubMethods(const TXYZ2DevMethod& process, std::span<const InkGroup* const> groups,
                      const SpotInks* spots, const TMap& options, ColorIn xyz, std::span<double> device,
                      double& distance);
