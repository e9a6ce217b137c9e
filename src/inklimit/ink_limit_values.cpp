/*
 * Checks that the values of an ink limitation keep their ranges and fit each other in number, and
 * rounds limits to nine decimals.
 */
#include "inklimit/ink_limit_values.h"

#include <algorithm>
#include <cmath>

namespace {

using QorInkLimit::Step;

// False for what is no number, too.
bool LiesBetween(double low, double value, double high) { return value >= low && value <= high; }

template <class Values>
bool AllLieBetween(double low, const Values& values, double high) {
  return std::ranges::all_of(values, [&](double value) { return LiesBetween(low, value, high); });
}

constexpr double kLeastReach = 0.5;  // charts end at 60 %

}  // namespace

bool InkLimitValues::AreSound() const {
  const std::size_t inks = singleLimits.size();
  const bool haveCurves = !curves.empty();
  // The order of the tests counts: curves[0] is touched only when there are curves. haveCurves
  // guards its first use, and all_of never calls its test for an empty list.
  return inks >= 4 && inks <= 8 && AllLieBetween(0, singleLimits, 1) && LiesBetween(0, white, 1) &&
         LiesBetween(100, total, 400) && LiesBetween(0, secondaries, 200) && step >= Step::None &&
         step <= Step::TotalInk && referenceInk >= 0 && static_cast<std::size_t>(referenceInk) < inks &&
         (!haveCurves || (curves.size() == inks && curves[0].size() > 1)) &&
         std::ranges::all_of(curves,
                             [&](const std::vector<double>& curve) {
                               return curve.size() == curves[0].size() && AllLieBetween(0, curve, 100);
                             }) &&
         (!reach ||
          std::ranges::all_of(*reach, [](const auto& row) { return AllLieBetween(kLeastReach, row, 1); }));
}

// For example, 0.1 + 0.2 is 0.30000000000000004 as a double and doesn't equal 0.3; after rounding
// it does.
double WithoutBlur(double limit) {
  constexpr double kDigits = 1e9;
  return std::round(limit * kDigits) / kDigits;
}
