/*
 * Opens a library's processes, device links and strategies to a host by name, so that the host
 * need not hold the objects. A typical function turns its C strings into views, runs one query or
 * change in the matching store through WithProcesses, WithLinks or WithStrategies, and names the
 * value to return when there is no library. Functions about a single link use WithLink, or Ask
 * where the store itself has an answer for an unknown link. Nothing is kept here between calls.
 */
#include "tqor/tqor_db.h"

#include <algorithm>

#include "api/exported_strategy.h"
#include "devicelink/cached_profile.h"
#include "devicelink/link_archive.h"
#include "devicelink/tproc_link_fac.h"
#include "process/tprocfac.h"

using TQor::ColTransfType;

using Names = std::vector<std::string>;

namespace {

// Runs the body on a device link.
template <class Result, class Body>
Result WithLink(const LibraryHandle& handle, const char* product, const char* name, Result otherwise,
                Body&& body) {
  // An unknown link and a missing library both give the same fallback, so a caller cannot tell
  // them apart. The body gets the link by reference and must not keep it.
  return WithLinks(handle, otherwise, [&](TProcLinkFac& links) {
    const auto link = links.FindProcLink(View(product), View(name));
    return link ? body(*link) : otherwise;
  });
}

// Asks the store of links, which also knows what stands for an unknown one.
template <class Result>
Result Ask(const LibraryHandle& handle, const char* product, const char* name,
           Result (TProcLinkFac::*get)(std::string_view, std::string_view) const) {
  // The fallback is an argument, so it is worked out on every call, even when the library is
  // there. A getter used here must therefore work on a default TProcLinkFac with an empty product
  // and name.
  return WithLinks(handle, (TProcLinkFac().*get)({}, {}),
                   [&](TProcLinkFac& links) { return (links.*get)(View(product), View(name)); });
}

// Serves the store's queries that take one name and nothing else. An empty answer means either
// that no strategy was found or that there is no library.
Names ListFor(const LibraryHandle& library, Names (TColTransfFac::*list)(std::string_view) const,
              const char* resource) {
  return WithStrategies(library, Names(), [&](TColTransfFac& s) { return (s.*list)(View(resource)); });
}

TColTransfFac::IntegrityIssues ToIssues(bool areExcluded) {
  using enum TColTransfFac::IntegrityIssues;
  return areExcluded ? excluded : ignored;
}

}  // namespace

// ---- processes ----

int TQorDB_ProcAdd(LibraryHandle library, const char* name, const char* type, double white, double full,
                   int inks, int spectrumLength, const double* spectrum, const char* const* inkNames,
                   const char* const* bookNames, int blackInk, int isComplete, int isProof,
                   const TQor::ProcInfo& info) {
  // The name arrays matter only when there are inks: with a count of 0 or less both may be null,
  // and the loop below does not run. With 4 inks each array must hold 4 entries, as no other
  // length is passed.
  const bool hasNames = inks <= 0 || (inkNames && bookNames);
  // This must come before the loop, so that neither a missing array nor a count above kMostInks
  // gets as far as reading names.
  if (!hasNames || inks > kMostInks) return Told(-1);
  return WithProcesses(library, -1, [&](TProcFac& f) {
    // What info holds goes in first and the separate arguments after it, so an argument wins where
    // both fill the same field.
    ProcHeader header = MakeProcHeader(info);
    header.name = View(name);
    header.type = View(type);
    header.white = white;
    header.full = full;
    for (int i = 0; i < inks; ++i)
      header.inks.push_back({std::string(View(inkNames[i])), std::string(View(bookNames[i]))});
    // The length counts the numbers in the whole array, not those per ink, and just that many are
    // copied. A negative length is taken as 0, because a range that ends before its start is not
    // valid. A null spectrum leaves the header's own.
    if (spectrum) header.spectrum.assign(spectrum, spectrum + std::max(spectrumLength, 0));
    header.kInk = blackInk;
    header.isComplete = isComplete != 0;
    header.isProof = isProof != 0;
    return f.AddProc(std::move(header));
  });
}

