#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "tqor/devicelink.h"
#include "tqor/inkinfo.h"
#include "tqor/kinds.h"
#include "tqor/library.h"
#include "tqor/procinfo.h"

namespace TQor {

// Who uses a resource. Links and their products stand side by side.
struct ProcReferences {
  std::vector<std::string> strategies{}, procLinks{}, products{};
  std::vector<std::string> inkBooks{};  // with inks that are given by its amounts
};

}  // namespace TQor

// What a library knows of its processes by name, and the index that lists them. For an empty library or an
// unknown name the answer is in brackets; functions that answer an int answer 0 when done and -1 when not.

// Registers a process that is still to be measured, or whose file the host writes itself. `white` and `full`
// are what people see for no ink and for a solid. TQorDB_ProcFlush writes the index.
TQOR_EXPORT int TQorDB_ProcAdd(std::shared_ptr<TQorLibrary> library, const char* name, const char* type,
                               double white, double full, int inks, int spectrumLength,
                               const double* spectrum, const char* const* inkNames,
                               const char* const* bookNames, int blackInk, int isComplete, int isProof,
                               const TQor::ProcInfo& info);
TQOR_EXPORT int TQorDB_ProcFlush(std::shared_ptr<TQorLibrary> library);
// With its files. -2 when somebody holds it, or a strategy or an ink book needs it, unless it goes all the
// same: then what is held lives on.
TQOR_EXPORT int TQorDB_ProcRem(std::shared_ptr<TQorLibrary> library, const char* name,
                               bool evenInUse = false);
TQOR_EXPORT int TQorDB_ProcCopy(std::shared_ptr<TQorLibrary> library, const char* from, const char* to,
                                bool overwrite = false);

TQOR_EXPORT int TQorDB_ProcGetNrs(std::shared_ptr<TQorLibrary> library, const char* name);  // its inks (0)
TQOR_EXPORT std::vector<TQor::InkInfo> TQorDB_ProcInkInfo(std::shared_ptr<TQorLibrary> library,
                                                          const char* name);                         // (none)
TQOR_EXPORT std::string TQorDB_ProcGetType(std::shared_ptr<TQorLibrary> library, const char* name);  // ("")
// The file that the process was listed from, for an ICC profile its folder ("").
TQOR_EXPORT std::string TQorDB_ProcGetPath(std::shared_ptr<TQorLibrary> library, const char* name);
// The file of an ICC profile of the process, whatever kind it is. Where it has none of its own, one is
// computed when it is first asked for, and again when the process has changed ("").
TQOR_EXPORT std::string TQorDB_ProcGetCachedICCProcName(std::shared_ptr<TQorLibrary> library,
                                                        const char* name);

// The names of all processes of a type, such as "print"; of every type when it is empty.
TQOR_EXPORT std::vector<std::string> TQorDB_ProcScan(std::shared_ptr<TQorLibrary> library, const char* type);
// Whether a strategy, device link or ink book uses the process. Their names are added to the references,
// unless that is null (false).
TQOR_EXPORT bool TQorDB_ProcIsReferenced(std::shared_ptr<TQorLibrary> library, const char* name,
                                         TQor::ProcReferences* references);

// The same for its device links, by product and name.

// Links with these settings. Letter case counts here. Empty texts, None and null stand for any.
TQOR_EXPORT std::vector<std::shared_ptr<TProcLink>> TQorDB_ProcLinkList(
    std::shared_ptr<TQorLibrary> library, const char* product, const char* source, const char* destination,
    TQor::BlackGeneration blackMap, TQor::RenderingIntent intent, bool onlyStored,
    const TIlluminant* illuminant);
// Into the same product when the new one is empty. A file that is there already stays, and the answer is -1.
TQOR_EXPORT int TQorDB_ProcLinkCopy(std::shared_ptr<TQorLibrary> library, const char* product,
                                    const char* name, const char* newName, const char* newProduct);
