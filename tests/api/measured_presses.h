/*
 * Builds a measured press in a library without an instrument. PressChart turns series of
 * overprints into the lists the engine takes and into the patches in the order of its entries.
 * MeasurePress makes a process from the same inks, lets it predict the colour of each patch the
 * engine asks for, and hands that back as the measurement. Device values run from 1 for bare paper
 * to 0 for full ink.
 */
#pragma once

#include <algorithm>
#include <cmath>
#include <memory>
#include <string>
#include <vector>

#include "tqor/inkdatabase.h"
#include "tqor/measured.h"
#include "tqor/process.h"
#include "tqor/tqor_db.h"

// Presses as a host makes them: inks of the sample books print a chart, and an instrument reads it patch by
// patch.

using Inks = std::vector<std::string>;  // by their names

// What a chart prints together: at each level of the last ink every mixture of the others.
struct Overprints {
  // The order matters: the last ink gets the `last` levels, the ones before it are mixed from
  // `others`.
  Inks inks;
  std::vector<double> last{1, 0.75, 0.5, 0.25, 0}, others{1, 0.75, 0.5, 0.25, 0};
};

// Takes an ink from the first book that has it. A name found in none is left out, so the result
// can be shorter than `names` and its indices then no longer agree.
inline std::vector<std::shared_ptr<TInk>> FindInks(const std::shared_ptr<TQorLibrary>& library,
                                                   const Inks& names) {
  std::vector<std::shared_ptr<TInk>> inks;
  for (const std::string& name : names)
    for (const char* const book : {"process", "ClassicColors", "pms1000c"})
      if (auto ink = TIDB_GetInk(library, book, name.c_str())) {
        inks.push_back(std::move(ink));
        break;
      }
  return inks;
}

// The chart as the engine wants to be told of it: see measured.h.
class PressChart {
 public:
  // Each series must name at least one ink, and its last one must be among `inks`, because its
  // position is used as an index into the patch.
  PressChart(const Inks& inks, const std::vector<Overprints>& series)
      : patches(1, std::vector(inks.size(), 1.0)) {
    for (const auto& [printed, last, others] : series) {
      std::vector<int> series_keys;
      std::vector<std::size_t> mixed;
      const auto isPrinted = [&](const std::string& ink) { return std::ranges::count(printed, ink) > 0; };
      for (std::size_t ink = 0; ink < inks.size(); ++ink)
        if (!isPrinted(inks[ink])) {
          // Keys are -1 for an ink that isn't printed, 0 for the last ink, and 1, 2 and so on for
          // the mixed ones. Of Cyan, Magenta, Yellow and Black, a series of Cyan and Black gets 1,
          // -1, -1, 0.
          series_keys.push_back(-1);
        } else if (inks[ink] == printed.back()) {
          series_keys.push_back(0);
        } else {
          mixed.push_back(ink);
          series_keys.push_back(static_cast<int>(mixed.size()));
        }
      const std::vector<double> levels = mixed.empty() ? std::vector<double>() : others;
      keys.push_back(series_keys);
      primary.push_back(last);
      secondary.emplace_back(last.size(), levels);

      const std::size_t primaryInk = std::ranges::find(series_keys, 0) - series_keys.begin();
      // With nothing to mix this is pow(0, 0), which is 1: one patch per level of the last ink.
      // The inner loop is then empty, so nothing is divided by zero.
      const auto mixtures = static_cast<std::size_t>(std::pow(levels.size(), mixed.size()));
      for (std::size_t level = last.size(); level-- > 0;)
        for (std::size_t mixture = mixtures; mixture-- > 0;) {
          std::vector<double> patch(inks.size(), 1.0);
          patch[primaryInk] = last[level];
          // `mixture` is read as a number whose digits pick the levels, the first mixed ink being
          // the lowest digit. With 5 levels and two inks, 23 gives 23 % 5 = 3 and 23 / 5 = 4, so
          // 0.25 and 0. Counting down starts with full ink.
          std::size_t rest = mixture;
          for (const std::size_t ink : mixed) {
            patch[ink] = levels[rest % levels.size()];
            rest /= levels.size();
          }
          patches.push_back(patch);
        }
    }
  }

  std::vector<std::vector<int>> keys;
  std::vector<std::vector<double>> primary;
  std::vector<std::vector<std::vector<double>>> secondary;
  std::vector<std::vector<double>> patches;  // the paper first
};

// It is in the library afterwards, under that name.
inline std::shared_ptr<TProc> MeasurePress(const std::shared_ptr<TQorLibrary>& library, const char* name,
                                           const Inks& inks, const std::vector<Overprints>& series) {
  constexpr int kMultichannel = 12;
  const auto found = FindInks(library, inks);
  const int count = static_cast<int>(inks.size());
  // Without an ink called Black this is the number of inks.
  const int black = static_cast<int>(std::ranges::find(inks, "Black") - inks.begin());
  char buffer[256];
  const auto printed = TQor_ProcNew(library, found, black, "as printed", buffer, sizeof buffer, nullptr,
                                    TQor::OverprintModel::Classic);
  std::vector<const char*> names, books;
  // Kept until the process is added, because `names` and `books` are bare pointers obtained from
  // its entries.
  const auto told = TQor_ProcGetInkInfo(printed);
  for (const TQor::InkInfo& ink : told) {
    names.push_back(ink.GetInkNamePtr());
    books.push_back(ink.GetBookNamePtr());
  }
  if (TQorDB_ProcAdd(library, name, "print", 0, 200, count, 0, nullptr, names.data(), books.data(), black, 0,
                     0, {}) != 0)
    return {};

  const PressChart chart(inks, series);
  std::vector<int> keys, primaryCounts, secondaryCounts;
  std::vector<double> primary, secondary;
  TQor_ProcFileDataSeriesStructureToList(chart.keys, chart.primary, chart.secondary, keys, primaryCounts,
                                         primary, secondaryCounts, secondary);
  const auto run = TQor_ProcDataNew(library, name, kMultichannel, static_cast<int>(series.size()),
                                    keys.data(), primaryCounts.data(), primary.data(), secondaryCounts.data(),
                                    secondary.data(), 0, nullptr, {}, false, 0);
  while (run && TQor_ProcMeasAllSampsSet(run) == 0) {
    const int entry = TQor_ProcGetNextSampToMeas(run);
    // `at` throws if the engine asks for an entry that the chart doesn't have, so a disagreement
    // about the order or number of patches can't read past the end.
    const double* const device = chart.patches.at(entry).data();
    // The temporary measurement lives until the call returns, so its bare pointer is valid for the
    // call.
    if (TQor_ProcMeasSetSamp(run, entry, device, TQor_ProcToMeasurement(printed, device, true).get()) != 0)
      return {};
  }
  if (TQor_ProcMeasSave(run, name, 1) != 0) return {};
  return TQor_ProcDBNew(library, name);
}
