/*
 * Matches the rows of a table with the patches of regular grids, in one of two ways. Find takes
 * values that were printed in whole: FindSeries sorts the fitting rows by level of the primary
 * ink, and FindLevelGrid drops values there until no combination is missing. Place chooses levels
 * itself where patches are dense, then looks which rows land on them. Amounts are percents while
 * rows are compared, with 0 for no ink, and become device values, with 1 for no ink, on entering a
 * series.
 */
#include "cgats/chart_grid.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "cgats/ink_values.h"
#include "cgats/table_patch.h"
#include "platform/colour/tcgats.h"

namespace {

using Series = TProcDataStructure::Series;

// Counts the primary ink, too: PlaceLevels therefore asks for four secondary ones where SelectRows
// asks for more than four varied ones. Both must turn to solids for the same series, or rows and
// levels wouldn't match.
constexpr int kMostGridInks = 4;

std::int64_t Power(std::int64_t base, std::size_t exponent) {
  std::int64_t power = 1;
  while (exponent-- > 0) power *= base;
  return power;
}

// The grid of some inks at one level of the primary one.
struct LevelGrid {
  std::vector<double> values;  // percent
  std::vector<int> rows;       // in rising values, the first ink turning fastest
};

// Patches by the values of their inks, and how many have each value.
class Cells {
 public:
  // A value that isn't in `values` makes the place -1 and leaves the row out. The last ink is read
  // first and becomes the highest digit: with 3 values, index 2 of the first ink and 1 of the
  // second give 1 * 3 + 2 = 5. So rising places let the first ink turn fastest.
  Cells(const TCgats& table, std::span<const int> rows, std::span<const int> inks, const InkValues& values)
      : inks_(inks.size()), cellsOf_(values.Count()), counts_(values.Count()) {
    for (const int row : rows) {
      Cell cell{0, row};
      const auto patch = table.GetCoordinates(row);
      for (std::size_t ink = inks.size(); ink-- > 0 && cell.place >= 0;) {
        const int value = values.Find(patch[inks[ink]]);
        cell.place = value < 0 ? -1 : cell.place * values.Count() + value;
      }
      if (cell.place >= 0) cells_.push_back(cell);
    }
    // The stable sort puts the first row of the table before its repeats, and that one is kept.
    // With repeats left in, CountLeft could reach the number of combinations while some are
    // missing.
    std::ranges::stable_sort(cells_, {}, &Cell::place);
    const auto repeats = std::ranges::unique(cells_, {}, &Cell::place);
    cells_.erase(repeats.begin(), repeats.end());
    left_ = static_cast<std::int64_t>(cells_.size());
    for (std::size_t i = 0; i < cells_.size(); ++i)
      ForEachValue(cells_[i], [&](int value) {
        cellsOf_[value].push_back(i);
        ++counts_[value];
      });
  }

  std::int64_t CountLeft() const { return left_; }
  int CountWith(int value) const { return counts_[value]; }

  // The counts of the patches' other values fall with them, so the next search for the emptiest
  // sees what is left. Cells stay where they are, since cellsOf_ holds their indices; one that
  // another value has already removed is skipped, or it would be counted off twice.
  void Remove(int value) {
    for (const std::size_t i : cellsOf_[value]) {
      if (cells_[i].row < 0) continue;
      ForEachValue(cells_[i], [&](int other) { --counts_[other]; });
      cells_[i].row = -1;
      --left_;
    }
  }

  std::vector<int> GetRows() const {
    std::vector<int> rows;
    for (const Cell& cell : cells_)
      if (cell.row >= 0) rows.push_back(cell.row);
    return rows;
  }

 private:
  struct Cell {
    std::int64_t place;  // its values as digits, that of the first ink last
    int row;             // -1 when removed
  };

  template <class Visit>
  void ForEachValue(const Cell& cell, const Visit& visit) const {
    const auto base = static_cast<std::int64_t>(counts_.size());
    std::int64_t digits = cell.place;
    for (std::size_t ink = 0; ink < inks_; ++ink, digits /= base) visit(static_cast<int>(digits % base));
  }

