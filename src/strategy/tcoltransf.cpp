#include "strategy/tcoltransf.h"

#include <algorithm>
#include <array>

#include "devicelink/tproc_link_fac.h"
#include "ink/database/tinkdatabase.h"
#include "ink/tbackground.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"
#include "strategy/coltransf_ink_simulator.h"
#include "strategy/job/conversion_setup.h"
#include "tqor/conversion_log.h"

// What a strategy is, its processes, and what goes when a setting changes.

bool TColTransf::IsLoggingAsked() {
  static const bool asked = lognam("ZEL_LOG_COLTRANSF") == "1";
  return asked;
}

TColTransf::TColTransf(std::shared_ptr<TLibrary> library, TQor::ColTransfType type)
    : TQorObj(std::move(library)), type_(type), settings_(type), logs_(IsLoggingAsked()) {}

TColTransf::~TColTransf() = default;

void TColTransf::SetName(std::string_view name) {
  if (!name.empty() && !EqualsCi(name, name_)) isSaved_ = false;
  name_ = name;
}

void TColTransf::Warn(std::string_view text) {
  if (error_.text.empty()) return SetError(text, true);
  if (error_.text.find(text) == std::string::npos) error_.text.append("\n").append(text);
}

int TColTransf::Fail(std::string_view text) {
  SetError(text, false);
  error_mess_fl(text);
  return -1;
}

int TColTransf::Refuse(std::string_view text) {
  error_mess_fl(text);
  return -1;
}

const char* TColTransf::Lend(std::string_view what, std::string text) {
  auto lent = lent_.find(what);
  if (lent == lent_.end()) lent = lent_.emplace(what, std::string()).first;
  if (lent->second != text) lent->second = std::move(text);
  return lent->second.c_str();
}

const char* const* TColTransf::Lend(std::string_view what, std::vector<std::string> texts) {
  std::vector<const char*>& list = lentLists_[std::string(what)];
  list.clear();
  for (std::string& text : texts)
    list.push_back(Lend(std::string(what) + " " + std::to_string(list.size()), std::move(text)));
  return list.data();
}

const std::vector<TQor::InkInfo>& TColTransf::Lend(std::vector<TQor::InkInfo> inks) {
  // Hosts may still read the same list.
  if (lentInks_ != inks) lentInks_ = std::move(inks);
  return lentInks_;
}

void TColTransf::Discard(Derived also) {
  referencedInks_.reset();
  // Proofs match the solids of spot inks by all their settings.
  if (also >= kSimulations || IsProof()) links_.spots.reset();
  if (links_.spots) links_.spots->onInks.clear();
  if (also >= kSimulations && simulator_) simulator_->Reset();
  if (also >= kLinks) UnloadLinks();
}

// ---- processes ----

bool TColTransf::HasStoredLink() const {
  using Policy = TQor::ColTransfDeviceLinkPolicy;
  if (settings_.linkPolicy == Policy::Named) return true;
  // Who saves another strategy in its place stores the link of that one, too.
  if (settings_.linkPolicy != Policy::Cached || settings_.linkName.empty() || IsReplaced()) return false;
  // A lost one is made anew of the same settings.
  const auto links = GetLibrary()->GetProcLinkFac();
  return links && links->GetProcNames(settings_.linkProduct, settings_.linkName);
}

TColTransf::Profiles TColTransf::GetSrcDstProfileNames() const {
  Profiles profiles{settings_.source, settings_.destination, settings_.intent,
                    settings_.process.blackGeneration, settings_.process.gamutMapping};
  const auto links = GetLibrary()->GetProcLinkFac();
  // On a substrate the link is made anew, but a strategy that was made over one has no other processes.
  if (!links || !HasStoredLink() || (GetSubstrateWfc() && !settings_.source.empty())) return profiles;
  const std::string &product = settings_.linkProduct, &name = settings_.linkName;
  const auto names = links->GetProcNames(product, name).value_or(TProcLinkFac::ProcNames{});
  if (GetSubstrateWfc()) {
    profiles.source = names.source;
    profiles.destination = names.destination;
    return profiles;
  }
  return {names.source, names.destination, links->GetCMatch(product, name), links->GetBlackMap(product, name),
          links->GetGamutMappingTechnique(product, name)};
}

TColTransf::Profiles TColTransf::Profiles::WithDefaults() const {
  Profiles complete = *this;
  if (source.empty()) complete.source = kDefaultProcess;
  if (destination.empty()) complete.destination = complete.source;
  return complete;
}

std::shared_ptr<TProc> TColTransf::LoadProc(const std::string& name, std::string_view function,
                                            std::string_view role) {
  const auto processes = GetLibrary()->GetProcFac();
  auto proc = processes ? processes->MakeProc(name) : nullptr;
  if (!proc)
    Fail("TColTransf::" + std::string(function) + " : Unable to load strategy " + std::string(role) +
         " profile " + name);
  return proc;
}

std::shared_ptr<TProc> TColTransf::LoadSrcProc() {
  return LoadProc(GetSrcDstProfileNames().WithDefaults().source, "LoadSrcProc", "source");
}

std::shared_ptr<TProc> TColTransf::LoadDstProc() {
  return LoadProc(GetSrcDstProfileNames().WithDefaults().destination, "LoadDstProc", "destination");
}

std::string TColTransf::GetLightProblem() const {
  const auto processes = GetLibrary()->GetProcFac();
  const Profiles names = GetSrcDstProfileNames().WithDefaults();
  const auto source = processes ? processes->FindProc(names.source) : nullptr,
             destination = source ? processes->FindProc(names.destination) : nullptr;
  if (!destination) return {};
  return FindCommonLight(*source, *destination, GetLibrary()->GetIlluminant(settings_.illuminant)).reason;
}

bool TColTransf::HasCloudProcesses() const {
  const auto processes = GetLibrary()->GetProcFac();
  const Profiles names = GetSrcDstProfileNames().WithDefaults();
  return processes && std::ranges::any_of(std::array{names.source, names.destination}, [&](const auto& name) {
           const auto process = processes->FindProc(name);
           return process && (process->IsCloudCache() || process->IsUsedToBeCloud());
         });
}

std::shared_ptr<const TWFC> TColTransf::GetSubstrateWfc() const {
  const int changeNumber = GetLibrary()->GetChangeNumber();
  if (settings_.substrate.IsEmpty() || (substrate_.wfc && substrate_.changeNumber == changeNumber))
    return substrate_.wfc;
  substrate_ = {changeNumber};
  const auto inks = GetLibrary()->GetInkDatabase();
  if (const InkHandle ink = inks ? inks->NewInkByInfo(settings_.substrate) : nullptr)
    substrate_.wfc = std::make_shared<const TWFC>(TWFC{std::make_shared<const TBackground>(ink)});
  return substrate_.wfc;
}
