#include <algorithm>

#include "platform/numeric/known_colours.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "platform/numeric/known_colours_simd.cpp"
#include "hwy/foreach_target.h"
// After foreach_target.h, which includes this file once for every instruction set.
#include "hwy/highway.h"

#ifndef TQOR_KNOWN_COLOURS_ONCE
#define TQOR_KNOWN_COLOURS_ONCE

struct KnownColoursKernel {
  using Planes = std::span<const std::uint8_t* const>;
  static constexpr std::size_t kBytes = sizeof(std::uint64_t);  // of a word, one for each ink
  // Few enough that the places stay in the processor's second cache.
  static constexpr int kPlaceBits = 14;

  const std::size_t words;  // in one half of a place
  const std::uint64_t* const places;
  // Of the pixels: planes of words, and where their places begin.
  std::uint64_t* const colours;
  const std::size_t plane;
  std::uint64_t* const placesOf;
  std::uint64_t* const others;

  // The inks of that word.
  template <class Plane>
  static std::span<Plane const> InksOf(std::size_t word, std::span<Plane const> all) {
    const std::size_t first = std::min(word * kBytes, all.size());
    return all.subspan(first, std::min(kBytes, all.size() - first));
  }
};
#endif

HWY_BEFORE_NAMESPACE();
namespace {
namespace HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;
using Kernel = KnownColoursKernel;

using Words = hn::ScalableTag<std::uint64_t>;
using Bytes = hn::Rebind<std::uint8_t, Words>;

hn::Vec<Words> TakeWord(Kernel::Planes inks, std::size_t pixel) {
  const Words d;
  const hn::Rebind<std::uint32_t, Words> ofHalves;
  const auto takeHalf = [&](std::size_t first) HWY_ATTR {
    auto half = hn::Zero(ofHalves);
    for (std::size_t i = first; i < std::min(first + 4, inks.size()); ++i) {
      const auto bytes = hn::PromoteTo(ofHalves, hn::LoadU(Bytes(), inks[i] + pixel));
      half = hn::Or(half, hn::ShiftLeftSame(bytes, static_cast<int>(8 * (i - first))));
    }
    return hn::PromoteTo(d, half);
  };
  return hn::Or(takeHalf(0), hn::ShiftLeft<32>(takeHalf(4)));
}

// Answers how many others it has listed. Whole vectors are read and written.
std::size_t Find(const Kernel& known, Kernel::Planes inks, std::span<std::uint8_t* const> printed,
                 std::size_t count) {
  // The upper bits of a product with the golden ratio depend on all of a word.
  constexpr std::uint64_t kFactor = 0x9E3779B97F4A7C15;
  const Words d;
  std::size_t listed = 0;
  for (std::size_t pixel = 0; pixel < count; pixel += hn::Lanes(d)) {
    std::uint64_t* const colours = known.colours + pixel;
    auto mixed = hn::Zero(d);
    for (std::size_t word = 0; word < known.words; ++word) {
      const auto colour = TakeWord(Kernel::InksOf(word, inks), pixel);
      hn::StoreU(colour, d, colours + word * known.plane);
      mixed = hn::Mul(hn::Xor(mixed, colour), hn::Set(d, kFactor));
    }
    const auto place = hn::Mul(hn::ShiftRight<64 - Kernel::kPlaceBits>(mixed), hn::Set(d, 2 * known.words));
    hn::StoreU(place, d, known.placesOf + pixel);
    const auto wordAt = [&](std::size_t number) HWY_ATTR {
      return hn::GatherIndex(d, known.places + number, hn::BitCast(hn::RebindToSigned<Words>(), place));
    };
    auto difference = hn::Zero(d);
    for (std::size_t word = 0; word < known.words; ++word) {
      const auto colour = hn::LoadU(d, colours + word * known.plane);
      difference = hn::Or(difference, hn::Xor(colour, wordAt(word)));
      auto bytes = wordAt(known.words + word);
      for (std::uint8_t* const plane : Kernel::InksOf(word, printed)) {
        hn::StoreU(hn::TruncateTo(Bytes(), bytes), Bytes(), plane + pixel);
        bytes = hn::ShiftRight<8>(bytes);
      }
    }
    const auto isOther = hn::Ne(difference, hn::Zero(d));
    listed += hn::CompressStore(hn::Iota(d, pixel), isOther, d, known.others + listed);
  }
  return listed;
}

}  // namespace HWY_NAMESPACE
}  // namespace
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace {
HWY_EXPORT(Find);
}

