#pragma once

#include <cstdint>
#include <fstream>
#include <optional>
#include <string>
#include <string_view>

#include "platform/files/paths.h"

// All bytes; nothing when the file cannot be read.
std::optional<std::string> ReadFile(const fs::path& path);

// The only way to write a library file. Writes beside the target; Commit puts it in the target's place, so
// that readers meet the whole old or the whole new content. A symbolic link stays, and what it names is
// replaced.
class AtomicFile {
 public:
  // The rights of the replaced file, for a new one the user's default; or for the owner alone.
  enum class Access { asBefore, ownerOnly };

  explicit AtomicFile(const fs::path& target, Access access = Access::asBefore);
  // Without Commit the old content stays and nothing is left over. The host is told of a file that could not
  // be written.
  ~AtomicFile();
  AtomicFile(const AtomicFile&) = delete;
  AtomicFile& operator=(const AtomicFile&) = delete;

  // Binary, can seek. Failed when the path is empty, as of a refused name, when the folder is missing, and
  // when the target is write-protected or no regular file.
  std::ostream& Stream() { return stream_; }

  // Brings the content to the disk, still beside the target: Commit then hardly fails any more. False when
  // any write failed.
  bool Flush();
  // False when any write failed: the old content then stays. The new content outlasts a power failure.
  bool Commit();

 private:
  // Those that are put in place together have names by which they are found again.
  friend class JointFiles;
  AtomicFile(const fs::path& target, Access access, const std::string& draftName);
  // Closes the draft, which then stays. False when any write failed.
  bool Leave();

  fs::path target_, draft_;
  int descriptor_ = -1;
  std::ofstream stream_;
};

// Removes from a folder what killed programs were writing there.
void RemoveAbandonedDrafts(const fs::path& folder);

bool SaveFile(const fs::path& target, std::string_view bytes,
              AtomicFile::Access access = AtomicFile::Access::asBefore);

// What a symbolic link names, whether it exists or not; any other path as it is.
fs::path FollowLinks(fs::path path);

// Makes the backup a second name of the file, where there are hard links, else a copy. A former backup goes.
void KeepAsBackup(const fs::path& file, const fs::path& backup);

// Makes what was linked, renamed or removed in the folder outlast a power failure.
void SyncFolder(const fs::path& folder);

// False when there is one of that name already, or none can be made.
bool CreateNewFile(const fs::path& path);
// True when the file is there afterwards; never touches an existing one.
bool CreateFileIfMissing(const fs::path& path);

// Both times to now, for folders and symbolic links themselves too; false when missing.
bool TouchFile(const fs::path& path);

// What tells one content of a file from the next. The time is that of the last change.
struct FileState {
  std::int64_t seconds, nanoseconds;
  std::uint64_t size, inode;

  bool operator==(const FileState&) const = default;
};
std::optional<FileState> GetFileState(const fs::path& path);

// A private new folder, removed with its content. It lies in the parent, which is made when missing, or in
// the system's temporary folder. Its path is empty when it cannot be made.
class TemporaryFolder {
 public:
  explicit TemporaryFolder(const fs::path& parent = {});
  ~TemporaryFolder();
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;

  const fs::path& Path() const { return path_; }

 private:
  fs::path path_;
};
