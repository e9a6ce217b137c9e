#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "library/tqorobj.h"
#include "platform/files/files.h"
#include "platform/parallel/forks.h"
#include "platform/streams/file_packer.h"
#include "platform/text/fold.h"

class TGcrBlackGenerationVeltraPreset;
class TProcLinkGCRPar;

// The black-generation presets of a library, by name in any letter case. Any thread may ask.
class TGcrBlackGenerationVeltraPresetFac : public TQorObj {
 public:
  using Preset = std::shared_ptr<TGcrBlackGenerationVeltraPreset>;
  using Presets = std::map<std::string, Preset, LessCi>;

  using TQorObj::TQorObj;

  // Those of the write area; others follow when they are asked for. A preset that cannot be read is left out,
  // with a message. Again, it takes over what other programs have changed.
  void LoadPresets();
  bool HasChanged() const;
  Presets GetPresets() const;

  // The one that all share, until another program changes its file; null, with a message, when there is none.
  // The preset without a name has no file.
  Preset GetPreset(std::string_view name);
  // The same as it is now, for device links.
  std::shared_ptr<const TProcLinkGCRPar> Find(std::string_view name);
  // For strategies that are stored with the name of a preset: one that makes no black of its own when there
  // is none.
  std::shared_ptr<const TProcLinkGCRPar> FindOrEmpty(std::string_view name);
  // For device links, which are stored with the name of their preset and the values that it had: what has the
  // name here, else those values. A link from elsewhere keeps its values, and the name only where that stands
  // for them or for nothing. Null, with a message, when there are neither.
  enum class Link { fromHere, fromElsewhere };
  std::shared_ptr<const TProcLinkGCRPar> FindForLink(const std::string& name, std::string_view values,
                                                     Link link);
  // Stores the preset of a link from elsewhere, where the library has nothing of its name.
  void KeepPresetOf(const TProcLinkGCRPar& set);
  // Of its file, in seconds since 1970; -1 for a preset that is not loaded.
  std::int64_t GetLastModificationDate(std::string_view name) const;

  // Writes its file and shows the values to all who share the preset of that name. An empty name is the
  // preset's own. 0, or -1 for the reason that the preset then tells.
  enum class Existing { keep, replace };
  int SavePreset(const Preset& preset, std::string_view name, Existing existing);
  // With its file; false without one, and while something stored goes by it. Whoever holds the preset goes on
  // with it.
  bool Remove(std::string_view name);

  // ---- archives, with the blocks that a host adds: preset_archive.cpp ----
  // Of the file as it is. False, with a debug text, when it cannot be done.
  bool Export(std::string_view name, const fs::path& archive, const ExtraBlocks& blocks) const;
  // A new preset, which is not stored. Null, with a debug text, for another or a damaged archive.
  Preset Import(const fs::path& archive, ExtraBlocks& blocks) const;

 private:
  // Nothing for a preset without a file.
  using Files = std::map<std::string, std::optional<FileState>, LessCi>;
  Files FindFiles() const;
  // As its file was first seen: others whose names differ in letter case alone are hidden.
  std::string SpellingOf(std::string_view name) const;

  TQor::OfEachProcess<std::recursive_mutex> mutex_;
  Presets presets_;
  Files files_;  // as they were read or saved, also those of names without a preset
};
