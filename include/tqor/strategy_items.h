#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "tqor/export.h"
#include "tqor/strategy_options.h"

// Inks that a colour strategy prints in a way of their own, each with an item in a list. Inks of the source
// process can only be kept in the output or left out of a proof: other options change nothing of them. When
// another process becomes the source, its inks lose the items that they have.
//
// Items are told by their index, which begins with 0. Whatever is asked of an empty strategy, or for an index
// that there is not, gives the value in brackets, and empties texts that were to be filled. Functions that
// answer an int answer 0 when done and -1 when not, unless told otherwise; TQor_ColTransfGetError can tell
// why. Buffers for names hold 256 bytes.
//
// Values are percents of ink: one for each ink of the destination, and behind these one for each extra output
// ink that takes part in them. A measured Lab is that of the printed ink; the adjusted target is the colour
// to aim at with the option RefinedOnThePress. All three may be null.

class TColTransf;

// ---- the list ----

// At that position; -1 adds it at the end. Here the values are device values, 1.0 for no ink and 0.0 for
// solid. An option that the strategy does not offer leaves the choice to it, and a warning tells when values
// are dropped with it. -1 for an ink that has an item, and without values for custom or refined ones, or for
// an ink that there is not: neither in its book, nor made for a job by TIDB_GetColorInk. An item stays when
// its ink leaves the book. Files hold inks with a channel of their own last.
// In Orlend and Digital strategies tints become a share of the solid: half tones of matched inks change.
TQOR_EXPORT int TQor_ColTransfAdvItemAdd(std::shared_ptr<TColTransf> strategy, int position, const char* ink,
                                         const char* book,
                                         TQor::ColTransfInkOption option = TQor::ColTransfInkOption::Default,
                                         int count = 0, const double* values = nullptr,
                                         const double* measuredLab = nullptr,
                                         const double* adjustedTargetLab = nullptr);
// The option is a position in the item's own list; -1 leaves the choice to the strategy. Names that are null
// stay. Options that need values get them from the strategy where the caller has none: until he tells some,
// the ink prints as before. In Classic strategies, tints are then a share of the values.
TQOR_EXPORT int TQor_ColTransfAdvItemChange(std::shared_ptr<TColTransf> strategy, int index, const char* ink,
                                            const char* book, int option = -1, int count = 0,
                                            const double* values = nullptr,
                                            const double* measuredLab = nullptr,
                                            const double* adjustedTargetLab = nullptr);
TQOR_EXPORT int TQor_ColTransfAdvItemDelete(std::shared_ptr<TColTransf> strategy,
                                            int index);  // 0, too, for an unknown one
TQOR_EXPORT int TQor_ColTransfAdvItemMove(std::shared_ptr<TColTransf> strategy, int index, int newIndex);
TQOR_EXPORT int TQor_ColTransfAdvItemGetCount(std::shared_ptr<TColTransf> strategy);  // (0)
TQOR_EXPORT int TQor_ColTransfAdvItemGetInkIndex(std::shared_ptr<TColTransf> strategy, const char* ink,
                                                 const char* book);  // (-1)
// A text file with a line for each item.
TQOR_EXPORT int TQor_ColTransfAdvItemExport(std::shared_ptr<TColTransf> strategy, const char* path);

// ---- one item ----

TQOR_EXPORT int TQor_ColTransfAdvItemGetInkName(std::shared_ptr<TColTransf> strategy, int index, char* ink);
TQOR_EXPORT int TQor_ColTransfAdvItemGetBookName(std::shared_ptr<TColTransf> strategy, int index, char* book);
TQOR_EXPORT std::string TQor_ColTransfAdvItemGetDescription(std::shared_ptr<TColTransf> strategy,
                                                            int index);  // ("")
TQOR_EXPORT bool TQor_ColTransfAdvItemSetDescription(std::shared_ptr<TColTransf> strategy, int index,
                                                     const char* description);  // (false)

TQOR_EXPORT TQor::ColTransfInkOption TQor_ColTransfAdvItemGetOption(std::shared_ptr<TColTransf> strategy,
                                                                    int index);  // (Default)
// The same as people see it: a position in the item's list, which begins with the conversion tables of the
// ink's book (-1 for an empty strategy, else 0).
TQOR_EXPORT int TQor_ColTransfAdvItemGetOptionGUI(std::shared_ptr<TColTransf> strategy, int index);
TQOR_EXPORT std::vector<std::string> TQor_ColTransfAdvItemGetOptionList(std::shared_ptr<TColTransf> strategy,
                                                                        int index);  // (empty)