  std::size_t inks_;
  std::vector<Cell> cells_;
  std::vector<std::vector<std::size_t>> cellsOf_;
  std::vector<int> counts_;
  std::int64_t left_;
};

// Begins with all values of the first ink's ramp. Of those that lack combinations the emptiest goes first:
// a finer ramp or a grey has few, the grid has them all. Nothing for patches without a grid.
std::optional<LevelGrid> FindLevelGrid(const TCgats& table, std::span<const int> rows,
                                       std::span<const int> inks) {
  std::vector<double> ramp;
  for (const int row : rows) {
    const auto patch = table.GetCoordinates(row);
    if (std::ranges::all_of(inks.subspan(1), [&](int ink) { return IsNone(patch[ink]); }))
      ramp.push_back(patch[inks[0]]);
  }
  const InkValues values(std::move(ramp));
  if (values.Count() < 2 || values[0] != 0 || values[values.Count() - 1] != 100) return std::nullopt;

  Cells cells(table, rows, inks, values);
  std::vector<int> kept(values.Count());
  for (int i = 0; i < values.Count(); ++i) kept[i] = i;
  // What is left has kept values alone and no repeats, so the number reaches the power just when
  // no combination is missing. With 0, 50 and 100 for two inks it takes 9 patches; if 50 lacks
  // some, its patches go and the 4 of 0 and 100 must be there.
  while (cells.CountLeft() < Power(std::ssize(kept), inks.size())) {
    if (kept.size() == 2) return std::nullopt;
    const auto emptiest = std::min_element(kept.begin() + 1, kept.end() - 1, [&](int a, int b) {
      return cells.CountWith(a) < cells.CountWith(b);
    });
    cells.Remove(*emptiest);
    kept.erase(emptiest);
  }
  LevelGrid grid{{}, cells.GetRows()};
  for (const int value : kept) grid.values.push_back(values[value]);
  return grid;
}

struct FoundSeries {
  Series series;
  std::vector<int> rows;
};

// The rows in which absent inks don't print and solid ones print fully. Of more than four inks charts hold
// only the solids over each other, so other patches are left out.
std::vector<int> SelectRows(const TCgats& table, std::span<const int> keys) {
  const bool onlySolids = std::ranges::count_if(keys, [](int key) {
                            return key >= TProcDataStructure::kPrimary;
                          }) > kMostGridInks;
  std::vector<int> rows;
  for (int row = 0; row < table.GetNrSamples(); ++row) {
    const auto patch = table.GetCoordinates(row);
    bool fits = true;
    for (std::size_t ink = 0; ink < keys.size() && fits; ++ink)
      fits = keys[ink] == TProcDataStructure::kAbsent ? IsNone(patch[ink])
             : keys[ink] == TProcDataStructure::kSolid
                 ? IsSolid(patch[ink])
                 : !onlySolids || IsNone(patch[ink]) || IsSolid(patch[ink]);
    if (fits) rows.push_back(row);
  }
  return rows;
}

struct VariedInks {
  explicit VariedInks(const std::vector<int>& keys) {
    for (int ink = 0; ink < std::ssize(keys); ++ink) {
      if (keys[ink] == TProcDataStructure::kPrimary) primary = ink;
      if (keys[ink] > TProcDataStructure::kPrimary) secondary.push_back(ink);
    }
  }
  int primary = -1;
  std::vector<int> secondary;
};

std::vector<double> GetValues(const TCgats& table, std::span<const int> rows, std::span<const int> inks) {
  std::vector<double> values;
  for (const int row : rows)
    for (const int ink : inks) values.push_back(table.GetCoordinates(row)[ink]);
  return values;
}

struct PrimaryLevels {
  PrimaryLevels(const TCgats& table, std::span<const int> all, int primary)
      : values(GetValues(table, all, std::span(&primary, 1))), rows(values.Count()) {
    for (const int row : all)
      if (const int level = values.Find(table.GetCoordinates(row)[primary]); level >= 0)
        rows[level].push_back(row);
  }
  // Must stand before `rows`, whose size is taken from it during construction.
  InkValues values;
  std::vector<std::vector<int>> rows;  // of each
};

std::optional<FoundSeries> FindSeries(const TCgats& table, const std::vector<int>& keys) {
  const auto [primary, secondary] = VariedInks(keys);
  if (primary < 0 || secondary.empty()) return std::nullopt;
  const auto [levels, rowsOfLevel] = PrimaryLevels(table, SelectRows(table, keys), primary);

  FoundSeries found{{keys, {}}, {}};
  for (int level = 0; level < levels.Count(); ++level) {
    // None and solid of each secondary ink are the least that makes a grid: 8 rows for three inks.
    if (std::ssize(rowsOfLevel[level]) < Power(2, secondary.size())) continue;
    auto grid = FindLevelGrid(table, rowsOfLevel[level], secondary);
    if (!grid) continue;
    std::ranges::transform(grid->values, grid->values.begin(), PercentToDevice);
    found.series.levels.push_back({PercentToDevice(levels[level]), std::move(grid->values)});
    found.rows.insert(found.rows.end(), grid->rows.begin(), grid->rows.end());
  }
  std::ranges::reverse(found.rows);  // the grid's patches begin with the darkest one
  // Levels come in rising percents, so the first has the primary ink at none, 1 as a device value,
  // and the last at solid, 0. If an end was passed over because its patches made no grid, the
  // series is refused.
  const bool isWhole = found.series.levels.size() > 1 && found.series.levels.front().primary == 1 &&
                       found.series.levels.back().primary == 0;
  return isWhole ? std::optional(std::move(found)) : std::nullopt;
}

// ---- grids for patches that lie anywhere

// From none to solid, in percent: first the values that most patches have, then others between them.
std::vector<double> SpreadLevels(const std::vector<double>& all, double widest) {
  constexpr std::size_t kFewPatches = 50;  // one in so many doesn't make a level
  const std::size_t least = 1 + all.size() / kFewPatches;
  const InkValues different(all);
  std::vector<std::pair<std::size_t, int>> common(different.Count());
  for (int i = 0; i < different.Count(); ++i) common[i].second = i;
  for (const double value : all)
    if (const int found = different.Find(value); found >= 0) ++common[found].first;
  std::ranges::stable_sort(common, std::greater(), [](const auto& value) { return value.first; });

  std::vector<double> levels{0, 100};
  for (const auto& [patches, i] : common) {
    const auto next = std::ranges::upper_bound(levels, different[i]);
    if (patches < least || next == levels.begin() || next == levels.end()) continue;
    // The commonest values come first and keep others at a distance: with `widest` 20 and 40
    // chosen, 45 is dropped and 50 may enter.
    if (std::min(different[i] - *(next - 1), *next - different[i]) >= 0.5 * widest)
      levels.insert(next, different[i]);
  }
  std::vector<double> spread{100};
  for (std::size_t i = levels.size() - 1; i-- > 0;) {
    const double gap = levels[i + 1] - levels[i];
    // A gap may be a quarter wider than `widest`, which must be above 0. For 20 and the levels 0,
    // 40 and 100, the gap of 60 takes ceil(60 / 25) = 3 steps, adding 60 and 80, and that of 40
    // takes 2, adding 20.
    const int steps = static_cast<int>(std::ceil(gap / (1.25 * widest)));
    for (int step = steps; step-- > 0;) spread.push_back(levels[i] + gap * step / steps);
  }
  std::ranges::reverse(spread);
  return spread;
}

std::vector<TProcDataStructure::Level> PlaceLevels(const TCgats& table, const std::vector<int>& keys,
                                                   double widest) {
  constexpr double kDark = 50;  // under so much black colours differ less
  const bool hasBlack = keys.size() > 3;
  const auto [primary, secondary] = VariedInks(keys);
  if (secondary.size() >= kMostGridInks) return {{1, {1, 0}}, {0, {1, 0}}};
  const std::vector<int> rows = SelectRows(table, keys);
  std::vector<TProcDataStructure::Level> levels;
  // The amounts of the secondary inks are pooled, as a level has one list of values for them
  // together.
  const std::vector<double> amounts = GetValues(table, rows, secondary);
  const auto place = [&](double gap) {
    std::vector<double> values = SpreadLevels(amounts, gap);
    std::ranges::transform(values, values.begin(), PercentToDevice);
    return values;
  };
  const std::vector<double> fine = place(widest), coarse = place(2 * widest);
  for (const double level : SpreadLevels(GetValues(table, rows, std::span(&primary, 1)), widest))
    levels.push_back({PercentToDevice(level), hasBlack && level >= kDark ? coarse : fine});
  return levels;
}

}  // namespace

