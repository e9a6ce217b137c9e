/*
 * Makes, finds, imports, saves, copies and removes the processes of a library on behalf of a host.
 * Calls that start from a library go through WithFactory to its process factory, which does the
 * work; calls that start from an existing process use Exported on that process. Both take a
 * fallback value that the host gets when the handle is empty, and WithFactory also gives it when
 * the library has no factory. Paths arrive as UTF-8 and are converted before use. Lists of bare
 * text pointers are handed out through KeepTexts, so the host does not free them.
 */
#include <mutex>
#include <set>

#include "api/exported.h"
#include "ink/tbackground.h"
#include "process/conversion_tables.h"
#include "process/tproc.h"
#include "process/tprocfac.h"
#include "tqor/inkdatabase.h"
#include "tqor/process.h"
#include "tqor/tqor_db.h"

// The processes of a library: making, storing and asking for them.

namespace {

using ProcHandle = std::shared_ptr<TProc>;
using LibraryHandle = std::shared_ptr<TQorLibrary>;

// Runs the body on the process factory.
template <class Result, class Body>
Result WithFactory(const LibraryHandle& handle, Result otherwise, Body&& body) {
  // The factory is held in a local for the length of the body, and a library without one gives the
  // same answer as an empty handle.
  return Exported(handle, otherwise, [&](TLibrary& library) {
    const auto factory = library.GetProcFac();
    return factory ? body(*factory) : otherwise;
  });
}

// The same texts, which the program keeps until it ends.
std::vector<const char*> KeepTexts(const std::vector<std::string>& texts) {
  // The set is shared by all callers, so looking up and inserting happen under one lock.
  static std::mutex mutex;
  static auto& kept = *new std::set<std::string>;  // outlives whatever a host still does while it ends
  const std::scoped_lock lock(mutex);
  std::vector<const char*> pointers;
  // A text that is already kept is not stored again: insert returns the existing entry, and two
  // equal texts give the same pointer. Entries of a std::set stay where they are when others are
  // added, so pointers handed out earlier remain valid. Erasing from this set would break them.
  for (const std::string& text : texts) pointers.push_back(kept.insert(text).first->c_str());
  return pointers;
}

// Shared by both forms of TQor_ProcNew. The process may end up with another name than the one
// asked for, so its actual name is written to the host's buffer.
ProcHandle NewOfInks(const LibraryHandle& library, TProcFac::Inks inks, char* buffer, int bufferSize) {
  return WithFactory(library, ProcHandle(), [&](TProcFac& f) {
    const ProcHandle proc = f.MakeProc(inks);
    // Without a process or a buffer nothing is written, and a negative size counts as 0.
    if (proc && buffer) strncpy_w0(buffer, std::max(bufferSize, 0), proc->GetName());
    return proc;
  });
}

}  // namespace

// The two forms differ in the last argument: this one chooses the overprint model and leaves
// `alwaysNew` at its default.
ProcHandle TQor_ProcNew(LibraryHandle library, const std::vector<InkHandle>& inks, int blackInk,
                        const char* name, char* buffer, int bufferSize, const TIlluminant* illuminant,
                        TQor::OverprintModel overprintModel) {
  return NewOfInks(library,
                   {.inks = inks,
                    .kInk = blackInk,
                    .name = std::string(View(name)),
                    .illuminant = illuminant,
                    .overprintModel = overprintModel},
                   buffer, bufferSize);
}

// Here the last argument is a bool that sets `alwaysNew`, while the overprint model keeps its
// default. Passing a bool or an overprint model is what selects the form, so a change of either
// type can redirect existing calls.
ProcHandle TQor_ProcNew(LibraryHandle library, const std::vector<InkHandle>& inks, int blackInk,
                        const char* name, char* buffer, int bufferSize, const TIlluminant* illuminant,
                        bool alwaysNew) {
  return NewOfInks(library,
                   {.inks = inks,
                    .kInk = blackInk,
                    .name = std::string(View(name)),
                    .illuminant = illuminant,
                    .alwaysNew = alwaysNew},
                   buffer, bufferSize);
}

