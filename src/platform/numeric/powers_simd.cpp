/*
 * Takes natural logarithms and powers of e of whole arrays with Highway's vector math. Both
 * kernels are built for each enabled instruction set, and the public functions call the one that
 * suits the processor at run time.
 */
#include "platform/numeric/powers.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "platform/numeric/powers_simd.cpp"
#include "hwy/foreach_target.h"
// After foreach_target.h, which includes this file once for every instruction set.
#include "hwy/highway.h"
// After highway.h.
#include "hwy/contrib/math/math-inl.h"
#include "platform/numeric/each_vector-inl.h"

HWY_BEFORE_NAMESPACE();
namespace {
namespace HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

void TakeLogarithms(const double* numbers, std::size_t count, double* logarithms) {
  // A lambda doesn't inherit the instruction set of the function around it, so HWY_ATTR has to
  // repeat it.
  ForEachVector(count, [=](auto d, std::size_t i) HWY_ATTR {
    // Each vector is loaded before its result is stored, which lets both pointers be the same.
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
HWY_EXPORT(TakeLogarithms);
HWY_EXPORT(TakeExponentials);
}  // namespace

void Logarithms(std::span<const double> numbers, std::span<double> logarithms) {
  // Only the length of numbers is passed on; a shorter output would be overrun.
  HWY_DYNAMIC_DISPATCH(TakeLogarithms)(numbers.data(), numbers.size(), logarithms.data());
}

void Exponentials(std::span<const double> numbers, std::span<double> exponentials) {
  HWY_DYNAMIC_DISPATCH(TakeExponentials)(numbers.data(), numbers.size(), exponentials.data());
}
#endif
