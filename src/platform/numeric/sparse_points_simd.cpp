/*
 * Interpolates batches of colours in a table of points, with vector code that Highway compiles for
 * each instruction set and picks at run time. FindPlaces turns floats into places, Interpolate
 * finds the corners around each colour and adds up their values by share, and TakePixels or
 * TakePlanes turn the sums back into floats. Until then sums keep the stored form, one above the
 * true value. Colours with missing corners are redone one at a time, once their points have been
 * made.
 */
#include <algorithm>
#include <atomic>

#include "platform/numeric/sparse_points.h"

// The kernel keeps vectors in arrays, which those of variable length do not allow.
#define HWY_DISABLED_TARGETS (HWY_SVE | HWY_SVE2 | HWY_SVE_256 | HWY_SVE2_128 | HWY_RVV)
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "platform/numeric/sparse_points_simd.cpp"
#include "hwy/foreach_target.h"
// After foreach_target.h, which includes this file once for every instruction set.
#include "hwy/highway.h"
// After highway.h.
#include "platform/numeric/cell_corners-inl.h"

#ifndef TQOR_SPARSE_POINTS_ONCE
#define TQOR_SPARSE_POINTS_ONCE

// Borrows the table's memory, so it must not outlive the table. It is defined once, outside the
// namespaces of the instruction sets, so that all of them and the dispatching code share one type.
struct SparsePointsKernel {
  using Colours = SparsePoints::Colours;
  static constexpr int kPartBits = SparsePoints::kPartBits, kStepBits = 32 - kPartBits;
  static constexpr float kScale = SparsePoints::kScale;

  explicit SparsePointsKernel(const SparsePoints& table)
      : fours(table.fours_.get()), perPoint(table.foursPerPoint_), values(table.values_) {
    // Steps in fours make the numbers of corners plain indexes into fours, to which the number of
    // a four within its point can be added.
    std::ranges::transform(table.steps_, steps, [&](std::uint32_t step) { return step * perPoint; });
  }
  // Others may write there.
  std::uint64_t At(std::size_t four) const {
    return std::atomic_ref(fours[four]).load(std::memory_order_relaxed);
  }

  // One colour after the other, with the same result.
  template <class FourOf>
  static void SumCorners(int corners, std::size_t four, std::size_t colour, Colours& colours,
                         const FourOf& fourOf) {
    std::uint64_t all[SparsePoints::kMostInputs + 1], sums = 0;
    for (int k = 0; k < corners; ++k) all[k] = fourOf(colours.points[k][colour] + four);
    for (int shift = 0; shift < 64; shift += 16) {
      int sum = 0;
      for (int k = 0; k < corners; ++k) {
        const int value = static_cast<int>(all[k] >> shift & 0xFFFF);
        // Each product is rounded by itself, as in the vector code, and not the sum: 193 at a
        // half, 16384, gives (193 * 16384 + 16384) >> 15 = 97.
        sum += (value * static_cast<int>(colours.shares[k][colour] & 0x7FFF) + (1 << 14)) >> 15;
      }
      sums |= static_cast<std::uint64_t>(sum) << shift;
    }
    colours.values[four][colour] = sums;
  }

  std::uint64_t* const fours;
  const std::size_t perPoint, values;
  std::uint32_t steps[SparsePoints::kMostInputs];  // in fours
};
#endif

