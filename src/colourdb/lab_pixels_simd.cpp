#include <algorithm>
#include <bit>

#include "colourdb/lab_pixels.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "colourdb/lab_pixels_simd.cpp"
#include "hwy/foreach_target.h"
// After foreach_target.h, which includes this file once for every instruction set.
#include "hwy/highway.h"

// Compilers turn the plain loop into vectors; Highway chooses between the instruction sets.
HWY_BEFORE_NAMESPACE();
namespace {
namespace HWY_NAMESPACE {

// Drops the fraction.
inline std::uint32_t ToByte(double value) {
  return static_cast<std::int32_t>(value > 0 ? std::min(value, 255.0) : 0.0);
}

// L and a are rounded, b is not: stored pixels are so.
void CodePixels(const double* HWY_RESTRICT L, const double* HWY_RESTRICT a, const double* HWY_RESTRICT b,
                std::uint32_t* HWY_RESTRICT pixels, std::ptrdiff_t count) {
  static_assert(std::endian::native == std::endian::little);
  for (std::ptrdiff_t i = 0; i < count; ++i)
    pixels[i] = (pixels[i] & 0xff000000) | ToByte(L[i] * 255 / 110 + 0.5) | ToByte(a[i] + 127.5) << 8 |
                ToByte(b[i] + 127) << 16;
}

}  // namespace HWY_NAMESPACE
}  // namespace
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace {
HWY_EXPORT(CodePixels);

constexpr std::ptrdiff_t kBlock = 256;

// Values one after the other, copied there when they lie apart.
const double* Pack(const double* values, std::ptrdiff_t stride, std::ptrdiff_t count, double* buffer) {
  if (stride == 1) return values;
  for (std::ptrdiff_t i = 0; i < count; ++i) buffer[i] = values[i * stride];
  return buffer;
}

}  // namespace

void CodeLabPixels(const LabValues& lab, std::uint32_t* pixels, std::ptrdiff_t stride, std::ptrdiff_t count) {
  double packed[3][kBlock];
  std::uint32_t words[kBlock];
  for (std::ptrdiff_t first = 0; first < count; first += kBlock) {
    const std::ptrdiff_t size = std::min(kBlock, count - first), value = first * lab.stride;
    std::uint32_t* const target = pixels + first * stride;
    for (std::ptrdiff_t i = 0; i < size; ++i) words[i] = target[i * stride];
    HWY_DYNAMIC_DISPATCH(CodePixels)
    (Pack(lab.L + value, lab.stride, size, packed[0]), Pack(lab.a + value, lab.stride, size, packed[1]),
     Pack(lab.b + value, lab.stride, size, packed[2]), words, size);
    for (std::ptrdiff_t i = 0; i < size; ++i) target[i * stride] = words[i];
  }
}
#endif
