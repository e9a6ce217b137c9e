#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

// Behind which of at least two falling levels a value lies, and how far on the way to the next one: below 0
// or above 1 beyond the ends.
struct LevelPlace {
  int level;
  double share;
};
template <class Levels, class ValueOf = std::identity>
LevelPlace FindPlace(const Levels& levels, double value, const ValueOf& valueOf = {}) {
  const int last = static_cast<int>(levels.size()) - 2;
  int level = 0;
  while (level < last && std::invoke(valueOf, levels[level + 1]) >= value) ++level;
  const double from = std::invoke(valueOf, levels[level]), to = std::invoke(valueOf, levels[level + 1]);
  return {level, (value - from) / (to - from)};
}

// How the patches of a measured chart lie in device space: series of patches, each a grid of its own.
//
// Device values are 1.0 for no ink and 0.0 for solid, as everywhere. Each series varies a primary ink, mostly
// black, and at each of its levels has a grid of the other inks, finer or coarser from one level to the next.
// Copies convert on different threads; nothing here changes while it is asked.
class TProcDataStructure {
 public:
  // What a series does with an ink. Above kPrimary: a secondary ink.
  enum Key : int { kSolid = -2, kAbsent = -1, kPrimary = 0 };

  // Secondary inks share the levels that belong to the current level of the primary one.
  struct Level {
    double primary = 1;
    std::vector<double> secondary{};
    bool operator==(const Level&) const = default;
  };
  struct Series {
    std::vector<int> keys{};      // one for each ink
    std::vector<Level> levels{};  // from the lightest
    bool operator==(const Series&) const = default;
  };

  // More patches than any chart has; a damaged file that asks for more is refused.
  static constexpr std::int64_t kMostPatches = 10'000'000;

  TProcDataStructure() = default;
  explicit TProcDataStructure(int inks) : inks_(inks) {}

  // Nothing unless each series has a key for each ink and one primary ink among them, and levels that are
  // finite, fall strictly within 1 to 0, and are two or more wherever an ink varies.
  static std::optional<TProcDataStructure> Make(int inks, std::vector<Series> series);

  int GetNrOfInks() const { return inks_; }
  std::span<const Series> GetSeries() const { return series_; }
  int GetNrOfExtendedSeries() const { return derived_; }
  int GetNrOfVariedInks(int series) const;
  int GetPrimaryInk(int series) const;
  // The last series that varies all inks, derived ones aside; -1 without one.
  int FindAllInkSeries() const { return allInkSeries_; }

  bool IsSameStructure(const TProcDataStructure& other) const;

  // ---- patches, in the order of their measurements: series after series, from the darkest to the lightest
  //      level of the primary ink, within a level the lowest secondary ink turning fastest, from solid to
  //      none

  int CountPatches() const { return extents_.empty() ? 0 : extents_.back().end; }
  int GetSeriesStart(int series) const { return extents_[series].begin; }
  int GetSeriesEnd(int series) const { return extents_[series].end; }
  // Of a level: entry [primary ink] of `levels` counts the primary levels, the others the secondary ones
  // there.
  int GetPatchIndex(int series, std::span<const int> levels) const;
  // The device values of each patch, all inks of the first, then of the second.
  std::vector<double> GeneratePatches() const;

  // Which patches: all, those that no earlier series holds, those outside the inks of every earlier series,
  // or those within the inks of an earlier one that are on the levels of none.
  enum class Patches { all, unrepeated, ofNewInks, betweenLevels };
  std::vector<int> GetPatchList(Patches which) const;
  int CountPatches(Patches which) const;
  // Those of a level with at least one secondary ink at one given level: what removing that level removes.
  int CountOuterPatches(int series, int level) const;

  // Levels match within 0.0009. Without levels: whether the series varies the inks that print.
  enum class Match { inks, levels };
  bool IsPatchInSeries(int series, std::span<const double> device, Match match) const;
  // The patch of the series that has these device values, within the same; -1 without one.
  int FindPatch(int series, std::span<const double> device) const;
  // The first series whose absent inks don't print and whose solid ones print fully; -1 without one.
  int FindSeries(std::span<const double> device) const;

  // ---- between patches

  struct Corner {
    int patch;
    double weight;
  };
  // The patches around a device value, whose weights add up to 1; empty outside all series.
  std::vector<Corner> GetInterpolationCorners(std::span<const double> device) const;

  // A device value outside all series, as a mixture of them.
  struct SeriesWeight {
    int series;
    double weight;
  };
  struct Mixture {
    std::vector<SeriesWeight> series;
    double residual;  // what the weights lack to 1
  };
  Mixture GetSeriesWeights(std::span<const double> device) const;
  // Such a mixture for each of many samples, as the correction of images takes it: in planes of ink bytes, 0
  // for none and 255 for solid. Weight series * count + sample. They add up to 1, and to less where hardly
  // any series is near.
  std::vector<double> GetSeriesWeights8(std::span<const std::uint8_t* const> planes, std::size_t count) const;

  // ---- other structures from this one

  void RemoveLevel(int series, int level);
  bool RemoveValue(int series, int level, int value);  // false for a value that isn't there
  void RemoveSeries(int series);
  void RemoveContainedSeries(Match match);
  // A plane of `source`, with its levels.
  void AddExtendedSeries(std::vector<int> keys, int source);

  // With inks `selection`, in that order: the series that print no other ink and, if asked for, vary or print
  // each of these. Nothing when no series is left.
  std::optional<TProcDataStructure> AssignInks(std::span<const int> selection, bool needsAll,
                                               std::vector<int>* keptSeries = nullptr) const;

 private:
  // Where the patches of a series stand among all, and those of each level.
  struct Extent {
    int begin, end;
    std::vector<int> levels;
    std::vector<int> absent, solid;  // the inks that it doesn't vary
  };
  void Measure();  // works out what follows from the series
  int CountMixedSeries() const;

  int inks_ = 0;
  int derived_ = 0;  // of the last series: copies of planes of the others, which no stream holds
  std::vector<Series> series_;
  std::vector<Extent> extents_;
  int allInkSeries_ = -1;
};
