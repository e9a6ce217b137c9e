#pragma once

#include <functional>
#include <limits>
#include <optional>
#include <span>

#include "tqor/colour.h"

// The Labs that any number of sets of values print. False when the process fails.
using PrintedLabs = std::function<bool(std::span<const double> values, std::span<double> labs)>;

// The values stay below these, where they do when the search begins.
struct ValueLimits {
  double last = 1, sum = std::numeric_limits<double>::infinity();
};

// Brings what up to four values print nearer to a colour, each from 0 to 1. Where the colour can be had in
// many ways, the last value goes to what is wanted of it. Returns the Lab difference that remains; it is
// infinite, and nothing changes, when the process fails.
double RefineInks(const PrintedLabs& print, ColorIn lab, std::span<double> values,
                  std::optional<double> wantedOfLast = {}, const ValueLimits& limits = {});

// The same for values that begin far from the colour: looks at the slopes anew as long as that helps.
double RefineInksFromAfar(const PrintedLabs& print, ColorIn lab, std::span<double> values,
                          std::optional<double> wantedOfLast = {}, const ValueLimits& limits = {});
