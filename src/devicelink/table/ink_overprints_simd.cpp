/*
 * Works out the light that overprinted inks leave, 128 pixels at a time, and turns it into places
 * on a colour table. ListLayers picks the inks that print, from the bottom up. Print then sends
 * every block through them: TakeAmounts loads a layer, Block::Print lays it over the light so far,
 * and Tell scales the result at the end. Block holds what these steps share: the light, the
 * pending differences and the two process grids. So a layer needs its amounts before it prints,
 * and layers can't change places. The code is compiled for several instruction sets, one of which
 * is chosen at run time.
 */
#include <algorithm>
#include <bit>
#include <utility>

#include "devicelink/table/ink_overprints.h"
#include "devicelink/table/ink_pairs.h"

// The corners of cells come from arrays of vectors, which those of variable length do not allow.
#define HWY_DISABLED_TARGETS (HWY_SVE | HWY_SVE2 | HWY_SVE_256 | HWY_SVE2_128 | HWY_RVV)
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "devicelink/table/ink_overprints_simd.cpp"
#include "hwy/foreach_target.h"
// After foreach_target.h, which includes this file once for every instruction set.
#include "hwy/highway.h"
// After highway.h.
#include "platform/numeric/cell_corners-inl.h"

// Compilers turn the plain sums into vectors; Highway chooses between the instruction sets.
HWY_BEFORE_NAMESPACE();
namespace {
namespace HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

using Light = InkOverprints::Light;
using Place = InkOverprints::Place;
using Planes = std::span<const std::uint8_t* const>;

// So many pixels pass through one ink after the other, and stay in the nearest cache.
constexpr std::size_t kBlock = 128;
constexpr int kProcess = -1;  // as an ink: all process inks together

// The amounts are taken anew for each block. After that, seen shrinks whenever a hiding ink is
// printed above this layer in the same block.
struct Layer {
  int ink;
  alignas(64) std::uint8_t amounts[kBlock];  // of process inks: 0 where there are none
  std::uint64_t pixels[kBlock / 64];         // that have some, a bit for each
  Light seen[kBlock];                        // through the inks above it

  // Once the amounts are there.
  void Begin() {
    for (std::size_t i = 0; i < std::size(pixels); ++i) {
      pixels[i] = 0;
      for (std::size_t bit = 0; bit < 64; ++bit)
        pixels[i] |= std::uint64_t{amounts[64 * i + bit] != 0} << bit;
    }
    std::ranges::fill(seen, Light{1, 1, 1, 1});
  }
};

// Pixels that have both.
template <class Visit>
HWY_INLINE void ForEachPixel(const Layer& one, const Layer& other, const Visit& visit) {
  // Each round visits the lowest bit that is set and clears it: 0b1010 gives pixels 1 and 3. The
  // same layer given twice visits all pixels that it has.
  for (std::size_t i = 0; i < std::size(one.pixels); ++i)
    for (std::uint64_t rest = one.pixels[i] & other.pixels[i]; rest != 0; rest &= rest - 1)
      visit(64 * i + std::countr_zero(rest));
}

HWY_INLINE Light Mix(const Light& low, const Light& high, float part) { return low + part * (high - low); }

// A grid over process inks. A colour lies between one point more than there are inks.
class ProcessGrid {
 public:
  static constexpr std::size_t kInks = InkOverprints::kProcessInks;

