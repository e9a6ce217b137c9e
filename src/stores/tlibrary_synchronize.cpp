#include <algorithm>

#include "curve/tcurvefactory.h"
#include "devicelink/black/tproc_link_gcr_par_fac.h"
#include "devicelink/tproc_link_fac.h"
#include "ink/database/tinkdatabase.h"
#include "inklimit/tinklimitfac.h"
#include "library/tlibrary.h"
#include "platform/files/locks.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"
#include "strategy/tcoltransf_fac.h"

// Taking over what other programs, or other libraries of this one, have changed in the tree.

using TQor::SynchronizationResult;

class TQor::SynchronizationBlocker {
 public:
  explicit SynchronizationBlocker(std::shared_ptr<FileLock> lock) : lock_(std::move(lock)) {}

 private:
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

struct TLibrary::SharedStore {
  std::string_view doing, failure;
  bool (*hasChanged)(const TLibrary& library);
  // Also called when something else has changed. 0 when done.
  int (*takeOver)(TLibrary& library);
  bool isVital = true;
  bool concernsOthers = true;  // they are made of what it holds
};

std::span<const TLibrary::SharedStore> TLibrary::GetSharedStores() {
  using Here = const TLibrary&;
  static constexpr SharedStore kStores[] = {
      {"Reloading Profiles...", "Reload Profiles failed!",
       [](Here l) { return l.GetProcFac()->HasOutsideChanges(); },
       [](TLibrary& l) { return l.LoadProcesses(); }},
      {"Synchronizing Ink Database...", "Synchronizing Ink Database failed!",
       [](Here l) { return l.GetInkDatabase()->AnyBookIsChangedFromOutside(); },
       [](TLibrary& l) { return l.GetInkDatabase()->Synchronize(); }},
      // Links may have waited for their processes.
      {"Reloading Device Links...", "Reload Device Links failed!",
       [](Here l) { return l.GetProcLinkFac()->HasChangedCacheFiles(); },
       [](TLibrary& l) { return l.GetProcLinkFac()->LoadProcLinks(); }},
      {"Synchronizing Color Strategies...", "Synchronize Color Strategies failed!",
       [](Here l) { return l.GetColTransfFac()->HasChanged(); },
       [](TLibrary& l) {
         l.GetColTransfFac()->Synchronize();
         return 0;
       }},
      {"Reloading Black generation presets...", "Reload Black generation presets failed!",
       [](Here l) { return l.GetGCRParFac()->HasChangedCacheFiles(); },
       [](TLibrary& l) {
         if (l.GetGCRParFac()->HasChangedCacheFiles()) l.GetGCRParFac()->Load();
         return 0;
       }},
      {"Reloading curves...", "Reload curves failed!",
       [](Here l) { return l.GetCurveFactory()->HaveFilesChanged(); },
       [](TLibrary& l) { return l.GetCurveFactory()->ReloadCurves(); }, false},
      {"Synchronizing Ink Limitations...", "Synchronizing Ink Limitations failed!",
       [](Here l) { return l.GetInkLimitFac()->HasChanged(); },
       [](TLibrary& l) {
         l.GetInkLimitFac()->Synchronize();
         return 0;
       },
       false, false},
  };
  return kStores;
}

bool TLibrary::NeedsSynchronize() const {
  // Unloaded, it has no stores.
  return GetColTransfFac() && std::ranges::any_of(GetSharedStores(), [this](const SharedStore& store) {
           return store.hasChanged(*this);
         });
}

SynchronizationResult TLibrary::Synchronize() {
  const auto lock = LockLoading();
  if (!NeedsSynchronize()) return SynchronizationResult::NothingChanged;
  if (IsSynchronizationBlocked()) {
    dbg("Failed to synchronize ZelQor due to an external lock!");
    return SynchronizationResult::Blocked;
  }
  dbg("Starting ZelQor synchronization:");
  const bool concernsAll = std::ranges::any_of(GetSharedStores(), [this](const SharedStore& store) {
    return store.concernsOthers && store.hasChanged(*this);
  });
  for (const SharedStore& store : GetSharedStores()) {
    if (!concernsAll && store.concernsOthers) continue;
    dbg(store.doing);
    if (store.takeOver(*this) == 0) continue;
    error_mess_fl("TLibrary::Synchronize : " + std::string(store.failure));
    if (store.isVital) return SynchronizationResult::Failed;
  }
  dbg("ZelQor synchronization finished.");
  return SynchronizationResult::Synchronized;
}

SynchronizationResult TLibrary::SynchronizeICCProfiles() {
  const auto lock = LockLoading();
  if (const auto processes = GetProcFac(); !processes || !processes->HasOutsideChanges())
    return SynchronizationResult::NothingChanged;
  if (IsSynchronizationBlocked()) {
    dbg("Failed to synchronize ICC profiles due to an external lock!");
    return SynchronizationResult::Blocked;
  }
  dbg("Starting ICC Profiles synchornization...");
  const int status = GetProcFac()->RegisterICCProfiles(GetPath("icc", {}, {}, "w"), false);
  return status == 0 ? SynchronizationResult::Synchronized : SynchronizationResult::Failed;
}
