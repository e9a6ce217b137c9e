#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "tqor/inkdatabase.h"
#include "tqor/inkset.h"
#include "tqor/library.h"
#include "tqor/process.h"
#include "tqor/rendering.h"
#include "tqor/strategy_jobs.h"
#include "tqor/strategy_options.h"

// For hosts that call the engine from many threads and want one call at a time. Each function does what the
// one without MORVA in its name does, described in its own header, and waits until no other thread is in one
// of these functions; those of ink limitations (TQorILMORVA) wait for each other alone. While a progress
// function runs, it is the turn of others.
//
// A call from within a progress function would wait for itself: it throws a std::system_error instead, the
// error std::errc::resource_deadlock_would_occur. Other calls of the engine don't wait, so that a host that
// mixes both on one object has to keep them apart itself.

class TInkLimit;
class TProcRefinement;

// The library of that root, which stays open until TQorMORVA_Finalize. It takes over what other programs have
// changed. When the host still holds the library that it got before, that one stays as it is, and the root is
// opened anew; so it is after 12 hours, with another curve root, and at each call when TQOR_ALWAYS_REFRESH is
// set to 1 in the environment.
TQOR_EXPORT std::shared_ptr<TQorLibrary> TQorMORVA_InitQorRootDirSpec(const std::string& root,
                                                                      const std::string& curveRoot,
                                                                      TQor::InitError* error);
// Lets go of these libraries. Those that the host holds stay good.
TQOR_EXPORT void TQorMORVA_Finalize();

// ---- processes ----

TQOR_EXPORT TQor::RenderingIntent TQorMORVA_MatchName2MatchId(const char* name);
TQOR_EXPORT int TQorDBMORVA_ProcGetNrs(std::shared_ptr<TQorLibrary> library, const char* name);
TQOR_EXPORT std::vector<TQor::InkInfo> TQorDBMORVA_ProcInkInfo(std::shared_ptr<TQorLibrary> library,
                                                               const char* name);
TQOR_EXPORT std::shared_ptr<TProc> TQorMORVA_ProcDBNew(std::shared_ptr<TQorLibrary> library,
                                                       const char* name);
TQOR_EXPORT int TQorMORVA_ProcGetNrInks(std::shared_ptr<const TProc> process);
// One colour, in the default light.
TQOR_EXPORT int TQorMORVA_ProcToLAB(std::shared_ptr<TProc> process, bool relative, const double* device,
                                    double* lab);
TQOR_EXPORT int TQorMORVA_ProcFromLAB(std::shared_ptr<TProc> process, bool relative, const double* lab,
                                      double* device);

// ---- strategies ----

TQOR_EXPORT std::shared_ptr<TColTransf> TQorMORVA_ColtransfNewSrcDst_Classic(
    std::shared_ptr<TQorLibrary> library, const char* product, const char* source, const char* destination,
    TQor::Resolution resolution, TQor::BlackGeneration blackGeneration, TQor::RenderingIntent intent);
TQOR_EXPORT std::shared_ptr<TColTransf> TQorMORVA_ColtransfNewSrcDst_Digital(
    std::shared_ptr<TQorLibrary> library, const char* product, const char* source, const char* destination,
    TQor::Resolution resolution, TQor::BlackGeneration blackGeneration, TQor::RenderingIntent intent);
TQOR_EXPORT std::shared_ptr<TColTransf> TQorMORVA_ColTransfDBNewCopy(std::shared_ptr<TQorLibrary> library,
                                                                     const char* name);
TQOR_EXPORT int TQorMORVA_ColTransfAdvItemAdd(std::shared_ptr<TColTransf> strategy, int position,
                                              const char* ink, const char* book,
                                              TQor::ColTransfInkOption option, int count,
                                              const double* values, const double* measuredLab);
TQOR_EXPORT std::string TQorMORVA_ColTransfGetError(std::shared_ptr<const TColTransf> strategy,
                                                    bool* isWarning);
TQOR_EXPORT int TQorMORVA_ColTransfGetSrcDstProfileNames(std::shared_ptr<TColTransf> strategy,
                                                         const char** source, const char** destination);
TQOR_EXPORT int TQorMORVA_ColTransfGetNumberOfOutputInks(std::shared_ptr<TColTransf> strategy);
TQOR_EXPORT std::vector<TQor::InkInfo> TQorMORVA_ColTransfGetNamesOfOutputInks(
    std::shared_ptr<TColTransf> strategy);
TQOR_EXPORT const std::vector<TQor::InkInfo>& TQorMORVA_ColTransfGetNamesOfDstProcInks(
    std::shared_ptr<TColTransf> strategy);
TQOR_EXPORT int TQorMORVA_ColTransfGetNumberOfExtraOutputInks(std::shared_ptr<TColTransf> strategy);
TQOR_EXPORT int TQorMORVA_ColTransfGetExtraOutputInk(std::shared_ptr<TColTransf> strategy, int index,
                                                     char* book, char* ink);

// ---- jobs ----

TQOR_EXPORT TQor::ColTransfNeedsConvert TQorMORVA_ColTransfNeedsConvert(
    std::shared_ptr<TColTransf> strategy, const std::vector<std::shared_ptr<TInk>>& inks,
    const std::vector<bool>& inkMask);
TQOR_EXPORT int TQorMORVA_ColTransfSampleNeedsConvert(std::shared_ptr<TColTransf> strategy,
                                                      const int* sample);
TQOR_EXPORT int TQorMORVA_ColTransfInitOutputSpace(std::shared_ptr<TColTransf> strategy,
                                                   const std::vector<std::shared_ptr<TInk>>& inks);
