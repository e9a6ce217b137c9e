#pragma once

#include <Eigen/Dense>
#include <span>
#include <vector>

#include "platform/numeric/scattered_values.h"
#include "refinement/refined_colour.h"

// By how much inks change for any colour, as refined ones tell that lie anywhere. A curved surface through
// all of them, as dot gain has it, and what remains spread smoothly.
class InkChanges {
 public:
  explicit InkChanges(std::span<const RefinedColour> colours);  // one at least doesn't follow

  // For amounts of all inks from 0 to 1, one colour after the other.
  std::vector<double> GetChanges(std::span<const double> amounts) const;

  // Turns the changes of one colour into what can be printed. An absent ink stays absent, unless it takes the
  // place of others: those that give way by as much.
  static void Apply(std::span<const double> amounts, std::span<double> changes);

 private:
  struct Fitted;
  explicit InkChanges(Fitted fitted);

  Eigen::MatrixXd surface_;  // for each ink the factors of the amounts and their products
  ScatteredValues rest_;
};
