/*
 * Lets a host open, save and query tables of colour patches and derive new tables from them, all
 * through shared TCgats handles. Calls typically test their handles with IsSound, AreThere or
 * AreSound and then run the real work inside Guarded or Exported. Makers that return a NewTable go
 * through Give, which passes their error text to the host's string and hands on the table. Calls
 * that have no error parameter show failure only by an empty or null result.
 */
#include "tqor/cgats.h"

#include <algorithm>

#include "api/exported.h"
#include "cgats/average.h"
#include "cgats/column_inks.h"
#include "cgats/from_colour_files.h"
#include "cgats/merge.h"
#include "cgats/paper_correction.h"
#include "cgats/regular_grid.h"
#include "cgats/sections.h"
#include "cgats/selected_patches.h"
#include "cgats/table_patch.h"
#include "measured/resample.h"
#include "platform/text/messages.h"

using TQor::InkInfo;
using TQor::InkSet;

namespace {

using Handle = std::shared_ptr<TCgats>;
using Tables = std::vector<Handle>;
using Rows = std::vector<std::vector<double>>;

// Whether there is a table without an error; tells the host otherwise.
bool IsSound(const Handle& table, std::string* error) {
  // The null test must come first, as the error code is read through the handle. The message below
  // tests the handle again, because either case can lead there.
  if (table && table->GetErrorCode() == TCgats::kSound) return true;
  Explain(error, table ? "CGATS error: " + table->GetErrorText() : kIllegalArguments);
  return false;
}

// Looks for null handles only. A table that carries an error code passes, and so does an empty
// list; callers that need more must use IsSound or AreSound.
bool AreThere(const Tables& tables, std::string* error) {
  if (std::ranges::find(tables, nullptr) == tables.end()) return true;
  Explain(error, kIllegalArguments);
  return false;
}

// An empty list counts as sound, so callers that index into the list must check its size
// themselves. No reason reaches the host from here.
bool AreSound(const Tables& tables) {
  return std::ranges::all_of(tables, [](const Handle& table) { return IsSound(table, nullptr); });
}

// The error text and the table are handled apart: a text is passed on whenever there is one, and
// the table is returned as it came, null or not.
Handle Give(NewTable made, std::string* error) {
  if (!made.error.empty()) Explain(error, made.error);
  return std::move(made.table);
}

}  // namespace

// ---- files ----

Handle TQor_CGATSOpen(const char* path, std::string* error) {
  // The return type is spelled out because the body returns both a Handle and a plain nullptr,
  // which would not deduce to one type.
  return Guarded(Handle(), [&]() -> Handle {
    auto table = Give(Checked(std::make_shared<TCgats>(Ostrel::FromUTF8String(View(path)))), error);
    // A file can be read without an error and still hold no table; it is refused here, so an
    // opened handle has at least one.
    if (table && table->GetNrTables() == 0) {
      Explain(error, "CGATS file contains no tables");
      return nullptr;
    }
    // A remark about the light is only a warning: the table is returned all the same.
    if (const std::string light = table ? TellOtherLight(*table) : ""; !light.empty())
      reuse_warn(kWarning, light);
    return table;
  });
}

int TQor_CGATSSave(const Handle& table, const char* path, std::string* error) {
  // A missing table is explained before Exported, since the body needs a table to take its error
  // text from.
  if (!table) Explain(error, "CGATS Write error: invalid cgats.");
  return Exported(table, 1, [&](TCgats& t) {
    // SaveAs is tried only on a table without an error. Either failure ends in the same message,
    // built from the table's own error text, and in the result 1.
    if (t.GetErrorCode() == TCgats::kSound && t.SaveAs(Ostrel::FromUTF8String(View(path))) == 0) return 0;
    Explain(error, "CGATS Write error: " + t.GetErrorText());
    return 1;
  });
}

// Empties the host's own handle, which is why it is taken by reference. The table lives on while
// another handle shares it.
void TQor_CGATSKill(Handle& table) { table.reset(); }

// ---- what a table holds ----

int TQor_CGATSGetNrSamples(const Handle& table, std::string* error) {
  return IsSound(table, error) ? table->GetNrSamples() : 1;
}

int TQor_CGATSGetInkSetNumber(const Handle& table, InkSet& inkSet, std::string* error) {
  // Set before the test, so the host finds CMYK in inkSet even when the call returns 1.
  inkSet = InkSet::CMYK;
  if (!IsSound(table, error)) return 1;
  inkSet = table->GetInkSetNumber();
  return 0;
}

std::vector<std::shared_ptr<TInk>> TQor_CGATSGetInks(LibraryHandle library, const Handle& table,
                                                     bool ownInkSet) {
  if (!IsSound(table, nullptr)) return {};
  return Exported(library, std::vector<std::shared_ptr<TInk>>(), [&](TLibrary& tree) {
    return LoadInks(tree, *table, ownInkSet ? InksOf::inkSet : InksOf::columns);
  });
}

