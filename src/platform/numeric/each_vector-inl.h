// For files that Highway includes once for every instruction set, after highway.h.

#include <cstddef>

// Highway's guard for what is defined again for every instruction set.
#if defined(TQOR_EACH_VECTOR) == defined(HWY_TARGET_TOGGLE)
#ifdef TQOR_EACH_VECTOR
#undef TQOR_EACH_VECTOR
#else
#define TQOR_EACH_VECTOR
#endif

HWY_BEFORE_NAMESPACE();
namespace {
namespace HWY_NAMESPACE {

// Calls `convert` for each vector of so many doubles, a multiple of 4: with its kind and where it begins.
template <class Convert>
HWY_INLINE void ForEachVector(std::size_t count, Convert convert) {
  namespace hn = hwy::HWY_NAMESPACE;
  const hn::ScalableTag<double> whole;
  const hn::CappedTag<double, 4> rest;
  std::size_t i = 0;
  for (; i + hn::Lanes(whole) <= count; i += hn::Lanes(whole)) convert(whole, i);
  for (; i < count; i += hn::Lanes(rest)) convert(rest, i);
}

}  // namespace HWY_NAMESPACE
}  // namespace
HWY_AFTER_NAMESPACE();

#endif
