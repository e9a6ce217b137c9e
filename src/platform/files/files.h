#pragma once

#include <cstdint>
#include <iosfwd>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "platform/files/paths.h"

std::optional<std::string> ReadFile(const fs::path& path);  // all bytes; nothing when it cannot be read

// The only way to write a library file. Writes beside the target; Commit puts it in the target's place.
class AtomicFile {
 public:
  enum class Access { asBefore, ownerOnly };              // rights of the replaced file (a new one: the user's default), or 0600
  explicit AtomicFile(const fs::path& target, Access access = Access::asBefore);
  ~AtomicFile();                                          // without Commit: the old content stays, nothing is left over
  std::ostream& Stream();                                 // binary, can seek; failed when the folder is missing or the target is write-protected
  bool Commit();                                          // false: some write failed, old content stays
};
bool SaveFile(const fs::path& target, std::string_view bytes, AtomicFile::Access access = AtomicFile::Access::asBefore);

bool CreateFileIfMissing(const fs::path& path);           // true when the file is there afterwards; never touches an existing one
bool TouchFile(const fs::path& path);                     // both times to now, folders too, links themselves; false when missing
struct FileState { std::int64_t seconds, nanoseconds; std::uint64_t size, inode; bool operator==(const FileState&) const = default; };
std::optional<FileState> GetFileState(const fs::path& path);  // the time stamps of 1.121 compare seconds alone; caches by file compare all four

// A private new folder (0700), removed with its content. It lies in the parent, which is made when missing, or in the system's temporary folder. Empty path when it cannot be made.
class TemporaryFolder {
 public:
  explicit TemporaryFolder(const fs::path& parent = {});
  ~TemporaryFolder();
  TemporaryFolder(const TemporaryFolder&) = delete;
  const fs::path& Path() const;
};
