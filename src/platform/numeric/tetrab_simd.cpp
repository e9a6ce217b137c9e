#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "platform/numeric/tetrab.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "platform/numeric/tetrab_simd.cpp"
#include "hwy/foreach_target.h"
// After foreach_target.h, which includes this file once for every instruction set.
#include "hwy/highway.h"

#ifndef TQOR_TETRAB_ONCE
#define TQOR_TETRAB_ONCE
namespace {

// Pixels on their way through a table: the entries of every input, then the outputs, four in a group.
constexpr std::size_t kBlock = 256;
struct Block {
  alignas(64) std::uint32_t entries[32][kBlock];
  alignas(64) std::uint32_t outputs[16][kBlock];
};

// What the vector kernels take: keys have 24 bits for the step from one grid point to the next.
bool HasKernel(const md_tetrab& table) {
  std::size_t largestStep = 1;
  for (int i = 1; i < table.inputs; ++i) largestStep *= table.points;
  return table.inputs <= 8 && largestStep < 1 << 24;
}

// Batcher's network: the exchanges that sort n values, each as (upper, lower).
template <int n>
constexpr auto kSortingNetwork = [] {
  constexpr auto forEach = [](auto exchange) {
    const int top = std::bit_ceil(unsigned{n}) / 2;
    for (int p = top; p > 0; p /= 2)
      for (int q = top, r = 0, d = p; d > 0; d = q - p, q /= 2, r = p)
        for (int i = 0; i + d < n; ++i)
          if ((i & p) == r) exchange(i, i + d);
  };
  constexpr int count = [=] {
    int count = 0;
    forEach([&](int, int) { ++count; });
    return count;
  }();
  std::array<std::pair<int, int>, count> network;
  auto next = network.begin();
  forEach([&](int upper, int lower) { *next++ = {upper, lower}; });
  return network;
}();

// One pixel after the other, for any table.
void InterpolatePlainly(const md_tetrab& table, Block& block, std::size_t count) {
  std::size_t steps[32], step = table.outputs;
  for (int i = table.inputs - 1; i >= 0; --i, step *= table.points) steps[i] = step;

  struct Side {
    unsigned weight;
    std::size_t step;
  };
  for (std::size_t p = 0; p < count; ++p) {
    Side sides[33];
    const std::uint8_t* corner = table.vertices.data();
    for (int i = 0; i < table.inputs; ++i) {
      const std::uint32_t entry = block.entries[i][p], place = entry & 0xFFFFFF;
      corner += table.HasCellNumbers() ? place * steps[i] : place;
      sides[i] = {entry >> 24, steps[i]};
    }
    std::sort(sides, sides + table.inputs, [](const Side& a, const Side& b) { return a.weight > b.weight; });
    sides[table.inputs] = {0, 0};

    unsigned sums[64], before = 255;
    std::fill_n(sums, table.outputs, 128);
    for (int k = 0; k <= table.inputs; ++k) {
      const unsigned share = before - sides[k].weight;
      for (int j = 0; share && j < table.outputs; ++j) sums[j] += share * corner[j];
      corner += sides[k].step;
      before = sides[k].weight;
    }
    for (int j = 0; j < table.outputs; ++j)
      reinterpret_cast<std::uint8_t*>(&block.outputs[j / 4][p])[j % 4] = (sums[j] + (sums[j] >> 8)) >> 8;
  }
}

}  // namespace
#endif

