// The corners around colours on grids whose steps between neighbouring points have 16 bits. For files that
// Highway includes once for every instruction set, after highway.h.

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
template <int inputs, class Vector, class Take>
HWY_INLINE void ForEachCorner(Vector first, Vector (&keys)[inputs], const Take& take) {
  namespace hn = hwy::HWY_NAMESPACE;
  const hn::DFromV<Vector> d;
  const Vector step = hn::Set(d, 0xFFFF);
  SortFalling(keys);
  Vector corner = first, before = hn::Set(d, 0x10000);
  for (int k = 0; k <= inputs; ++k) {
    const Vector distance = k < inputs ? hn::ShiftRight<16>(keys[k]) : hn::Zero(d);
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
