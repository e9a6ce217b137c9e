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

// Out of any chart: patches of several inks don't count, and of repeated ones their mean. With a step, in
// percent, amounts count as the nearest whole number of steps, and those in the middle between two not at
// all. Nothing without paper, and unless each ink has three patches and can be told from the paper.
std::optional<Ramps> ReadRamps(const TCgats& chart, int inkCount, double step = 0);
