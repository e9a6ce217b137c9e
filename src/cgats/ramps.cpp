#include "cgats/ramps.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <ranges>
#include <span>

#include "platform/colour/tcgats.h"
#include "platform/numeric/finite.h"

namespace {

constexpr std::size_t kFewestPatches = 3;
constexpr double kNoInk = 1;            // percent: less than that is paper
constexpr double kLeastDifference = 1;  // from paper, of the strongest patch

double DifferenceFrom(const std::array<double, 3>& paper, const std::array<double, 3>& lab) {
  return std::hypot(lab[0] - paper[0], lab[1] - paper[1], lab[2] - paper[2]);
}

// The colour of patches that repeat each other.
struct MeanLab {
  std::array<double, 3> sum{};
  int count = 0;

  void Add(std::span<const double> lab) {
    for (std::size_t i = 0; i < sum.size(); ++i) sum[i] += lab[i];
    ++count;
  }
  std::array<double, 3> Get() const { return {sum[0] / count, sum[1] / count, sum[2] / count}; }
};

// Nothing in the middle between two steps.
std::optional<double> RoundToStep(double amount, double step) {
  if (step == 0) return amount;
  const double rounded = std::round(amount / step) * step;
  return std::abs(rounded - amount) < step / 2 ? std::optional(rounded) : std::nullopt;
}

bool IsUsable(const std::vector<Ramps::Patch>& ramp, const std::array<double, 3>& paper) {
  return ramp.size() >= kFewestPatches && std::ranges::any_of(ramp, [&](const Ramps::Patch& patch) {
           return DifferenceFrom(paper, patch.lab) >= kLeastDifference;
         });
}

}  // namespace

std::optional<Ramps> ReadRamps(const TCgats& chart, int inkCount, double step) {
  if (chart.GetErrorCode() != 0 || !chart.ContainsLab() ||
      chart.GetNrProcessColors() + chart.GetNrSpotColors() != inkCount)
    return std::nullopt;
  MeanLab paper;
  std::vector<std::map<double, MeanLab>> inks(inkCount);  // by amount
  for (int sample = 0; sample < chart.GetNrSamples(); ++sample) {
    const auto amounts = chart.GetCoordinates(sample), lab = chart.GetLab(sample);
    if (!AllFinite(amounts) || !AllFinite(lab)) return std::nullopt;
    const auto prints = [](double amount) { return amount >= kNoInk; };
    const auto count = std::ranges::count_if(amounts, prints);
    const auto first = std::ranges::find_if(amounts, prints);
    if (count == 0) paper.Add(lab);
    if (count != 1) continue;
    if (const auto amount = RoundToStep(*first, step)) inks[first - amounts.begin()][*amount].Add(lab);
  }
  if (paper.count == 0) return std::nullopt;

  Ramps ramps{.paper = paper.Get(), .inks = {}};
  for (const auto& patches : inks) {
    auto& ramp = ramps.inks.emplace_back();
    for (const auto& [amount, lab] : patches) ramp.push_back({amount, lab.Get()});
    if (!IsUsable(ramp, ramps.paper)) return std::nullopt;
  }
  return ramps;
}
