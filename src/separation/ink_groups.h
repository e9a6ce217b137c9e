#pragma once

#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "separation/txyz2devmethod.h"

// A few inks that print a part of a process's colours together.
struct InkGroup {
  using Spread = std::function<void(std::span<const double> values, std::span<double> device)>;

  std::unique_ptr<const TXYZ2DevMethod> method;
  Spread spread;  // from the values of the method to those of all channels
};

// Groups that together reach what black and these colours print, with up to 300 percent of ink. Most are of
// black and two neighbours in hue. Where groups meet they print the same inks, so that the inks of
// neighbouring colours are alike. The process outlives them.
std::vector<InkGroup> MakeInkGroups(const TXYZ2DevMethod& process, int black, std::span<const int> colours,
                                    int gridLevels);

// Finds the group that comes nearest to the colour, and its inks. As TXYZ2DevMethod::Convert, for the
// back-projections 0, which keeps the hue, and 1.
bool FindInksInGroups(const TXYZ2DevMethod& process, std::span<const InkGroup* const> groups,
                      const TMap& options, ColorIn xyz, std::span<double> device, double& distance);
