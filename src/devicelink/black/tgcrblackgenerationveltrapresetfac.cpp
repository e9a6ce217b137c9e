/*
 * Shares one preset object per name and loads it again when its file changes. The map of presets
 * goes with a map of file states as last seen, and both are guarded by one mutex. Lookups go
 * through GetPreset, which compares the present state with the noted one, while LoadPresets does
 * so for all known and listed files. Saving and removing change the file first and the maps after
 * it, and raise the change number of the library.
 */
#include "devicelink/black/tgcrblackgenerationveltrapresetfac.h"

#include "devicelink/black/tgcrblackgenerationveltrapreset.h"
#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/tproc_link_fac.h"
#include "library/dependent_strategies.h"
#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "platform/text/reasons.h"

namespace {

// Left over from a copy that was cut off.
constexpr std::string_view kTemporary = "_tmp_";

FoundFile FindFile(const TLibrary& library, std::string_view name) {
  return library.SearchFile("gcr", name, "json", FileName::encoded, ReportMissing::no);
}

// An empty state stands for a missing file, so that files which vanish or appear can be found by
// plain comparison.
std::optional<FileState> GetState(const TLibrary& library, std::string_view name) {
  const FoundFile file = FindFile(library, name);
  return file.status == 0 ? GetFileState(file.path) : std::nullopt;
}

// Erasing by iterator works with a string view as the key, and a name that isn't there is ignored.
void Erase(auto& map, std::string_view name) {
  if (const auto found = map.find(name); found != map.end()) map.erase(found);
}

// Other programs watch its time.
fs::path MarkerOf(const TLibrary& library) {
  const fs::path marker = library.GetPath("gcr", "timestamp", "dat", "w");
  CreateFileIfMissing(marker);
  return marker;
}

}  // namespace

TGcrBlackGenerationVeltraPresetFac::Files TGcrBlackGenerationVeltraPresetFac::FindFiles() const {
  // Starts from the known names, so that a file that is gone shows up with an empty state. Listing
  // the directory alone would just leave it out.
  Files files = files_;
  for (auto& [name, state] : files) state = GetState(*GetLibrary(), name);
  for (const fs::path& file : ListFiles(GetLibrary()->GetPath("gcr", {}, {}, "w"), "json"))
    if (const auto name = TQor_DecodeIllegalCharacters(file.stem().native()); name != kTemporary)
      files.try_emplace(name, GetState(*GetLibrary(), name));
  return files;
}

// Gives the key under which the name was first noted, so that files are searched for and saved in
// that spelling. An unseen name stays as it is.
std::string TGcrBlackGenerationVeltraPresetFac::SpellingOf(std::string_view name) const {
  const auto seen = files_.find(name);
  return seen == files_.end() ? std::string(name) : seen->first;
}

bool TGcrBlackGenerationVeltraPresetFac::HasChanged() const {
  const std::scoped_lock lock(*mutex_);
  return FindFiles() != files_;
}

void TGcrBlackGenerationVeltraPresetFac::LoadPresets() {
  // GetPreset locks the same mutex again below, so it has to be a recursive one. SavePreset relies
  // on this too.
  const std::scoped_lock lock(*mutex_);
  // The loop runs over a copy, so GetPreset may add to files_ meanwhile.
  for (const auto& [name, state] : FindFiles()) {
    const auto seen = files_.find(name);
    if (seen == files_.end() || (state && state != seen->second)) {
      GetPreset(name);
    } else if (!state && seen->second) {
      Erase(presets_, name);
      // The entry stays with an empty state. It keeps the spelling, and the file counts as changed
      // if it comes back.
      seen->second.reset();
      GetLibrary()->RaiseChangeNumber();
    }
  }
  MarkerOf(*GetLibrary());
}

TGcrBlackGenerationVeltraPresetFac::Presets TGcrBlackGenerationVeltraPresetFac::GetPresets() const {
  const std::scoped_lock lock(*mutex_);
  return presets_;
}

TGcrBlackGenerationVeltraPresetFac::Preset TGcrBlackGenerationVeltraPresetFac::GetPreset(
    std::string_view anyCase) {
  const std::scoped_lock lock(*mutex_);
  const std::string name = SpellingOf(anyCase);
  const auto state = GetState(*GetLibrary(), name);
  // A preset whose file is gone is still handed out until LoadPresets drops it. The inner search
  // can't fail: a name enters files_ before presets_, and Remove takes it out of both.
  if (const auto found = presets_.find(name); found != presets_.end())
    if (!state || state == files_.find(name)->second) return found->second;
  const auto preset = std::make_shared<TGcrBlackGenerationVeltraPreset>(GetLibrary(), name);
  const auto seen = files_.find(name);
  if (seen == files_.end() || seen->second != state) GetLibrary()->RaiseChangeNumber();
  // This state was read before loading. If the file changes during the load, the next call sees a
  // different state and loads again.
  files_.insert_or_assign(name, state);
  if (preset->LoadPreset() != 0) {
    // The outdated preset goes too. As none is left under the name, the next call tries to load
    // again even if the file hasn't changed.
    Erase(presets_, name);
    return nullptr;
  }
  presets_.insert_or_assign(name, preset);
  return preset;
}

