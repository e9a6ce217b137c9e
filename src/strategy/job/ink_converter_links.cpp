/*
 * Decides whether process inks go through a device link, and loads or makes that link.
 * MakeProcLink takes a stored link or makes one of the source and destination, keeps it in links_
 * and calculates its tables on request. A stored link is replaced by one made of the same
 * processes when the substrate, the inks or the press no longer fit it. The last methods ask for
 * the limits of ink with a link from the destination to itself, which needs no tables. links_
 * holds the current link, the recent ones and the spot inks, and a failure to make tables empties
 * all of it.
 */
#include <algorithm>
#include <cstdlib>
#include <limits>

#include "devicelink/tproc_link_fac.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "process/tprocfac.h"
#include "strategy/job/conversion_setup.h"
#include "strategy/job/link_settings.h"

// The link for process inks: when there is one, and what it does.

using Policy = TQor::ColTransfDeviceLinkPolicy;

namespace {

constexpr int kNoMemory = -2;
constexpr TQor::Resolution kStored{2}, kFinest{5};

// Of masks, where an empty one means all inks.
std::vector<bool> FreeInBoth(std::vector<bool> mask, const std::vector<bool>& other) {
  // With {1, 1, 0} and {1, 0, 1} only the first ink stays free. If the other mask is empty the
  // loop does nothing and the first one is returned as it is.
  if (mask.empty()) return other;
  for (std::size_t ink = 0; ink < std::min(mask.size(), other.size()); ++ink)
    mask[ink] = mask[ink] && other[ink];
  return mask;
}

// Hosts can have the links of all strategies made alike.
bool AreLinksAlike() { return !lognam("TQOR_COLOR_MATCH").empty(); }

// An empty mask and one that is true for each ink mean the same, though they differ as vectors.
bool AreSameInks(const std::vector<bool>& mask, const std::vector<bool>& other) {
  const auto hasAll = [](const std::vector<bool>& inks) { return std::ranges::count(inks, false) == 0; };
  return mask == other || (hasAll(mask) && hasAll(other));
}

}  // namespace

// ---- whether there is one ----

bool InkConverter::HasStoredLink() const {
  using Policy = TQor::ColTransfDeviceLinkPolicy;
  // A named link counts as stored even if it can't be found, so that LoadStoredLink reports the
  // loss instead of making another one silently.
  if (settings_.linkPolicy == Policy::Named) return true;
  // Who saves another strategy in its place stores the link of that one, too.
  if (settings_.linkPolicy != Policy::Cached || settings_.linkName.empty() || IsReplaced()) return false;
  // A lost one is made anew of the same settings.
  const auto links = GetLibrary()->GetProcLinkFac();
  return links && links->GetProcNames(settings_.linkProduct, settings_.linkName);
}

// Null for the other policies, so a refinement or a coverage is never taken over from a cached
// link.
std::shared_ptr<const TProcLink> InkConverter::FindNamedLink() const {
  const auto links = GetLibrary()->GetProcLinkFac();
  return links && settings_.linkPolicy == Policy::Named
             ? links->FindProcLink(settings_.linkProduct, settings_.linkName)
             : nullptr;
}

std::vector<std::string> InkConverter::ListLinkRefinements() const {
  std::vector<std::string> names;
  const auto add = [&](const std::string& name) {
    // At most two names come out, the one of the settings first, and the second is dropped if it
    // differs in case alone.
    if (!name.empty() && (names.empty() || !EqualsCi(names.front(), name))) names.push_back(name);
  };
  add(settings_.linkRefinement);
  if (const auto named = FindNamedLink()) add(named->GetProcLinkPar().refinement);
  return names;
}

int InkConverter::GetWantedCoverage() const {
  const auto link = FindNamedLink();
  const int own = settings_.maxCoverage, ofLink = link ? link->GetProcLinkPar().maxCoverage : 0;
  // Zero means no limit. Of 300 and 280 the stricter 280 counts; of 0 and 280 the larger, as that
  // is the only real limit; two zeros stay 0.
  return own > 0 && ofLink > 0 ? std::min(own, ofLink) : std::max(own, ofLink);
}