int TQorDB_ProcFlush(LibraryHandle library) {
  return WithProcesses(library, -1, [](TProcFac& f) { return f.Flush(); });
}

int TQorDB_ProcRem(LibraryHandle library, const char* name, bool evenInUse) {
  const auto inUse = evenInUse ? TProcFac::InUse::removeToo : TProcFac::InUse::keep;
  return WithProcesses(library, -1, [&](TProcFac& f) { return f.RemoveProc(View(name), inUse); });
}

int TQorDB_ProcCopy(LibraryHandle library, const char* from, const char* to, bool overwrite) {
  return WithProcesses(library, -1, [&](TProcFac& f) { return f.ProcCopy(View(from), View(to), overwrite); });
}

int TQorDB_ProcGetNrs(LibraryHandle library, const char* name) {
  return WithProcesses(library, 0, [&](TProcFac& f) { return f.GetNrs(View(name)); });
}

std::vector<TQor::InkInfo> TQorDB_ProcInkInfo(LibraryHandle library, const char* name) {
  return WithProcesses(library, std::vector<TQor::InkInfo>(),
                       [&](TProcFac& f) { return f.GetProcInfo(View(name)); });
}

std::string TQorDB_ProcGetType(LibraryHandle library, const char* name) {
  return WithProcesses(library, std::string(), [&](TProcFac& f) { return f.GetType(View(name)); });
}

// Only looks the process up, while TQorDB_ProcGetCachedICCProcName has it made. An unknown name
// gives an empty text, and so does a process without a source path.
std::string TQorDB_ProcGetPath(LibraryHandle library, const char* name) {
  return WithProcesses(library, std::string(), [&](TProcFac& f) {
    const auto proc = f.FindProc(View(name));
    return proc ? Ostrel::ToUTF8String(proc->GetHeader().sourcePath) : std::string();
  });
}

// The cached name is derived from the process object and not from its name, hence MakeProc. An
// empty text means that there is no library or that no process came back.
std::string TQorDB_ProcGetCachedICCProcName(LibraryHandle library, const char* name) {
  return WithProcesses(library, std::string(), [&](TProcFac& f) {
    const auto proc = f.MakeProc(View(name));
    return proc ? Ostrel::ToUTF8String(GetCachedICCProcName(*proc)) : std::string();
  });
}

// The type is the only criterion set here; the others keep their defaults.
std::vector<std::string> TQorDB_ProcScan(LibraryHandle library, const char* type) {
  return WithProcesses(library, std::vector<std::string>(),
                       [&](TProcFac& f) { return f.ScanProcesses({.type = std::string(View(type))}); });
}

// Without a library the answer is false and references is not touched, so the host should not read
// it unless it was filled in beforehand.
bool TQorDB_ProcIsReferenced(LibraryHandle library, const char* name, TQor::ProcReferences* references) {
  return WithProcesses(library, false,
                       [&](TProcFac& f) { return f.IsProcReferenced(View(name), references); });
}

// ---- device links ----

std::vector<std::shared_ptr<TProcLink>> TQorDB_ProcLinkList(LibraryHandle library, const char* product,
                                                            const char* source, const char* destination,
                                                            TQor::BlackGeneration blackMap,
                                                            TQor::RenderingIntent intent, bool onlyStored,
                                                            const TIlluminant* illuminant) {
  // The texts are copied into the criteria, but the illuminant goes in as the host's own pointer,
  // so it must live until the call is over.
  return WithLinks(library, std::vector<std::shared_ptr<TProcLink>>(), [&](TProcLinkFac& links) {
    return links.ListProcLinks({.product = std::string(View(product)),
                                .source = std::string(View(source)),
                                .destination = std::string(View(destination)),
                                .blackMap = blackMap,
                                .intent = intent,
                                .illuminant = illuminant,
                                .onlyStored = onlyStored});
  });
}

