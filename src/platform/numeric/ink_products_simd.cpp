/*
 * Turns bytes of ink into L, a and b with vector code that Highway compiles for several
 * instruction sets and picks from at run time. InkProducts::Interpolate cuts the pixels into
 * blocks of 256 and sends them all through one InkProductsKernel, whose arrays carry the results
 * from step to step and are overwritten by the next block. Process inks go first, because the sums
 * over spot inks multiply their factors, and the colours come last. MakeTable calculates in
 * advance what MixCorners otherwise does for each corner; both use MixGrounds, so pixels get the
 * same factors either way.
 */
#include <algorithm>
#include <bit>
#include <cstring>

#include "platform/numeric/ink_products.h"

// The kernel keeps vectors in arrays, which those of variable length do not allow.
#define HWY_DISABLED_TARGETS (HWY_SVE | HWY_SVE2 | HWY_SVE_256 | HWY_SVE2_128 | HWY_RVV)
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "platform/numeric/ink_products_simd.cpp"
#include "hwy/foreach_target.h"
// After foreach_target.h, which includes this file once for every instruction set.
#include "hwy/highway.h"
// After highway.h.
#include "platform/numeric/cell_corners-inl.h"

#ifndef TQOR_INK_PRODUCTS_ONCE
#define TQOR_INK_PRODUCTS_ONCE

// Pixels on their way: FindCorners places them on the grids. MixCorners finds the factors of process inks
// there, unless a table has them. MixFactors interpolates these, SumProducts multiplies them with the
// interpolated ones of spot inks, ToLab makes colours of the sums.
struct InkProductsKernel {
  // A multiple of the lanes of every vector used here, so whole vectors never run past the arrays
  // below.
  static constexpr std::size_t kBlock = 256;
  static constexpr int kFactors = InkProducts::kFactors, kHalf = InkProducts::kHalf;
  // Inks + 1 corners are enough for a pixel, where a full cell has two to the power of inks: 7
  // instead of 64 for six inks.
  template <int inks>
  struct Corners {
    // Not plain indices of grid points, but offsets in units of kMeasure bytes, ready for At.
    alignas(64) std::uint32_t numbers[inks + 1][kBlock];
    alignas(64) std::int32_t shares[inks + 1][kBlock];  // twice, in 32768ths; the whole is 32767
  };

  const InkProducts& table;
  Corners<InkProducts::kMostProcessInks> process;
  Corners<InkProducts::kMostSpotInks> spots;
  // Kept apart from ofProcess, which is no longer null once MixCorners has run for the first
  // block. Later blocks still have to mix their own corners.
  const bool hasTable;
  const std::int16_t* ofProcess;  // the table, or those at the corners
  // Filled only without a table. MixCorners points ofProcess here, into the object itself, so a
  // copy of a used block would still refer to the first one.
  alignas(64) std::int16_t ofCorners[InkProducts::kMostProcessInks + 1][kBlock][kFactors];
  alignas(64) std::int16_t factors[kBlock][kFactors];  // of the process inks
  // The planes must follow each other without gaps: StoreChannels steps from one to the next by
  // kBlock. The fourth takes the unused channel of wide vectors.
  alignas(64) std::int32_t sums[4][kBlock];            // of X, Y and Z, and nothing
  std::array<float*, 3> lab;

