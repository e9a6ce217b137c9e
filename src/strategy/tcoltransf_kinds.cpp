/*
 * Makes strategies and sets the values in which their kinds differ. Each New builds an object,
 * gives it processes or a named link, and then calls SetKindDefaults, which asks for the
 * destination and so has to come after them. Later changes of the destination or its free inks
 * come in through ApplyProfileUpdateSettings or UpdateForKind. The CMYK policies are settled
 * first, then the process black and last the special black, because ChooseSpecialBlack is given
 * the process settings.
 */
#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"
#include "strategy/tcoltransf.h"

// How strategies are made, and what is special about each kind.

using Black = TQor::BlackGeneration;
using Policy = TQor::ColTransfDeviceLinkPolicy;
using StrategyHandle = std::shared_ptr<TColTransf>;
using Type = TQor::ColTransfType;
using Update = TQor::ColTransfProfileUpdateSettings;
using TQor::CmykPolicy;

namespace {

// The products of links that are made for strategies.
constexpr std::string_view kClassicLinks = "dorvu", kOwnLinks = "coltrfrmpl";

// A library without a process factory is treated like one that lacks the process: the error is
// told and the result is false.
bool HasProcess(const TLibrary& library, const std::string& name, std::string_view role) {
  const auto processes = library.GetProcFac();
  if (processes && processes->MakeProc(name)) return true;
  error_mess_fl("TColTransfFac::MakeColTransf : The " + std::string(role) + " process " + name +
                " is not found in the database.");
  return false;
}

// The inks become channels of their own. A warning tells of those that cannot.
void KeepInOutput(TColTransf& strategy, const std::vector<TQor::InkInfo>& inks) {
  // The texts are gathered first, each read right after its own failure, since the next AdvItemAdd
  // may replace the error.
  std::vector<std::string> failures;
  for (const TQor::InkInfo& ink : inks)
    if (strategy.AdvItemAdd(-1, {.ink = ink}, TQor::ColTransfInkOption::KeepInOutput) != 0)
      failures.push_back(strategy.GetError().text);
  if (failures.empty()) return;
  // The error of the last failed ink is emptied before the texts are told again as warnings. An
  // ink that cannot be kept thus does not make the new strategy a failed one.
  strategy.SetError({}, false);
  for (const std::string& failure : failures) strategy.Warn(failure);
}

// What becomes of a policy when the inks of the destination change.
CmykPolicy Follow(const Update& update, TQor::InkSet oldInks, TQor::InkSet newInks, CmykPolicy policy) {
  // With FollowInks a change from CMYK to CMY gives Off and one from CMY to CMYK gives Always,
  // while CMYK to CMYK leaves the policy alone. FromDestination looks at the new inks alone. Set
  // takes the policy of the update, but just where UseCmykPolicy says so.
  const bool wasCmyk = oldInks == TQor::InkSet::CMYK, isCmyk = newInks == TQor::InkSet::CMYK;
  if (update.Mode == Update::Set) return update.UseCmykPolicy ? update.CmykPolicy : policy;
  if (update.Mode == Update::FollowInks && wasCmyk == isCmyk) return policy;
  return isCmyk ? CmykPolicy::Always : CmykPolicy::Off;
}

// The black of process inks where both processes have one. A single change keeps what suits the kind.
Black ChooseProcessBlack(Type type, int mode, Black current, bool usesFurtherInks) {
  // Keeps the current black if it is the one named first and the mode is not FromDestination. A
  // Digital strategy at SameAmount stays there when its inks change, but one at Maximum goes to
  // SamePure.
  const auto keepOr = [&](Black kept, Black otherwise) {
    return mode != Update::FromDestination && current == kept ? kept : otherwise;
  };
  switch (type) {
    case Type::Orlend:
      return usesFurtherInks ? Black::Maximum : keepOr(Black::SamePure, Black::Separation);
    case Type::Digital:
      return keepOr(Black::SameAmount, Black::SamePure);
    case Type::Proof:
      return Black::SameAmount;
    default:
      return Black::SamePure;
  }
}

}  // namespace

// ---- making ----

StrategyHandle TColTransf::New(std::shared_ptr<TLibrary> library, Type type) {
  const auto strategy = std::make_shared<TColTransf>(std::move(library), type);
  const std::string process(kDefaultProcess);
  // Raised over both Begin and SetKindDefaults, because an Orlend strategy goes through its
  // defaults while it has no processes yet.
  strategy->awaitsProcesses_ = true;
  // An Orlend strategy waits for its processes.
  if (!strategy->IsOrlend())
    strategy->Begin({.product = std::string(strategy->IsDigital() ? kOwnLinks : kClassicLinks),
                     .source = process,
                     .destination = process});
  strategy->SetKindDefaults();
  strategy->awaitsProcesses_ = false;
  return strategy;
}

