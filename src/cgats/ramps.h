#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

class TCgats;

// What single inks print, from no ink to solid.
struct Ramps {
  using Lab = std::array<double, 3>;
  struct Patch {
    double amount;  // percent
    Lab lab;
    bool isSure = false;  // patches that repeat it agree; otherwise it may have been misread
  };
  Lab paper;
  std::vector<std::vector<Patch>> inks;  // in rising order, without the paper
};

// How strong an ink is with some amount of it.
struct Tone {
  double amount, strength;
  bool isSure = false;  // two patches or sheets tell it; otherwise it may have been misread
};
// The most that the others allow of one of three or more, in rising order.
double TellMost(std::span<const Tone> tones, std::size_t unknown);

// The number of the ink that a patch prints alone, and -1 for paper. Nothing for several inks.
std::optional<int> FindSingleInk(std::span<const double> amounts);

// Out of any chart: patches of several inks don't count, and of repeated ones their mean. With a step, in
// percent, amounts count as the nearest whole number of steps, and those in the middle between two not at
// all. Nothing without paper, unless each ink has three patches and can be told from the paper.
std::optional<Ramps> ReadRamps(const TCgats& chart, int inkCount, double step = 0);
