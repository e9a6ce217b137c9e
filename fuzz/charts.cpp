/*
 * Makes a table of ink percentages from the input and aborts when a promise about it is broken.
 * PatchOrder has to find each row again among its equals; then each grid that ChartGrid finds,
 * whole and thinned out, has to match the rows that it names.
 */
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>

#include "cgats/chart_grid.h"
#include "cgats/patch_order.h"
#include "platform/colour/tcgats.h"

namespace {

using Patches = TProcDataStructure::Patches;

// Each patch of the grid was printed in the row that it names.
void ExpectRows(const ChartGrid& chart, const TCgats& table) {
  // The values of all patches follow one another: with four inks, value 6 is ink 2 of patch 1.
  // They count the other way round from the table, so 25 percent is 0.75.
  const std::vector<double> device = chart.grid.GeneratePatches();
  if (std::ssize(chart.rows) != chart.grid.CountPatches()) std::abort();
  for (std::size_t i = 0; i < device.size(); ++i) {
    const int inks = chart.grid.GetNrOfInks();
    const double percent = table.GetCoordinates(chart.rows[i / inks])[i % inks];
    if (std::abs(1 - percent / 100 - device[i]) > 0.00181) std::abort();
  }
}

}  // namespace

// Patches of four or five inks, a byte for each ink.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  // Several values lie close together or just outside 0 to 100, to try what counts as equal or
  // near.
  constexpr double kPercentages[] = {0,     100,   50,    25,  75,   10,     0.05,  99.95,
                                     50.06, 49.95, 50.13, 0.1, 99.9, 100.05, -0.05, 33.3};
  if (size < 2) return 0;
  const std::size_t inks = 4 + data[0] % 2;
  const int limit = data[1];
  TCgats::Lists lists;
  // Bytes left over that do not fill a patch are dropped.
  for (data += 2, size -= 2; size >= inks; data += inks, size -= inks) {
    lists.device.emplace_back();
    for (std::size_t ink = 0; ink < inks; ++ink) lists.device.back().push_back(kPercentages[data[ink] % 16]);
  }
  const TCgats table(lists);
  const PatchOrder order(table);
  const std::vector<int> first = order.GetFirstRows();
  for (int row = 0; row < table.GetNrSamples(); ++row) {
    const auto same = order.Find(table.GetCoordinates(row));
    // An empty answer aborts at the first test, before same[0] is read.
    if (std::ranges::find(same, row) == same.end() || !std::ranges::binary_search(first, same[0]))
      std::abort();
    // A near row, such as 50.06 beside 50, may come earlier than the first equal one, but not
    // later.
    if (order.FindNear(table.GetCoordinates(row), 0.09) > same[0]) std::abort();
  }

  const std::vector<std::vector<int>> keys[] = {
      {{1, 2, 3, 0}}, {{1, 2, 3, 0, -1}, {-1, 1, 2, 0, 3}, {1, -2, 2, 0, -1}}, {{1, 2, 3, 0, 4}}};
  for (const auto& series : keys) {
    if (series[0].size() != inks) continue;
    auto chart = ChartGrid::Find(table, series);
    if (!chart) continue;
    ExpectRows(*chart, table);
    for (const Patches counted : {Patches::unrepeated, Patches::ofNewInks, Patches::all}) {
      // Each way of counting starts from the whole chart, not from one already thinned out.
      auto smaller = *chart;
      if (!smaller.ThinOut(limit, counted)) continue;
      ExpectRows(smaller, table);
      if (smaller.grid.CountPatches(counted) > limit) std::abort();
    }
  }
  return 0;
}