TQOR_EXPORT int TQorMORVA_ColTransfInitConvert(std::shared_ptr<TColTransf> strategy,
                                               const std::vector<std::shared_ptr<TInk>>& inks,
                                               const double* opacities, int inStep, int inNoInk, int inSolid,
                                               int outStep, int outNoInk, int outSolid, int isInterleaved,
                                               int count, TQorProgress progress,
                                               const std::vector<bool>& inkMask);
// With the steps of the job.
TQOR_EXPORT int TQorMORVA_ColTransfConvert(std::shared_ptr<TColTransf> strategy,
                                           const std::uint8_t* const* in, std::uint8_t* const* out,
                                           int count);
TQOR_EXPORT int TQorMORVA_ColTransfEndConvert(std::shared_ptr<TColTransf> strategy);

// ---- refinements ----

TQOR_EXPORT std::shared_ptr<TProcRefinement> TQorMORVA_ProcRefinementDBNew(
    std::shared_ptr<TQorLibrary> library, const char* name);
TQOR_EXPORT TQor::InkSet TQorMORVA_ProcRefinementGetInkSet(std::shared_ptr<TProcRefinement> refinement);
TQOR_EXPORT int TQorMORVA_ProcRefinementInitConvert(std::shared_ptr<TProcRefinement> refinement,
                                                    int zeroValue, int fullValue, int pixels);
TQOR_EXPORT int TQorMORVA_ProcRefinementConvert(std::shared_ptr<TProcRefinement> refinement,
                                                const std::uint8_t* const* in, int inStep,
                                                std::uint8_t* const* out, int outStep, int pixels);

// ---- inks ----

TQOR_EXPORT std::shared_ptr<TInk> TIDBMORVA_GetInk(std::shared_ptr<TQorLibrary> library, const char* book,
                                                   const char* ink);
TQOR_EXPORT std::shared_ptr<TInk> TIDBMORVATIDB_SearchForInk(std::shared_ptr<TQorLibrary> library,
                                                             const char* firstBook, const char* ink,
                                                             const char* const* books, int count,
                                                             char* foundBook);
TQOR_EXPORT std::shared_ptr<TInk> TIDBMORVA_GetColorInk(std::shared_ptr<TQorLibrary> library,
                                                        const char* process, const double* values,
                                                        double opacity, const char* book, const char** error);
TQOR_EXPORT int TInkMORVA_GetValue(std::shared_ptr<const TInk> ink, const char* process, double* values,
                                   int* inGamut, TQor::RenderingIntent intent);
TQOR_EXPORT int TIDBMORVA_GetNrInksInInkSet(TQor::InkSet set);
TQOR_EXPORT std::vector<TQor::InkInfo> TIDBMORVA_GetInksInInkSet(TQor::InkSet set);
TQOR_EXPORT std::string TIDBMORVA_GetInkAbbreviationsInInkSet(TQor::InkSet set);

// ---- ink books ----

TQOR_EXPORT bool TIDBMORVA_BookExists(std::shared_ptr<TQorLibrary> library, const char* book);
TQOR_EXPORT bool TIDBMORVA_BookIsLockedFromOutside(std::shared_ptr<TQorLibrary> library, const char* book);
// In resource files.
TQOR_EXPORT int TIDBMORVA_CreateInkBook(std::shared_ptr<TQorLibrary> library, const char* name,
                                        const char* guiName, int pages, int rows, int columns,
                                        TQor::InkBookType type);
TQOR_EXPORT int TIDBMORVA_AddInk(std::shared_ptr<TQorLibrary> library, const char* book, int page, int row,
                                 int column, std::shared_ptr<TInk> ink, const char* name, bool replace);
TQOR_EXPORT int TIDBMORVA_CloseBook(std::shared_ptr<TQorLibrary> library, const char* book);
TQOR_EXPORT int TIDBMORVA_ZelNameToGUINameOfBook(std::shared_ptr<TQorLibrary> library, const char* book,
                                                 char* guiName);
TQOR_EXPORT int TIDBMORVA_ZelNameToGUINameOfInk(std::shared_ptr<TQorLibrary> library, const char* book,
                                                const char* ink, char* guiName);
TQOR_EXPORT int TIDBMORVA_GUINameToZelNameOfBook(std::shared_ptr<TQorLibrary> library, const char* guiName,
                                                 char* book);
TQOR_EXPORT int TIDBMORVA_GUINameToZelNameOfInk(std::shared_ptr<TQorLibrary> library, const char* book,
                                                const char* guiName, char* ink);
TQOR_EXPORT int TIDBMORVA_PSNameToQVNameOfInk(std::shared_ptr<TQorLibrary> library, const char* separation,
                                              char* book, char* ink);

// ---- ink limitations ----

TQOR_EXPORT std::shared_ptr<TInkLimit> TQorILMORVA_InkLimitDBNew(std::shared_ptr<TQorLibrary> library,
                                                                 const char* name);
TQOR_EXPORT TQor::InkSet TQorILMORVA_InkLimitGetInkSetNumber(std::shared_ptr<const TInkLimit> limit);
TQOR_EXPORT int TQorILMORVA_GetValueForWhite(std::shared_ptr<const TInkLimit> limit, double* percent);
TQOR_EXPORT int TQorILMORVA_InkLimitInitConvertExt(std::shared_ptr<TInkLimit> limit, std::uint8_t noInkIn,
                                                   std::uint8_t fullInkIn, std::uint8_t noInkOut,
                                                   std::uint8_t fullInkOut, const int* channelOrder,
                                                   int count, int whitePlane);
TQOR_EXPORT int TQorILMORVA_InkLimitConvertExt(std::shared_ptr<const TInkLimit> limit,
                                               const std::uint8_t* const* in, int inStep,
                                               std::uint8_t* const* out, int outStep, int count, int planes);