// Makes a unified process on top of a named base process. The unnamed int is accepted and ignored.
ProcHandle TQor_ProcUnifiedNew(LibraryHandle library, const std::vector<InkHandle>& inks,
                               const char* baseProcess, int blackInk, const char* name,
                               const TIlluminant* illuminant, InkHandle background, int,
                               TQor::OverprintModel inkModel) {
  return WithFactory(library, ProcHandle(), [&](TProcFac& f) {
    // One object describes the background both for the base and for the unified process, so the
    // two agree on it. Without a background it is null in both places.
    const auto on = background ? std::make_shared<TWFC>(std::make_shared<TBackground>(background)) : nullptr;
    return f.MakeUnifiedProc({.inks = inks,
                              .base = f.MakeProc(f.MakeProc(View(baseProcess)), on),
                              .kInk = blackInk,
                              .name = std::string(View(name)),
                              .illuminant = illuminant,
                              .background = on,
                              .inkModel = inkModel});
  });
}

ProcHandle TQor_ProcNewForInkSet(LibraryHandle library, TQor::InkSet set) {
  return WithFactory(library, ProcHandle(), [&](TProcFac& f) { return f.MakeProcForInkSet(set); });
}

ProcHandle TQor_ProcCopyWithBackground(const ProcHandle& proc, InkHandle background) {
  return Exported(proc, ProcHandle(), [&](TProc& p) {
    // The factory comes from the library of the process itself, so the host does not pass one and
    // the copy is made in the same library.
    const auto factory = p.GetLibrary()->GetProcFac();
    if (!factory) return ProcHandle();
    const auto covers =
        background ? std::make_shared<TWFC>(std::make_shared<TBackground>(background)) : nullptr;
    return factory->MakeProc(p.shared_from_this(), covers);
  });
}

bool TQor_ProcFacDisableDBSearch(LibraryHandle library, bool disable) {
  // False is also the answer when there is no factory, so it cannot be read as the factory's own
  // reply alone.
  return WithFactory(library, false, [&](TProcFac& f) { return f.DisableDBSearch(disable); });
}

void TQor_ProcRespectInkOrder(LibraryHandle library) {
  // The 0 has no meaning; WithFactory needs a value to return, and it is dropped here.
  WithFactory(library, 0, [](TProcFac& f) {
    f.SetRespectInkOrder();
    return 0;
  });
}

ProcHandle TQor_ProcDBNew(LibraryHandle library, const char* name) {
  return WithFactory(library, ProcHandle(), [&](TProcFac& f) { return f.MakeProc(View(name)); });
}

ProcHandle TQor_ProcXYZNew(LibraryHandle library, double kelvin) {
  return WithFactory(library, ProcHandle(), [&](TProcFac& f) { return f.MakeXYZProc(kelvin); });
}

ProcHandle TQor_ProcLabNew(LibraryHandle library, double kelvin) {
  return WithFactory(library, ProcHandle(), [&](TProcFac& f) { return f.MakeLabProc(kelvin); });
}

ProcHandle TQor_ProcNewImport(LibraryHandle library, const char* path, int ifExists, const char* name,
                              std::map<std::string, std::vector<char>>* streams) {
  return WithFactory(library, ProcHandle(), [&](TProcFac& f) {
    // `ifExists` is cast without a range check, so the host must pass one of the values of
    // IfExists.
    return f.MakeProcImport(Ostrel::FromUTF8String(View(path)), static_cast<IfExists>(ifExists), View(name),
                            streams);
  });
}

ProcHandle TQor_ProcNewImportICC(LibraryHandle library, const char* path, const char* name) {
  return WithFactory(library, ProcHandle(), [&](TProcFac& f) {
    return f.ImportICCProfile(Ostrel::FromUTF8String(View(path)), View(name));
  });
}

