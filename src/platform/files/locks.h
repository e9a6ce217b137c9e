#pragma once

#include <chrono>
#include <functional>
#include <memory>

#include "platform/files/paths.h"

class FileLock;                                           // held until the last handle goes: that is flock_free
// Never waits. Null when somebody else holds it (another process, thread or object of this process) or the folder is missing.
std::shared_ptr<FileLock> flock_get(const fs::path& lockFile);
// Asks without taking. Use it wherever a Part looks whether a lock file exists.
bool flock_held(const fs::path& lockFile);
namespace ThreadHelpers {
// Calls attempt on this thread, at least once, every 10 ms until it answers true or the time is over.
bool TryWithTimeout(const std::function<bool()>& attempt, std::chrono::milliseconds patience);
}