StrategyHandle TColTransf::New(std::shared_ptr<TLibrary> library, Type type, const Between& processes) {
  const auto strategy = std::make_shared<TColTransf>(std::move(library), type);
  strategy->Begin(processes);
  strategy->SetKindDefaults();
  // Other kinds than Classic have chosen one, unless they were told.
  if (processes.blackGeneration != Black::Separation) {
    // SetKindDefaults may have replaced the black that Begin stored, so the requested one is set
    // again, and the special black is chosen anew because it depends on it. Separation counts as
    // no request: whoever passes it gets what the kind chooses.
    strategy->SetBlackGeneration(processes.blackGeneration);
    strategy->UpdateSpecialBlackGeneration(Update::FromDestination);
  }
  return strategy;
}

StrategyHandle TColTransf::NewBetweenStored(std::shared_ptr<TLibrary> library, Type type, Between processes,
                                            const std::vector<TQor::InkInfo>& keptInks) {
  // An empty destination stands for the source, and this has to be filled in before both names are
  // looked up.
  if (processes.destination.empty()) processes.destination = processes.source;
  if (!HasProcess(*library, processes.source, "source") ||
      !HasProcess(*library, processes.destination, "destination"))
    return nullptr;
  // The library is moved away here, so the checks above have to come first.
  auto strategy = New(std::move(library), type, processes);
  KeepInOutput(*strategy, keptInks);
  return strategy;
}

StrategyHandle TColTransf::New(std::shared_ptr<TLibrary> library, Type type, std::string_view product,
                               std::string_view link, TQor::Resolution resolution) {
  const auto strategy = std::make_shared<TColTransf>(std::move(library), type);
  // The processes come from the link, so it is set before their names are asked for. A Classic
  // strategy is returned even if the link gives no source; for the other kinds the result is null.
  strategy->SetDeviceLinkPolicy(Policy::Named, product, link);
  // The others would have no processes.
  if (!strategy->IsClassic() && strategy->GetSrcDstProfileNames().source.empty()) return nullptr;
  strategy->settings_.resolution = resolution;
  strategy->SetKindDefaults();
  return strategy;
}

// The destination has to be set before it can be loaded, and both CMYK policies are chosen from
// what was loaded. Without a destination they stay as they are. NoteChoices comes last so that it
// sees the finished settings.
void TColTransf::Begin(const Between& processes) {
  SetSrcDstProfiles(processes.source, processes.destination, {}, {}, {});
  if (const auto press = LoadDstProc()) {
    settings_.process.cmykPolicy = ChoosePolicy(*press);
    settings_.special.cmykPolicy = ChooseSpecialPolicy(*press);
  }
  settings_.linkProduct = processes.product;
  settings_.resolution = processes.resolution;
  settings_.process.blackGeneration = processes.blackGeneration;
  settings_.intent = processes.intent;
  NoteChoices();
}

void TColTransf::SetKindDefaults() {
  // A Classic strategy keeps the settings it has, apart from the special black, which depends on
  // the press.
  if (IsClassic()) return UpdateSpecialBlackGeneration(Update::FromDestination);
  SetUseOptimizedDGC(false);
  if (!IsProof()) SetInksOrSolidsMatch(TQor::ColTransfMatch::Solids);
  if (!IsOrlend()) SetDeviceLinkPolicy(Policy::Cached, {}, {});
  // Digital strategies leave here. ApplyProfileUpdateSettings would choose the policy from the
  // destination again and could replace Always.
  if (IsDigital()) {
    SetCMYKPolicy(CmykPolicy::Always);
    UpdateForKind(Update::FromDestination, {});
    return;
  }
  if (IsProof()) SetMaxBackgroundDeltaEThreshold(2);
  if (IsOrlend()) {
    SetGamutMappingTechnique(TQor::GamutMapping::AlongHue);
    SetConvertOpaqueInks(0);
    SetConvertUnregisteredInks(0);
  }
  // Nothing has changed yet, so the same inks serve as old and new. With FromDestination the old
  // ones have no influence on the policies anyway.
  const TQor::InkSet inks = GetDstInkSetExcludingInksMC();
  ApplyProfileUpdateSettings({.Mode = Update::FromDestination}, inks, inks,
                             GetSrcDstProfileNames().destination);
}

// ---- after a change ----

void TColTransf::ApplyProfileUpdateSettings(const Update& update, TQor::InkSet oldInks, TQor::InkSet newInks,
                                            std::string_view oldDestination) {
  if (update.Mode == Update::Keep) return;
  // This has to come before UpdateForKind, because the process black is not touched while the
  // policy is Named. With Set, the policy of the link stays as it is.
  if (IsOrlend() && update.Mode != Update::Set) SetDeviceLinkPolicy(Policy::Cached, kOwnLinks, {});

  const auto follow = [&](CmykPolicy policy) { return Follow(update, oldInks, newInks, policy); };
  // Orlend strategies, and Digital ones with a unified process link, derive the process policy
  // from the change of inks. Proof and the other Digital ones ask the destination, and Classic
  // ones keep theirs.
  if (IsOrlend() || (IsDigital() && settings_.unifiedForProcess))
    SetCMYKPolicy(follow(settings_.process.cmykPolicy));
  else if (const auto press = IsClassic() ? nullptr : LoadDstProc())
    SetCMYKPolicy(ChoosePolicy(*press));
  // The special policy follows the inks for each kind, Classic included.
  Put(settings_.special.cmykPolicy, follow(settings_.special.cmykPolicy));

  UpdateForKind(update.Mode, oldDestination);
  // Gravure needs a link for all inks.
  if (settings_.overprintModel == TQor::OverprintModel::Gravure && !UseUnifiedDeviceLinkForProcessAndSpot())
    SetOverprintModel(TQor::OverprintModel::Classic);
}

