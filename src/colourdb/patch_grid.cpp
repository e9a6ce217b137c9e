/*
 * Keeps a chart as series of ink mixtures, and tells where a colour stands in it, which series
 * describe it and with what weights. Device values run from 1 for no ink to 0 for full ink. In a
 * series an ink is absent, solid or varied; one of the varied inks is the primary, and each of its
 * levels has its own values for the secondary inks. Measure derives the numbering of the patches
 * from that, so it has to run after each change of the series. Derived series stand behind the
 * measured ones, which the counts and removals rely on.
 */
#include "colourdb/patch_grid.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>

namespace {

using Series = TProcDataStructure::Series;
using Level = TProcDataStructure::Level;

bool Matches(double level, double value) { return std::abs(level - value) < 0.0009; }

// Levels must fall strictly from light to dark, within 0 and 1. What is no number fails too, as
// its comparisons are false.
bool FallsWithinInk(double previous, double level) { return level >= 0 && level < previous; }

bool IsVaried(int key) { return key >= TProcDataStructure::kPrimary; }

int CountVariedInks(const Series& series) { return int(std::ranges::count_if(series.keys, IsVaried)); }

// Requires one primary ink and at least two levels. Secondary values count only if a second ink
// varies; then each level needs at least two of them.
bool IsSound(const Series& series, int inks) {
  if (int(series.keys.size()) != inks || std::ranges::count(series.keys, TProcDataStructure::kPrimary) != 1) {
    return false;
  }
  if (std::ranges::any_of(series.keys, [](int key) { return key < TProcDataStructure::kSolid; }))
    return false;
  if (series.levels.size() < 2) return false;
  const bool hasSecondaryInks = CountVariedInks(series) > 1;
  // The small excess lets the first level be exactly 1 although the test asks for a strict fall.
  double lighter = 1 + 1e-9;
  for (const Level& level : series.levels) {
    if (!FallsWithinInk(lighter, level.primary)) return false;
    lighter = level.primary;
    if (!hasSecondaryInks) continue;
    if (level.secondary.size() < 2) return false;
    double lighterSecondary = 1 + 1e-9;
    for (const double value : level.secondary) {
      if (!FallsWithinInk(lighterSecondary, value)) return false;
      lighterSecondary = value;
    }
  }
  return true;
}

std::vector<int> FindInks(const Series& series, int key) {
  std::vector<int> inks;
  for (int ink = 0; ink < int(series.keys.size()); ++ink)
    if (series.keys[ink] == key) inks.push_back(ink);
  return inks;
}

// How many patches a level has; more than any chart may have when they are too many.
std::int64_t CountLevelPatches(const Series& series, const Level& level) {
  // The number of secondary values to the power of the secondary inks: 5 values for two of them
  // give 25. With the primary alone it is 1. Stopping beyond the limit keeps the product from
  // overflowing.
  std::int64_t patches = 1;
  for (int ink = CountVariedInks(series); ink > 1 && patches <= TProcDataStructure::kMostPatches; --ink) {
    patches *= std::int64_t(level.secondary.size());
  }
  return patches;
}

std::int64_t CountSeriesPatches(const Series& series) {
  std::int64_t patches = 0;
  for (const Level& level : series.levels) {
    patches += CountLevelPatches(series, level);
    if (patches > TProcDataStructure::kMostPatches) break;
  }
  return patches;
}

// Between which two levels a value lies, and the share of the darker one.
struct Bracket {
  int lighter, darker;
  double share;
};

Bracket BracketOf(const LevelPlace& place) {
  const auto [level, share] = place;
  // Shares within 0.00001 of a level snap to it. That leaves one corner instead of two, and does
  // not touch the next level when the share is 0.
  if (!(share >= 0.00001)) return {level, level, 0};  // also for what is no number
  if (share > 0.99999) return {level + 1, level + 1, 0};
  return {level, level + 1, share};
}

bool ContainsInks(const Series& outer, const Series& inner) {
  for (std::size_t ink = 0; ink < inner.keys.size(); ++ink) {
    if (IsVaried(inner.keys[ink]) && !IsVaried(outer.keys[ink])) return false;
    if (inner.keys[ink] == TProcDataStructure::kSolid && outer.keys[ink] == TProcDataStructure::kAbsent) {
      return false;
    }
  }
  return true;
}

// Values are compared with the tolerance of Matches. The secondary values must be found at the
// matching primary level, not just somewhere in the outer series.
bool ContainsLevels(const Series& outer, const Series& inner) {
  return std::ranges::all_of(inner.levels, [&](const Level& level) {
    const auto match = std::ranges::find_if(
        outer.levels, [&](const Level& other) { return Matches(other.primary, level.primary); });
    return match != outer.levels.end() && std::ranges::all_of(level.secondary, [&](double value) {
             return std::ranges::any_of(match->secondary,
                                        [&](double other) { return Matches(other, value); });
           });
  });
}

// How well each series describes a mixture of inks, in percent, after series that fit much worse than the
// best one have faded out.
void FadePoorSeries(std::vector<TProcDataStructure::SeriesWeight>& grades, double best) {
  // For a best grade of 80, upper is 75 and lower 54.75. Grades above 75 stay, those up to 54.75
  // become 0, and 65 becomes 75 * 10.25 / 20.25, about 38. The nearer the best is to 100, the
  // narrower this range gets. The best is below 100 here, so the two bounds are equal only when
  // both are 0, and then nothing is divided.
  const double upper = std::max(best - std::min(5.0, 100 - best), 0.0);
  const double lower = ((10000 - best * best) * 0.25 * upper + best * best * upper) / 10000;
  for (auto& [series, grade] : grades) {
    if (grade <= lower)
      grade = 0;
    else if (grade <= upper)
      grade = upper * (grade - lower) / (upper - lower);
  }
}

}  // namespace

