/*
 * Changes the settings of a colour conversion strategy and brings what hangs on them into line:
 * stored links, ink choices, extra inks, values for special inks and messages. Setters mostly
 * store through Put and let its result decide whether any further work is needed. A change of
 * processes or of link policy has a fixed order: FollowPress writes down what holds for the old
 * press, the settings are replaced, and NoteChoices records the choices for the new state. A named
 * link hands over its settings when it is taken up, and its limits when it is left.
 */
#include <algorithm>
#include <utility>

#include "devicelink/black/tgcrblackgenerationveltrapresetfac.h"
#include "devicelink/black/tproc_link_gcr_par_fac.h"
#include "devicelink/limits/color_cleaner.h"
#include "devicelink/tproc_link_fac.h"
#include "devicelink/tproc_link_refinement.h"
#include "ink/database/tinkdatabase.h"
#include "inkset/inksettable.h"
#include "library/rendering_intents.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "platform/text/reasons.h"
#include "process/tprocfac.h"
#include "strategy/tcoltransf.h"

// What a strategy is set to, and what else follows from a change.

using Policy = TQor::ColTransfDeviceLinkPolicy;
using Recalculate = TQor::ColTransfRecalculateAdvItem;
using BlackSet = std::shared_ptr<const TProcLinkGCRPar>;

namespace {

// Inks that cannot be told count as cyan, magenta, yellow and black.
TQor::InkSet GetInkSet(const std::shared_ptr<TProc>& proc) {
  return proc ? proc->GetInkSet(true) : TQor::InkSet::CMYK;
}

using InkNames = std::vector<TQor::InkInfo>;

// Values for an ink of one press go over to the ink that has its part on another one, whatever that is
// called.
void TakeValuesToPress(const TLibrary& library, const InkNames& from, const InkNames& to,
                       std::vector<AdvOptItem>& items) {
  // Inks are compared as whole InkInfo values, so the same part under another name counts as a
  // different ink.
  const auto has = [](const InkNames& press, const TQor::InkInfo& ink) {
    return std::ranges::find(press, ink) != press.end();
  };
  // If the new press has each of the old inks, nothing needs another name.
  if (items.empty() || std::ranges::all_of(from, [&](const auto& ink) { return has(to, ink); })) return;
  // Each list runs parallel to its inks: parts[i] belongs to from[i], and a position in
  // partsOfOther is also one in to.
  const auto parts = GetInkSetInks(library, from, true), partsOfOther = GetInkSetInks(library, to, true);
  for (std::size_t i = 0; i < parts.size(); ++i) {
    const auto found = std::ranges::find(partsOfOther, parts[i]);
    // An ink keeps its values under its own name if it has no part, if no ink of the new press has
    // that part, or if the new press has the ink itself.
    if (parts[i] == TQor::InkSetInk::None || found == partsOfOther.end() || has(to, from[i])) continue;
    const TQor::InkInfo& other = to[found - partsOfOther.begin()];
    // An ink that the old press had too may already have values of its own in an item. Renaming
    // another one to it would put the same ink there twice, so such a pair is left alone.
    if (!has(from, other))
      for (AdvOptItem& item : items) std::ranges::replace(item.valueInks, from[i], other);
  }
}

// Null for an unknown name.
BlackSet FindBlackSet(const TLibrary& library, std::string_view name) {
  if (name.empty()) return nullptr;  // of which the presets make a new one
  const auto sets = library.GetGCRParFac();
  const auto presets = library.GetBlackGenerationPresetFac();
  // A set can be found only if there is a factory, so the test below may use sets wherever set is
  // not null.
  const BlackSet set = sets ? sets->Find(name) : nullptr;
  // A preset of that name goes before a ready set, too.
  const bool isPreset =
      presets && (!set || (!sets->IsStored(name) && presets->GetPresets().contains(std::string(name))));
  // A stored set wins over a preset of the same name. The preset is taken if no set was found, or
  // if the one found isn't stored and the presets list the name.
  return isPreset ? presets->Find(name) : set;
}

}  // namespace