bool InkConverter::NeedsDeviceLink() {
  // The checks that need no process come first; the destination is loaded just for the last one.
  if (settings_.linkPolicy == Policy::Named) return true;
  const Profiles names = GetSrcDstProfileNames().WithDefaults();
  // Between different presses there must be a link. The rest treats a press that prints its own
  // process inks.
  if (!EqualsCi(names.destination, names.source)) return true;
  if (settings_.hasSubstrateOnOwnPress && GetSubstrateWfc()) return true;
  if (settings_.linkPolicy != Policy::Cached) return false;
  // The other inks take over from black.
  const auto mask = GetMcChannelMask();
  // An empty mask leaves all inks free, so it can't be the mask without black, and the destination
  // need not be loaded.
  const auto destination = mask.empty() ? nullptr : LoadDstProc();
  return destination && destination->IsCMYMask(mask);
}

bool InkConverter::UseUnifiedDeviceLinkForProcessAndSpot() {
  const auto source = LoadSrcProc(), destination = source ? LoadDstProc() : nullptr;
  if (!destination) return false;
  // On a digital press the black preset decides alone, without a look at the two processes; they
  // only have to load.
  if (IsDigital()) return settings_.process.HasBlackPreset();
  return UseUnifiedDeviceLinkForProcessAndSpot(type_, *source, *destination);
}

bool InkConverter::UseUnifiedDeviceLinkForProcessAndSpot(TQor::ColTransfType type, TProc& source,
                                                         TProc& destination) {
  // A destination with many channels is suitable only if its inks extend the gamut of the process.
  const bool suits = !destination.IsMCProc() || destination.IsExtendedGamutProc();
  return type == TQor::ColTransfType::Proof && suits && !EqualsCi(source.GetName(), destination.GetName());
}

// ---- making it ----

void Remember(std::vector<std::shared_ptr<TProcLink>>& recent, const std::shared_ptr<TProcLink>& link) {
  // The list goes from the oldest to the latest link.
  constexpr std::size_t kMost = 8;
  // What a press printed before it changed nobody asks for again, and each has tables of many megabytes.
  const auto& now = link->GetProcLinkPar();
  // The link itself is taken out as well, so one that is used again moves to the end and is not
  // stored twice.
  std::erase_if(recent, [&](const auto& former) {
    const auto& then = former->GetProcLinkPar();
    return former == link || then.source != now.source || then.destination != now.destination;
  });
  recent.push_back(link);
  // A ninth link pushes out the one that was not used for the longest time.
  if (recent.size() > kMost) recent.erase(recent.begin());
}

LinkTables MakeLinkTables(TProcLink& link, const TProcLink::Progress& progress) {
  // Notes that the host stopped the work, since the result of MakeAcceleration alone doesn't tell
  // this from other failures.
  bool isStopped = false;
  const auto ask = [&](TProcLink* made, int total, int done) {
    const TProcLink::Listening nobody(link, {});  // the host may convert with the same link there
    const int answer = progress(made, total, done);
    isStopped |= answer != 0;
    return answer;
  };
  // Has to live until the tables are made, as it connects the host to the link.
  const TProcLink::Listening listening(link, progress ? TProcLink::Progress(ask) : nullptr);
  const int result = link.MakeAcceleration();
  // A finished link counts as made even if the host asked to stop at the last moment.
  if (result == 0) return LinkTables::made;
  if (isStopped) return LinkTables::stopped;
  return result == kNoMemory ? LinkTables::outOfMemory : LinkTables::failed;
}

