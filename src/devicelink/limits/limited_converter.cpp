/*
 * Runs a converter that prints bytes, then takes ink off the pixels that came out with too much.
 * Make decides whether this is needed at all, Convert works part by part, and KeepLimit goes over
 * each part in place. KeepLimit first adds up whole planes, which is cheap, and takes single
 * pixels apart for InkReduction where the sum is too high.
 */
#include "devicelink/limits/limited_converter.h"

#include <algorithm>
#include <cstdlib>
#include <utility>
#include <vector>

std::shared_ptr<const LinkConverter> LimitedConverter::Make(std::shared_ptr<const LinkConverter> printing,
                                                            const TProcLinkPar& par) {
  const bool isLimited = !par.isUserDefined && par.destination->IsPrintProc() &&
                         par.encoding.outNoInk != par.encoding.outSolid && par.GetMostInk().GetBytes() > 0;
  if (!printing || !isLimited) return printing;
  return std::shared_ptr<const LinkConverter>(new LimitedConverter(std::move(printing), par));
}

// The limit comes in bytes and is scaled to the steps of this encoding: 765 with 0 as no ink and
// 100 as solid gives 765 * 100 / 255 = 300.
LimitedConverter::LimitedConverter(std::shared_ptr<const LinkConverter> printing, const TProcLinkPar& par)
    : printing_(std::move(printing)),
      reduction_(par),
      noInk_(par.encoding.outNoInk),
      solid_(par.encoding.outSolid),
      most_(par.GetMostInk().GetBytes() * std::abs(solid_ - noInk_) / 255) {}

int LimitedConverter::Convert(const LinkPixels& pixels) const {
  constexpr std::size_t kAtOnce = 4096;  // which stay in the cache
  for (std::size_t first = 0; first < pixels.count; first += kAtOnce) {
    const PartOfPixels part(pixels, first, std::min(first + kAtOnce, pixels.count));
    if (const int result = printing_->Convert(part.Get()); result != 0) return result;
    KeepLimit(part.Get());
  }
  return 0;
}

void LimitedConverter::KeepLimit(const LinkPixels& printed) const {
  std::vector<int> inks(printed.out.size());
  std::vector<std::uint16_t> sums(printed.count);
  // With 255 for no ink and 0 for solid, four planes have 1020 here; a sum of 300 is then 720
  // steps of ink. Planes that are null count on neither side.
  int empty = 0;  // the sum of no ink
  for (const std::uint8_t* const plane : printed.out) {
    if (!plane) continue;
    empty += noInk_;
    if (printed.outStep == 1)
      for (std::size_t i = 0; i < printed.count; ++i) sums[i] += plane[i];
    else
      for (std::size_t i = 0; i < printed.count; ++i)
        sums[i] += plane[static_cast<std::ptrdiff_t>(i) * printed.outStep];
  }
  const int sign = solid_ > noInk_ ? 1 : -1;
  for (std::size_t i = 0; i < printed.count; ++i) {
    if (sign * (sums[i] - empty) <= most_) continue;
    const auto at = static_cast<std::ptrdiff_t>(i) * printed.outStep;
    for (std::size_t ink = 0; ink < inks.size(); ++ink)
      inks[ink] = printed.out[ink] ? sign * (printed.out[ink][at] - noInk_) : 0;
    constexpr int kAnyBlack = 255;  // it has its own limit already
    reduction_.Apply(inks, most_, kAnyBlack);
    for (std::size_t ink = 0; ink < inks.size(); ++ink)
      if (printed.out[ink]) printed.out[ink][at] = static_cast<std::uint8_t>(noInk_ + sign * inks[ink]);
  }
}