  InkProductsKernel(const InkProducts& table, const std::int16_t* ofProcess)
      : table(table), hasTable(ofProcess != nullptr), ofProcess(ofProcess) {}
  // Only this struct is a friend of InkProducts, so the functions for each instruction set reach
  // its private members through these.
  const float* GetShares() const { return table.shares_.data(); }
  std::span<const float* const> GetGrounds() const { return table.grounds_; }
  const std::int16_t* SpotFactors() const { return table.spots_[0].values[0][0]; }
  // Processors add eight times an index by themselves. In that measure the numbers of grid points count.
  static constexpr int kMeasure = 8, kPerProcessPoint = kFactors * sizeof(std::int16_t) / kMeasure,
                       kPerSpotPoint = sizeof(InkProducts::SpotFactors) / kMeasure;
  // A process point has 16 factors of two bytes, thus 4 units, and a spot point 128 bytes, thus
  // 16. Process point 3 has number 12, which leads to element 48.
  static const std::int16_t* At(const std::int16_t* factors, std::uint32_t number) {
    return factors + std::size_t{number} * (kMeasure / sizeof *factors);
  }
  // Both halves hold the same share of at most 32767, so the lower one is enough.
  static int ShareOf(std::int32_t twice) { return twice & 0x7FFF; }
  int GetProcessInks() const { return table.processInks_; }
  int GetSpotInks() const { return table.spotInks_; }
  float GetScale() const { return table.scale_; }
  static constexpr int kProcessCells = InkProducts::kProcessCells;
  static constexpr int CountCells(int spotInks) { return InkProducts::CountCells(spotInks); }
  static constexpr float kWhole = InkProducts::kWhole;
};
#endif

