/*
 * Looks up Lab colours in the table by mixing four entries around each. Colours pass in blocks of
 * up to 256: FindCorners writes the entry numbers and shares of a block into LabCorners, and
 * MixValues reads them back to sum the outputs. The part between HWY_BEFORE_NAMESPACE and
 * HWY_AFTER_NAMESPACE is compiled once for each instruction set. The member functions at the end
 * are compiled a single time, cut the input into blocks and call the variant that suits the
 * processor.
 */
#include <algorithm>
#include <type_traits>
#include <utility>

#include "platform/numeric/lab_to_proc_table.h"

// The kernel keeps vectors in arrays, which those of variable length do not allow.
#define HWY_DISABLED_TARGETS (HWY_SVE | HWY_SVE2 | HWY_SVE_256 | HWY_SVE2_128 | HWY_RVV)
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "platform/numeric/lab_to_proc_table_simd.cpp"
#include "hwy/foreach_target.h"
// After foreach_target.h, which includes this file once for every instruction set.
#include "hwy/highway.h"
// After highway.h.
#include "platform/numeric/cell_corners-inl.h"

#ifndef TQOR_LAB_TO_PROC_ONCE
#define TQOR_LAB_TO_PROC_ONCE
namespace {

// A multiple of the number of lanes, so that a full block is read and written in whole vectors
// with nothing left over.
constexpr std::size_t kBlock = 256;

struct LabGrid {
  struct Axis {
    float start, perEntry, last;
    std::uint32_t step;
  } axes[3];
  const float* values;
  std::size_t outputs;
};

struct LabCorners {
  alignas(64) std::uint32_t numbers[4][kBlock];
  alignas(64) float shares[4][kBlock];
};

}  // namespace
#endif

