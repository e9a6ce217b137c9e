#pragma once

#include <array>
#include <optional>
#include <vector>

#include "tqor/inklimit.h"

// How far 13 combinations of cyan, magenta and yellow go before more ink gains no colour, at black 0, 60 and
// 100 %: 1 for the whole combination.
using MeasuredReach = std::array<std::array<double, 3>, 13>;

// What the steps of an ink limitation found. The first four inks are cyan, magenta, yellow and black.
struct InkLimitValues {
  TQor::InkSet inkSet{};
  int version = 1;                            // of the rules that convert
  QorInkLimit::Step step{};                   // the last one done
  std::vector<double> singleLimits{};         // of each ink, 0 to 1
  std::vector<std::vector<double>> curves{};  // of each ink, percent for 0, 1, 2 ... percent; empty without
  int referenceInk = 0;                       // greys follow the curve of this one
  double total = 400, secondaries = 200;      // percent
  std::optional<MeasuredReach> reach{};       // only when some combination has a limit
  double white = 1;                           // how much of a white ink prints

  bool operator==(const InkLimitValues&) const = default;
  // Whether everything is finite and within its range: for values from hosts and files.
  bool AreSound() const;
};

// Limits have few digits, which calculating blurs. What was found is the same as what its file tells.
double WithoutBlur(double limit);
