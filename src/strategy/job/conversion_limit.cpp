#include "strategy/job/conversion_limit.h"

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <vector>

#include "devicelink/limits/ink_reduction.h"

void LimitInks(const Conversion& job, const std::uint8_t* keptBlack, const LinkPixels& printed) {
  const auto& [reduction, mostInk, black, mostBlack, inksOverLink, mostBlackUnder, doubleStrikes] =
      *job.limit;
  const int noInk = job.encoding.outNoInk, range = job.encoding.outSolid - noInk;
  constexpr int kSolid = 255;
  const int most = mostInk * std::abs(range) / kSolid, mostOfBlack = mostBlack * std::abs(range) / kSolid;
  const int sign = range < 0 ? -1 : 1;
  const auto at = [&](int channel, std::size_t i) -> std::uint8_t& {
    return printed.out[channel][static_cast<std::ptrdiff_t>(i) * printed.outStep];
  };
  std::vector<std::int16_t> sums(printed.count);
  const auto add = [&](int channel) {
    for (std::size_t i = 0; i < printed.count; ++i)
      sums[i] = static_cast<std::int16_t>(sums[i] + sign * (at(channel, i) - noInk));
  };
  for (int ink = 0; ink < job.destinationInks; ++ink) add(ink);
  for (const int channel : doubleStrikes) add(channel);

  std::vector<int> amounts(job.destinationInks);
  for (std::size_t i = 0; i < printed.count; ++i) {
    if (sums[i] <= most && (black < 0 || sign * (at(black, i) - noInk) <= mostOfBlack)) continue;
    int room = mostInk;
    for (const int channel : doubleStrikes) room -= (at(channel, i) - noInk) * kSolid / range;
    for (int ink = 0; ink < job.destinationInks; ++ink) amounts[ink] = (at(ink, i) - noInk) * kSolid / range;
    const int kept = keptBlack ? (keptBlack[i] - noInk) * kSolid / range : 0;
    if (!reduction->Apply(amounts, std::max(room, 0), kept)) continue;
    for (int ink = 0; ink < job.destinationInks; ++ink)
      at(ink, i) = static_cast<std::uint8_t>(noInk + amounts[ink] * range / kSolid);
  }
}
