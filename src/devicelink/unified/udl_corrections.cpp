/*
 * Measures how far printed solids are from the wanted ones and shifts the outputs of colours near
 * them by a share of that difference. Make prints the solids that have a wish and keeps a bend, a
 * difference with a radius, for those that are off. Apply narrows the pixels down from quick tests
 * over whole planes to an exact distance, and adds the difference in full at the solid, fading to
 * nothing at the radius. Inks that hide others are allowed for before the distance is measured.
 * ApplyToDevice leads a single colour through the same path.
 */
#include "devicelink/unified/udl_corrections.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "ink/tprocunified.h"

namespace {

constexpr double kSolid = 255, kLargestRadius = 0.1 * kSolid;

}  // namespace

std::optional<UDLSolidCorrection> UDLSolidCorrection::Make(const TProcLinkPar& par,
                                                           const ColorCleaner::Print& print) {
  // From a difference of ten on, colours are bent within a tenth of the solid.
  constexpr double kLeastDifference = 0.001, kLargeDifference = 10;
  const std::size_t inks = par.source->GetNrInks(), printedInks = par.destination->GetNrInks();
  UDLSolidCorrection made;
  made.sourceInks_ = static_cast<int>(inks);
  if (const auto* const unified = dynamic_cast<const TProcUnified*>(par.source.get()))
    made.opacities_ = unified->GetOpaqueSpotInks();
  for (std::size_t ink = 0; ink < std::min(inks, par.solids.size()); ++ink) {
    const auto& wanted = par.solids[ink];
    if (wanted.size() < printedInks) continue;
    std::vector<std::uint8_t> solid(inks);
    solid[ink] = 255;
    const auto printed = print(solid);
    if (!printed) return std::nullopt;
    Bend bend{.source = static_cast<int>(ink), .difference = {}, .radius = 0};
    double sum = 0;
    for (std::size_t i = 0; i < printedInks; ++i) {
      bend.difference.push_back(static_cast<float>(255 * (1 - std::clamp(wanted[i], 0.0, 1.0))) -
                                (*printed)[i]);
      sum += std::abs(bend.difference.back());
    }
    if (sum < kLeastDifference) continue;
    // Small differences bend fewer colours: a sum of 5 over all outputs gives 0.5 * 25.5 = 12.75,
    // and from 10 on it is 25.5, a limit that FindSolids relies on.
    bend.radius = std::min(sum / kLargeDifference, 1.0) * kLargestRadius;
    made.bends_.push_back(std::move(bend));
  }
  return made;
}

// Counts for each pixel the inks above 25 and keeps those with exactly one: a second ink of 26 or
// more is already farther from the solid than the largest radius of 25.5.
std::vector<std::uint8_t> UDLSolidCorrection::FindSolids(const UnifiedColours& colours) const {
  constexpr auto kTraces = static_cast<std::uint8_t>(kLargestRadius);
  std::vector<std::uint8_t> areNear(colours.count);
  const auto change = [&](int ink, auto&& changed) {
    std::transform(areNear.begin(), areNear.end(), colours.planes[ink], areNear.begin(), changed);
  };
  for (int ink = 0; ink < sourceInks_; ++ink)
    change(ink,
           [](std::uint8_t inks, std::uint8_t amount) -> std::uint8_t { return inks + (amount > kTraces); });
  for (std::uint8_t& inks : areNear) inks = inks == 1;
  // Any amount of a hiding ink keeps a pixel in, since other inks may vanish beneath it; Apply
  // decides once they are hidden.
  for (const auto& [hiding, opacity] : opacities_)
    change(hiding,
           [](std::uint8_t isNear, std::uint8_t amount) -> std::uint8_t { return isNear | (amount > 0); });
  return areNear;
}

void UDLSolidCorrection::Apply(const UnifiedColours& colours, std::span<float> outputs) const {
  const auto hasSolid = [&](const Bend& bend) {
    const std::uint8_t* const plane = colours.planes[bend.source];
    std::uint8_t most = 0;
    for (std::size_t pixel = 0; pixel < colours.count; ++pixel) most = std::max(most, plane[pixel]);
    return most > kSolid - bend.radius;
  };
  // Runs without a colour near a solid end here, before memory is taken for the marks.
  if (std::ranges::none_of(bends_, hasSolid)) return;
  const std::size_t count = outputs.size() / colours.count;
  const auto areNear = FindSolids(colours);
  for (auto next = areNear.begin(); (next = std::find(next, areNear.end(), 1)) != areNear.end(); ++next) {
    const std::size_t pixel = next - areNear.begin();
    // What hides an ink only makes it less.
    const auto isNear = [&](const Bend& bend) {
      return colours.planes[bend.source][pixel] > kSolid - bend.radius;
    };
    if (std::ranges::none_of(bends_, isNear)) continue;
    std::vector<double> seen(sourceInks_);
    // HideInks works on device values with 1 for no ink, so amounts are turned over before it and
    // back after.
    for (int ink = 0; ink < sourceInks_; ++ink) seen[ink] = 1 - colours.planes[ink][pixel] / kSolid;
    HideInks(opacities_, seen);
    for (int ink = 0; ink < sourceInks_; ++ink) seen[ink] = kSolid * (1 - seen[ink]);

    // At most one bend changes a pixel: to be near the solid of one ink takes more than 229.5 of
    // it and less than 25.5 of the others.
    for (const auto& [source, difference, radius] : bends_) {
      if (seen[source] <= kSolid - radius) continue;
      double square = 0;
      for (int ink = 0; ink < sourceInks_ && square < radius * radius; ++ink) {
        const double away = ink == source ? kSolid - seen[ink] : seen[ink];
        square += away * away;
      }
      // For 250 of the ink and 12 of another, the distance is the root of 25 + 144, 13; with a
      // radius of 25.5 the share is 0.49, and a difference of 8 adds 3.9. Where the loop above
      // stopped early, the share is 0 or less and nothing is added.
      const double share = 1 - std::sqrt(square) / radius;
      for (std::size_t j = 0; j < count && share > 0; ++j) {
        float& amount = outputs[pixel * count + j];
        amount = static_cast<float>(std::clamp(amount + share * difference[j], 0.0, kSolid));
      }
    }
  }
}

// Source values are rounded to bytes, 0.5 becoming 128, while the printed ones keep their
// fractions. Device values are written back even when no bend applies, and so come out between 0
// and 1.
void UDLSolidCorrection::ApplyToDevice(std::span<const double> source, std::span<double> device) const {
  const auto toAmount = [](double value) { return kSolid * (1 - std::clamp(value, 0.0, 1.0)); };
  std::vector<std::uint8_t> inks(source.size());
  std::vector<const std::uint8_t*> planes;
  for (std::size_t ink = 0; ink < inks.size(); ++ink) {
    inks[ink] = static_cast<std::uint8_t>(std::lround(toAmount(source[ink])));
    planes.push_back(&inks[ink]);
  }
  std::vector<float> printed(device.size());
  std::ranges::transform(device, printed.begin(), toAmount);
  Apply({planes, 1}, printed);
  std::ranges::transform(printed, device.begin(), [](double amount) { return 1 - amount / kSolid; });
}