// Writes the present outcome of ChooseForPress into the settings. Call it before the source, the
// destination or the link changes, as the choice is made from the state at the time of the call.
// Only the policies, the black generation and the record of choices are copied; black sets and
// tolerances stay as they are.
void TColTransf::FollowPress() {
  const Choices now = ChooseForPress();
  settings_.process.cmykPolicy = now.process.cmykPolicy;
  settings_.process.blackGeneration = now.process.blackGeneration;
  settings_.special.cmykPolicy = now.special.cmykPolicy;
  settings_.special.blackGeneration = now.special.blackGeneration;
  settings_.chosen = now.chosen;
}

// Empties the record before asking, so that the earlier choices can't flow into the new ones. Call
// it once the new processes or link are in place.
void TColTransf::NoteChoices() {
  settings_.chosen = {};
  settings_.chosen = ChooseForPress().chosen;
}

// ---- from where to where ----

void TColTransf::SetSrcDstProfiles(std::string_view source, std::string_view destination, Recalculate level,
                                   const Progress& progress,
                                   const TQor::ColTransfProfileUpdateSettings& update) {
  // An empty source means the default process, and an empty destination means the source. So ("A",
  // "") converts from A to A.
  const std::string newSource(source.empty() ? kDefaultProcess : source),
      newDestination(destination.empty() ? newSource : destination);
  Profiles old = GetSrcDstProfileNames();
  // The old names are filled in the same way. Otherwise going from ("A", "") to ("A", "A") would
  // look like a change and discard the links.
  if (old.destination.empty()) old.destination = old.source;
  if (EqualsCi(newSource, old.source) && EqualsCi(newDestination, old.destination)) return;
  const auto processes = GetLibrary()->GetProcFac();
  const auto oldPress = processes ? processes->FindProc(old.destination) : nullptr;
  const TQor::InkSet oldInks = GetInkSet(oldPress);

  // Has to run while the settings still name the old processes.
  FollowPress();
  Discard(kLinks);
  // A named link is one between other processes.
  if (settings_.linkPolicy == Policy::Named) settings_.linkPolicy = Policy::FromSettings;
  settings_.linkName.clear();
  settings_.source = newSource;
  settings_.destination = newDestination;
  if (!EqualsCi(newDestination, old.destination)) {
    // A policy chosen by hand and the refinements belong to one destination. A change of the
    // source alone keeps both.
    settings_.process.isPolicyChosen = false;
    settings_.pressRefinements.clear();
  }
  NoteChoices();
  if (!EqualsCi(newSource, old.source)) AdvItemRemoveSourceProcessInks();

  LoadSrcProc();  // tells of one that the library lacks
  const auto press = LoadDstProc();
  const TQor::InkSet newInks = GetInkSet(press);
  const bool hasOtherInks = newInks != oldInks;
  // Needs the inks of both presses. If either can't be loaded, the items keep the ink names that
  // they have.
  if (press && oldPress)
    TakeValuesToPress(*GetLibrary(), oldPress->GetInkInfo(), press->GetInkInfo(), settings_.items);
  // Extra inks that the new press lacks are dropped. Without a press there is nothing to judge by,
  // and the list stays.
  if (press)
    std::erase_if(settings_.mcInks, [inks = press->GetInkInfo()](const TQor::InkInfo& ink) {
      return std::ranges::find(inks, ink) == inks.end();
    });
  // Tables for special inks depend on the ink set. Choices whose table still exists are kept, and
  // values are computed anew unless the old set is among those related to the new one by four
  // shared inks. The level is only ever raised here, so a stronger request of the caller stands.
  if (hasOtherInks) {
    constexpr int kSharedInks = 4;
    UpdateSpecialInkConversionTables(TableChoice::keep);
    if (!GetRelatedInkSets(newInks, kSharedInks).contains(oldInks))
      level = std::max(level, Recalculate::WithValues);
  }
  ApplyProfileUpdateSettings(update, oldInks, newInks, old.destination);
  // Warn adds to the messages and TellProblem clears them first. Warn is used here so that up to
  // three problems can stand side by side, along with what loading the processes told.
  for (const std::string& problem :
       {GetProblemOfSpotInks(), GetProblemOfTuningCurves(settings_.tuningCurves), GetProblemOfCleanColors()})
    if (!problem.empty()) Warn("TColTransf::SetSrcDstProfiles : " + problem);
  // Comes last, since the items are computed from the processes, inks and tables settled above.
  // Another ink set asks for it even at level None.
  if (level != Recalculate::None || hasOtherInks) AdvItemUpdateAll(level, progress);
}

