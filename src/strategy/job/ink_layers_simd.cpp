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
class Free {
 public:
  explicit Free(InkCodes codes)
      : solid_(codes.solid), range_(codes.noInk - codes.solid), share_(1 / range_) {}

  double Of(std::uint8_t byte) const { return (byte - solid_) * share_; }

  // Parts of a level are dropped after `added`. Whole levels may have lost their last digits by then.
  std::uint8_t ToByte(double free, double added) const {
    constexpr double kLost = 1e-9;
    return static_cast<std::uint8_t>(static_cast<int>(free * range_ + (solid_ + added + kLost)));
  }

 private:
  double solid_, range_, share_;
};
constexpr double kNearest = 0.5, kDown = 0;

constexpr std::size_t kPart = 128;

// Whether any ink prints in the part that begins there.
bool HasInk(std::span<const std::uint8_t* const> inks, std::uint8_t noInk, std::size_t first) {
  const hn::CappedTag<std::uint8_t, kPart> d;
  const auto blank = hn::Set(d, noInk);
  auto difference = hn::Zero(d);
  for (const std::uint8_t* ink : inks)
    for (std::size_t i = first; i < first + kPart; i += hn::Lanes(d))
      difference = hn::Or(difference, hn::Xor(hn::LoadU(d, ink + i), blank));
  return !hn::AllTrue(d, hn::Eq(difference, hn::Zero(d)));
}

std::size_t FindSamples(Find what, std::span<const std::uint8_t* const> inks, int noInk, std::size_t first,
                        std::size_t end) {
  const auto blank = static_cast<std::uint8_t>(noInk);
  for (; first + kPart <= end; first += kPart)
    if (HasInk(inks, blank, first) == (what == Find::ink)) return first;
  const bool hasInk = std::ranges::any_of(inks, [=](const std::uint8_t* ink) {
    return std::any_of(ink + first, ink + end, [=](std::uint8_t byte) { return byte != blank; });
  });
  return hasInk == (what == Find::ink) ? first : end;
}

void KnockOut(const std::uint8_t* HWY_RESTRICT by, double strength, std::uint8_t* HWY_RESTRICT ink,
              std::size_t count, InkCodes codes) {
  const Free free(codes);
  for (std::size_t i = 0; i < count; ++i) {
    const double left = 1 - strength * (1 - free.Of(by[i]));
    ink[i] = free.ToByte(1 - left * (1 - free.Of(ink[i])), kNearest);
  }
}

void AddInk(const std::uint8_t* HWY_RESTRICT ink, std::uint8_t* HWY_RESTRICT sum, std::size_t count,
            InkCodes codes) {
  const int sign = codes.solid < codes.noInk ? -1 : 1, noInk = sign * codes.noInk, solid = sign * codes.solid;
  for (std::size_t i = 0; i < count; ++i)
    sum[i] = static_cast<std::uint8_t>(sign * std::min(sign * (sum[i] + ink[i]) - noInk, solid));
}

void Hide(const std::uint8_t* HWY_RESTRICT ink, std::uint8_t* HWY_RESTRICT hiding, std::size_t count) {
  for (std::size_t i = 0; i < count; ++i) {
    const auto open = static_cast<std::uint8_t>(255 - hiding[i]);
    hiding[i] = static_cast<std::uint8_t>(255 - mul(open, static_cast<std::uint8_t>(255 - ink[i])));
  }
}

void Show(const std::uint8_t* HWY_RESTRICT ofInk, const std::uint8_t* HWY_RESTRICT ink,
          const std::uint8_t* HWY_RESTRICT hiding, std::uint8_t* HWY_RESTRICT shown, std::size_t count) {
  for (std::size_t i = 0; i < count; ++i) {
    const int before = hiding[i] * (255 - ink[i]), now = 255 * ink[i], both = std::max(before + now, 1);
    if (now > 0) shown[i] = static_cast<std::uint8_t>((before * shown[i] + now * ofInk[i] + both / 2) / both);
  }
}

// What is printed without its paper. Under a paper that is a solid itself, nothing can be told of others.
class OnPaper {
 public:
  OnPaper(Free free, std::uint8_t paper)
      : free_(free), paper_(paper), perPaper_(free.Of(paper) == 0 ? 0 : 1 / free.Of(paper)) {}

  double Of(std::uint8_t byte) const {
    return perPaper_ == 0 || byte == paper_ ? 1 : free_.Of(byte) * perPaper_;
  }

 private:
  Free free_;
  std::uint8_t paper_;
  double perPaper_;
};

// What is seen in place of what is hidden.
template <class Print>
void WithShown(const std::uint8_t* shown, const OnPaper& onPaper, const Print& print) {
  if (shown)
    print([&](std::size_t i) { return onPaper.Of(shown[i]); });
  else
    print([](std::size_t) { return 1.0; });
}

