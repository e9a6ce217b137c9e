#pragma once

#include <span>

// Colours in a rough model of a press, which is enough to tell greys from others. Inks are 0 to 1; only cyan,
// magenta, yellow and black count.
double RoughChroma(std::span<const double> inks);

// 1 for greys, falling to 0 where the colour is strong. The model belongs to the version of an ink
// limitation.
double GreyWeight(std::span<const double> inks, int version);