// Functions from here to HWY_AFTER_NAMESPACE may use the instructions of the current target.
// Lambdas don't inherit that, which is why each one that calls Highway needs HWY_ATTR.
HWY_BEFORE_NAMESPACE();
namespace {
namespace HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;
using Kernel = InkProductsKernel;

// Reads and writes whole vectors, so the planes need readable bytes up to the next multiple of the
// lanes after count.
template <int inks, int cells, int perPoint, class Corners>
void FindCorners(const std::uint8_t* const* planes, std::size_t count, Corners& corners) {
  const hn::ScalableTag<std::uint32_t> d;
  const hn::Rebind<std::uint8_t, decltype(d)> d8;
  const hn::Rebind<std::int32_t, decltype(d)> dInt;
  using Vector = hn::Vec<decltype(d)>;
  for (std::size_t p = 0; p < count; p += hn::Lanes(d)) {
    Vector keys[inks], first = hn::Zero(d);
    std::uint32_t step = 1;
    // From the last ink to the first. With 16 cells an ink has 17 points, so the steps for four
    // inks are 1, 17, 289 and 4913. Each must fit into the lower 24 bits of a key.
    for (int ink = inks; ink-- > 0; step *= cells + 1) {
      const Vector byte = hn::PromoteTo(d, hn::LoadU(d8, planes[ink] + p));
      // In 256ths of a cell.
      const Vector place = hn::Mul(hn::Add(byte, hn::ShiftRight<7>(byte)), hn::Set(d, cells));
      // Adding the top bit of the byte makes 255 a full 256, so solid ink lands exactly on the
      // last grid point. Byte 100 with 16 cells gives 1600: cell 6, and 64 of 256 towards the
      // next.
      first = hn::Add(first, hn::Mul(hn::ShiftRight<8>(place), hn::Set(d, step)));
      // The shift drops the cell and leaves the fraction in the top byte. Keys thus compare by
      // fraction first, and each brings the step of its ink along.
      keys[ink] = hn::Or(hn::ShiftLeft<24>(place), hn::Set(d, step));
    }
    ForEachCorner(first, keys, [&](int k, Vector number, Vector share) HWY_ATTR {
      hn::Store(hn::Mul(number, hn::Set(d, perPoint)), d, corners.numbers[k] + p);
      // A whole share would be 32768, one more than a signed 16-bit lane can hold. Two copies in
      // 32 bits let MixFactors and SumProducts fill all 16-bit lanes with a single 32-bit Set.
      const Vector once = hn::Min(hn::ShiftRight<1>(share), hn::Set(d, 0x7FFF));
      hn::Store(hn::BitCast(dInt, hn::Or(once, hn::ShiftLeft<16>(once))), dInt, corners.shares[k] + p);
    });
  }
}

// The factors of one process colour, by its number.
HWY_INLINE void MixGrounds(const Kernel& block, std::size_t colour, std::int16_t* factors) {
  const hn::CappedTag<float, Kernel::kFactors> d;
  const hn::Rebind<std::int32_t, decltype(d)> dInt;
  const hn::Rebind<std::int16_t, decltype(d)> d16;
  // Factors from -16383 to 16384 come back unchanged from a multiplication by the whole share,
  // 32767. A factor of 20000 would become 19999.
  const auto most = hn::Set(d, Kernel::kWhole), least = hn::Neg(most);
  for (std::size_t i = 0; i < Kernel::kFactors; i += hn::Lanes(d)) {
    // Rows of 16: first the constants, then three rows for each ground, for X, Y and Z. The
    // pointer moves on by a row before each load, so the order of the grounds must match that of
    // the rows.
    const float* share = block.GetShares() + i;
    auto sum = hn::LoadU(d, share);
    for (const float* const ground : block.GetGrounds())
      for (int channel = 0; channel < 3; ++channel)
        sum = hn::Add(
            sum, hn::Mul(hn::LoadU(d, share += Kernel::kFactors), hn::Set(d, ground[3 * colour + channel])));
    const auto within = hn::Clamp(sum, least, most);
    // ConvertTo cuts off the fraction, so half is added away from zero first: -2.7 becomes -3.2
    // and then -3.
    const auto rounded = hn::ConvertTo(dInt, hn::Add(within, hn::CopySign(hn::Set(d, 0.5F), within)));
    hn::Store(hn::DemoteTo(d16, rounded), d16, factors + i);
  }
}

void FillTable(const Kernel& block, std::size_t colours, std::int16_t* factors) {
  // Colour k begins at element 16 * k, just where At looks for number 4 * k.
  for (std::size_t k = 0; k < colours; ++k) MixGrounds(block, k, factors + k * Kernel::kFactors);
}

template <int processInks>
void MixCorners(std::size_t count, Kernel& block) {
  for (int k = 0; k <= processInks; ++k)
    for (std::size_t p = 0; p < count; ++p) {
      // Taken by reference, as the number is replaced: first it tells the colour on the grid,
      // afterwards the place in ofCorners. MixFactors can then read both sources alike. This must
      // run once after each FindCorners, or places would be taken for colours.
      std::uint32_t& number = block.process.numbers[k][p];
      MixGrounds(block, number / Kernel::kPerProcessPoint, block.ofCorners[k][p]);
      number = static_cast<std::uint32_t>(k * Kernel::kBlock + p) * Kernel::kPerProcessPoint;
    }
  block.ofProcess = block.ofCorners[0][0];
}

#if HWY_TARGET == HWY_SCALAR

// Rounds like MulFixedPoint15 in the vector code. For 16384 and the share 32767 the sum is
// 536870912, which gives 16384 again.
int PartOf(int value, int share) { return (value * share + (1 << 14)) >> 15; }

template <int processInks>
void MixFactors(std::size_t count, Kernel& block) {
  for (std::size_t p = 0; p < count; ++p)
    for (int i = 0; i < Kernel::kFactors; ++i) {
      int factor = 0;
      for (int k = 0; k <= processInks; ++k)
        factor += PartOf(Kernel::At(block.ofProcess, block.process.numbers[k][p])[i],
                         Kernel::ShareOf(block.process.shares[k][p]));
      block.factors[p][i] = static_cast<std::int16_t>(factor);
    }
}

template <int spotCorners>
void SumProducts(std::size_t count, Kernel& block) {
  constexpr int kHalf = Kernel::kHalf;
  for (std::size_t p = 0; p < count; ++p)
    for (int channel = 0; channel < 3; ++channel) {
      std::int32_t& sum = block.sums[channel][p] = 0;
      for (int i = 0; i < Kernel::kFactors; ++i) {
        // The flat index of values[half][channel][i % 8]. Factor 9 of Z is in the second half: (4
        // + 2) * 8 + 1 = 49.
        const int at = (i / kHalf * 4 + channel) * kHalf + i % kHalf;
        int factor = 0;
        for (int k = 0; k < spotCorners; ++k)
          factor += PartOf(Kernel::At(block.SpotFactors(), block.spots.numbers[k][p])[at],
                           Kernel::ShareOf(block.spots.shares[k][p]));
        sum += block.factors[p][i] * factor;
      }
    }
}

#else

// Four pixels of each channel, to its own plane.
template <class V>
HWY_INLINE void StoreChannels(V sums, std::int32_t* plane) {
  // Each 128 bits hold one channel. Wider vectors are halved until four lanes are left; the upper
  // half goes one plane further for 8 lanes, two for 16.
  const hn::DFromV<V> d;
  if constexpr (hn::MaxLanes(d) == 4) {
    hn::Store(sums, d, plane);
  } else {
    const hn::Half<decltype(d)> half;
    StoreChannels(hn::LowerHalf(half, sums), plane);
    StoreChannels(hn::UpperHalf(half, sums), plane + hn::MaxLanes(d) / 8 * Kernel::kBlock);
  }
}

// Each step goes over the whole block, so that the processor fetches for many pixels at the same time.
template <int processInks>
void MixFactors(std::size_t count, Kernel& block) {
  const hn::CappedTag<std::int16_t, Kernel::kFactors> d;
  const hn::RepartitionToWide<decltype(d)> d32;
  const std::int16_t* const process = block.ofProcess;
  for (std::size_t p = 0; p < count; ++p)
    for (int i = 0; i < Kernel::kFactors; i += hn::MaxLanes(d)) {
      const auto partOf = [&](int k) HWY_ATTR {
        return hn::MulFixedPoint15(hn::Load(d, Kernel::At(process, block.process.numbers[k][p]) + i),
                                   hn::BitCast(d, hn::Set(d32, block.process.shares[k][p])));
      };
      auto factors = partOf(0);
      for (int k = 1; k <= processInks; ++k) factors = hn::Add(factors, partOf(k));
      hn::Store(factors, d, block.factors[p] + i);
    }
}

template <int spotCorners>
void SumProducts(std::size_t count, Kernel& block) {
  // With 8 lanes a vector holds one channel, with 16 two and with 32 all four. The loop over
  // channels advances by as many, so Z may bring the empty channel with it.
  constexpr int kHalf = Kernel::kHalf, kLanes = hn::MaxLanes(hn::CappedTag<std::int16_t, 4 * kHalf>());
  const hn::CappedTag<std::int16_t, 4 * kHalf> d;
  const hn::RepartitionToWide<decltype(d)> d32;
  const hn::RepartitionToWide<decltype(d32)> d64;
  const std::int16_t* const spots = block.SpotFactors();
  // Goes by four pixels, so up to three sums behind count are written too. They stay within the
  // block, and InkProducts::Interpolate doesn't copy them out.
  for (std::size_t p = 0; p < count; p += 4)
    for (int channel = 0; channel < 3; channel += kLanes / kHalf) {
      const auto sumOf = [&](std::size_t pixel) HWY_ATTR {
        auto sum = hn::Zero(d32), rest = sum;
        for (int half = 0; half < 2; ++half) {
          const auto partOf = [&](int k) HWY_ATTR {
            const std::int16_t* const others = Kernel::At(spots, block.spots.numbers[k][pixel]);
            return hn::MulFixedPoint15(hn::Load(d, others + (4 * half + channel) * kHalf),
                                       hn::BitCast(d, hn::Set(d32, block.spots.shares[k][pixel])));
          };
          auto factors = partOf(0);
          for (int k = 1; k < spotCorners; ++k) factors = hn::Add(factors, partOf(k));
          // Products of neighbouring lanes are added in pairs, and which pairs end up in sum or
          // rest is up to the target. Only both together are right. LoadDup128 repeats the eight
          // process factors for each channel in the vector.
          sum = hn::ReorderWidenMulAccumulate(
              d32, factors, hn::LoadDup128(d, block.factors[pixel] + half * kHalf), sum, rest);
        }
        return hn::Add(sum, rest);
      };
      // Adds the four lanes that each channel has, of four pixels.
      const auto fold = [=](auto a, auto b) HWY_ATTR {
        return hn::BitCast(d64, hn::Add(hn::InterleaveLower(d32, a, b), hn::InterleaveUpper(d32, a, b)));
      };
      // For pixels A to D, first holds A and B twice, each time half of their sums, and last does
      // so for C and D. Interleaving by 64 bits and adding completes them in the order A, B, C, D.
      const auto first = fold(sumOf(p), sumOf(p + 1)), last = fold(sumOf(p + 2), sumOf(p + 3));
      StoreChannels(hn::Add(hn::BitCast(d32, hn::InterleaveLower(d64, first, last)),
                            hn::BitCast(d32, hn::InterleaveUpper(d64, first, last))),
                    block.sums[channel] + p);
    }
}

#endif

// From the square root of a value of XYZ to what Lab is made of: its cube root, or a line for dark colours.
template <class D, class V>
HWY_INLINE V ToLabScale(D d, V root) {
  const hn::Rebind<std::int32_t, D> dInt;
  constexpr float kDark = 0.094107f;  // root of 216 / 24389
  // Also keeps zero away from the steps below, which need a positive number.
  const V light = hn::Max(root, hn::Set(d, kDark));
  // Newton's way to 1 / cube root, from a guess that divides the exponent by three.
  const auto exponent =
      hn::ConvertTo(dInt, hn::Mul(hn::ConvertTo(d, hn::BitCast(dInt, light)), hn::Set(d, 1 / 3.0f)));
  V inverse = hn::BitCast(d, hn::Sub(hn::Set(dInt, 0x54A2FA8C), exponent));
  for (int i = 0; i < 2; ++i) {
    const V cube = hn::Mul(hn::Mul(inverse, inverse), hn::Mul(inverse, light));
    inverse = hn::Mul(inverse, hn::Sub(hn::Set(d, 4 / 3.0f), hn::Mul(cube, hn::Set(d, 1 / 3.0f))));
  }
  const V line =
      hn::Add(hn::Mul(hn::Mul(root, root), hn::Set(d, 24389 / 27.0f / 116)), hn::Set(d, 16 / 116.0f));
  // The root divided by its own cube root is its power of 2/3, which is the cube root of the XYZ
  // value. Root is less than light only where the limit raised it, so just those lanes take the
  // line. A root of 0 gives 16/116, and so an L of 0.
  return hn::IfThenElse(hn::Lt(root, light), line, hn::Mul(light, inverse));
}

void ToLab(std::size_t count, Kernel& block) {
  const hn::ScalableTag<float> d;
  const hn::Rebind<std::int32_t, decltype(d)> dInt;
  const auto scale = hn::Set(d, block.GetScale());
  for (std::size_t p = 0; p < count; p += hn::Lanes(d)) {
    hn::Vec<decltype(d)> f[3];
    for (int channel = 0; channel < 3; ++channel) {
      const auto sum = hn::ConvertTo(d, hn::Load(dInt, block.sums[channel] + p));
      // Factors can be negative, and so can sums for very dark colours; they count as black.
      f[channel] = ToLabScale(d, hn::Max(hn::Mul(sum, scale), hn::Zero(d)));
    }
    hn::StoreU(hn::Sub(hn::Mul(f[1], hn::Set(d, 116)), hn::Set(d, 16)), d, block.lab[0] + p);
    hn::StoreU(hn::Mul(hn::Sub(f[0], f[1]), hn::Set(d, 500)), d, block.lab[1] + p);
    hn::StoreU(hn::Mul(hn::Sub(f[1], f[2]), hn::Set(d, 200)), d, block.lab[2] + p);
  }
}

template <int inks>
void PassProcessInks(const std::uint8_t* const* planes, std::size_t count, Kernel& block) {
  FindCorners<inks, Kernel::kProcessCells, Kernel::kPerProcessPoint>(planes, count, block.process);
  if (!block.hasTable) MixCorners<inks>(count, block);
  MixFactors<inks>(count, block);
}

template <int inks>
void PassSpotInks(const std::uint8_t* const* planes, std::size_t count, Kernel& block) {
  FindCorners<inks, Kernel::CountCells(inks), Kernel::kPerSpotPoint>(planes, count, block.spots);
  SumProducts<inks + 1>(count, block);
}

void Interpolate(const std::uint8_t* const* planes, std::size_t count, Kernel& block) {
  // The numbers of inks become template arguments here, so the loops over corners have fixed
  // lengths. There must be 1 to 4 process inks and 1 to 6 spot inks, as nothing checks the index.
  constexpr decltype(&PassSpotInks<1>) byProcessInks[] = {PassProcessInks<1>, PassProcessInks<2>,
                                                          PassProcessInks<3>, PassProcessInks<4>},
                                       bySpotInks[] = {PassSpotInks<1>, PassSpotInks<2>, PassSpotInks<3>,
                                                       PassSpotInks<4>, PassSpotInks<5>, PassSpotInks<6>};
  byProcessInks[block.GetProcessInks() - 1](planes, count, block);
  bySpotInks[block.GetSpotInks() - 1](planes + block.GetProcessInks(), count, block);
  ToLab(count, block);
}

}  // namespace HWY_NAMESPACE
}  // namespace
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace {
HWY_EXPORT(Interpolate);
HWY_EXPORT(FillTable);
}  // namespace