void TColTransf::SetDeviceLinkPolicy(Policy policy, std::string_view product, std::string_view link,
                                     NamedLink namedLink) {
  if (!IsKnown("SetDeviceLinkPolicy", policy)) return;
  // An empty product or link means that none was given, not that the present one is to go.
  const bool isOtherProduct = !product.empty() && !EqualsCi(product, settings_.linkProduct);
  // The same link name under another product is another link: "L" of product P2 is not "L" of P1.
  const bool isOtherLink = !link.empty() && (isOtherProduct || !EqualsCi(link, settings_.linkName));
  // With an unchanged policy, a named link is judged by the link and the other policies by the
  // product. Naming another product without a link therefore changes nothing while the policy
  // stays Named.
  if (policy == settings_.linkPolicy && !(policy == Policy::Named ? isOtherLink : isOtherProduct)) return;

  FollowPress();
  // Kept as it was before the change, to tell at the end whether the source has become another
  // one.
  const std::string source = GetSrcDstProfileNames().source;
  std::string name(policy == Policy::Named ? link : "");
  // Leaving a named link. All that is read from it has to be read here, while linkPolicy,
  // linkProduct and linkName still point to it; they are replaced further down.
  if (settings_.linkPolicy == Policy::Named && policy != Policy::Named) {
    // The limits are left behind only if the caller wants the link forgotten and the strategy has
    // processes of its own to go back to.
    const bool goesOn = settings_.source.empty() || namedLink != NamedLink::forget;
    if (goesOn) TakeLimitsOfLink();
    const Profiles ofLink = GetSrcDstProfileNames();
    const bool keepsProcesses = namedLink == NamedLink::keepProcesses && !ofLink.source.empty();
    // A strategy that was made over a link has no other processes.
    if (settings_.source.empty() || keepsProcesses) {
      settings_.source = ofLink.source;
      settings_.destination = ofLink.destination;
    }
    // Only the policy Cached can go on with a copy. If copying fails, the name stays empty and the
    // next line tells what is lost.
    if (policy == Policy::Cached && namedLink == NamedLink::copy) name = CopyNamedLink(product);
    if (goesOn && name.empty()) TellLostConversion();
  }
  Discard(kLinks);
  settings_.linkPolicy = policy;
  if (!product.empty()) settings_.linkProduct = product;
  settings_.linkName = std::move(name);
  // Looks the link up by the policy, product and name stored just above, so it can't run earlier.
  if (policy == Policy::Named) TakeSettingsOfLink();
  NoteChoices();
  if (!EqualsCi(GetSrcDstProfileNames().source, source)) AdvItemRemoveSourceProcessInks();
}

// Copies the named link under the name of the strategy and gives that name, or an empty one on
// failure. An empty newProduct leaves the copy with the old product.
std::string TColTransf::CopyNamedLink(std::string_view newProduct) {
  const auto links = GetLibrary()->GetProcLinkFac();
  if (settings_.linkName.empty()) return {};
  // CopyProcessLink gives 0 on success. Only then does ownLink_ record the product and name of the
  // copy.
  if (links && links->CopyProcessLink(settings_.linkProduct, settings_.linkName, name_, newProduct) == 0) {
    ownLink_ = {std::string(newProduct.empty() ? settings_.linkProduct : newProduct), name_};
    return name_;
  }
  error_mess_fl(
      "TColTransf::SetDeviceLinkPolicy : Could not convert precalculated device link to cached device link");
  return {};
}

