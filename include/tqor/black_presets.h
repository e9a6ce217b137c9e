#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "tqor/library.h"
#include "tqor/process.h"

// Presets of black generation: strategies choose how black is made by the name of one.
//
// Of its settings three have an effect on device links, all in percent. Begin with 300, 100 and 20, which
// print about as the ready set "GCR medium" of black_generation.h:
// - The total ink coverage is the most ink on a spot, unless the link itself allows less. 0 means any amount,
//   and so do 400 and more.
// - The maximum black is the most black in colours that have more than traces of other inks.
// - The black start is the amount of grey from which black grows, straight to its maximum. It comes in
//   earlier where the other inks no longer suffice.
// A preset with the defaults of all three, 400, 100 and 30, leaves black to the press. Once one of them
// differs, black begins at the start, also at 30. The curve, the width and the flags are stored for hosts,
// and change no colour.
//
// A library holds them by name, in any letter case, each with a file of its own. All who ask for a stored one
// share it: whoever changes it sees to it that nobody uses it meanwhile. Any numbers will do. Whatever is
// asked of an empty preset or library gives the value in brackets; functions that answer an int answer 0 when
// done and -1 when not, unless told otherwise.

class TGcrBlackGenerationVeltraPreset;

namespace TQor {

enum class BlackGenerationType : std::int32_t { Preset = 1 };

}  // namespace TQor

// ---- making and finding them (an empty one) ----

// Empty for another type. Until it is saved, the preset has no name and no file.
TQOR_EXPORT std::shared_ptr<TGcrBlackGenerationVeltraPreset> TQor_BlackGenerationPresetNew(
    std::shared_ptr<TQorLibrary> library, TQor::BlackGenerationType type, const char* unused,
    int totalInkCoverage, int blackStart, int maxBlack, int blackCurve, int blackWidth,
    bool fullBlackSeparation, bool useIntelligentBlack, bool cmykOnly);
// The stored one of that name.
TQOR_EXPORT std::shared_ptr<TGcrBlackGenerationVeltraPreset> TQor_BlackGenerationPresetDBNew(
    std::shared_ptr<TQorLibrary> library, const char* name);
// The names of those that were there when the library was opened, and of those asked for since (none).
TQOR_EXPORT std::vector<std::string> TQor_BlackGenerationVeltraPresetList(
    std::shared_ptr<TQorLibrary> library);

// ---- their settings ----

// All but the last one.
TQOR_EXPORT int TQor_BlackGenerationPresetEditVeltraPreset(
    std::shared_ptr<TGcrBlackGenerationVeltraPreset> preset, int totalInkCoverage, int blackStart,
    int maxBlack, int blackCurve, int blackWidth, bool fullBlackSeparation, bool useIntelligentBlack);
TQOR_EXPORT int TQor_BlackGenerationPresetSetTotalInkCoverage(
    std::shared_ptr<TGcrBlackGenerationVeltraPreset> preset, int totalInkCoverage);
TQOR_EXPORT int TQor_BlackGenerationPresetSetBlackStart(
    std::shared_ptr<TGcrBlackGenerationVeltraPreset> preset, int blackStart);
TQOR_EXPORT int TQor_BlackGenerationPresetSetMaxBlack(std::shared_ptr<TGcrBlackGenerationVeltraPreset> preset,
                                                      int maxBlack);
TQOR_EXPORT int TQor_BlackGenerationPresetSetBlackCurve(
    std::shared_ptr<TGcrBlackGenerationVeltraPreset> preset, int blackCurve);
TQOR_EXPORT int TQor_BlackGenerationPresetSetBlackWidth(
    std::shared_ptr<TGcrBlackGenerationVeltraPreset> preset, int blackWidth);
TQOR_EXPORT int TQor_BlackGenerationPresetSetFullBlackSeparation(
    std::shared_ptr<TGcrBlackGenerationVeltraPreset> preset, bool fullBlackSeparation);
TQOR_EXPORT int TQor_BlackGenerationPresetSetUseIntelligentBlack(
    std::shared_ptr<TGcrBlackGenerationVeltraPreset> preset, bool useIntelligentBlack);
TQOR_EXPORT int TQor_BlackGenerationPresetSetCmykOnly(std::shared_ptr<TGcrBlackGenerationVeltraPreset> preset,
                                                      bool cmykOnly);
TQOR_EXPORT int TQor_BlackGenerationVeltraPresetGetValues(
    std::shared_ptr<TGcrBlackGenerationVeltraPreset> preset, int* totalInkCoverage, int* blackStart,
    int* maxBlack, int* blackCurve, int* blackWidth, bool* fullBlackSeparation, bool* useIntelligentBlack,
    bool* cmykOnly);
// Good as long as the preset keeps it (null).
TQOR_EXPORT const char* TQor_BlackGenerationVeltraPresetGetName(
    std::shared_ptr<TGcrBlackGenerationVeltraPreset> preset);
// 1 when all settings are 0 or false, else 0 (0).
TQOR_EXPORT int TQor_BlackGenerationVeltraPresetIsEmpty(
    std::shared_ptr<const TGcrBlackGenerationVeltraPreset> preset);
// Why it could not be loaded or saved the last time that this failed. The flag, unless null, becomes false.
TQOR_EXPORT std::string TQor_BlackGenerationVeltraPresetGetError(
    std::shared_ptr<const TGcrBlackGenerationVeltraPreset> preset, bool* flag);

// ---- storing ----

// Under its own name, for null, or as another preset, which is replaced only where that is wanted. The
// progress and the last flag have no meaning.
TQOR_EXPORT int TQor_BlackGenerationVeltraPresetSave(std::shared_ptr<TGcrBlackGenerationVeltraPreset> preset,
                                                     const char* name, TQorProgress progress, bool overwrite,
                                                     bool unused);
// From its own file, for null, or from that of another name, which it takes.
TQOR_EXPORT int TQor_BlackGenerationVeltraPresetReloadFromFile(
    std::shared_ptr<TGcrBlackGenerationVeltraPreset> preset, const char* name);
// With its file, unless something stored goes by it. Whoever holds the preset goes on with it.
TQOR_EXPORT int TQor_BlackGenerationVeltraPresetRemove(std::shared_ptr<TQorLibrary> library,
                                                       const char* name);
// Of its file, in seconds since 1970; -1 for a preset that nobody has asked for.
TQOR_EXPORT std::int64_t TQor_BlackGenerationPresetGetLastModificationDate(
    std::shared_ptr<TQorLibrary> library, const char* name);

// ---- archives ----

// The stored one of that name, with what the host adds. 0, or 1 when it fails (1).
TQOR_EXPORT int TQor_BlackGenerationPresetExport(std::shared_ptr<TQorLibrary> library, const char* name,
                                                 const char* archive,
                                                 const std::map<std::string, std::vector<char>>& blocks);
// Makes a preset without a name; empty for another or a damaged archive. The status becomes 0, and the blocks
// those of the host; both may be null.
TQOR_EXPORT std::shared_ptr<TGcrBlackGenerationVeltraPreset> TQor_BlackGenerationPresetImport(
    std::shared_ptr<TQorLibrary> library, const char* archive, int* status,
    std::map<std::string, std::vector<char>>* blocks);