  // Works on a full block whatever the count, so the amounts have to be padded.
  void Find(const std::uint8_t (&amounts)[kInks][kBlock], int points) {
    const hn::ScalableTag<std::uint32_t> d;
    const hn::RebindToSigned<decltype(d)> ofNumbers;
    const hn::RebindToFloat<decltype(d)> ofShares;
    const hn::Rebind<std::uint8_t, decltype(d)> ofBytes;
    // With 13 points a solid lies at 255 * 257 * 12 = 786420, which is cell 11 and 65524 of 65536.
    // So 255 never starts a cell beyond the grid.
    const auto cells = hn::Set(d, 257 * (points - 1));  // in 65536ths; a solid ends the last one
    for (std::size_t pixel = 0; pixel < kBlock; pixel += hn::Lanes(d)) {
      hn::Vec<decltype(d)> first = hn::Zero(d), keys[kInks];
      std::uint32_t step = 1;
      // The last ink moves by one point, each one before it by a whole row more: for 13 points the
      // steps are 1, 13, 169 and 2197.
      for (std::size_t i = kInks; i-- > 0; step *= points) {
        const auto place = hn::Mul(hn::PromoteTo(d, hn::LoadU(ofBytes, amounts[i] + pixel)), cells);
        first = hn::Add(first, hn::Mul(hn::ShiftRight<16>(place), hn::Set(d, step)));
        // The fraction fills the upper 16 bits and the step the lower ones, so whoever orders the
        // keys orders the fractions and takes the steps along. The shift pushes out the number of
        // the cell. Steps have to stay below 65536.
        keys[i] = hn::Or(hn::ShiftLeft<16>(place), hn::Set(d, step));
      }
      ForEachCorner(first, keys, [&](int corner, auto point, auto share) HWY_ATTR {
        const auto part = hn::ConvertTo(ofShares, hn::BitCast(ofNumbers, share));
        hn::Store(point, d, points_[corner] + pixel);
        hn::Store(hn::Mul(part, hn::Set(ofShares, 0x1p-16F)), ofShares, shares_[corner] + pixel);
      });
    }
  }

  template <class Add>
  HWY_INLINE void ForEachPoint(std::size_t pixel, const Add& add) const {
    for (std::size_t i = 0; i <= kInks; ++i) add(points_[i][pixel], shares_[i][pixel]);
  }

 private:
  // Aligned because Find writes whole vectors with hn::Store, which demands it.
  alignas(64) std::uint32_t points_[kInks + 1][kBlock];
  alignas(64) float shares_[kInks + 1][kBlock];
};

// One object serves all blocks of a call: Begin, then TakeAmounts and Print for each layer from
// the bottom up, then Tell.
class Block {
 public:
  explicit Block(const InkOverprints& model) : model_(model) {
    for (int amount = 0; amount < InkOverprints::kAmounts; ++amount)
      places_[amount] = InkOverprints::PlaceOf(static_cast<std::uint8_t>(amount));
  }

  void Begin(std::size_t count) {
    count_ = count;
    std::fill_n(light_, count, Light{1, 1, 1, 1});
  }
  // Those of its ink, from this pixel on.
  void TakeAmounts(Planes inks, std::size_t first, Layer& layer);
  void Print(const Layer& layer, std::span<Layer> below);
  // From 0 for the brightest light to so much for black.
  void Tell(float brightest, float black, std::span<std::uint16_t* const> colours, std::size_t first) const;

 private:
  // By how much more light there is than the tints of two layers tell.
  void AddMore(const Layer& layer, const Layer& below);
  void AddMoreWithProcess(const Layer& ink, const Layer& layer, const Layer& below);
  void PrintProcess(const Layer& layer);
  void PrintInk(const Layer& layer, std::span<Layer> below);

