/*
 * Gives hosts access to CGATS tables through shared handles: they can open, save and release them,
 * read inks, device values, Labs, names and spectra, and make new tables. The readers check the
 * handle with IsSound before they use it, and those that return lists give an empty one if it
 * fails. New tables go through NewTable, which also takes the host's error text where there is
 * one. Lists are copied out of the table, so they stay valid after its handle is released.
 */
#include <algorithm>

#include "cgats/column_inks.h"
#include "cgats/exported_tables.h"
#include "cgats/table_patch.h"
#include "colourdb/patch_grid.h"
#include "ink/database/tinkdatabase.h"
#include "inkset/inksettable.h"
#include "process/tprocfac.h"
#include "tqor/cgats.h"

using TQor::InkInfo;
using TQor::InkSet;

namespace {

using Inks = std::vector<std::shared_ptr<TInk>>;

// One row of a table after the other, from spans into it.
template <class RowAt>
std::vector<std::vector<double>> CopyRows(const TCgats& table, const RowAt& rowAt) {
  std::vector<std::vector<double>> rows;
  rows.reserve(table.GetNrSamples());
  for (int sample = 0; sample < table.GetNrSamples(); ++sample) {
    // Kept in a variable because rowAt may return a span into the table or, as with
    // GetDeviceOfRow, a vector of its own. Both iterators have to come from that one object.
    const auto row = rowAt(sample);
    rows.emplace_back(row.begin(), row.end());
  }
  return rows;
}

// Makes one ink from each measured solid, for columns whose names tell nothing. Spectra go before
// Labs and are first turned into XYZ under the library's default illuminant and observer. Without
// solids the list is empty.
Inks MakeInksOfSolids(TLibrary& library, const TCgats& table) {
  const bool isSpectral = table.ContainsWaveLengths();
  const auto solids =
      table.GetColorValues(isSpectral ? TCgats::ColorValues::spectra : TCgats::ColorValues::lab);
  Inks inks;
  if (!solids) return inks;
  for (const auto& solid : *solids) {
    // Filled for spectra alone, and read in that case alone; a Lab goes to the factory as it is.
    std::array<double, 3> xyz;
    if (isSpectral)
      MakeSpectrum(library, table, solid)
          .GetXYZ(*library.GetDefaultIlluminant(), *library.GetDefaultObserver(), xyz);
    inks.push_back(isSpectral ? library.GetProcFac()->MakeInkFromProcessValues("xyz", xyz, 0)
                              : library.GetProcFac()->MakeInkFromProcessValues("lab", solid, 0));
  }
  return inks;
}

}  // namespace

std::shared_ptr<TCgats> TQor_CGATSOpen(const char* path, std::string* error) {
  return Guarded(std::shared_ptr<TCgats>(), [&]() -> std::shared_ptr<TCgats> {
    auto table = NewTable(error, Ostrel::FromUTF8String(View(path)));
    // A null table is returned as it is, since NewTable already had the error text to fill. The
    // message below is for a file that was read but holds no table.
    if (!table || table->GetNrTables() > 0) return table;
    Tell(error, "CGATS file contains no tables");
    return nullptr;
  });
}

int TQor_CGATSSave(TableHandle table, const char* path, std::string* error) {
  if (!table) Tell(error, "CGATS Write error: invalid cgats.");
  return Exported(table, 1, [&](TCgats& t) {
    // The error code is tested first, so a table in error isn't written and doesn't replace an
    // existing file.
    if (t.GetErrorCode() == 0 && t.SaveAs(Ostrel::FromUTF8String(View(path))) == 0) return 0;
    Tell(error, "CGATS Write error: " + t.GetErrorText());
    return 1;
  });
}

void TQor_CGATSKill(std::shared_ptr<TCgats>& table) { table.reset(); }

int TQor_CGATSGetNrSamples(TableHandle table, std::string* error) {
  return IsSound(table, error) ? table->GetNrSamples() : 1;
}

int TQor_CGATSGetInkSetNumber(TableHandle table, InkSet& inkSet, std::string* error) {
  // Set before the check, so the caller has a defined value even when the result is 1.
  inkSet = InkSet::CMYK;
  if (!IsSound(table, error)) return 1;
  inkSet = table->GetInkSetNumber();
  return 0;
}

