/*
 * Finds corners and shares for a whole vector of colours at a time. What lies in HWY_NAMESPACE is
 * compiled for each instruction set, and the FindCorners at the end picks one of these at run
 * time. The inner FindCorners pads the block to whole vectors and chooses the kernel made for the
 * number of inputs.
 */
#include <algorithm>

#include "platform/numeric/corners.h"

// The kernel keeps vectors in arrays, which those of variable length do not allow.
#define HWY_DISABLED_TARGETS (HWY_SVE | HWY_SVE2 | HWY_SVE_256 | HWY_SVE2_128 | HWY_RVV)
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "platform/numeric/corners_simd.cpp"
#include "hwy/foreach_target.h"
// After foreach_target.h, which includes this file once for every instruction set.
#include "hwy/highway.h"
// After highway.h.
#include "platform/numeric/sort_falling-inl.h"

HWY_BEFORE_NAMESPACE();
namespace {
namespace HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

using Lanes = hn::ScalableTag<std::uint64_t>;
using Vector = hn::Vec<Lanes>;

// Walks from the cell's first grid point along one input after the other, the farthest first. The
// differences between successive distances are the shares, so they add up to one: distances of
// 0.75 and 0.25 give 0.25, 0.5 and 0.25.
template <int inputs>
void FindCornersOf(const std::uint64_t* steps, std::size_t count, ColourBlock& block) {
  constexpr int kNumberBits = ColourBlock::kNumberBits;
  const Lanes d;
  const hn::Rebind<std::uint32_t, Lanes> d32;
  const hn::Rebind<std::int32_t, Lanes> dInt;
  const hn::Rebind<float, Lanes> dFloat;
  const Vector numberOf = hn::Set(d, (std::uint64_t{1} << kNumberBits) - 1);
  const auto part = hn::Set(dFloat, 1.0f / ColourBlock::kWhole);

  for (std::size_t p = 0; p < count; p += hn::Lanes(d)) {
    // A key holds the distance as a position does, and below it the step to the next grid point.
    Vector keys[inputs], first = hn::Zero(d);
    for (int i = 0; i < inputs; ++i) {
      const Vector position = hn::Load(d, block.positions[i] + p);
      first = hn::Add(first, hn::And(numberOf, position));
      // The step travels with its distance through the sort. It must fit in kNumberBits, or it
      // would spoil the distance above it.
      keys[i] = hn::Or(hn::AndNot(numberOf, position), hn::Set(d, steps[i]));
    }
    SortFalling(keys);

    Vector corner = first, before = hn::Set(d, ColourBlock::kWhole);
    for (int k = 0; k <= inputs; ++k) {
      const Vector distance = k < inputs ? hn::ShiftRight<kNumberBits>(keys[k]) : hn::Zero(d);
      const Vector share = hn::Sub(before, distance);
      // An input at distance 0 may lie on its last grid point, where a further step would leave
      // the table.
      const auto isUnread = hn::Eq(share, hn::Zero(d));
      hn::Store(hn::IfThenElse(isUnread, first, corner), d, block.corners[k] + p);
      // Shares reach at most 2^24, which a signed 32-bit integer and a float both hold exactly.
      const auto parts = hn::ConvertTo(dFloat, hn::BitCast(dInt, hn::TruncateTo(d32, share)));
      hn::Store(hn::Mul(parts, part), dFloat, block.shares[k] + p);
      if (k < inputs) corner = hn::Add(corner, hn::And(numberOf, keys[k]));
      before = distance;
    }
  }
}

void FindCorners(int inputs, const std::uint64_t* steps, std::size_t count, ColourBlock& block) {
  // The kernel takes whole vectors.
  const std::size_t end = std::min(count + hn::MaxLanes(Lanes()), ColourBlock::kColours);
  // The last vector may reach past count. Zeros there lead to grid point 0 with a share of one.
  for (int i = 0; i < inputs; ++i) std::fill(block.positions[i] + count, block.positions[i] + end, 0);

  constexpr decltype(&FindCornersOf<1>) byInputs[] = {FindCornersOf<1>, FindCornersOf<2>, FindCornersOf<3>,
                                                      FindCornersOf<4>, FindCornersOf<5>, FindCornersOf<6>,
                                                      FindCornersOf<7>, FindCornersOf<8>};
  // Needs 1 to 8 inputs; nothing checks this.
  byInputs[inputs - 1](steps, count, block);
}

}  // namespace HWY_NAMESPACE
}  // namespace
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace {
HWY_EXPORT(FindCorners);
}
void FindCorners(int inputs, const std::uint64_t* steps, std::size_t count, ColourBlock& block) {
  HWY_DYNAMIC_DISPATCH(FindCorners)(inputs, steps, count, block);
}
#endif
