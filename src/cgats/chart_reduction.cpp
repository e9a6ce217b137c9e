#include <algorithm>
#include <cmath>
#include <functional>

#include "cgats/chart_grid.h"

namespace {

using Patches = TProcDataStructure::Patches;
using Series = TProcDataStructure::Series;
using Level = TProcDataStructure::Level;

bool Matches(double a, double b) { return std::abs(a - b) < 0.0009; }

// The value between the first and the last whose neighbours are nearest to each other, the last one of those
// that are about equal; -1 when none may go.
int FindMostCrowded(std::span<const double> values, const std::function<bool(int)>& mayGo) {
  constexpr double kEqual = 0.01;
  int best = -1;
  double smallest = 0;
  for (int i = static_cast<int>(values.size()) - 2; i > 0; --i) {
    const double gap = std::abs(values[i + 1] - values[i - 1]);
    if (!mayGo(i) || (best >= 0 && smallest <= gap + kEqual)) continue;
    best = i;
    smallest = gap;
  }
  return best;
}

std::vector<double> GetPrimaryLevels(const Series& series) {
  std::vector<double> levels;
  for (const Level& level : series.levels) levels.push_back(level.primary);
  return levels;
}

class Thinning {
 public:
  Thinning(const TProcDataStructure& grid, int limit, Patches counted)
      : grid_(grid), most_(limit - 1), counted_(counted) {
    if (counted != Patches::all) grid_.RemoveContainedSeries(TProcDataStructure::Match::inks);
    count_ = grid_.CountPatches(counted);
    for (int series = 0; series < std::ssize(grid_.GetSeries()); ++series)
      initial_.push_back(CountPatchesOf(series));
  }

  const TProcDataStructure& GetGrid() const { return grid_; }

  // Answers how many patches are left.
  int Run() {
    // Patches that repeat are looked for only near the end, as that takes long.
    Patches mode = Patches::all;
    while (count_ > most_) {
      if (count_ <= 2 * most_) mode = counted_;
      if (!RemoveLevel() && !RemoveValue()) break;
      count_ = grid_.CountPatches(mode);
    }
    return count_;
  }

 private:
  int CountPatchesOf(int series) const { return grid_.GetSeriesEnd(series) - grid_.GetSeriesStart(series); }

  // Of the first series with far more levels than values.
  bool RemoveLevel() {
    for (int s = 0; s < std::ssize(grid_.GetSeries()); ++s) {
      const Series& series = grid_.GetSeries()[s];
      std::size_t finest = 1;
      for (const Level& level : series.levels) finest = std::max(finest, level.secondary.size());
      if (series.levels.size() <= 2 * finest || series.levels.size() <= 2) continue;
      grid_.RemoveLevel(s, FindMostCrowded(GetPrimaryLevels(series), [](int) { return true; }));
      return true;
    }
    return false;
  }

  bool RemoveValue() {
    const int series = ChooseSeries();
    if (series < 0) return false;
    const int level = ChooseLevel(series);
    const auto& values = grid_.GetSeries()[series].levels[level].secondary;
    const std::vector<bool> isShared = FindSharedValues(grid_.GetSeries()[series].levels[level]);
    int value = FindMostCrowded(values, [&](int i) { return !isShared[i]; });
    if (value < 0) value = FindMostCrowded(values, [](int) { return true; });
    return grid_.RemoveValue(series, level, value);
  }

  // The one that has kept most of its patches, among those with a value to spare; -1 when there is none.
  int ChooseSeries() const {
    int best = -1;
    double most = 0;
    for (int s = static_cast<int>(grid_.GetSeries().size()) - 1; s >= 0; --s) {
      const double kept = double(CountPatchesOf(s)) / initial_[s];
      const bool hasSpare = std::ranges::any_of(grid_.GetSeries()[s].levels, HasSpareValue);
      if (!hasSpare || kept <= most) continue;
      best = s;
      most = kept;
    }
    return best;
  }

  static bool HasSpareValue(const Level& level) { return level.secondary.size() >= 3; }

  // Dark levels with many patches go first; at the end the one that comes closest to the limit.
  int ChooseLevel(int series) const {
    const auto& levels = grid_.GetSeries()[series].levels;
    int best = -1, countThen = count_;
    double bestScore = 0;
    for (int level = 0; level < std::ssize(levels); ++level) {
      if (!HasSpareValue(levels[level])) continue;
      const int removed = grid_.CountOuterPatches(series, level), count = count_ - removed;
      const double score = ((1 - levels[level].primary) * 2.5 + 1) * removed;
      const bool isBetter =
          countThen > most_ ? score > bestScore : countThen < most_ && count <= most_ && count > countThen;
      if (!isBetter) continue;
      best = level;
      countThen = count;
      bestScore = score;
    }
    return best;
  }

  // Values that the first series has at the same level: other series meet it there. None when it has them
  // all.
  std::vector<bool> FindSharedValues(const Level& level) const {
    std::vector<bool> isShared(level.secondary.size());
    const auto& first = grid_.GetSeries()[0].levels;
    const auto same = std::ranges::find_if(
        first, [&](const Level& other) { return Matches(other.primary, level.primary); });
    if (same == first.end()) return isShared;
    for (std::size_t i = 0; i < isShared.size(); ++i)
      isShared[i] = std::ranges::any_of(same->secondary,
                                        [&](double value) { return Matches(value, level.secondary[i]); });
    if (std::ranges::find(isShared, false) == isShared.end()) isShared.assign(isShared.size(), false);
    return isShared;
  }

  TProcDataStructure grid_;
  int most_;
  Patches counted_;
  int count_;
  std::vector<int> initial_;
};

// The rows of the patches that are left. Both grids list them in the same order.
std::vector<int> KeepRows(const ChartGrid& chart, const TProcDataStructure& smaller) {
  const int inks = chart.grid.GetNrOfInks();
  const std::vector<double> patches = chart.grid.GeneratePatches();
  std::vector<int> rows;
  int series = -1;
  for (int kept = 0; kept < std::ssize(smaller.GetSeries()); ++kept) {
    do ++series;
    while (chart.grid.GetSeries()[series].keys != smaller.GetSeries()[kept].keys);
    for (int patch = chart.grid.GetSeriesStart(series); patch < chart.grid.GetSeriesEnd(series); ++patch) {
      const auto device = std::span(patches).subspan(std::size_t(patch) * inks, inks);
      if (smaller.IsPatchInSeries(kept, device, TProcDataStructure::Match::levels))
        rows.push_back(chart.rows[patch]);
    }
  }
  return rows;
}

}  // namespace

bool ChartGrid::ThinOut(int limit, Patches counted) {
  if (counted == Patches::betweenLevels) return false;
  if (grid.CountPatches(counted) < limit) return true;
  Thinning thinning(grid, limit, counted);
  if (thinning.Run() > limit) return false;
  std::vector<int> kept = KeepRows(*this, thinning.GetGrid());
  if (std::ssize(kept) != thinning.GetGrid().CountPatches()) return false;
  grid = thinning.GetGrid();
  rows = std::move(kept);
  return true;
}
