#pragma once

#include <memory>

#include "tqor/export.h"

// What is changed of an ink in a colour strategy: the colour of some of its tints, and its opacity.

struct TInkModification;

// For each of `count` percentages a difference in L*, in a* and in b*: `differences` are these three rows. An
// opacity below 0 leaves the ink's own. Null without a name of the ink or its book, and without percentages;
// these run from 0 to 100.
TQOR_EXPORT std::shared_ptr<TInkModification> TQor_InkModificationNew(const char* book, const char* ink,
                                                                      int count, const double* percentages,
                                                                      const double* const* differences,
                                                                      double opacity);

// Whatever is asked of no modification gives the value in brackets. Names live as long as the modification.
TQOR_EXPORT const char* TQor_InkModificationGetBookName(
    std::shared_ptr<const TInkModification> modification);  // (null)
TQOR_EXPORT const char* TQor_InkModificationGetInkName(
    std::shared_ptr<const TInkModification> modification);  // (null)
TQOR_EXPORT int TQor_InkModificationGetNumberOfPercentages(
    std::shared_ptr<const TInkModification> modification);  // (-1)
// 0 for an index or a row that there is not.
TQOR_EXPORT double TQor_InkModificationGetPercentage(std::shared_ptr<const TInkModification> modification,
                                                     int index);  // (0)
TQOR_EXPORT double TQor_InkModificationGetModification(std::shared_ptr<const TInkModification> modification,
                                                       int index, int row);  // (0)
// -1 for the ink's own.
TQOR_EXPORT double TQor_InkModificationGetOpacity(
    std::shared_ptr<const TInkModification> modification);  // (-1)