// Where larger bytes are more ink, inks that hide others hide their paper, too.
template <bool isPaperHidden>
void PrintOnOnePaper(const std::uint8_t* HWY_RESTRICT added, PaperBytes paper,
                     const std::uint8_t* HWY_RESTRICT hiding, const std::uint8_t* shown,
                     std::uint8_t* HWY_RESTRICT printed, std::size_t count, InkCodes codes) {
  const Free free(codes);
  const double paperFree = free.Of(paper.ofAdded);
  WithShown(shown, OnPaper(free, paper.ofOthers), [&](const auto& shownAt) {
    for (std::size_t i = 0; i < count; ++i) {
      const double hidden = hiding[i] / 255.0, open = 1 - hidden, under = free.Of(printed[i]) * open;
      const double seen = hidden * shownAt(i);
      const double ground =
          isPaperHidden ? (under + seen) / (paperFree * open + hidden) : under / paperFree + seen;
      printed[i] = free.ToByte(std::min(1.0, free.Of(added[i]) * ground), kNearest);
    }
  });
}

void PrintWithoutPaper(const std::uint8_t* added, PaperBytes paper, const std::uint8_t* hiding,
                       const std::uint8_t* shown, std::uint8_t* printed, std::size_t count, InkCodes codes) {
  const auto print = codes.solid > codes.noInk ? PrintOnOnePaper<true> : PrintOnOnePaper<false>;
  print(added, paper, hiding, shown, printed, count, codes);
}

void PrintSolid(const std::uint8_t* HWY_RESTRICT ink, const SolidInk& solid, std::uint8_t* HWY_RESTRICT layer,
                std::size_t count, InkCodes codes) {
  const Free free(codes), freeOfInk(solid.inkCodes);
  const double replaced = free.Of(solid.solid) * solid.opacity, multiplied = free.Of(solid.solid) - replaced;
  for (std::size_t i = 0; i < count; ++i) {
    const double under = free.Of(layer[i]), left = freeOfInk.Of(ink[i]);
    layer[i] = free.ToByte((1 - left) * (multiplied * under + replaced) + left * under, kDown);
  }
}

void PrintLayer(const std::uint8_t* HWY_RESTRICT layer, const std::uint8_t* HWY_RESTRICT hiding,
                const std::uint8_t* HWY_RESTRICT covered, const SolidLayer& how,
                std::uint8_t* HWY_RESTRICT printed, std::size_t count, InkCodes codes) {
  const Free free(codes), freeOfCovered(how.coveredCodes);
  const OnPaper onPaper(free, how.paper);
  WithShown(how.shown, onPaper, [&](const auto& shownAt) {
    for (std::size_t i = 0; i < count; ++i) {
      const double hidden = hiding[i] / 255.0, left = freeOfCovered.Of(covered[i]);
      const double ground = free.Of(printed[i]) * left + onPaper.Of(printed[i]) * (1 - left);
      const double seen = ground * (1 - hidden) + hidden * shownAt(i);
      printed[i] = free.ToByte(std::min(1.0, free.Of(layer[i]) * seen), kNearest);
    }
  });
}

}  // namespace HWY_NAMESPACE
}  // namespace
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace {
HWY_EXPORT(FindSamples);
HWY_EXPORT(KnockOut);
HWY_EXPORT(AddInk);
HWY_EXPORT(Hide);
HWY_EXPORT(Show);
HWY_EXPORT(PrintWithoutPaper);
HWY_EXPORT(PrintSolid);
HWY_EXPORT(PrintLayer);
}  // namespace

std::size_t FindSamples(Find what, std::span<const std::uint8_t* const> inks, int noInk, std::size_t first,
                        std::size_t end) {
  return HWY_DYNAMIC_DISPATCH(FindSamples)(what, inks, noInk, first, end);
}

void KnockOut(const std::uint8_t* by, double strength, std::uint8_t* ink, std::size_t count, InkCodes codes) {
  HWY_DYNAMIC_DISPATCH(KnockOut)(by, strength, ink, count, codes);
}

void AddInk(const std::uint8_t* ink, std::uint8_t* sum, std::size_t count, InkCodes codes) {
  HWY_DYNAMIC_DISPATCH(AddInk)(ink, sum, count, codes);
}

void Hide(const std::uint8_t* ink, std::uint8_t* hiding, std::size_t count) {
  HWY_DYNAMIC_DISPATCH(Hide)(ink, hiding, count);
}

void Show(const std::uint8_t* ofInk, const std::uint8_t* ink, const std::uint8_t* hiding, std::uint8_t* shown,
          std::size_t count) {
  HWY_DYNAMIC_DISPATCH(Show)(ofInk, ink, hiding, shown, count);
}

void PrintWithoutPaper(const std::uint8_t* added, PaperBytes paper, const std::uint8_t* hiding,
                       const std::uint8_t* shown, std::uint8_t* printed, std::size_t count, InkCodes codes) {
  // Nothing can be told of others under a solid.
  if (paper.ofAdded != codes.solid)
    HWY_DYNAMIC_DISPATCH(PrintWithoutPaper)(added, paper, hiding, shown, printed, count, codes);
}

void PrintSolid(const SolidInk& ink, std::uint8_t* layer, std::size_t count, InkCodes codes) {
  HWY_DYNAMIC_DISPATCH(PrintSolid)(ink.ink, ink, layer, count, codes);
}

void PrintLayer(const SolidLayer& layer, std::uint8_t* printed, std::size_t count, InkCodes codes) {
  HWY_DYNAMIC_DISPATCH(PrintLayer)(layer.layer, layer.hiding, layer.covered, layer, printed, count, codes);
}
#endif
