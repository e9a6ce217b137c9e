#include <algorithm>
#include <cstdint>
#include <ranges>
#include <stop_token>
#include <vector>

#include "devicelink/link_pixels.h"
#include "platform/numeric/bytes.h"
#include "strategy/job/conversion.h"
#include "strategy/job/conversion_limit.h"
#include "strategy/job/conversion_strips.h"
#include "strategy/job/host_page.h"
#include "strategy/job/veiled_prints.h"

// Jobs as a whole, also those on several grounds.

namespace {

// How much a ground hides of those before it, from 0 to 255, and how many pixels show it.
struct Seen {
  Plane shares;
  std::size_t pixels;
};

// A link that keeps to the limits by itself has printed no more black than they keep.
int ConvertPart(const Conversion& part, const LinkPixels& pixels, int black, std::uint8_t* keptBlack,
                const std::stop_token& end) {
  const OfPart ofPart{black >= 0 && LimitsBlack(part) ? keptBlack : nullptr};
  if (ConvertInks(Run(part, end, &ofPart), pixels) != 0) return -1;
  if (black >= 0 && !ofPart.keptBlack) std::copy_n(pixels.out[black], pixels.count, keptBlack);
  return 0;
}

// The same of few pixels of a block, those that have a share, which then print in their places.
int ConvertSome(const Conversion& part, const LinkPixels& pixels, Seen seen, int black,
                std::uint8_t* keptBlack, const std::stop_token& end) {
  std::vector<std::size_t> places;
  for (std::size_t i = 0; i < pixels.count; ++i)
    if (seen.shares[i] > 0) places.push_back(i);
  const Planes in(pixels.in.size(), seen.pixels), out(pixels.out.size() + 1, seen.pixels);
  for (std::size_t ink = 0; ink < pixels.in.size(); ++ink)
    std::ranges::transform(places, in[ink], [&, plane = pixels.in[ink]](std::size_t i) {
      return plane[static_cast<std::ptrdiff_t>(i) * pixels.inStep];
    });
  const std::vector<Plane> inks(in.All().begin(), in.All().end());
  const auto channels = out.All().first(pixels.out.size());
  const LinkPixels some{.in = inks, .inStep = 1, .out = channels, .outStep = 1, .count = seen.pixels};
  if (ConvertPart(part, some, black, out[channels.size()], end) != 0) return -1;
  for (std::size_t channel = 0; channel <= channels.size(); ++channel) {
    std::uint8_t* const plane = channel < channels.size() ? pixels.out[channel] : keptBlack;
    for (std::size_t i = 0; i < places.size(); ++i) plane[places[i]] = out[channel][i];
  }
  return 0;
}

void FindShares(const Conversion::OnGround& ground, const LinkPixels& pixels, std::uint8_t* shares) {
  const auto& only = ground.shares.front();  // mostly
  LookUpBytes(pixels.in[only.input], pixels.inStep, shares, 1, pixels.count, only.hidden.data());
  for (const auto& [input, hidden] : ground.shares | std::views::drop(1))
    for (std::size_t i = 0; i < pixels.count; ++i)
      shares[i] = mul(shares[i], hidden[pixels.in[input][static_cast<std::ptrdiff_t>(i) * pixels.inStep]]);
}

// Where an opaque ink prints, the inks over it are seen on that ink, and what lies under it is not seen.
int ConvertOnGrounds(const Conversion& job, const LinkPixels& pixels, const std::stop_token& end) {
  constexpr std::size_t kBlock = 16 * kStrip;
  constexpr std::size_t kOneOf = 3;  // fewer pixels than one of so many are converted by themselves
  const std::size_t most = std::min(kBlock, pixels.count);
  const int black = LimitsBlack(job) ? job.limit->black : -1;
  // Behind the channels the black that the limits keep.
  const Planes printed(job.channels + 1, most), added(job.channels + 1, most);
  const auto channelsOf = [&](const Planes& planes) { return planes.All().first(job.channels); };
  const Planes shares(1, most);
  const Run run(job, end);
  HostPage page(pixels, job.encoding, most);
  for (std::size_t first = 0; first < pixels.count; first += kBlock) {
    const LinkPixels& block = page.Read(first, std::min(first + kBlock, pixels.count));
    LinkPixels part = block;
    part.outStep = 1;
    part.out = channelsOf(printed);
    if (ConvertPart(*job.grounds.front().conversion, part, black, printed[job.channels], end) != 0) return -1;
    part.out = channelsOf(added);
    for (std::size_t number = 1; number < job.grounds.size(); ++number) {
      const Conversion::OnGround& ground = job.grounds[number];
      FindShares(ground, part, shares[0]);
      const Seen seen{shares[0], part.count - std::count(shares[0], shares[0] + part.count, 0)};
      if (seen.pixels == 0) continue;
      const int result = kOneOf * seen.pixels < part.count
                             ? ConvertSome(*ground.conversion, part, seen, black, added[job.channels], end)
                             : ConvertPart(*ground.conversion, part, black, added[job.channels], end);
      if (result != 0) return result;
      const std::size_t planes = job.channels + (black >= 0);
      const std::vector<Plane> over(added.All().begin(), added.All().begin() + planes);
      if (!job.veiled->Put(over, shares[0], printed.All().first(planes), part.count)) return -1;
    }
    const Plane keptBlack = black >= 0 ? printed[job.channels] : nullptr;
    if (WriteOutput(run, channelsOf(printed), 1, keptBlack, block) != 0) return -1;
    page.Finish();
  }
  return 0;
}

}  // namespace

int RunConversion(const Conversion& job, const LinkPixels& pixels, const std::stop_token& end) {
  const int result =
      job.grounds.empty() ? ConvertInks(Run(job, end), pixels) : ConvertOnGrounds(job, pixels, end);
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
