/*
 * Puts measurements of different charts on one chart so that they can be compared.
 * ResampleToHighestSampling takes the patches of the table with the most samples, gets a press for
 * each table from FindPresses, matches the ink columns and has Print work out the Labs; then it
 * builds the mean and new tables. CompareWithMean uses this without references and reduces each
 * table to one number. A failure on one table ends the whole with no result.
 */
#include "measured/resample.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "cgats/table_patch.h"
#include "library/tlibrary.h"
#include "measured/press_of_charts.h"
#include "platform/colour/tcgats.h"

namespace {

using Tables = std::vector<std::shared_ptr<TCgats>>;
using Rows = std::vector<std::vector<double>>;
using References = std::vector<TResamplingReference>;

// A press for each table: the one that is named for it, or one made of the table, which nobody else sees.
// None when one is missing.
std::vector<std::shared_ptr<TProc>> FindPresses(const std::shared_ptr<TLibrary>& library,
                                                const Tables& tables, const References& references) {
  std::vector<std::shared_ptr<TProc>> presses;
  TProcFac& factory = *library->GetProcFac();
  for (std::size_t i = 0; i < tables.size(); ++i) {
    presses.push_back(references.empty()
                          ? MakePressOfCharts(library, {.tables = {tables[i].get()}}, nullptr, nullptr)
                          : factory.MakeProc(references[i].processName));
    // Empty stands for failure. The caller has turned away an empty list of tables, so the two
    // can't be mixed up.
    if (!presses.back()) return {};
  }
  return presses;
}

// Which ink of a press each column of the patches is. Presses made of tables may have the inks in another
// order.
std::vector<std::uint32_t> FindChannels(const TProc& press, const TProc& pressOfPatches) {
  const auto inks = press.GetInkInfo(), columns = pressOfPatches.GetInkInfo();
  std::vector<std::uint32_t> channels(columns.size());
  std::iota(channels.begin(), channels.end(), 0);
  // Otherwise columns go to the inks in their own order. For inks C, M, Y, K and columns K, C, M,
  // Y the channels become 3, 0, 1, 2.
  if (std::ranges::is_permutation(inks, columns))
    for (std::uint32_t& channel : channels)
      channel = std::ranges::find(inks, columns[channel]) - inks.begin();
  return channels;
}

// What the press prints with the device values of the patches; nothing for channels that it lacks.
std::optional<Rows> Print(TProc& press, const Rows& patches, const std::vector<std::uint32_t>& channels) {
  const std::size_t inks = press.GetNrInks();
  // Reads patches[0], so there must be a patch; the caller has checked.
  const bool fits = channels.size() <= patches[0].size() &&
                    std::ranges::all_of(channels, [inks](std::uint32_t channel) { return channel < inks; });
  if (!fits) return std::nullopt;
  // 1 is no ink, so inks of the press without a column don't print.
  std::vector<double> device(patches.size() * inks, 1), lab(patches.size() * 3);
  for (std::size_t i = 0; i < patches.size(); ++i)
    for (std::size_t k = 0; k < channels.size(); ++k) device[i * inks + channels[k]] = patches[i][k];
  if (press.ToLab(device, lab, {}) != 0) return std::nullopt;
  Rows rows;
  for (std::size_t i = 0; i < patches.size(); ++i)
    rows.emplace_back(lab.begin() + 3 * i, lab.begin() + 3 * i + 3);
  return rows;
}

}  // namespace

std::optional<ResampledTables> ResampleToHighestSampling(TLibrary& library, const Tables& tables,
                                                         const References& references) {
  // More references than tables are accepted, and the surplus is ignored.
  if (tables.empty() || (!references.empty() && references.size() < tables.size())) return std::nullopt;
  const auto presses = FindPresses(library.GetSharedPtr(), tables, references);
  const auto finest =
      std::ranges::max_element(tables, {}, [](const auto& table) { return table->GetNrSamples(); });
  if (presses.empty() || !(*finest)->ContainsProcessColors()) return std::nullopt;
  const Rows patches = GetDeviceOfRows(**finest);
  if (patches.empty()) return std::nullopt;

  ResampledTables resampled{.mean = Rows(patches.size(), std::vector<double>(3))};
  for (std::size_t t = 0; t < tables.size(); ++t) {
    // Without references the press of the finest table tells the order of the columns, since the
    // patches come from that table.
    auto labs = Print(*presses[t], patches,
                      references.empty() ? FindChannels(*presses[t], *presses[finest - tables.begin()])
                                         : references[t].channelMap);
    if (!labs) return std::nullopt;
    for (std::size_t i = 0; i < patches.size(); ++i)
      for (int k = 0; k < 3; ++k) resampled.mean[i][k] += (*labs)[i][k];
    resampled.colours.push_back(std::move(*labs));
  }
  for (auto& lab : resampled.mean)
    for (double& value : lab) value /= tables.size();

  for (const Rows& labs : resampled.colours) {
    // Each new table has the same patches in the same order, with 0 for solid, and takes its inks
    // and layout from the chart they came from.
    const auto& table = resampled.tables.emplace_back(
        std::make_shared<TCgats>(TCgats::Lists{.full = 0, .none = 1, .device = patches, .lab = labs}));
    table->CopyInksFrom(**finest);
    table->CopyLayoutInfoFrom(**finest);
  }
  return resampled;
}

std::vector<double> CompareWithMean(TLibrary& library, const Tables& tables) {
  std::vector<double> differences;
  const auto resampled = ResampleToHighestSampling(library, tables, {});
  if (!resampled) return differences;
  const Rows& mean = resampled->mean;
  for (const Rows& labs : resampled->colours) {
    // Distances in Lab: offsets of 3, 0 and 4 give 5. A single table is its own mean and gets 0.
    double sum = 0;
    for (std::size_t i = 0; i < labs.size(); ++i)
      sum += std::hypot(labs[i][0] - mean[i][0], labs[i][1] - mean[i][1], labs[i][2] - mean[i][2]);
    differences.push_back(sum / labs.size());
  }
  return differences;
}
