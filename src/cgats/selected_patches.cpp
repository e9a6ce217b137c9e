/*
 * Makes tables out of rows of another one by repeating, matching, filtering or thinning them. Most
 * functions first work out a list of row numbers and then let a TCgats constructor copy them;
 * SelectPatchesOfInks fills the lists itself, as it also drops columns. Matching sorts one table
 * in a PatchOrder and looks up the patches of the other in parallel, after AlignColumns has been
 * applied to one of the two.
 */
#include "cgats/selected_patches.h"

#include <algorithm>
#include <numeric>
#include <random>

#include "cgats/chart.h"
#include "cgats/chart_grid.h"
#include "cgats/column_inks.h"
#include "cgats/patch_order.h"
#include "cgats/table_patch.h"
#include "inkset/inksettable.h"
#include "platform/parallel/parallel_for.h"

using TQor::InkSet;

namespace {

// As the table names its columns, or else its ink set does. Empty when that leaves one of them out.
std::vector<std::string> NameColumns(const TCgats& table, std::span<const unsigned> columns) {
  std::vector<std::string> all = table.GetCustomProcessColorDescriptions();
  // Names given in the table come first, then those of its inks, and the ink set counts only if
  // not one ink is named.
  if (all.empty()) {
    std::vector<TQor::InkInfo> inks = GetInkNames(table);
    if (std::ranges::all_of(inks, &TQor::InkInfo::IsEmpty))
      inks = GetInksInInkSet(table.IsCMYKDefined() ? InkSet::CMYK : table.GetInkSetNumber());
    std::ranges::transform(inks, std::back_inserter(all), &TQor::InkInfo::GetInkName);
  }
  std::vector<std::string> names;
  for (const unsigned column : columns) {
    if (column >= all.size() || all[column].empty()) return {};
    names.push_back(all[column]);
  }
  return names;
}

}  // namespace

NewTable RepeatPatches(const TCgats& table, int count) {
  // In 64 bits, so that the product can't overflow before it is compared with the limit. A
  // negative count ends in the error as well.
  const std::int64_t samples = std::int64_t{table.GetNrSamples()} * count;
  if (samples < 0 || samples > TProcDataStructure::kMostPatches) return {.error = kIllegalArguments};
  std::vector<int> rows(samples);
  // Whole tables follow each other: 3 patches twice give 0 1 2 0 1 2. Without samples the loop
  // doesn't run, so nothing is divided by zero.
  for (std::size_t i = 0; i < rows.size(); ++i) rows[i] = static_cast<int>(i % table.GetNrSamples());
  return Checked(std::make_shared<TCgats>(table, rows));
}

NewTable RemoveRepeats(const TCgats& table) {
  if (!table.ContainsProcessColors()) return {};
  return Checked(std::make_shared<TCgats>(table, PatchOrder(table).GetFirstRows()));
}

std::vector<std::set<int>> MapPatches(const TCgats& first, const std::shared_ptr<TCgats>& second,
                                      std::string& error) {
  const int inks = first.GetNrProcessColors();
  if (inks == 0 || inks != second->GetNrProcessColors()) {
    error =
        inks == 0 ? "CGATS Mapping error: no process colors." : "CGATS Mapping error: incompatible cgats.";
    return {};
  }
  // PatchOrder compares column by column, so both tables need the same order of inks. `order`
  // keeps a pointer to this table, which therefore has to outlive it.
  const auto aligned = AlignColumns(second, first);
  const PatchOrder order(*aligned);
  std::vector<std::set<int>> mapping(first.GetNrSamples());
  // Each sample has a set of its own, made beforehand, so threads don't meet. A patch that the
  // second table lacks keeps an empty set.
  const auto find = [&](int begin, int end) {
    for (int sample = begin; sample < end; ++sample) {
      const auto found = order.Find(first.GetCoordinates(sample));
      mapping[sample].insert(found.begin(), found.end());
    }
    return 0;
  };
  TQor::ParallelFor(find, first.GetNrSamples(), PatchOrder::kPatchesWorthSharing);
  return mapping;
}

