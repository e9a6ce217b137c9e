#include "devicelink/unified/udl_corrections.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "ink/tprocunified.h"
#include "platform/numeric/link_tables.h"

namespace {

constexpr double kSolid = 255, kLargestRadius = 0.1 * kSolid;

}  // namespace

UDLSolidCorrection::UDLSolidCorrection(int sourceInks, std::vector<Solid> solids, Opacities opacities)
    : sourceInks_(sourceInks), opacities_(std::move(opacities)) {
  // From a difference of ten on, colours are bent within a tenth of the solid.
  constexpr double kLargeDifference = 10;
  for (Solid& solid : solids) {
    double difference = 0;
    for (const float value : solid.difference) difference += std::abs(value);
    if (difference < 0.001) continue;
    bends_.push_back({std::move(solid), std::min(difference / kLargeDifference, 1.0) * kLargestRadius});
  }
}

std::vector<std::uint8_t> UDLSolidCorrection::FindSolids(const UnifiedPixels& colours) const {
  constexpr auto kTraces = static_cast<std::uint8_t>(kLargestRadius);
  std::vector<std::uint8_t> inks(colours.pixels.size()), hidden(inks.size());
  const auto count = [&](int ink, std::uint8_t least, std::vector<std::uint8_t>& counts) {
    std::transform(
        counts.begin(), counts.end(), colours.planes[ink], counts.begin(),
        [=](std::uint8_t sum, std::uint8_t amount) -> std::uint8_t { return sum + (amount > least); });
  };
  for (int ink = 0; ink < sourceInks_; ++ink) count(ink, kTraces, inks);
  for (const auto& [hiding, opacity] : opacities_) count(hiding, 0, hidden);
  std::vector<std::uint8_t> areNear(inks.size());
  std::ranges::transform(inks, hidden, areNear.begin(),
                         [](int printed, int hiding) { return printed == 1 || hiding > 0; });
  return areNear;
}

void UDLSolidCorrection::Apply(const UnifiedPixels& colours) const {
  if (bends_.empty()) return;
  float* outputs = colours.outputs.data();
  const std::size_t count = colours.outputs.size() / std::max<std::size_t>(colours.pixels.size(), 1);
  const auto isSolid = FindSolids(colours);
  for (const std::uint32_t pixel : colours.pixels) {
    // What hides an ink only makes it less.
    const auto isNear = [&](const Bend& bend) {
      return colours.planes[bend.solid.source][pixel] > kSolid - bend.radius;
    };
    if (!isSolid[pixel] || std::ranges::none_of(bends_, isNear)) {
      outputs += count;
      continue;
    }
    double seen[SharedBuffer::kMostInks];
    for (int ink = 0; ink < sourceInks_; ++ink) seen[ink] = 1 - colours.planes[ink][pixel] / kSolid;
    HideInks(opacities_, std::span(seen, sourceInks_));
    for (int ink = 0; ink < sourceInks_; ++ink) seen[ink] = kSolid * (1 - seen[ink]);

    for (const auto& [solid, radius] : bends_) {
      if (seen[solid.source] <= kSolid - radius) continue;
      double square = 0;
      for (int ink = 0; ink < sourceInks_ && square < radius * radius; ++ink) {
        const double away = ink == solid.source ? kSolid - seen[ink] : seen[ink];
        square += away * away;
      }
      const double share = 1 - std::sqrt(square) / radius;
      for (std::size_t j = 0; j < count && share > 0; ++j)
        outputs[j] = static_cast<float>(std::clamp(outputs[j] + share * solid.difference[j], 0.0, kSolid));
    }
    outputs += count;
  }
}
