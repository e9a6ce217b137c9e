/*
 * Converts pixels through a table in blocks of up to 256, with kernels that are compiled for
 * several instruction sets and chosen at run time. Two of the md_tetrab_interp functions run
 * through Convert, which reduces a block of one colour to a single pixel; the third starts from
 * places on the grid. The kernels pass their results on in a Block on the stack, so positions have
 * to be there before corners, and corners before sums. Where a table has expanded pairs, one
 * look-up replaces these steps and the output curves. The table itself is only read.
 */
#include <algorithm>
#include <cstring>
#include <functional>

#include "platform/numeric/tetrab.h"

// The kernels keep vectors in arrays, which those of variable length do not allow.
#define HWY_DISABLED_TARGETS (HWY_SVE | HWY_SVE2 | HWY_SVE_256 | HWY_SVE2_128 | HWY_RVV)
#undef HWY_TARGET_INCLUDE
// The path has to lead back to this very file, so it changes when the file is moved or renamed.
// What stands under TQOR_TETRAB_ONCE is compiled in the first pass alone and is shared by the
// targets.
#define HWY_TARGET_INCLUDE "platform/numeric/tetrab_simd.cpp"
#include "hwy/foreach_target.h"
// After foreach_target.h, which includes this file once for every instruction set.
#include "hwy/highway.h"
// After highway.h.
#include "platform/numeric/sort_falling-inl.h"

