#include "platform/files/files.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <boost/filesystem/operations.hpp>
#include <cerrno>

#include "platform/files/failures.h"
#include "platform/text/names.h"

namespace {

// A name for something that isn't finished. It is short whatever it will be called, and no search for
// resources takes it for one.
constexpr std::string_view kDraft = ".tqor-";
std::string DraftName() { return MakeRandomName(kDraft); }

// Whoever writes a draft has it locked, and a lock ends with its program. -1 when there is none.
int OpenDraft(const fs::path& draft, mode_t mode) {
  for (;;) {
    const int descriptor = open(draft.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode);
    if (descriptor < 0) return -1;
    // Before that another program may have taken it for an abandoned one.
    struct stat status;
    flock(descriptor, LOCK_EX);
    if (fstat(descriptor, &status) != 0 || status.st_nlink > 0) return descriptor;
    close(descriptor);
  }
}

// Has the system give the pages of a buffer at once, which takes a tenth of the time in which they come one
// by one as they are written. Older systems refuse.
void TakePages(char* buffer, std::size_t size) {
  static const auto page = static_cast<std::size_t>(sysconf(_SC_PAGESIZE));
  const std::size_t before = (page - reinterpret_cast<std::uintptr_t>(buffer) % page) % page;
  if (size >= before + page) madvise(buffer + before, (size - before) / page * page, MADV_POPULATE_WRITE);
}

}  // namespace

void RemoveAbandonedDrafts(const fs::path& folder) {
  boost::system::error_code error;
  for (const auto& entry : fs::directory_iterator(folder, error)) {
    const std::string name = entry.path().filename().native();
    // Those with a number behind it are put in place together, by whoever finds their record.
    if (!name.starts_with(kDraft) || name.find('-', kDraft.size()) != name.npos) continue;
    const int descriptor = open(entry.path().c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW);
    if (descriptor < 0) continue;
    if (flock(descriptor, LOCK_EX | LOCK_NB) == 0) unlink(entry.path().c_str());
    close(descriptor);
  }
}

std::optional<std::string> ReadFile(const fs::path& path) {
  std::ifstream in(path.c_str(), std::ios::binary);
  std::string bytes;
  boost::system::error_code unknown;
  if (const auto size = fs::file_size(path, unknown); !unknown) {
    bytes.reserve(size);
    TakePages(bytes.data(), size);
  }
  std::array<char, 65536> part;
  while (in.read(part.data(), part.size()) || in.gcount() > 0) bytes.append(part.data(), in.gcount());
  return in.eof() ? std::optional(std::move(bytes)) : std::nullopt;
}

AtomicFile::AtomicFile(const fs::path& target, Access access) : AtomicFile(target, access, DraftName()) {}

AtomicFile::AtomicFile(const fs::path& target, Access access, const std::string& draftName)
    : target_(FollowLinks(target)), draft_(target_.parent_path() / draftName) {
  stream_.setstate(std::ios::failbit);
  if (target_.empty()) return;
  struct stat before;
  const bool replaces = stat(target_.c_str(), &before) == 0;
  errno = EEXIST;
  if (replaces && (!S_ISREG(before.st_mode) || faccessat(AT_FDCWD, target_.c_str(), W_OK, AT_EACCESS) != 0))
    return;
  const mode_t mode = replaces || access == Access::ownerOnly ? 0600 : 0666;
  descriptor_ = OpenDraft(draft_, mode);
  if (descriptor_ < 0) return;
  stream_.clear();
  stream_.open(draft_.c_str(), std::ios::binary);
  if (!replaces || access == Access::ownerOnly) return;
  // Whoever could write the file still can, as far as this user may decide it.
  [[maybe_unused]] const bool sameOwner =
      fchown(descriptor_, -1, before.st_gid) == 0 && fchown(descriptor_, before.st_uid, -1) == 0;
  if (fchmod(descriptor_, before.st_mode & 07777) != 0) stream_.setstate(std::ios::failbit);
}

AtomicFile::~AtomicFile() {
  // Nothing has been done since it failed.
  if (!stream_ && !target_.empty()) KeepFailure("file", target_, "written", errno);
  if (descriptor_ < 0) return;
  close(descriptor_);
  unlink(draft_.c_str());
}

bool AtomicFile::Flush() { return descriptor_ >= 0 && stream_.flush() && fsync(descriptor_) == 0; }

bool AtomicFile::Commit() {
  if (descriptor_ < 0) return false;
  stream_.close();
  if (!stream_ || fsync(descriptor_) != 0 || rename(draft_.c_str(), target_.c_str()) != 0) {
    stream_.setstate(std::ios::failbit);
    return false;
  }
  close(descriptor_);
  descriptor_ = -1;
  SyncFolder(target_.parent_path());
  return true;
}

bool AtomicFile::Leave() {
  stream_.close();
  if (!stream_) return false;
  close(descriptor_);
  descriptor_ = -1;
  return true;
}

bool SaveFile(const fs::path& target, std::string_view bytes, AtomicFile::Access access) {
  AtomicFile file(target, access);
  file.Stream() << bytes;
  return file.Commit();
}

fs::path FollowLinks(fs::path path) {
  constexpr int kMostLinks = 40;
  boost::system::error_code error;
  for (int links = 0; links < kMostLinks && fs::is_symlink(fs::symlink_status(path, error)); ++links) {
    const fs::path named = fs::read_symlink(path, error);
    path = named.is_absolute() ? named : path.parent_path() / named;
  }
  return path;
}

void KeepAsBackup(const fs::path& file, const fs::path& backup) {
  boost::system::error_code error;
  fs::remove(backup, error);
  fs::create_hard_link(file, backup, error);
  if (error) fs::copy_file(file, backup, error);
}

void SyncFolder(const fs::path& folder) {
  const int descriptor = open(folder.empty() ? "." : folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (descriptor < 0) return;
  fsync(descriptor);
  close(descriptor);
}

bool CreateNewFile(const fs::path& path) {
  const int descriptor = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
  if (descriptor >= 0) close(descriptor);
  return descriptor >= 0;
}

bool CreateFileIfMissing(const fs::path& path) { return CreateNewFile(path) || IsExistingNonDirectory(path); }

bool TouchFile(const fs::path& path) {
  return utimensat(AT_FDCWD, path.c_str(), nullptr, AT_SYMLINK_NOFOLLOW) == 0;
}

std::optional<FileState> GetFileState(const fs::path& path) {
  struct stat status;
  if (stat(path.c_str(), &status) != 0) return std::nullopt;
  return FileState{status.st_mtim.tv_sec, status.st_mtim.tv_nsec, static_cast<std::uint64_t>(status.st_size),
                   status.st_ino};
}

TemporaryFolder::TemporaryFolder(const fs::path& parent) {
  boost::system::error_code error;
  if (!parent.empty()) fs::create_directories(parent, error);
  const fs::path place = parent.empty() ? fs::temp_directory_path(error) : parent;
  const fs::path folder = place / DraftName();
  if (!place.empty() && mkdir(folder.c_str(), 0700) == 0) path_ = folder;
}

TemporaryFolder::~TemporaryFolder() {
  boost::system::error_code error;
  if (!path_.empty()) fs::remove_all(path_, error);
}
