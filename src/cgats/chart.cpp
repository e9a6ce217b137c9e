/*
 * Turns measured tables into a chart: a grid of series of inks, with a measurement for each patch
 * of the grid. The inks of the columns are found first, then series are placed on the patches that
 * the table has, and AddPatches fills them from measured rows or, where there is none, from a
 * model of the table. FromTable does this for one table, FromTables for several tables of four
 * columns that share an ink set. The list of rows must stay in the order of the grid's series
 * throughout, as patches are matched to device values by position. Failures come back as a text in
 * error and an empty result.
 */
#include "cgats/chart.h"

#include <algorithm>
#include <boost/algorithm/string/join.hpp>
#include <cmath>
#include <functional>
#include <set>

#include "cgats/chart_grid.h"
#include "cgats/column_inks.h"
#include "cgats/ink_values.h"
#include "cgats/judged_sheet.h"
#include "cgats/patch_model.h"
#include "cgats/patch_order.h"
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
constexpr const char* kNeverTogether =
    "Inks must print together: the chart needs patches of each with its neighbours and black, light to dark.";
constexpr const char* kThroughInkLimitation =
    " If it was printed through an ink limitation, TQor::ProcInfo::inklimit has to name that.";
constexpr int kPatchesForInk = 12;
constexpr double kLeastInk = 2;  // percent: less of it may be none

using Keys = std::vector<int>;

// The keys of a series from a list of the places that the inks of the set take in it.
Keys MakeKeys(const TableInks& columns, const std::vector<int>& places) {
  // The places follow the order of the ink set, but the keys follow the columns of the table.
  // Every ink of the columns has to be in the set, or the lookup below would run past the places.
  const std::vector<InkSetInk> set = GetInkSetInksInInkSet(columns.inkSet);
  const InkSetInk primary = columns.Find(InkSetInk::Black) >= 0 ? InkSetInk::Black : set.front();
  Keys keys;
  int secondary = 0;
  for (const InkSetInk ink : columns.inks) {
    const int place = places[std::ranges::find(set, ink) - set.begin()];
    // Only the sign of a place matters: a negative one is kept as the key, and the others are
    // numbered anew. With columns C, M, Y, K that all take part, the keys are 1, 2, 3 and
    // kPrimary.
    keys.push_back(place < 0 ? place : ink == primary ? int(TProcDataStructure::kPrimary) : ++secondary);
  }
  return keys;
}

std::vector<Keys> MakeKeys(const TableInks& columns, const std::vector<std::vector<int>>& groups) {
  std::vector<Keys> keys;
  for (const auto& places : groups) keys.push_back(MakeKeys(columns, places));
  return keys;
}

// Of black with three others each; up to four inks all print together.
std::vector<Keys> MakeMainKeys(const TableInks& columns) {
  if (columns.inks.size() > 4) return MakeKeys(columns, GetExtraInkChannelSubstitutions(columns.inkSet));
  const int primary = std::max({columns.Find(InkSetInk::Black), columns.Find(InkSetInk::Cyan), 0});
  // All keys start at 0, which the primary ink keeps; the others get 1, 2, 3 in the order of their
  // columns.
  Keys keys(columns.inks.size());
  for (int ink = 0, secondary = 0; ink < std::ssize(keys); ++ink)
    if (ink != primary) keys[ink] = ++secondary;
  return {keys};
}

// Up to four inks are one grid. More are grids of black with three others each, or else with two.
std::optional<ChartGrid> FindGrids(const TCgats& table, const TableInks& columns, bool needsOverprints) {
  // With more than four inks a grid of the main groups counts only if it is fine. Otherwise the
  // smaller groups below get their chance.
  if (auto grid = ChartGrid::Find(table, MakeMainKeys(columns));
      grid && (columns.inks.size() <= 4 || grid->IsFine()))
    return grid;
  if (columns.inks.size() <= 4) return std::nullopt;
  const auto sectors = GetExtraInkChannelSubstitutions2(
      columns.inkSet, needsOverprints ? LastGroup::allChannels : LastGroup::none);
  return ChartGrid::Find(table, MakeKeys(columns, sectors));
}

