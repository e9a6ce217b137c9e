// A photograph through an ink limitation with all its steps, against one of random colours; and eight threads
// of a host, each with the photograph, against one.
//
// Prints a line for each case: its name, millions of pixels a second of both, their ratio.

#include <cmath>
#include <thread>

#include "inklimit/ink_limiter.h"
#include "measure.h"
#include "separations.h"

namespace {

std::shared_ptr<const InkLimiter> MakeLimiter() {
  std::vector<double> curve;
  for (int percent = 0; percent < 100; ++percent) curve.push_back(100 * std::pow(percent / 99.0, 1.2));
  auto limiter = InkLimiter::Make({.version = 6,
                                   .step = QorInkLimit::Step::TotalInk,
                                   .singleLimits = {0.9, 0.95, 1, 0.95},
                                   .curves = std::vector(4, curve),
                                   .total = 300});
  Require(limiter != nullptr, "There is no ink limitation.");
  return limiter;
}

// In strips, as a host reads them, which stay on its thread.
void Convert(const InkLimiter& limiter, Separations::Planes planes) {
  constexpr std::size_t kStrip = 20 * Separations::kWidth;
  const auto starts = Separations::GetStarts<std::uint8_t>(planes);
  for (std::size_t first = 0; first < planes[0].size(); first += kStrip) {
    std::vector<std::uint8_t*> strip = starts;
    for (auto& plane : strip) plane += first;
    const std::vector<const std::uint8_t*> in(strip.begin(), strip.end());
    limiter.Convert({.in = in, .inStep = 1, .out = strip, .outStep = 1, .count = kStrip}, {0, 255, 0, 255});
  }
}

}  // namespace

int main(int argc, char** argv) {
  const Comparison comparison(argc, argv);
  const auto limiter = MakeLimiter();
  const Separations::Planes photograph = Separations().MakePhotograph();
  Separations::Planes anyColours = Separations::MakeNoise(4, photograph[0].size());

  const auto pixels = static_cast<double>(photograph[0].size());
  comparison.Run(
      "a photograph, random colours", pixels, [&] { Convert(*limiter, photograph); },
      [&] { Convert(*limiter, anyColours); });

  constexpr int kThreads = 8;
  const auto convertOnEach = [&](int threads) {
    std::vector<std::jthread> running;
    for (int i = 0; i < threads; ++i) running.emplace_back([&] { Convert(*limiter, anyColours); });
  };
  comparison.Run(
      "eight threads, one", kThreads * pixels, [&] { convertOnEach(kThreads); },
      [&] {
        for (int i = 0; i < kThreads; ++i) convertOnEach(1);
      });
}
