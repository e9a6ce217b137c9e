/*
 * Writes the charts for finding ink limits, as lists of device values in percent with a layout of
 * columns and rows. The functions for ramps, overprints and totals collect their patches row by
 * row and hand them to Save, so the column count they pass must be the length of a row.
 * WriteLimitCharts decides which charts there are and what they are called.
 */
#include <boost/filesystem/operations.hpp>
#include <stdexcept>
#include <string>

#include "inklimit/overprint_limits.h"
#include "inklimit/reference_charts.h"
#include "platform/colour/tcgats.h"
#include "support/charts.h"
#include "support/sample_library.h"

void WriteLimitCharts(const fs::path& folder);

// What a host prints to find the limits of a press.

namespace {

void Save(const fs::path& folder, const std::string& name, const Patches& patches, int columns) {
  TCgats chart(TCgats::Lists{.device = patches});
  // The division drops a remainder, so the number of patches must be a multiple of the columns.
  chart.AddLayoutInfo({.columns = columns, .rows = static_cast<int>(patches.size()) / columns});
  if (chart.SaveAs(folder / (name + ".ref")) != 0) throw std::runtime_error("Cannot write " + name);
}

// A row for each ink, which begins with the paper.
void SaveRamps(const fs::path& folder, const std::string& name, int inks, int step) {
  // The step must divide 100, so that a row ends on the solid: 10 gives 11 columns, 5 gives 21.
  Patches patches;
  for (int ink = 0; ink < inks; ++ink)
    for (int percent = 0; percent <= 100; percent += step) {
      patches.emplace_back(inks, 0.0);
      patches.back()[ink] = percent;
    }
  Save(folder, name, patches, 100 / step + 1);
}

// A row for each combination.
void SaveOverprints(const fs::path& folder, const std::string& name, double black) {
  // The level scales the three colours alone; black is the same throughout the chart.
  Patches patches;
  for (const auto& [first, second, third] : kOverprints)
    for (const double level : kOverprintLevels)
      patches.push_back({first * level / 100, second * level / 100, third * level / 100, black});
  Save(folder, name, patches, kOverprintLevels.size());
}

// For each group of inks a row of falling totals from 400 % to 200 %, all on solid black.
void SaveTotals(const fs::path& folder, const std::string& name, TQor::InkSet inkSet) {
  constexpr int kBlackPlace = 3;
  Patches patches;
  for (const auto& group : GetOverprintGroups(inkSet))
    for (int total = 400; total >= 200; total -= 20) {
      auto& patch = patches.emplace_back();
      // A group holds a place for each ink of the set, negative if the ink is left out. Black
      // takes 100 and the other three share the rest: a total of 400 gives them 100 each, 340
      // gives 80.
      for (const int place : group)
        patch.push_back(place < 0 ? 0 : place == kBlackPlace ? 100 : (total - 100) / 3.0);
    }
  Save(folder, name, patches, 11);
}

// For each two colours that print together a row of falling totals from 200 % to 100 %.
void SaveTotalsOfTwo(const fs::path& folder, const std::string& name, TQor::InkSet inkSet) {
  Patches patches;
  for (const auto& group : GetOverprintGroups(inkSet))
    for (int without = 0; without < 3; ++without)
      for (int total = 200; total >= 100; total -= 10) {
        auto& patch = patches.emplace_back();
        // Leaving out one of the three colour places at a time yields the pairs. Each of the two
        // gets half the total, from 100 down to 50; black stays 0.
        for (const int place : group)
          patch.push_back(place >= 0 && place < 3 && place != without ? total / 2.0 : 0);
      }
  Save(folder, name, patches, 11);
}

}  // namespace

void WriteLimitCharts(const fs::path& folder) {
  fs::create_directories(folder);
  for (int inks = 4; inks <= 7; ++inks) {
    const std::string count = std::to_string(inks);
    SaveRamps(folder, "SIL_" + count, inks, 10);
    SaveRamps(folder, "SIL_" + count + "_vis", inks, 10);
    SaveRamps(folder, "LIN_" + count, inks, 5);
  }
  SaveOverprints(folder, "TIL_0_0_4", 0);
  SaveOverprints(folder, "TIL_0_60_4", 60);
  SaveOverprints(folder, "TIL_0_100_4", 100);
  SaveTotals(folder, "TIL_vis", TQor::InkSet::CMYK);
  SaveTotals(folder, "TIL5o_vis", TQor::InkSet::CMYKO);
  SaveTotalsOfTwo(folder, "TIL6og_vis_200", TQor::InkSet::CMYKOG);
  SaveTotals(folder, "TIL6og_vis_400", TQor::InkSet::CMYKOG);
  SaveTotals(folder, "TIL6ov_vis", TQor::InkSet::CMYKOV);
  SaveTotals(folder, "TIL7ogv_vis", TQor::InkSet::CMYKOGV);
}