// Overwrites light, intent, black point compensation, process inks and clean colours with those of
// the link. If the link isn't found, that is told and the settings stay as they were.
void TColTransf::TakeSettingsOfLink() {
  const auto link = FindNamedLink();
  const std::string place = " of the product \"" + settings_.linkProduct + "\"";
  // Called with an empty text as well, which clears the messages of an earlier attempt.
  TellProblem("SetDeviceLinkPolicy", link ? "" : ThereIsNo("device link", settings_.linkName, {}, place));
  if (!link) return;
  const TProcLinkPar& par = link->GetProcLinkPar();
  settings_.illuminant = par.illuminant->GetName();
  settings_.intent = par.intent;
  settings_.blackPointCompensation = par.blackPointCompensation;
  // Replaces the whole group at once, so a field that isn't listed falls back to its default
  // instead of keeping an old value.
  settings_.process = {.blackGeneration = par.blackMap,
                       .gcr = par.gcr,
                       .useB2A = par.useB2A,
                       .gamutMapping = par.gamutMapping,
                       .cmykPolicy = par.cmykPolicy,
                       .tolerance = par.tolerance,
                       .isPolicyChosen = par.firstFourOnly};
  settings_.cleanColors = par.cleanColors;
}

// Carries over what the link did to the amounts of ink, so that a link made from the settings goes
// on with it.
void TColTransf::TakeLimitsOfLink() {
  const auto link = FindNamedLink();
  if (!link) return;
  // A refinement that the strategy has already goes before that of the link.
  if (settings_.linkRefinement.empty()) settings_.linkRefinement = link->GetProcLinkPar().refinement;
  settings_.maxCoverage = GetWantedCoverage();
  const std::vector<bool> mask = GetMcChannelMask();
  const auto inks = GetNamesOfDstProcInks();
  // Inks whose channel is off in the mask join mcInks, unless they are there already. With the
  // mask {1, 1, 1, 1, 0}, only the fifth ink is added. The shorter of the two lists sets the end.
  for (std::size_t ink = 0; ink < std::min(inks.size(), mask.size()); ++ink)
    if (!mask[ink] && std::ranges::count(settings_.mcInks, inks[ink]) == 0)
      settings_.mcInks.push_back(inks[ink]);
}

// Works only while linkName still holds the old link, from which both the test and the text are
// taken.
void TColTransf::TellLostConversion() {
  const auto link = FindNamedLink();
  if (link && link->GetProcLinkPar().isUserDefined)
    Warn(
        "TColTransf::SetDeviceLinkPolicy : The strategy makes a link of its own between the processes of \"" +
        settings_.linkName +
        "\", and leaves out what that does beside, such as an ink limitation. Name the link anew to keep "
        "it.");
}

// Clears the messages before it tells one, so of several calls in a row only the last is seen. An
// empty problem just clears.
void TColTransf::TellProblem(std::string_view function, const std::string& problem) {
  errors_.Clear();
  if (!problem.empty()) Warn("TColTransf::" + std::string(function) + " : " + problem);
}

// ---- how colours are converted ----

void TColTransf::SetRenderingIntent(TQor::RenderingIntent intent) {
  if (!GetNameOfIntent(intent))
    return TellProblem("SetRenderingIntent",
                       "There is no rendering intent " + std::to_string(static_cast<int>(intent)));
  if (!Put(settings_.intent, intent, kLinks)) return;
  // Only absolute colours show what they are printed on.
  if (intent != TQor::RenderingIntent::Absolute) SetOverruleSubstrateColor({}, {});
}

void TColTransf::SetMaxCoverage(int percent) {
  if (percent < 0)
    return TellProblem("SetMaxCoverage", "There is no printing with " + std::to_string(percent) +
                                             " percent of ink. 0 stands for any amount");
  // Any percentage from 0 up is taken; there is no upper bound here.
  Put(settings_.maxCoverage, percent, kLinks);
}