Rows TQor_CGATSGetSampleList(const Handle& table) {
  return IsSound(table, nullptr) ? GetDeviceOfRows(*table) : Rows();
}

Rows TQor_CGATSGetLabList(const Handle& table) {
  return IsSound(table, nullptr) ? CopyRows(*table, &TCgats::GetLab) : Rows();
}

std::vector<std::string> TQor_CGATSGetSampleNames(const Handle& table) {
  std::vector<std::string> names;
  // A table without names gives an empty list, not a list of empty names. Otherwise there is one
  // name for each sample, so an index in the list is the sample number.
  if (!IsSound(table, nullptr) || !table->ContainsSampleNames()) return names;
  for (int sample = 0; sample < table->GetNrSamples(); ++sample)
    names.emplace_back(table->GetSampleName(sample));
  return names;
}

Rows TQor_CGATSGetSpectra(const Handle& table, std::vector<double>* wavelengths) {
  if (!IsSound(table, nullptr) || !table->ContainsWaveLengths()) return {};
  // Replaces what the vector held. It stays untouched when the table is not sound or has no
  // wavelengths, so the host should look at it only after getting rows.
  if (wavelengths) wavelengths->assign(table->GetWaveLengths().begin(), table->GetWaveLengths().end());
  return CopyRows(*table, &TCgats::GetSpectrum);
}

// ---- new tables ----

Handle TQor_CGATSDuplicate(LibraryHandle, const Handle& table, int count, std::string* error) {
  if (!table) Explain(error, kIllegalArguments);
  return Exported(table, Handle(), [&](TCgats& t) { return Give(RepeatPatches(t, count), error); });
}

Handle TQor_CGATSNewFromCIO(LibraryHandle library, const char* path, std::string* error) {
  return Exported(library, Handle(), [&](TLibrary& tree) {
    return Give(ReadAmountsFromCio(tree, Ostrel::FromUTF8String(View(path))), error);
  });
}

Handle TQor_CGATSNewFromCSV(const char* path, std::string* error) {
  return Guarded(Handle(),
                 [&] { return Give(ReadAmountsFromCsv(Ostrel::FromUTF8String(View(path))), error); });
}

// The library serves only to turn the inks into colorants; the rest comes straight from the host's
// lists. The host has no error string here, so Give gets null and a failure carries no reason.
Handle TQor_CGATSNewSpot(LibraryHandle library, double full, double none, const std::vector<InkInfo>& inks,
                         const Rows& device, const Rows& lab, const Rows& xyz, const Rows& spectra,
                         const std::vector<double>& wavelengths) {
  return Exported(library, Handle(), [&](TLibrary& tree) {
    return Give(Checked(std::make_shared<TCgats>(TCgats::Lists{.full = full,
                                                               .none = none,
                                                               .device = device,
                                                               .lab = lab,
                                                               .xyz = xyz,
                                                               .spectra = spectra,
                                                               .wavelengths = wavelengths,
                                                               .colorants = GetSpotColorants(tree, inks)})),
                nullptr);
  });
}

Handle TQor_CGATSMerge(const Tables& tables, std::string* error, InkSet inkSet) {
  // Only missing tables are refused here; one with an error code still reaches MergeTables.
  if (!AreThere(tables, error)) return nullptr;
  return Guarded(Handle(), [&] { return Give(MergeTables(tables, inkSet), error); });
}

Handle TQor_CGATSRemoveDuplicates(const Handle& table, std::string* error) {
  if (!IsSound(table, error)) return nullptr;
  return Guarded(Handle(), [&] { return Give(RemoveRepeats(*table), error); });
}

std::vector<std::set<int>> TQor_CGATSCreateMapping(const Handle& first, const Handle& second,
                                                   std::string* error) {
  // Stops at the first table that fails, so the error text speaks of one table even if both are
  // unsound.
  if (!IsSound(first, error) || !IsSound(second, error)) return {};
  return Guarded(std::vector<std::set<int>>(), [&] {
    std::string reason;
    auto mapping = MapPatches(*first, second, reason);
    // A reason does not discard the mapping, which is returned as MapPatches made it.
    if (!reason.empty()) Explain(error, reason);
    return mapping;
  });
}

Handle TQor_CgatsGetSubSpace(const Handle& table, std::vector<unsigned> inks) {
  return Exported(table, Handle(), [&](const TCgats& t) { return SelectPatchesOfInks(t, inks); });
}

Handle TQor_CGATSResample(const Handle& source, const Handle& reference, std::string* error) {
  // AreThere runs first so that a missing handle on either side is met before the error codes are
  // read.
  if (!AreThere({source, reference}, error) || !IsSound(source, error) || !IsSound(reference, error))
    return nullptr;
  // The order turns round here: the host passes the source first, SelectPatchesOf takes the
  // reference first.
  return Guarded(Handle(), [&] { return Give(SelectPatchesOf(reference, *source), error); });
}

