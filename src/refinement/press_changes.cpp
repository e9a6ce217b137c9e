/*
 * Keeps one smooth fit for each print, holding only what is new since the fits before, and adds
 * them all up to foresee the next print.
 */
#include "refinement/press_changes.h"

#include <cmath>

namespace {

constexpr double kLeastSlip = 3;  // in Lab
constexpr int kMostPoints = 600;  // the changes of a press are smooth

}  // namespace

// Takes away what the earlier fits already tell at these amounts: an error of 5 where they give 3
// leaves a change of 2.
void PressChanges::Add(std::span<const double> amounts, std::vector<double> errors) {
  std::vector<double> known(errors.size());
  for (const ScatteredValues& change : changes_) {
    change.At(amounts, known);
    for (std::size_t i = 0; i < errors.size(); ++i) errors[i] -= known[i];
  }
  changes_.emplace_back(inks_, amounts, 3, errors, kLeastSlip, kMostPoints);
  printed_.insert(printed_.end(), amounts.begin(), amounts.end());
}

ScatteredValues PressChanges::Foresee() const {
  std::vector<double> errors(printed_.size() / inks_ * 3), before(errors), last(errors);
  for (const ScatteredValues& change : changes_) {
    std::swap(before, last);
    change.At(printed_, last);
    for (std::size_t i = 0; i < errors.size(); ++i) errors[i] += last[i];
  }
  // The first fit is the distance from the process and no change between prints, so a trend takes
  // three.
  const bool isTrendKnown = changes_.size() > 2;
  // Changes of 2 and 3 add another 2; 2 and -3 add nothing.
  for (std::size_t i = 0; i < errors.size() && isTrendKnown; ++i)
    if (last[i] * before[i] > 0) errors[i] += std::abs(last[i]) < std::abs(before[i]) ? last[i] : before[i];
  return {inks_, printed_, 3, errors, kLeastSlip, kMostPoints};
}
