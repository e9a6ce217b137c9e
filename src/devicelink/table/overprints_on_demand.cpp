/*
 * Gives pixels that lie under further inks the ink amounts matched to what is seen there.
 * FindCovered lists these pixels; Print packs what decides the result for a pixel into one key,
 * has known_ supply the inks for it, and spreads them over the planes again.
 */
#include "devicelink/table/overprints_on_demand.h"

#include <algorithm>

// A pixel is listed when some least is above 0 or some most below 255. With least 0 and most 250
// its mark becomes 5. The indices rise.
std::vector<std::uint32_t> OverprintsOnDemand::FindCovered(const Overprints& over, std::size_t count) {
  std::vector<std::uint8_t> areCovered(count);
  for (const std::uint8_t* const plane : over.least)
    for (std::size_t i = 0; i < count; ++i) areCovered[i] |= plane[i];
  for (const std::uint8_t* const plane : over.most)
    for (std::size_t i = 0; i < count; ++i) areCovered[i] |= 255 - plane[i];
  std::vector<std::uint32_t> covered;
  for (std::size_t i = 0; i < count; ++i)
    if (areCovered[i] != 0) covered.push_back(static_cast<std::uint32_t>(i));
  return covered;
}

bool OverprintsOnDemand::Print(const LinkPixels& pixels, const Overprints& over,
                               std::span<const std::uint32_t> some, std::span<const std::uint8_t> colours,
                               const Match& match) {
  // The colour, what lies over it, what the link has printed, and all together.
  const std::size_t bytes = bytes_ + 4 * inks_;
  // With 3 colour bytes and 4 inks a key has 19 bytes: the colour from 0, least from 3, most from
  // 7, ofLink from 11, printed from 15.
  std::vector<std::uint8_t> all(some.size() * bytes), printed(some.size() * inks_);
  for (std::size_t i = 0; i < some.size(); ++i) {
    std::uint8_t* const ofOver = std::ranges::copy(colours.subspan(i * bytes_, bytes_), &all[i * bytes]).out;
    for (std::size_t ink = 0; ink < inks_; ++ink) {
      ofOver[ink] = over.least[ink][some[i]];
      // No upper limit reads as 255, which FindCovered also takes for uncovered.
      ofOver[inks_ + ink] = over.most.empty() ? 255 : over.most[ink][some[i]];
      ofOver[2 * inks_ + ink] = over.ofLink[ink][some[i]];
      ofOver[3 * inks_ + ink] = pixels.out[ink][some[i]];
    }
  }
  const auto make = [&](std::size_t i, std::span<std::uint8_t> matched) {
    const std::uint8_t* const least = &all[i * bytes + bytes_];
    // Matching starts from what the link has already printed.
    std::copy_n(least + 3 * inks_, inks_, matched.begin());
    return !pixels.GetEnd().stop_requested() &&
           match(i, {least, least + inks_, least + 2 * inks_}, matched.data());
  };
  // The planes are written after this succeeds, so a failure leaves them as they were.
  if (!known_.Print(all, printed, make)) return false;
  for (std::size_t i = 0; i < some.size(); ++i)
    for (std::size_t ink = 0; ink < inks_; ++ink) pixels.out[ink][some[i]] = printed[i * inks_ + ink];
  return true;
}
