#include "platform/colour/reflectance.h"

#include <algorithm>
#include <cmath>

std::optional<double> FindReflectanceOfWhite(std::span<const double> reflectances, std::size_t samples) {
  constexpr double kMost = 2, kMostOfPaper = 1.3;  // fluorescent inks and papers
  const auto isUsual = [&](double white, double most) {
    const auto beyond =
        std::ranges::count_if(reflectances, [=](double value) { return value > most * white; });
    return 10 * static_cast<std::size_t>(beyond) <= samples;
  };
  const auto isWhole = [](double value) { return value == std::trunc(value); };
  if (isUsual(1, kMost)) return 1;
  // Nobody measures whole percents of what shines more than paper.
  const bool areBytes = std::ranges::all_of(reflectances, isWhole) && !isUsual(100, kMostOfPaper);
  return isUsual(100, kMost) && !areBytes ? std::optional(100.0) : std::nullopt;
}
