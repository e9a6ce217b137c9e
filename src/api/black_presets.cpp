/*
 * Makes, edits, stores and exchanges presets of black generation for the host. The settings of a
 * preset sit in one struct of values. An edit copies that struct, changes the copy and sets it
 * back whole. Editing works on the preset object that the handle shares, so other holders of it
 * see the change; storing it under a name is a call of its own. Finding, listing, removing and
 * archives go through the preset store of a library, while saving reaches that store through the
 * library that the preset knows.
 */
#include "tqor/black_presets.h"

#include "api/exported_store.h"
#include "devicelink/black/tgcrblackgenerationveltrapreset.h"
#include "devicelink/black/tgcrblackgenerationveltrapresetfac.h"
#include "devicelink/black/tproc_link_gcr_par.h"

using PresetHandle = std::shared_ptr<TGcrBlackGenerationVeltraPreset>;
using Preset = TGcrBlackGenerationVeltraPreset;
using Presets = TGcrBlackGenerationVeltraPresetFac;
using Values = Preset::Values;

namespace {

constexpr InStore<&TLibrary::GetBlackGenerationPresetFac> WithPresets;

// The change starts from the present values, so what it does not touch is kept. However many
// fields it alters, the preset gets them in one SetValues.
template <class Change>
int ChangeValues(const PresetHandle& preset, const Change& change) {
  return Do(preset, [&](Preset& p) {
    Values values = p.GetValues();
    change(values);
    p.SetValues(values);
  });
}

// The pointer to member picks the field. T is deduced from the field and from the value, and both
// must agree: a bool for an int field does not compile.
template <class T>
int Set(const PresetHandle& preset, T Values::*setting, T value) {
  return ChangeValues(preset, [=](Values& values) { values.*setting = value; });
}

}  // namespace

// ---- making and finding them ----

PresetHandle TQor_BlackGenerationPresetNew(LibraryHandle library, TQor::BlackGenerationType type, const char*,
                                           int totalInkCoverage, int blackStart, int maxBlack, int blackCurve,
                                           int blackWidth, bool fullBlackSeparation, bool useIntelligentBlack,
                                           bool cmykOnly) {
  // Other types are turned down before the library is looked at.
  if (type != TQor::BlackGenerationType::Preset) return Told(PresetHandle());
  return Exported(library, PresetHandle(), [&](TLibrary& tree) {
    // The values are matched by position, so their order must stay that of the fields in Values.
    // Two bools swapped by mistake would still compile.
    return std::make_shared<Preset>(tree.GetSharedPtr(),
                                    Values{totalInkCoverage, blackStart, maxBlack, blackCurve, blackWidth,
                                           fullBlackSeparation, useIntelligentBlack, cmykOnly});
  });
}

// Takes no settings, unlike TQor_BlackGenerationPresetNew: it asks the store for the preset of
// that name.
PresetHandle TQor_BlackGenerationPresetDBNew(LibraryHandle library, const char* name) {
  return WithPresets(library, PresetHandle(),
                     [&](Presets& presets) { return presets.GetPreset(View(name)); });
}

std::vector<std::string> TQor_BlackGenerationVeltraPresetList(LibraryHandle library) {
  return WithPresets(library, std::vector<std::string>(), [](Presets& presets) {
    std::vector<std::string> names;
    // Lists the name that the preset itself gives, not the key that the store holds it under.
    for (const auto& [name, preset] : presets.GetPresets()) names.push_back(preset->GetPresetName());
    return names;
  });
}

// ---- their settings ----

int TQor_BlackGenerationPresetEditVeltraPreset(PresetHandle preset, int totalInkCoverage, int blackStart,
                                               int maxBlack, int blackCurve, int blackWidth,
                                               bool fullBlackSeparation, bool useIntelligentBlack) {
  // Seven settings are replaced, and keepSingleColorBlack is carried over. That works because the
  // right side is built in full before it is assigned: where it was true, it stays true.
  return ChangeValues(preset, [&](Values& values) {
    values = {totalInkCoverage,
              blackStart,
              maxBlack,
              blackCurve,
              blackWidth,
              fullBlackSeparation,
              useIntelligentBlack,
              values.keepSingleColorBlack};
  });
}

// Changes one field and leaves the others, as do the setters that follow. A coverage of 300 with a
// maximum black of 80 becomes 280 with 80 when the value is 280.
int TQor_BlackGenerationPresetSetTotalInkCoverage(PresetHandle preset, int value) {
  return Set(preset, &Values::totalInkCoverage, value);
}

int TQor_BlackGenerationPresetSetBlackStart(PresetHandle preset, int value) {
  return Set(preset, &Values::blackStart, value);
}

int TQor_BlackGenerationPresetSetMaxBlack(PresetHandle preset, int value) {
  return Set(preset, &Values::maxBlack, value);
}

int TQor_BlackGenerationPresetSetBlackCurve(PresetHandle preset, int value) {
  return Set(preset, &Values::blackCurve, value);
}

int TQor_BlackGenerationPresetSetBlackWidth(PresetHandle preset, int value) {
  return Set(preset, &Values::blackWidth, value);
}

