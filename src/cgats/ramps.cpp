#include "cgats/ramps.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <ranges>
#include <span>
#include <utility>

#include "cgats/patch_model.h"
#include "platform/colour/tcgats.h"
#include "platform/numeric/finite.h"

namespace {

using Lab = std::array<double, 3>;

constexpr std::size_t kFewestPatches = 3;
constexpr double kLeastDifference = 1;  // from paper, of the strongest patch

double DifferenceFrom(const Lab& paper, const Lab& lab) {
  return std::hypot(lab[0] - paper[0], lab[1] - paper[1], lab[2] - paper[2]);
}

double DistanceFromLine(const Lab& lab, const Lab& from, const Lab& to) {
  double along = 0, length = 0;
  for (std::size_t i = 0; i < lab.size(); ++i) {
    along += (lab[i] - from[i]) * (to[i] - from[i]);
    length += (to[i] - from[i]) * (to[i] - from[i]);
  }
  const double part = length > 0 ? std::clamp(along / length, 0.0, 1.0) : 0;
  return DifferenceFrom(lab, {std::lerp(from[0], to[0], part), std::lerp(from[1], to[1], part),
                              std::lerp(from[2], to[2], part)});
}

bool Prints(double amount) {
  constexpr double kNoInk = 1;  // percent: less than that is paper
  return amount >= kNoInk;
}

// The colour of patches that repeat each other.
struct MeanLab {
  Lab sum{};
  int count = 0;

  void Add(std::span<const double> lab) {
    for (std::size_t i = 0; i < sum.size(); ++i) sum[i] += lab[i];
    ++count;
  }
  Lab Get() const { return {sum[0] / count, sum[1] / count, sum[2] / count}; }
};

// Nothing in the middle between two steps.
std::optional<double> RoundToStep(double amount, double step) {
  if (step == 0) return amount;
  const double rounded = std::round(amount / step) * step;
  return std::abs(rounded - amount) < step / 2 ? std::optional(rounded) : std::nullopt;
}

bool AreFinite(const TCgats& chart) {
  for (int row = 0; row < chart.GetNrSamples(); ++row)
    if (!AllFinite(chart.GetCoordinates(row)) || !AllFinite(chart.GetLab(row))) return false;
  return true;
}

// Of at most one ink each.
std::vector<int> FindRows(const TCgats& chart) {
  std::vector<int> rows;
  for (int row = 0; row < chart.GetNrSamples(); ++row)
    if (std::ranges::count_if(chart.GetCoordinates(row), Prints) <= 1) rows.push_back(row);
  return rows;
}

// The patches of paper and of each ink by their amounts.
struct Tones {
  MeanLab paper;
  std::vector<std::map<double, MeanLab>> inks;

