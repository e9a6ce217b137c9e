/*
 * Makes new tables from given ones: several joined into one, one without its repeated patches, or
 * one cut down to chosen ink columns. It also maps the patches of one table to rows of another.
 * Where tables meet, they must have equally many inks, and their columns are aligned first,
 * because amounts are joined and looked up by position. Rows are then gathered in lists or by
 * number, and the new table is built from these.
 */
#include <algorithm>

#include "cgats/column_inks.h"
#include "cgats/exported_tables.h"
#include "cgats/patch_order.h"
#include "cgats/table_patch.h"
#include "inkset/inksettable.h"
#include "platform/parallel/parallel_for.h"
#include "tqor/cgats.h"

using TQor::InkSet;

namespace {

using Tables = std::vector<std::shared_ptr<TCgats>>;
using Rows = std::vector<std::vector<double>>;

int CountInks(const TCgats& table) { return table.GetNrProcessColors(); }

template <class Has>
bool All(const Tables& tables, const Has& has) {
  return std::ranges::all_of(tables, [&](const auto& table) { return std::invoke(has, *table); });
}

// Rows follow the order of the tables, then of their samples, so row n of each joined list belongs
// to the same patch: tables of 3 and 2 samples give rows 0 to 2 and 3 to 4.
template <class RowOf>
Rows Join(const Tables& tables, const RowOf& rowOf) {
  Rows rows;
  for (const auto& table : tables)
    for (int sample = 0; sample < table->GetNrSamples(); ++sample) {
      const auto row = std::invoke(rowOf, *table, sample);
      rows.emplace_back(row.begin(), row.end());
    }
  return rows;
}

// Needs at least one table. Colours are joined only if all tables have them, since a list with
// gaps would no longer match the amounts: 100 patches with Lab and 50 without would give 100 Labs
// for 150 patches.
TCgats::Lists Merge(const Tables& tables) {
  const TCgats& first = *tables[0];
  TCgats::Lists lists{.device = Join(tables, &TCgats::GetCoordinates)};
  if (All(tables, &TCgats::ContainsLab)) lists.lab = Join(tables, &TCgats::GetLab);
  if (All(tables, &TCgats::ContainsXyz)) lists.xyz = Join(tables, &TCgats::GetXyz);
  const auto hasSameWavelengths = [&](const TCgats& table) {
    return std::ranges::equal(table.GetWaveLengths(), first.GetWaveLengths());
  };
  // The joined table has one list of wavelengths for all its spectra, so a single table with
  // others leaves the spectra out.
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

// As the table names its columns, or else its ink set does. Empty when that leaves one of them out.
std::vector<std::string> NameColumns(const TCgats& table, std::span<const unsigned> columns) {
  std::vector<std::string> all = table.GetCustomProcessColorDescriptions();
  if (all.empty()) {
    const InkSet set = table.IsCMYKDefined() ? InkSet::CMYK : table.GetInkSetNumber();
    const auto inks = table.GetInkLetters().empty() ? GetInkSetInksInInkSet(set) : GetNamedInks(table);
    std::ranges::transform(inks, std::back_inserter(all), GetInkNameFromInkSetInk);
  }
  std::vector<std::string> names;
  for (const unsigned column : columns) {
    // One column without a name empties the whole list, as skipping it would move the later names
    // to the wrong columns.
    if (column >= all.size() || all[column].empty()) return {};
    names.push_back(all[column]);
  }
  return names;
}

}  // namespace

std::shared_ptr<TCgats> TQor_CGATSMerge(const Tables& tables, std::string* error, InkSet inkSet) {
  return Guarded(std::shared_ptr<TCgats>(), [&]() -> std::shared_ptr<TCgats> {
    const auto fail = [error](const std::string& text) {
      Tell(error, text);
      return nullptr;
    };
    if (tables.empty() || std::ranges::find(tables, nullptr) != tables.end()) return fail(kIllegalArguments);
    for (const auto& table : tables)
      if (table->GetErrorCode() != 0) return fail("CGATS Read error: " + table->GetErrorText());
    const int inks = CountInks(*tables[0]);
    // Another number of inks gives null and leaves the text as it was.
    if (inks < 1 || !All(tables, [inks](const TCgats& table) { return CountInks(table) == inks; }))
      return nullptr;

    const TCgats& first = *tables[0];
    Tables aligned;
    // Without this, a table with black in its first column would have its black joined to the cyan
    // of a table that starts with cyan.
    for (const auto& table : tables) aligned.push_back(AlignColumns(table, first));
    auto merged = std::make_shared<TCgats>(Merge(aligned));
    if (merged->GetErrorCode() != 0) return fail("CGATS Write error: " + merged->GetErrorText());
    // Compared after aligning, so that the same inks in another column order can still count as
    // the same.
    if (All(aligned, [&](const TCgats& table) { return HaveSameInks(table, first); }))
      merged->CopyInksFrom(first);
    // Comes after the inks are copied, so that the requested set has the last word; Unknown stands
    // for the set of the first table.
    merged->SetInkSet(inkSet == InkSet::Unknown ? first.GetInkSetNumber() : inkSet);
    return merged;
  });
}

std::shared_ptr<TCgats> TQor_CGATSRemoveDuplicates(TableHandle table, std::string* error) {
  if (!IsSound(table, error) || CountInks(*table) < 1) return nullptr;
  return Guarded(std::shared_ptr<TCgats>(),
                 [&] { return NewTable(error, *table, PatchOrder(*table).GetFirstRows()); });
}

// The result has one set for each sample of the first table, with the rows found in the second; a
// set stays empty where none is found.
std::vector<std::set<int>> TQor_CGATSCreateMapping(TableHandle first, TableHandle second,
                                                   std::string* error) {
  if (!IsSound(first, error) || !IsSound(second, error)) return {};
  if (CountInks(*first) < 1 || CountInks(*first) != CountInks(*second)) {
    Tell(error, CountInks(*first) < 1 ? "CGATS Mapping error: no process colors."
                                      : "CGATS Mapping error: incompatible cgats.");
    return {};
  }
  return Guarded(std::vector<std::set<int>>(), [&] {
    const auto aligned = AlignColumns(second, *first);
    const PatchOrder order(*aligned);
    // Sized before the work is shared out: each sample writes to its own set alone, so the threads
    // need no lock.
    std::vector<std::set<int>> mapping(first->GetNrSamples());
    const auto find = [&](int begin, int end) {
      for (int sample = begin; sample < end; ++sample) {
        const auto found = order.Find(first->GetCoordinates(sample));
        mapping[sample].insert(found.begin(), found.end());
      }
      return 0;
    };
    TQor::ParallelFor(find, first->GetNrSamples(), PatchOrder::kPatchesWorthSharing);
    return mapping;
  });
}

// The inks are column numbers from 0, and their order becomes that of the new columns: {3, 0}
// turns the amounts 10, 20, 30, 40 into 40, 10. A number beyond the last column gives null.
std::shared_ptr<TCgats> TQor_CgatsGetSubSpace(TableHandle table, std::vector<unsigned> inks) {
  return Exported(table, std::shared_ptr<TCgats>(), [&](const TCgats& source) -> std::shared_ptr<TCgats> {
    const auto isColumn = [&](unsigned ink) { return std::cmp_less(ink, CountInks(source)); };
    if (!std::ranges::all_of(inks, isColumn)) return nullptr;
    const std::vector<int> rows = FindRowsOfInks(source, {inks.begin(), inks.end()});
    TCgats::Lists lists{.colorants = NameColumns(source, inks), .processColorants = true};
    lists.wavelengths.assign(source.GetWaveLengths().begin(), source.GetWaveLengths().end());
    for (const int row : rows) {
      const auto patch = source.GetCoordinates(row);
      lists.device.emplace_back();
      for (const unsigned ink : inks) lists.device.back().push_back(patch[ink]);
      if (const auto lab = source.GetLab(row); !lab.empty()) lists.lab.emplace_back(lab.begin(), lab.end());
      if (const auto spectrum = source.GetSpectrum(row); !spectrum.empty())
        lists.spectra.emplace_back(spectrum.begin(), spectrum.end());
    }
    auto part = std::make_shared<TCgats>(lists);
    part->CopyLayoutInfoFrom(source);
    // The chosen columns need not make up the set of the source, so the part claims none.
    part->SetInkSet(InkSet::Unknown);
    return part;
  });
}