Handle TQor_CGATSDownSample(LibraryHandle library, const Handle& table, int limit, int withoutRepeats) {
  using Patches = TProcDataStructure::Patches;
  if (!IsSound(table, nullptr)) return nullptr;
  return Exported(library, Handle(), [&](TLibrary& tree) {
    return ThinOut(tree, *table, limit, withoutRepeats ? Patches::unrepeated : Patches::all);
  });
}

Tables TQor_CGATSResampleToHighestSampling(LibraryHandle library, const Tables& tables, Rows* average,
                                           std::vector<Rows>* colours,
                                           const std::vector<TResamplingReference>& references) {
  if (!AreSound(tables)) return {};
  // A single table needs no resampling and comes back as a copy, so changing the result leaves the
  // host's table alone. On this path average and colours are not written.
  if (tables.size() == 1) return {std::make_shared<TCgats>(*tables[0])};
  return Exported(library, Tables(), [&](TLibrary& tree) {
    auto resampled = ResampleToHighestSampling(tree, tables, references);
    // Without a result the list is empty and both outputs stay as they were. Otherwise the three
    // parts are moved out, as resampled is not used again.
    if (!resampled) return Tables();
    if (average) *average = std::move(resampled->mean);
    if (colours) *colours = std::move(resampled->colours);
    return std::move(resampled->tables);
  });
}

std::vector<double> TQor_CGATSAverageAndCompare(LibraryHandle library, const Tables& tables) {
  // Decided by the count alone, before the tables are looked at: no tables give an empty list, and
  // one table gives {0.0}, since it is its own mean. With two or more, an empty list means that no
  // comparison was made.
  if (tables.size() < 2) return std::vector<double>(tables.size());
  if (!AreSound(tables)) return {};
  return Exported(library, std::vector<double>(),
                  [&](TLibrary& tree) { return CompareWithMean(tree, tables); });
}

Handle TQor_CGATSExtendToRegularGrid(LibraryHandle library, const Handle& table) {
  if (!table) return Told(Handle());
  return Exported(library, table, [&](TLibrary& tree) {
    const Handle extended = ExtendToRegularGrid(tree, *table);
    // When no extended table is made, the host gets its own handle back. The result may therefore
    // share its table with the argument, and a change through one shows in the other.
    return extended ? extended : table;
  });
}

Handle TQor_CGATSAverage(LibraryHandle library, const Tables& tables) {
  if (!AreThere(tables, nullptr)) return nullptr;
  return Exported(library, Handle(), [&](TLibrary& tree) { return AverageTables(tree, tables); });
}

bool TQor_CGATSCompareSamples(const Handle& first, const Handle& second, double tolerance) {
  // The body takes the second table as a handle, so a missing second is turned into a null first,
  // and the answer prepared for that is false.
  return Exported(second ? first : nullptr, false,
                  [&](const TCgats& f) { return HaveSamePatches(f, second, tolerance); });
}

Handle TQorCGatsApplySCCACorrection(LibraryHandle library, const Handle& table,
                                    const std::vector<double>& paper) {
  // ColorIn reads three values from the start of paper, so a shorter list must stop here. Values
  // after the third are ignored.
  if (!table || paper.size() < 3) return nullptr;
  return Exported(library, Handle(),
                  [&](TLibrary& tree) { return CorrectForPaper(tree, *table, ColorIn(paper.data(), 3)); });
}

Handle TQor_CGATSScrambledCopy(const Handle& table, std::string* error,
                               std::vector<std::int32_t>* positions) {
  if (!IsSound(table, error)) return nullptr;
  return Guarded(Handle(), [&] {
    const std::vector<int> order = GetScrambledOrder(table->GetNrSamples());
    if (positions) {
      // Fills the inverse of order: positions[sample] is the place where that sample went. With
      // order {2, 0, 1}, sample 2 is at place 0, sample 0 at 1 and sample 1 at 2, which gives {1,
      // 2, 0}. This relies on order holding each sample number exactly once; otherwise entries
      // would be left unset or written outside the vector.
      positions->resize(order.size());
      for (std::size_t place = 0; place < order.size(); ++place)
        (*positions)[order[place]] = static_cast<int>(place);
    }
    return std::make_shared<TCgats>(*table, order);
  });
}

// ---- extended gamuts ----

Handle TQor_CGATSCMYKToOrlend(const Handle& table, InkSet inkSet) {
  return Exported(table, Handle(), [&](const TCgats& t) { return SpreadOverInkSet(t, inkSet); });
}

Tables TQor_CGATSSplitIntoOrlendSections(LibraryHandle library, const Handle& table, bool onlyCharts) {
  // A table without samples has nothing to split, so the empty list is returned without using the
  // library.
  if (!IsSound(table, nullptr) || table->GetNrSamples() == 0) return {};
  return Exported(library, Tables(), [&](TLibrary& tree) {
    return SplitIntoSections(tree, *table, onlyCharts ? Sections::onlyCharts : Sections::all);
  });
}
