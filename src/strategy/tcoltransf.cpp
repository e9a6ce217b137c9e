/*
 * Keeps what is derived from a strategy in step with its name and settings, and manages its cached
 * device link. Discard counts each change, drops what is cached of inks, and resets simulations
 * and links as far as its argument asks. UnloadLinks lets a link go without deleting it from the
 * library; ownLink_ still names it until DeleteCachedDeviceLink does that.
 */
#include "strategy/tcoltransf.h"

#include <utility>

#include "devicelink/tproc_link_fac.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "process/tproc.h"
#include "strategy/coltransf_ink_simulator.h"
#include "strategy/job/conversion_setup.h"

// What a strategy is, and what goes when a setting changes.

using Policy = TQor::ColTransfDeviceLinkPolicy;

bool TColTransf::IsLoggingAsked() {
  // Read once; later strategies get the same answer.
  static const bool asked = lognam("ZEL_LOG_COLTRANSF") == "1";
  return asked;
}

TColTransf::TColTransf(std::shared_ptr<TLibrary> library, TQor::ColTransfType type)
    : InkConverter(std::move(library), type, StrategySettings(type)), logs_(IsLoggingAsked()) {}

TColTransf::~TColTransf() = default;

void TColTransf::SetName(std::string_view name) {
  // This comes before name_ changes, so the refinements are listed under the old name. From "Abc"
  // to "ABC" only the spelling changes.
  if (!EqualsCi(name, name_)) {
    ownLink_ = {};
    settings_.pressRefinements = ListPressRefinements();
  }
  if (!name.empty() && !EqualsCi(name, name_)) isSaved_ = false;
  name_ = name;
}

void TColTransf::Discard(Derived also) {
  ++changes_;
  referencedInks_.reset();
  madeValues_ = {};
  for (AdvOptItem& item : settings_.items) {
    if (!item.isChosen || !item.IsMade()) continue;
    item.madeBy = ChooseOption();
    if (item.IsConverted()) item.option = item.madeBy;
  }
  links_.spots.reset();
  // Relies on the order of Derived: kLinks is above kSimulations, so it resets the simulator, too.
  if (also >= kSimulations && simulator_) simulator_->Reset();
  if (also >= kLinks) UnloadLinks();
}

// ---- links ----

bool TColTransf::RecalculateDeviceLink(const TProcLink::Progress& progress) {
  if (settings_.linkPolicy != Policy::Cached) return true;
  if (LoadCMYKProcLink({.progress = progress}) != 0) return false;
  return !links_.process || links_.process->Recalculate() == 0;
}

void TColTransf::UnloadLinks() {
  links_ = {};
  cachedLink_.reset();
  if (settings_.linkPolicy == Policy::Cached) settings_.linkName.clear();
}

void TColTransf::DeleteCachedDeviceLink(const TColTransf* successor) {
  if (settings_.linkPolicy != Policy::Cached) return;
  UnloadLinks();
  // Emptying ownLink_ first means that a second call finds no name and deletes nothing.
  const auto own = std::exchange(ownLink_, {});
  const auto links = GetLibrary()->GetProcLinkFac();
  const bool isKept = successor && successor->HasOwnLink(own.product, own.name);
  if (links && !own.name.empty() && !isKept) links->DeleteProcLink(own.product, own.name);
}

void TColTransf::Unload() {
  // This copy outlives the reset below and counts as one user; the library's list makes two, and a
  // third is somebody else.
  auto link = links_.process;
  links_ = {};
  if (simulator_) simulator_->Reset();
  // The list of stored links has it, too. Others go on with its tables.
  if (link && link.use_count() <= 2) link->UnloadAcceleration();
  link.reset();
  if (const auto source = LoadSrcProc()) source->Unload();
  if (const auto destination = LoadDstProc()) destination->Unload();
}

void TColTransf::ReleaseLoadedObjects() {
  if (simulator_) simulator_->Reset();
  substrate_ = {};
  links_ = {};
}
