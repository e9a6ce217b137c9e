/*
 * Finds out whether files of the tree have changed outside this library and reads the stores
 * concerned again. NeedsSynchronize only asks; Synchronize and SynchronizeICCProfiles do the work
 * under the lock of loading, after checking that nobody blocks them. A block is an object that the
 * caller keeps: blocker_ shows it to this library, and a lock file in "w" shows it to others.
 */
#include "curve/tcurvefactory.h"
#include "devicelink/black/tproc_link_gcr_par_fac.h"
#include "devicelink/tproc_link_fac.h"
#include "ink/database/tinkdatabase.h"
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
  // The library keeps only a weak pointer, so later callers share the living blocker and the block
  // ends with its last holder. A blocker whose file lock is null still blocks this library,
  // because IsSynchronizationBlocked looks at blocker_ first.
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

// As in the five checks below, a store that is not there counts as unchanged, so asking before the
// load is allowed.
bool TLibrary::HaveInksChanged() const {
  const auto inks = GetInkDatabase();
  return inks && inks->AnyBookIsChangedFromOutside();
}

bool TLibrary::HaveProcessesChanged() const {
  const auto processes = GetProcFac();
  return processes && processes->HasOutsideChanges();
}

bool TLibrary::HaveLinksChanged() const {
  const auto links = GetProcLinkFac();
  return links && links->HasChangedCacheFiles();
}

bool TLibrary::HaveStrategiesChanged() const {
  const auto strategies = GetColTransfFac();
  return strategies && strategies->HasChanged();
}

bool TLibrary::HasBlackGenerationChanged() const {
  const auto sets = GetGCRParFac();
  return sets && sets->HasChangedCacheFiles();
}

bool TLibrary::HaveCurvesChanged() const {
  const auto curves = GetCurveFactory();
  return curves && curves->HaveFilesChanged();
}

bool TLibrary::NeedsSynchronize() const {
  // Stops at the first store that has changed; the later ones are then not examined.
  return HaveInksChanged() || HaveProcessesChanged() || HaveLinksChanged() || HaveStrategiesChanged() ||
         HasBlackGenerationChanged() || HaveCurvesChanged();
}

SynchronizationResult TLibrary::Synchronize() {
  const auto lock = LockLoading();
  // Kept from before the reloading, because the answer is needed again once the processes have
  // been read.
  const bool haveInksChanged = HaveInksChanged();
  // Asked before the block, so an unchanged tree gives NothingChanged even while somebody blocks.
  if (!NeedsSynchronize()) return SynchronizationResult::NothingChanged;
  if (IsSynchronizationBlocked()) {
    dbg("Failed to synchronize ZelQor due to an external lock!");
    return SynchronizationResult::Blocked;
  }
  dbg("Starting ZelQor synchronization:");
  dbg("Reloading Profiles...");
  if (LoadProcesses() != 0) {
    error_mess_fl("TLibrary::Synchronize : Reload Profiles failed!");
    // The inks, links, strategies and curves have not been touched at this point, and generation_
    // keeps its value.
    return SynchronizationResult::Failed;
  }
  if (haveInksChanged) {
    dbg("Synchronizing Ink Database...");
    GetInkDatabase()->Synchronize();
    ForgetInksOfProcesses();
  }
  // Links may have waited for their processes.
  dbg("Reloading Device Links...");
  // Read again whatever has changed. A failure ends the run, but processes and inks that were
  // already taken over stay; nothing is rolled back.
  if (GetProcLinkFac()->LoadProcLinks() != 0) {
    error_mess_fl("TLibrary::Synchronize : Reload Device Links failed!");
    return SynchronizationResult::Failed;
  }
  dbg("Synchronizing Color Strategies...");
  GetColTransfFac()->Synchronize();
  // Asked afresh, not remembered like the inks. A true answer also proves that the store exists,
  // so the call below has an object.
  if (HasBlackGenerationChanged()) {
    dbg("Reloading Black generation presets...");
    GetGCRParFac()->Load();
  }
  dbg("Reloading curves...");
  // Only reported: the run goes on and still counts as synchronized.
  if (GetCurveFactory()->ReloadCurves() != 0) error_mess_fl("TLibrary::Synchronize : Reload curves failed!");
  // Raised last, so a new number appears only after the stores have been gone through; runs that
  // return earlier leave it alone.
  ++generation_;
  dbg("ZelQor synchronization finished.");
  return SynchronizationResult::Synchronized;
}

// The small form for profiles: it reads "icc" in "w" again and leaves "r", the process indexes and
// "cloudproc" to Synchronize. The order of the checks is the same, change first and block second.
SynchronizationResult TLibrary::SynchronizeICCProfiles() {
  const auto lock = LockLoading();
  if (!HaveProcessesChanged()) return SynchronizationResult::NothingChanged;
  if (IsSynchronizationBlocked()) {
    dbg("Failed to synchronize ICC profiles due to an external lock!");
    return SynchronizationResult::Blocked;
  }
  dbg("Starting ICC Profiles synchornization...");
  // The false says that this is not the read area, as in LoadProcesses.
  const int status = GetProcFac()->RegisterICCProfiles(GetPath("icc", {}, {}, "w"), false);
  return status == 0 ? SynchronizationResult::Synchronized : SynchronizationResult::Failed;
}
