#pragma once

#include <vector>

class ScatteredValues;

// Points, in the order in which they were read, that have the values of others: a strip read from its other
// end, two that were exchanged, or one that was read twice. Empty without one. Values that differ by less
// than `sameValue` are those of the same patch.
std::vector<int> FindMisreadStrip(const ScatteredValues& values, double sameValue);
