/*
 * Appends the rows of several tables to each other in a new one. MergeTables turns away faulty
 * tables and differing numbers of inks, aligns the columns with the first table, and lets JoinAll
 * collect the values. The first table also sets the wavelengths that the others must have, and
 * gives its ink set to the result if none is asked for.
 */
#include "cgats/merge.h"

#include <algorithm>
#include <functional>

#include "cgats/column_inks.h"
#include "cgats/table_patch.h"

using TQor::InkSet;

namespace {

using Tables = std::vector<std::shared_ptr<TCgats>>;
using Rows = std::vector<std::vector<double>>;

template <class Has>
bool All(const Tables& tables, const Has& has) {
  return std::ranges::all_of(tables, [&](const auto& table) { return std::invoke(has, *table); });
}

Rows Join(const Tables& tables, std::span<const double> (TCgats::*getter)(int row) const) {
  Rows rows;
  for (const auto& table : tables) std::ranges::move(CopyRows(*table, getter), std::back_inserter(rows));
  return rows;
}

// A kind of value is joined only if each table has it, since a shorter list would no longer match
// the amounts of ink row by row. Needs at least one table.
TCgats::Lists JoinAll(const Tables& tables) {
  const TCgats& first = *tables[0];
  TCgats::Lists lists{.device = Join(tables, &TCgats::GetCoordinates)};
  if (All(tables, &TCgats::ContainsLab)) lists.lab = Join(tables, &TCgats::GetLab);
  if (All(tables, &TCgats::ContainsXyz)) lists.xyz = Join(tables, &TCgats::GetXyz);
  const auto hasSameWavelengths = [&](const TCgats& table) {
    return std::ranges::equal(table.GetWaveLengths(), first.GetWaveLengths());
  };
  // Tables without spectra have equal, empty wavelengths too, hence the question to the first.
  if (first.ContainsWaveLengths() && All(tables, hasSameWavelengths)) {
    lists.spectra = Join(tables, &TCgats::GetSpectrum);
    lists.wavelengths.assign(first.GetWaveLengths().begin(), first.GetWaveLengths().end());
  }
  return lists;
}

bool HaveSameInks(const TCgats& a, const TCgats& b) {
  return a.GetInkLetters() == b.GetInkLetters() &&
         a.GetCustomProcessColorDescriptions() == b.GetCustomProcessColorDescriptions();
}

}  // namespace

NewTable MergeTables(const Tables& tables, InkSet inkSet) {
  if (tables.empty()) return {.error = kIllegalArguments};
  for (const auto& table : tables)
    if (table->GetErrorCode() != TCgats::kSound)
      return {.error = "CGATS Read error: " + table->GetErrorText()};
  const TCgats& first = *tables[0];
  const auto hasAsManyInks = [&](const TCgats& table) {
    return table.GetNrProcessColors() == first.GetNrProcessColors();
  };
  // Fails without words: both the table and the error stay empty.
  if (!first.ContainsProcessColors() || !All(tables, hasAsManyInks)) return {};

  Tables aligned;
  for (const auto& table : tables) aligned.push_back(AlignColumns(table, first));
  const TCgats::Lists lists = JoinAll(aligned);
  // Spectra that don't fit together are dropped silently while Lab or XYZ remains; it is an error
  // only when no colour is left.
  if (All(tables, &TCgats::ContainsWaveLengths) && lists.spectra.empty() && lists.lab.empty() &&
      lists.xyz.empty())
    return {.error = "CGATS Merge error: the spectra have different wavelengths."};
  NewTable merged = Checked(std::make_shared<TCgats>(lists), "CGATS Write error: ");
  if (!merged.table) return merged;
  // Compared after the alignment. If one table describes its inks otherwise, the result takes none
  // of this from the first.
  if (All(aligned, [&](const TCgats& table) { return HaveSameInks(table, first); }))
    merged.table->CopyInksFrom(first);
  merged.table->SetInkSet(inkSet == InkSet::Unknown ? first.GetInkSetNumber() : inkSet);
  return merged;
}