TQor::ProcLinkPar MakeLinkPar(const InkConverter& converter, const InkChoice& choice,
                              std::vector<bool> inkMask) {
  const StrategySettings& settings = converter.GetSettings();
  const auto processes = converter.GetLibrary()->GetProcFac();
  // The press is looked up only for the CMYK policy; if it isn't found, the policy is off.
  const auto press =
      processes ? processes->FindProc(converter.GetSrcDstProfileNames().WithDefaults().destination) : nullptr;
  // The coverage must come from GetWantedCoverage here. GetMaxCoverage asks GetLimitsOfJobs, which
  // comes back to this function, and the calls would not end.
  return {.illuminant = converter.GetLibrary()->GetIlluminant(settings.illuminant),
          .intent = settings.intent,
          .blackMap = choice.blackGeneration,
          .useB2A = choice.useB2A,
          .gamutMapping = choice.gamutMapping,
          .resolution = AreLinksAlike() ? kStored : settings.resolution,
          .cmykPolicy = press ? choice.GetPolicyFor(*press) : TQor::CmykPolicy::Off,
          .tolerance = choice.tolerance,
          .gcr = choice.gcr,
          .inkMask = std::move(inkMask),
          .cleanColors = std::make_shared<const TCleanColorsSettings>(settings.cleanColors),
          .maxCoverage = converter.GetWantedCoverage()};
}

// Converts one pixel without ink and returns one byte for each ink of the destination. An empty
// result means that the conversion was not possible.
std::vector<std::uint8_t> PrintPaper(TProcLink& link, TProcLink::Use use) {
  const TProcLinkPar& par = link.GetProcLinkPar();
  const std::vector<std::uint8_t> noInk(par.source->GetNrInks());
  std::vector<std::uint8_t> printed(par.destination->GetNrInks());
  const auto converter = link.GetConverter(use);
  const auto in = PlanesOf(noInk.data(), par.source->GetNrInks());
  const auto out = PlanesOf(printed.data(), par.destination->GetNrInks());
  if (!converter || converter->Convert({.in = in, .inStep = 1, .out = out, .outStep = 1, .count = 1}) != 0)
    printed.clear();
  return printed;
}

namespace {

// Earlier engines printed ink on boards that stay bare by now. Spot inks go by the paper of today.
bool PrintsPaperOfColours(TProcLink& link) {
  // With an appearance match the paper is not compared, and the link passes.
  if (IsAppearanceMatch(link.GetProcLinkPar().intent)) return true;
  constexpr int kHardlySeen = 5;  // 2 % of an ink
  const auto isSame = [](int a, int b) { return std::abs(a - b) <= kHardlySeen; };
  const auto ofColours = PrintPaper(link, TProcLink::Use::singleColours);
  // Compares what the link prints on bare paper for single colours and for images. Bytes 0 and 5
  // count as equal, 0 and 12 do not. If the first can't be printed there is nothing to compare,
  // and the link passes.
  return ofColours.empty() || std::ranges::equal(ofColours, PrintPaper(link, TProcLink::Use::images), isSame);
}

}  // namespace

int InkConverter::LoadCMYKProcLink(const LinkRequest& request) {
  // Returns 0 also when no link is needed, so a caller must ask NeedsDeviceLink before it uses
  // GetProcLink().
  return NeedsDeviceLink() && !MakeProcLink(request) ? -1 : 0;
}

std::shared_ptr<TProcLink> InkConverter::MakeProcLink(const LinkRequest& request) {
  // The member is set even if nothing was found, so a failed request doesn't leave the former link
  // in use.
  const auto link = links_.process = HasStoredLink() ? LoadStoredLink(request) : MakeOwnLink(request);
  if (!link) return nullptr;
  Remember(links_.recent, link);
  if (!request.makesTables) return link;
  const LinkTables tables = MakeLinkTables(*link, request.progress);
  if (tables == LinkTables::made) return links_.process = link;
  // The link was already remembered above. All is dropped so that no later request finds it
  // without its tables; the local pointer keeps it alive for the message.
  links_ = {};
  // This reason goes before the others: a link with inks of a function tells itself what changed
  // in its sources.
  if (!link->GetProcLinkPar().inksOfFunction.empty())
    Fail(link->TellChangedSources());
  else if (tables == LinkTables::stopped)
    Fail(std::string("TColTransf::InitConvert : ") + kStoppedByHost);
  else if (tables == LinkTables::outOfMemory)
    Fail(
        "TColTransf::LoadCMYKProcLink : The application went out of memory while calculating the Device Link "
        "for process inks.\nIf the problem persists, try creating a CMYK profile instead.");
  else
    Fail(
        "TColTransf::LoadCMYKProcLink : An error occurred while calculating the Device Link for process "
        "inks.");
  return nullptr;
}