// ---- charts of any patches

std::string NameInk(InkSetInk ink, int column) {
  // Columns count from 0 but are shown from 1: an unnamed ink in column 2 is "Ink 3".
  return ink == InkSetInk::None ? "Ink " + std::to_string(column + 1) : GetInkNameFromInkSetInk(ink);
}

// What to print to make a press of the table; empty when it suffices.
std::string FindWhatIsMissing(const TCgats& table, const TableInks& columns) {
  constexpr double kDark = 70;  // percent
  // Repeats are left out, so that printing one patch many times doesn't help to reach the least
  // number.
  const std::vector<int> rows = PatchOrder(table).GetFirstRows();
  // Four inks need 4 * 12 = 48 different patches.
  const int inks = static_cast<int>(columns.inks.size()), least = inks * kPatchesForInk;
  if (std::ssize(rows) < least)
    return "A press of " + std::to_string(inks) + " inks needs " + std::to_string(least) +
           " different patches or more, and the chart has " + std::to_string(rows.size()) + ".";
  const auto has = [&](const auto& fits) {
    return std::ranges::any_of(rows, [&](int row) { return fits(table.GetCoordinates(row)); });
  };
  // Whether no ink but the given one prints. With -1 no ink is exempt, which makes it the test for
  // bare paper.
  const auto isPaperBut = [&](std::span<const double> patch, int ink) {
    for (int other = 0; other < inks; ++other)
      if (other != ink && patch[other] >= kLeastInk) return false;
    return true;
  };
  if (!has([&](auto patch) { return isPaperBut(patch, -1); })) return "The chart lacks a patch without ink.";
  for (int ink = 0; ink < inks; ++ink) {
    // A solid needn't be 100 percent: an ink alone at 71 will do, at 70 it won't. The other inks
    // may have up to just under 2 percent.
    if (!has([&](auto patch) { return patch[ink] > kDark && isPaperBut(patch, ink); }))
      return NameInk(columns.inks[ink], ink) +
             " never prints alone: the chart lacks its solid, and should have a few tints of it.";
  }
  return {};
}

// Whether the inks of each series were printed together, in as many patches as the smallest grid has.
bool PrintsTogether(const TCgats& table, std::span<const Keys> series) {
  return std::ranges::all_of(series, [&](const Keys& keys) {
    const auto varied = std::ranges::count_if(keys, [](int key) { return key >= 0; });
    int together = 0;
    for (int row = 0; row < table.GetNrSamples(); ++row) {
      const auto patch = table.GetCoordinates(row);
      bool fits = true;
      // A patch counts for a series only if every ink that is absent from it is below 2 percent
      // and every other ink has at least that.
      for (std::size_t ink = 0; ink < keys.size() && fits; ++ink)
        fits = keys[ink] == TProcDataStructure::kAbsent ? patch[ink] < kLeastInk : patch[ink] >= kLeastInk;
      together += fits;
    }
    // The smallest grid has two levels of each ink, so a series of four inks needs 2^4 = 16 such
    // patches, one of three needs 8. Repeated patches count each time.
    return together >= 1 << varied;
  });
}

// In percent. More inks have more patches and series, which would make a press large.
double WidestGap(std::size_t inks) { return inks > 4 ? 16 : inks == 4 ? 12 : 8; }

std::vector<Keys> GetKeys(const TProcDataStructure& grid) {
  std::vector<Keys> keys;
  for (const TProcDataStructure::Series& series : grid.GetSeries()) keys.push_back(series.keys);
  return keys;
}

