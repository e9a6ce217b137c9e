/*
 * Passes planes of bytes through tables, multiplies one plane into another, splits amounts that
 * lie side by side into planes, and marks which planes have anything at a pixel. Look-ups and
 * blending first make a Map of each table, which tells whether an exclusive or can replace it.
 * Planes without gaps are then done in whole vectors, and plain loops finish what is left or has
 * gaps. The code in HWY_NAMESPACE is compiled for each instruction set, and the public functions
 * at the end choose one at run time.
 */
#include "platform/numeric/bytes.h"

#include <algorithm>
#include <optional>

#undef HWY_TARGET_INCLUDE
// foreach_target.h includes whatever this names, so it has to be the path of this very file.
#define HWY_TARGET_INCLUDE "platform/numeric/bytes_simd.cpp"
#include "hwy/foreach_target.h"
// After foreach_target.h, which includes this file once for every instruction set.
#include "hwy/highway.h"

// Compilers turn these plain loops into vectors of 16-bit products. Highway chooses between the instruction
// sets.
HWY_BEFORE_NAMESPACE();
namespace {
namespace HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

constexpr std::ptrdiff_t kBlock = 256;

#if HWY_TARGET != HWY_SCALAR
// mul for whole vectors. A product over 255 is (product + 128) 257 / 65536.
template <class V>
HWY_INLINE V Multiply(V a, V b) {
  // Products need 16 bits, so bytes at even and odd places are multiplied apart and put together
  // again. The largest sum, 255 * 255 + 128 = 65153, still fits. For 200 and 100, 20128 * 257 /
  // 65536 is cut to 78, as 20000 / 255 is 78.4.
  const hn::DFromV<V> d;
  const hn::Repartition<std::uint16_t, decltype(d)> d16;
  const auto half = hn::Set(d16, 128), evenBytes = hn::Set(d16, 0xFF), over255 = hn::Set(d16, 257);
  const auto a16 = hn::BitCast(d16, a), b16 = hn::BitCast(d16, b);
  const auto even = hn::Mul(hn::And(a16, evenBytes), hn::And(b16, evenBytes));
  const auto odd = hn::Mul(hn::ShiftRight<8>(a16), hn::ShiftRight<8>(b16));
  return hn::BitCast(d, hn::Or(hn::MulHigh(hn::Add(even, half), over255),
                               hn::ShiftLeft<8>(hn::MulHigh(hn::Add(odd, half), over255))));
}
#endif

void LookUp(const std::uint8_t* in, std::ptrdiff_t inStep, std::uint8_t* out, std::ptrdiff_t outStep,
            std::ptrdiff_t count, const std::uint8_t* table) {
  std::ptrdiff_t p = 0;
  if (HWY_TARGET != HWY_SCALAR && inStep == 1 && outStep == 1) {
    // Processors look up 16 entries at once. A byte finds its own in one of the table's rows, and in all
    // others 0, which stands for an index with the highest bit.
    const hn::ScalableTag<std::uint8_t> d;
    const auto lanes = static_cast<std::ptrdiff_t>(hn::Lanes(d));
    const auto beyondRow = hn::Set(d, 0x70), index = hn::Set(d, 0x8f);
    for (; p + lanes <= count; p += lanes) {
      const auto bytes = hn::LoadU(d, in + p);
      auto found = hn::Zero(d);
      for (int row = 0; row < 256; row += 16) {
        // In the byte's own row only its low four bits are left, and adding 0x70 keeps the highest
        // bit clear: 0x35 in row 0x30 gives 0x05, 0x75 and index 0x05. In row 0x20 it gives 0x15,
        // then 0x85, so 0 is found. The sum must saturate, or 0xF5 would wrap round to 0x65 and
        // pass for index 5.
        const auto inRow = hn::Xor(bytes, hn::Set(d, static_cast<std::uint8_t>(row)));
        found = hn::Or(found, hn::TableLookupBytesOr0(hn::LoadDup128(d, table + row),
                                                      hn::And(hn::SaturatedAdd(inRow, beyondRow), index)));
      }
      hn::StoreU(found, d, out + p);
    }
  }
  for (; p < count; ++p) out[p * outStep] = table[in[p * inStep]];
}

// Passes bytes through a map. Nearly all maps are v or 255 - v, which need no look-ups.
class Map {
 public:
  // An exclusive or with a constant turns 0 into that constant, so the first entry is the only
  // candidate: 0 for v, 255 for 255 - v. All entries are compared with it, up to the first vector
  // that differs.
  explicit Map(const std::uint8_t* table) : table_(table), flip_(table[0]) {
    const hn::ScalableTag<std::uint8_t> d;
    const auto flip = hn::Set(d, flip_);
    for (std::size_t v = 0; isFlip_ && v < 256; v += hn::Lanes(d)) {
      const auto flipped = hn::Xor(hn::Iota(d, static_cast<std::uint8_t>(v)), flip);
      isFlip_ = hn::AllTrue(d, hn::Eq(hn::LoadU(d, table + v), flipped));
    }
  }