#ifndef TQOR_TETRAB_ONCE
#define TQOR_TETRAB_ONCE
namespace {

// Kernels round a count up to whole vectors. As 256 is a multiple of 16, 32 and 64 bytes, they
// still end inside the rows of a block, and their aligned loads and stores stay aligned.
constexpr std::size_t kBlock = 256;

// Pixels on their way through a table: FindPositions places them on the grid, FindCorners finds the vertices
// around them, SumCorners mixes these, PassCurves and WriteGroup finish the outputs. Each step fills its rows
// for the whole block before the next one begins, which keeps the processor busier than taking a few pixels
// all the way.
struct Block {
  bool isWanted[16];                                // each group of four outputs
  alignas(64) std::uint8_t bytes[4][kBlock];        // of each input, where pixels are packed
  alignas(64) std::uint16_t positions[32][kBlock];  // of each input, as the table holds them
  // Nine rows hold the corners of up to eight inputs. Tables with more inputs go through
  // InterpolatePlainly, which does not use them.
  alignas(64) std::uint32_t offsets[9][kBlock];     // of each corner, in bytes from the first vertex
  // The shares of a pixel add up to 255. Being there twice, one 32-bit share multiplies two bytes
  // of a vertex at once, as two 16-bit lanes.
  alignas(64) std::uint32_t shares[9][kBlock];      // of each corner in 255, in both 16-bit halves
  alignas(64) std::uint32_t outputs[16][kBlock];    // of each group of four, one byte for each
  alignas(64) std::uint32_t missing[kBlock];        // not 0 where a pixel has a share in an unmade vertex
  // hasMissing is only a hint that a search of the row above may find something. It may be true
  // where no pixel is concerned, which costs time but tells nothing wrong.
  bool looksForMissing = false, hasMissing;
};

// In vertices, to the next point on the first input.
std::size_t LargestStep(const md_tetrab& table) {
  // This is K to the power of inputs - 1: 289 for three inputs of 17 points, and 1 for a single
  // input, where the loop does not run.
  std::size_t vertices = 1;
  for (int i = 1; i < table.inputs; ++i) vertices *= table.points;
  return vertices;
}

// Whether the planes are neighbouring bytes.
template <class Byte>
bool AreNeighbours(Byte* const* planes, int count) {
  // A null plane is never a neighbour, so after a true result whole pixels can be copied without
  // testing the planes one by one.
  for (int i = 0; i < count; ++i)
    if (!planes[i] || planes[i] != planes[0] + i) return false;
  return true;
}

// The step may be 0 or negative, so the plane is only read at the places of the pixels themselves
// and never as a run of bytes.
void LookUpPositions(const std::array<std::uint16_t, 256>& positions, const std::uint8_t* plane,
                     std::ptrdiff_t step, std::size_t count, std::uint16_t* found) {
  std::size_t p = 0;
  // Four at a time, which takes two thirds of the time: compilers do not unroll this loop by themselves.
  for (; p + 4 <= count; p += 4, plane += 4 * step) {
    const std::uint16_t four[] = {positions[plane[0]], positions[plane[step]], positions[plane[2 * step]],
                                  positions[plane[3 * step]]};
    std::copy_n(four, 4, found + p);
  }
  for (; p < count; ++p, plane += step) found[p] = positions[*plane];
}

// The mark has four equal bytes, so the byte order does not matter. Of a vertex with more outputs
// only the first four are compared, of one with fewer only those it has.
bool IsUnmade(const std::uint8_t* vertex, std::size_t outputs) {
  return std::memcmp(vertex, &kUnmadeVertex, std::min(outputs, sizeof kUnmadeVertex)) == 0;
}

// One pixel after the other, for any table.
void InterpolatePlainly(const md_tetrab& table, std::size_t count, Block& block) {
  // How far a pixel lies into its cell on one input, in 255ths, and the bytes to the next grid
  // point on that input.
  struct Side {
    unsigned weight;
    std::size_t step;
  };
  for (std::size_t p = 0; p < count; ++p) {
    // One for each of up to 32 inputs, and one that ends the list.
    Side sides[33];
    const std::uint8_t* corner = table.vertices.data();
    std::size_t step = table.outputs;
    // The last input moves fastest and so comes first, with a step of one vertex. Each input
    // before it has a step K times as large.
    for (int i = table.inputs - 1; i >= 0; --i, step *= table.points) {
      const unsigned position = block.positions[i][p];
      const unsigned cell = md_tetrab::CellOf(position);
      // A position on a grid point belongs to the cell before it, with weight 255: 510 is cell 1,
      // not cell 2. So the cell is at most K - 2, and one more step on any input still leads to a
      // vertex of the table.
      corner += cell * step;
      sides[i] = {position - 255 * cell, step};
    }
    // Walking from the lowest corner along the inputs by falling weight keeps the shares from
    // becoming negative. The order of equal weights does not matter, as the corner between them
    // gets a share of 0.
    std::sort(sides, sides + table.inputs, [](const Side& a, const Side& b) { return a.weight > b.weight; });
    // With this end the last corner gets the smallest weight as its share, and the step behind it
    // leads nowhere.
    sides[table.inputs] = {0, 0};

    unsigned sums[64], before = 255;
    // 128 is the half that rounds the division by 255 below to the nearest byte.
    std::fill_n(sums, table.outputs, 128);
    block.missing[p] = 0;
    block.hasMissing = true;
    for (int k = 0; k <= table.inputs; ++k) {
      // Weights of 200 and 50, for example, give the three corners shares of 55, 150 and 50,
      // together 255.
      const unsigned share = before - sides[k].weight;
      // A corner without a share cannot change the pixel, so it does not count as missing even if
      // it is unmade.
      if (share > 0 && IsUnmade(corner, table.outputs)) block.missing[p] = share;
      for (int j = 0; share && j < table.outputs; ++j) sums[j] += share * corner[j];
      corner += sides[k].step;
      before = sides[k].weight;
    }
    // This divides by 255 exactly for such sums. A pixel on a vertex of 200 has 255 * 200 + 128 =
    // 51128; adding 51128 >> 8 = 199 gives 51327, and the upper byte of that is 200 again.
    for (int j = 0; j < table.outputs; ++j)
      reinterpret_cast<std::uint8_t*>(&block.outputs[j / 4][p])[j % 4] = (sums[j] + (sums[j] >> 8)) >> 8;
  }
}

template <int bytes>
void WriteNeighbours(const std::uint8_t* pixels, std::uint8_t* plane, std::ptrdiff_t step,
                     std::ptrdiff_t first, std::ptrdiff_t end) {
  // A constant size lets the copy become one or two plain moves. The pixels are always four bytes
  // apart, the step only applies to the plane.
  for (std::ptrdiff_t p = first; p < end; ++p) std::memcpy(plane + p * step, pixels + 4 * p, bytes);
}

// Byte j of the pixels from first to end goes to plane j, unless that is null.
void WriteBytes(const std::uint32_t* pixels, std::uint8_t* const* planes, std::ptrdiff_t step,
                std::ptrdiff_t first, std::ptrdiff_t end) {
  const auto bytes = reinterpret_cast<const std::uint8_t*>(pixels);
  if (AreNeighbours(planes, 4)) return WriteNeighbours<4>(bytes, planes[0], step, first, end);
  int j = 0;
  // Three neighbours take one copy for each pixel, and the loop below then only has the fourth
  // plane left, which may be null.
  if (AreNeighbours(planes, 3)) WriteNeighbours<3>(bytes, planes[0], step, first, end), j = 3;
  for (; j < 4; ++j)
    if (planes[j]) WriteNeighbours<1>(bytes + j, planes[j], step, first, end);
}

}  // namespace
#endif