std::shared_ptr<TProcLink> InkConverter::LoadStoredLink(const LinkRequest& request) {
  const bool isCached = settings_.linkPolicy == Policy::Cached;
  // The stored tables know nothing of the substrate, so the file isn't even loaded.
  if (isCached && GetSubstrateWfc()) return MakeOwnLink(request);
  const auto links = GetLibrary()->GetProcLinkFac();
  auto link = links ? links->MakeProcLink(settings_.linkProduct, settings_.linkName, {}) : nullptr;
  if (!link) {
    Fail("TColTransf::LoadCMYKProcLink : Unable to load device link " + settings_.linkName);
    return nullptr;
  }
  // It knows the paper alone, and the inks that it was made for. Where it could be made of its processes, the
  // substrate and the inks of the job take part.
  const TProcLinkPar& par = link->GetProcLinkPar();
  LinkRequest wanted = request;
  if (wanted.inkMask.empty()) wanted.inkMask = GetMcChannelMask();
  // A named link limits the job to its own inks: made for four of six inks, it keeps a job with
  // all six to these four, and the masks then agree. For a cached link the mask of the job counts
  // alone.
  if (!isCached) wanted.inkMask = FreeInBoth(par.inkMask, wanted.inkMask);
  // A named link whose ucpl is not 0 can't be made anew. It is used as loaded, even if the
  // substrate or the inks don't fit.
  const bool canBeMade = isCached || par.ucpl == 0;
  // SuitsPress comes last because it converts colours and sets up parameters, while the other
  // checks only compare.
  const bool suits =
      !GetSubstrateWfc() && AreSameInks(wanted.inkMask, par.inkMask) && (!isCached || SuitsPress(*link));
  return suits || !canBeMade ? link : MakeOwnLink(wanted);
}

bool InkConverter::SuitsPress(TProcLink& link) {
  // The tables of a host can't be made anew.
  const TProcLinkPar& par = link.GetProcLinkPar();
  if (par.isUserDefined) return true;
  if (!PrintsPaperOfColours(link)) return false;
  // What older files don't tell stays with their link.
  if (!settings_.chosen.policy) return true;
  // Sets up the parameters that a link between the same two processes would get today, without
  // making its tables.
  const auto now =
      TProcLinkPar::Make(par.product, par.source, par.destination, MakeOwnLinkPar({}, *par.source));
  const auto choices = [](const TProcLinkPar& p) {
    return std::tie(p.cmykPolicy, p.firstFourOnly, p.blackMap, p.unified);
  };
  // A difference in one of the four choices is enough to make the link anew. If no parameters can
  // be set up today, the stored link stays.
  return !now || choices(*now) == choices(par);
}

std::shared_ptr<TProcLink> InkConverter::MakeOwnLink(const LinkRequest& request) {
  const auto links = GetLibrary()->GetProcLinkFac();
  const auto processes = GetLibrary()->GetProcFac();
  auto source = LoadSrcProc();
  const auto destination = source ? LoadDstProc() : nullptr;
  if (!links || !processes || !destination) return nullptr;
  // The parameters are taken from the source before the substrate replaces it below. The search
  // among the recent links and the new link itself then use the source with the substrate.
  const auto par = MakeOwnLinkPar(request, *source);
  if (const auto substrate = GetSubstrateWfc()) source = processes->MakeProc(source, substrate);
  // A cached link belongs to this strategy alone: the factory doesn't find it.
  if (const auto wanted = TProcLinkPar::Make(settings_.linkProduct, source, destination, par))
    for (const auto& link : links_.recent)
      if (link->GetProcLinkPar().DoesTheSameAs(*wanted)) return link;
  // Reached when no recent link does the same, so a new one is made; its tables follow in
  // MakeProcLink.
  auto link = links->MakeProcLink(settings_.linkProduct, source, destination, par);
  if (!link) Fail("TColTransf::LoadCMYKProcLink : Error creating CMYK device link");
  return link;
}

