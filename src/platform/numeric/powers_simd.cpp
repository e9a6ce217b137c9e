#include <cstddef>

#include "platform/numeric/powers.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "platform/numeric/powers_simd.cpp"
#include "hwy/foreach_target.h"
// After foreach_target.h, which includes this file once for every instruction set.
#include "hwy/highway.h"
// After highway.h.
#include "hwy/contrib/math/math-inl.h"

HWY_BEFORE_NAMESPACE();
namespace {
namespace HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

// Calls `convert` with the kind of a vector and where it begins.
template <class Convert>
HWY_INLINE void ForEachVector(std::size_t count, Convert convert) {
  const hn::ScalableTag<double> whole;
  const hn::CappedTag<double, 4> rest;
  std::size_t i = 0;
  for (; i + hn::Lanes(whole) <= count; i += hn::Lanes(whole)) convert(whole, i);
  for (; i < count; i += hn::Lanes(rest)) convert(rest, i);
}

void RaiseAll(const double* bases, const double* exponents, std::size_t count, double* powers) {
  ForEachVector(count, [=](auto d, std::size_t i) HWY_ATTR {
    const auto one = hn::Set(d, 1);
    const auto base = hn::LoadU(d, bases + i), exponent = hn::LoadU(d, exponents + i);
    const auto isBase = hn::Eq(exponent, one), isPositive = hn::Gt(base, hn::Zero(d));
    auto power = base;
    if (!hn::AllTrue(d, isBase)) {
      const auto logarithm = hn::Log(d, hn::IfThenElse(isPositive, base, one));
      power = hn::IfThenElse(isBase, base, hn::Exp(d, hn::Mul(exponent, logarithm)));
    }
    hn::StoreU(hn::IfThenElseZero(isPositive, power), d, powers + i);
  });
}

void TakeLogarithms(const double* numbers, std::size_t count, double* logarithms) {
  ForEachVector(count, [=](auto d, std::size_t i) HWY_ATTR {
    hn::StoreU(hn::Log(d, hn::LoadU(d, numbers + i)), d, logarithms + i);
  });
}

void TakeExponentials(const double* numbers, std::size_t count, double* exponentials) {
  ForEachVector(count, [=](auto d, std::size_t i) HWY_ATTR {
    hn::StoreU(hn::Exp(d, hn::LoadU(d, numbers + i)), d, exponentials + i);
  });
}

}  // namespace HWY_NAMESPACE
}  // namespace
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace {
HWY_EXPORT(RaiseAll);
HWY_EXPORT(TakeLogarithms);
HWY_EXPORT(TakeExponentials);
}  // namespace

void Powers(std::span<const double> bases, std::span<const double> exponents, std::span<double> powers) {
  HWY_DYNAMIC_DISPATCH(RaiseAll)(bases.data(), exponents.data(), bases.size(), powers.data());
}

void Logarithms(std::span<const double> numbers, std::span<double> logarithms) {
  HWY_DYNAMIC_DISPATCH(TakeLogarithms)(numbers.data(), numbers.size(), logarithms.data());
}

void Exponentials(std::span<const double> numbers, std::span<double> exponentials) {
  HWY_DYNAMIC_DISPATCH(TakeExponentials)(numbers.data(), numbers.size(), exponentials.data());
}
#endif