HWY_BEFORE_NAMESPACE();
namespace {
namespace HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;
using Kernel = SparsePointsKernel;

template <int inputs>
void FindCorners(const Kernel& table, Kernel::Colours& colours) {
  const hn::ScalableTag<std::uint32_t> d;
  const hn::Rebind<std::uint16_t, decltype(d)> d16;
  using Vector = hn::Vec<decltype(d)>;
  constexpr int kParts = 1 << Kernel::kPartBits;
  for (std::size_t p = 0; p < colours.count; p += hn::Lanes(d)) {
    Vector keys[inputs], first = hn::Zero(d);
    for (int i = 0; i < inputs; ++i) {
      const Vector place = hn::PromoteTo(d, hn::Load(d16, colours.places[i] + p));
      const Vector step = hn::Set(d, table.steps[i]);
      // Place 389 is cell 3 and part 5, as 3 * 128 + 5 = 389, so it moves the first corner by
      // three steps. Its key has the 5 in the upper 7 bits and the step below, so that comparing
      // keys compares parts, and the step travels along.
      first = hn::Add(first, hn::Mul(hn::ShiftRight<Kernel::kPartBits>(place), step));
      keys[i] = hn::Or(hn::ShiftLeft<Kernel::kStepBits>(hn::And(place, hn::Set(d, kParts - 1))), step);
    }
    ForEachCorner<Kernel::kStepBits>(first, keys, [&](int k, Vector number, Vector share) HWY_ATTR {
      hn::Store(number, d, colours.points[k] + p);
      // A share of 32 128ths becomes 8192. The whole, 128, would become 32768 and turn negative in
      // 16 signed bits, hence the limit. Rounding still gives back stored values up to 16384
      // unchanged.
      const Vector once = hn::Min(hn::ShiftLeft<15 - Kernel::kPartBits>(share), hn::Set(d, 0x7FFF));
      hn::Store(hn::Or(once, hn::ShiftLeft<16>(once)), d, colours.shares[k] + p);
    });
  }
}

#if HWY_TARGET == HWY_SCALAR

// Answers whether any point is missing.
template <int corners>
bool SumCorners(const Kernel& table, std::size_t four, Kernel::Colours& colours) {
  bool isMissing = false;
  for (std::size_t p = 0; p < colours.count; ++p)
    Kernel::SumCorners(corners, four, p, colours, [&](std::size_t number) {
      const std::uint64_t corner = table.At(number);
      colours.areMissing[p] |= corner == 0;
      isMissing |= corner == 0;
      return corner;
    });
  return isMissing;
}

#else

// A four from each of these places, by plain loads: gathers are slower.
template <class D>
HWY_INLINE hn::Vec<D> Fetch(D d, const Kernel& table, const std::uint32_t* places, std::size_t four) {
  if constexpr (hn::MaxLanes(D()) == 1) {
    return hn::Set(d, table.At(places[0] + four));
  } else {
    const hn::Half<D> half;
    return hn::Combine(d, Fetch(half, table, places + hn::MaxLanes(half), four),
                       Fetch(half, table, places, four));
  }
}

// Answers whether any point is missing.
template <int corners>
bool SumCorners(const Kernel& table, std::size_t four, Kernel::Colours& colours) {
  const hn::ScalableTag<std::uint64_t> d;
  const hn::Rebind<std::uint32_t, decltype(d)> d32;
  const hn::Repartition<std::int16_t, decltype(d)> d16;
  bool isMissing = false;
  for (std::size_t p = 0; p < colours.count; p += hn::Lanes(d)) {
    const auto partOf = [&](auto corner, int k) HWY_ATTR {
      // The two copies in 32 bits become four in 64, one for each value of the four.
      const auto share = hn::PromoteTo(d, hn::Load(d32, colours.shares[k] + p));
      return hn::MulFixedPoint15(corner, hn::BitCast(d16, hn::Or(share, hn::ShiftLeft<32>(share))));
    };
    const auto first = hn::BitCast(d16, Fetch(d, table, colours.points[0] + p, four));
    auto sum = partOf(first, 0), least = first;
    for (int k = 1; k < corners; ++k) {
      const auto corner = hn::BitCast(d16, Fetch(d, table, colours.points[k] + p, four));
      sum = hn::Add(sum, partOf(corner, k));
      // Values of a point that is there are 1 to 0x7FFF, and a missing four is 0 in all its lanes.
      // So the least over all corners is a word of 0 exactly where one of them is missing.
      least = hn::Min(least, corner);
    }
    hn::Store(hn::BitCast(d, sum), d, colours.values[four] + p);
    const auto areMissing = hn::Eq(hn::BitCast(d, least), hn::Zero(d));
    if (hn::AllFalse(d, areMissing)) continue;
    isMissing = true;
    const auto all = hn::VecFromMask(d, areMissing);
    for (std::size_t i = 0; i < hn::Lanes(d); ++i) colours.areMissing[p + i] |= hn::ExtractLane(all, i) != 0;
  }
  return isMissing;
}

#endif

template <int inputs>
bool InterpolateInputs(const Kernel& table, Kernel::Colours& colours) {
  FindCorners<inputs>(table, colours);
  bool isMissing = false;
  // Cleared once for all fours, since a colour is redone in full when any of its fours lacked a
  // corner.
  std::ranges::fill(colours.areMissing, 0);
  for (std::size_t four = 0; four < table.perPoint; ++four)
    isMissing |= SumCorners<inputs + 1>(table, four, colours);
  return !isMissing;
}

// False when points are missing.
bool Interpolate(const Kernel& table, int inputs, Kernel::Colours& colours) {
  constexpr decltype(&InterpolateInputs<1>) byInputs[] = {
      InterpolateInputs<1>, InterpolateInputs<2>, InterpolateInputs<3>, InterpolateInputs<4>,
      InterpolateInputs<5>, InterpolateInputs<6>, InterpolateInputs<7>, InterpolateInputs<8>};
  return byInputs[inputs - 1](table, colours);
}

// As many as the vector has lanes.
template <class D>
HWY_INLINE hn::Vec<D> TakeValues(D d, const std::uint64_t* fours, std::size_t first) {
  const hn::Rebind<std::int32_t, D> dInt;
  const hn::Rebind<std::uint16_t, D> d16;
  const auto held =
      hn::PromoteTo(dInt, hn::LoadU(d16, reinterpret_cast<const std::uint16_t*>(fours) + first));
  // Takes off the one that marks presence. Four corners that store 1, at a quarter each, all round
  // to 0, so a sum may fall below 1 and is held at 0.
  const auto values = hn::Max(hn::Sub(held, hn::Set(dInt, 1)), hn::Zero(dInt));
  return hn::Mul(hn::ConvertTo(d, values), hn::Set(d, 1 / Kernel::kScale));
}

void TakePixels(const Kernel& table, const Kernel::Colours& colours, float* out) {
  std::size_t p = 0;
  // With four values, the words of successive colours are already the pixels in order and are read
  // as one run. Here p counts values, afterwards colours: of 5 colours with 8 lanes, the loop
  // takes 16 values, p becomes 4, and the last colour is left for below.
  if (table.values == 4) {
    const hn::ScalableTag<float> d;
    const std::size_t count = 4 * colours.count, lanes = hn::Lanes(d);
    for (; p + lanes <= count; p += lanes) hn::StoreU(TakeValues(d, colours.values[0], p), d, out + p);
    out += p;
    p /= 4;
  }
  // At most four lanes, because the next four of the same colour lies kColours words further on.
  const hn::CappedTag<float, 4> d;
  for (; p < colours.count; ++p)
    for (std::size_t i = 0, some; i < table.values; i += some, out += some) {
      some = std::min(hn::Lanes(d), table.values - i);
      const auto amounts = TakeValues(d, &colours.values[i / 4][p], i % 4);
      if (some == hn::Lanes(d)) {
        hn::StoreU(amounts, d, out);
      } else {
        HWY_ALIGN float rest[4];
        hn::Store(amounts, d, rest);
        std::copy_n(rest, some, out);
      }
    }
}

void TakePlanes(const Kernel::Colours& colours, const std::array<float*, 3>& planes,
                const std::array<float, 3>& lowest) {
  const hn::ScalableTag<std::uint64_t> d;
  const hn::Rebind<std::int32_t, decltype(d)> dInt;
  const hn::Rebind<float, decltype(d)> dFloat;
  const hn::Rebind<std::uint32_t, decltype(d)> d32;
  HWY_ALIGN float rest[hn::MaxLanes(dFloat)];
  for (std::size_t p = 0; p < colours.count; p += hn::Lanes(d)) {
    const auto fours = hn::Load(d, colours.values[0] + p);
    const auto take = [&](auto values, int i) HWY_ATTR {
      const auto whole = hn::TruncateTo(d32, hn::And(values, hn::Set(d, 0xFFFF)));
      const auto value =
          hn::Mul(hn::ConvertTo(dFloat, hn::BitCast(dInt, whole)), hn::Set(dFloat, 1 / Kernel::kScale));
      // Takes off the stored one in the same addition: 193 with a lowest of 0 gives 193 / 128 - 1
      // / 128 = 1.5.
      const auto result = hn::Add(value, hn::Set(dFloat, lowest[i] - 1 / Kernel::kScale));
      const std::size_t left = colours.count - p;
      if (left >= hn::Lanes(d)) return hn::StoreU(result, dFloat, planes[i] + p);
      hn::Store(result, dFloat, rest);
      std::copy_n(rest, left, planes[i] + p);
    };
    take(fours, 0);
    take(hn::ShiftRight<16>(fours), 1);
    take(hn::ShiftRight<32>(fours), 2);
  }
}

void FindPlaces(const float* plane, std::size_t count, float start, float width, int points,
                SparsePoints::Place* places) {
  // Stores are aligned and whole, so places needs the alignment of a vector and room up to the
  // next full one. With start 0, width 0.25 and 5 points, 0.3 becomes 0.3 * 512 = 153.6, rounded
  // to 154: cell 1, part 26.
  const hn::ScalableTag<float> d;
  const hn::Rebind<std::int32_t, decltype(d)> dInt;
  const hn::Rebind<std::uint16_t, decltype(d)> d16;
  const auto parts = hn::Set(d, SparsePoints::kParts / width), half = hn::Set(d, 0.5F);
  const auto last = hn::Set(d, static_cast<float>((points - 1) * SparsePoints::kParts));
  HWY_ALIGN float rest[hn::MaxLanes(d)];
  for (std::size_t p = 0; p < count; p += hn::Lanes(d)) {
    const float* next = plane + p;
    if (count - p < hn::Lanes(d)) {
      std::fill(std::copy_n(next, count - p, rest), std::end(rest), start);
      next = rest;
    }
    auto place = hn::Mul(hn::Sub(hn::LoadU(d, next), hn::Set(d, start)), parts);
    // The comparison is false for NaN, which so lands on the first point, like all that lies below
    // it. What lies beyond the last point lands on that one.
    place = hn::Min(hn::IfThenElseZero(hn::Gt(place, hn::Zero(d)), place), last);
    hn::Store(hn::DemoteTo(d16, hn::ConvertTo(dInt, hn::Add(place, half))), d16, places + p);
  }
}

}  // namespace HWY_NAMESPACE
}  // namespace
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace {
HWY_EXPORT(Interpolate);
HWY_EXPORT(TakePixels);
HWY_EXPORT(TakePlanes);
HWY_EXPORT(FindPlaces);
}  // namespace

