#include "cgats/chart.h"

#include <algorithm>

#include "cgats/chart_grid.h"
#include "cgats/column_inks.h"
#include "cgats/table_patch.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/colour/tcgats.h"
#include "platform/parallel/parallel_for.h"
#include "tqor/colour.h"

using TQor::InkSet;
using TQor::InkSetInk;

namespace {

constexpr const char* kNoGrid = "The sampling doesn't match the vanu profile format.";

using Keys = std::vector<int>;

// The keys of a series from a list of the places that the inks of the set take in it.
Keys MakeKeys(const TableInks& columns, const std::vector<int>& places) {
  const std::vector<InkSetInk> set = GetInkSetInksInInkSet(columns.inkSet);
  Keys keys;
  int secondary = 0;
  for (const InkSetInk ink : columns.inks) {
    const int place = places[std::ranges::find(set, ink) - set.begin()];
    keys.push_back(place < 0                 ? place
                   : ink == InkSetInk::Black ? int(TProcDataStructure::kPrimary)
                                             : ++secondary);
  }
  return keys;
}

std::vector<Keys> MakeKeys(const TableInks& columns, const std::vector<std::vector<int>>& groups) {
  std::vector<Keys> keys;
  for (const auto& places : groups) keys.push_back(MakeKeys(columns, places));
  return keys;
}

// Four inks are one grid. More are grids of black with three others each, or else with two.
std::optional<ChartGrid> FindGrids(const TCgats& table, const TableInks& columns, bool needsOverprints) {
  const auto groups = GetExtraInkChannelSubstitutions(columns.inkSet);
  if (auto grid = ChartGrid::Find(table, MakeKeys(columns, groups));
      grid && (columns.inks.size() == 4 || grid->IsFine()))
    return grid;
  if (columns.inks.size() <= 4) return std::nullopt;
  const auto sectors = GetExtraInkChannelSubstitutions2(
      columns.inkSet, needsOverprints ? LastGroup::allChannels : LastGroup::none);
  return ChartGrid::Find(table, MakeKeys(columns, sectors));
}

// The measurements of the grid's patches. Their device values are the grid's own.
void AddPatches(TLibrary& library, const TCgats& table, std::span<const int> rows, int rowsBefore,
                Chart& chart) {
  constexpr int kRowsWorthSharing = 1000;
  const std::vector<double> device = chart.grid.GeneratePatches();
  const std::size_t inks = chart.inks.size(), before = chart.patches.size();
  chart.patches.resize(before + rows.size());
  const auto measure = [&](int first, int end) {
    for (int i = first; i < end; ++i) {
      auto measurement = chart.isSpectral ? GetMeasurementOfRow(library, table, rows[i])
                                          : GetLabOfRow(library, table, rows[i]);
      measurement->SetCoord(std::span(device).subspan((before + i) * inks, inks));
      chart.patches[before + i] = {std::move(measurement), rowsBefore + rows[i]};
    }
    return 0;
  };
  TQor::ParallelFor(measure, static_cast<int>(rows.size()), kRowsWorthSharing);
}

// A table of four columns as one of all inks of the set; nothing unless each column is one of them, black
// too.
std::optional<TCgats> SpreadColumns(const TCgats& table, InkSet set, const std::vector<int>& columns) {
  const std::vector<InkSetInk> inks = GetInkSetInksInInkSet(set);
  const std::size_t black = std::ranges::find(inks, InkSetInk::Black) - inks.begin();
  if (columns.size() != inks.size() || black == inks.size() || columns[black] < 0) return std::nullopt;
  std::vector<int> used = columns;
  std::erase(used, -1);
  std::ranges::sort(used);
  if (used != std::vector{0, 1, 2, 3} || table.GetNrProcessColors() + table.GetNrSpotColors() != 4)
    return std::nullopt;
  return TCgats(table, columns, 0);
}

}  // namespace

std::optional<ChartGrid> Chart::FindGrid(TLibrary& library, const Source& source, std::string& error) {
  const auto columns = FindTableInks(library, source.table, source.requested, error);
  if (!columns) return std::nullopt;
  auto found = FindGrids(source.table, *columns, source.needsOverprints);
  if (!found) error = kNoGrid;
  return found;
}

std::optional<Chart> Chart::FromTable(TLibrary& library, const Source& source, std::string& error) {
  const auto columns = FindTableInks(library, source.table, source.requested, error);
  if (!columns) return std::nullopt;
  TCgats table = source.table;
  table.AverageRepeats();
  if (!table.ContainsWaveLengths() && !table.ContainsLab()) {
    error = kNoColours;
    return std::nullopt;
  }
  const auto found = FindGrids(table, *columns, source.needsOverprints);
  if (!found) {
    error = kNoGrid;
    return std::nullopt;
  }
  Chart chart{.inks = NameInks(library, table, *columns),
              .inkSet = columns->inkSet,
              .black = columns->Find(InkSetInk::Black),
              .isSpectral = table.ContainsWaveLengths(),
              .grid = found->grid};
  AddPatches(library, table, found->rows, 0, chart);
  return chart;
}

std::optional<Chart> Chart::FromTables(TLibrary& library, std::span<const TCgats* const> tables,
                                       InkSet inkSet, std::span<const std::vector<int>> columns,
                                       std::string& error) {
  const auto fail = [&error](const char* text) {
    error = text;
    return std::nullopt;
  };
  if (tables.empty() || tables.size() != columns.size()) return fail(kNoDeviceValues);
  const TableInks inks{inkSet, GetInkSetInksInInkSet(inkSet)};
  std::vector<TCgats> spread;
  std::vector<ChartGrid> grids;
  std::vector<TProcDataStructure::Series> series;
  bool isSpectral = true;
  for (std::size_t i = 0; i < tables.size(); ++i) {
    auto table = SpreadColumns(*tables[i], inkSet, columns[i]);
    if (!table) return fail(kNoInkSet);
    if (!table->ContainsWaveLengths() && !table->ContainsLab()) return fail(kNoColours);
    table->AverageRepeats();
    auto grid = ChartGrid::Find(*table, std::vector<Keys>{MakeKeys(inks, columns[i])});
    if (!grid) return fail(kNoGrid);
    isSpectral = isSpectral && table->ContainsWaveLengths();
    series.push_back(grid->grid.GetSeries()[0]);
    grids.push_back(std::move(*grid));
    spread.push_back(std::move(*table));
  }
  auto grid = TProcDataStructure::Make(static_cast<int>(inks.inks.size()), std::move(series));
  if (!grid) return fail(kNoGrid);
  Chart chart{.inks = {inks.inks.begin(), inks.inks.end()},
              .inkSet = inkSet,
              .black = inks.Find(InkSetInk::Black),
              .isSpectral = isSpectral,
              .grid = std::move(*grid)};
  int rowsBefore = 0;
  for (std::size_t i = 0; i < spread.size(); ++i) {
    AddPatches(library, spread[i], grids[i].rows, rowsBefore, chart);
    rowsBefore += spread[i].GetNrSamples();
  }
  return chart;
}
