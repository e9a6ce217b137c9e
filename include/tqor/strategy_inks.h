#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "tqor/export.h"
#include "tqor/inkinfo.h"
#include "tqor/inkset.h"
#include "tqor/strategy_options.h"

// The inks of a colour strategy: which ones it prints, which it prints in place of those of a job, and how it
// converts a single one.
//
// Whatever is asked of an empty strategy gives the value in brackets, and empties texts that were to be
// filled. Functions that answer an int answer 0 when done and -1 when not, unless told otherwise. Buffers for
// names hold 256 bytes. Lists that come back as a reference belong to the strategy and stay good until it
// changes.

class TCleanColorsSettings;
class TColTransf;
class TInk;
struct TInkModification;
struct TStabilizePar;

// ---- output channels ----

// Those of the job that is prepared; without one, as many as there can be (0).
TQOR_EXPORT int TQor_ColTransfGetNumberOfOutputInks(std::shared_ptr<TColTransf> strategy);
// Their inks. Those of the destination that the job does not use can be left out, and those that converted
// colours leave free (empty).
TQOR_EXPORT std::vector<TQor::InkInfo> TQor_ColTransfGetNamesOfOutputInks(
    std::shared_ptr<TColTransf> strategy, bool onlyUsed = false, bool withoutInksForMC = false);
TQOR_EXPORT int TQor_ColTransfGetNumberOfInksInDstProc(std::shared_ptr<TColTransf> strategy);  // (0)
TQOR_EXPORT const std::vector<TQor::InkInfo>& TQor_ColTransfGetNamesOfDstProcInks(
    std::shared_ptr<TColTransf> strategy);  // (empty)
// Inks of the destination that the job prints with more than 100 percent, by number, each with the channel
// that prints the rest (empty).
TQOR_EXPORT std::map<int, int> TQor_ColTransfGetDoubleStrikeInksInOutput(
    std::shared_ptr<TColTransf> strategy);

// Printed inks beyond those of the destination.
TQOR_EXPORT int TQor_ColTransfGetNumberOfExtraOutputInks(std::shared_ptr<TColTransf> strategy);  // (0)
TQOR_EXPORT int TQor_ColTransfGetExtraOutputInk(std::shared_ptr<TColTransf> strategy, int index, char* book,
                                                char* ink);

// Inks of the destination that converted colours leave free. A change converts inks with an option of their
// own anew, as the levels tell: those that can use an ink from now on, and those that cannot any more.
// Values that the strategy has found itself need no level. It also chooses its black anew, as for another
// press.
// `progress`, unless it is null, is told how many of them are done; its answer does not matter.
TQOR_EXPORT const std::vector<TQor::InkInfo>& TQor_ColTransfGetInksForMC(
    std::shared_ptr<TColTransf> strategy);  // (empty)
TQOR_EXPORT int TQor_ColTransfSetInksForMC(std::shared_ptr<TColTransf> strategy,
                                           const std::vector<TQor::InkInfo>& inks,
                                           TQor::ColTransfRecalculateAdvItem whenUsable,
                                           TQor::ColTransfRecalculateAdvItem whenFree,
                                           int (*progress)(void* context, int total, int done) = nullptr,
                                           void* context = nullptr);
TQOR_EXPORT void TQor_ColTransfResetInksForMC(std::shared_ptr<TColTransf> strategy,
                                              TQor::ColTransfRecalculateAdvItem whenUsable,
                                              int (*progress)(void* context, int total, int done) = nullptr,
                                              void* context = nullptr);
// The set that the other inks make. `exact` tells orange from red and violet from blue (Unknown).
TQOR_EXPORT TQor::InkSet TQor_ColTransfGetDstInkSetExcludingInksMC(std::shared_ptr<TColTransf> strategy,
                                                                   bool exact);

// ---- other inks for those of a job ----

// One ink that is printed as another one. A warning tells of one that the library lacks: no job with the
// first ink begins without. So it does of the books below, whose inks then stay what they are.
TQOR_EXPORT int TQor_ColTransfGetNumberOfInkMapping(std::shared_ptr<TColTransf> strategy);  // (0)
TQOR_EXPORT int TQor_ColTransfGetInkMapping(std::shared_ptr<TColTransf> strategy, int index,
                                            std::string* sourceBook, std::string* sourceInk,
                                            std::string* destinationBook, std::string* destinationInk);
TQOR_EXPORT int TQor_ColTransfAddInkMapping(std::shared_ptr<TColTransf> strategy, std::string sourceBook,
                                            std::string sourceInk, std::string destinationBook,
                                            std::string destinationInk);
TQOR_EXPORT int TQor_ColTransfRemoveInkMapping(std::shared_ptr<TColTransf> strategy, int index);
TQOR_EXPORT void TQor_ColTransfClearInkMapping(std::shared_ptr<TColTransf> strategy);

// The inks of a book that are printed as those of another one. An ink that this lacks is sought there by the
// name that people see, once its beginning and end are replaced. Null is a text that is not wanted, except
// for the books.
TQOR_EXPORT int TQor_ColTransfGetNumberOfInkBookMapping(std::shared_ptr<TColTransf> strategy);  // (0)
TQOR_EXPORT int TQor_ColTransfGetInkBookMapping(std::shared_ptr<TColTransf> strategy, int index,
                                                std::string* sourceBook, std::string* destinationBook,
                                                std::string* prefixFrom, std::string* prefixTo,
                                                std::string* suffixFrom, std::string* suffixTo);
TQOR_EXPORT int TQor_ColTransfAddInkBookMapping(std::shared_ptr<TColTransf> strategy, std::string sourceBook,
                                                std::string destinationBook, std::string prefixFrom,
                                                std::string prefixTo, std::string suffixFrom,
                                                std::string suffixTo);
