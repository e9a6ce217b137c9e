/*
 * Sums each pixel over its inks and double strikes, and has the reduction rework, in place, the
 * inks of those pixels that exceed the most ink or the most black.
 */
#include "strategy/job/conversion_limit.h"

#include <algorithm>
#include <cstddef>
#include <vector>

#include "devicelink/limits/ink_reduction.h"

void LimitInks(const Conversion& job, const std::uint8_t* keptBlack, const LinkPixels& printed) {
  const auto& [reduction, mostInk, black, mostBlack, inksOverLink, mostBlackUnder, doubleStrikes] =
      *job.limit;
  const auto at = [&](int channel, std::size_t i) -> std::uint8_t& {
    return printed.out[channel][static_cast<std::ptrdiff_t>(i) * printed.outStep];
  };
  std::vector<std::int16_t> sums(printed.count);
  const auto add = [&](int channel) {
    for (std::size_t i = 0; i < printed.count; ++i)
      sums[i] = static_cast<std::int16_t>(sums[i] + at(channel, i));
  };
  for (int ink = 0; ink < job.destinationInks; ++ink) add(ink);
  for (const int channel : doubleStrikes) add(channel);

  std::vector<int> amounts(job.destinationInks);
  for (std::size_t i = 0; i < printed.count; ++i) {
    // A negative black means that black has no limit of its own.
    if (sums[i] <= mostInk && (black < 0 || at(black, i) <= mostBlack)) continue;
    // Double strikes keep their amounts, so the inks get what is left: with 600 at most and
    // strikes of 100 and 50, that is 450.
    int room = mostInk;
    for (const int channel : doubleStrikes) room -= at(channel, i);
    for (int ink = 0; ink < job.destinationInks; ++ink) amounts[ink] = at(ink, i);
    if (!reduction->Apply(amounts, std::max(room, 0), keptBlack ? keptBlack[i] : 0)) continue;
    for (int ink = 0; ink < job.destinationInks; ++ink) at(ink, i) = static_cast<std::uint8_t>(amounts[ink]);
  }
}
