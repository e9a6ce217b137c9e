/*
 * Compares one point with the boxes of a whole group, a vector of boxes at a time, and packs the
 * outcomes into one bit for each box. FindAround is compiled for each instruction set, and the
 * method of BoxGroup picks the fitting one at run time.
 */
#include "platform/numeric/box_group.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "platform/numeric/box_group_simd.cpp"
#include "hwy/foreach_target.h"
// After foreach_target.h, which includes this file once for every instruction set.
#include "hwy/highway.h"

HWY_BEFORE_NAMESPACE();
namespace {
namespace HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

using Numbers = const float (&)[3][BoxGroup::kSize];

std::uint32_t FindAround(Numbers low, Numbers high, const std::array<float, 3>& point) {
  const hn::CappedTag<float, BoxGroup::kSize> d;
  std::uint32_t found = 0;
  for (std::size_t i = 0; i < BoxGroup::kSize; i += hn::Lanes(d)) {
    const auto isWithin = [&](int axis) HWY_ATTR {
      const auto at = hn::Set(d, point[axis]);
      return hn::And(hn::Le(hn::Load(d, low[axis] + i), at), hn::Ge(hn::Load(d, high[axis] + i), at));
    };
    std::uint8_t bits[8] = {};  // as many as are written
    hn::StoreMaskBits(d, hn::And(isWithin(0), hn::And(isWithin(1), isWithin(2))), bits);
    // Moves the bits to the place of the vector's first box: with 4 lanes, i = 8 fills bits 8 to
    // 11. Two bytes are enough, as a vector has at most 16 lanes here.
    found |= (bits[0] | static_cast<std::uint32_t>(bits[1]) << 8) << i;
  }
  return found;
}

}  // namespace HWY_NAMESPACE
}  // namespace
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace {
HWY_EXPORT(FindAround);
}

std::uint32_t BoxGroup::FindAround(const std::array<float, 3>& point) const {
  return HWY_DYNAMIC_DISPATCH(FindAround)(low_, high_, point);
}
#endif