  const InkOverprints& model_;
  std::size_t count_ = 0;
  Place places_[InkOverprints::kAmounts];
  Light light_[kBlock], more_[kBlock]{};  // the second one of the next layer alone
  ProcessGrid process_, withProcess_;
};

void Block::TakeAmounts(Planes inks, std::size_t first, Layer& layer) {
  const auto take = [&](int ink, std::uint8_t* amounts) {
    // Zeros after the last pixel keep the bits of the layer clear there, so nothing beyond the
    // count is visited.
    std::fill(std::copy_n(inks[ink] + first, count_, amounts), amounts + kBlock, 0);
  };
  if (layer.ink == kProcess) {
    std::uint8_t amounts[ProcessGrid::kInks][kBlock];
    for (std::size_t i = 0; i < ProcessGrid::kInks; ++i) take(model_.process.inks[i], amounts[i]);
    // The OR is 0 just where none of the four prints, and only that is asked of it. The amounts
    // themselves go into the grids.
    for (std::size_t pixel = 0; pixel < kBlock; ++pixel)
      layer.amounts[pixel] = amounts[0][pixel] | amounts[1][pixel] | amounts[2][pixel] | amounts[3][pixel];
    // There is at most one process layer, so the block needs only one of each grid. Inks above it
    // still read withProcess_ when this layer is done.
    process_.Find(amounts, InkOverprints::Process::kColourPoints);
    withProcess_.Find(amounts, InkOverprints::Process::kCorrectionPoints);
  } else {
    take(layer.ink, layer.amounts);
  }
  layer.Begin();
}

void Block::AddMore(const Layer& layer, const Layer& below) {
  // The ink that isn't a process ink comes first, whichever of the two lies on top; what is seen
  // is still that of the lower layer.
  if (layer.ink == kProcess) return AddMoreWithProcess(below, layer, below);
  if (below.ink == kProcess) return AddMoreWithProcess(layer, layer, below);
  // Layers come in rising order, so the upper ink has the larger number, as PairOf needs.
  const int start = model_.starts[InkOverprints::PairOf(layer.ink, below.ink)];
  if (start < 0) return;
  constexpr int kRow = InkOverprints::kPoints;
  const Light* const grid = &model_.corrections[start];
  ForEachPixel(layer, below, [&](std::size_t pixel) HWY_ATTR {
    // On 17 points, amount 128 lies at 16 / 255 * 128 = 8.03: row 8 with a part of 0.03. 255 stays
    // in cell 15 with a part of 1, so the reads at the next row and column remain in the grid.
    const Place upper = places_[layer.amounts[pixel]], lower = places_[below.amounts[pixel]];
    const Light* const at = grid + upper.below * kRow + lower.below;
    // What the inks between the two cover of the lower one weakens the difference by as much.
    more_[pixel] += below.seen[pixel] *
                    Mix(Mix(at[0], at[1], lower.part), Mix(at[kRow], at[kRow + 1], lower.part), upper.part);
  });
}

void Block::AddMoreWithProcess(const Layer& ink, const Layer& layer, const Layer& below) {
  const Light* const corrections = model_.process.corrections[ink.ink].data();
  ForEachPixel(layer, below, [&](std::size_t pixel) HWY_ATTR {
    const Place place = places_[ink.amounts[pixel]];
    Light low{}, high{};
    // Both neighbouring amounts of the ink are summed over the process points first, so that its
    // own part is mixed in only once.
    withProcess_.ForEachPoint(pixel, [&](std::uint32_t point, float share) HWY_ATTR {
      const Light* const at = corrections + point * InkOverprints::kPoints + place.below;
      low += share * at[0];
      high += share * at[1];
    });
    more_[pixel] += below.seen[pixel] * Mix(low, high, place.part);
  });
}

// Multiplies the light by a mixture of what the surrounding points let pass. Unlike PrintInk, it
// leaves what is seen of lower layers as it is.
void Block::PrintProcess(const Layer& layer) {
  const Light* const passes = model_.process.passes.data();
  ForEachPixel(layer, layer, [&](std::size_t pixel) HWY_ATTR {
    Light passing{};
    process_.ForEachPoint(
        pixel, [&](std::uint32_t point, float share) HWY_ATTR { passing += share * passes[point]; });
    light_[pixel] *= passing;
  });
}

void Block::PrintInk(const Layer& layer, std::span<Layer> below) {
  const InkOverprints::Tint* const tints = &model_.tints[InkOverprints::kAmounts * layer.ink];
  const bool hides = model_.hides[layer.ink];
  ForEachPixel(layer, layer, [&](std::size_t pixel) HWY_ATTR {
    const auto& [passes, adds] = tints[layer.amounts[pixel]];
    const Light passing = light_[pixel] * passes;
    light_[pixel] = passing + adds;
    if (!hides) return;
    // The share of the new light that still comes from below. With light 0.5, passes 0.4 and adds
    // 0.3, 0.2 of 0.5 comes through, so lower layers count for 0.4 of what they did.
    const Light seen = passing / light_[pixel];
    for (Layer& one : below) one.seen[pixel] *= seen;
  });
}

void Block::Print(const Layer& layer, std::span<Layer> below) {
  // This has to come before PrintInk, which lowers what is seen of the layers below: the
  // differences are weighted by the inks between, not by this one.
  for (const Layer& one : below) AddMore(layer, one);
  layer.ink == kProcess ? PrintProcess(layer) : PrintInk(layer, below);
  ForEachPixel(layer, layer, [&](std::size_t pixel) HWY_ATTR {
    // The difference is relative: 0.1 makes the light 1.1 times as bright. It was gathered only
    // where this layer prints, so clearing it at these pixels leaves nothing for the next layer.
    light_[pixel] += light_[pixel] * std::exchange(more_[pixel], Light{});
  });
}

void Block::Tell(float brightest, float black, std::span<std::uint16_t* const> colours,
                 std::size_t first) const {
  const Light none{}, all = none + 1;
  for (std::size_t pixel = 0; pixel < count_; ++pixel) {
    Light light = light_[pixel] / brightest;
    light = light < none ? none : light;
    light = light > all ? all : light;
    // On 17 points black is 4080, so light 0.25 gives 4080 - 1020 = 3060. The 0.5 makes the cast
    // round instead of cutting off.
    const Light place = black - black * light + 0.5F;
    for (int p = 0; p < InkOverprints::kPrimaries; ++p)
      colours[p][first + pixel] = static_cast<std::uint16_t>(place[p]);
  }
}

// Most inks print nowhere for a while. The process inks stand for themselves at the last of them.
std::vector<Layer> ListLayers(const InkOverprints& model, Planes inks, std::size_t count) {
  const auto prints = [&](int ink) { return HasInk(inks[ink], count); };
  const auto& process = model.process.inks;
  std::vector<Layer> layers;
  for (int ink = 0; ink < model.inks; ++ink) {
    if (std::ranges::count(process, ink) == 0) {
      if (prints(ink)) layers.emplace_back().ink = ink;
    } else if (ink == process.back() && std::ranges::any_of(process, prints)) {
      layers.emplace_back().ink = kProcess;
    }
  }
  return layers;
}

void Print(const InkOverprints& model, Planes inks, int points, std::span<std::uint16_t* const> colours,
           std::size_t count) {
  std::vector<Layer> layers = ListLayers(model, inks, count);
  // Up to 258 points, black fits the 16 bits of a place.
  const float brightest = model.GetBrightest(points), black = static_cast<float>(255 * (points - 1));
  Block block(model);
  for (std::size_t first = 0; first < count; first += kBlock) {
    block.Begin(std::min(count - first, kBlock));
    for (std::size_t i = 0; i < layers.size(); ++i) {
      block.TakeAmounts(inks, first, layers[i]);
      // Only the layers below are handed over; those above haven't taken the amounts of this block
      // yet.
      block.Print(layers[i], std::span(layers).first(i));
    }
    block.Tell(brightest, black, colours, first);
  }
}

}  // namespace HWY_NAMESPACE
}  // namespace
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace {
// Lists the compiled versions that the dispatch below picks from, in just one of the passes over
// this code.
HWY_EXPORT(Print);
}  // namespace

void InkOverprints::Print(std::span<const std::uint8_t* const> inks, int points,
                          std::span<std::uint16_t* const> colours, std::size_t count) const {
  HWY_DYNAMIC_DISPATCH(Print)(*this, inks, points, colours, count);
}
#endif