int TColTransf::SetIlluminantName(std::string_view name) {
  // An empty name counts as no change and succeeds, as does the present light in other letter
  // case.
  if (name.empty() || EqualsCi(name, settings_.illuminant)) return 0;
  const TIlluminant* const light = GetLibrary()->FindIlluminant(name);
  if (!light) {
    TellProblem("SetIlluminantName", ThereIsNo("light", name, {}));
    return -1;
  }
  // A short name may become that of another light.
  Put(settings_.illuminant, light->GetName(), kLinks);
  // The light is stored even if GetLightProblem finds fault with it: the caller gets 0 and a
  // message.
  TellProblem("SetIlluminantName", GetLightProblem());
  return 0;
}

int TColTransf::SetOverruleSubstrateColor(std::string_view book, std::string_view ink) {
  TQor::InkInfo substrate;
  // Both names are needed to look up an ink. If either is empty, the substrate stays empty, which
  // removes the present one.
  if (!book.empty() && !ink.empty()) {
    const auto inks = GetLibrary()->GetInkDatabase();
    const InkHandle found = inks ? inks->NewInkByName(book, ink) : nullptr;
    if (!found) {
      TellProblem("SetOverruleSubstrateColor",
                  "Unable to load the substrate color " + std::string(book) + " " + std::string(ink));
      // Leaves before anything is stored, so the former substrate stays in force.
      return -1;
    }
    substrate = found->GetInkInfo();
  }
  // The loaded substrate_ belongs to the former ink and is dropped along with it.
  if (Put(settings_.substrate, substrate, kLinks)) {
    substrate_ = {};
    settings_.hasSubstrateOnOwnPress = !substrate.IsEmpty();
  }
  return 0;
}

void TColTransf::SetProcLinkRefinementFile(std::string_view name) {
  constexpr std::size_t kLongestName = 199;  // that other programs can read
  // A name of 200 characters or more is treated as empty, and so removes the refinement.
  if (name.size() > kLongestName) name = {};
  Put(settings_.linkRefinement, std::string(name));
  const auto refinements = GetLibrary()->GetProcLinkRefinementFactory();
  // An unknown name is stored all the same and only told of. Without a factory nothing can be
  // checked, and nothing is told.
  const bool isMissing = !name.empty() && refinements && refinements->Find(name).empty();
  TellProblem(
      "SetProcLinkRefinementFile",
      isMissing ? ThereIsNo("device-link refinement", name, refinements->ListForInkSet(TQor::InkSet::Unknown))
                : "");
}

// Builds the parameters of a link between the two processes and asks which clean colours it can't
// print. Gives an empty text if there are no clean colours, or if a process or the parameters
// can't be had.
std::string TColTransf::GetProblemOfCleanColors() {
  if (settings_.cleanColors.IsEmpty()) return {};
  const Profiles names = GetSrcDstProfileNames().WithDefaults();
  const auto processes = GetLibrary()->GetProcFac();
  const auto source = processes ? processes->FindProc(names.source) : nullptr,
             destination = source ? processes->FindProc(names.destination) : nullptr;
  // A destination is looked up only after a source was found, so *source is valid in this branch.
  const auto par =
      destination ? TProcLinkPar::Make({}, source, destination, MakeOwnLinkPar({}, *source)) : std::nullopt;
  const auto unprintable = par ? ColorCleaner::FindUnprintable(*par) : TCleanColorsSettings();
  if (unprintable.IsEmpty()) return {};
  return "The source and the destination don't both print the inks of these clean colours, which change "
         "nothing: " +
         unprintable.PrimariesToString() + unprintable.SecondariesToString();
}

void TColTransf::SetCleanColorsSettings(const TCleanColorsSettings& value) {
  if (Put(settings_.cleanColors, value, kLinks))
    TellProblem("SetCleanColorsSettings", GetProblemOfCleanColors());
}

// ---- inks for colours ----

void TColTransf::SetCMYKPolicy(TQor::CmykPolicy policy) {
  // A tolerance comes with a named link alone.
  if (policy == TQor::CmykPolicy::WithinTolerance) return;
  // The tolerance goes back to 0 only when the policy really changes.
  if (Put(settings_.process.cmykPolicy, policy, kLinks)) settings_.process.tolerance = 0;
  // Done for an unchanged policy too: setting a policy here takes back the mark that
  // ChooseCMYKPolicy makes.
  Put(settings_.process.isPolicyChosen, false, kLinks);
}

