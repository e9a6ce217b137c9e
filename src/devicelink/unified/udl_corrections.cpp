#include "devicelink/unified/udl_corrections.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "ink/tprocunified.h"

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

std::optional<UDLSolidCorrection> UDLSolidCorrection::Make(const TProcLinkPar& par,
                                                           const ColorCleaner::Print& print) {
  const std::size_t inks = par.source->GetNrInks(), printedInks = par.destination->GetNrInks();
  std::vector<Solid> solids;
  for (std::size_t ink = 0; ink < std::min(inks, par.solids.size()); ++ink) {
    const auto& wanted = par.solids[ink];
    if (wanted.size() < printedInks) continue;
    std::vector<std::uint8_t> solid(inks);
    solid[ink] = 255;
    const auto printed = print(solid);
    if (!printed) return std::nullopt;
    std::vector<float> difference;
    for (std::size_t i = 0; i < printedInks; ++i)
      difference.push_back(static_cast<float>(255 * (1 - std::clamp(wanted[i], 0.0, 1.0))) - (*printed)[i]);
    solids.push_back({static_cast<int>(ink), std::move(difference)});
  }
  const auto* const unified = dynamic_cast<const TProcUnified*>(par.source.get());
  return UDLSolidCorrection(static_cast<int>(inks), std::move(solids),
                            unified ? unified->GetOpaqueSpotInks() : Opacities());
}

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
  for (const auto& [hiding, opacity] : opacities_)
    change(hiding,
           [](std::uint8_t isNear, std::uint8_t amount) -> std::uint8_t { return isNear | (amount > 0); });
  return areNear;
}

void UDLSolidCorrection::Apply(const UnifiedColours& colours, std::span<float> outputs) const {
  const auto hasSolid = [&](const Bend& bend) {
    const std::uint8_t* const plane = colours.planes[bend.solid.source];
    std::uint8_t most = 0;
    for (std::size_t pixel = 0; pixel < colours.count; ++pixel) most = std::max(most, plane[pixel]);
    return most > kSolid - bend.radius;
  };
  if (std::ranges::none_of(bends_, hasSolid)) return;
  const std::size_t count = outputs.size() / colours.count;
  const auto areNear = FindSolids(colours);
  for (auto next = areNear.begin(); (next = std::find(next, areNear.end(), 1)) != areNear.end(); ++next) {
    const std::size_t pixel = next - areNear.begin();
    // What hides an ink only makes it less.
    const auto isNear = [&](const Bend& bend) {
      return colours.planes[bend.solid.source][pixel] > kSolid - bend.radius;
    };
    if (std::ranges::none_of(bends_, isNear)) continue;
    std::vector<double> seen(sourceInks_);
    for (int ink = 0; ink < sourceInks_; ++ink) seen[ink] = 1 - colours.planes[ink][pixel] / kSolid;
    HideInks(opacities_, seen);
    for (int ink = 0; ink < sourceInks_; ++ink) seen[ink] = kSolid * (1 - seen[ink]);

    for (const auto& [solid, radius] : bends_) {
      if (seen[solid.source] <= kSolid - radius) continue;
      double square = 0;
      for (int ink = 0; ink < sourceInks_ && square < radius * radius; ++ink) {
        const double away = ink == solid.source ? kSolid - seen[ink] : seen[ink];
        square += away * away;
      }
      const double share = 1 - std::sqrt(square) / radius;
      for (std::size_t j = 0; j < count && share > 0; ++j) {
        float& amount = outputs[pixel * count + j];
        amount = static_cast<float>(std::clamp(amount + share * solid.difference[j], 0.0, kSolid));
      }
    }
  }
}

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