int TQor_BlackGenerationPresetSetFullBlackSeparation(PresetHandle preset, bool value) {
  return Set(preset, &Values::fullBlackSeparation, value);
}

int TQor_BlackGenerationPresetSetUseIntelligentBlack(PresetHandle preset, bool value) {
  return Set(preset, &Values::useIntelligentBlack, value);
}

// What the host calls cmykOnly is the field keepSingleColorBlack, also when a preset is made and
// when its values are read. TQor_BlackGenerationPresetEditVeltraPreset does not change it, so an
// existing preset needs this call.
int TQor_BlackGenerationPresetSetCmykOnly(PresetHandle preset, bool value) {
  return Set(preset, &Values::keepSingleColorBlack, value);
}

int TQor_BlackGenerationVeltraPresetGetValues(PresetHandle preset, int* totalInkCoverage, int* blackStart,
                                              int* maxBlack, int* blackCurve, int* blackWidth,
                                              bool* fullBlackSeparation, bool* useIntelligentBlack,
                                              bool* cmykOnly) {
  return Do(preset, [&](const Preset& p) {
    const Values& values = p.GetValues();
    Write(totalInkCoverage, values.totalInkCoverage);
    Write(blackStart, values.blackStart);
    Write(maxBlack, values.maxBlack);
    Write(blackCurve, values.blackCurve);
    Write(blackWidth, values.blackWidth);
    Write(fullBlackSeparation, values.fullBlackSeparation);
    Write(useIntelligentBlack, values.useIntelligentBlack);
    Write(cmykOnly, values.keepSingleColorBlack);
  });
}

// The characters are not copied for the host. The pointer is good no longer than the string that
// it comes from.
const char* TQor_BlackGenerationVeltraPresetGetName(PresetHandle preset) {
  return Told(preset ? preset->GetPresetName().c_str() : nullptr);
}

int TQor_BlackGenerationVeltraPresetIsEmpty(std::shared_ptr<const Preset> preset) {
  // Judges the set that the preset makes, not its settings, and makes it anew for each call. A
  // null preset gives 0, like one that is not empty.
  return Exported(preset, 0, [](const Preset& p) { return int{p.MakeSet()->IsEmpty()}; });
}

std::string TQor_BlackGenerationVeltraPresetGetError(std::shared_ptr<const Preset> preset, bool* flag) {
  // Comes before the look at the preset, so the flag is false for a null one, too.
  Write(flag, false);
  return preset ? preset->GetError() : "Invalid preset Pointer.";
}

// ---- storing ----

int TQor_BlackGenerationVeltraPresetSave(PresetHandle preset, const char* name, TQorProgress, bool overwrite,
                                         bool) {
  const auto existing = overwrite ? Presets::Existing::replace : Presets::Existing::keep;
  return Exported(preset, -1, [&](const Preset& p) {
    // The library is that of the preset; the host cannot name another one here. The store gets the
    // handle rather than the reference, so that it can share the preset. Its answer goes to the
    // host as it is.
    return WithPresets(*p.GetLibrary(), -1,
                       [&](Presets& presets) { return presets.SavePreset(preset, View(name), existing); });
  });
}

int TQor_BlackGenerationVeltraPresetReloadFromFile(PresetHandle preset, const char* name) {
  // Works on the preset itself and does not go through the store. Whoever shares the handle sees
  // what was read.
  return Exported(preset, -1, [&](Preset& p) { return p.ReloadFromFile(View(name)); });
}

int TQor_BlackGenerationVeltraPresetRemove(LibraryHandle library, const char* name) {
  return WithPresets(library, -1, [&](Presets& presets) { return presets.Remove(View(name)) ? 0 : -1; });
}

std::int64_t TQor_BlackGenerationPresetGetLastModificationDate(LibraryHandle library, const char* name) {
  // The fallback is spelled with 64 bits to have the type of the answer.
  return WithPresets(library, std::int64_t{-1},
                     [&](Presets& presets) { return presets.GetLastModificationDate(View(name)); });
}

// ---- archives ----

int TQor_BlackGenerationPresetExport(LibraryHandle library, const char* name, const char* archive,
                                     const ExtraBlocks& blocks) {
  return WithPresets(library, 1, [&](Presets& presets) {
    // The name of the archive is converted from UTF-8, that of the preset is passed on as it came.
    // Failure is 1 here, but -1 for saving and removing.
    return presets.Export(View(name), Ostrel::FromUTF8String(View(archive)), blocks) ? 0 : 1;
  });
}

PresetHandle TQor_BlackGenerationPresetImport(LibraryHandle library, const char* archive, int* status,
                                              ExtraBlocks* blocks) {
  // Set before the store is reached, so it is 0 without a library, too. Whether the import worked
  // shows in the handle.
  Write(status, 0);
  return WithPresets(library, PresetHandle(), [&](Presets& presets) {
    ExtraBlocks ofHost;
    auto preset = presets.Import(Ostrel::FromUTF8String(View(archive)), ofHost);
    // The import fills a local first, so the host's blocks are replaced only when there is a
    // preset. After a failure they hold what they held before.
    if (preset && blocks) *blocks = std::move(ofHost);
    return preset;
  });
}
