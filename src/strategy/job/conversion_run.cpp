#include <algorithm>
#include <array>
#include <cstdint>
#include <stop_token>
#include <vector>

#include "devicelink/link_pixels.h"
#include "platform/parallel/parallel_for.h"
#include "strategy/job/conversion.h"
#include "strategy/job/conversion_strips.h"

// Jobs as a whole, also those with layers.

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

// The pixels with layers, and then those without.
int ConvertApart(const Conversion& job, const LinkPixels& pixels, const std::stop_token& end) {
  std::vector<std::size_t> with, without;
  for (std::size_t i = 0; i < pixels.count; ++i) {
    const auto prints = [&](int input) {
      return pixels.in[input][static_cast<std::ptrdiff_t>(i) * pixels.inStep] != job.encoding.inNoInk;
    };
    (std::ranges::any_of(job.layers, prints) ? with : without).push_back(i);
  }
  return ConvertSome(job, pixels, with, end) == 0 ? ConvertSome(*job.withoutLayers, pixels, without, end)
                                                  : -1;
}

int ConvertWithLayers(const Conversion& job, const LinkPixels& pixels, const std::stop_token& end) {
  constexpr std::size_t kBlock = 4 * kStrip;
  constexpr int kThreshold = 2;  // fewer blocks are not worth waking other threads
  return TQor::ParallelFor(
      [&](std::int32_t first, std::int32_t last) {
        for (std::size_t at = first * kBlock; at < std::min(last * kBlock, pixels.count); at += kBlock) {
          const PartOfPixels block(pixels, at, std::min(at + kBlock, pixels.count));
          if (ConvertApart(job, block.Get(), end) != 0) return -1;
        }
        return 0;
      },
      static_cast<std::int32_t>((pixels.count + kBlock - 1) / kBlock), kThreshold);
}

}  // namespace

int RunConversion(const Conversion& job, const LinkPixels& pixels, const std::stop_token& end) {
  const int result =
      job.withoutLayers ? ConvertWithLayers(job, pixels, end) : ConvertInks(Run(job, end), pixels);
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