std::optional<ChartGrid> PlaceGrids(const TCgats& table, const TableInks& columns, bool needsOverprints,
                                    std::string& error) {
  // Checked before any search for a grid: without colours, patches in perfect order are no use
  // either.
  if (!table.ContainsWaveLengths() && !table.ContainsLab()) {
    error = kNoColours;
    return std::nullopt;
  }
  const double widest = WidestGap(columns.inks.size());
  // A grid that the table matches gives only its keys here. The levels are placed anew, so that
  // charts with and without a regular grid go through the same steps.
  if (const auto whole = FindGrids(table, columns, needsOverprints))
    return ChartGrid::Place(table, GetKeys(whole->grid), widest);
  // The more specific complaints come first. An empty answer also clears the error, and the groups
  // of inks are then tried from large to small.
  error = FindWhatIsMissing(table, columns);
  if (!error.empty()) return std::nullopt;
  auto keys = MakeMainKeys(columns);
  if (PrintsTogether(table, keys)) return ChartGrid::Place(table, keys, widest);
  if (columns.inks.size() > 4) {
    // Black with two others each asks for fewer inks on one patch, so a chart can have these where
    // it lacks the larger groups.
    keys = MakeKeys(columns, GetExtraInkChannelSubstitutions2(columns.inkSet, LastGroup::none));
    if (PrintsTogether(table, keys)) return ChartGrid::Place(table, keys, widest);
  }
  error = kNeverTogether;
  return std::nullopt;
}

// ---- inks that were printed together beside the grids ----

using Group = std::vector<bool>;  // whether each ink prints

Group FindPrinting(std::span<const double> patch, double least) {
  Group printing;
  // An ink at exactly the limit doesn't count as printing.
  for (const double percent : patch) printing.push_back(percent > least);
  return printing;
}

bool IsPart(const Group& part, const Group& whole) {
  // False is less than true, so comparing with "less or equal" ink by ink finds a subset: {1,0,0}
  // is part of {1,1,0}, but not of {0,1,1}.
  return std::ranges::equal(part, whole, std::less_equal());
}

// Whether a series over fewer inks than all holds the patch, or one over all has it.
bool IsHeld(const TProcDataStructure& grid, std::span<const double> device) {
  using Match = TProcDataStructure::Match;
  // Negative when there is no such series. Then no index equals it, and all series are compared by
  // their inks alone.
  const int ofAll = grid.FindAllInkSeries();
  // By its inks alone, any patch would belong to the series of all inks. That one therefore holds
  // a patch only if it has its levels too.
  for (int series = 0; series < std::ssize(grid.GetSeries()); ++series)
    if (grid.IsPatchInSeries(series, device, series == ofAll ? Match::levels : Match::inks)) return true;
  return false;
}

// The largest groups of two to four inks that no series holds, and that were printed dark enough to tell what
// they print.
std::vector<Group> FindOtherGroups(const TCgats& table, const TProcDataStructure& grid) {
  constexpr int kLeastInks = 2, kMostInks = 4;
  constexpr double kDark = 70;  // percent
  std::set<Group> others, dark;
  for (int row = 0; row < table.GetNrSamples(); ++row) {
    const auto patch = table.GetCoordinates(row);
    const Group group = FindPrinting(patch, kInkTolerance);
    // Single inks and paper make no group, and patches of five or more inks are left aside.
    if (const auto inks = std::ranges::count(group, true); inks < kLeastInks || inks > kMostInks) continue;
    // The two groups are equal only if every ink that prints is above 70 percent. One light ink
    // among them keeps the patch from counting as dark.
    if (group == FindPrinting(patch, kDark)) dark.insert(group);
    if (!IsHeld(grid, GetDeviceOfRow(table, row))) others.insert(group);
  }
  std::vector<Group> largest;
  // The unheld patch and the dark one may be different rows; they only need the same inks. The
  // sets are sorted, as set_intersection requires.
  std::ranges::set_intersection(others, dark, std::back_inserter(largest));
  // The predicate looks at a copy, because erase_if moves elements of the vector while it runs. A
  // group of two inks goes when a group of three that contains it is also there.
  std::erase_if(largest, [all = largest](const Group& group) {
    return std::ranges::any_of(all, [&](const Group& o) { return o != group && IsPart(group, o); });
  });
  return largest;
}