// Where an option stands in that list; -1 when the strategy does not offer it (-1).
TQOR_EXPORT int TQor_ColTransfAdvItemMapOption(std::shared_ptr<TColTransf> strategy, int index,
                                               TQor::ColTransfInkOption option);
// 1 when a conversion table tells the values, else 0 (-1).
TQOR_EXPORT int TQor_ColtransfAdvItemUseConversionTableValues(std::shared_ptr<TColTransf> strategy,
                                                              int index);

// What the ink is printed with; zeros for options without values.
TQOR_EXPORT int TQor_ColTransfAdvItemGetValues(std::shared_ptr<TColTransf> strategy, int index,
                                               double* values);
// -1 also for an item without one.
TQOR_EXPORT int TQor_ColTransfAdvItemGetMeasuredLab(std::shared_ptr<TColTransf> strategy, int index,
                                                    double* lab);
TQOR_EXPORT int TQor_ColTransfAdvItemGetAdjustedTargetLab(std::shared_ptr<TColTransf> strategy, int index,
                                                          double* lab);
// When the strategy last converted it: milliseconds since 1970, or -1 (-1).
TQOR_EXPORT std::int64_t TQor_ColTransfAdvItemGetLastModifiedDate(std::shared_ptr<TColTransf> strategy,
                                                                  int index);

// ---- converting anew, as if the inks were added now ----

// Values that the strategy has found itself follow their ink, the press and all settings without this, and so
// do options that it has chosen. What was told stays as it is, and so does what files of older engines tell:
// these functions convert that, too, and let the strategy choose the option anew.
//
// The level tells which of them. `progress`, unless it is null, is told how many are done; its answer does
// not matter.
TQOR_EXPORT void TQor_ColTransfAdvItemUpdate(std::shared_ptr<TColTransf> strategy,
                                             const std::vector<int>& indices,
                                             TQor::ColTransfRecalculateAdvItem level,
                                             int (*progress)(void* context, int total, int done) = nullptr,
                                             void* context = nullptr);
TQOR_EXPORT void TQor_ColTransfAdvItemUpdateAll(std::shared_ptr<TColTransf> strategy,
                                                TQor::ColTransfRecalculateAdvItem level,
                                                int (*progress)(void* context, int total, int done) = nullptr,
                                                void* context = nullptr);

// ---- values ----

// Whether the strategy would find about the same device values for the colour that these print, one for each
// ink of the destination (false).
TQOR_EXPORT bool TQor_ColTransfValidateCustomValues(std::shared_ptr<TColTransf> strategy,
                                                    const double* values);
// Extra output inks, by their number, that take part in the values of items. Adding answers the place of the
// ink among the values.
TQOR_EXPORT int TQor_ColTransfAddExtraOutputInkToCustomValues(std::shared_ptr<TColTransf> strategy, int ink);
TQOR_EXPORT int TQor_ColTransfRemoveExtraOutputInkFromCustomValues(std::shared_ptr<TColTransf> strategy,
                                                                   int ink);
// How many there are, and unless `inks` is null the number of each, in the order of their values. The flag
// leaves out those that the prepared job does not print: their places stay as they were, so there must be
// room for all (0).
TQOR_EXPORT int TQor_ColTransfGetExtraOutputInksForCustomValues(std::shared_ptr<TColTransf> strategy,
                                                                bool onlyPrinted, int* inks);

// ---- special ink books, "pms1000c" and "goec" ----

// How their inks are converted that have no item: by one of the book's conversion tables, or by the profile
// of the destination (OutputProfile, as for other books).
TQOR_EXPORT TQor::ColTransfPantoneOption TQor_ColTransfGetForPantone(std::shared_ptr<TColTransf> strategy,
                                                                     const char* book);
// The same as a position among the options, which can be chosen (0).
TQOR_EXPORT int TQor_ColTransfGetForPantoneGUI(std::shared_ptr<TColTransf> strategy, const char* book);
TQOR_EXPORT void TQor_ColTransfSetForPantone(std::shared_ptr<TColTransf> strategy, int option,
                                             const char* book);
// The names of the options, which stay good until somebody asks again (null). The count may be null.
TQOR_EXPORT const char* const* TQor_ColTransfGetForPantoneOptions(std::shared_ptr<TColTransf> strategy,
                                                                  int* count, const char* book);
