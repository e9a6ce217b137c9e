#include "strategy/tcoltransf.h"

#include "devicelink/tproc_link_fac.h"
#include "ink/database/tinkdatabase.h"
#include "ink/tbackground.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"
#include "strategy/coltransf_ink_simulator.h"
#include "strategy/job/conversion_setup.h"
#include "tqor/conversion_log.h"

// What a strategy is, and what goes when a setting changes.

bool TColTransf::IsLoggingAsked() {
  static const bool asked = lognam("ZEL_LOG_COLTRANSF") == "1";
  return asked;
}

TColTransf::TColTransf(std::shared_ptr<TLibrary> library, TQor::ColTransfType type)
    : InkConverter(std::move(library), type, StrategySettings(type)), logs_(IsLoggingAsked()) {}

TColTransf::~TColTransf() = default;

void TColTransf::SetName(std::string_view name) {
  if (!name.empty() && !EqualsCi(name, name_)) isSaved_ = false;
  name_ = name;
}

void TColTransf::Discard(Derived also) {
  referencedInks_.reset();
  // Proofs match the solids of spot inks by all their settings.
  if (also >= kSimulations || IsProof()) links_.spots.reset();
  if (links_.spots) links_.spots->onInks.clear();
  if (also >= kSimulations && simulator_) simulator_->Reset();
  if (also >= kLinks) UnloadLinks();
}