Keys MakeKeys(const Group& printing, int black) {
  Keys keys(printing.size(), TProcDataStructure::kAbsent);
  const auto first = std::ranges::find(printing, true) - printing.begin();
  // Black leads if it prints, otherwise the first ink that does. With {0,1,0,1} and black in
  // column 3, the keys are absent, 1, absent and primary.
  const auto primary = black >= 0 && printing[black] ? black : first;
  int secondary = 0;
  for (std::size_t ink = 0; ink < keys.size(); ++ink)
    if (printing[ink])
      keys[ink] = std::cmp_equal(ink, primary) ? int(TProcDataStructure::kPrimary) : ++secondary;
  return keys;
}

// Series for these groups, before the one of all inks. There can be many groups, which don't need to be known
// as well as those that most colours are printed with.
ChartGrid AddOtherGroups(const TCgats& table, int black, const ChartGrid& found) {
  // Indexed by 2 to 4, the only sizes that FindOtherGroups returns. A change of its limits needs a
  // change here.
  constexpr double kWidestGaps[] = {0, 0, 16, 25, 33};  // by the number of inks
  const int ofAll = found.grid.FindAllInkSeries();
  std::vector<TProcDataStructure::Series> series(found.grid.GetSeries().begin(),
                                                 found.grid.GetSeries().end());
  // New series go in front of the one of all inks, or at the end if there is none. The next two
  // positions move on with each insertion, so the groups keep their order.
  auto next = ofAll < 0 ? std::ssize(series) : ofAll;
  std::vector<int> rows = found.rows;
  auto nextRow = ofAll < 0 ? std::ssize(rows) : found.grid.GetSeriesStart(ofAll);
  for (const Group& group : FindOtherGroups(table, found.grid)) {
    const Keys keys = MakeKeys(group, black);
    const ChartGrid grid =
        ChartGrid::Place(table, std::span(&keys, 1), kWidestGaps[std::ranges::count(group, true)]);
    series.insert(series.begin() + next++, grid.grid.GetSeries()[0]);
    // The rows go in at the place that matches their series. If series and rows got out of step,
    // patches would receive the colours of others.
    rows.insert(rows.begin() + nextRow, grid.rows.begin(), grid.rows.end());
    nextRow += std::ssize(grid.rows);
  }
  auto grid = TProcDataStructure::Make(found.grid.GetNrOfInks(), std::move(series));
  // When no structure can be made with the added series, the chart keeps the grids found before,
  // with their own rows.
  return grid ? ChartGrid{*std::move(grid), std::move(rows)} : found;
}

// What a model of the table tells.
std::unique_ptr<TOneMeasurement> MakeMeasurement(TLibrary& library, const TCgats& table, bool isSpectral,
                                                 std::span<const double> values) {
  // The values are a Lab for a table without wavelengths, so there have to be at least three;
  // otherwise they are a spectrum. The spectrum becomes a Lab if the chart isn't spectral, as all
  // patches of a chart are of one kind.
  if (!table.ContainsWaveLengths()) return MakeLab(library, values.first<3>());
  auto spectrum = std::make_unique<TReflectionSpectrum>(MakeSpectrum(library, table, values));
  if (isSpectral) return spectrum;
  return MakeLab(library, GetLabOfMeasurement(library, *spectrum));
}

