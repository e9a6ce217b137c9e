#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "library/tqorobj.h"
#include "platform/files/paths.h"

class TProc;

// One place of a library where processes are listed: the index file of a folder, or a folder of ICC profiles.
class TProcRegAndBuild : public TQorObj {
 public:
  enum class Kind { Index, IccFolder };

  // An index is always the file "zelqor_proc.res".
  static std::shared_ptr<TProcRegAndBuild> Open(std::shared_ptr<TLibrary> library, Kind kind,
                                                const fs::path& folder, bool readOnly);

  Kind GetKind() const { return kind_; }
  const fs::path& GetFolder() const { return folder_; }
  const std::string& GetSubFolder() const { return subFolder_; }  // "cmn", "icc", "cloudproc"
  bool IsReadOnly() const { return readOnly_; }                   // lies in the read area
  // Not 0 for an index that cannot be read; it is never written over.
  virtual int GetErrorCode() const = 0;

  // Whether others changed it since it was read. Own saves do not count.
  virtual bool HasChanged() const = 0;
  // Processes with their headers, each of its kind.
  virtual std::vector<std::shared_ptr<TProc>> Read() = 0;
  virtual void PutEntry(const TProc& proc) = 0;
  virtual void RemoveEntry(std::string_view name) = 0;
  virtual int Save() = 0;  // 0 or -1; 0 when nothing changed

 protected:
  TProcRegAndBuild(std::shared_ptr<TLibrary> library, Kind kind, const fs::path& folder, bool readOnly);

 private:
  const Kind kind_;
  const fs::path folder_;
  const std::string subFolder_;
  const bool readOnly_;
};
