/*
 * Tests pixels against a set of cells with two tables of bits, in the way of a Bloom filter: cells
 * that were added are found, and others seldom are. Add and Find must number and hash cells alike,
 * or added ones would be missed. Find hashes a run of pixels in vectors, drops groups of eight
 * that near_ doesn't know, and asks exact_ as well about the pixels of the others.
 */
#include <algorithm>
#include <bit>

#include "refinement/corrected_cells.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "refinement/corrected_cells_simd.cpp"
#include "hwy/foreach_target.h"
// After foreach_target.h, which includes this file once for every instruction set.
#include "hwy/highway.h"

#ifndef TQOR_CORRECTED_CELLS_ONCE
#define TQOR_CORRECTED_CELLS_ONCE
namespace {

// 52 cells on an ink, so four inks make 52^4 = 7311616 numbers, which fit 32 bits.
constexpr std::uint32_t kInks = CorrectedCells::kInks, kCells = 255 / CorrectedCells::kWidth + 1;

// An odd factor gives different numbers different hashes; cells are mixed up only where they share
// bits in the tables.
constexpr std::uint32_t Hash(std::uint32_t cell) { return cell * 0x9E3779B1; }
constexpr std::uint32_t HashAgain(std::uint32_t hash) { return hash * 0x85EBCA77; }

}  // namespace
#endif

// Compilers turn the plain loops into vectors; Highway chooses between the instruction sets.
HWY_BEFORE_NAMESPACE();
namespace {
namespace HWY_NAMESPACE {

// The cells of two inks.
void NumberCells(const std::uint8_t* HWY_RESTRICT first, const std::uint8_t* HWY_RESTRICT second,
                 std::uint8_t flip, std::size_t count, std::uint16_t* HWY_RESTRICT numbers) {
  // 4 * 205 >> 10 is 0 and 5 * 205 >> 10 is 1. The greatest product, 255 * 205 = 52275, still fits
  // 16 bits.
  constexpr int kFifth = 205, kShift = 10;  // exact for all bytes
  for (std::size_t p = 0; p < count; ++p) {
    const std::uint16_t a = (first[p] ^ flip) * kFifth, b = (second[p] ^ flip) * kFifth;
    numbers[p] = (a >> kShift) * kCells + (b >> kShift);
  }
}

void HashCells(const std::uint8_t* const* planes, std::uint8_t flip, std::size_t count,
               std::uint32_t* HWY_RESTRICT hashes) {
  std::uint16_t first[CorrectedCells::kMostPixels], second[CorrectedCells::kMostPixels];
  NumberCells(planes[0], planes[1], flip, count, first);
  NumberCells(planes[2], planes[3], flip, count, second);
  for (std::size_t p = 0; p < count; ++p) hashes[p] = Hash(first[p] * kCells * kCells + second[p]);
}

}  // namespace HWY_NAMESPACE
}  // namespace
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace {
HWY_EXPORT(HashCells);
}  // namespace

namespace {

// A bit for each cell: the lowest bits of a hash choose it among 64.
constexpr int kWordBits = 64;

std::uint64_t BitOf(std::uint32_t hash) { return std::uint64_t{1} << hash % kWordBits; }

}  // namespace

CorrectedCells::CorrectedCells(std::size_t mostCells) : near_(std::size_t{1} << (32 - kNearShift)) {
  // Keeps shift_ at 26 or less: a single word would make it 32, which is no valid shift. 1000
  // cells get 2048 words and a shift of 21.
  constexpr std::size_t kFewest = 64;
  const std::size_t words = std::bit_ceil(mostCells + kFewest);
  shift_ = 32 - std::countr_zero(words);
  exact_.resize(words);
}

void CorrectedCells::Add(std::span<const int> cell) {
  std::uint32_t number = 0;
  // Fewer than four inks repeat from the first, just as Find repeats the planes.
  for (std::size_t ink = 0; ink < kInks; ++ink) number = number * kCells + cell[ink % cell.size()];
  const std::uint32_t hash = Hash(number), again = HashAgain(hash);
  near_[hash >> kNearShift] |= BitOf(hash);
  exact_[again >> shift_] |= BitOf(again);
}

std::size_t CorrectedCells::Find(std::span<const std::uint8_t* const> planes, std::uint8_t flip,
                                 std::size_t count, std::uint16_t* found) const {
  const std::uint8_t* inks[kInks];
  for (std::size_t ink = 0; ink < kInks; ++ink) inks[ink] = planes[ink % planes.size()];
  std::uint32_t hashes[kMostPixels];
  HWY_DYNAMIC_DISPATCH(HashCells)(inks, flip, count, hashes);

  // Most pixels lie in no cell, and several are asked for at once.
  constexpr std::size_t kAtOnce = 8;
  // Fills up the last group, so that no unset hash is read: of 10 pixels, hashes 10 to 15 become
  // copies of the first.
  std::fill(hashes + count, hashes + (count + kAtOnce - 1) / kAtOnce * kAtOnce, hashes[0]);
  std::size_t all = 0;
  for (std::size_t first = 0; first < count; first += kAtOnce) {
    std::uint64_t isAnyNear = 0;
    for (std::size_t p = first; p < first + kAtOnce; ++p)
      isAnyNear |= near_[hashes[p] >> kNearShift] >> hashes[p] % kWordBits;
    if (!(isAnyNear & 1)) continue;
    for (std::size_t p = first; p < std::min(first + kAtOnce, count); ++p) {
      const std::uint32_t again = HashAgain(hashes[p]);
      // Written in any case, but kept only if both bits are set; otherwise the next pixel
      // overwrites it. So found needs room for count numbers.
      found[all] = static_cast<std::uint16_t>(p);
      all += near_[hashes[p] >> kNearShift] >> hashes[p] % kWordBits &
             exact_[again >> shift_] >> again % kWordBits & 1;
    }
  }
  return all;
}
#endif