// Into an archive, with its tables, refinement and preset, for another library that has its processes. The
// word tells the kind of the archive, and the error why it failed.
TQOR_EXPORT int TQorDB_ProcLinkExport(std::shared_ptr<TQorLibrary> library, const char* product,
                                      const char* name, const char* archive, const char* kind,
                                      std::string* error);
// From an archive of that kind, under a name of its own: a link of that name makes room, but for a
// strategy's own. It prints for the processes that the library has: when these are others than at home, the
// error names them, and the answer is 0.
TQOR_EXPORT int TQorDB_ProcLinkImport(std::shared_ptr<TQorLibrary> library, const char* archive,
                                      const char* name, const char* kind, std::string* error);
// With its file; -2 when a strategy uses it. Whoever holds the link goes on with it.
TQOR_EXPORT int TQorDB_ProcLinkRemove(std::shared_ptr<TQorLibrary> library, const char* product,
                                      const char* name);
// Makes its tables anew, from the processes that have the names by now (false).
TQOR_EXPORT bool TQorDB_ProcLinkRecalculate(std::shared_ptr<TQorLibrary> library, const char* product,
                                            const char* name);
// By others with the same content; false when they are not (false).
TQOR_EXPORT bool TQorDB_ProcLinkReplaceProcesses(std::shared_ptr<TQorLibrary> library, const char* product,
                                                 const char* name, std::shared_ptr<TProc> source,
                                                 std::shared_ptr<TProc> destination);

// Either text may be null; both are emptied when the answer is -1.
TQOR_EXPORT int TQorDB_ProcLinkGetProcNames(std::shared_ptr<TQorLibrary> library, const char* product,
                                            const char* name, std::string* source, std::string* destination);
TQOR_EXPORT std::string TQorDB_ProcLinkGetIlluminant(std::shared_ptr<TQorLibrary> library,
                                                     const char* product, const char* name);  // ("")
TQOR_EXPORT TQor::RenderingIntent TQorDB_ProcLinkGetCMatch(std::shared_ptr<TQorLibrary> library,
                                                           const char* product,
                                                           const char* name);  // (Relative)
TQOR_EXPORT TQor::BlackGeneration TQorDB_ProcLinkGetBlackMap(std::shared_ptr<TQorLibrary> library,
                                                             const char* product,
                                                             const char* name);  // (Separation)
TQOR_EXPORT TQor::CmykPolicy TQorDB_ProcLinkGetCMYKPolicy(std::shared_ptr<TQorLibrary> library,
                                                          const char* product, const char* name);  // (Off)
TQOR_EXPORT TQor::GamutMapping TQorDB_ProcLinkGetGamutMappingTechnique(std::shared_ptr<TQorLibrary> library,
                                                                       const char* product,
                                                                       const char* name);  // (Default)
TQOR_EXPORT std::shared_ptr<const TProcLinkGCRPar> TQorDB_ProcLinkGetGCRParam(
    std::shared_ptr<TQorLibrary> library, const char* product, const char* name);  // (null)
TQOR_EXPORT bool TQorDB_ProcLinkGetBlackPointCompensation(std::shared_ptr<TQorLibrary> library,
                                                          const char* product, const char* name);  // (false)
TQOR_EXPORT bool TQorDB_ProcLinkGetUseB2A(std::shared_ptr<TQorLibrary> library, const char* product,
                                          const char* name);  // (false)
// Whether single colours go through the tables, too: not 0 (0). 1 when there is no such link.
TQOR_EXPORT int TQorDB_ProcLinkGetUCPL(std::shared_ptr<TQorLibrary> library, const char* product,
                                       const char* name);
TQOR_EXPORT int TQorDB_ProcLinkSetUCPL(std::shared_ptr<TQorLibrary> library, const char* product,
                                       const char* name, int ucpl);

// Whether a device link has the black-generation set of that name: 1 or 0 (0).
TQOR_EXPORT int TQorDB_ProcLinkGCRParIsReferenced(std::shared_ptr<TQorLibrary> library, const char* set);

// The same for its colour strategies.

