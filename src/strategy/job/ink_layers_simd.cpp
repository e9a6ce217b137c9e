#include <algorithm>

#include "strategy/job/ink_layers.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "strategy/job/ink_layers_simd.cpp"
#include "hwy/foreach_target.h"
// After foreach_target.h, which includes this file once for every instruction set.
#include "hwy/highway.h"

// Compilers turn the plain loops into vectors; Highway chooses between the instruction sets.
HWY_BEFORE_NAMESPACE();
namespace {
namespace HWY_NAMESPACE {

// Between bytes and the share of the ground that an ink leaves free.
constexpr double kRange = -255, kShare = 1 / kRange;
double FreeOf(std::uint8_t byte) { return (byte - 255.0) * kShare; }
// Parts of a level are dropped after `added`. Whole levels may have lost their last digits by then.
std::uint8_t ToByte(double free, double added) {
  constexpr double kLost = 1e-9;
  return static_cast<std::uint8_t>(static_cast<int>(free * kRange + (255 + added + kLost)));
}
constexpr double kNearest = 0.5, kDown = 0;

void KnockOut(const std::uint8_t* HWY_RESTRICT by, double strength, std::uint8_t* HWY_RESTRICT ink,
              std::size_t count) {
  for (std::size_t i = 0; i < count; ++i) {
    const double left = 1 - strength * (1 - FreeOf(by[i]));
    ink[i] = ToByte(1 - left * (1 - FreeOf(ink[i])), kNearest);
  }
}

void AddInk(const std::uint8_t* HWY_RESTRICT ink, std::uint8_t* HWY_RESTRICT sum, std::size_t count) {
  for (std::size_t i = 0; i < count; ++i) sum[i] = static_cast<std::uint8_t>(std::min(sum[i] + ink[i], 255));
}

void PrintSolid(const std::uint8_t* HWY_RESTRICT ink, std::uint8_t solid, std::uint8_t* HWY_RESTRICT layer,
                std::size_t count) {
  const double ofSolid = FreeOf(solid);
  for (std::size_t i = 0; i < count; ++i) {
    const double under = FreeOf(layer[i]), left = FreeOf(ink[i]);
    layer[i] = ToByte((1 - left) * (ofSolid * under) + left * under, kDown);
  }
}

}  // namespace HWY_NAMESPACE
}  // namespace
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace {
HWY_EXPORT(KnockOut);
HWY_EXPORT(AddInk);
HWY_EXPORT(PrintSolid);
}  // namespace

void KnockOut(const std::uint8_t* by, double strength, std::uint8_t* ink, std::size_t count) {
  HWY_DYNAMIC_DISPATCH(KnockOut)(by, strength, ink, count);
}

void AddInk(const std::uint8_t* ink, std::uint8_t* sum, std::size_t count) {
  HWY_DYNAMIC_DISPATCH(AddInk)(ink, sum, count);
}

void PrintSolid(const std::uint8_t* ink, std::uint8_t solid, std::uint8_t* layer, std::size_t count) {
  HWY_DYNAMIC_DISPATCH(PrintSolid)(ink, solid, layer, count);
}
#endif