// One unsound series rejects the whole. The limit holds for the sum over the series, so patch
// numbers fit an int later.
std::optional<TProcDataStructure> TProcDataStructure::Make(int inks, std::vector<Series> series) {
  std::int64_t patches = 0;
  for (const Series& one : series) {
    if (!IsSound(one, inks)) return std::nullopt;
    patches += CountSeriesPatches(one);
    if (patches > kMostPatches) return std::nullopt;
  }
  TProcDataStructure structure(inks);
  structure.series_ = std::move(series);
  structure.Measure();
  return structure;
}

// Numbers the patches series by series, and within a series from the darkest level to the
// lightest. With three levels of 4 patches, level 2 starts at 0, level 1 at 4 and level 0 at 8. It
// uses derived_, so that must be up to date before the call.
void TProcDataStructure::Measure() {
  extents_.clear();
  int next = 0;
  for (const Series& series : series_) {
    Extent extent{next, next, std::vector<int>(series.levels.size()), FindInks(series, kAbsent),
                  FindInks(series, kSolid)};
    for (std::size_t level = series.levels.size(); level-- > 0;) {
      extent.levels[level] = extent.end;
      extent.end += int(CountLevelPatches(series, series.levels[level]));
    }
    next = extent.end;
    extents_.push_back(std::move(extent));
  }
  // Searches backwards from the last measured series, and ends at -1 when none varies all inks.
  allInkSeries_ = int(series_.size()) - derived_ - 1;
  while (allInkSeries_ >= 0 && !std::ranges::all_of(series_[allInkSeries_].keys, IsVaried)) --allInkSeries_;
}

int TProcDataStructure::GetNrOfVariedInks(int series) const { return CountVariedInks(series_[series]); }

int TProcDataStructure::GetPrimaryInk(int series) const {
  const auto& keys = series_[series].keys;
  return int(std::ranges::find(keys, kPrimary) - keys.begin());
}

bool TProcDataStructure::IsSameStructure(const TProcDataStructure& other) const {
  return inks_ == other.inks_ && derived_ == other.derived_ && series_ == other.series_;
}

// The levels are given by ink; those of absent and solid inks are ignored. The secondary ones are
// the digits of a number with the first ink lowest, counted back from the end of the level. For 3
// values and levels 1 and 2, this is 2 * 3 + 1 = 7, so in a level of 9 patches it is the second
// one.
int TProcDataStructure::GetPatchIndex(int series, std::span<const int> levels) const {
  const Series& source = series_[series];
  const int level = levels[GetPrimaryInk(series)];
  const int count = int(source.levels[level].secondary.size());
  int fromLightest = 0;
  for (std::size_t ink = source.keys.size(); ink-- > 0;) {
    if (source.keys[ink] > kPrimary) fromLightest = fromLightest * count + levels[ink];
  }
  // The next lighter level follows in the numbering, so its start is the end of this one.
  const int end = level == 0 ? extents_[series].end : extents_[series].levels[level - 1];
  return end - 1 - fromLightest;
}