int TQor_ProcSave(ProcHandle proc, const char* name, bool overwrite, void* context,
                  int (*progress)(void* context, float percent)) {
  TProc::Progress report;
  // The host's function and context are copied into the callback. What the function returns is
  // dropped, so a host cannot stop the saving through it. Without a function the callback stays
  // empty.
  if (progress) report = [=](int percent) { progress(context, static_cast<float>(percent)); };
  return Exported(proc, -1, [&](TProc& p) { return p.Save(View(name), overwrite, report); });
}

int TQor_ProcExport(ProcHandle proc, const char* path,
                    const std::map<std::string, std::vector<char>>& streams,
                    const std::function<void(int percent)>& progress) {
  return Exported(proc, -1,
                  [&](TProc& p) { return p.Export(Ostrel::FromUTF8String(View(path)), streams, progress); });
}

int TQor_ProcUnload(ProcHandle proc) {
  // 0 means that the process was there to unload; -1 means that the handle was empty.
  return Exported(proc, -1, [](TProc& p) {
    p.Unload();
    return 0;
  });
}

std::shared_ptr<TCgats> TQor_ProcToCgats(LibraryHandle library, ProcHandle proc, bool fourInksOnly) {
  // The library serves as a condition and nothing more: when its handle is empty the process is
  // treated as empty too.
  return Exported(library ? proc : nullptr, std::shared_ptr<TCgats>(),
                  [&](TProc& p) { return p.ToCgats(fourInksOnly); });
}

bool TQor_IsZelProcess(LibraryHandle library, const char* path) {
  // The library must be there, but the answer depends on the file alone, through a static test of
  // the factory class.
  return Exported(library, false, [&](TLibrary&) {
    return TProcFac::IsNativeProcessFile(Ostrel::FromUTF8String(View(path)));
  });
}

bool TQor_IsICCProcess(LibraryHandle library, const char* path) {
  return Exported(library, false,
                  [&](TLibrary&) { return TProcFac::IsICCProfileFile(Ostrel::FromUTF8String(View(path))); });
}

int TQor_GetProcFromInk(LibraryHandle library, const char* book, const char* ink,
                        std::vector<std::string>* names) {
  return WithFactory(names ? library : nullptr, -1, [&](TProcFac& f) {
    const auto found = f.GetProcFromInk(View(book), View(ink));
    // The names are added behind those already in the list, so a host that reuses a list for a
    // second ink gets both results together. With an empty library or a null list the call gives
    // -1.
    names->insert(names->end(), found.begin(), found.end());
    return 0;
  });
}

std::vector<const char*> TQor_GetConversionTableProcesses(LibraryHandle library, int inks, const char* book,
                                                          TQor::InkSet inkSet, bool completeOnly) {
  return WithFactory(library, std::vector<const char*>(), [&](TProcFac& f) {
    // The factory's strings are temporaries, so their texts are kept before the pointers leave;
    // the host may hold on to those pointers until the program ends.
    return KeepTexts(GetConversionTableProcesses(f, {inks, View(book), inkSet, completeOnly}));
  });
}

std::vector<const char*> TQor_GetConversionTableNames(LibraryHandle library, int inks, const char* book,
                                                      TQor::InkSet inkSet, bool completeOnly) {
  return WithFactory(library, std::vector<const char*>(), [&](TProcFac& f) {
    return KeepTexts(GetConversionTableNames(f, {inks, View(book), inkSet, completeOnly}));
  });
}

std::string TQor_ProcGetUniqueName(LibraryHandle library, const std::string& prefix) {
  return WithFactory(library, std::string(), [&](TProcFac& f) { return f.MakeUniqueName(prefix); });
}

int TQor_ProcInkCombinationIsMeasured(LibraryHandle library, const char* name, const double* device) {
  // An empty library gives 0, the same as a combination that was not measured, while a process
  // that cannot be made gives -1.
  return WithFactory(library, 0, [&](TProcFac& f) {
    const ProcHandle proc = f.MakeProc(View(name));
    if (!proc) return -1;
    // `device` must hold one value for each ink of the named process, because the span is built
    // with that length.
    return proc->InkCombinationIsMeasured({device, static_cast<std::size_t>(proc->GetNrInks())}) ? 1 : 0;
  });
}

