#pragma once

#include <span>
#include <vector>

#include "platform/numeric/scattered_values.h"

// How far a press prints beside what its process says, as the colours of a chart tell, and how that changes
// from print to print.
class PressChanges {
 public:
  explicit PressChanges(int inks) : inks_(inks) {}

  // A print of many colours: the amounts of their inks from 0 to 1, and how far each Lab was off.
  void Add(std::span<const double> amounts, std::vector<double> errors);

  // How far any colour is off in the next print: what the last two prints lost alike, it loses once more.
  ScatteredValues Foresee() const;

 private:
  int inks_;
  std::vector<double> printed_;           // amounts of all prints
  std::vector<ScatteredValues> changes_;  // of each print from the one before; the first one from the process
};
