#include "platform/colour/reflectance.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double kMost = 2, kMostOfPaper = 1.3;  // fluorescent inks and papers

// Fluorescence lights up a part of the spectrum. A black board in percent has such numbers in most of it.
bool IsDarkInPercent(std::span<const double> sample) {
  const auto beyond =
      std::ranges::count_if(sample, [](double value) { return value > kMostOfPaper && value <= kMost; });
  return 2 * static_cast<std::size_t>(beyond) > sample.size();
}

bool HasDarkInPercent(std::span<const double> reflectances, std::size_t samples) {
  const std::size_t width = reflectances.size() / std::max<std::size_t>(samples, 1);
  for (std::size_t i = 0; width > 0 && i < samples; ++i)
    if (IsDarkInPercent(reflectances.subspan(i * width, width))) return true;
  return false;
}

}  // namespace

std::optional<double> FindReflectanceOfWhite(std::span<const double> reflectances, std::size_t samples) {
  const auto isUsual = [&](double white, double most) {
    const auto beyond =
        std::ranges::count_if(reflectances, [=](double value) { return value > most * white; });
    return 10 * static_cast<std::size_t>(beyond) <= samples;
  };
  const auto isWhole = [](double value) { return value == std::trunc(value); };
  if (isUsual(1, kMost) && !HasDarkInPercent(reflectances, samples)) return 1;
  // Nobody measures whole percents of what shines more than paper.
  const bool areBytes = std::ranges::all_of(reflectances, isWhole) && !isUsual(100, kMostOfPaper);
  return isUsual(100, kMost) && !areBytes ? std::optional(100.0) : std::nullopt;
}

// What reflects twice as much as white has a lightness of 130. Black may be measured a little below 0.
bool IsLightnessOfPrint(double lightness) {
  constexpr double kLeast = -1, kHighest = 130;
  return lightness >= kLeast && lightness <= kHighest;
}