// The order has to be that of GetPatchIndex, since patch numbers are used as positions in this
// list.
std::vector<double> TProcDataStructure::GeneratePatches() const {
  std::vector<double> patches;
  patches.reserve(std::size_t(CountPatches()) * inks_);
  for (std::size_t s = 0; s < series_.size(); ++s) {
    const Series& series = series_[s];
    std::vector<double> device(inks_);
    for (int ink = 0; ink < inks_; ++ink) device[ink] = series.keys[ink] == kSolid ? 0 : 1;
    for (std::size_t level = series.levels.size(); level-- > 0;) {
      const auto& values = series.levels[level].secondary;
      device[GetPrimaryInk(int(s))] = series.levels[level].primary;
      const auto patchCount = CountLevelPatches(series, series.levels[level]);
      for (std::int64_t fromLightest = patchCount; fromLightest-- > 0;) {
        // Takes the digits apart again, first ink lowest: with 3 values, 7 gives 7 % 3 = 1 and
        // then 7 / 3 = 2.
        std::int64_t digits = fromLightest;
        for (int ink = 0; ink < inks_; ++ink) {
          if (series.keys[ink] <= kPrimary) continue;
          device[ink] = values[digits % std::int64_t(values.size())];
          digits /= std::int64_t(values.size());
        }
        patches.insert(patches.end(), device.begin(), device.end());
      }
    }
  }
  return patches;
}

std::vector<int> TProcDataStructure::GetPatchList(Patches which) const {
  std::vector<int> list;
  if (which == Patches::all) {
    list.resize(CountPatches());
    std::iota(list.begin(), list.end(), 0);
    return list;
  }
  const std::vector<double> patches = GeneratePatches();
  for (int series = 0; series < int(series_.size()); ++series) {
    for (int patch = GetSeriesStart(series); patch < GetSeriesEnd(series); ++patch) {
      const auto device = std::span(patches).subspan(std::size_t(patch) * inks_, inks_);
      const auto isInEarlierSeries = [&](Match match) {
        for (int earlier = 0; earlier < series; ++earlier) {
          if (IsPatchInSeries(earlier, device, match)) return true;
        }
        return false;
      };
      // Sharing levels implies sharing inks. So the unrepeated patches are those of new inks
      // together with the last kind, which lie within the inks of an earlier series but on none of
      // its patches.
      const bool isListed = which == Patches::unrepeated ? !isInEarlierSeries(Match::levels)
                            : which == Patches::ofNewInks
                                ? !isInEarlierSeries(Match::inks)
                                : isInEarlierSeries(Match::inks) && !isInEarlierSeries(Match::levels);
      if (isListed) list.push_back(patch);
    }
  }
  return list;
}

int TProcDataStructure::CountPatches(Patches which) const {
  return which == Patches::all ? CountPatches() : int(GetPatchList(which).size());
}

// Counts the patches with at least one secondary ink at its darkest value, as the difference to
// the level without that value. For 5 values and two secondary inks this is 25 - 16 = 9.
int TProcDataStructure::CountOuterPatches(int series, int level) const {
  Level smaller = series_[series].levels[level];
  const auto all = CountLevelPatches(series_[series], smaller);
  if (GetNrOfVariedInks(series) < 2) return 0;
  smaller.secondary.pop_back();
  return int(all - CountLevelPatches(series_[series], smaller));
}

// Absent and solid inks are compared exactly, without the tolerance for levels. FindPatch calls
// back with Match::inks, which ends the recursion.
bool TProcDataStructure::IsPatchInSeries(int series, std::span<const double> device, Match match) const {
  const Extent& extent = extents_[series];
  return std::ranges::none_of(extent.absent, [&](int ink) { return device[ink] < 1; }) &&
         std::ranges::none_of(extent.solid, [&](int ink) { return device[ink] > 0; }) &&
         (match == Match::inks || FindPatch(series, device) >= 0);
}