TQOR_EXPORT TQor::ColTransfType TQorDB_ColTransfGetType(std::shared_ptr<TQorLibrary> library,
                                                        const char* name);  // (Unknown)
TQOR_EXPORT bool TQorDB_ColTransfGetIsWriteProtected(std::shared_ptr<TQorLibrary> library,
                                                     const char* name);  // (false)
// Of its file, in seconds since 1970 (-1).
TQOR_EXPORT std::int64_t TQorDB_ColTransfGetLastModificationDate(std::shared_ptr<TQorLibrary> library,
                                                                 const char* name);
// The first build of the engine that can read it (-1).
TQOR_EXPORT int TQorDB_ColTransfGetRequiredEngineVersion(std::shared_ptr<TQorLibrary> library,
                                                         const char* name);
// With its file and the device link that is stored for it alone. -1 when somebody holds it.
TQOR_EXPORT int TQorDB_ColTransfRemove(std::shared_ptr<TQorLibrary> library, const char* name);

// Names of strategies. Those that have errors are left out, except in the second list.

// Between these processes, for an engine of that build. Inks are those of the destination, without the ones
// that converted colours leave free unless the flag is set. 0, Unknown and empty texts stand for any, here
// and in the next ones. Here and in the next one the last flag leaves out those with integrity issues, which
// TQor_ColTransfHasIntegrityIssues explains.
TQOR_EXPORT std::vector<std::string> TQorDB_ColTransfList(std::shared_ptr<TQorLibrary> library, int inks,
                                                          bool countsMcInks, const char* source,
                                                          const char* destination, int engineVersion,
                                                          TQor::ColTransfType type, TQor::InkSet inkSet,
                                                          bool excludeIntegrityIssues = false);
TQOR_EXPORT std::vector<std::string> TQorDB_ColTransfListAll(std::shared_ptr<TQorLibrary> library,
                                                             TQor::ColTransfType type,
                                                             bool excludeIntegrityIssues = false);
TQOR_EXPORT std::vector<std::string> TQorDB_ColTransfListAllWithIntegrityIssues(
    std::shared_ptr<TQorLibrary> library, TQor::ColTransfType type);
// Those that convert from or to a process, or to it.
TQOR_EXPORT std::vector<std::string> TQorDB_ColTransfListForProfile(std::shared_ptr<TQorLibrary> library,
                                                                    const char* process);
TQOR_EXPORT std::vector<std::string> TQorDB_ColTransfListForDstProcess(std::shared_ptr<TQorLibrary> library,
                                                                       const char* process);
// Those with a device link, a black-generation set, a dot-gain curve or a refinement of device links.
TQOR_EXPORT std::vector<std::string> TQorDB_ColTransfListForPL(std::shared_ptr<TQorLibrary> library,
                                                               const char* product, const char* link);
TQOR_EXPORT std::vector<std::string> TQorDB_ColTransfListForGCRPar(std::shared_ptr<TQorLibrary> library,
                                                                   const char* set);
TQOR_EXPORT std::vector<std::string> TQorDB_ColTransfListForDGC(std::shared_ptr<TQorLibrary> library,
                                                                const char* curve);
TQOR_EXPORT bool TQorDB_ColTransfProcLinkRefinementFileIsReferenced(std::shared_ptr<TQorLibrary> library,
                                                                    const char* refinement);  // (false)
// Those with an ink, also as one of their processes; or that name the ink, or inks of a book, themselves.
TQOR_EXPORT std::vector<std::string> TQorDB_ColTransfListForInk(std::shared_ptr<TQorLibrary> library,
                                                                const TQor::InkInfo& ink);
TQOR_EXPORT std::vector<std::string> TQorDB_ColTransfListForReferencedInk(
    std::shared_ptr<TQorLibrary> library, const char* ink, const char* book);
TQOR_EXPORT std::vector<std::string> TQorDB_ColTransfListForInkBook(std::shared_ptr<TQorLibrary> library,
                                                                    const char* book);