// Builds a process header from the host's separate arguments and gives it to the factory to add.
// The checks on the ink count and the name arrays come before the library is touched.
int TQorDB_ProcAdd(LibraryHandle library, const char* name, const char* type, double white, double full,
                   int inks, int spectrumLength, const double* spectrum, const char* const* inkNames,
                   const char* const* bookNames, int blackInk, int isComplete, int isProof,
                   const TQor::ProcInfo& info) {
  // Without inks the two name arrays may be null. With inks both are needed, since the loop below
  // reads one ink name and one book name per ink.
  const bool hasNames = inks <= 0 || (inkNames && bookNames);
  if (!hasNames || inks > kMostInks) return -1;
  return WithFactory(library, -1, [&](TProcFac& f) {
    // The header starts from `info`, and the separate arguments are then written over it, so they
    // win where both set the same field.
    ProcHeader header = MakeProcHeader(info);
    header.name = View(name);
    header.type = View(type);
    header.white = white;
    header.full = full;
    for (int i = 0; i < inks; ++i)
      header.inks.push_back({std::string(View(inkNames[i])), std::string(View(bookNames[i]))});
    // A null spectrum leaves the field as it came from `info`, while a given one with a negative
    // length makes it empty.
    if (spectrum) header.spectrum.assign(spectrum, spectrum + std::max(spectrumLength, 0));
    header.kInk = blackInk;
    header.isComplete = isComplete != 0;
    header.isProof = isProof != 0;
    return f.AddProc(std::move(header));
  });
}

int TQorDB_ProcFlush(LibraryHandle library) {
  return WithFactory(library, -1, [](TProcFac& f) { return f.Flush(); });
}

int TQorDB_ProcRem(LibraryHandle library, const char* name, bool evenInUse) {
  // Turns the host's bool into the factory's named choice: false keeps a process that is in use,
  // true removes it too.
  const auto inUse = evenInUse ? TProcFac::InUse::removeToo : TProcFac::InUse::keep;
  return WithFactory(library, -1, [&](TProcFac& f) { return f.RemoveProc(View(name), inUse); });
}

int TQorDB_ProcCopy(LibraryHandle library, const char* from, const char* to, bool overwrite) {
  return WithFactory(library, -1, [&](TProcFac& f) { return f.ProcCopy(View(from), View(to), overwrite); });
}

int TQorDB_ProcGetNrs(LibraryHandle library, const char* name) {
  return WithFactory(library, 0, [&](TProcFac& f) { return f.GetNrs(View(name)); });
}

std::vector<TQor::InkInfo> TQorDB_ProcInkInfo(LibraryHandle library, const char* name) {
  return WithFactory(library, std::vector<TQor::InkInfo>(),
                     [&](TProcFac& f) { return f.GetProcInfo(View(name)); });
}

std::string TQorDB_ProcGetType(LibraryHandle library, const char* name) {
  return WithFactory(library, std::string(), [&](TProcFac& f) { return f.GetType(View(name)); });
}

std::string TQorDB_ProcGetPath(LibraryHandle library, const char* name) {
  return WithFactory(library, std::string(), [&](TProcFac& f) {
    // An unknown process gives an empty text, and so does an empty library, so the two cannot be
    // told apart by the host.
    const ProcHandle proc = f.FindProc(View(name));
    return proc ? Ostrel::ToUTF8String(proc->GetHeader().sourcePath) : std::string();
  });
}

std::vector<std::string> TQorDB_ProcScan(LibraryHandle library, const char* type) {
  // The type is the one criterion set here; the others keep their defaults.
  return WithFactory(library, std::vector<std::string>(),
                     [&](TProcFac& f) { return f.ScanProcesses({.type = std::string(View(type))}); });
}