HWY_BEFORE_NAMESPACE();
namespace {
namespace HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

void FindCorners(const LabGrid& grid, const float* const* planes, std::size_t count, LabCorners& corners) {
  const hn::ScalableTag<float> d;
  const hn::Rebind<std::int32_t, decltype(d)> dInt;
  const hn::Rebind<std::uint32_t, decltype(d)> dNumber;
  using Numbers = hn::Vec<decltype(dNumber)>;
  for (std::size_t p = 0; p < count; p += hn::Lanes(d)) {
    Numbers keys[3], first = hn::Zero(dNumber);
    for (int i = 0; i < 3; ++i) {
      const auto& axis = grid.axes[i];
      auto place =
          hn::Mul(hn::Sub(hn::LoadU(d, planes[i] + p), hn::Set(d, axis.start)), hn::Set(d, axis.perEntry));
      // A NaN fails the comparison and becomes 0, like all that lies below the start, so the cell
      // is always in range.
      place = hn::Min(hn::IfThenElseZero(hn::Gt(place, hn::Zero(d)), place), hn::Set(d, axis.last));
      const auto cell = hn::ConvertTo(dInt, place);
      // In steps of 1/65536, and below 0x10000 as the cell is rounded down. With entries 2 apart
      // from 0 on, an L of 5 gives place 2.5, cell 2 and distance 32768.
      const auto distance = hn::Mul(hn::Sub(place, hn::ConvertTo(d, cell)), hn::Set(d, 0x10000));
      // With four outputs the numbers count values instead of entries, which saves MixValues a
      // multiplication for each corner.
      const Numbers step = hn::Set(dNumber, grid.outputs == 4 ? 4 * axis.step : axis.step);
      first = hn::Add(first, hn::Mul(hn::BitCast(dNumber, cell), step));
      // Distance above and step below, which therefore has to fit in 16 bits: keys compare by
      // distance first and carry their step along.
      keys[i] = hn::Or(hn::ShiftLeft<16>(hn::BitCast(dNumber, hn::ConvertTo(dInt, distance))), step);
    }
    ForEachCorner(first, keys, [&](int k, Numbers number, Numbers share) HWY_ATTR {
      hn::Store(number, dNumber, corners.numbers[k] + p);
      const auto parts = hn::ConvertTo(d, hn::BitCast(dInt, share));
      hn::Store(hn::Mul(parts, hn::Set(d, 1 / 65536.0f)), d, corners.shares[k] + p);
    });
  }
}

// The number of outputs is a constant where it is four, as it nearly always is.
template <class Outputs>
void MixValues(const LabGrid& grid, Outputs outputs, const LabCorners& corners, std::size_t count,
               float* out) {
  const hn::CappedTag<float, 4> d;
  const std::size_t perNumber = outputs == 4 ? 1 : outputs;
  for (std::size_t p = 0; p < count; ++p) {
    for (std::size_t j = 0; j < outputs; j += hn::Lanes(d)) {
      const auto at = [&](int k) HWY_ATTR {
        // Reads a whole vector even where fewer outputs are left, so the memory must reach up to
        // three values past the last entry.
        return hn::LoadU(d, grid.values + corners.numbers[k][p] * perNumber + j);
      };
      const auto a = at(0), b = at(1), c = at(2), e = at(3);
      const auto partOf = [&](auto corner, int k)
                              HWY_ATTR { return hn::Mul(corner, hn::Set(d, corners.shares[k][p])); };
      const auto sum = hn::Add(hn::Add(partOf(a, 0), partOf(b, 1)), hn::Add(partOf(c, 2), partOf(e, 3)));
      const std::size_t room = outputs - j;
      // With 6 outputs and four lanes the second round has room for 2 values only: a whole vector
      // would run into the next pixel, or past the end of the output.
      if (outputs % 4 == 0 || room >= hn::Lanes(d)) {
        hn::StoreU(sum, d, out + p * outputs + j);
      } else {
        HWY_ALIGN float rest[4];
        hn::Store(sum, d, rest);
        std::copy_n(rest, room, out + p * outputs + j);
      }
    }
  }
}

void Interpolate(const LabGrid& grid, const float* const* planes, std::size_t count, LabCorners& corners,
                 float* out) {
  FindCorners(grid, planes, count, corners);
  if (grid.outputs == 4)
    MixValues(grid, std::integral_constant<std::size_t, 4>(), corners, count, out);
  else
    MixValues(grid, grid.outputs, corners, count, out);
}

}  // namespace HWY_NAMESPACE
}  // namespace
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace {
HWY_EXPORT(Interpolate);
}

void LabToProcTable::Interpolate(std::array<const float*, 3> planes, float* out, std::size_t count) const {
  LabGrid grid{{}, values_.get(), static_cast<std::size_t>(outputs_)};
  for (int i = 0; i < 3; ++i)
    grid.axes[i] = {static_cast<float>(axes_[i].start), 1.0f / axes_[i].step,
                    static_cast<float>(axes_[i].entries - 1), axes_[i].stride};
  float copies[3][kBlock];
  LabCorners corners;
  for (std::size_t size; count > 0; count -= size, out += size * outputs_) {
    size = std::min(count, kBlock);
    const float* next[3];
    for (int i = 0; i < 3; ++i) {
      next[i] = std::exchange(planes[i], planes[i] + size);
      // Only a last, short block is copied; full ones are read in place.
      if (size == kBlock) continue;
      // Whole vectors are read.
      std::fill(std::copy_n(next[i], size, copies[i]), std::end(copies[i]), 0.0f);
      next[i] = copies[i];
    }
    HWY_DYNAMIC_DISPATCH(Interpolate)(grid, next, size, corners, out);
  }
}

// Sorts triples of L, a and b into planes, one block at a time, so the other overload makes just
// one round for each call.
void LabToProcTable::Interpolate(const float* lab, float* out, std::size_t count) const {
  float planes[3][kBlock];
  for (std::size_t size; count > 0; count -= size, out += size * outputs_) {
    size = std::min(count, kBlock);
    for (std::size_t p = 0; p < size; ++p, lab += 3)
      for (int i = 0; i < 3; ++i) planes[i][p] = lab[i];
    Interpolate({planes[0], planes[1], planes[2]}, out, size);
  }
}
#endif
