#pragma once

#include <optional>
#include <span>

#include "separation/txyz2devmethod.h"

struct InkGroup;
class UngroupedInks;

struct NearestInks {
  double distance;  // minus the Lab difference that remains
  bool isInside;    // of what the group prints: the rest is due to the steps in which some processes do it
};

// Finds the group that comes nearest to the colour, and its inks. As TXYZ2DevMethod::Convert, for the
// back-projections 0, which keeps the hue, and 1. The ungrouped inks may be null.
std::optional<NearestInks> SearchSubMethods(const TXYZ2DevMethod& process, std::span<const InkGroup> groups,
                                            const UngroupedInks* ungrouped, const TMap& options, ColorIn xyz,
                                            std::span<double> device);
