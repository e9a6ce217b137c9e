// The corners around colours on a grid. For files that Highway includes once for every instruction set, after
// highway.h.

#include "platform/numeric/sort_falling-inl.h"

// Highway's guard for what is defined again for every instruction set.
#if defined(TQOR_CELL_CORNERS) == defined(HWY_TARGET_TOGGLE)
#ifdef TQOR_CELL_CORNERS
#undef TQOR_CELL_CORNERS
#else
#define TQOR_CELL_CORNERS
#endif

HWY_BEFORE_NAMESPACE();
namespace {
namespace HWY_NAMESPACE {

// Calls take(k, number, share) for each corner that a colour is interpolated between. `first` is the number
// of its cell's first point. Keys hold how far into the cell it lies on each input, in 65536ths, and below
// that the step to the next point. Shares are in 65536ths, too; corners without one repeat the first.
// Where steps take more of a key's 32 bits, there are fewer parts.
template <int stepBits = 16, int inputs, class Vector, class Take>
HWY_INLINE void ForEachCorner(Vector first, Vector (&keys)[inputs], const Take& take) {
  namespace hn = hwy::HWY_NAMESPACE;
  const hn::DFromV<Vector> d;
  const Vector step = hn::Set(d, (1u << stepBits) - 1);
  SortFalling(keys);
  Vector corner = first, before = hn::Set(d, 1u << (32 - stepBits));
  for (int k = 0; k <= inputs; ++k) {
    const Vector distance = k < inputs ? hn::ShiftRight<stepBits>(keys[k]) : hn::Zero(d);
    const Vector share = hn::Sub(before, distance);
    take(k, hn::IfThenElse(hn::Eq(share, hn::Zero(d)), first, corner), share);
    if (k < inputs) corner = hn::Add(corner, hn::And(keys[k], step));
    before = distance;
  }
}

}  // namespace HWY_NAMESPACE
}  // namespace
HWY_AFTER_NAMESPACE();

#endif
