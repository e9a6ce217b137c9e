#include <algorithm>
#include <cmath>
#include <cstdint>
#include <stop_token>
#include <vector>

#include "devicelink/link_pixels.h"
#include "platform/parallel/parallel_for.h"
#include "strategy/job/conversion.h"
#include "strategy/job/conversion_strips.h"

// Jobs as a whole, also those with layers.

namespace {

// How far each pixel is from the print without layers: all the way where they are more than traces of ink.
std::vector<double> FindShares(const Conversion& job, const LinkPixels& pixels) {
  constexpr double kTrace = 0.06;  // the print without them may have quite other inks
  const auto [noInk, solid, outNoInk, outSolid] = job.encoding;
  std::vector<double> shares(pixels.count);
  for (const int input : job.layers)
    for (std::size_t i = 0; i < pixels.count; ++i) {
      const int code = pixels.in[input][static_cast<std::ptrdiff_t>(i) * pixels.inStep];
      shares[i] = std::min(shares[i] + (code - noInk) / (kTrace * (solid - noInk)), 1.0);
    }
  return shares;
}

// Nothing jumps where layers begin.
int ConvertBlock(const Conversion& job, const LinkPixels& pixels, const std::stop_token& end) {
  const std::vector<double> shares = FindShares(job, pixels);
  std::vector<std::size_t> places;
  for (std::size_t i = 0; i < pixels.count; ++i)
    if (shares[i] > 0) places.push_back(i);
  const Planes in(pixels.in.size(), places.size()), out(pixels.out.size(), places.size());
  for (std::size_t ink = 0; ink < pixels.in.size(); ++ink)
    std::ranges::transform(places, in[ink], [&, plane = pixels.in[ink]](std::size_t i) {
      return plane[static_cast<std::ptrdiff_t>(i) * pixels.inStep];
    });
  // Hosts may have the output where the input was.
  if (ConvertInks(*job.withoutLayers, pixels, end) != 0) return -1;
  if (places.empty()) return 0;

  const std::vector<Plane> inks(in.All().begin(), in.All().end());
  const LinkPixels some{.in = inks, .inStep = 1, .out = out.All(), .outStep = 1, .count = places.size()};
  if (ConvertInks(job, some, end) != 0) return -1;
  for (int channel = 0; channel < job.channels; ++channel)
    for (std::size_t i = 0; i < places.size() && pixels.out[channel]; ++i) {
      std::uint8_t& printed = pixels.out[channel][static_cast<std::ptrdiff_t>(places[i]) * pixels.outStep];
      // Plates that are kept tell each trace.
      const double share = channel < job.destinationInks ? shares[places[i]] : 1;
      printed = static_cast<std::uint8_t>(std::lround(std::lerp(printed, out[channel][i], share)));
    }
  return 0;
}

int ConvertWithLayers(const Conversion& job, const LinkPixels& pixels, const std::stop_token& end) {
  constexpr std::size_t kBlock = 4 * kStrip;
  constexpr int kThreshold = 2;  // fewer blocks are not worth waking other threads
  return TQor::ParallelFor(
      [&](std::int32_t first, std::int32_t last) {
        for (std::size_t at = first * kBlock; at < std::min(last * kBlock, pixels.count); at += kBlock) {
          const PartOfPixels block(pixels, at, std::min(at + kBlock, pixels.count));
          if (ConvertBlock(job, block.Get(), end) != 0) return -1;
        }
        return 0;
      },
      static_cast<std::int32_t>((pixels.count + kBlock - 1) / kBlock), kThreshold);
}

}  // namespace

int RunConversion(const Conversion& job, const LinkPixels& pixels, const std::stop_token& end) {
  const int result = job.withoutLayers ? ConvertWithLayers(job, pixels, end) : ConvertInks(job, pixels, end);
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