// The order turns around: the existing link is given as product and name, the copy as newName and
// then newProduct. Four texts in a row compile in any order, so a mistake by the caller shows only
// at run time.
int TQorDB_ProcLinkCopy(LibraryHandle library, const char* product, const char* name, const char* newName,
                        const char* newProduct) {
  return WithLinks(library, -1, [&](TProcLinkFac& links) {
    return links.CopyProcessLink(View(product), View(name), View(newName), View(newProduct));
  });
}

int TQorDB_ProcLinkExport(LibraryHandle library, const char* product, const char* name, const char* archive,
                          const char* kind, std::string* error) {
  // Starts as the message for a missing link, so the report is ready when the lookup finds nothing
  // and ExportLink does not run. The same message goes out when there is no library. Once a link
  // is found, ExportLink is handed this text.
  std::string text = "Device link " + std::string(View(name)) + " is not found in the database.";
  const int result = WithLinks(library, -1, [&](TProcLinkFac& links) {
    // Asks for a present link, whereas WithLink uses FindProcLink, so the lookup here is not
    // simply a copy of that helper.
    const auto link = links.FindPresentLink(View(product), View(name));
    return link ? ExportLink(*link, Ostrel::FromUTF8String(View(archive)), View(kind), text) : -1;
  });
  // The host may pass null for error, so the work is done on a local text, which is moved out at
  // the end whatever the result.
  if (error) *error = std::move(text);
  return result;
}

int TQorDB_ProcLinkImport(LibraryHandle library, const char* archive, const char* name, const char* kind,
                          std::string* error) {
  std::string text;
  // ImportLink takes the library itself and not its store of links, hence Exported in place of
  // WithLinks. Without a library error becomes empty, and only the -1 tells of the failure.
  const int result = Exported(library, -1, [&](TLibrary& tree) {
    return ImportLink(tree, Ostrel::FromUTF8String(View(archive)), View(name), View(kind), text);
  });
  if (error) *error = std::move(text);
  return result;
}

int TQorDB_ProcLinkRemove(LibraryHandle library, const char* product, const char* name) {
  return WithLinks(library, -1,
                   [&](TProcLinkFac& links) { return links.DeleteProcLink(View(product), View(name)); });
}

// Recalculate reports success as 0, which becomes true here. False can also mean that there is no
// such link.
bool TQorDB_ProcLinkRecalculate(LibraryHandle library, const char* product, const char* name) {
  return WithLink(library, product, name, false, [](TProcLink& link) { return link.Recalculate() == 0; });
}

bool TQorDB_ProcLinkReplaceProcesses(LibraryHandle library, const char* product, const char* name,
                                     std::shared_ptr<TProc> source, std::shared_ptr<TProc> destination) {
  return WithLink(library, product, name, false, [&](TProcLink& link) {
    // The entry is written only after the processes were replaced, so a refused replacement writes
    // nothing. False does not tell which of the two steps failed, or whether the link was found at
    // all.
    return link.ReplaceProcesses(source, destination) && link.WriteEntry() == 0;
  });
}

int TQorDB_ProcLinkGetProcNames(LibraryHandle library, const char* product, const char* name,
                                std::string* source, std::string* destination) {
  // Both are cleared before the lookup, so after a -1 the host reads empty names and not those of
  // an earlier link. Either pointer may be null when only one name is wanted.
  for (std::string* const text : {source, destination})
    if (text) text->clear();
  return WithLink(library, product, name, -1, [&](TProcLink& link) {
    const TProcLinkPar& par = link.GetProcLinkPar();
    if (source) *source = par.source->GetName();
    if (destination) *destination = par.destination->GetName();
    return 0;
  });
}