ChartGrid ChartGrid::Place(const TCgats& table, std::span<const std::vector<int>> keys, double widest) {
  std::vector<Series> series;
  for (const auto& ofSeries : keys) series.push_back({ofSeries, PlaceLevels(table, ofSeries, widest)});
  ChartGrid chart{*TProcDataStructure::Make(static_cast<int>(keys[0].size()), std::move(series)), {}};
  // A patch keeps -1 unless a row lands on it; rows off the grid get a negative answer from
  // FindPatch and are left out. `keys` must not be empty, as its first list tells the number of
  // inks.
  chart.rows.assign(chart.grid.CountPatches(), -1);
  for (int i = 0; i < std::ssize(keys); ++i)
    for (const int row : SelectRows(table, keys[i]))
      if (const int patch = chart.grid.FindPatch(i, GetDeviceOfRow(table, row)); patch >= 0)
        chart.rows[patch] = row;
  return chart;
}

// Rows are appended in the order in which the series go to Make, which ties them to the grid's
// patches. One series without a whole grid ends the search, and no keys give no chart.
std::optional<ChartGrid> ChartGrid::Find(const TCgats& table, std::span<const std::vector<int>> keys) {
  ChartGrid chart;
  std::vector<Series> series;
  for (const auto& keysOfSeries : keys) {
    auto found = FindSeries(table, keysOfSeries);
    if (!found) return std::nullopt;
    series.push_back(std::move(found->series));
    chart.rows.insert(chart.rows.end(), found->rows.begin(), found->rows.end());
  }
  auto grid =
      TProcDataStructure::Make(keys.empty() ? 0 : static_cast<int>(keys[0].size()), std::move(series));
  if (!grid || chart.rows.empty()) return std::nullopt;
  chart.grid = std::move(*grid);
  return chart;
}

bool ChartGrid::IsFine() const {
  return std::ranges::all_of(grid.GetSeries(), [](const Series& series) {
    return series.levels.size() >= 3 && series.levels[0].secondary.size() >= 3;
  });
}

std::vector<int> ChartGrid::GetRows(TProcDataStructure::Patches which) const {
  std::vector<int> selected;
  for (const int patch : grid.GetPatchList(which)) selected.push_back(rows[patch]);
  // The paper is found by its number in the grid, the last patch of the first series, so the list
  // has to be in the grid's order here. The rotation keeps the order of the others: a, b, paper, c
  // become paper, a, b, c.
  if (which == TProcDataStructure::Patches::all) {
    const auto paper = selected.begin() + grid.GetSeriesEnd(0) - 1;
    std::rotate(selected.begin(), paper, paper + 1);
  }
  return selected;
}
