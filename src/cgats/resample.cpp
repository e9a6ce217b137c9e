/*
 * Builds new tables out of rows of a given one, either matched to the patches of a reference or
 * thinned out to a limit. Both functions check their tables first, then find row numbers, and
 * leave it to NewTable to copy those rows. The result of the first has as many patches as the
 * reference, in its order, but with the values of the source.
 */
#include <algorithm>

#include "cgats/chart.h"
#include "cgats/chart_grid.h"
#include "cgats/exported_tables.h"
#include "cgats/patch_order.h"
#include "platform/parallel/parallel_for.h"
#include "tqor/cgats.h"

std::shared_ptr<TCgats> TQor_CGATSResample(TableHandle source, TableHandle reference, std::string* error) {
  constexpr double kTolerance = 0.09;  // percent of ink
  if (!source || !reference) Tell(error, kIllegalArguments);
  // Asked again because Tell only reports. The handles come first, so that IsSound isn't reached
  // with a null one.
  if (!source || !reference || !IsSound(source, error) || !IsSound(reference, error)) return nullptr;
  const int inks = source->GetNrProcessColors();
  if (inks == 0 || inks != reference->GetNrProcessColors()) {
    // 0 inks against 4 are reported as missing, 3 against 4 as different.
    const bool areMissing = inks == 0 || reference->GetNrProcessColors() == 0;
    Tell(error, areMissing ? "CGATS error: the specified data sets do not contain process colors."
                           : "CGATS error: the specified data sets have different process colors.");
    return nullptr;
  }
  return Guarded(std::shared_ptr<TCgats>(), [&]() -> std::shared_ptr<TCgats> {
    const PatchOrder order(*source);
    std::vector<int> rows(reference->GetNrSamples());
    // Threads share `order` only for reading, and each writes the entries of its own samples, so
    // no lock is needed.
    const auto find = [&](int begin, int end) {
      for (int sample = begin; sample < end; ++sample)
        rows[sample] = order.FindNear(reference->GetCoordinates(sample), kTolerance);
      return 0;
    };
    TQor::ParallelFor(find, reference->GetNrSamples(), PatchOrder::kPatchesWorthSharing);
    // One patch without a match is enough to give no table, and -1 must never reach NewTable as a
    // row.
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
    // The same way of counting goes to both calls, so that the limit holds for the rows that are
    // copied.
    if (!chart || !chart->ThinOut(limit, counted)) return nullptr;
    return NewTable(nullptr, *table, chart->GetRows(counted));
  });
}
