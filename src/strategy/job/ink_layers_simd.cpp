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

// A plate can leave no more than all of the ground free. What it lacks for more would bring it down to that.
void PrintFree(double free, std::uint8_t& printed, std::uint8_t& lacking) {
  const double most = std::max(1.0, free);
  printed = ToByte(free / most, kNearest);
  lacking = ToByte(1 / most, kNearest);
}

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

void Cover(const std::uint8_t* HWY_RESTRICT ink, std::uint8_t* HWY_RESTRICT covered, std::size_t count) {
  for (std::size_t i = 0; i < count; ++i) {
    const auto open = static_cast<std::uint8_t>(255 - covered[i]);
    covered[i] = static_cast<std::uint8_t>(255 - mul(open, static_cast<std::uint8_t>(255 - ink[i])));
  }
}

// What is printed without its paper. Under a paper that is a solid itself, nothing can be told of others.
class OnPaper {
 public:
  explicit OnPaper(std::uint8_t paper)
      : paper_(paper), perPaper_(FreeOf(paper) == 0 ? 0 : 1 / FreeOf(paper)) {}

  double Of(std::uint8_t byte) const {
    return perPaper_ == 0 || byte == paper_ ? 1 : FreeOf(byte) * perPaper_;
  }

 private:
  std::uint8_t paper_;
  double perPaper_;
};

// On a paper that is a solid itself nothing tells how much of it others take the place of: the lighter of
// both stays.
void PrintOnSolidPaper(const std::uint8_t* HWY_RESTRICT added, std::uint8_t* HWY_RESTRICT printed,
                       std::size_t count) {
  for (std::size_t i = 0; i < count; ++i) printed[i] = std::min(printed[i], added[i]);
}

void PrintWithoutPaper(const std::uint8_t* HWY_RESTRICT added, PaperBytes paper,
                       std::uint8_t* HWY_RESTRICT printed, std::uint8_t* HWY_RESTRICT lacking,
                       std::size_t count) {
  const double paperFree = FreeOf(paper.ofAdded);
  for (std::size_t i = 0; i < count; ++i)
    PrintFree(FreeOf(added[i]) * (FreeOf(printed[i]) / paperFree), printed[i], lacking[i]);
}

void PrintSolid(const std::uint8_t* HWY_RESTRICT ink, std::uint8_t solid, std::uint8_t* HWY_RESTRICT layer,
                std::size_t count) {
  const double ofSolid = FreeOf(solid);
  for (std::size_t i = 0; i < count; ++i) {
    const double under = FreeOf(layer[i]), left = FreeOf(ink[i]);
    layer[i] = ToByte((1 - left) * (ofSolid * under) + left * under, kDown);
  }
}

// The layer leaves the ground free wherever no ink lies.
void PrintLayer(const std::uint8_t* HWY_RESTRICT layer, const std::uint8_t* HWY_RESTRICT covered,
                std::uint8_t paper, std::uint8_t* HWY_RESTRICT printed, std::uint8_t* HWY_RESTRICT lacking,
                std::size_t count) {
  const OnPaper onPaper(paper);
  for (std::size_t i = 0; i < count; ++i) {
    const double left = FreeOf(covered[i]), onInk = FreeOf(layer[i]) - left;
    PrintFree(FreeOf(printed[i]) * left + onPaper.Of(printed[i]) * onInk, printed[i], lacking[i]);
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
HWY_EXPORT(Cover);
HWY_EXPORT(PrintOnSolidPaper);
HWY_EXPORT(PrintWithoutPaper);
HWY_EXPORT(PrintSolid);
HWY_EXPORT(PrintLayer);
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

void Cover(const std::uint8_t* ink, std::uint8_t* covered, std::size_t count) {
  HWY_DYNAMIC_DISPATCH(Cover)(ink, covered, count);
}

void PrintWithoutPaper(const std::uint8_t* added, PaperBytes paper, std::uint8_t* printed,
                       std::uint8_t* lacking, std::size_t count) {
  if (paper.ofAdded < 255 && paper.ofOthers < 255) {
    HWY_DYNAMIC_DISPATCH(PrintWithoutPaper)(added, paper, printed, lacking, count);
  } else {
    HWY_DYNAMIC_DISPATCH(PrintOnSolidPaper)(added, printed, count);
    std::fill_n(lacking, count, std::uint8_t{0});
  }
}

void PrintSolid(const std::uint8_t* ink, std::uint8_t solid, std::uint8_t* layer, std::size_t count) {
  HWY_DYNAMIC_DISPATCH(PrintSolid)(ink, solid, layer, count);
}

void PrintLayer(const SolidLayer& layer, std::uint8_t* printed, std::uint8_t* lacking, std::size_t count) {
  HWY_DYNAMIC_DISPATCH(PrintLayer)(layer.layer, layer.covered, layer.paper, printed, lacking, count);
}
#endif