TQor::ProcLinkPar InkConverter::MakeOwnLinkPar(const LinkRequest& request, const TProc& source) {
  const bool isForced = settings_.unifiedForProcess;
  // Begins with the parameters common to all links and then sets what belongs to process inks. An
  // empty mask in the request stands for the channels of the strategy.
  auto par = MakeLinkPar(*this, ChooseForPress().process,
                         request.inkMask.empty() ? GetMcChannelMask() : request.inkMask);
  // Replaces the intent of the settings, which MakeLinkPar has filled in.
  par.intent = GetIntent();
  par.blackPointCompensation = settings_.blackPointCompensation;
  par.unified = isForced || IsProof() || (IsOrlend() && source.IsMCProc());
  // Spot inks that come later need Lab, too.
  const bool hasLab = isForced || (IsProof() && UseUnifiedDeviceLinkForProcessAndSpot());
  par.unifiedMode = hasLab ? TQor::UnifiedMode::Lab : TQor::UnifiedMode::DeviceValues;
  // Named links have one common resolution, except when the finest is asked for.
  if (settings_.linkPolicy == Policy::Named && par.resolution != kFinest) par.resolution = kStored;
  // Only links that are not cached may be reused, since a cached one belongs to its strategy.
  par.reuse = settings_.linkPolicy != Policy::Cached;
  // Links for spot inks take over tables of unified ones without a refinement.
  if (par.unified) return par;
  // What is cached would stay when the refinement changes.
  if (const auto named = FindNamedLink())
    par.refinement = named->GetProcLinkPar().refinement;
  else if (settings_.linkPolicy == Policy::FromSettings && !settings_.refinesSpotColors)
    par.refinement = settings_.linkRefinement;
  // By now a named policy has the refinement of its link, and FromSettings that of the settings
  // unless it serves spot colours. A cached link has none.
  return par;
}

// Source and destination are the same process, so the parameters describe what the press itself
// can take.
std::optional<TProcLinkPar> InkConverter::GetLinkWithinDestination(const InkChoice& choice,
                                                                   std::vector<bool> inkMask) {
  const auto destination = LoadDstProc();
  if (!destination) return std::nullopt;
  auto request = MakeLinkPar(*this, choice, std::move(inkMask));
  request.illuminant = nullptr;
  return TProcLinkPar::Make({}, destination, destination, request);
}

std::optional<TProcLinkPar> InkConverter::GetLimitsOfJobs(std::vector<bool> inkMask) {
  // Starts from the choice for process inks, not the one for spot colours that OptionsOf uses.
  auto par = GetLinkWithinDestination(ChooseForPress().process, std::move(inkMask));
  // Black generation is for what a link prints.
  if (par && !NeedsDeviceLink()) par->gcr = TProcLinkGCRPar::NewDefault();
  return par;
}

bool InkConverter::MayReduceInks(std::ptrdiff_t inks, bool areOwnInks, const std::vector<bool>& inkMask) {
  // Inks that the press prints as they come, with no link and no coverage set, are not reduced by
  // anything.
  if (areOwnInks && !NeedsDeviceLink() && settings_.maxCoverage <= 0) return false;
  const auto limits = GetLimitsOfJobs(inkMask);
  if (!limits) return false;
  const MostInk most = limits->GetMostInk();
  const int bytes = most.GetBytes();
  // A byte count of 0 means that no limit is known. It becomes the largest number, as 0 itself
  // would have any amount of ink reduced.
  return Conversion::Limit::MayReduce(inks, bytes > 0 ? bytes : std::numeric_limits<int>::max(),
                                      most.black < 1);
}

std::shared_ptr<SpotInks> InkConverter::GetSpotInks(int changeNumber) {
  constexpr std::size_t kMostKnownInks = 100;
  auto& known = links_.spots;
  // Begins anew when the library has changed or the store holds more than 100 inks, so it can
  // reach 101 before that. Whoever still holds the former store keeps it, because a new object
  // takes its place and the old one isn't emptied.
  if (!known || known->inks.size() > kMostKnownInks || known->changeNumber != changeNumber)
    known = std::make_shared<SpotInks>(SpotInks{.changeNumber = changeNumber});
  return known;
}