NewTable SelectPatchesOf(const std::shared_ptr<TCgats>& reference, const TCgats& source) {
  constexpr double kTolerance = 0.09;  // percent of ink
  if (!source.ContainsProcessColors() || !reference->ContainsProcessColors())
    return {.error = "CGATS error: the specified data sets do not contain process colors."};
  if (source.GetNrProcessColors() != reference->GetNrProcessColors())
    return {.error = "CGATS error: the specified data sets have different process colors."};
  const PatchOrder order(source);
  // Here the reference is aligned and not the source, because the result copies rows of the source
  // with the columns they have.
  const auto aligned = AlignColumns(reference, source);
  std::vector<int> rows(reference->GetNrSamples());
  const auto find = [&](int begin, int end) {
    for (int sample = begin; sample < end; ++sample)
      rows[sample] = order.FindNear(aligned->GetCoordinates(sample), kTolerance);
    return 0;
  };
  TQor::ParallelFor(find, reference->GetNrSamples(), PatchOrder::kPatchesWorthSharing);
  // 50 matches 50.08 but not 50.1. One reference patch without a match gives no table, and no text
  // either.
  if (std::ranges::find(rows, -1) != rows.end()) return {};
  return Checked(std::make_shared<TCgats>(source, rows));
}

std::shared_ptr<TCgats> SelectPatchesOfInks(const TCgats& table, std::span<const unsigned> columns) {
  // A plain comparison would turn the signed count into an unsigned number.
  const auto isColumn = [&](unsigned column) { return std::cmp_less(column, table.GetNrProcessColors()); };
  if (!std::ranges::all_of(columns, isColumn)) return nullptr;
  TCgats::Lists lists{.colorants = NameColumns(table, columns), .processColorants = true};
  lists.wavelengths.assign(table.GetWaveLengths().begin(), table.GetWaveLengths().end());
  for (const int row : FindRowsOfInks(table, {columns.begin(), columns.end()})) {
    const auto patch = table.GetCoordinates(row);
    lists.device.emplace_back();
    // In the order in which the columns were asked for, the same as that of the names above.
    for (const unsigned column : columns) lists.device.back().push_back(patch[column]);
    // Labs and spectra are added only where the row has them, so a table without one kind leaves
    // that list empty.
    if (const auto lab = table.GetLab(row); !lab.empty()) lists.lab.emplace_back(lab.begin(), lab.end());
    if (const auto spectrum = table.GetSpectrum(row); !spectrum.empty())
      lists.spectra.emplace_back(spectrum.begin(), spectrum.end());
  }
  auto part = std::make_shared<TCgats>(lists);
  part->CopyLayoutInfoFrom(table);
  // A choice of columns needn't be an ink set any more; the names tell the inks.
  part->SetInkSet(InkSet::Unknown);
  return part;
}

std::shared_ptr<TCgats> ThinOut(TLibrary& library, const TCgats& table, int limit,
                                TProcDataStructure::Patches counted) {
  std::string reason;
  auto chart = Chart::FindGrid(library, {table}, reason);
  // Thins the chart in place, so the rows may be asked for only afterwards.
  if (!chart || !chart->ThinOut(limit, counted)) return nullptr;
  return Checked(std::make_shared<TCgats>(table, chart->GetRows(counted))).table;
}

std::vector<int> GetScrambledOrder(int count) {
  std::vector<int> order(count);
  std::iota(order.begin(), order.end(), 0);
  // The library's own shuffle differs between compilers.
  std::mt19937 random(20'240'917);
  // From the end, each place swaps with itself or one before it: of three, place 2 with one of 0
  // to 2, then place 1 with 0 or 1. The standard fixes the numbers of mt19937, so another seed, or
  // another direction of the loop, would change the order everywhere.
  for (std::size_t left = order.size(); left > 1; --left) std::swap(order[left - 1], order[random() % left]);
  return order;
}