int TProcDataStructure::FindPatch(int series, std::span<const double> device) const {
  if (!IsPatchInSeries(series, device, Match::inks)) return -1;
  const Series& source = series_[series];
  const auto find = [](const auto& levels, double value, auto projection) {
    const auto matches = [&](double level) { return Matches(level, value); };
    const auto found = std::ranges::find_if(levels, matches, projection);
    return found == levels.end() ? -1 : int(found - levels.begin());
  };
  const int primary = GetPrimaryInk(series);
  std::vector<int> levels(inks_);
  // The primary level comes first, because it selects the list in which the secondary values are
  // searched.
  levels[primary] = find(source.levels, device[primary], &Level::primary);
  if (levels[primary] < 0) return -1;
  for (int ink = 0; ink < inks_; ++ink) {
    if (source.keys[ink] <= kPrimary) continue;
    levels[ink] = find(source.levels[levels[primary]].secondary, device[ink], std::identity());
    if (levels[ink] < 0) return -1;
  }
  return GetPatchIndex(series, levels);
}

int TProcDataStructure::FindSeries(std::span<const double> device) const {
  for (int series = 0; series < int(series_.size()); ++series) {
    if (IsPatchInSeries(series, device, Match::inks)) return series;
  }
  return -1;
}

// The weights sum up to 1, and the result is empty when no series has these inks. With a share of
// 0.25 for the primary and 0.5 for one secondary ink, the four corners get 0.375, 0.375, 0.125 and
// 0.125.
std::vector<TProcDataStructure::Corner> TProcDataStructure::GetInterpolationCorners(
    std::span<const double> device) const {
  const int found = FindSeries(device);
  if (found < 0) return {};
  const Series& series = series_[found];
  const int primaryInk = GetPrimaryInk(found);

  std::vector<Corner> corners;
  std::vector<int> levels(inks_, 0);
  // Splits the weight between the two levels around the value of each secondary ink in turn.
  const auto addCorners = [&](auto& addCorners, int ink, double weight) -> void {
    while (ink < inks_ && series.keys[ink] <= kPrimary) ++ink;
    // Ends a branch without weight before anything is looked up for it, so a value right on a
    // level adds no corners of weight 0.
    if (weight <= 0) return;
    if (ink == inks_) {
      corners.push_back({GetPatchIndex(found, levels), weight});
      return;
    }
    // The values may differ between primary levels, so the place is searched anew for each of the
    // two.
    const Bracket bracket = BracketOf(FindPlace(series.levels[levels[primaryInk]].secondary, device[ink]));
    levels[ink] = bracket.lighter;
    addCorners(addCorners, ink + 1, weight * (1 - bracket.share));
    levels[ink] = bracket.darker;
    addCorners(addCorners, ink + 1, weight * bracket.share);
  };
  const Bracket bracket = BracketOf(FindPlace(series.levels, device[primaryInk], &Level::primary));
  levels[primaryInk] = bracket.lighter;
  addCorners(addCorners, 0, 1 - bracket.share);
  levels[primaryInk] = bracket.darker;
  addCorners(addCorners, 0, bracket.share);
  return corners;
}

// One that varies all inks comes last and is no part of mixtures.
int TProcDataStructure::CountMixedSeries() const {
  const int measured = int(series_.size()) - derived_;
  return measured > 0 && FindAllInkSeries() == measured - 1 ? measured - 1 : measured;
}