std::string TQorDB_ProcLinkGetIlluminant(LibraryHandle library, const char* product, const char* name) {
  return WithLink(library, product, name, std::string(),
                  [](TProcLink& link) { return link.GetProcLinkPar().illuminant->GetName(); });
}

TQor::RenderingIntent TQorDB_ProcLinkGetCMatch(LibraryHandle library, const char* product, const char* name) {
  return Ask(library, product, name, &TProcLinkFac::GetCMatch);
}

TQor::BlackGeneration TQorDB_ProcLinkGetBlackMap(LibraryHandle library, const char* product,
                                                 const char* name) {
  return Ask(library, product, name, &TProcLinkFac::GetBlackMap);
}

TQor::CmykPolicy TQorDB_ProcLinkGetCMYKPolicy(LibraryHandle library, const char* product, const char* name) {
  return Ask(library, product, name, &TProcLinkFac::GetCMYKPolicy);
}

TQor::GamutMapping TQorDB_ProcLinkGetGamutMappingTechnique(LibraryHandle library, const char* product,
                                                           const char* name) {
  return Ask(library, product, name, &TProcLinkFac::GetGamutMappingTechnique);
}

std::shared_ptr<const TProcLinkGCRPar> TQorDB_ProcLinkGetGCRParam(LibraryHandle library, const char* product,
                                                                  const char* name) {
  return Ask(library, product, name, &TProcLinkFac::GetGCRParam);
}

bool TQorDB_ProcLinkGetBlackPointCompensation(LibraryHandle library, const char* product, const char* name) {
  return Ask(library, product, name, &TProcLinkFac::GetBlackPointCompensation);
}

bool TQorDB_ProcLinkGetUseB2A(LibraryHandle library, const char* product, const char* name) {
  return Ask(library, product, name, &TProcLinkFac::GetUseB2A);
}

// An unknown link gives 0, the same as a link whose value is 0.
int TQorDB_ProcLinkGetUCPL(LibraryHandle library, const char* product, const char* name) {
  return WithLink(library, product, name, 0, [](TProcLink& link) { return link.GetProcLinkPar().ucpl; });
}

// The value is set on the link first and then stored by WriteEntry, whose status is the result. An
// unknown link gives 1 and not the -1 used by other functions here, so callers should compare with
// 0 and not look for negative numbers.
int TQorDB_ProcLinkSetUCPL(LibraryHandle library, const char* product, const char* name, int ucpl) {
  return WithLink(library, product, name, 1, [&](TProcLink& link) {
    link.SetUCPL(ucpl);
    return link.WriteEntry();
  });
}

int TQorDB_ProcLinkGCRParIsReferenced(LibraryHandle library, const char* set) {
  return WithLinks(library, 0,
                   [&](TProcLinkFac& links) { return links.IsGCRParReferenced(View(set)) ? 1 : 0; });
}

// ---- strategies ----

ColTransfType TQorDB_ColTransfGetType(LibraryHandle library, const char* name) {
  return WithStrategies(library, ColTransfType::Unknown,
                        [&](TColTransfFac& s) { return s.GetType(View(name)); });
}

bool TQorDB_ColTransfGetIsWriteProtected(LibraryHandle library, const char* name) {
  return WithStrategies(library, false, [&](TColTransfFac& s) { return s.IsWriteProtected(View(name)); });
}

// The braces give the fallback the 64-bit type of the date; a plain -1 would be an int.
std::int64_t TQorDB_ColTransfGetLastModificationDate(LibraryHandle library, const char* name) {
  return WithStrategies(library, std::int64_t{-1},
                        [&](TColTransfFac& s) { return s.GetLastModificationDate(View(name)); });
}

int TQorDB_ColTransfGetRequiredEngineVersion(LibraryHandle library, const char* name) {
  return WithStrategies(library, -1,
                        [&](TColTransfFac& s) { return s.GetRequiredEngineVersion(View(name)); });
}

