#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "devicelink/black/tproc_link_gcr_par.h"
#include "library/tqorobj.h"

// A named choice of how black is made, with a file of its own. Whoever changes one sees to it that nobody
// uses it meanwhile. Functions that answer an int answer 0 when done, and -1 with nothing changed when not.
class TGcrBlackGenerationVeltraPreset : public TQorObj {
 public:
  using Values = TProcLinkGCRParPreset::Values;

  // Reads nothing. Without a name it belongs to no file.
  explicit TGcrBlackGenerationVeltraPreset(std::shared_ptr<TLibrary> library, std::string name = {})
      : TQorObj(std::move(library)), name_(std::move(name)) {}
  TGcrBlackGenerationVeltraPreset(std::shared_ptr<TLibrary> library, const Values& values)
      : TQorObj(std::move(library)), values_(values) {}

  const std::string& GetPresetName() const { return name_; }
  const Values& GetValues() const { return values_; }
  void SetValues(const Values& values) { values_ = values; }
  // For device links: what it is now.
  std::shared_ptr<const TProcLinkGCRPar> MakeSet() const;
  // In the place of one that the library lacks: it makes no black of its own.
  static std::shared_ptr<const TProcLinkGCRPar> MakeEmptySet(std::string name);

  // The file of its name, in the write area before the read area. Without a name there is nothing to load.
  int LoadPreset();
  // The same for another name, which it takes; an empty one is its own. A file without values empties it.
  int ReloadFromFile(std::string_view name);
  // The content of any such file. Its own name stays.
  int LoadText(const std::string& text);
  // Into the write area, under any name. Its own one stays.
  int Save(std::string_view name);

  // Of the file that it was last loaded from or saved to, in seconds since 1970; -1 before.
  std::int64_t GetLastModificationDate() const { return lastModification_; }
  // Why it could not be loaded or saved the last time that this failed.
  const std::string& GetError() const { return error_; }
  void SetError(std::string error) { error_ = std::move(error); }

 private:
  int Load(const std::string& name, const Values& otherwise);
  int Fail(std::string error);

  std::string name_;
  Values values_;
  std::int64_t lastModification_ = -1;
  std::string error_;
};