std::shared_ptr<const TProcLinkGCRPar> TGcrBlackGenerationVeltraPresetFac::Find(std::string_view name) {
  const Preset preset = GetPreset(name);
  return preset ? preset->MakeSet() : nullptr;
}

std::shared_ptr<const TProcLinkGCRPar> TGcrBlackGenerationVeltraPresetFac::FindOrEmpty(
    std::string_view name) {
  auto set = Find(name);
  return set ? set : TGcrBlackGenerationVeltraPreset::MakeEmptySet(std::string(name));
}

std::shared_ptr<const TProcLinkGCRPar> TGcrBlackGenerationVeltraPresetFac::FindForLink(
    const std::string& name, std::string_view values, Link link) {
  const auto ofLink = [&](const std::string& called) {
    return TProcLinkGCRPar::FromValuesText(TProcLinkGCRPar::Kind::Preset, values, called,
                                           {.smoothBlack = true});
  };
  const auto own = ofLink(name);
  // With readable values and no file there is nothing to look up, which spares a failed load and
  // its message.
  const bool isAsked = !own || FindFile(*GetLibrary(), name).status == 0;
  const auto present = isAsked && !name.empty() ? Find(name) : nullptr;
  if (!own || (present && link == Link::fromHere)) return present;
  // If a link brings a maximum black of 90 under a name that has 80 here, a link from here gets
  // the preset with 80. Any other gets its own 90, but without the name, which would stand for two
  // different sets.
  return present && present->GetValuesText() != own->GetValuesText() ? ofLink({}) : own;
}

void TGcrBlackGenerationVeltraPresetFac::KeepPresetOf(const TProcLinkGCRPar& set) {
  const auto* const preset = dynamic_cast<const TProcLinkGCRParPreset*>(&set);
  // Only a named preset without a file is written. Existing::keep makes SavePreset check again
  // under the lock, in case the file has appeared by then.
  if (!preset || set.GetName().empty() || FindFile(*GetLibrary(), set.GetName()).status == 0) return;
  SavePreset(std::make_shared<TGcrBlackGenerationVeltraPreset>(GetLibrary(), preset->GetValues()),
             set.GetName(), Existing::keep);
}

std::int64_t TGcrBlackGenerationVeltraPresetFac::GetLastModificationDate(std::string_view name) const {
  const std::scoped_lock lock(*mutex_);
  const auto found = presets_.find(name);
  return found == presets_.end() ? -1 : found->second->GetLastModificationDate();
}

int TGcrBlackGenerationVeltraPresetFac::SavePreset(const Preset& preset, std::string_view name,
                                                   Existing existing) {
  if (!preset) return -1;
  const std::scoped_lock lock(*mutex_);
  const std::string target = SpellingOf(name.empty() ? preset->GetPresetName() : name);
  // A preset may overwrite the file of its own name, in whatever case it is written. Under another
  // name an existing file stops it.
  if (existing == Existing::keep && !EqualsCi(target, preset->GetPresetName()) &&
      FindFile(*GetLibrary(), target).status == 0) {
    preset->SetError("Preset \"" + target + "\" already exists - cannot save");
    error_mess_fl(preset->GetError());
    return -1;
  }
  if (preset->Save(target) != 0) return -1;
  TouchFile(MarkerOf(*GetLibrary()));
  GetLibrary()->RaiseChangeNumber();
  // Noting the new state keeps GetPreset from replacing a shared object that is already there.
  // That object is loaded again at the end instead, so whoever holds it sees the saved values.
  if (const auto file = files_.find(target); file != files_.end())
    file->second = GetState(*GetLibrary(), target);

  const Preset shared = GetPreset(target);
  if (!shared) return -1;
  return shared == preset ? 0 : shared->LoadPreset();
}

bool TGcrBlackGenerationVeltraPresetFac::Remove(std::string_view name) {
  // Taken before asking who uses the preset, and before mutex_. Code that needs both must lock in
  // this order, or two threads could wait for each other.
  const auto loading = GetLibrary()->LockLoading();
  const auto links = GetLibrary()->GetProcLinkFac();
  if (IsInUse("preset of black generation \"" + std::string(name) + "\"",
              ListStrategiesForPreset(*GetLibrary(), name),
              links ? links->ListForPreset(name) : std::vector<std::string>()))
    return false;
  const std::scoped_lock lock(*mutex_);
  const FoundFile file = FindFile(*GetLibrary(), SpellingOf(name));
  // A file that can't be removed leaves both maps as they are. When there is no file, the entries
  // are still cleared, but the answer is false.
  if (file.status == 0 && !TLibrary::RemoveFile(file.path)) return false;
  Erase(presets_, name);
  Erase(files_, name);
  GetLibrary()->RaiseChangeNumber();
  if (file.status != 0) error_mess_fl(ThereIsNo("preset of black generation", name, {}));
  return file.status == 0;
}
