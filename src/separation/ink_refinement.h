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
  // How many Lab differences it is worth that one doesn't change by 1, however long the search is.
  double hold = 0;
  // By how much one may change at most.
  double less = std::numeric_limits<double>::infinity(), more = less;
};

// Brings what some values print nearer to a colour, each from 0 to 1. Where the colour can be had in many
// ways, the last value goes to what is wanted of it. Returns the Lab difference that remains; it is infinite,
// and nothing changes, when the process fails.
double RefineInks(const PrintedLabs& print, ColorIn lab, std::span<double> values,
                  std::optional<double> wantedOfLast = {}, const ValueLimits& limits = {});

// The same for values that begin far from the colour: looks at the slopes anew as long as that helps.
double RefineInksFromAfar(const PrintedLabs& print, ColorIn lab, std::span<double> values,
                          std::optional<double> wantedOfLast = {}, const ValueLimits& limits = {});

// What one colour of a press prints, as Lab; device values are 1 for no ink. False when the press fails.
using PrintedLab = std::function<bool(std::span<const double> device, ColorOut lab)>;

// The same for some inks of a colour, which the limit of the last one is for. The others stay. All of them
// together keep to the sum, also as bytes.
double RefineInksOf(std::span<const int> inks, const PrintedLab& print, ColorIn lab, std::span<double> device,
                    std::optional<double> wantedOfLast = {}, const ValueLimits& limits = {});
