#include "platform/files/locks.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <string>
#include <string_view>
#include <thread>

#include "platform/text/names.h"
#include "platform/text/reasons.h"

namespace {

// Over the whole file. Belongs to the open file, not to the process, so that two objects of one process
// contend like two processes.
struct flock WholeFile() {
  struct flock range {};
  range.l_type = F_WRLCK;
  range.l_whence = SEEK_SET;
  return range;
}

// False when the file was removed after it was opened here.
bool IsStillAt(const fs::path& path, int descriptor) {
  struct stat opened, present;
  return fstat(descriptor, &opened) == 0 && stat(path.c_str(), &present) == 0 &&
         opened.st_ino == present.st_ino && opened.st_dev == present.st_dev;
}

}  // namespace

class FileLock {
 public:
  FileLock(fs::path path, int descriptor) : path_(std::move(path)), descriptor_(descriptor) {}
  // A forked child has this lock too and lets go of its copy while the parent still holds it.
  ~FileLock() {
    if (getpid() == holder_ && IsStillAt(path_, descriptor_)) unlink(path_.c_str());
    close(descriptor_);
  }
  FileLock(const FileLock&) = delete;
  FileLock& operator=(const FileLock&) = delete;

 private:
  fs::path path_;
  int descriptor_;
  pid_t holder_ = getpid();
};

namespace {

// 0, or why the file cannot be written.
int WriteDraft(const fs::path& draft, std::string_view content) {
  const int descriptor = open(draft.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
  if (descriptor < 0) return errno;
  const int reason = write(descriptor, content.data(), content.size()) > 0 ? 0 : errno;
  close(descriptor);
  return reason;
}

// The file appears with its content: a program may be killed at any moment, and an empty file counts as held
// from then on. Where there are no hard links, taking the lock makes the file.
void PlaceLockFile(const fs::path& lockFile, std::string_view content) {
  if (IsExistingNonDirectory(lockFile)) return;
  const fs::path draft = lockFile.parent_path() / MakeRandomName(".tqor-");
  const bool written = WriteDraft(draft, content) == 0;
  [[maybe_unused]] const bool placed = written && link(draft.c_str(), lockFile.c_str()) == 0;
  unlink(draft.c_str());
}

// Null when the lock cannot be taken; `held` tells whether that is because somebody holds it.
std::shared_ptr<FileLock> TakeLock(const fs::path& lockFile, bool& held) {
  held = false;
  const std::string holder = std::to_string(getpid()) + "\n";
  for (;;) {
    PlaceLockFile(lockFile, holder);
    const int descriptor = open(lockFile.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666);
    if (descriptor < 0) return nullptr;
    struct flock range = WholeFile();
    if (fcntl(descriptor, F_OFD_SETLK, &range) != 0) {
      held = errno == EAGAIN;
      close(descriptor);
      return nullptr;
    }
    if (IsStillAt(lockFile, descriptor)) {
      auto lock = std::make_shared<FileLock>(lockFile, descriptor);
      const bool written = pwrite(descriptor, holder.data(), holder.size(), 0) > 0 &&
                           ftruncate(descriptor, holder.size()) == 0;
      return written ? lock : nullptr;
    }
    close(descriptor);
  }
}

}  // namespace

std::shared_ptr<FileLock> flock_get(const fs::path& lockFile, std::chrono::milliseconds patience) {
  std::shared_ptr<FileLock> lock;
  bool held = false;
  const auto attempt = [&] {
    lock = TakeLock(lockFile, held);
    return !held;
  };
  ThreadHelpers::TryWithTimeout(attempt, patience);
  return lock;
}

std::string WhyNotLocked(const fs::path& lockFile) {
  if (flock_held(lockFile))
    return "Another program is changing it: it holds the file " + lockFile.native() + ".";
  // The file may be another user's, and the folder missing since this one cannot make it.
  fs::path place = IsExistingNonDirectory(lockFile) ? lockFile : lockFile.parent_path();
  while (place != lockFile && !IsDirectory(place) && place.has_relative_path()) place = place.parent_path();
  int reason = faccessat(AT_FDCWD, place.c_str(), W_OK, AT_EACCESS) == 0 ? 0 : errno;
  if (reason == 0) {  // a full disk shows when something is written
    const fs::path draft = (place == lockFile ? place.parent_path() : place) / MakeRandomName(".tqor-");
    reason = WriteDraft(draft, "?");
    unlink(draft.c_str());
  }
  return "The file " + lockFile.native() + " could not be made" +
         (reason == 0 ? "." : ": " + std::generic_category().message(reason) + ".");
}

std::shared_ptr<FileLock> LockToWrite(const fs::path& lockFile) {
  auto lock = flock_get(lockFile, kPatience);
  if (!lock) KeepReason(WhyNotLocked(lockFile));
  return lock;
}

bool flock_held(const fs::path& lockFile) {
  const int descriptor = open(lockFile.c_str(), O_RDONLY | O_CLOEXEC);
  if (descriptor < 0) return IsExistingNonDirectory(lockFile);
  struct flock range = WholeFile();
  struct stat status;
  const bool held = fcntl(descriptor, F_OFD_GETLK, &range) != 0 || range.l_type != F_UNLCK ||
                    fstat(descriptor, &status) != 0 || status.st_size == 0;
  close(descriptor);
  return held;
}

bool ThreadHelpers::TryWithTimeout(const std::function<bool()>& attempt, std::chrono::milliseconds patience) {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::milliseconds kPause(10);
  const auto end = Clock::now() + patience;
  while (!attempt()) {
    const auto now = Clock::now();
    if (now >= end) return false;
    std::this_thread::sleep_until(std::min(now + kPause, end));
  }
  return true;
}