// The measurements of the grid's patches. Their device values are the grid's own. Answers what is wrong when
// no press prints what the table says.
std::string AddPatches(TLibrary& library, const TCgats& measured, std::span<const int> rows, int rowsBefore,
                       std::string_view inkLimitation, Chart& chart) {
  constexpr int kRowsWorthSharing = 1000;
  // These are the device values of the whole chart, though the rows are those of one table. The
  // number of patches already there tells where this table begins, so tables must be added in the
  // order of their series.
  const std::vector<double> device = chart.grid.GeneratePatches();
  const std::size_t inks = chart.inks.size(), before = chart.patches.size();
  const PrintedInks printed = FindPrintedInks(library, inkLimitation, chart.inks);
  const PatchModel model(measured, printed);
  // The table is judged before the chart is changed. The hint about an ink limitation is added
  // only when none was found for the name given.
  if (std::string fault = FindFault(measured, model, printed); !fault.empty())
    return printed ? fault : fault + kThroughInkLimitation;
  const std::vector<int>& slips = model.GetSlips();
  // Rows are counted over all tables: after a table of 100 rows, row 5 of the next is 105.
  for (const int slip : slips) chart.slips.push_back(rowsBefore + slip);
  // Taken from the rows as measured, not from the grid, whose levels may include tints that were
  // never printed.
  for (int row = 0; row < measured.GetNrSamples(); ++row)
    for (std::size_t ink = 0; ink < inks; ++ink)
      if (const double amount = measured.GetCoordinates(row)[ink]; !IsNone(amount) && !IsSolid(amount))
        chart.inksWithTints.insert(static_cast<int>(ink));
  // A copy, since averaging the repeats changes the table and the model was made of the measured
  // one.
  TCgats table = measured;
  const std::vector<int> unknown = table.AverageRepeats(slips);
  // A negative row means that the table has no such patch. The search needs the unknown rows in
  // ascending order.
  const auto isMeasured = [&](int row) { return row >= 0 && !std::ranges::binary_search(unknown, row); };
  // Resized once, before the work is shared: each block then writes only its own elements, and
  // none of them moves.
  chart.patches.resize(before + rows.size());
  const auto measure = [&](int first, int end) {
    std::vector<double> percents;
    for (int i = first; i < end; ++i)
      if (!isMeasured(rows[i]))
        for (const double value : std::span(device).subspan((before + i) * inks, inks))
          percents.push_back(100 * (1 - value));
    // One call for all patches of the block that weren't measured.
    const std::vector<double> computed = model.At(percents);
    // The number of values for one patch: with 4 inks, 8 percents are 2 patches, so 72 computed
    // values are 36 each. The test avoids dividing by zero when every patch was measured.
    const std::size_t count = percents.empty() ? 0 : computed.size() / (percents.size() / inks);
    std::span<const double> next(computed);
    for (int i = first; i < end; ++i) {
      auto& [measurement, row] = chart.patches[before + i];
      std::unique_ptr<TOneMeasurement> colour;
      if (isMeasured(rows[i])) {
        row = rowsBefore + rows[i];
        colour = chart.isSpectral ? GetMeasurementOfRow(library, table, rows[i])
                                  : GetLabOfRow(library, table, rows[i]);
      } else {
        // Marks a patch that was computed and has no row in a table.
        row = -1;
        colour = MakeMeasurement(library, table, chart.isSpectral, next.first(count));
        // Computed colours are used up in the order in which the first loop asked for them. Both
        // loops must therefore use the same test for a measured row.
        next = next.subspan(count);
      }
      // The grid's exact values replace those of the table, which may be slightly off. Later
      // searches for a solid or paper compare for equality and rely on this.
      colour->SetCoord(std::span(device).subspan((before + i) * inks, inks));
      measurement = std::move(colour);
    }
    return 0;
  };
  TQor::ParallelFor(measure, static_cast<int>(rows.size()), kRowsWorthSharing);
  return {};
}

// Of patches as the press will print them, so that a misread one decides nothing.
SolidsOnPaper FindSolidsOf(TLibrary& library, std::span<const Chart::Patch> patches, std::size_t inks) {
  return FindSolids(inks, [&](int ink) -> std::optional<std::array<double, 3>> {
    // All ones is paper, which is what a negative ink asks for; a single zero makes the solid of
    // that ink.
    std::vector<double> device(inks, 1);
    if (ink >= 0) device[ink] = 0;
    const auto found = std::ranges::find_if(patches, [&](const Chart::Patch& patch) {
      return std::ranges::equal(patch.measurement->GetCoord(), device);
    });
    if (found == patches.end()) return std::nullopt;
    return GetLabOfMeasurement(library, *found->measurement);
  });
}

std::string TellExchanged(TLibrary& library, std::span<const Chart::Patch> patches,
                          std::span<const InkSetInk> inks) {
  return TellExchangedInks(inks, GetUsualLooks(inks), FindSolidsOf(library, patches, inks.size()));
}

