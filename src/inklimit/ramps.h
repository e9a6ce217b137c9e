#pragma once

#include <array>
#include <optional>
#include <vector>

class TCgats;

// What single inks print, from no ink to solid.
struct Ramps {
  struct Patch {
    double amount;  // percent
    std::array<double, 3> lab;
  };
  std::array<double, 3> paper;
  std::vector<std::vector<Patch>> inks;  // in rising order, without the paper
};

// Out of any chart: patches of several inks don't count, and of repeated ones their mean. Nothing without
// paper, and unless each ink has three patches and can be told from the paper.
std::optional<Ramps> ReadRamps(const TCgats& chart, int inkCount);

// For each ink the amount beyond which more of it gains nothing, 0 to 1: where colours have most chroma, and
// black is darkest.
std::vector<double> FindSingleLimits(const Ramps& ramps);