// Four process inks make 17 * 17 * 17 * 17 = 83521 colours of 32 bytes, about 2.7 MB. The kernel
// is passed without a table, since FillTable reads only the shares and the grounds through it.
PrintedInks::Table InkProducts::MakeTable() const {
  std::size_t colours = 1;
  for (int ink = 0; ink < processInks_; ++ink) colours *= kProcessCells + 1;
  auto table = MakeLargeTable<std::int16_t>(colours * kFactors);
  HWY_DYNAMIC_DISPATCH(FillTable)(InkProductsKernel(*this, nullptr), colours, table.get());
  return table;
}

void InkProducts::Interpolate(const std::uint8_t* const* inks, std::size_t count,
                              std::array<float*, 3> lab) const {
  constexpr std::size_t kBlock = InkProductsKernel::kBlock;
  constexpr int kMostInks = kMostProcessInks + kMostSpotInks, kMostLanes = 64;
  // Held until the end, because the block keeps just the bare address and table_ doesn't own the
  // table.
  const PrintedInks::Table table = GetTable(count);
  InkProductsKernel block(*this, table.get());
  std::uint8_t copies[kMostInks][kBlock];
  float rest[3][kBlock];
  const std::uint8_t* next[kMostInks];
  for (std::size_t first = 0, size; first < count; first += size) {
    size = std::min(count - first, kBlock);
    for (int ink = 0; ink < processInks_ + spotInks_; ++ink) {
      next[ink] = inks[ink] + first;
      if (size == kBlock) continue;
      // The kernel reads whole vectors.
      std::memset(copies[ink], 0, std::min(size + kMostLanes, kBlock));
      // Zeros come first and the pixels over them, so lanes behind the last pixel see no ink and
      // get valid grid numbers. Of 300 pixels the last 44 are copied, with 64 zeros behind them.
      next[ink] = static_cast<const std::uint8_t*>(std::memcpy(copies[ink], next[ink], size));
    }
    // An incomplete block writes to rest, as whole vectors would run past the end of the caller's
    // planes.
    for (int i = 0; i < 3; ++i) block.lab[i] = size == kBlock ? lab[i] + first : rest[i];
    HWY_DYNAMIC_DISPATCH(Interpolate)(next, size, block);
    for (int i = 0; i < 3 && size < kBlock; ++i) std::copy_n(rest[i], size, lab[i] + first);
  }
}
#endif
