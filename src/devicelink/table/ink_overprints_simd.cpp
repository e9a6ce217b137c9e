#include "devicelink/table/ink_overprints.h"

#include <bit>
#include <utility>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "devicelink/table/ink_overprints_simd.cpp"
#include "hwy/foreach_target.h"
// After foreach_target.h, which includes this file once for every instruction set.
#include "hwy/highway.h"

// Compilers turn the plain sums into vectors; Highway chooses between the instruction sets.
HWY_BEFORE_NAMESPACE();
namespace {
namespace HWY_NAMESPACE {

using Light = InkOverprints::Light;
using Process = InkOverprints::Process;

struct Layer {
  int ink;
  InkOverprints::Place place;
  Light seen;  // through the inks above it
};

HWY_INLINE Light Mix(const Light& low, const Light& high, float part) { return low + part * (high - low); }

// Grids over process inks. A colour lies between one point more than there are inks; inks that are missing
// take no steps.
class ProcessGrid {
 public:
  ProcessGrid(const Process& process, std::span<const std::uint8_t* const> inks, int points)
      : points_(points) {
    planes_.fill(inks.front());
    int step = 1;
    for (std::size_t i = process.inks.size(); i-- > 0; step *= points) {
      planes_[i] = inks[process.inks[i]];
      steps_[i] = step;
    }
  }

  HWY_INLINE void Find(std::size_t pixel) {
    // The way to the next point with the number of the ink in its last bits: sorted without a branch.
    std::array<std::uint32_t, kInks> parts;
    int at = 0;
    for (std::uint32_t i = 0; i < kInks; ++i) {
      const auto [below, part] = InkOverprints::PlaceOf(planes_[i][pixel], points_);
      at += below * steps_[i];
      parts[i] = (std::bit_cast<std::uint32_t>(part) & ~kNumber) | i;
    }
    for (const auto& [one, other] : {std::pair(0, 1), {2, 3}, {0, 2}, {1, 3}, {1, 2}}) {
      const std::uint32_t a = parts[one], b = parts[other];
      parts[one] = std::max(a, b);
      parts[other] = std::min(a, b);
    }
    float rest = 1;
    for (std::size_t i = 0; i < kInks; ++i) {
      const auto part = std::bit_cast<float>(parts[i] & ~kNumber);
      at_[i] = at;
      weights_[i] = rest - part;
      rest = part;
      at += steps_[parts[i] & kNumber];
    }
    at_[kInks] = at;
    weights_[kInks] = rest;
  }

  template <class ValueAt>
  HWY_INLINE Light Sum(const ValueAt& valueAt) const {
    Light sum{};
    for (std::size_t i = 0; i <= kInks; ++i) sum += weights_[i] * valueAt(at_[i]);
    return sum;
  }

 private:
  static constexpr std::size_t kInks = InkOverprints::kMostProcessInks;
  static constexpr std::uint32_t kNumber = kInks - 1;
  const int points_;
  std::array<const std::uint8_t*, kInks> planes_;
  std::array<int, kInks> steps_{};
  std::array<int, kInks + 1> at_{};
  std::array<float, kInks + 1> weights_{};
};

// By how much more light there is than the tints tell.
HWY_INLINE Light FindMore(const InkOverprints& model, int ink, InkOverprints::Place place,
                          std::span<const Layer> below) {
  const int* const starts = &model.starts[InkOverprints::PairOf(ink, 0)];
  Light more{};
  for (const Layer& layer : below) {
    const int start = starts[layer.ink];
    if (start < 0) continue;
    constexpr int kRow = InkOverprints::kPoints;
    const Light* const at = &model.corrections[start + place.below * kRow + layer.place.below];
    more += layer.seen * Mix(Mix(at[0], at[1], layer.place.part),
                             Mix(at[kRow], at[kRow + 1], layer.place.part), place.part);
  }
  return more;
}

// The same of an ink together with a process colour.
HWY_INLINE Light FindMore(const Process& process, const ProcessGrid& grid, int ink,
                          InkOverprints::Place place) {
  const Light* const first = &process.corrections[ink][place.below];
  return grid.Sum([&](int point) {
    const Light* const at = first + point * InkOverprints::kPoints;
    return Mix(at[0], at[1], place.part);
  });
}

void Print(const InkOverprints& model, std::span<const std::uint8_t* const> inks,
           std::span<std::uint8_t* const> colours, std::size_t count) {
  // Most inks print nowhere for a while. The process inks stand for themselves at the last of them.
  const Process& process = model.process;
  const int lastOfProcess = process.inks.empty() ? -1 : process.inks.back();
  std::vector<int> printing;
  for (int ink = 0; ink < model.inks; ++ink) {
    const bool isOfProcess = std::ranges::count(process.inks, ink) > 0;
    const auto prints = [&](int one) {
      return std::any_of(inks[one], inks[one] + count, [](std::uint8_t amount) { return amount != 0; });
    };
    if (isOfProcess ? ink == lastOfProcess && std::ranges::any_of(process.inks, prints) : prints(ink))
      printing.push_back(ink);
  }

  std::array<Layer, kMostInks> layers;
  ProcessGrid ofProcess(process, inks, Process::kColourPoints),
      withProcess(process, inks, Process::kCorrectionPoints);
  for (std::size_t pixel = 0; pixel < count; ++pixel) {
    std::size_t printed = 0;
    bool isOnProcess = false;
    Light light = model.paper, processSeen{};
    for (const int ink : printing) {
      const std::span<Layer> below(layers.data(), printed);
      if (ink == lastOfProcess) {
        ofProcess.Find(pixel);
        light *= ofProcess.Sum([&](int point) { return process.passes[point]; });
        withProcess.Find(pixel);
        Light more{};
        for (const Layer& layer : below)
          more += layer.seen * FindMore(process, withProcess, layer.ink, layer.place);
        light += light * more;
        isOnProcess = true;
        processSeen = Light{1, 1, 1, 1};
        continue;
      }
      const std::uint8_t amount = inks[ink][pixel];
      if (amount == 0) continue;
      const InkOverprints::Place place = InkOverprints::PlaceOf(amount);
      const InkOverprints::Tint& tint = model.tints[InkOverprints::kAmounts * ink + amount];
      const Light passing = light * tint.passes;
      Light more = FindMore(model, ink, place, below);
      if (isOnProcess) more += processSeen * FindMore(process, withProcess, ink, place);
      light = passing + tint.adds;
      if (model.hides[ink]) {
        const Light seen = passing / light;
        for (Layer& layer : below) layer.seen *= seen;
        processSeen *= seen;
      }
      light += light * more;
      layers[printed++] = {ink, place, Light{1, 1, 1, 1}};
    }
    for (int p = 0; p < InkOverprints::kPrimaries; ++p)
      colours[p][pixel] = static_cast<std::uint8_t>(255.5F - 255 * std::clamp(light[p], 0.0F, 1.0F));
  }
}

}  // namespace HWY_NAMESPACE
}  // namespace
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace {
HWY_EXPORT(Print);
}  // namespace

void InkOverprints::Print(std::span<const std::uint8_t* const> inks, std::span<std::uint8_t* const> colours,
                          std::size_t count) const {
  HWY_DYNAMIC_DISPATCH(Print)(*this, inks, colours, count);
}
#endif
