/*
 * Takes one colour through an ink limitation as amounts of ink from 0 to 1: the total first, if
 * that step was done, then the linearisation and the limits of the single inks.
 */
#include "inklimit/ink_limiter.h"

#include <algorithm>
#include <array>
#include <atomic>

namespace {

using QorInkLimit::Step;

// The most that AreSound lets through, so the fixed array in Convert has room for all inks.
constexpr std::size_t kMostLimitedInks = 8;

std::uint64_t NextNumber() {
  static std::atomic<std::uint64_t> last{0};
  return ++last;
}

}  // namespace

std::shared_ptr<const InkLimiter> InkLimiter::Make(const InkLimitValues& values) {
  if (!values.AreSound() || values.step < Step::SingleInks) return nullptr;
  return std::shared_ptr<const InkLimiter>(new InkLimiter(values));
}

// totalInk_ is built from singleInks_, which therefore has to be declared before it.
InkLimiter::InkLimiter(const InkLimitValues& values)
    : values_(values), singleInks_(values), totalInk_(values, singleInks_), number_(NextNumber()) {}

// Both spans may be the same memory, since all input is in the local array before the first
// output.
void InkLimiter::Convert(std::span<const double> in, std::span<double> out) const {
  std::array<double, kMostLimitedInks> room;
  const std::span inks = std::span(room).first(values_.singleLimits.size());
  std::ranges::transform(in.first(inks.size()), inks.begin(),
                         [](double value) { return std::clamp(1 - value, 0.0, 1.0); });
  if (values_.step >= Step::TotalInk) totalInk_.ApplyTotalInkLimit(inks);
  singleInks_.ApplyLinearisation(inks);
  singleInks_.ApplySingleInkLimits(inks);
  std::ranges::transform(inks, out.begin(), [](double ink) { return 1 - ink; });
}