HWY_BEFORE_NAMESPACE();
namespace {
namespace HWY_NAMESPACE {

#if HWY_TARGET == HWY_SCALAR

void Interpolate(const md_tetrab& table, Block& block, std::size_t count) {
  InterpolatePlainly(table, block, count);
}

void SplitPlanes(const std::uint32_t* pixels, std::uint8_t* const* planes, std::size_t count) {
  for (int j = 0; j < 4; ++j)
    for (std::size_t p = 0; planes[j] && p < count; ++p) planes[j][p] = pixels[p] >> 8 * j;
}

#else

namespace hn = hwy::HWY_NAMESPACE;

using Lanes = hn::ScalableTag<std::uint32_t>;
using Vector = hn::Vec<Lanes>;
constexpr std::size_t kLanes = hn::MaxLanes(Lanes());

template <int n, std::size_t... i>
HWY_INLINE void SortFalling(Vector (&keys)[n], std::index_sequence<i...>) {
  const auto exchange = [](Vector& upper, Vector& lower) HWY_ATTR {
    const Vector larger = hn::Max(upper, lower);
    lower = hn::Min(upper, lower);
    upper = larger;
  };
  (exchange(keys[kSortingNetwork<n>[i].first], keys[kSortingNetwork<n>[i].second]), ...);
}

// Four bytes from each offset. Plain loads: they are no slower than gathers, which some processors hold back.
template <class D>
HWY_INLINE hn::Vec<D> Fetch(D d, const std::uint8_t* base, const std::uint32_t* offsets) {
  if constexpr (hn::MaxLanes(D()) == 4) {
    const hn::CappedTag<std::uint32_t, 1> one;
    const hn::CappedTag<std::uint32_t, 2> two;
    const auto at = [&](int i) HWY_ATTR {
      return hn::LoadU(one, reinterpret_cast<const std::uint32_t*>(base + offsets[i]));
    };
    return hn::Combine(d, hn::Combine(two, at(3), at(2)), hn::Combine(two, at(1), at(0)));
  } else {
    const hn::Half<D> half;
    return hn::Combine(d, Fetch(half, base, offsets + hn::MaxLanes(half)), Fetch(half, base, offsets));
  }
}

// The outputs of `groups` groups from the given one on.
template <int inputs, int groups, bool cellNumbers>
HWY_NOINLINE void InterpolateGroups(const md_tetrab& table, Block& block, std::size_t count, int group) {
  const Lanes d;
  const hn::Repartition<std::uint16_t, Lanes> d16;
  const hn::Repartition<std::uint8_t, Lanes> d8;
  const Vector low24 = hn::Set(d, 0xFFFFFF), even = hn::Set(d, 0xFF00FF);
  // Copies the weight of a key, its highest byte, into both 16-bit halves.
  alignas(16) static constexpr std::uint8_t kWeight[16] = {3,  128, 3,  128, 7,  128, 7,  128,
                                                           11, 128, 11, 128, 15, 128, 15, 128};
  const auto weightBytes = hn::LoadDup128(d8, kWeight);

  const std::uint8_t* vertices = table.vertices.data() + 4 * group;
  const Vector vertexSize = hn::Set(d, table.outputs);
  Vector steps[inputs];
  std::uint32_t step = cellNumbers ? 1 : table.outputs;
  for (int i = inputs - 1; i >= 0; --i, step *= table.points) steps[i] = hn::Set(d, step);

  HWY_ALIGN std::uint32_t offsets[inputs + 1][kLanes];
  for (std::size_t p = 0; p < count; p += kLanes) {
    Vector keys[inputs], offset = hn::Zero(d);  // a key is weight << 24 | step
    for (int i = 0; i < inputs; ++i) {
      const Vector entry = hn::Load(d, block.entries[i] + p), place = hn::And(entry, low24);
      offset = hn::Add(offset, cellNumbers ? hn::Mul(place, steps[i]) : place);
      keys[i] = hn::Or(hn::AndNot(low24, entry), steps[i]);
    }
    SortFalling(keys, std::make_index_sequence<kSortingNetwork<inputs>.size()>());
    for (int k = 0; k <= inputs; ++k) {
      hn::Store(cellNumbers ? hn::Mul(offset, vertexSize) : offset, d, offsets[k]);
      if (k < inputs) offset = hn::Add(offset, hn::And(keys[k], low24));
    }
    // Without this GCC takes the offsets out of the vectors again, which is slower than loading them.
    asm volatile("" ::: "memory");

    for (int g = 0; g < groups; ++g) {
      Vector corner = Fetch(d, vertices + 4 * g, offsets[0]);
      auto even0 = hn::BitCast(d16, hn::And(corner, even)),
           odd0 = hn::ShiftRight<8>(hn::BitCast(d16, corner));
      auto evenSum = hn::Add(hn::Sub(hn::ShiftLeft<8>(even0), even0), hn::Set(d16, 128));  // 255 even0 + 128
      auto oddSum = hn::Add(hn::Sub(hn::ShiftLeft<8>(odd0), odd0), hn::Set(d16, 128));
      for (int k = 0; k < inputs; ++k) {
        corner = Fetch(d, vertices + 4 * g, offsets[k + 1]);
        const auto weight = hn::BitCast(d16, hn::TableLookupBytes(hn::BitCast(d8, keys[k]), weightBytes));
        const auto even1 = hn::BitCast(d16, hn::And(corner, even));
        const auto odd1 = hn::ShiftRight<8>(hn::BitCast(d16, corner));
        // Differences wrap around, their sum comes out right.
        evenSum = hn::Add(evenSum, hn::Mul(weight, hn::Sub(even1, even0)));
        oddSum = hn::Add(oddSum, hn::Mul(weight, hn::Sub(odd1, odd0)));
        even0 = even1, odd0 = odd1;
      }
      evenSum = hn::ShiftRight<8>(hn::Add(evenSum, hn::ShiftRight<8>(evenSum)));
      oddSum = hn::Add(oddSum, hn::ShiftRight<8>(oddSum));
      hn::Store(hn::Or(hn::BitCast(d, evenSum), hn::AndNot(even, hn::BitCast(d, oddSum))), d,
                block.outputs[group + g] + p);
    }
  }
}

template <int inputs>
void InterpolateInputs(const md_tetrab& table, Block& block, std::size_t count) {
  const int groups = (table.outputs + 3) / 4;
  for (int group = 0; group < groups; group += 2) {
    const bool pair = group + 1 < groups;
    if (table.HasCellNumbers())
      (pair ? InterpolateGroups<inputs, 2, true> : InterpolateGroups<inputs, 1, true>)(table, block, count,
                                                                                       group);
    else
      (pair ? InterpolateGroups<inputs, 2, false> : InterpolateGroups<inputs, 1, false>)(table, block, count,
                                                                                         group);
  }
}

void Interpolate(const md_tetrab& table, Block& block, std::size_t count) {
  if (!HasKernel(table)) return InterpolatePlainly(table, block, count);
  constexpr decltype(&InterpolateInputs<1>) byInputs[] = {
      InterpolateInputs<1>, InterpolateInputs<2>, InterpolateInputs<3>, InterpolateInputs<4>,
      InterpolateInputs<5>, InterpolateInputs<6>, InterpolateInputs<7>, InterpolateInputs<8>};
  byInputs[table.inputs - 1](table, block, count);
}

// Byte j of every pixel goes to plane j, unless that is null.
void SplitPlanes(const std::uint32_t* pixels, std::uint8_t* const* planes, std::size_t count) {
  const hn::Repartition<std::uint8_t, Lanes> d;
  std::size_t p = 0;
  for (; p + hn::Lanes(d) <= count; p += hn::Lanes(d)) {
    hn::Vec<decltype(d)> bytes[4];
    hn::LoadInterleaved4(d, reinterpret_cast<const std::uint8_t*>(pixels + p), bytes[0], bytes[1], bytes[2],
                         bytes[3]);
    for (int j = 0; j < 4; ++j)
      if (planes[j]) hn::StoreU(bytes[j], d, planes[j] + p);
  }
  for (int j = 0; j < 4; ++j)
    for (std::size_t rest = p; planes[j] && rest < count; ++rest) planes[j][rest] = pixels[rest] >> 8 * j;
}

#endif

}  // namespace HWY_NAMESPACE
}  // namespace
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace {

HWY_EXPORT(Interpolate);
HWY_EXPORT(SplitPlanes);

// Whether the planes are the neighbouring bytes of packed pixels.
template <class Byte>
bool ArePacked(Byte* const* planes, int count) {
  for (int i = 1; i < count; ++i)
    if (planes[i] != planes[0] + i) return false;
  return planes[0];
}

bool AreAllEqual(const std::uint8_t* const* in, std::ptrdiff_t step, int inputs, std::size_t count) {
  const std::ptrdiff_t last = (count - 1) * step;
  for (int i = 0; i < inputs; ++i)
    if (in[i][0] != in[i][last]) return false;
  if (step == inputs && ArePacked(in, inputs)) return std::memcmp(in[0], in[0] + step, last) == 0;
  for (int i = 0; i < inputs; ++i) {
    if (step == 1 && std::memcmp(in[i], in[i] + 1, last) != 0) return false;
    for (std::size_t p = 1; step != 1 && p < count; ++p)
      if (in[i][0] != in[i][p * step]) return false;
  }
  return true;
}

void LookUp(const md_tetrab& table, const std::uint8_t* const* in, std::ptrdiff_t step, std::size_t count,
            Block& block) {
  for (int i = 0; i < table.inputs; ++i) {
    const std::uint32_t* const entries = table.entries[i].data();
    const std::uint8_t* const plane = in[i];
    std::uint32_t* const found = block.entries[i];
    for (std::size_t p = 0; p < count; ++p) found[p] = entries[plane[p * step]];
    // The kernels read whole vectors.
    std::fill(found + count, found + std::min(kBlock, count + 64), 0);
  }
}

void PassCurves(const md_tetrab& table, Block& block, std::size_t count) {
  for (std::size_t j = 0; j < table.outputCurves.size(); ++j) {
    const std::uint8_t* const curve = table.outputCurves[j].data();
    std::uint8_t* const bytes = reinterpret_cast<std::uint8_t*>(block.outputs[j / 4]) + j % 4;
    for (std::size_t p = 0; p < count; ++p) bytes[4 * p] = curve[bytes[4 * p]];
  }
}

template <class Wanted>
void WriteBytes(const Block& block, int j, std::uint8_t* plane, std::ptrdiff_t step, std::size_t count,
                Wanted wanted) {
  const std::uint8_t* const bytes = reinterpret_cast<const std::uint8_t*>(block.outputs[j / 4]) + j % 4;
  for (std::size_t p = 0; p < count; ++p)
    if (wanted(p)) plane[p * step] = bytes[4 * p];
}

void Write(const Block& block, int outputs, std::uint8_t* const* out, std::ptrdiff_t step,
           std::size_t count) {
  if (step == 4 && outputs == 4 && ArePacked(out, 4)) {
    std::memcpy(out[0], block.outputs[0], 4 * count);
    return;
  }
  for (int first = 0; first < outputs; first += 4) {
    std::uint8_t* planes[4] = {};
    std::copy(out + first, out + std::min(first + 4, outputs), planes);
    if (step == 1) {
      HWY_DYNAMIC_DISPATCH(SplitPlanes)(block.outputs[first / 4], planes, count);
      continue;
    }
    for (int j = 0; j < 4; ++j)
      if (planes[j]) WriteBytes(block, first + j, planes[j], step, count, [](std::size_t) { return true; });
  }
}

}  // namespace

