/*
 * Interpolates the Lab of device values between measured patches. The constructor turns each
 * series of the grid into levels of its primary ink, with offsets into the one flat list labs_. At
 * calls AtPatches, which blends the two levels around the primary value; within a level FindSteps
 * orders the secondary inks and Go walks from patch to patch. Where the series has no patch of the
 * paper, At then adds a share of what is missing.
 */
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
  // A first level of 1 is paper itself, so the next one counts. With levels that begin at 0.9, a
  // value of 0.95 gives a share of 0.5.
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
      std::vector<int> steps;
      for (const int ink : series.inks) {
        // One step in this ink alone tells the distance for all its steps, so its patches must lie
        // evenly spaced in the grid.
        at[ink] = 1;
        steps.push_back(3 * grid.GetPatchIndex(s, at) - lightest);
        at[ink] = 0;
      }
      const bool isAsBefore = !series.levels.empty() && series.levels.back().values == level.secondary &&
                              series.levels.back().steps == steps;
      series.levels.push_back({level.primary, level.secondary, lightest, std::move(steps), isAsBefore});
      ++at[series.primaryInk];
    }
    const auto& lightest = series.levels.front();
    if (lightest.primary == 1 && (series.inks.empty() || lightest.values.front() == 1)) continue;
    std::array<double, 3> lab;
    AtPatches(series, std::vector(keys.size(), 1.0), lab);
    // Paper is (100, 0, 0). If the inks at 1 come out as (97, 1, -2), the lack is (3, -1, 2).
    series.missingOnPaper = {100 - lab[0], -lab[1], -lab[2]};
  }
}

void PatchColours::At(int index, std::span<const double> device, ColorOut lab) const {
  const Series& series = series_[index];
  AtPatches(series, device, lab);
  if (!series.missingOnPaper) return;
  // The least share wins, so a single ink at its lightest printing level or darker keeps the paper
  // out.
  double share = ShareOfPaper(series.levels, device[series.primaryInk], &Level::primary);
  for (const int ink : series.inks)
    share = std::min(share, ShareOfPaper(series.levels.front().values, device[ink]));
  for (int i = 0; i < 3; ++i) lab[i] += share * (*series.missingOnPaper)[i];
}

void PatchColours::AtPatches(const Series& series, std::span<const double> device, ColorOut lab) const {
  const auto [number, share] = FindPlace(series.levels, device[series.primaryInk], &Level::primary);
  const Level& level = series.levels[number];
  std::array<Step, kMostInks> places;
  const auto steps = std::span(places).first(series.inks.size());
  int patch = FindSteps(series, level, device, places.data());
  Go(patch, steps, lab);
  if (share == 0) return;
  const Level& darker = series.levels[number + 1];
  // Same values and steps mean that the places still hold, and just the start moves.
  patch = darker.isAsBefore ? patch + darker.lightest - level.lightest
                            : FindSteps(series, darker, device, places.data());
  std::array<double, 3> next;
  Go(patch, steps, next);
  for (int i = 0; i < 3; ++i) lab[i] += share * (next[i] - lab[i]);
}

int PatchColours::FindSteps(const Series& series, const Level& level, std::span<const double> device,
                            Step* steps) {
  int patch = level.lightest;
  for (int i = 0; i < std::ssize(series.inks); ++i) {
    const auto [place, share] = FindPlace(level.values, device[series.inks[i]]);
    patch += place * level.steps[i];
    // Sorts by insertion, the largest share first, which Go relies on.
    int at = i;
    for (; at > 0 && steps[at - 1].share < share; --at) steps[at] = steps[at - 1];
    steps[at] = {share, level.steps[i]};
  }
  return patch;
}

void PatchColours::Go(int from, std::span<const Step> steps, ColorOut lab) const {
  const double* patch = &labs_[from];
  for (int c = 0; c < 3; ++c) lab[c] = patch[c];  // std::copy_n would call a function for them
  // Shares of 0.7 and 0.2 weigh the three patches with 0.3, 0.5 and 0.2. In falling order no
  // weight gets negative as long as the shares lie between 0 and 1.
  for (const auto& [share, offset] : steps) {
    const double* const next = patch + offset;
    for (int c = 0; c < 3; ++c) lab[c] += share * (next[c] - patch[c]);
    patch = next;
  }
}
