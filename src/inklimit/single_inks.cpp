/*
 * Changes amounts of ink in place, first by a curve for each ink and then by its limit. For the
 * first three inks both steps blend from the ink's own value to a shared one, by the weight that
 * GreyWeight gives the whole colour.
 */
#include "inklimit/single_inks.h"

#include <algorithm>
#include <cmath>

#include "inklimit/rough_colour.h"

namespace {

constexpr std::size_t kPrimaries = 3;

}  // namespace

SingleInks::SingleInks(const InkLimitValues& values)
    : version_(values.version),
      limits_(values.singleLimits),
      greyLimit_(*std::max_element(limits_.begin(), limits_.begin() + kPrimaries)),
      referenceInk_(values.referenceInk) {
  if (values.step >= QorInkLimit::Step::Tones) curves_ = values.curves;
}

double SingleInks::Tone(std::size_t ink, double amount) const {
  if (curves_.empty()) return amount;
  const std::vector<double>& curve = curves_[ink];
  // With 5 points an amount of 0.6 is place 2.4, which is 40 % of the way from point 2 to point 3.
  // Amount 1 is the last place, and the cap on below keeps its upper neighbour inside the curve.
  const double place = std::clamp(amount, 0.0, 1.0) * static_cast<double>(curve.size() - 1);
  const std::size_t below = std::min(static_cast<std::size_t>(place), curve.size() - 2);
  return std::lerp(curve[below], curve[below + 1], place - static_cast<double>(below)) / 100;
}

void SingleInks::ApplyLinearisation(std::span<double> inks) const {
  if (curves_.empty()) return;
  // Weighed before the loop writes over the inks, since together they decide how grey the colour
  // is.
  const double grey = referenceInk_ < kPrimaries ? GreyWeight(inks, version_) : 0;
  for (std::size_t ink = 0; ink < inks.size(); ++ink) {
    const double own = Tone(ink, inks[ink]);
    inks[ink] = ink < kPrimaries && grey > 0 ? std::lerp(own, Tone(referenceInk_, inks[ink]), grey) : own;
  }
}

void SingleInks::ApplySingleInkLimits(std::span<double> inks) const {
  const double grey = GreyWeight(inks, version_);
  for (std::size_t ink = 0; ink < inks.size(); ++ink)
    inks[ink] *= ink < kPrimaries ? std::lerp(limits_[ink], greyLimit_, grey) : limits_[ink];
}
