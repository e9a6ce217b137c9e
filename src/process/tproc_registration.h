#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "library/tqorobj.h"
#include "platform/files/joint_files.h"
#include "platform/files/paths.h"

class FileLock;
class TProc;

// One place of a library where processes are listed: an index file, or a folder of ICC profiles. Whoever uses
// it has locked the loading of the library.
class TProcRegAndBuild : public TQorObj, public std::enable_shared_from_this<TProcRegAndBuild> {
 public:
  enum class Kind { Index, IccFolder };

  static std::shared_ptr<TProcRegAndBuild> OpenIndex(std::shared_ptr<TLibrary> library, const fs::path& file,
                                                     bool readOnly);
  static std::shared_ptr<TProcRegAndBuild> OpenIccFolder(std::shared_ptr<TLibrary> library,
                                                         const fs::path& folder, bool readOnly);

  Kind GetKind() const { return kind_; }
  // The index file, or the folder of the profiles.
  const fs::path& GetPath() const { return path_; }
  const std::string& GetSubFolder() const { return subFolder_; }  // "cmn", "icc", "cloudproc"
  bool IsReadOnly() const { return readOnly_; }                   // lies in the read area
  // Not 0 when it is missing in the read area, and for an index that cannot be read or ends in the middle:
  // that one is never written over.
  virtual int GetErrorCode() const = 0;

  // Whether others changed it since it was read. Own changes do not count.
  virtual bool HasChanged() const = 0;

  // All its processes with their headers, each of its kind. `listed` gives the process that so far stands for
  // a name, or null; it is taken again where nothing has changed.
  using Listed = std::function<std::shared_ptr<TProc>(const std::string& name)>;
  virtual std::vector<std::shared_ptr<TProc>> Read(const Listed& listed) = 0;

  // A listed process as it is stored by now, without its colours; null when it is gone.
  virtual std::shared_ptr<TProc> ReadAnew(const TProc& proc) = 0;
  // The same, to be listed in the place of that one.
  virtual std::shared_ptr<TProc> ListAnew(const TProc& proc) { return ReadAnew(proc); }

  // As long as somebody holds this, no other program changes anything here, and this one can't either. Null
  // in the read area, and when another program holds it for too long.
  virtual std::shared_ptr<FileLock> Lock() const = 0;

  // The entry of a process, new or in place of an older one, and with it the content of its file, if given,
  // and a file that says where that comes from: whoever reads meets all of it or nothing. What other programs
  // have written of others stays. 0, or -1 with nothing changed. The origin is asked for under the lock.
  using Origin = std::function<std::optional<JointFiles::Change>()>;
  virtual int Put(TProc& proc, std::optional<std::string> content, const Origin& origin) = 0;
  // With its file.
  virtual int Remove(TProc& proc) = 0;
  // What was changed of headers that are listed here, and new headers. -1 when one of them could not be
  // written, as of a process that another program has replaced or removed meanwhile.
  virtual int PutChanges(std::span<const std::shared_ptr<TProc>>) { return 0; }

 protected:
  TProcRegAndBuild(std::shared_ptr<TLibrary> library, Kind kind, const fs::path& path, const fs::path& folder,
                   bool readOnly)
      : TQorObj(std::move(library)),
        kind_(kind),
        path_(path),
        subFolder_(folder.filename().native()),
        readOnly_(readOnly) {}

 private:
  const Kind kind_;
  const fs::path path_;
  const std::string subFolder_;
  const bool readOnly_;
};

// What an index without processes holds.
extern const std::string_view kEmptyProcessIndex;
