#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "inklimit/ink_limit_values.h"

// Even tones for each ink, and then its limit. Inks are 0 to 1.
//
// Near grey cyan, magenta and yellow share one curve and one limit: greys stay neutral.
class SingleInks {
 public:
  explicit SingleInks(const InkLimitValues& values);

  void ApplyLinearisation(std::span<double> inks) const;
  void ApplySingleInkLimits(std::span<double> inks) const;
  // What is left of an ink that prints by itself.
  double Printed(std::size_t ink, double amount) const { return limits_[ink] * Tone(ink, amount); }

 private:
  double Tone(std::size_t ink, double amount) const;

  int version_;
  std::vector<double> limits_;
  double greyLimit_;                         // of cyan, magenta and yellow
  std::vector<std::vector<double>> curves_;  // empty without
  std::size_t referenceInk_;
};