int TQorDB_ColTransfRemove(LibraryHandle library, const char* name) {
  return WithStrategies(library, -1, [&](TColTransfFac& s) { return s.DeleteColTransf(View(name)); });
}

// The conditions on inks, profiles, engine, type and ink set travel as one criteria object. The
// choice about integrity issues goes beside it, in the same form that ListAll takes.
Names TQorDB_ColTransfList(LibraryHandle library, int inks, bool countsMcInks, const char* source,
                           const char* destination, int engineVersion, ColTransfType type,
                           TQor::InkSet inkSet, bool excludeIntegrityIssues) {
  return WithStrategies(library, Names(), [&](TColTransfFac& s) {
    return s.List(MakeCriteria(inks, countsMcInks, source, destination, engineVersion, type, inkSet),
                  ToIssues(excludeIntegrityIssues));
  });
}

Names TQorDB_ColTransfListAll(LibraryHandle library, ColTransfType type, bool excludeIntegrityIssues) {
  return WithStrategies(library, Names(),
                        [&](TColTransfFac& s) { return s.ListAll(type, ToIssues(excludeIntegrityIssues)); });
}

Names TQorDB_ColTransfListAllWithIntegrityIssues(LibraryHandle library, ColTransfType type) {
  return WithStrategies(library, Names(),
                        [&](TColTransfFac& s) { return s.ListAllWithIntegrityIssues(type); });
}

Names TQorDB_ColTransfListForProfile(LibraryHandle library, const char* process) {
  return ListFor(library, &TColTransfFac::ListForProfile, process);
}

Names TQorDB_ColTransfListForDstProcess(LibraryHandle library, const char* process) {
  return ListFor(library, &TColTransfFac::ListForDstProcess, process);
}

// A link is known by product and name together, so this query does not fit ListFor, which passes
// on a single text.
Names TQorDB_ColTransfListForPL(LibraryHandle library, const char* product, const char* link) {
  return WithStrategies(library, Names(),
                        [&](TColTransfFac& s) { return s.ListForPL(View(product), View(link)); });
}

Names TQorDB_ColTransfListForGCRPar(LibraryHandle library, const char* set) {
  return ListFor(library, &TColTransfFac::ListForGCRPar, set);
}

Names TQorDB_ColTransfListForDGC(LibraryHandle library, const char* curve) {
  return ListFor(library, &TColTransfFac::ListForDGC, curve);
}

// Builds the whole list just to see whether it is empty. A missing library gives an empty list and
// so false, which does not prove that the file is unused.
bool TQorDB_ColTransfProcLinkRefinementFileIsReferenced(LibraryHandle library, const char* refinement) {
  return !ListFor(library, &TColTransfFac::ListForProcLinkRefinementFile, refinement).empty();
}

// Process inks count here, while TQorDB_ColTransfListForReferencedInk and
// TQorDB_ColTransfListForInkBook ask without them, so the same ink can give different lists.
Names TQorDB_ColTransfListForInk(LibraryHandle library, const TQor::InkInfo& ink) {
  return WithStrategies(library, Names(),
                        [&](TColTransfFac& s) { return s.ListForInk(ink, WithProcessInks::yes); });
}

// The host gives the ink before the book, but InkInfo takes the book first, so the two change
// places in the body. Ink A from book B is asked for as {B, A}.
Names TQorDB_ColTransfListForReferencedInk(LibraryHandle library, const char* ink, const char* book) {
  return WithStrategies(library, Names(), [&](TColTransfFac& s) {
    return s.ListForInk({book, ink}, WithProcessInks::no);
  });
}

// The store's member takes the choice about process inks as well as the book, so its signature
// does not fit ListFor.
Names TQorDB_ColTransfListForInkBook(LibraryHandle library, const char* book) {
  return WithStrategies(library, Names(),
                        [&](TColTransfFac& s) { return s.ListForInkBook(View(book), WithProcessInks::no); });
}
