/*
 * Loads, recalculates and drops the device link of a strategy. UnloadLinks moves the name of a
 * cached link to formerLink_, from where DeleteCachedDeviceLink takes it to delete the link in the
 * library. Unload and ReleaseLoadedObjects drop loaded objects but leave the name in the settings,
 * so the link can be loaded again.
 */
#include <utility>

#include "devicelink/tproc_link_fac.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "process/tprocfac.h"
#include "strategy/coltransf_ink_simulator.h"
#include "strategy/tcoltransf.h"

// The link that is kept for a strategy, and when links go.

using Policy = TQor::ColTransfDeviceLinkPolicy;

bool TColTransf::RecalculateDeviceLink(const TProcLink::Progress& progress) {
  if (settings_.linkPolicy != Policy::Cached) return true;
  if (LoadCMYKProcLink({.progress = progress}) != 0) return false;
  // Loading can succeed without giving a link. Then there is nothing to recalculate, and that
  // counts as success.
  return !links_.process || links_.process->Recalculate() == 0;
}

void TColTransf::UnloadLinks() {
  links_ = {};
  cachedLink_.reset();
  // An empty name is not moved, so a second call does not wipe out the former link that the first
  // one noted.
  if (settings_.linkPolicy == Policy::Cached && !settings_.linkName.empty())
    formerLink_ = {settings_.linkProduct, std::exchange(settings_.linkName, {})};
}

void TColTransf::DeleteCachedDeviceLink() {
  if (settings_.linkPolicy != Policy::Cached) return;
  UnloadLinks();
  // The note is taken out, so a repeated call deletes nothing.
  const auto former = std::exchange(formerLink_, {});
  const auto links = GetLibrary()->GetProcLinkFac();
  // Settings that were read from another strategy come with the link of that one.
  if (links && !name_.empty() && EqualsCi(former.name, name_))
    links->DeleteProcLink(former.product, former.name);
}

void TColTransf::Unload() {
  if (links_.process) links_.process->UnloadAcceleration();
  links_ = {};
  for (const auto& proc : {LoadSrcProc(), LoadDstProc()})
    if (proc) proc->Unload();
}

void TColTransf::ReleaseLoadedObjects() {
  if (simulator_) simulator_->Reset();
  substrate_ = {};
  links_ = {};
}
