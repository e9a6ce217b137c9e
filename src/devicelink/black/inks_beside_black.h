#pragma once

#include <algorithm>
#include <cmath>
#include <vector>

class TProc;

// Whether a colour is one of black. Spot inks under the black don't count.
class InksBesideBlack {
 public:
  explicit InksBesideBlack(const TProc& process);

  bool Counts(int ink) const { return std::ranges::count(inks_, ink) > 0; }

  static constexpr double kTint = 0.3;
  // From 1 for black alone to 0, when the others have more than a tint. Amounts run from 0 to 1.
  template <class AmountOf>
  double GetShareOfBlack(const AmountOf& amountOf, double tint = kTint) const {
    double squares = 0;
    for (const int ink : inks_) squares += amountOf(ink) * amountOf(ink);
    return std::max(0.0, 1 - std::sqrt(squares) / tint);
  }

 private:
  std::vector<int> inks_;
};