// A table of four columns as one of all inks of the set; nothing unless each column is one of them, black
// too.
std::optional<TCgats> SpreadColumns(const TCgats& table, InkSet set, const std::vector<int>& columns) {
  const std::vector<InkSetInk> inks = GetInkSetInksInInkSet(set);
  const std::size_t black = std::ranges::find(inks, InkSetInk::Black) - inks.begin();
  // There is one entry for each ink of the set: its column in the table, or -1 if the table lacks
  // it.
  if (columns.size() != inks.size() || black == inks.size() || columns[black] < 0) return std::nullopt;
  std::vector<int> used = columns;
  std::erase(used, -1);
  std::ranges::sort(used);
  // Each of the four columns must be used exactly once. For a set of six inks, {0,1,2,3,-1,-1}
  // passes, while {0,1,1,3,-1,-1} names one column twice and fails.
  if (used != std::vector{0, 1, 2, 3} || table.GetNrProcessColors() + table.GetNrSpotColors() != 4)
    return std::nullopt;
  return TCgats(table, columns, 0);
}

}  // namespace

std::string Chart::TellDoubts(TLibrary& library) const {
  constexpr double kVisible = 3;  // colours
  // Needs a chart with its patches filled in, as both the paper and the solids are read from them.
  const auto paper = GetLabOfMeasurement(library, *GetPaper().measurement);
  std::vector<std::string> doubts, withoutTints;
  for (std::size_t ink = 0; ink < inks.size(); ++ink) {
    const std::string& name = inks[ink].GetInkName();
    std::vector<double> solid(inks.size(), 1);
    solid[ink] = 0;
    const auto found = std::ranges::find_if(patches, [&](const Patch& patch) {
      return std::ranges::equal(patch.measurement->GetCoord(), solid);
    });
    if (found != patches.end()) {
      const auto lab = GetLabOfMeasurement(library, *found->measurement);
      // The distance in Lab: differences of 1, 2 and 1 give about 2.4, which is too close to the
      // paper to count as printing. An ink whose solid isn't among the patches gets no such doubt.
      if (std::hypot(lab[0] - paper[0], lab[1] - paper[1], lab[2] - paper[2]) < kVisible)
        doubts.push_back(name + " prints nothing: its solid has the colour of the paper.");
    }
    if (!inksWithTints.contains(static_cast<int>(ink))) withoutTints.push_back(name);
  }
  if (!withoutTints.empty())
    doubts.push_back("The chart lacks tints, which the press has to guess: of " +
                     boost::algorithm::join(withoutTints, ", ") + ".");
  return boost::algorithm::join(doubts, " ");
}

std::optional<ChartGrid> Chart::FindGrid(TLibrary& library, const Source& source, std::string& error) {
  const auto columns = FindTableInks(library, source.table, source.requested, error);
  if (!columns) return std::nullopt;
  // Stricter than FromTable: the patches must form a grid as they are, and nothing is placed or
  // computed.
  auto found = FindGrids(source.table, *columns, source.needsOverprints);
  if (!found) error = kNoGrid;
  return found;
}

bool Chart::IsIn(TLibrary& library, const Source& source) {
  std::string reason;
  const auto columns = FindTableInks(library, source.table, source.requested, reason);
  // The reason is dropped. True means only that grids can be placed; FromTable can still refuse
  // the table for its measurements or for exchanged inks.
  return columns && PlaceGrids(source.table, *columns, source.needsOverprints, reason);
}