// Grades each series by how far the colour is from its inks, then shares out best / 100 among
// those that remain and leaves the rest as the residual. Grades of 90 and 30 after fading become
// 0.675 and 0.225, with a residual of 0.1.
TProcDataStructure::Mixture TProcDataStructure::GetSeriesWeights(std::span<const double> device) const {
  const int candidates = CountMixedSeries();
  Mixture mixture{{}, 1};
  std::vector<SeriesWeight>& grades = mixture.series;
  grades.reserve(candidates);
  double best = 0;
  bool isAnyPrinted = false;
  for (int series = 0; series < candidates; ++series) {
    double distance = 0;
    bool isPrinted = false;  // some ink shows in the colour
    for (int ink = 0; ink < inks_; ++ink) {
      const int key = series_[series].keys[ink];
      // Ink where the series has none, and ink missing where it has a solid, both count: 0.9 for
      // an absent ink costs 10 percent.
      if (key == kAbsent) distance += 1 - device[ink];
      if (key == kSolid) distance += device[ink];
      isPrinted |= key != kAbsent && device[ink] != 1;
    }
    const double grade = std::max(100 - 100 * distance, 0.0);
    // The first series that fits exactly takes all the weight, whether or not one of its inks
    // shows.
    if (grade >= 100) return {{{series, 1}}, 0};
    // The best grade also counts a series whose inks do not show, though that one enters the list
    // with 0.
    best = std::max(best, grade);
    isAnyPrinted |= isPrinted;
    grades.push_back({series, isPrinted ? grade : 0});
  }
  // Bare paper, or no candidates at all, goes to the first series entirely.
  if (!isAnyPrinted) return {{{0, 1}}, 0};

  FadePoorSeries(grades, best);
  double sum = 0;
  for (const SeriesWeight& one : grades) sum += one.weight;
  std::erase_if(grades, [](const SeriesWeight& one) { return !(one.weight > 0); });
  // Everything has faded out, so the list is empty and the residual is still 1.
  if (sum <= 0) return mixture;
  for (SeriesWeight& one : grades) one.weight = one.weight * (best / 100) / sum;
  mixture.residual = 1 - best / 100;
  return mixture;
}

void TProcDataStructure::RemoveLevel(int series, int level) {
  series_[series].levels.erase(series_[series].levels.begin() + level);
  Measure();
}

bool TProcDataStructure::RemoveValue(int series, int level, int value) {
  auto& values = series_[series].levels[level].secondary;
  if (value < 0 || value >= int(values.size())) return false;
  values.erase(values.begin() + value);
  Measure();
  return true;
}

void TProcDataStructure::RemoveSeries(int series) {
  // Has to come before the erasing, as it compares with the old size to tell whether the series is
  // a derived one.
  if (series >= int(series_.size()) - derived_) --derived_;
  series_.erase(series_.begin() + series);
  Measure();
}

void TProcDataStructure::RemoveContainedSeries(Match match) {
  const auto isContained = [&](const Series& inner) {
    return std::ranges::any_of(series_, [&](const Series& outer) {
      return &outer != &inner && ContainsInks(outer, inner) &&
             (match == Match::inks || ContainsLevels(outer, inner));
    });
  };
  // Removes one series at a time and searches again from the start, since erasing invalidates
  // iterators and may take away the container of another. Of two equal series the first goes and
  // the second stays.
  for (auto inner = series_.begin(); (inner = std::ranges::find_if(series_, isContained)) != series_.end();) {
    RemoveSeries(int(inner - series_.begin()));
  }
}

void TProcDataStructure::AddExtendedSeries(std::vector<int> keys, int source) {
  // The new series goes last, where derived ones belong, and has its own copy of the source's
  // levels.
  series_.push_back({std::move(keys), series_[source].levels});
  ++derived_;
  Measure();
}

// Entry i of the selection is the present number of the new ink i. Derived series are left out,
// and keptSeries receives the old numbers of those that stay. Nothing is returned when none does.
std::optional<TProcDataStructure> TProcDataStructure::AssignInks(std::span<const int> selection,
                                                                 bool needsAll,
                                                                 std::vector<int>* keptSeries) const {
  TProcDataStructure result(int(selection.size()));
  if (keptSeries) keptSeries->clear();
  for (int s = 0; s < int(series_.size()) - derived_; ++s) {
    Series series{{}, series_[s].levels};
    for (const int ink : selection) series.keys.push_back(series_[s].keys[ink]);
    const auto absentInks = std::ranges::count(series.keys, kAbsent);
    const auto printing = std::ranges::count_if(series_[s].keys, [](int key) { return key != kAbsent; });
    // A series is dropped if it prints an ink outside the selection. Of one that prints three
    // inks, a selection of two of them covers 2, not 3. A fourth ink that it lacks does no harm: 4
    // - 1 is 3 again, unless needsAll asks for it. This counting needs each ink to be selected at
    // most once.
    const bool printsOthers = printing != std::ptrdiff_t(selection.size()) - absentInks;
    if (printsOthers || (needsAll && absentInks > 0)) continue;
    result.series_.push_back(std::move(series));
    if (keptSeries) keptSeries->push_back(s);
  }
  if (result.series_.empty()) return std::nullopt;
  result.Measure();
  return result;
}
