#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>

#include "platform/files/paths.h"

// An exclusive lock between processes, threads and objects of one process. The lock file exists while the
// lock is held and contains the number of the process; the lock ends when its last handle goes, or with the
// process.
class FileLock;

// For what another program changes in a library, which takes it much less.
inline constexpr std::chrono::seconds kPatience{3};

// Null when somebody else holds the lock for longer than the patience; at once when there can be no such
// file, since the folder is missing or write-protected.
std::shared_ptr<FileLock> flock_get(const fs::path& lockFile, std::chrono::milliseconds patience = {});

// Why that gave none, as a sentence for people.
std::string WhyNotLocked(const fs::path& lockFile);

// For whoever writes a library: waits its patience, and tells the host why it got none.
std::shared_ptr<FileLock> LockToWrite(const fs::path& lockFile);

// Asks without taking. A file that a crashed holder left does not count, an empty one put there by hand does.
bool flock_held(const fs::path& lockFile);

namespace ThreadHelpers {
// Calls attempt on this thread, at least once, every 10 ms until it answers true or the time is over.
bool TryWithTimeout(const std::function<bool()>& attempt, std::chrono::milliseconds patience);
}  // namespace ThreadHelpers