  void Pass(const std::uint8_t* in, std::ptrdiff_t inStep, std::uint8_t* out, std::ptrdiff_t outStep,
            std::ptrdiff_t count) const {
    if (isFlip_ && inStep == 1 && outStep == 1)
      for (std::ptrdiff_t p = 0; p < count; ++p) out[p] = in[p] ^ flip_;
    else
      LookUp(in, inStep, out, outStep, count, table_);
  }

  // What a byte is combined with by exclusive or, when that is all there is to do.
  std::optional<std::uint8_t> GetFlip() const { return isFlip_ ? std::optional(flip_) : std::nullopt; }

 private:
  // Not copied, so the table has to outlive the map.
  const std::uint8_t* const table_;
  std::uint8_t flip_;
  bool isFlip_ = true;
};

void PassBytes(const std::uint8_t* in, std::ptrdiff_t inStep, std::uint8_t* out, std::ptrdiff_t outStep,
               std::ptrdiff_t count, const std::uint8_t* table) {
  Map(table).Pass(in, inStep, out, outStep, count);
}

void SeparateAmounts(const float* amounts, int inks, std::size_t count, std::uint8_t* const* planes) {
  // Added before the fraction is cut off: 12.6 becomes 13, but 12.5 becomes 12. The vectors and
  // the loop after them use the same value, so a pixel's result doesn't depend on which of them
  // does it.
  constexpr float kRounding = 0.49f;
  const hn::ScalableTag<float> d;
  const hn::Rebind<std::int32_t, decltype(d)> dInt;
  const hn::Rebind<std::uint8_t, decltype(d)> d8;
  std::size_t p = 0;
  // Only four inks can be taken apart by LoadInterleaved4. With any other number this loop is
  // skipped, and the next one does all pixels.
  for (; inks == 4 && p + hn::Lanes(d) <= count; p += hn::Lanes(d)) {
    hn::Vec<decltype(d)> ink[4];
    hn::LoadInterleaved4(d, amounts + 4 * p, ink[0], ink[1], ink[2], ink[3]);
    for (int i = 0; i < 4; ++i)
      hn::StoreU(hn::DemoteTo(d8, hn::ConvertTo(dInt, hn::Add(ink[i], hn::Set(d, kRounding)))), d8,
                 planes[i] + p);
  }
  for (; p < count; ++p)
    for (int i = 0; i < inks; ++i)
      planes[i][p] = static_cast<std::uint8_t>(static_cast<int>(amounts[p * inks + i] + kRounding));
}

void MarkBytes(std::span<const std::uint8_t* const> planes, std::size_t count, std::uint8_t* marks) {
  const hn::ScalableTag<std::uint8_t> d;
  const auto mark = [&](auto some, std::size_t p) HWY_ATTR {
    // Doubling moves the bit on to the next plane. Values 0, 7, 0 and 255 in four planes give 2 +
    // 8 = 10. After the eighth plane the bit overflows to 0, so further ones would leave no mark.
    auto sum = hn::Zero(some), bit = hn::Set(some, 1);
    for (const std::uint8_t* const plane : planes) {
      sum = hn::Or(sum, hn::IfThenZeroElse(hn::Eq(hn::LoadU(some, plane + p), hn::Zero(some)), bit));
      bit = hn::Add(bit, bit);
    }
    hn::StoreU(sum, some, marks + p);
  };
  std::size_t p = 0;
  for (; p + hn::Lanes(d) <= count; p += hn::Lanes(d)) mark(d, p);
  // The same steps with vectors of one byte, so nothing is read or written beyond the planes.
  for (; p < count; ++p) mark(hn::CappedTag<std::uint8_t, 1>(), p);
}

#if HWY_TARGET != HWY_SCALAR

// Whole vectors of planes without gaps, whose maps are exclusive ors. The number of pixels that it has done.
std::ptrdiff_t BlendVectors(const std::uint8_t* in, std::uint8_t* acc, const std::uint8_t* weights,
                            std::ptrdiff_t count, std::uint8_t to, std::uint8_t from) {
  const hn::ScalableTag<std::uint8_t> d;
  const auto lanes = static_cast<std::ptrdiff_t>(hn::Lanes(d));
  const auto toFraction = hn::Set(d, to), fromFraction = hn::Set(d, from), all = hn::Set(d, 255);
  std::ptrdiff_t p = 0;
  for (; p + lanes <= count; p += lanes) {
    const auto added = hn::Xor(hn::LoadU(d, in + p), toFraction);
    auto result = Multiply(hn::Xor(hn::LoadU(d, acc + p), toFraction), added);
    if (weights) {
      const auto weight = hn::LoadU(d, weights + p);
      // The product is no more than `added`, and the two weights make 255 together, so the sum
      // can't exceed `added` and never overflows a byte.
      result = hn::Add(Multiply(result, hn::Xor(weight, all)), Multiply(weight, added));
    }
    hn::StoreU(hn::Xor(result, fromFraction), d, acc + p);
  }
  return p;
}

#endif

void BlendMul(const std::uint8_t* in, std::ptrdiff_t inStep, std::uint8_t* acc, std::ptrdiff_t accStep,
              const std::uint8_t* weights, std::ptrdiff_t count, const std::uint8_t (&to)[256],
              const std::uint8_t (&from)[256]) {
  const Map toFraction(to), fromFraction(from);
#if HWY_TARGET != HWY_SCALAR
  // Needs both maps to be exclusive ors, as the vectors have no look-ups. What is too short for a
  // whole vector goes on to the blocks below.
  if (inStep == 1 && accStep == 1 && toFraction.GetFlip() && fromFraction.GetFlip()) {
    const std::ptrdiff_t done =
        BlendVectors(in, acc, weights, count, *toFraction.GetFlip(), *fromFraction.GetFlip());
    in += done, acc += done, count -= done;
    // Null has to stay null, since it means that there are no weights.
    if (weights) weights += done;
  }
#endif
  std::uint8_t added[kBlock], result[kBlock];
  for (std::ptrdiff_t size; count > 0; count -= size) {
    size = std::min(count, kBlock);
    // Both planes are brought into small arrays without gaps, so that the loops between need not
    // care for steps, and `acc` is written only once its old values have been read.
    toFraction.Pass(in, inStep, added, 1, size);
    toFraction.Pass(acc, accStep, result, 1, size);
    if (weights) {
      // For fractions 200 in `acc` and 100 in `in`, the product is 78. A weight of 128 makes it
      // mul(78, 127) + mul(128, 100) = 39 + 50 = 89. Weight 0 leaves the product, and 255 gives
      // just the added value.
      for (std::ptrdiff_t p = 0; p < size; ++p)
        result[p] = mul(mul(result[p], added[p]), 255 - weights[p]) + mul(weights[p], added[p]);
      weights += size;
    } else {
      for (std::ptrdiff_t p = 0; p < size; ++p) result[p] = mul(result[p], added[p]);
    }
    fromFraction.Pass(result, 1, acc, accStep, size);
    in += size * inStep;
    acc += size * accStep;
  }
}

}  // namespace HWY_NAMESPACE
}  // namespace
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace {
HWY_EXPORT(PassBytes);
HWY_EXPORT(SeparateAmounts);
HWY_EXPORT(MarkBytes);
HWY_EXPORT(BlendMul);
}  // namespace

