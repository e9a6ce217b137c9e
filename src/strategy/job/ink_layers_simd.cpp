#include <algorithm>

#include "platform/numeric/bytes.h"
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

namespace hn = hwy::HWY_NAMESPACE;

// Between bytes and the share of the ground that an ink leaves free.
constexpr double kRange = -255, kShare = 1 / kRange;
double FreeOf(std::uint8_t byte) { return (byte - 255.0) * kShare; }
// Parts of a level are dropped after `added`. Whole levels may have lost their last digits by then.
std::uint8_t ToByte(double free, double added) {
  constexpr double kLost = 1e-9;
  return static_cast<std::uint8_t>(static_cast<int>(free * kRange + (255 + added + kLost)));
}
constexpr double kNearest = 0.5, kDown = 0;

constexpr std::size_t kPart = 128;

// Whether any ink prints in the part that begins there.
bool HasInk(std::span<const std::uint8_t* const> inks, std::size_t first) {
  const hn::CappedTag<std::uint8_t, kPart> d;
  auto any = hn::Zero(d);
  for (const std::uint8_t* ink : inks)
    for (std::size_t i = first; i < first + kPart; i += hn::Lanes(d))
      any = hn::Or(any, hn::LoadU(d, ink + i));
  return !hn::AllTrue(d, hn::Eq(any, hn::Zero(d)));
}

std::size_t FindSamples(Find what, std::span<const std::uint8_t* const> inks, std::size_t first,
                        std::size_t end) {
  for (; first + kPart <= end; first += kPart)
    if (HasInk(inks, first) == (what == Find::ink)) return first;
  const bool hasInk = std::ranges::any_of(inks, [=](const std::uint8_t* ink) {
    return std::any_of(ink + first, ink + end, [](std::uint8_t byte) { return byte != 0; });
  });
  return hasInk == (what == Find::ink) ? first : end;
}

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
HWY_EXPORT(FindSamples);
HWY_EXPORT(KnockOut);
HWY_EXPORT(AddInk);
HWY_EXPORT(PrintSolid);
}  // namespace

std::size_t FindSamples(Find what, std::span<const std::uint8_t* const> inks, std::size_t first,
                        std::size_t end) {
  return HWY_DYNAMIC_DISPATCH(FindSamples)(what, inks, first, end);
}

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