void TColTransf::UpdateForKind(int mode, std::string_view oldDestination) {
  UpdateProcessGCRForKind(mode, oldDestination);
  UpdateSpecialBlackGeneration(mode);
}

// Chooses the black generation and its parameters for process inks. The old destination has to be
// the name from before the change; an empty one means that the destination did not change, and
// then the parameters of Classic and Digital strategies stay.
void TColTransf::UpdateProcessGCRForKind(int mode, std::string_view oldDestination) {
  // A named link brings its black.
  if (settings_.linkPolicy == Policy::Named) return;
  const auto processes = GetLibrary()->GetProcFac();
  const auto source = LoadSrcProc(), press = LoadDstProc();
  if (!press) return;
  if (source == press) SetBlackPointCompensation(false);
  const std::vector<bool> mask = GetMcChannelMask();
  // In these cases there is no black to steer: both processes are the same, the press has no CMYK
  // black, an ICC profile separates by itself, or the free channels are just CMY. So the
  // parameters go and the black becomes Separation, except that an Orlend strategy keeps its black
  // when just the inks changed.
  if (source == press || !press->HasCmykBlack() || press->IsICCProc() || press->IsCMYMask(mask)) {
    SetProcessGCRParam(nullptr);
    if (press->IsICCProc()) SetProcessUseB2A(true);
    if (IsDigital()) SetForceUseUnifiedDeviceLinksForProcess(false);
    if (!IsOrlend() || mode != Update::FollowInks) SetBlackGeneration(Black::Separation);
    return;
  }

  const bool usesFurtherInks = UsesFurtherInks(*press, settings_.process);
  const Black current = settings_.process.blackGeneration;
  const bool hasSourceBlack = source && source->HasCmykBlack();
  // Without a black in the source there is nothing to keep, so the destination separates. With
  // one, an Orlend strategy gets Maximum if further inks are used; otherwise it keeps SamePure on
  // a change of inks and gets Separation in other cases.
  SetBlackGeneration(hasSourceBlack ? ChooseProcessBlack(type_, mode, current, usesFurtherInks)
                                    : Black::Separation);
  if (IsOrlend() && hasSourceBlack) SetProcessUseB2A(false);

  const std::string old(oldDestination);
  // Orlend and Proof strategies start from new default parameters at each change, so parameters
  // set earlier are replaced. The other kinds lose theirs just if the old destination had no
  // result from GetBPres or was an ICC process.
  if (IsOrlend() || IsProof())
    SetProcessGCRParam(TProcLinkGCRPar::NewDefault({.smoothBlack = true}));
  else if (!old.empty() && (!processes->GetBPres(old) || processes->IsICCProc(old)))
    SetProcessGCRParam(nullptr);
  // Asked after the parameters are settled, because HasBlackPreset looks at the process settings.
  if (IsDigital() && press->IsMCProc() && !press->IsExtendedGamutProc())
    SetForceUseUnifiedDeviceLinksForProcess(settings_.process.HasBlackPreset());
}

void TColTransf::UpdateSpecialBlackGeneration(int mode) {
  const auto press = mode == Update::Keep ? nullptr : LoadDstProc();
  if (!press) return;
  const int inks = press->GetNrInks();

  // These two keep what somebody chose, where it still means something.
  const bool choosesItself = IsOrlend() || IsDigital();
  // A black that was chosen can stay unless the free inks are just CMY, the press is an ICC
  // process with more than four inks, or the black is OfProcess on a press that is not N and K. An
  // ICC process with seven inks thus gets a new choice.
  const bool isPossible = GetDstInkSetExcludingInksMC() != TQor::InkSet::CMY &&
                          !(inks > 4 && press->IsICCProc()) &&
                          (settings_.special.blackGeneration != Black::OfProcess || press->IsNAndKProc());
  // The black survives just if three things meet: the inks alone changed, the kind is Orlend or
  // Digital, and the black is still possible.
  if (mode != Update::FollowInks || !choosesItself || !isPossible)
    SetSpecialBlackGeneration(ChooseSpecialBlack(*press, settings_.process, settings_.special));
  if (choosesItself) SetSpecialUseB2A(press->IsICCProc() && (inks > 4 || IsGlossPress(*press)));
}