std::optional<Chart> Chart::FromTable(TLibrary& library, const Source& source, std::string& error) {
  const auto columns = FindTableInks(library, source.table, source.requested, error);
  if (!columns) return std::nullopt;
  const TCgats& table = source.table;
  auto found = PlaceGrids(table, *columns, source.needsOverprints, error);
  if (!found) return std::nullopt;
  // Done before the chart is made, because the grid has to be complete when AddPatches generates
  // its device values.
  if (columns->inks.size() > 4) found = AddOtherGroups(table, columns->Find(InkSetInk::Black), *found);
  Chart chart{.inks = columns->names,
              .inkSet = columns->inkSet,
              .black = columns->Find(InkSetInk::Black),
              .isSpectral = table.ContainsWaveLengths(),
              .grid = found->grid};
  error = AddPatches(library, table, found->rows, 0, source.inkLimitation, chart);
  // Exchanged inks are looked for last, since this needs the colours of the finished patches. Any
  // text left in the error discards the chart.
  if (error.empty()) error = TellExchanged(library, chart.patches, GetNamedInks(table));
  return error.empty() ? std::optional(std::move(chart)) : std::nullopt;
}

std::optional<Chart> Chart::FromTables(TLibrary& library, std::span<const TCgats* const> tables,
                                       InkSet inkSet, std::span<const std::vector<int>> columns,
                                       std::string& error, std::string_view inkLimitation) {
  const auto fail = [&error](std::string text) {
    error = std::move(text);
    return std::nullopt;
  };
  // Each table needs its own list of columns, so the two counts must agree.
  if (tables.empty() || tables.size() != columns.size()) return fail(kNoDeviceValues);
  const TableInks inks{inkSet, GetInkSetInksInInkSet(inkSet)};
  std::vector<TCgats> spread;
  std::vector<ChartGrid> grids;
  std::vector<TProcDataStructure::Series> series;
  // One table without spectra makes the whole chart Lab, since its patches can't be of two kinds.
  bool isSpectral = true;
  for (std::size_t i = 0; i < tables.size(); ++i) {
    auto table = SpreadColumns(*tables[i], inkSet, columns[i]);
    if (!table) return fail(kNoInkSet);
    if (!table->ContainsWaveLengths() && !table->ContainsLab()) return fail(kNoColours);
    if (const std::string others = TellOtherScale(*table); !others.empty()) return fail(others);
    // The columns serve as places: an ink without a column is negative and stays out. Each table
    // thus gives one series.
    const std::vector<Keys> keys{MakeKeys(inks, columns[i])};
    // A table that forms no grid is still accepted if it has enough patches with its inks
    // together.
    if (!ChartGrid::Find(*table, keys)) {
      TableInks ofTable{inkSet, std::vector<InkSetInk>(4)};
      // Turns the columns around, from the ink's column to the column's ink, so that a complaint
      // can name the inks of the table as it was given. With {2,0,1,3}, column 2 gets the first
      // ink of the set.
      for (std::size_t ink = 0; ink < inks.inks.size(); ++ink)
        if (columns[i][ink] >= 0) ofTable.inks[columns[i][ink]] = inks.inks[ink];
      error = FindWhatIsMissing(*tables[i], ofTable);
      if (!error.empty()) return std::nullopt;
      if (!PrintsTogether(*table, keys)) return fail(kNeverTogether);
    }
    ChartGrid grid = ChartGrid::Place(*table, keys, WidestGap(inks.inks.size()));
    isSpectral = isSpectral && table->ContainsWaveLengths();
    // The grid was placed with a single list of keys, so its first series is the one to take.
    series.push_back(grid.grid.GetSeries()[0]);
    grids.push_back(std::move(grid));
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
  // A second pass, because the patches can be generated only when the grid of all tables is known.
  // It goes through the tables in the order of the series.
  for (std::size_t i = 0; i < spread.size(); ++i) {
    const std::size_t before = chart.patches.size();
    std::string fault = AddPatches(library, spread[i], grids[i].rows, rowsBefore, inkLimitation, chart);
    // Only the patches that this table added are looked at, so solids of another table can't hide
    // exchanged inks in this one.
    if (fault.empty()) fault = TellExchanged(library, std::span(chart.patches).subspan(before), inks.inks);
    if (!fault.empty()) return fail("Table " + std::to_string(i + 1) + ": " + fault);
    // Counts all rows of the table, not only those used in the grid, so that row numbers stay
    // valid over the tables in sequence.
    rowsBefore += spread[i].GetNrSamples();
  }
  return chart;
}