TQOR_EXPORT int TQor_ColTransfRemoveInkBookMapping(std::shared_ptr<TColTransf> strategy, int index);
TQOR_EXPORT void TQor_ColTransfClearInkBookMapping(std::shared_ptr<TColTransf> strategy);

// The ink that a mapping leads to, or the same one (-1, with the same one).
TQOR_EXPORT int TQor_ColTransfMapInk(std::shared_ptr<TColTransf> strategy, std::string book, std::string ink,
                                     std::string* mappedBook, std::string* mappedInk);

// What is changed of the tints of an ink, once for each ink. It does not count where solids are matched.
// Modifications that come back are copies.
TQOR_EXPORT int TQor_ColTransfGetNumberOfInkModification(std::shared_ptr<TColTransf> strategy);  // (0)
TQOR_EXPORT std::shared_ptr<TInkModification> TQor_ColTransfGetInkModification(
    std::shared_ptr<TColTransf> strategy, int index);  // (empty, as for an index beyond the last)
TQOR_EXPORT int TQor_ColTransfSetInkModification(std::shared_ptr<TColTransf> strategy,
                                                 std::shared_ptr<const TInkModification> modification);
TQOR_EXPORT int TQor_ColTransfRemoveInkModification(std::shared_ptr<TColTransf> strategy, const char* book,
                                                    const char* ink);
TQOR_EXPORT int TQor_ColTransfClearInkModification(std::shared_ptr<TColTransf> strategy);
// The ink as the strategy changes it, or the ink itself (the ink). Empty when it cannot be made.
TQOR_EXPORT std::shared_ptr<TInk> TQor_ColTransfModifyInk(std::shared_ptr<TColTransf> strategy,
                                                          std::shared_ptr<TInk> ink);

// ---- single inks ----

// All inks that the strategy names (empty).
TQOR_EXPORT std::set<TQor::InkInfo> TQor_ColTransfGetReferencedInks(std::shared_ptr<TColTransf> strategy);
// 1 for an ink of the source process, else 0 (0).
TQOR_EXPORT int TQor_ColTransfInkIsProcessInk(std::shared_ptr<TColTransf> strategy, const char* book,
                                              const char* ink);
// The colour that the ink is to have in the end.
TQOR_EXPORT int TQor_ColTransfGetReferenceLab(std::shared_ptr<TColTransf> strategy, std::shared_ptr<TInk> ink,
                                              double* lab);

// What prints the ink: a device value for each ink of the destination, 1.0 for no ink and 0.0 for solid. The
// first two answer how many there are.
//
// By the profile of the destination, as Classic strategies and Proofs print solids that they match, with the
// inks of the mask; an empty one is that of the strategy.
TQOR_EXPORT int TQor_ColtransfGetQorConversion(std::shared_ptr<TColTransf> strategy,
                                               std::shared_ptr<TInk> ink, double* values,
                                               const std::vector<bool>& inkMask = {});
// By its colour, as Orlend and Digital strategies print solids that they match. `isStabilized`, unless it is
// null, tells whether the values were made stable: 1 or 0. It is always 0 where
// TQor_ColTransfSetUseStabilizeColorBuilds was given an even number.
TQOR_EXPORT int TQor_ColtransfGetColorimetricConversion(std::shared_ptr<TColTransf> strategy,
                                                        std::shared_ptr<TInk> ink, double* values,
                                                        int* isStabilized = nullptr);
// As a proof shows it: -1 for other strategies, except Digital ones with a black preset.
TQOR_EXPORT int TQor_ColtransfGetProofConversion(std::shared_ptr<TColTransf> strategy,
                                                 std::shared_ptr<TInk> ink, double* values);
// Through the device link that process and spot inks share.
TQOR_EXPORT int TQor_ColtransfGetUnifiedConversion(std::shared_ptr<TColTransf> strategy,
                                                   std::shared_ptr<TInk> ink, double* values);

// ---- colour builds that print alike from run to run, and clean colours ----

// Sets that come back are copies.
TQOR_EXPORT std::shared_ptr<TStabilizePar> TQor_ColTransfGetStabilizePar(
    std::shared_ptr<TColTransf> strategy);  // (empty)
TQOR_EXPORT int TQor_ColTransfSetStabilizePar(std::shared_ptr<TColTransf> strategy,
                                              std::shared_ptr<const TStabilizePar> par);
// Whether they are used: 0 for no. Jobs print them where TQor_ColTransfSetDifferenceFunction counts.
TQOR_EXPORT int TQor_ColTransfGetUseStabilizeColorBuilds(std::shared_ptr<TColTransf> strategy);  // (0)
TQOR_EXPORT int TQor_ColTransfSetUseStabilizeColorBuilds(std::shared_ptr<TColTransf> strategy, int use);
// The flags for the functions of stabilize.h (0).
TQOR_EXPORT int TQor_ColTransfGetRefineColorBuildFlags(std::shared_ptr<TColTransf> strategy);

TQOR_EXPORT std::shared_ptr<TCleanColorsSettings> TQor_ColTransfGetCleanColorSettings(
    std::shared_ptr<TColTransf> strategy);  // (empty)
// 1 without settings. A warning tells of clean colours with an ink that the source lacks, or that converted
// colours don't print on the destination: these change nothing.
TQOR_EXPORT int TQor_ColTransfSetCleanColorsSettings(std::shared_ptr<TColTransf> strategy,
                                                     std::shared_ptr<const TCleanColorsSettings> settings);
// 1 when there are any, else 0 (0).
TQOR_EXPORT int TQor_ColTransfGetUseCleanColorBuilds(std::shared_ptr<TColTransf> strategy);