HWY_BEFORE_NAMESPACE();
namespace {
namespace HWY_NAMESPACE {

#if HWY_TARGET == HWY_SCALAR

void LookUpPairs(const md_tetrab& table, int group, const std::uint8_t* const* in, std::ptrdiff_t step,
                 std::size_t count, std::uint32_t* found) {
  const std::uint32_t* const pairs = table.GetPairs(group);
  for (std::ptrdiff_t p = 0; p < static_cast<std::ptrdiff_t>(count); ++p)
    found[p] = pairs[in[0][p * step] + (table.inputs == 2 ? 256 * in[1][p * step] : 0)];
}

// Interpolate, InterpolatePlaced and WriteGroup need the same signatures in this branch and in the
// one with vectors, because the exports at the end name them for whatever target is compiled.
void InterpolatePlaced(const md_tetrab& table, std::size_t count, Block& block) {
  InterpolatePlainly(table, count, block);
}

void Interpolate(const md_tetrab& table, const std::uint8_t* const* in, std::ptrdiff_t step,
                 std::size_t count, Block& block) {
  for (int group = 0; !table.pairs.empty() && 4 * group < table.outputs; ++group)
    if (block.isWanted[group]) LookUpPairs(table, group, in, step, count, block.outputs[group]);
  if (!table.pairs.empty()) return;
  for (int i = 0; i < table.inputs; ++i)
    LookUpPositions(table.positions[i], in[i], step, count, block.positions[i]);
  InterpolatePlaced(table, count, block);
}

void WriteGroup(const std::uint32_t* pixels, std::uint8_t* const* planes, std::ptrdiff_t step,
                std::ptrdiff_t count) {
  WriteBytes(pixels, planes, step, 0, count);
}

#else

namespace hn = hwy::HWY_NAMESPACE;

using Lanes = hn::ScalableTag<std::uint32_t>;
using Vector = hn::Vec<Lanes>;
// A constant, as arrays and loop steps depend on it.
constexpr std::size_t kLanes = hn::MaxLanes(Lanes());

// Separates packed pixels of three or four bytes.
void SeparatePixels(const std::uint8_t* pixels, int inputs, std::size_t count,
                    std::uint8_t (*planes)[kBlock]) {
  // Reads and writes whole vectors, so up to a vector of pixels behind the count is touched. The
  // caller provides room for that in both places.
  const hn::Repartition<std::uint8_t, Lanes> d;
  for (std::size_t p = 0; p < count; p += hn::Lanes(d)) {
    hn::Vec<decltype(d)> first, second, third, fourth;
    if (inputs == 4) {
      hn::LoadInterleaved4(d, pixels + 4 * p, first, second, third, fourth);
      hn::Store(fourth, d, planes[3] + p);
    } else {
      hn::LoadInterleaved3(d, pixels + 3 * p, first, second, third);
    }
    hn::Store(first, d, planes[0] + p);
    hn::Store(second, d, planes[1] + p);
    hn::Store(third, d, planes[2] + p);
  }
}

// md_tetrab::CellOf for vectors.
template <class V>
HWY_INLINE V CellsOf(V positions) {
  // The upper half of a 16-bit product is the shift by 16 in CellOf.
  return hn::MulHigh(positions, hn::Set(hn::DFromV<V>(), 257));
}

// What LookUpPositions finds, several times faster.
void ComputePositions(const md_tetrab::Cells& cells, const std::uint8_t* bytes, std::size_t count,
                      std::uint16_t* positions) {
  const hn::ScalableTag<std::uint16_t> d;
  const hn::Repartition<std::uint8_t, decltype(d)> d8;
  const hn::Rebind<std::uint8_t, decltype(d)> halfOf8;
  const auto set = [d](int value) HWY_ATTR { return hn::Set(d, static_cast<std::uint16_t>(value)); };
  const auto byteAt = [&](std::size_t p) HWY_ATTR {
    return hn::PromoteTo(d, hn::Xor(hn::LoadU(halfOf8, bytes + p), hn::Set(halfOf8, cells.flip)));
  };
  if (cells.slope > 0) {
    // With a slope of 17, where cells are 15 bytes wide, byte 20 gives 340: cell 1 and weight 85,
    // a third of the way.
    for (std::size_t p = 0; p < count; p += hn::Lanes(d))
      hn::Store(hn::Mul(byteAt(p), set(cells.slope)), d, positions + p);
    return;
  }
  const auto lookUp = [d, d8](const md_tetrab::Cells::Each& table, auto index) HWY_ATTR {
    // The index is in the lower byte of a lane. The 0x80 in the upper byte makes the look-up give
    // 0 there, so the result is a 16-bit number without a mask.
    const auto indices = hn::BitCast(d8, hn::Or(index, hn::Set(d, 0x8000)));
    return hn::BitCast(d, hn::TableLookupBytesOr0(hn::LoadDup128(d8, table.data()), indices));
  };
  for (std::size_t p = 0; p < count; p += hn::Lanes(d)) {
    const auto byte = byteAt(p), span = hn::ShiftRight<4>(byte);
    // Where the byte is above the end, the difference wraps around and its highest bit is set. A
    // single comparison is enough because no more than one cell may end within 16 bytes, which
    // areWide has to guarantee.
    const auto isNext = hn::ShiftRight<15>(hn::Sub(lookUp(cells.ends, span), byte));  // 0 or 1
    const auto cell = hn::Add(lookUp(cells.atSpan, span), isNext);
    const auto distance = hn::Sub(byte, lookUp(cells.starts, cell));
    const auto part = hn::Or(lookUp(cells.partLow, cell), hn::ShiftLeft<8>(lookUp(cells.partHigh, cell)));
    // Doubling first keeps one more bit, which then rounds. With 12.75 for each byte, part is
    // 49152 and distance 3 gives 6 * 49152 >> 16 = 4, then (4 + 1) >> 1 = 2. With 3 * 12 the
    // weight is 38, for 38.25.
    const auto parts = hn::ShiftRight<1>(hn::Add(hn::MulHigh(hn::Add(distance, distance), part), set(1)));
    const auto weight = hn::Add(hn::Mul(distance, lookUp(cells.whole, cell)), parts);
    hn::Store(hn::Add(hn::Mul(cell, set(255)), weight), d, positions + p);
  }
}

void FindPositions(const md_tetrab& table, const std::uint8_t* const* in, std::ptrdiff_t step,
                   std::size_t count, Block& block) {
  const int inputs = table.inputs;
  // Whole vectors are read: the last pixels are copied to where there is room behind them.
  std::uint8_t copy[4 * kBlock];
  // A full block ends at a vector's end, so it is read in place. The copy has room for 256 packed
  // pixels of four bytes, and is used again for each input, which is done with before the next one
  // is copied.
  const auto withRoom = [&](const std::uint8_t* bytes, std::size_t size) {
    return count == kBlock ? bytes : static_cast<const std::uint8_t*>(std::memcpy(copy, bytes, size));
  };
  const bool isMany = count >= 32;  // a few are looked up sooner
  const bool packed = isMany && (inputs == 3 || inputs == 4) && step == inputs && AreNeighbours(in, inputs);
  if (packed) SeparatePixels(withRoom(in[0], inputs * count), inputs, count, block.bytes);
  for (int i = 0; i < inputs; ++i) {
    const auto& cells = table.cells[i];
    std::uint16_t* const positions = block.positions[i];
    // Inputs are decided one by one: those whose curve or cells do not suit the computation are
    // looked up, also from packed pixels, with their step.
    if ((packed || (isMany && step == 1)) && (cells.slope > 0 || cells.areWide)) {
      ComputePositions(cells, packed ? block.bytes[i] : withRoom(in[i], count), count, positions);
    } else {
      LookUpPositions(table.positions[i], in[i], step, count, positions);
      // FindCorners and SumCorners take whole vectors and read vertices for the lanes behind the
      // count, too. Position 0 keeps those reads inside the table. Computed positions need no such
      // filling, as any byte gives a place on the grid.
      std::fill(positions + count, positions + std::min(kBlock, count + kLanes), 0);
    }
  }
}

// Finds the corners around every pixel and their shares in it.
template <int inputs>
void FindCorners(const md_tetrab& table, std::size_t count, Block& block) {
  const Lanes d;
  const hn::Repartition<std::uint16_t, Lanes> d16;
  const hn::Repartition<std::uint8_t, Lanes> d8;
  const hn::Rebind<std::uint16_t, Lanes> positions;
  // Copies the highest byte of a lane into both its halves.
  alignas(16) static constexpr std::uint8_t kHighest[16] = {3,  128, 3,  128, 7,  128, 7,  128,
                                                            11, 128, 11, 128, 15, 128, 15, 128};
  const auto highest = hn::LoadDup128(d8, kHighest);
  const Vector low24 = hn::Set(d, 0xFFFFFF);

  // A key is weight << 24 | step. Steps are in bytes, or in vertices where 24 bits do not hold the bytes.
  const bool inBytes = LargestStep(table) * table.outputs < 1 << 24;
  // The offset of a corner in the end is the sum of the steps taken to it, so weight and step have
  // to travel together through the sort. One 32-bit key does that.
  Vector steps[inputs];
  std::uint32_t step = inBytes ? table.outputs : 1;
  for (int i = inputs - 1; i >= 0; --i, step *= table.points) steps[i] = hn::Set(d, step);

  for (std::size_t p = 0; p < count; p += kLanes) {
    Vector keys[inputs], offset = hn::Zero(d);
    for (int i = 0; i < inputs; ++i) {
      const auto position = hn::BitCast(d16, hn::PromoteTo(d, hn::Load(positions, block.positions[i] + p)));
      const auto cell = CellsOf(position);
      // Since -255 and 1 are the same modulo 256, adding the cell leaves the weight in the lower
      // byte: position 340 in cell 1 gives 341, which is 256 + 85. The shift by 24 below drops the
      // rest.
      const auto weight = hn::Add(position, cell);  // position - 255 cell, in the lower byte
      offset = hn::Add(offset, hn::Mul(hn::BitCast(d, cell), steps[i]));
      keys[i] = hn::Or(hn::ShiftLeft<24>(hn::BitCast(d, weight)), steps[i]);
    }
    // The weight is in the highest byte and so decides the order. Among equal weights the larger
    // step comes first, which changes nothing in the result.
    SortFalling(keys);

    // 255 in both halves. The weights fall, so neither half ever borrows from the other in the
    // subtractions below.
    Vector before = hn::Set(d, 0xFF00FF);
    for (int k = 0; k < inputs; ++k) {
      const Vector weight = hn::BitCast(d, hn::TableLookupBytesOr0(hn::BitCast(d8, keys[k]), highest));
      hn::Store(offset, d, block.offsets[k] + p);
      hn::Store(hn::Sub(before, weight), d, block.shares[k] + p);
      // From this corner on to the next one, along the input with the next smaller weight.
      offset = hn::Add(offset, hn::And(keys[k], low24));
      before = weight;
    }
    hn::Store(offset, d, block.offsets[inputs] + p);
    hn::Store(before, d, block.shares[inputs] + p);
  }

  // Steps were counted in vertices, so the offsets become bytes now. Lanes behind the count keep
  // their smaller numbers, which are inside the table as well.
  if (inBytes) return;
  for (int k = 0; k <= inputs; ++k)
    for (std::size_t p = 0; p < count; ++p) block.offsets[k][p] *= table.outputs;
}

// One lane from each offset, by plain loads: gathers are slower. Offsets are read in pairs, because the
// number of loads sets the speed of the whole conversion.
template <class D>
HWY_INLINE hn::Vec<D> Fetch(D d, const std::uint8_t* base, const std::uint32_t* offsets) {
  // Halves the vector until two lanes are left, which one 64-bit load of two offsets serves.
  const hn::Half<D> half;
  if constexpr (hn::MaxLanes(D()) == 2) {
    std::uint64_t pair;
    std::memcpy(&pair, offsets, sizeof pair);
    const auto at = [=](std::uint64_t offset) HWY_ATTR {
      return hn::LoadU(half, reinterpret_cast<const hn::TFromD<D>*>(base + offset));
    };
    return hn::Combine(d, at(pair >> 32), at(static_cast<std::uint32_t>(pair)));
  } else {
    // The upper half of the vector takes the later offsets, so lanes stay in the order of the
    // pixels.
    return hn::Combine(d, Fetch(half, base, offsets + hn::MaxLanes(half)), Fetch(half, base, offsets));
  }
}

// Adds up the corners for the outputs that begin here in the first vertex: a group of four, or two groups
// with lanes of 64 bits.
template <class Lane, int corners, bool looksForMissing>
void SumCorners(const md_tetrab& table, std::size_t first, std::size_t count, Block& block) {
  // The first of one or two rows of results. The second one is only written with lanes of 64 bits.
  std::uint32_t(*const outputs)[kBlock] = block.outputs + first / 4;
  constexpr bool isPair = sizeof(Lane) == 8;
  const hn::ScalableTag<Lane> d;
  const hn::Repartition<std::uint16_t, decltype(d)> d16;
  const hn::Rebind<std::uint32_t, decltype(d)> d32;
  const hn::Repartition<std::uint32_t, decltype(d)> halves;
  // With three outputs the mask is 0xFFFFFF: the fourth byte that is loaded already belongs to the
  // next vertex and must not decide whether this one is unmade.
  const std::uint32_t used = table.outputs < 4 ? (1U << 8 * table.outputs) - 1 : ~0U;
  const auto bytesOfMark = hn::Set(halves, used), mark = hn::Set(halves, kUnmadeVertex & used);
  // Bytes are multiplied in lanes of 16 bits, so the even and the odd ones are summed apart. For
  // lanes of 32 bits the cast keeps the lower half of the mask.
  const auto evenBytes = hn::Set(d, static_cast<Lane>(0xFF00FF00FF00FF));
  const auto sharesAt = [&](const std::uint32_t* shares) HWY_ATTR {
    if constexpr (isPair) {
      // Both groups of a pixel have the same share, so it is copied into the upper half of the
      // lane.
      const auto low = hn::PromoteTo(d, hn::Load(d32, shares));
      return hn::BitCast(d16, hn::Or(low, hn::ShiftLeft<32>(low)));
    } else {
      return hn::BitCast(d16, hn::Load(d, shares));
    }
  };
  auto allMissing = hn::Zero(halves);
  for (std::size_t p = 0; p < count; p += hn::Lanes(d)) {
    // The sums fit 16 bits without a sign: at most 255 * 255 + 128 = 65153, and 65407 after the
    // addition that divides by 255.
    auto even = hn::Set(d16, 128), odd = even;
    auto missing = hn::Zero(halves);
    for (int k = 0; k < corners; ++k) {
      const auto corner = Fetch(d, table.vertices.data() + first, block.offsets[k] + p);
      const auto share = sharesAt(block.shares[k] + p);
      if constexpr (looksForMissing) {
        const auto isUnmade = hn::Eq(hn::And(hn::BitCast(halves, corner), bytesOfMark), mark);
        // The share itself is the mark, so a corner with a share of 0 leaves no trace here.
        missing = hn::Or(missing, hn::IfThenElseZero(isUnmade, hn::BitCast(halves, share)));
      }
      even = hn::Add(even, hn::Mul(share, hn::BitCast(d16, hn::And(corner, evenBytes))));
      odd = hn::Add(odd, hn::Mul(share, hn::ShiftRight<8>(hn::BitCast(d16, corner))));
    }
    // A sum over 255 is (sum + sum / 256) / 256.
    even = hn::ShiftRight<8>(hn::Add(even, hn::ShiftRight<8>(even)));
    // The result is in the upper byte of each 16-bit lane, which is the place of an odd byte
    // already. So there is no shift, and the lower byte is masked away.
    odd = hn::Add(odd, hn::ShiftRight<8>(odd));
    const auto sums = hn::Or(hn::BitCast(d, even), hn::AndNot(evenBytes, hn::BitCast(d, odd)));
    if constexpr (isPair) {
      hn::Store(hn::TruncateTo(d32, sums), d32, outputs[0] + p);
      hn::Store(hn::TruncateTo(d32, hn::ShiftRight<32>(sums)), d32, outputs[1] + p);
      // Only the lower half is kept, that of the first group, which alone decides whether a vertex
      // is unmade.
      if constexpr (looksForMissing)
        hn::Store(hn::TruncateTo(d32, hn::BitCast(d, missing)), d32, block.missing + p);
    } else {
      hn::Store(sums, d, outputs[0] + p);
      if constexpr (looksForMissing) hn::Store(missing, halves, block.missing + p);
    }
    allMissing = hn::Or(allMissing, missing);
  }
  // With two groups this also sees marks in the second one, and it sees the lanes behind the
  // count. TellMissing therefore still looks at the single pixels.
  if constexpr (looksForMissing)
    block.hasMissing = !hn::AllTrue(halves, hn::Eq(allMissing, hn::Zero(halves)));
}

template <int inputs>
void InterpolateInputs(const md_tetrab& table, std::size_t count, Block& block) {
  FindCorners<inputs>(table, count, block);
  constexpr int corners = inputs + 1;
  for (int group = 0; 4 * group < table.outputs; group += 2) {
    // Groups behind the last output are not wanted, so an odd last group is summed alone.
    const bool isPair = block.isWanted[group + 1];
    // If only the second of two groups is wanted, both are summed nevertheless, and Convert does
    // not write the first.
    if (!block.isWanted[group] && !isPair) continue;
    const auto sum =
        isPair ? SumCorners<std::uint64_t, corners, false> : SumCorners<std::uint32_t, corners, false>;
    const auto sumAndFind =
        isPair ? SumCorners<std::uint64_t, corners, true> : SumCorners<std::uint32_t, corners, true>;
    (block.looksForMissing && group == 0 ? sumAndFind : sum)(table, 4 * group, count, block);
  }
}

// What is there already for every pair of bytes, a vector at a time.
void LookUpPairs(const md_tetrab& table, int group, const std::uint8_t* const* in, std::ptrdiff_t step,
                 std::size_t count, Block& block) {
  const Lanes d;
  const hn::Repartition<std::uint8_t, Lanes> d8;
  const hn::Rebind<std::uint8_t, Lanes> quarter;
  alignas(64) static constexpr std::uint8_t kNone[kBlock] = {};
  // Without a second input the zeros select the first 256 entries, which are all there are.
  const std::uint8_t* planes[] = {in[0], kNone};
  for (int i = 0; i < table.inputs; ++i) {
    planes[i] = in[i];
    // A full block of neighbouring bytes is read where it is. Other pixels are gathered or copied
    // into the block first.
    if (step == 1 && count == kBlock) continue;
    // Whole vectors are read here.
    std::uint8_t* const bytes = block.bytes[i];
    if (step == 1)
      std::memcpy(bytes, in[i], count);
    else
      for (std::size_t p = 0; p < count; ++p) bytes[p] = in[i][static_cast<std::ptrdiff_t>(p) * step];
    // Repeating the last byte keeps the look-ups inside the pairs and lets the last vector still
    // pass as one colour. It needs a count of at least 1.
    std::fill(bytes + count, bytes + std::min(kBlock, count + hn::Lanes(d8)), bytes[count - 1]);
    planes[i] = bytes;
  }

  const std::uint32_t* const pairs = table.GetPairs(group);
  std::uint32_t *const offsets = block.offsets[0], *const found = block.outputs[group];
  for (std::size_t p = 0; p < count; p += hn::Lanes(d8)) {
    const std::uint8_t *const first = planes[0] + p, *const second = planes[1] + p;
    // Runs of one colour are common in images, and a vector of them takes a single look-up instead
    // of one for each pixel.
    const auto isFirst = hn::Eq(hn::LoadU(d8, first), hn::Set(d8, *first)),
               isSecond = hn::Eq(hn::LoadU(d8, second), hn::Set(d8, *second));
    if (hn::AllTrue(d8, hn::And(isFirst, isSecond))) {
      std::fill_n(found + p, hn::Lanes(d8), pairs[*first + 256 * *second]);
      continue;
    }
    for (std::size_t i = 0; i < hn::Lanes(d8); i += kLanes) {
      const Vector row = hn::ShiftLeft<8>(hn::PromoteTo(d, hn::LoadU(quarter, second + i)));
      const Vector pair = hn::Add(row, hn::PromoteTo(d, hn::LoadU(quarter, first + i)));
      // An entry has four bytes, and Fetch wants offsets in bytes.
      hn::Store(hn::ShiftLeft<2>(pair), d, offsets + i);
    }
    for (std::size_t i = 0; i < hn::Lanes(d8); i += kLanes)
      hn::Store(Fetch(d, reinterpret_cast<const std::uint8_t*>(pairs), offsets + i), d, found + p + i);
  }
}

// Of pixels whose positions are in the block, and zeros behind them.
void InterpolatePlaced(const md_tetrab& table, std::size_t count, Block& block) {
  // A key leaves 24 bits for the step. Eight inputs of 11 points have a largest step of 11^7 =
  // 19487171 vertices, which is more than 2^24, and so go the plain way.
  const bool fitsKeys = LargestStep(table) < 1 << 24;
  if (table.inputs > 8 || !fitsKeys) return InterpolatePlainly(table, count, block);
  constexpr decltype(&InterpolateInputs<1>) byInputs[] = {
      InterpolateInputs<1>, InterpolateInputs<2>, InterpolateInputs<3>, InterpolateInputs<4>,
      InterpolateInputs<5>, InterpolateInputs<6>, InterpolateInputs<7>, InterpolateInputs<8>};
  // The number of inputs becomes a constant here, so the loops over inputs and corners have fixed
  // lengths.
  byInputs[table.inputs - 1](table, count, block);
}

void Interpolate(const md_tetrab& table, const std::uint8_t* const* in, std::ptrdiff_t step,
                 std::size_t count, Block& block) {
  // Pairs already contain the curves of inputs and outputs, so neither positions nor corners are
  // needed.
  if (!table.pairs.empty()) {
    for (int group = 0; 4 * group < table.outputs; ++group)
      if (block.isWanted[group]) LookUpPairs(table, group, in, step, count, block);
    return;
  }
  FindPositions(table, in, step, count, block);
  InterpolatePlaced(table, count, block);
}

void WriteGroup(const std::uint32_t* pixels, std::uint8_t* const* planes, std::ptrdiff_t step,
                std::ptrdiff_t count) {
  if (step == 4 && AreNeighbours(planes, 4)) {
    // The pixels are stored in just this form, so the block is copied as it is. This needs four
    // real planes: with three, the copy would overwrite the byte between the pixels.
    std::memcpy(planes[0], pixels, 4 * count);
    return;
  }
  const hn::Repartition<std::uint8_t, Lanes> d;
  constexpr std::ptrdiff_t atOnce = hn::MaxLanes(d);
  std::ptrdiff_t p = 0;
  // Only whole vectors inside the count are written, because planes have no room behind their last
  // pixel. WriteBytes does the rest, and any other step from the start.
  for (; step == 1 && p + atOnce <= count; p += atOnce) {
    hn::Vec<decltype(d)> bytes[4];
    hn::LoadInterleaved4(d, reinterpret_cast<const std::uint8_t*>(pixels + p), bytes[0], bytes[1], bytes[2],
                         bytes[3]);
    for (int j = 0; j < 4; ++j)
      if (planes[j]) hn::StoreU(bytes[j], d, planes[j] + p);
  }
  WriteBytes(pixels, planes, step, p, count);
}

#endif

}  // namespace HWY_NAMESPACE
}  // namespace
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace {

// These make a table with one entry for each target, from which HWY_DYNAMIC_DISPATCH takes the one
// for the processor at hand.
HWY_EXPORT(Interpolate);
HWY_EXPORT(InterpolatePlaced);
HWY_EXPORT(WriteGroup);

// Comparing the first pixel with the last one rejects most mixed blocks at once. Then neighbouring
// bytes are compared with themselves one pixel further on: if each equals its successor, all are
// equal. The count must be at least 1.
bool AreAllEqual(const std::uint8_t* const* in, std::ptrdiff_t step, int inputs, std::ptrdiff_t count) {
  const std::ptrdiff_t last = (count - 1) * step;
  for (int i = 0; i < inputs; ++i)
    if (in[i][0] != in[i][last]) return false;
  if (step == inputs && AreNeighbours(in, inputs)) return std::memcmp(in[0], in[0] + step, last) == 0;
  for (int i = 0; i < inputs; ++i) {
    if (step == 1 && std::memcmp(in[i], in[i] + 1, last) != 0) return false;
    for (std::ptrdiff_t p = 1; step != 1 && p < count; ++p)
      if (in[i][0] != in[i][p * step]) return false;
  }
  return true;
}

// Tables take precedence over the flip. Each of the four has its entries in another byte, so the
// sum never carries from one output into the next.
void PassCurves(const md_tetrab::OutputCurves& curves, std::size_t count, std::uint32_t* pixels) {
  const auto& [flip, shifted] = curves;
  if (shifted.empty()) {
    if (flip != 0)
      for (std::size_t p = 0; p < count; ++p) pixels[p] ^= flip;
    return;
  }
  for (std::size_t p = 0; p < count; ++p) {
    const std::uint32_t bytes = pixels[p];
    pixels[p] = shifted[0][bytes & 255] + shifted[1][bytes >> 8 & 255] + shifted[2][bytes >> 16 & 255] +
                shifted[3][bytes >> 24];
  }
}

// Tells which pixels of the block, that begins with the first one, have missing vertices. A flat one has a
// single colour.
void TellMissing(const Block& block, int inputs, bool isFlat, std::size_t first, std::size_t size,
                 md_tetrab_missing& missing) {
  // For a flat block only pixel 0 was converted, so its mark and places are told for every pixel
  // of the block. The places come from the positions, which a look-up of pairs does not fill.
  for (std::size_t p = 0; block.hasMissing && p < size; ++p) {
    const std::size_t colour = isFlat ? 0 : p;
    if (block.missing[colour] == 0) continue;
    // The input curves are in these positions already. So they suit the md_tetrab_interp that
    // takes places and passes no input curves. There are four rows of places, and thus no more
    // than four inputs.
    for (int i = 0; i < inputs; ++i) missing.places[i][missing.count] = block.positions[i][colour];
    missing.pixels[missing.count++] = static_cast<std::uint32_t>(first + p);
  }
}

void Convert(const md_tetrab& table, const std::uint8_t* const* in, std::ptrdiff_t inStep,
             std::uint8_t* const* out, std::ptrdiff_t outStep, std::size_t count,
             md_tetrab_missing* missing) {
  Block block;
  std::fill_n(block.isWanted, 16, false);
  // A group is computed if any of its outputs has a plane. The null planes in it are skipped when
  // it is written.
  for (int j = 0; j < table.outputs; j += 4)
    block.isWanted[j / 4] = std::any_of(out + j, out + std::min(j + 4, table.outputs), std::identity());
  block.looksForMissing = missing;
  block.isWanted[0] |= block.looksForMissing;  // which tells them
  const std::uint8_t* inputs[32] = {};
  // Signed, as it is multiplied by steps that may be negative.
  const std::ptrdiff_t end = count;
  for (std::ptrdiff_t first = 0, size; first < end; first += size) {
    size = std::min<std::ptrdiff_t>(end - first, kBlock);
    for (int i = 0; i < table.inputs; ++i) inputs[i] = in[i] + first * inStep;

    // A flat block goes through the kernels and curves as a single pixel and is spread over the
    // block just before writing.
    const bool flat = AreAllEqual(inputs, inStep, table.inputs, size);
    const std::ptrdiff_t different = flat ? 1 : size;
    // This reads the inputs of the whole block before anything is written below, which is why an
    // output plane may be an input plane with the same step.
    HWY_DYNAMIC_DISPATCH(Interpolate)(table, inputs, inStep, different, block);
    if (missing) TellMissing(block, table.inputs, flat, first, size, *missing);

    for (int j = 0; j < table.outputs; j += 4) {
      if (!block.isWanted[j / 4]) continue;
      std::uint32_t* const pixels = block.outputs[j / 4];
      if (table.pairs.empty()) PassCurves(table.outputCurves[j / 4], different, pixels);
      if (flat) std::fill_n(pixels, size, pixels[0]);
      std::uint8_t* planes[4] = {};
      for (int k = 0; k < std::min(4, table.outputs - j); ++k)
        if (out[j + k]) planes[k] = out[j + k] + first * outStep;
      HWY_DYNAMIC_DISPATCH(WriteGroup)(pixels, planes, outStep, size);
    }
  }
}

}  // namespace

