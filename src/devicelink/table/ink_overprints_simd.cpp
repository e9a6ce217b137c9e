#include "devicelink/table/ink_overprints.h"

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

struct Layer {
  int ink;
  InkOverprints::Place place;
  Light seen;  // through the inks above it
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
    const Light low = at[0] + layer.place.part * (at[1] - at[0]),
                high = at[kRow] + layer.place.part * (at[kRow + 1] - at[kRow]);
    more += layer.seen * (low + place.part * (high - low));
  }
  return more;
}

void Print(const InkOverprints& model, std::span<const std::uint8_t* const> inks, const ByteCurve& amounts,
           std::span<std::uint8_t* const> colours, std::size_t count) {
  // Most inks print nowhere for a while.
  std::vector<int> printing;
  for (int ink = 0; ink < model.inks; ++ink)
    if (std::any_of(inks[ink], inks[ink] + count, [&](std::uint8_t byte) { return amounts[byte] != 0; }))
      printing.push_back(ink);

  std::array<Layer, kMostInks> layers;
  for (std::size_t pixel = 0; pixel < count; ++pixel) {
    std::size_t printed = 0;
    Light light = model.paper;
    for (const int ink : printing) {
      const std::uint8_t amount = amounts[inks[ink][pixel]];
      if (amount == 0) continue;
      const InkOverprints::Place place = InkOverprints::PlaceOf(amount);
      const InkOverprints::Tint& tint = model.tints[InkOverprints::kAmounts * ink + amount];
      const std::span<Layer> below(layers.data(), printed);
      const Light passing = light * tint.passes, more = FindMore(model, ink, place, below);
      light = passing + tint.adds;
      if (model.hides[ink])
        for (Layer& layer : below) layer.seen *= passing / light;
      light += light * more;
      layers[printed++] = {ink, place, Light{1, 1, 1, 1}};
    }
    for (int p = 0; p < InkOverprints::kPrimaries; ++p)
      colours[p][pixel] = static_cast<std::uint8_t>(255.5F - 255 * std::clamp(light[p], 0.0F, 1.0F));
    if (colours.size() > InkOverprints::kPrimaries)
      colours[InkOverprints::kPrimaries][pixel] = amounts[inks[model.black][pixel]];
  }
}

}  // namespace HWY_NAMESPACE
}  // namespace
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace {
HWY_EXPORT(Print);
}  // namespace

void InkOverprints::Print(std::span<const std::uint8_t* const> inks, const ByteCurve& amounts,
                          std::span<std::uint8_t* const> colours, std::size_t count) const {
  HWY_DYNAMIC_DISPATCH(Print)(*this, inks, amounts, colours, count);
}
#endif
