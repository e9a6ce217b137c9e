#include <algorithm>
#include <array>
#include <cstdint>
#include <stop_token>
#include <vector>

#include "devicelink/link_pixels.h"
#include "strategy/job/conversion.h"
#include "strategy/job/conversion_strips.h"

// Jobs as a whole, also those with inks that hide others.

namespace {

// The pixels of these places, which then print there.
int ConvertSome(const Conversion& job, const LinkPixels& pixels, const std::vector<std::size_t>& places,
                const std::stop_token& end) {
  const Run run(job, end);
  if (places.size() == pixels.count) return ConvertInks(run, pixels);
  if (places.empty()) return 0;
  const Planes in(pixels.in.size(), places.size()), out(pixels.out.size(), places.size());
  for (std::size_t ink = 0; ink < pixels.in.size(); ++ink)
    std::ranges::transform(places, in[ink], [&, plane = pixels.in[ink]](std::size_t i) {
      return plane[static_cast<std::ptrdiff_t>(i) * pixels.inStep];
    });
  const std::vector<Plane> inks(in.All().begin(), in.All().end());
  const LinkPixels some{.in = inks, .inStep = 1, .out = out.All(), .outStep = 1, .count = places.size()};
  if (ConvertInks(run, some) != 0) return -1;
  for (std::size_t channel = 0; channel < pixels.out.size(); ++channel)
    for (std::size_t i = 0; i < places.size() && pixels.out[channel]; ++i)
      pixels.out[channel][static_cast<std::ptrdiff_t>(places[i]) * pixels.outStep] = out[channel][i];
  return 0;
}

int ConvertWithHidingInks(const Conversion& job, const LinkPixels& pixels, const std::stop_token& end) {
  constexpr std::size_t kBlock = 16 * kStrip;
  for (std::size_t first = 0; first < pixels.count; first += kBlock) {
    const PartOfPixels part(pixels, first, std::min(first + kBlock, pixels.count));
    const LinkPixels& block = part.Get();
    std::vector<std::size_t> with, without;
    for (std::size_t i = 0; i < block.count; ++i) {
      const auto prints = [&](int input) {
        return block.in[input][static_cast<std::ptrdiff_t>(i) * block.inStep] != job.encoding.inNoInk;
      };
      (std::ranges::any_of(job.hidingInks, prints) ? with : without).push_back(i);
    }
    if (ConvertSome(*job.withoutThem, block, without, end) != 0 || ConvertSome(job, block, with, end) != 0)
      return -1;
  }
  return 0;
}

}  // namespace

int RunConversion(const Conversion& job, const LinkPixels& pixels, const std::stop_token& end) {
  const int result =
      job.withoutThem ? ConvertWithHidingInks(job, pixels, end) : ConvertInks(Run(job, end), pixels);
  if (result != 0) return result;
  if (job.finish) {
    const std::vector<Plane> printed(pixels.out.begin(), pixels.out.end());
    job.finish({.in = printed,
                .inStep = pixels.outStep,
                .out = pixels.out,
                .outStep = pixels.outStep,
                .count = pixels.count});
  }
  return 0;
}
