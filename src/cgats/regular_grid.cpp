/*
 * Completes a CMYK table to full grids of cyan, magenta and yellow at each level of black.
 * ListPatches files the measured colours under their device values, AddMissing enters the absent
 * combinations without colours, a PatchModel tells these, and MakeTable writes everything in the
 * order of the map. The map holds only spans, into the source table and into the vector of told
 * colours, so both must live until MakeTable has copied them.
 */
#include "cgats/regular_grid.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>

#include "cgats/ink_values.h"
#include "cgats/patch_model.h"
#include "cgats/table_patch.h"
#include "library/tlibrary.h"
#include "platform/colour/tcgats.h"

namespace {

// What is known of each patch: its spectrum, or its Lab in a table without any. Sorted by device values.
using Device = std::array<double, 4>;
using Patches = std::map<Device, std::span<const double>>;

// Also the number of inks before black, which serves as the end of the colour columns below.
constexpr std::size_t kBlack = 3;

// The map and FindLevels compare amounts exactly, so each amount is first replaced by the one
// InkValues finds for it. Cyan, magenta and yellow share one list, because a level counts only if
// all three have the very same number.
Patches ListPatches(const TCgats& table) {
  std::vector<double> ofColours, ofBlack;
  for (int row = 0; row < table.GetNrSamples(); ++row) {
    const auto patch = table.GetCoordinates(row);
    ofColours.insert(ofColours.end(), patch.begin(), patch.begin() + kBlack);
    ofBlack.push_back(patch[kBlack]);
  }
  const InkValues colours(std::move(ofColours)), blacks(std::move(ofBlack));
  Patches patches;
  for (int row = 0; row < table.GetNrSamples(); ++row) {
    Device device;
    for (std::size_t ink = 0; ink < device.size(); ++ink) {
      const InkValues& values = ink == kBlack ? blacks : colours;
      const double percent = table.GetCoordinates(row)[ink];
      const int value = values.Find(percent);
      // An amount that isn't found stays as it was measured.
      device[ink] = value < 0 ? percent : values[value];
    }
    // Of repeated patches the last one counts.
    patches[device] = table.ContainsWaveLengths() ? table.GetSpectrum(row) : table.GetLab(row);
  }
  return patches;
}

// The values that all three inks have in some patches. Of more than ten those go first that fewest patches
// have, as in ramps; among equals the one whose neighbours are nearest to each other.
std::vector<double> FindLevels(std::span<const Device> patches) {
  constexpr std::size_t kMost = 10;
  std::map<double, std::array<int, 3>> uses;
  for (const Device& patch : patches)
    for (std::size_t ink = 0; ink < kBlack; ++ink) ++uses[patch[ink]][ink];
  std::vector<double> levels;
  std::vector<int> counts;
  for (const auto& [level, count] : uses) {
    // If cyan and magenta have 0, 50 and 100 but yellow only 0 and 100, 50 is no level.
    if (std::ranges::find(count, 0) != count.end()) continue;
    levels.push_back(level);
    counts.push_back(count[0] + count[1] + count[2]);
  }
  // The first and last levels are never candidates, so each candidate has two neighbours and the
  // range of the grid stays. Between 40 with neighbours 30 and 50, and 70 with neighbours 50 and
  // 100, equal counts let 40 go: its gap is 20 against 50.
  while (levels.size() > kMost) {
    std::size_t least = 1;
    for (std::size_t i = 2; i + 1 < levels.size(); ++i) {
      const double gap = levels[i + 1] - levels[i - 1], leastGap = levels[least + 1] - levels[least - 1];
      if (counts[i] < counts[least] || (counts[i] == counts[least] && gap < leastGap)) least = i;
    }
    levels.erase(levels.begin() + least);
    counts.erase(counts.begin() + least);
  }
  return levels;
}

// Adds the patches that the grids of all levels of black lack, without colours. Answers their percentages.
std::vector<double> AddMissing(Patches& patches) {
  // Grouped before anything is added, so that levels come from measured patches alone and the loop
  // below doesn't walk the map that it changes.
  std::map<double, std::vector<Device>> ofBlack;
  for (const auto& [device, colour] : patches) ofBlack[device[kBlack]].push_back(device);
  std::vector<double> missing;
  for (const auto& [black, ofLevel] : ofBlack) {
    const std::vector<double> levels = FindLevels(ofLevel);
    for (const double cyan : levels)
      for (const double magenta : levels)
        for (const double yellow : levels)
          if (patches.try_emplace({cyan, magenta, yellow, black}).second)
            missing.insert(missing.end(), {cyan, magenta, yellow, black});
  }
  return missing;
}

// Device values, spectra and Labs are filled in step, so that the same index means the same patch
// in all three lists. The rows lose the order of the source: cyan changes slowest, black fastest.
std::shared_ptr<TCgats> MakeTable(TLibrary& library, const TCgats& source, const Patches& patches) {
  TCgats::Lists lists;
  lists.wavelengths.assign(source.GetWaveLengths().begin(), source.GetWaveLengths().end());
  for (const auto& [device, values] : patches) {
    lists.device.emplace_back(device.begin(), device.end());
    if (source.ContainsWaveLengths()) lists.spectra.emplace_back(values.begin(), values.end());
    if (!source.ContainsLab()) continue;
    // Of a table with both, the Lab follows the spectrum in every patch.
    std::array<double, 3> lab;
    if (source.ContainsWaveLengths())
      lab = GetLabOfMeasurement(library, MakeSpectrum(library, source, values));
    else
      std::ranges::copy(values, lab.begin());
    lists.lab.emplace_back(lab.begin(), lab.end());
  }
  auto table = std::make_shared<TCgats>(lists);
  table->CopyInksFrom(source);
  TQor::TLayoutInfo layout = source.GetLayoutInfo();
  const int count = static_cast<int>(patches.size());
  // 30 patches get 5 columns and 6 rows, the last row being filled only in part for other counts.
  // The caller never passes an empty map, which would divide by zero here.
  layout.columns = static_cast<int>(std::sqrt(count));
  layout.rows = (count + layout.columns - 1) / layout.columns;
  table->AddLayoutInfo(layout);
  return table;
}

}  // namespace

std::shared_ptr<TCgats> ExtendToRegularGrid(TLibrary& library, const TCgats& table) {
  if (table.GetNrProcessColors() != 4) return nullptr;
  Patches patches = ListPatches(table);
  const std::vector<double> missing = AddMissing(patches);
  if (missing.empty()) return nullptr;
  std::vector<double> colours;
  if (table.ContainsWaveLengths() || table.ContainsLab()) {
    // A copy, since averaging changes the table while the spans in the map still point into the
    // original.
    TCgats measured = table;
    measured.AverageRepeats();
    colours = PatchModel(measured).At(missing);
  }
  // Values per patch: 72 numbers for two missing patches are 36 each. In a table without
  // measurements it is 0, and the new patches keep empty spans. The model prefers spectra, as
  // ListPatches does, so old and new patches hold the same kind of values.
  const std::size_t count = colours.size() / (missing.size() / 4);
  std::span<const double> next(colours);
  for (std::size_t i = 0; i < missing.size(); i += 4, next = next.subspan(count))
    patches[{missing[i], missing[i + 1], missing[i + 2], missing[i + 3]}] = next.first(count);
  return MakeTable(library, table, patches);
}
