/*
 * Sorts the patches of a chart by the single ink they print and turns them into one ramp of mean
 * Labs per ink, beside the mean of the paper. ReadRamps goes through the rows once: FindSingleInk
 * tells which ramp a row belongs to, RoundToStep its place there, and a MeanLab gathers what falls
 * on the same place. Means are taken only after the last row. TellMost stands apart from that and
 * judges one tone by its neighbours.
 */
#include "cgats/ramps.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "platform/colour/tcgats.h"
#include "platform/numeric/finite.h"
#include "platform/numeric/geometry.h"

namespace {

// The colour of patches that repeat each other.
struct MeanLab {
  Ramps::Lab sum{};
  int count = 0;
  bool areAlike = true;

  void Add(std::span<const double> lab) {
    constexpr double kSameColour = 2;
    const Ramps::Lab colour{lab[0], lab[1], lab[2]};
    // Compared with the mean of the patches before, so this has to come before the sum changes.
    // The test of the count keeps Get from dividing by zero.
    areAlike = areAlike && (count == 0 || Distance(Get(), colour) < kSameColour);
    for (std::size_t i = 0; i < sum.size(); ++i) sum[i] += lab[i];
    ++count;
  }
  Ramps::Lab Get() const { return {sum[0] / count, sum[1] / count, sum[2] / count}; }
};

// Nothing in the middle between two steps.
std::optional<double> RoundToStep(double amount, double step) {
  if (step == 0) return amount;
  // With a step of 5, 52 becomes 50, as it is 2 away and 2.5 is the limit. 52.5 rounds to 55, just
  // 2.5 away, and gives nothing.
  const double rounded = std::round(amount / step) * step;
  return std::abs(rounded - amount) < step / 2 ? std::optional(rounded) : std::nullopt;
}

// A NaN fails every comparison, so FindSingleInk would take it for no ink, and one in a Lab would
// spoil a whole mean.
bool AreFinite(const TCgats& chart) {
  for (int row = 0; row < chart.GetNrSamples(); ++row)
    if (!AllFinite(chart.GetCoordinates(row)) || !AllFinite(chart.GetLab(row))) return false;
  return true;
}

// The strength on the line through two tones.
double GoOn(const Tone& far, const Tone& near, double amount) {
  // From 0.8 at 60 percent and 0.9 at 80 the line reaches 1.0 at 100. The two amounts must differ.
  return near.strength + (near.strength - far.strength) * (amount - near.amount) / (near.amount - far.amount);
}

}  // namespace

std::optional<int> FindSingleInk(std::span<const double> amounts) {
  const auto prints = [](double amount) {
    constexpr double kNoInk = 1;  // percent: less than that is paper
    return amount >= kNoInk;
  };
  const auto ink = std::ranges::find_if(amounts, prints);
  if (ink == amounts.end()) return -1;
  // Amounts of 0.5, 40 and 0 give ink 1; 30, 40 and 0 give nothing.
  if (std::any_of(ink + 1, amounts.end(), prints)) return std::nullopt;
  return static_cast<int>(ink - amounts.begin());
}

std::optional<Ramps> ReadRamps(const TCgats& chart, int inkCount, double step) {
  constexpr std::size_t kFewestPatches = 3;
  constexpr double kLeastDifference = 1;  // from paper, of the strongest patch
  if (chart.GetErrorCode() != 0 || !chart.ContainsLab() ||
      chart.GetNrProcessColors() + chart.GetNrSpotColors() != inkCount || !AreFinite(chart))
    return std::nullopt;
  MeanLab paper;
  std::vector<std::map<double, MeanLab>> tones(inkCount);  // by their amounts
  for (int row = 0; row < chart.GetNrSamples(); ++row) {
    const auto amounts = chart.GetCoordinates(row);
    const auto ink = FindSingleInk(amounts);
    if (!ink) continue;
    if (*ink < 0)
      paper.Add(chart.GetLab(row));
    else if (const auto amount = RoundToStep(amounts[*ink], step))
      tones[*ink][*amount].Add(chart.GetLab(row));
  }
  // Without this the mean below would divide by zero.
  if (paper.count == 0) return std::nullopt;

  Ramps ramps{.paper = paper.Get(), .inks = {}};
  for (const auto& patches : tones) {
    auto& ramp = ramps.inks.emplace_back();
    // The map hands out amounts rising and each only once, as Ramps promise.
    for (const auto& [amount, lab] : patches)
      ramp.push_back({amount, lab.Get(), lab.count > 1 && lab.areAlike});
    const auto differs = [&](const Ramps::Patch& patch) {
      return Distance(patch.lab, ramps.paper) >= kLeastDifference;
    };
    // Counts different amounts, not rows: 50 percent printed three times is one patch of the ramp.
    // A single ink that fails rejects the whole chart.
    if (ramp.size() < kFewestPatches || std::ranges::none_of(ramp, differs)) return std::nullopt;
  }
  return ramps;
}

// Inks gain less and less: each tone lies below the lines that lead to it from both sides, and the last but
// one below the last.
double TellMost(std::span<const Tone> tones, std::size_t unknown) {
  const double amount = tones[unknown].amount;
  double most = INFINITY;
  // With three tones or more at least one of these limits applies, so the result is finite. The
  // middle one of three has only the strength of the last.
  if (unknown >= 2) most = GoOn(tones[unknown - 2], tones[unknown - 1], amount);
  if (unknown + 2 < tones.size())
    most = std::min(most, GoOn(tones[unknown + 2], tones[unknown + 1], amount));
  else if (unknown + 1 < tones.size())
    most = std::min(most, tones[unknown + 1].strength);
  return most;
}
