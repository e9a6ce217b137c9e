/*
 * Takes changes on disk into a loaded library, and lets callers hold that off for a while.
 * Synchronize and SynchronizeICCProfiles ask the same questions in the same order: whether
 * something changed, whether the library is there, whether it is blocked. Only then do they take
 * over. Both run under the loading lock, which BlockSynchronization takes too. A blocker works in
 * two ways: in this library by the life of blocker_, and elsewhere by a lock file.
 */
#include <algorithm>

#include "platform/files/locks.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"
#include "stores/store_kind.h"

// Taking over what other programs, or other libraries of this one, have changed in the tree.

using TQor::SynchronizationResult;

class TQor::SynchronizationBlocker {
 public:
  explicit SynchronizationBlocker(std::shared_ptr<FileLock> lock) : lock_(std::move(lock)) {}

 private:
  // With null here the blocker still works in this library, since IsSynchronizationBlocked looks
  // at the blocker's life and not at this lock.
  const std::shared_ptr<FileLock> lock_;  // null when somebody else held it
};

namespace {

fs::path BlockerFile(const TLibrary& library) {
  return library.GetPath("cmn", "synchronization_blocker", "lock", "w");
}

}  // namespace

// Waits for a running synchronisation, so that none works while the blocker lives.
std::shared_ptr<TQor::SynchronizationBlocker> TLibrary::BlockSynchronization() {
  const auto lock = LockLoading();
  // blocker_ is weak: callers at the same time share one blocker, which ends with the last of
  // them.
  auto blocker = blocker_.lock();
  if (!blocker)
    blocker_ = blocker = std::make_shared<TQor::SynchronizationBlocker>(flock_get(BlockerFile(*this)));
  return blocker;
}

bool TLibrary::IsSynchronizationBlocked() const {
  if (!blocker_.expired()) return true;
  if (!flock_held(BlockerFile(*this))) return false;
  dbg("Synchronization is blocked by w/cmn/synchronization_blocker.lock!");
  return true;
}

bool TLibrary::IsThere() const {
  if (HasAreas()) return true;
  error_mess_fl("TLibrary::Synchronize : The library " + Ostrel::ToUTF8String(root_) +
                " is not there now. What was loaded stays in use.");
  return false;
}

std::vector<TLibrary::StoreKind::Follow> TLibrary::StoreKind::ThatFollow() {
  std::vector<Follow> all;
  for (const StoreKind& kind : All())
    if (kind.follow) all.push_back(*kind.follow);
  std::ranges::sort(all, {}, &Follow::place);
  return all;
}

bool TLibrary::NeedsSynchronize() const {
  // Unloaded, it has no stores.
  return GetColTransfFac() && std::ranges::any_of(StoreKind::ThatFollow(), [this](const auto& store) {
           return store.hasChanged(*this);
         });
}

SynchronizationResult TLibrary::Synchronize() {
  const auto lock = LockLoading();
  if (!NeedsSynchronize()) return SynchronizationResult::NothingChanged;
  // IsThere reports an error, so it is asked only once there is something to take over.
  if (!IsThere()) return SynchronizationResult::Failed;
  if (IsSynchronizationBlocked()) {
    dbg("Failed to synchronize ZelQor due to an external lock!");
    return SynchronizationResult::Blocked;
  }
  dbg("Starting ZelQor synchronization:");
  const auto stores = StoreKind::ThatFollow();
  // Settled before the first takeOver. One changed store that concerns others sends the pass
  // through all stores, in order of place. Without one, those that concern others are skipped and
  // the rest are taken over.
  const bool concernsAll = std::ranges::any_of(
      stores, [this](const auto& store) { return store.concernsOthers && store.hasChanged(*this); });
  for (const auto& store : stores) {
    if (!concernsAll && store.concernsOthers) continue;
    dbg(store.takingOver);
    // 0 is success. A failure is reported either way, but only a vital store ends the pass; after
    // another one the result is still Synchronized.
    if (store.takeOver(*this) == 0) continue;
    error_mess_fl("TLibrary::Synchronize : " + std::string(store.failure));
    if (store.isVital) return SynchronizationResult::Failed;
  }
  dbg("ZelQor synchronization finished.");
  return SynchronizationResult::Synchronized;
}

SynchronizationResult TLibrary::SynchronizeICCProfiles() {
  const auto lock = LockLoading();
  // No process factory counts as no change.
  if (const auto processes = GetProcFac(); !processes || !processes->HasOutsideChanges())
    return SynchronizationResult::NothingChanged;
  if (!IsThere()) return SynchronizationResult::Failed;
  if (IsSynchronizationBlocked()) {
    dbg("Failed to synchronize ICC profiles due to an external lock!");
    return SynchronizationResult::Blocked;
  }
  dbg("Starting ICC Profiles synchornization...");
  const int status = GetProcFac()->RegisterICCProfiles(GetPath("icc", {}, {}, "w"), false);
  return status == 0 ? SynchronizationResult::Synchronized : SynchronizationResult::Failed;
}
