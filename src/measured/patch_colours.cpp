#include "measured/patch_colours.h"

#include <algorithm>
#include <array>
#include <functional>

#include "process/proc_header.h"

namespace {

// From 0 for the lightest level that prints to 1 for none.
template <class Levels, class ValueOf = std::identity>
double ShareOfPaper(const Levels& levels, double value, const ValueOf& valueOf = {}) {
  const double first = std::invoke(valueOf, levels[0]);
  const double lightest = first < 1 ? first : std::invoke(valueOf, levels[1]);
  return std::clamp((value - lightest) / (1 - lightest), 0.0, 1.0);
}

}  // namespace

PatchColours::PatchColours(const TProcDataStructure& grid, std::vector<double> labs)
    : labs_(std::move(labs)) {
  for (int s = 0; s < std::ssize(grid.GetSeries()); ++s) {
    const auto& [keys, levels] = grid.GetSeries()[s];
    Series& series = series_.emplace_back(Series{grid.GetPrimaryInk(s), {}, {}});
    for (int ink = 0; ink < std::ssize(keys); ++ink)
      if (keys[ink] > TProcDataStructure::kPrimary) series.inks.push_back(ink);
    std::vector<int> at(keys.size());
    for (const auto& level : levels) {
      const int lightest = 3 * grid.GetPatchIndex(s, at);
      series.levels.push_back({level.primary, level.secondary, lightest, {}});
      for (const int ink : series.inks) {
        at[ink] = 1;
        series.levels.back().steps.push_back(3 * grid.GetPatchIndex(s, at) - lightest);
        at[ink] = 0;
      }
      ++at[series.primaryInk];
    }
    const auto& lightest = series.levels.front();
    if (lightest.primary == 1 && (series.inks.empty() || lightest.values.front() == 1)) continue;
    std::array<double, 3> lab;
    AtPatches(series, std::vector(keys.size(), 1.0), lab);
    series.missingOnPaper = {100 - lab[0], -lab[1], -lab[2]};
  }
}

void PatchColours::At(int index, std::span<const double> device, ColorOut lab) const {
  const Series& series = series_[index];
  AtPatches(series, device, lab);
  if (!series.missingOnPaper) return;
  double share = ShareOfPaper(series.levels, device[series.primaryInk], &Level::primary);
  for (const int ink : series.inks)
    share = std::min(share, ShareOfPaper(series.levels.front().values, device[ink]));
  for (int i = 0; i < 3; ++i) lab[i] += share * (*series.missingOnPaper)[i];
}

void PatchColours::AtPatches(const Series& series, std::span<const double> device, ColorOut lab) const {
  const auto [level, share] = FindPlace(series.levels, device[series.primaryInk], &Level::primary);
  if (share == 0) return AtLevel(series, series.levels[level], device, lab);
  std::array<double, 3> next;
  AtLevel(series, series.levels[level], device, lab);
  AtLevel(series, series.levels[level + 1], device, next);
  for (int i = 0; i < 3; ++i) lab[i] += share * (next[i] - lab[i]);
}

// Goes from patch to patch along the simplex that holds the value: the ink that is farthest on its way first.
void PatchColours::AtLevel(const Series& series, const Level& level, std::span<const double> device,
                           ColorOut lab) const {
  struct Step {
    double share;
    int offset;
  };
  std::array<Step, kMostInks> steps;
  const double* patch = &labs_[level.lightest];
  const int inks = static_cast<int>(series.inks.size());
  for (int i = 0; i < inks; ++i) {
    const auto [place, share] = FindPlace(level.values, device[series.inks[i]]);
    patch += place * level.steps[i];
    int at = i;
    for (; at > 0 && steps[at - 1].share < share; --at) steps[at] = steps[at - 1];
    steps[at] = {share, level.steps[i]};
  }
  std::copy_n(patch, 3, lab.begin());
  for (int i = 0; i < inks; ++i) {
    const double* const next = patch + steps[i].offset;
    for (int c = 0; c < 3; ++c) lab[c] += steps[i].share * (next[c] - patch[c]);
    patch = next;
  }
}
