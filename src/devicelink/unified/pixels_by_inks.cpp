/*
 * Finds runs of neighbouring pixels with the same inks, comparing eight pixels at a time, and
 * gives them out set by set. FindStarts fills runs_ anew from the planes, and TakeSet moves the
 * runs of one set from there to ofSet_.
 */
#include "devicelink/unified/pixels_by_inks.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "platform/numeric/bytes.h"

void PixelsByInks::FindStarts(std::span<const std::uint8_t* const> planes, std::size_t count) {
  static_assert(std::endian::native == std::endian::little);
  // A byte tells eight inks of a pixel, and a word eight pixels.
  constexpr std::size_t kBits = 8;
  const std::size_t width = (count + kBits - 1) / kBits * kBits, bytes = (planes.size() + kBits - 1) / kBits;
  sets_.assign(bytes * width, 0);
  for (std::size_t ink = 0; ink < planes.size(); ink += kBits)
    MarkBytes(planes.subspan(ink, std::min(kBits, planes.size() - ink)), count, &sets_[ink / kBits * width]);

  runs_.assign(1, {0, 0, 0});
  for (std::size_t first = 0; first < width; first += kBits) {
    std::uint64_t changes = 0;
    for (std::size_t byte = 0; byte < bytes; ++byte) {
      const std::uint8_t* const sets = &sets_[byte * width + first];
      std::uint64_t word;
      std::memcpy(&word, sets, sizeof word);
      // Shifted by a byte, a pixel meets the one before it, if need be from the previous word.
      // Sets 1, 1, 3 leave a 2 in the third byte. The very first pixel meets itself, as its run is
      // there already.
      changes |= word ^ (word << kBits | (first > 0 ? sets[-1] : sets[0]));
    }
    while (changes != 0) {
      const int place = std::countr_zero(changes) / static_cast<int>(kBits);
      // The padding behind the last pixel can differ from it, but must not start a run.
      if (first + place < count) runs_.push_back({0, first + place, 0});
      changes &= ~(std::uint64_t{0xFF} << place * kBits);
    }
  }
  for (std::size_t i = 0; i < runs_.size(); ++i) {
    Run& run = runs_[i];
    run.count = (i + 1 < runs_.size() ? runs_[i + 1].first : count) - run.first;
    for (std::size_t byte = 0; byte < bytes; ++byte)
      run.set |= Set{sets_[byte * width + run.first]} << byte * kBits;
  }
}

void PixelsByInks::TakeSet() {
  ofSet_.clear();
  // The first run left chooses the set, as ofSet_ is empty until then. Of sets 1, 2, 1 both runs
  // of 1 go and that of 2 stays.
  std::erase_if(runs_, [&](const Run& run) {
    const bool isOfSet = ofSet_.empty() || run.set == ofSet_.front().set;
    if (isOfSet) ofSet_.push_back(run);
    return isOfSet;
  });
}