KnownColours::KnownColours(std::size_t inks, std::size_t printedInks)
    : inks_(inks),
      printedInks_(printedInks),
      words_((std::max(inks, printedInks) + KnownColoursKernel::kBytes - 1) / KnownColoursKernel::kBytes) {}

std::span<const std::uint32_t> KnownColours::Find(const std::uint8_t* const* inks, std::size_t count,
                                                  std::uint8_t* const* printed) {
  // Nobody told what the last ones print.
  if (!newColours_.empty()) Forget();
  newColours_.clear();
  if (places_.empty()) {
    places_.resize((2 * words_) << KnownColoursKernel::kPlaceBits);
    // No ink at all has the first place. Anything else there, and no ink elsewhere, is never found.
    places_[0] = 1;
  }
  plane_ = count + kRoom;
  colours_.resize(words_ * plane_);
  placesOf_.resize(plane_);
  others_.resize(plane_);
  const KnownColoursKernel kernel{words_, places_.data(),   colours_.data(),
                                  plane_, placesOf_.data(), others_.data()};
  others_.resize(HWY_DYNAMIC_DISPATCH(Find)(kernel, {inks, inks_}, {printed, printedInks_}, count));
  while (!others_.empty() && others_.back() >= count) others_.pop_back();

  // Until it is known what they print, their places hold their numbers.
  numbersOf_.resize(others_.size());
  newColours_.resize(others_.size());
  std::uint32_t *const numbers = numbersOf_.data(), *const newColours = newColours_.data();
  std::uint32_t found = 0;
  for (std::size_t i = 0; i < others_.size(); ++i) {
    // Nobody could guess which of them are new: all take the same steps.
    const std::uint64_t pixel = others_[i];
    std::uint64_t* const place = &places_[placesOf_[pixel]];
    const bool isNew = !IsAt(place, pixel);
    for (std::size_t word = 0; word < words_; ++word) place[word] = colours_[word * plane_ + pixel];
    const std::uint64_t number = isNew ? found : place[words_];
    place[words_] = number;
    numbers[i] = static_cast<std::uint32_t>(number);
    newColours[found] = static_cast<std::uint32_t>(pixel);
    found += isNew;
  }
  newColours_.resize(found);
  return newColours_;
}

void KnownColours::Add(const std::uint8_t* const* newColours, std::uint8_t* const* printed) {
  // Bytes may be anything to a compiler: what they don't change stays apart.
  const std::size_t others = others_.size(), count = newColours_.size();
  const std::uint64_t* const pixels = others_.data();
  const std::uint32_t* const numbers = numbersOf_.data();
  for (std::size_t ink = 0; ink < printedInks_; ++ink) {
    const std::uint8_t* const from = newColours[ink];
    std::uint8_t* const to = printed[ink];
    for (std::size_t i = 0; i < others; ++i) to[pixels[i]] = from[numbers[i]];
  }
  std::vector<std::uint64_t> bytes(count);
  for (std::size_t word = 0; word < words_; ++word) {
    std::ranges::fill(bytes, 0);
    int shift = 0;
    for (const std::uint8_t* const plane :
         KnownColoursKernel::InksOf(word, std::span(newColours, printedInks_))) {
      for (std::size_t i = 0; i < count; ++i) bytes[i] |= std::uint64_t{plane[i]} << shift;
      shift += 8;
    }
    for (std::size_t i = 0; i < count; ++i) {
      std::uint64_t* const place = &places_[placesOf_[newColours_[i]]];
      // Unless a later one has taken it.
      if (IsAt(place, newColours_[i])) place[words_ + word] = bytes[i];
    }
  }
  newColours_.clear();
}
#endif