Inks TQor_CGATSGetInks(LibraryHandle library, TableHandle table, bool ownInkSet) {
  if (!IsSound(table, nullptr)) return {};
  return Exported(library, Inks(), [&](TLibrary& tree) {
    // A CMYK table counts as the standard set unless the host asks for the table's own one.
    const bool isCMYK = table->IsCMYKDefined() && !ownInkSet;
    const InkSet set = isCMYK ? InkSet::CMYK : table->GetInkSetNumber();
    const std::vector<TQor::InkSetInk> named = GetNamedInks(*table);
    if (named.empty() && !ownInkSet) return Inks();

    std::vector<InkInfo> names = GetInksInInkSet(set);
    const std::vector<InkInfo> columns(named.begin(), named.end());
    const bool isUnknown = set == InkSet::Unknown || set == InkSet::UserDefined;
    // In an unknown set, a single column without a named ink is enough to make all inks from the
    // solids instead of mixing both sources.
    if (isUnknown && std::ranges::find(named, TQor::InkSetInk::None) != named.end())
      return MakeInksOfSolids(tree, *table);
    // Takes the order of the columns when they hold the same inks as the set, so that ink i
    // belongs to column i: columns K, C, M, Y of a CMYK set give K, C, M, Y. If the inks differ, a
    // known set keeps its own list.
    if (isUnknown || std::ranges::is_permutation(names, columns)) names = columns;
    Inks inks;
    for (const InkInfo& name : names) inks.push_back(tree.GetInkDatabase()->NewInkByInfo(name));
    return inks;
  });
}

std::vector<std::vector<double>> TQor_CGATSGetSampleList(TableHandle table) {
  if (!IsSound(table, nullptr) || !table->ContainsProcessColors()) return {};
  return CopyRows(*table, [&](int sample) { return GetDeviceOfRow(*table, sample); });
}

std::vector<std::vector<double>> TQor_CGATSGetLabList(TableHandle table) {
  if (!IsSound(table, nullptr) || !table->ContainsLab()) return {};
  return CopyRows(*table, [&](int sample) { return table->GetLab(sample); });
}

std::vector<std::string> TQor_CGATSGetSampleNames(TableHandle table) {
  std::vector<std::string> names;
  if (!IsSound(table, nullptr) || !table->ContainsSampleNames()) return names;
  for (int sample = 0; sample < table->GetNrSamples(); ++sample)
    names.emplace_back(table->GetSampleName(sample));
  return names;
}

std::vector<std::vector<double>> TQor_CGATSGetSpectra(TableHandle table, std::vector<double>* wavelengths) {
  if (!IsSound(table, nullptr) || !table->ContainsWaveLengths()) return {};
  // Done after the checks, so the host's list stays as it was when there are no spectra.
  if (wavelengths) wavelengths->assign(table->GetWaveLengths().begin(), table->GetWaveLengths().end());
  return CopyRows(*table, [&](int sample) { return table->GetSpectrum(sample); });
}

std::shared_ptr<TCgats> TQor_CGATSDuplicate(LibraryHandle, TableHandle table, int count, std::string* error) {
  return Guarded(std::shared_ptr<TCgats>(), [&]() -> std::shared_ptr<TCgats> {
    // Multiplied in 64 bits, as the product of two ints could overflow before it is compared with
    // the limit. A missing table counts as -1 and is refused in the same way as a negative count.
    const std::int64_t samples = table ? std::int64_t{table->GetNrSamples()} * count : -1;
    if (samples < 0 || samples > TProcDataStructure::kMostPatches) {
      Tell(error, kIllegalArguments);
      return nullptr;
    }
    std::vector<int> rows(samples);
    // Repeats the whole table and not each row: 3 samples taken twice are rows 0 1 2 0 1 2. With a
    // count of 0 or no samples the loop doesn't run, so nothing is divided by 0.
    for (std::size_t i = 0; i < rows.size(); ++i) rows[i] = static_cast<int>(i % table->GetNrSamples());
    return NewTable(error, *table, rows);
  });
}

std::shared_ptr<TCgats> TQor_CGATSNewSpot(LibraryHandle library, double full, double none,
                                          const std::vector<InkInfo>& inks,
                                          const std::vector<std::vector<double>>& device,
                                          const std::vector<std::vector<double>>& lab,
                                          const std::vector<std::vector<double>>& xyz,
                                          const std::vector<std::vector<double>>& spectra,
                                          const std::vector<double>& wavelengths) {
  return Exported(library, std::shared_ptr<TCgats>(), [&](TLibrary& tree) {
    TCgats::Lists lists{.full = full,
                        .none = none,
                        .device = device,
                        .lab = lab,
                        .xyz = xyz,
                        .spectra = spectra,
                        .wavelengths = wavelengths};
    const auto database = tree.GetInkDatabase();
    for (const InkInfo& ink : inks) {
      // The complete name is looked up with the book as the host calls it, but the internal name
      // of the ink with the internal book, so both forms of the book are needed.
      const std::string book = database->GUINameToInternalNameOfBook(ink.GetBookName());
      const std::string name = database->GetCompleteInkName(ink.GetBookName(), ink.GetInkName());
      // Joined with a slash, the form in which ParseInk takes spot colour descriptions apart.
      lists.colorants.push_back(book + '/' + database->GUINameToInternalNameOfInk(book, name));
    }
    return NewTable(nullptr, lists);
  });
}
