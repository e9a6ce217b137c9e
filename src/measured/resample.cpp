#include <algorithm>
#include <numeric>

#include "cgats/chart.h"
#include "cgats/chart_grid.h"
#include "cgats/column_inks.h"
#include "cgats/exported_tables.h"
#include "cgats/patch_order.h"
#include "measured/press_of_charts.h"
#include "platform/parallel/parallel_for.h"
#include "tqor/cgats.h"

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
  if (std::ranges::is_permutation(inks, columns))
    for (std::uint32_t& channel : channels)
      channel = std::ranges::find(inks, columns[channel]) - inks.begin();
  return channels;
}

// What the press prints with the device values of the patches; nothing for channels that it lacks.
std::optional<Rows> Print(TProc& press, const Rows& patches, const std::vector<std::uint32_t>& channels) {
  const std::size_t inks = press.GetNrInks();
  const bool fits = channels.size() <= patches[0].size() &&
                    std::ranges::all_of(channels, [inks](std::uint32_t channel) { return channel < inks; });
  if (!fits) return std::nullopt;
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

std::shared_ptr<TCgats> TQor_CGATSResample(TableHandle source, TableHandle reference, std::string* error) {
  constexpr double kTolerance = 0.09;  // percent of ink
  if (!source || !reference) Tell(error, kIllegalArguments);
  if (!source || !reference || !IsSound(source, error) || !IsSound(reference, error)) return nullptr;
  const int inks = source->GetNrProcessColors();
  if (inks == 0 || inks != reference->GetNrProcessColors()) {
    const bool areMissing = inks == 0 || reference->GetNrProcessColors() == 0;
    Tell(error, areMissing ? "CGATS error: the specified data sets do not contain process colors."
                           : "CGATS error: the specified data sets have different process colors.");
    return nullptr;
  }
  return Guarded(std::shared_ptr<TCgats>(), [&]() -> std::shared_ptr<TCgats> {
    const PatchOrder order(*source);
    const auto aligned = AlignColumns(reference, *source);
    std::vector<int> rows(reference->GetNrSamples());
    const auto find = [&](int begin, int end) {
      for (int sample = begin; sample < end; ++sample)
        rows[sample] = order.FindNear(aligned->GetCoordinates(sample), kTolerance);
      return 0;
    };
    TQor::ParallelFor(find, reference->GetNrSamples(), PatchOrder::kPatchesWorthSharing);
    if (std::ranges::find(rows, -1) != rows.end()) return nullptr;
    return NewTable(error, *source, rows);
  });
}

std::shared_ptr<TCgats> TQor_CGATSDownSample(LibraryHandle library, TableHandle table, int limit,
                                             int withoutRepeats) {
  using Patches = TProcDataStructure::Patches;
  if (!IsSound(table, nullptr)) return nullptr;
  return Exported(library, std::shared_ptr<TCgats>(), [&](TLibrary& tree) -> std::shared_ptr<TCgats> {
    std::string reason;
    auto chart = Chart::FindGrid(tree, {*table}, reason);
    const Patches counted = withoutRepeats ? Patches::unrepeated : Patches::all;
    if (!chart || !chart->ThinOut(limit, counted)) return nullptr;
    return NewTable(nullptr, *table, chart->GetRows(counted));
  });
}

Tables TQor_CGATSResampleToHighestSampling(LibraryHandle library, const Tables& tables, Rows* average,
                                           std::vector<Rows>* colours, const References& references) {
  const auto isUsable = [](TableHandle table) { return IsSound(table, nullptr); };
  if (tables.empty() || !std::ranges::all_of(tables, isUsable)) return {};
  if (tables.size() == 1) return {std::make_shared<TCgats>(*tables[0])};
  if (!references.empty() && references.size() < tables.size()) return {};
  return Exported(library, Tables(), [&](TLibrary&) -> Tables {
    const auto presses = FindPresses(library->Get(), tables, references);
    const auto finest =
        std::ranges::max_element(tables, {}, [](TableHandle table) { return table->GetNrSamples(); });
    const Rows patches = TQor_CGATSGetSampleList(*finest);
    if (presses.empty() || patches.empty()) return {};

    std::vector<Rows> printed;
    Rows mean(patches.size(), std::vector<double>(3));
    for (std::size_t t = 0; t < tables.size(); ++t) {
      auto labs = Print(*presses[t], patches,
                        references.empty() ? FindChannels(*presses[t], *presses[finest - tables.begin()])
                                           : references[t].channelMap);
      if (!labs) return {};
      for (std::size_t i = 0; i < mean.size(); ++i)
        for (int k = 0; k < 3; ++k) mean[i][k] += (*labs)[i][k];
      printed.push_back(std::move(*labs));
    }
    for (auto& lab : mean)
      for (double& value : lab) value /= tables.size();

    Tables resampled;
    for (std::size_t t = 0; t < tables.size(); ++t) {
      resampled.push_back(std::make_shared<TCgats>(
          TCgats::Lists{.full = 0, .none = 1, .device = patches, .lab = printed[t]}));
      resampled.back()->CopyInksFrom(**finest);
      resampled.back()->CopyLayoutInfoFrom(**finest);
    }
    if (average) *average = std::move(mean);
    if (colours) *colours = std::move(printed);
    return resampled;
  });
}