bool SparsePoints::Interpolate(Colours& colours, const Make& make) {
  const int inputs = static_cast<int>(steps_.size());
  // The kernel takes whole vectors.
  constexpr std::size_t kMostLanes = 32;
  // 40 colours are filled up to 64. Copies of the last colour keep the kernel from looking up
  // places that were never set; they need a count of at least 1.
  const std::size_t end = std::min((colours.count + kMostLanes - 1) / kMostLanes * kMostLanes, kColours);
  for (int i = 0; i < inputs; ++i)
    std::fill(colours.places[i] + colours.count, colours.places[i] + end,
              colours.places[i][colours.count - 1]);
  const SparsePointsKernel kernel(*this);
  // The kernel reads the table alone, so colours with strays among their corners come to the loop
  // below each time, where FindFour finds them.
  if (HWY_DYNAMIC_DISPATCH(Interpolate)(kernel, inputs, colours)) return true;
  for (std::size_t p = 0; p < colours.count; ++p) {
    if (!colours.areMissing[p]) continue;
    bool isDone = true;
    for (std::size_t four = 0; four < foursPerPoint_; ++four)
      SparsePointsKernel::SumCorners(inputs + 1, four, p, colours, [&](std::size_t number) {
        std::uint64_t corner = FindFour(number);
        // Repeats because another thread may call Forget between make and the reading. After a
        // failure no further corners are made, and the sums of this colour are of no use.
        while (corner == 0 && isDone) {
          isDone = make(static_cast<std::uint32_t>(number / foursPerPoint_));
          corner = FindFour(number);
        }
        return corner;
      });
    if (!isDone) return false;
  }
  return true;
}

void SparsePoints::TakePixels(const Colours& colours, float* out) const {
  HWY_DYNAMIC_DISPATCH(TakePixels)(SparsePointsKernel(*this), colours, out);
}

void SparsePoints::TakePlanes(const Colours& colours, std::array<float*, 3> planes,
                              std::array<float, 3> lowest) const {
  HWY_DYNAMIC_DISPATCH(TakePlanes)(colours, planes, lowest);
}

void SparsePoints::FindPlaces(const float* plane, std::size_t count, float start, float width, int points,
                              Place* places) {
  HWY_DYNAMIC_DISPATCH(FindPlaces)(plane, count, start, width, points, places);
}
#endif