void TColTransf::ChooseCMYKPolicy(TQor::CmykPolicy policy) {
  if (!IsKnown("SetCMYKPolicy", policy)) return;
  // Compared with the policy in effect on the press, which may differ from the one in the
  // settings.
  if (policy == TQor::CmykPolicy::WithinTolerance || policy == GetChosenCMYKPolicy()) return;
  // Clears isPolicyChosen, so that GetChosenCMYKPolicy then tells what the press would do by
  // itself. The mark is set only if that differs from the wanted policy.
  SetCMYKPolicy(policy);
  // Where the press would print by another one.
  Put(settings_.process.isPolicyChosen, policy != GetChosenCMYKPolicy(), kLinks);
}

TQor::CmykPolicy TColTransf::GetChosenCMYKPolicy() {
  const auto press = LoadDstProc();
  const InkChoice process = ChooseForPress().process;
  return press ? process.GetPolicyFor(*press) : process.cmykPolicy;
}

void TColTransf::SetCMYKPolicyForSpecialInks(TQor::CmykPolicy policy, double tolerance) {
  if (!IsKnown("SetCMYKPolicy", policy) || !IsKnown("SetCMYKPolicy", tolerance)) return;
  // The result is kept so that the tolerance is stored as well before the method decides to leave.
  // A single condition that stopped at the first change would skip it.
  const bool isOther = Put(settings_.special.cmykPolicy, policy);
  if (!Put(settings_.special.tolerance, tolerance) && !isOther) return;
  UpdateForKind(TQor::ColTransfProfileUpdateSettings::FollowInks, {});
}

void TColTransf::SetForceUseUnifiedDeviceLinksForProcess(bool force) {
  if (!Put(settings_.unifiedForProcess, force, kLinks)) return;
  const auto press = LoadDstProc();
  if (!press) return;
  // Forcing unified links on a press with more than CMYK turns the policy Off. A CMYK press, or no
  // forcing, gives Always.
  const bool usesFurtherInks = force && GetInkSet(press) != TQor::InkSet::CMYK;
  SetCMYKPolicy(usesFurtherInks ? TQor::CmykPolicy::Off : TQor::CmykPolicy::Always);
}

int TColTransf::SetProcessGCRByName(std::string_view name) {
  const BlackSet set = FindBlackSet(*GetLibrary(), name);
  if (!set) return -1;
  // Has to come first: the next line asks the set just stored whether it is a black preset.
  SetProcessGCRParam(set);
  SetForceUseUnifiedDeviceLinksForProcess(settings_.process.HasBlackPreset());
  return 0;
}

int TColTransf::SetSpecialGCRByName(std::string_view name) {
  const BlackSet set = FindBlackSet(*GetLibrary(), name);
  if (!set) return -1;
  SetSpecialGCRParam(set);
  return 0;
}

void TColTransf::SetProcessGCRParam(BlackSet set) {
  if (!set) set = TProcLinkGCRPar::NewDefault();
  // Sets are compared by content, so an equal set in another object doesn't discard the links.
  if (!set->IsEqual(*settings_.process.gcr)) Put(settings_.process.gcr, std::move(set), kLinks);
  // Asks for the choice in effect, as the black generation for this press may not be the one in
  // the settings.
  TellIdleBlackSet("SetProcessGCRParam", ChooseForPress().process);
}

void TColTransf::SetSpecialGCRParam(BlackSet set) {
  if (!set) set = TProcLinkGCRPar::NewDefault();
  Put(settings_.special.gcr, std::move(set));
  TellIdleBlackSet("SetSpecialGCRParam", ChooseForPress().special);
}

void TColTransf::TellIdleBlackSet(std::string_view function, const InkChoice& choice) {
  if (choice.blackGeneration == TQor::BlackGeneration::Maximum && choice.gcr->AsksForBlack())
    TellProblem(function,
                "With the black generation Maximum, colours have all the black that they can, and \"" +
                    choice.gcr->GetName() +
                    "\" only limits the ink. Separation has as much black as that tells");
}