void md_tetrab_interp(const md_tetrab& table, const std::uint8_t* const* in, std::ptrdiff_t inStep,
                      std::uint8_t* const* out, std::ptrdiff_t outStep, std::size_t count,
                      const std::uint8_t* hints, double tolerance) {
  Block block;
  const std::uint8_t* inputs[32];
  std::uint8_t* outputs[64];
  std::copy_n(in, table.inputs, inputs);
  std::copy_n(out, table.outputs, outputs);

  for (std::size_t size; count; count -= size) {
    size = std::min(count, kBlock);
    const bool flat = AreAllEqual(inputs, inStep, table.inputs, size);
    const std::size_t different = flat ? 1 : size;
    LookUp(table, inputs, inStep, different, block);
    HWY_DYNAMIC_DISPATCH(Interpolate)(table, block, different);
    PassCurves(table, block, different);
    if (flat)
      for (int j = 0; j < table.outputs; j += 4)
        std::fill_n(block.outputs[j / 4], size, block.outputs[j / 4][0]);

    if (hints) {
      for (int j = 0; j < table.outputs; ++j)
        if (outputs[j])
          WriteBytes(block, j, outputs[j], outStep, size,
                     [&](std::size_t p) { return hints[p] > tolerance; });
      hints += size;
    } else {
      Write(block, table.outputs, outputs, outStep, size);
    }
    for (int i = 0; i < table.inputs; ++i) inputs[i] += size * inStep;
    for (int j = 0; j < table.outputs; ++j)
      if (outputs[j]) outputs[j] += size * outStep;
  }
}
#endif