void LookUpBytes(const std::uint8_t* in, std::ptrdiff_t inStep, std::uint8_t* out, std::ptrdiff_t outStep,
                 std::size_t count, const std::uint8_t* table) {
  // Goes by PassBytes rather than LookUp, so that tables that only flip bits are spared the
  // look-ups.
  HWY_DYNAMIC_DISPATCH(PassBytes)(in, inStep, out, outStep, static_cast<std::ptrdiff_t>(count), table);
}

void SeparateAmounts(const float* amounts, int inks, std::size_t count, std::uint8_t* const* planes) {
  HWY_DYNAMIC_DISPATCH(SeparateAmounts)(amounts, inks, count, planes);
}

void MarkBytes(std::span<const std::uint8_t* const> planes, std::size_t count, std::uint8_t* marks) {
  HWY_DYNAMIC_DISPATCH(MarkBytes)(planes, count, marks);
}

void BlendMul(const std::uint8_t* in, std::ptrdiff_t inStep, std::uint8_t* acc, std::ptrdiff_t accStep,
              const std::uint8_t* weights, std::size_t count, const std::uint8_t (&to)[256],
              const std::uint8_t (&from)[256]) {
  HWY_DYNAMIC_DISPATCH(BlendMul)(in, inStep, acc, accStep, weights, count, to, from);
}
#endif
