/*
 * Collects the patches of single inks and of bare paper from a measured chart, and finds the
 * amount at which each ink is strongest. ReadRamps sorts the patches by the number of inks they
 * print and refuses charts that leave an ink without a usable ramp. FindSingleLimits builds on
 * that, as it needs at least one patch for each ink.
 */
#include "inklimit/ramps.h"

#include <algorithm>
#include <cmath>
#include <ranges>

#include "platform/colour/tcgats.h"

namespace {

constexpr std::size_t kBlack = 3, kFewestPatches = 3;
constexpr double kNoInk = 1;            // percent: less than that is paper
constexpr double kLeastDifference = 1;  // from paper, of the strongest patch

bool IsFinite(std::span<const double> values) {
  return std::ranges::all_of(values, [](double value) { return std::isfinite(value); });
}

double DifferenceFrom(const std::array<double, 3>& paper, const std::array<double, 3>& lab) {
  return std::hypot(lab[0] - paper[0], lab[1] - paper[1], lab[2] - paper[2]);
}

bool IsUsable(const std::vector<Ramps::Patch>& ramp, const std::array<double, 3>& paper) {
  return ramp.size() >= kFewestPatches && std::ranges::any_of(ramp, [&](const Ramps::Patch& patch) {
           return DifferenceFrom(paper, patch.lab) >= kLeastDifference;
         });
}

}  // namespace

std::optional<Ramps> ReadRamps(const TCgats& chart, int inkCount) {
  if (chart.GetErrorCode() != 0 || !chart.ContainsLab() || chart.GetNrProcessColors() != inkCount)
    return std::nullopt;
  Ramps ramps{.paper = {}, .inks = std::vector<std::vector<Ramps::Patch>>(inkCount)};
  int papers = 0;
  for (int sample = 0; sample < chart.GetNrSamples(); ++sample) {
    const auto amounts = chart.GetCoordinates(sample), lab = chart.GetLab(sample);
    // One value that isn't finite refuses the whole chart, since it would spoil the mean of the
    // paper or the order of a ramp.
    if (!IsFinite(amounts) || !IsFinite(lab)) return std::nullopt;
    const auto prints = [](double amount) { return amount >= kNoInk; };
    // Traces below 1 % don't count: {0.5, 0, 0, 0} is paper, and {40, 0.5, 0, 0} is the first ink
    // at 40 %.
    const auto count = std::ranges::count_if(amounts, prints);
    if (count == 0) {
      ++papers;
      for (int i = 0; i < 3; ++i) ramps.paper[i] += lab[i];
    } else if (count == 1) {
      const auto ink = std::ranges::find_if(amounts, prints) - amounts.begin();
      ramps.inks[ink].push_back({amounts[ink], {lab[0], lab[1], lab[2]}});
    }
  }
  // Also keeps the mean below from dividing by zero.
  if (papers == 0) return std::nullopt;
  for (double& value : ramps.paper) value /= papers;
  for (auto& ramp : ramps.inks) {
    // Needs the finished mean of the paper, so it can't be tested while patches are still being
    // read.
    if (!IsUsable(ramp, ramps.paper)) return std::nullopt;
    std::ranges::stable_sort(ramp, {}, &Ramps::Patch::amount);
  }
  return ramps;
}

std::vector<double> FindSingleLimits(const Ramps& ramps) {
  std::vector<double> limits;
  for (std::size_t ink = 0; ink < ramps.inks.size(); ++ink) {
    // The fourth ink is taken as black and is strongest where L is lowest, hence the minus. For
    // the others chroma decides: 60 at 80 %, 62 at 90 % and 61 at 100 % give a limit of 0.9.
    const auto strength = [ink](const Ramps::Patch& patch) {
      return ink == kBlack ? -patch.lab[0] : std::hypot(patch.lab[1], patch.lab[2]);
    };
    // The smallest of equal amounts.
    limits.push_back(std::ranges::max_element(ramps.inks[ink], {}, strength)->amount / 100);
  }
  return limits;
}
