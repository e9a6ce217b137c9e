#pragma once

#include <memory>

#include "tqor/export.h"

class TCleanColorsSettings;

// Which colours a device link prints with their own inks alone: inks by themselves, the primaries, and pairs
// of them, the secondaries. Inks are told by their number: 0 to 3 for cyan, magenta, yellow and black, and on
// for further ones. An ink that the source lacks, or that the link doesn't print, has no clean colours.
// Without settings nothing happens and all answers are 0.
//
// To keep black pure, as in text, set BlackGeneration::SamePure (TQor_ColTransfSetBlackGeneration) rather
// than black as a clean colour. Traces of other inks in a nearly pure black, as at the edges of scanned text,
// then stay traces. Clean colours are for the others: pure cyan, magenta and yellow.
TQOR_EXPORT std::shared_ptr<TCleanColorsSettings> TQor_CleanColorsSettingsNew();
TQOR_EXPORT void TQor_CleanColorsSettingsAddPrimary(std::shared_ptr<TCleanColorsSettings> settings, int ink);
TQOR_EXPORT void TQor_CleanColorsSettingsAddSecondary(std::shared_ptr<TCleanColorsSettings> settings,
                                                      int first, int second);

TQOR_EXPORT int TQor_CleanColorsGetNrPrimaries(std::shared_ptr<const TCleanColorsSettings> settings);
TQOR_EXPORT int TQor_CleanColorsGetNrSecondaries(std::shared_ptr<const TCleanColorsSettings> settings);
// In rising order; 0 for an index beyond the last.
TQOR_EXPORT void TQor_CleanColorsGetPrimary(std::shared_ptr<const TCleanColorsSettings> settings, int index,
                                            int* ink);
TQOR_EXPORT void TQor_CleanColorsGetSecondary(std::shared_ptr<const TCleanColorsSettings> settings, int index,
                                              int* first, int* second);
