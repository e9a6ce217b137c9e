#pragma once

#include <vector>

#include "platform/numeric/scattered_values.h"

// Points stand in the order in which they were read.

// Those that have the values of others: a strip read from its other end, two that were exchanged, or one that
// was read twice. Empty without one. Values that differ by less than `sameValue` may be those of one patch.
// The lights tell which of two is darker.
std::vector<int> FindMisreadStrip(const ScatteredValues::Evidence& evidence, const Eigen::VectorXd& lights,
                                  double sameValue);