  void Add(std::span<const double> amounts, std::span<const double> lab, double step) {
    const auto printing = std::ranges::find_if(amounts, Prints);
    if (printing == amounts.end())
      paper.Add(lab);
    else if (const auto amount = RoundToStep(*printing, step))
      inks[printing - amounts.begin()][*amount].Add(lab);
  }
  bool Has(std::span<const double> amounts, double step) const {
    const auto printing = std::ranges::find_if(amounts, Prints);
    if (printing == amounts.end()) return paper.count > 0;
    const auto amount = RoundToStep(*printing, step);
    return !amount || inks[printing - amounts.begin()].contains(*amount);
  }
};

// Those that the others contradict don't count. Where none is left, the others tell the colour.
Tones CollectTones(const TCgats& chart, std::span<const int> rows, const PatchModel& model,
                   std::span<const int> slips, int inkCount, double step) {
  Tones tones{.paper = {}, .inks = std::vector<std::map<double, MeanLab>>(inkCount)};
  for (const int row : rows)
    if (!std::ranges::binary_search(slips, row))
      tones.Add(chart.GetCoordinates(row), chart.GetLab(row), step);
  for (const int slip : slips)
    if (const auto amounts = chart.GetCoordinates(slip); !tones.Has(amounts, step))
      tones.Add(amounts, model.At(amounts), step);
  return tones;
}

// The most of an ink may gain nothing, or lose colour again: then it looks like less of it.
bool LooksLikeLess(const TCgats& chart, std::span<const int> rows, int most) {
  constexpr double kLeastShare = 0.5, kFarthest = 5;
  const auto amounts = chart.GetCoordinates(most);
  const auto ink = std::ranges::find_if(amounts, Prints) - amounts.begin();
  if (std::cmp_equal(ink, amounts.size())) return false;
  std::map<double, Lab> tones;
  for (const int row : rows) {
    const double amount = chart.GetCoordinates(row)[ink];
    if (amount > amounts[ink]) return false;
    if (amount < amounts[ink] && amount >= kLeastShare * amounts[ink])
      std::copy_n(chart.GetLab(row).begin(), 3, tones[amount].begin());
  }
  Lab lab;
  std::copy_n(chart.GetLab(most).begin(), 3, lab.begin());
  for (auto next = tones.begin(); next != tones.end(); ++next) {
    const Lab& from = next == tones.begin() ? next->second : std::prev(next)->second;
    if (DistanceFromLine(lab, from, next->second) < kFarthest) return true;
  }
  return false;
}

std::vector<int> FindSlips(const TCgats& chart, std::span<const int> rows, const PatchModel& model) {
  std::vector<int> slips = model.GetSlips();
  std::erase_if(slips, [&](int slip) { return LooksLikeLess(chart, rows, slip); });
  return slips;
}

// Each patch of a ramp has only two neighbours, so that few slips can be told from others. And two beside
// each other on the sheet are seldom misread by chance: so a strip ends.
bool IsPartMisread(std::span<const int> slips, std::size_t patches) {
  constexpr std::size_t kPatchesForSlip = 40;
  return slips.size() > std::max<std::size_t>(1, patches / kPatchesForSlip) ||
         std::ranges::adjacent_find(slips, [](int row, int next) { return next == row + 1; }) != slips.end();
}

double GetStrongest(const std::vector<Ramps::Patch>& ramp, const Lab& paper) {
  double most = 0;
  for (const Ramps::Patch& patch : ramp) most = std::max(most, DifferenceFrom(paper, patch.lab));
  return most;
}

// No ink prints nearly all of its colour with little of it.
bool IsBackwards(const std::vector<Ramps::Patch>& ramp, const Lab& paper) {
  constexpr double kLittle = 30, kNearlyAll = 0.85;
  return ramp[0].amount <= kLittle &&
         DifferenceFrom(paper, ramp[0].lab) > kNearlyAll * GetStrongest(ramp, paper);
}

std::vector<int> FindRowsOfInk(const TCgats& chart, std::span<const int> rows, std::size_t ink) {
  std::vector<int> found;
  std::ranges::copy_if(rows, std::back_inserter(found),
                       [&](int row) { return Prints(chart.GetCoordinates(row)[ink]); });
  return found;
}

}  // namespace

std::optional<Ramps> ReadRamps(const TCgats& chart, int inkCount, double step, std::string* fault,
                               Sheet sheet) {
  const auto refuse = [fault](std::string text) {
    if (fault) *fault = std::move(text);
    return std::nullopt;
  };
  if (chart.GetErrorCode() != 0 || !chart.ContainsLab() ||
      chart.GetNrProcessColors() + chart.GetNrSpotColors() != inkCount || !AreFinite(chart))
    return std::nullopt;
  const std::vector<int> rows = FindRows(chart);
  if (rows.empty()) return std::nullopt;
  const PatchModel model(chart, rows, PatchModel::Values::labs);
  const std::vector<int> slips = sheet == Sheet::isNew ? FindSlips(chart, rows, model) : std::vector<int>();
  const Tones tones = CollectTones(chart, rows, model, slips, inkCount, step);
  if (tones.paper.count == 0) return std::nullopt;

  Ramps ramps{.paper = tones.paper.Get(), .inks = {}, .slips = slips};
  for (const auto& patches : tones.inks) {
    auto& ramp = ramps.inks.emplace_back();
    for (const auto& [amount, lab] : patches) ramp.push_back({amount, lab.Get()});
    if (ramp.size() < kFewestPatches || GetStrongest(ramp, ramps.paper) < kLeastDifference)
      return std::nullopt;
  }
  if (sheet == Sheet::isStored) return ramps;
  if (!model.HasAgreement() || IsPartMisread(slips, rows.size())) return refuse(TellMisreading(chart, rows));
  for (std::size_t ink = 0; ink < ramps.inks.size(); ++ink)
    if (IsBackwards(ramps.inks[ink], ramps.paper))
      return refuse(TellRows(FindRowsOfInk(chart, rows, ink)) +
                    " were read from their other end. Measure them again.");
  return ramps;
}
