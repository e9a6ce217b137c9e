#include "library/tlibrary.h"
#include "platform/files/locks.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"

// Taking over what other programs, or other libraries of this one, have changed in the tree.

using TQor::SynchronizationResult;

class TQor::SynchronizationBlocker {
 public:
  explicit SynchronizationBlocker(std::shared_ptr<FileLock> lock) : lock_(std::move(lock)) {}

 private:
  const std::shared_ptr<FileLock> lock_;  // null when somebody else held it
};

fs::path TLibrary::GetBlockerFile() const { return GetPath("cmn", "synchronization_blocker", "lock", "w"); }

std::shared_ptr<TQor::SynchronizationBlocker> TLibrary::BlockSynchronization() {
  const std::scoped_lock lock(storesMutex_);
  auto blocker = blocker_.lock();
  if (!blocker)
    blocker_ = blocker = std::make_shared<TQor::SynchronizationBlocker>(flock_get(GetBlockerFile()));
  return blocker;
}

bool TLibrary::IsSynchronizationBlocked() const {
  {
    const std::scoped_lock lock(storesMutex_);
    if (!blocker_.expired()) return true;
  }
  if (!flock_held(GetBlockerFile())) return false;
  dbg("Synchronization is blocked by w/cmn/synchronization_blocker.lock!");
  return true;
}

bool TLibrary::NeedsSynchronize() const {
  const auto processes = GetProcFac();
  return processes && processes->HasOutsideChanges();
}

SynchronizationResult TLibrary::Synchronize() {
  if (!NeedsSynchronize()) return SynchronizationResult::NothingChanged;
  if (IsSynchronizationBlocked()) {
    dbg("Failed to synchronize ZelQor due to an external lock!");
    return SynchronizationResult::Blocked;
  }
  dbg("Starting ZelQor synchronization:");
  dbg("Unloading Profiles...");
  standardProcesses_.clear();
  GetProcFac()->Clear();
  dbg("Reloading Profiles...");
  if (LoadProcesses() != 0 || MakeStandardProcesses() != 0) {
    error_mess_fl("TLibrary::Synchronize : Reload Profiles failed!");
    return SynchronizationResult::Failed;
  }
  dbg("ZelQor synchronization finished.");
  return SynchronizationResult::Synchronized;
}

SynchronizationResult TLibrary::SynchronizeICCProfiles() {
  if (!NeedsSynchronize()) return SynchronizationResult::NothingChanged;
  if (IsSynchronizationBlocked()) {
    dbg("Failed to synchronize ICC profiles due to an external lock!");
    return SynchronizationResult::Blocked;
  }
  const fs::path folder = GetPath("icc", {}, {}, "w");
  if (folder.empty()) return SynchronizationResult::Failed;
  dbg("Starting ICC Profiles synchornization...");
  return GetProcFac()->RegisterICCProfiles(folder, false) == 0 ? SynchronizationResult::Synchronized
                                                               : SynchronizationResult::Failed;
}