void md_tetrab_interp(const md_tetrab& table, const std::uint8_t* const* in, std::ptrdiff_t inStep,
                      std::uint8_t* const* out, std::ptrdiff_t outStep, std::size_t count) {
  Convert(table, in, inStep, out, outStep, count, nullptr);
}

void md_tetrab_interp(const md_tetrab& table, const std::uint8_t* const* in, std::ptrdiff_t inStep,
                      std::uint8_t* const* out, std::ptrdiff_t outStep, std::size_t count,
                      md_tetrab_missing& missing) {
  // The list begins anew with each call, so the caller has to use it up before the next one.
  missing.count = 0;
  Convert(table, in, inStep, out, outStep, count, &missing);
}

void md_tetrab_interp(const md_tetrab& table, const std::uint16_t* const* places, std::uint8_t* const* out,
                      std::size_t count) {
  Block block;
  std::fill_n(block.isWanted, 16, false);
  // There is no test for null planes in this function, so all outputs are computed and written, in
  // planes of neighbouring bytes.
  std::fill_n(block.isWanted, (table.outputs + 3) / 4, true);
  for (std::size_t first = 0, size; first < count; first += size) {
    size = std::min(count - first, kBlock);
    for (int i = 0; i < table.inputs; ++i)
      std::fill(std::copy_n(places[i] + first, size, block.positions[i]), std::end(block.positions[i]), 0);
    // Pairs are passed by, since they are found by bytes and know no places between them. The
    // vertices are interpolated instead, and so the output curves always follow.
    HWY_DYNAMIC_DISPATCH(InterpolatePlaced)(table, size, block);
    for (int j = 0; j < table.outputs; j += 4) {
      PassCurves(table.outputCurves[j / 4], size, block.outputs[j / 4]);
      std::uint8_t* planes[4] = {};
      for (int k = 0; k < std::min(4, table.outputs - j); ++k) planes[k] = out[j + k] + first;
      HWY_DYNAMIC_DISPATCH(WriteGroup)(block.outputs[j / 4], planes, 1, static_cast<std::ptrdiff_t>(size));
    }
  }
}
#endif
