/*
 * Resolves the settings of a strategy into what a conversion works with: source and destination
 * processes, substrate, ink mask and printed channels. GetSrcDstProfileNames decides between the
 * settings and the stored link, WithDefaults fills empty names, and LoadSrcProc and LoadDstProc
 * make the processes. The ink lists and masks come from these. MakeOutputSpace joins them with ink
 * mappings, stored values and extra inks into one layout of channels. Failures are left in the
 * error of the calling thread, or go to the error list alone through Refuse.
 */
#include "strategy/job/ink_converter.h"

#include <algorithm>

#include "devicelink/tproc_link_fac.h"
#include "ink/database/tinkdatabase.h"
#include "ink/tbackground.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"
#include "strategy/coltransf_ink_simulator.h"

// What the settings convert between: processes, and the channels that are printed.

InkConverter::InkConverter(std::shared_ptr<TLibrary> library, TQor::ColTransfType type,
                           StrategySettings settings, std::string name, std::shared_ptr<const TWFC> substrate)
    : TQorObj(std::move(library)),
      type_(type),
      name_(std::move(name)),
      settings_(std::move(settings)),
      substrate_{GetLibrary()->GetChangeNumber(), std::move(substrate)} {}

// It stands here because the header merely declares TColTransfInkSimulator, and unique_ptr needs
// the complete type to delete it.
InkConverter::~InkConverter() = default;

void InkConverter::Warn(std::string_view text, int level) {
  Error error = GetError();
  if (error.text.find(text) != std::string::npos) return;
  reuse_warn(level, text);
  if (error.text.empty()) return SetError(text, true);
  // The kind of the earlier message stays: a warning added to an error leaves it an error, so
  // IsUsable still says no.
  error.text.append("\n").append(text);
  SetError(std::move(error));
}

int InkConverter::Fail(std::string_view text) {
  SetError(text, false);
  error_mess_fl(text);
  return -1;
}

int InkConverter::Refuse(std::string_view text) {
  error_mess_fl(text);
  return -1;
}

// ---- processes ----

InkConverter::Profiles InkConverter::GetSrcDstProfileNames() const {
  Profiles profiles{settings_.source, settings_.destination, settings_.intent,
                    settings_.process.blackGeneration, settings_.process.gamutMapping};
  const auto links = GetLibrary()->GetProcLinkFac();
  // On a substrate the link is made anew, but a strategy that was made over one has no other processes.
  if (!links || !HasStoredLink() || (GetSubstrateWfc() && !settings_.source.empty())) return profiles;
  const std::string &product = settings_.linkProduct, &name = settings_.linkName;
  const auto names = links->GetProcNames(product, name).value_or(TProcLinkFac::ProcNames{});
  // Here the settings have no source: the link gives the names of the processes, while intent,
  // black and gamut mapping remain those of the settings.
  if (GetSubstrateWfc()) {
    profiles.source = names.source;
    profiles.destination = names.destination;
    return profiles;
  }
  return {names.source, names.destination, links->GetCMatch(product, name), links->GetBlackMap(product, name),
          links->GetGamutMappingTechnique(product, name)};
}

TQor::RenderingIntent InkConverter::GetIntent() const {
  const Profiles names = GetSrcDstProfileNames().WithDefaults();
  // Between equal names, compared without regard to case, the substrate counts only if the setting
  // for the own press asks for it; otherwise the chosen intent holds even on a substrate.
  const bool showsSubstrate = settings_.hasSubstrateOnOwnPress || !EqualsCi(names.source, names.destination);
  return showsSubstrate && GetSubstrateWfc() ? TQor::RenderingIntent::Absolute : names.intent;
}

InkConverter::Profiles InkConverter::Profiles::WithDefaults() const {
  Profiles complete = *this;
  // The source has to come first, since the destination may copy it: with both empty, both become
  // kDefaultProcess.
  if (source.empty()) complete.source = kDefaultProcess;
  if (destination.empty()) complete.destination = complete.source;
  return complete;
}

std::shared_ptr<TProc> InkConverter::LoadProc(const std::string& name, std::string_view function,
                                              std::string_view role) {
  const auto processes = GetLibrary()->GetProcFac();
  // While processes are awaited, a lacking one gives null without an error, so callers have to
  // expect null with nothing told.
  if (awaitsProcesses_ && processes && !processes->FindProc(name)) return nullptr;
  auto proc = processes ? processes->MakeProc(name) : nullptr;
  if (!proc)
    Fail("TColTransf::" + std::string(function) + " : Unable to load strategy " + std::string(role) +
         " profile " + name);
  return proc;
}

std::shared_ptr<TProc> InkConverter::LoadSrcProc() {
  return LoadProc(GetSrcDstProfileNames().WithDefaults().source, "LoadSrcProc", "source");
}

std::shared_ptr<TProc> InkConverter::LoadDstProc() {
  return LoadProc(GetSrcDstProfileNames().WithDefaults().destination, "LoadDstProc", "destination");
}

std::string InkConverter::GetLightProblem() const {
  const auto processes = GetLibrary()->GetProcFac();
  const Profiles names = GetSrcDstProfileNames().WithDefaults();
  const auto source = processes ? processes->FindProc(names.source) : nullptr,
             destination = source ? processes->FindProc(names.destination) : nullptr;
  // A lacking process is no problem of light: the answer is empty, and as FindProc is used in
  // place of LoadProc, this method sets no error for it.
  if (!destination) return {};
  return FindCommonLight(*source, *destination, GetLibrary()->GetIlluminant(settings_.illuminant)).reason;
}

std::string InkConverter::GetProblemOfSpotInks() {
  const auto destination = LoadDstProc();
  return destination && destination->IsPseudoProc()
             ? destination->GetName() + " has colours in place of inks, and can't print spot inks"
             : "";
}

std::shared_ptr<const TWFC> InkConverter::GetSubstrateWfc() const {
  const int changeNumber = GetLibrary()->GetChangeNumber();
  // Without a substrate in the settings this gives what the constructor got, or null. With one, a
  // cached result holds until the library's change number moves.
  if (settings_.substrate.IsEmpty() || (substrate_.wfc && substrate_.changeNumber == changeNumber))
    return substrate_.wfc;
  // The old one is dropped before the search, so an ink that is gone doesn't live on. A failed
  // search leaves null, which the test above doesn't take for a cached result, and the next call
  // tries again.
  substrate_ = {changeNumber};
  const auto inks = GetLibrary()->GetInkDatabase();
  if (const InkHandle ink = inks ? inks->NewInkByInfo(settings_.substrate) : nullptr)
    substrate_.wfc = std::make_shared<const TWFC>(TWFC{std::make_shared<const TBackground>(ink)});
  return substrate_.wfc;
}

int InkConverter::GetProcessInkIndex(const TQor::InkInfo& ink) {
  const auto source = LoadSrcProc();
  if (!source)
    return Refuse("TColTransf::GetProcessInkIndex : Source profile not found for strategy " + name_);
  const auto inks = source->GetInkInfo();
  const auto found = std::ranges::find(inks, ink);
  // Thus -1 also means that the source lacks the ink, which is no failure and is not reported
  // here.
  return found == inks.end() ? -1 : static_cast<int>(found - inks.begin());
}

std::vector<TQor::InkInfo> InkConverter::GetNamesOfDstProcInks() {
  if (const auto destination = LoadDstProc()) return destination->GetInkInfo();
  if (!awaitsProcesses_) Refuse("TColTransf::GetNamesOfDstProcInks : Unable to load destination profile");
  return {};
}

int InkConverter::GetNumberOfInksInDstProc() {
  const auto destination = LoadDstProc();
  return destination ? destination->GetNrInks() : 0;
}

std::vector<bool> InkConverter::GetMcChannelMask() {
  const auto link = FindNamedLink();
  std::vector<bool> mask = link ? link->GetProcLinkPar().inkMask : std::vector<bool>();
  if (settings_.mcInks.empty()) return mask;
  const auto inks = GetNamesOfDstProcInks();
  // Only added entries become true, and what the link forbids stays forbidden. A link mask of yes,
  // yes, no, yes with the first ink in mcInks ends as no, yes, no, yes.
  mask.resize(inks.size(), true);
  for (std::size_t ink = 0; ink < inks.size(); ++ink)
    if (std::ranges::count(settings_.mcInks, inks[ink]) > 0) mask[ink] = false;
  return mask;
}

TQor::InkSet InkConverter::GetDstInkSetExcludingInksMC(bool exact) {
  auto inks = GetNamesOfDstProcInks();
  std::erase_if(inks,
                [&](const TQor::InkInfo& ink) { return std::ranges::count(settings_.mcInks, ink) > 0; });
  // With every ink taken out there is no set to look for, so the answer is Unknown.
  return inks.empty() ? TQor::InkSet::Unknown : GetInkSetNumberOfInks(*GetLibrary(), inks, exact);
}

// ---- output channels ----

int InkConverter::GetNrExtraCustomInks() const {
  // A negative customValue marks an extra ink that has no value among the custom channels.
  return static_cast<int>(std::ranges::count_if(
      settings_.extraOutputInks, [](const ExtraOutputInk& extra) { return extra.customValue >= 0; }));
}

bool InkConverter::IsExtraOutputInk(const TQor::InkInfo& ink) const {
  return std::ranges::count(settings_.extraOutputInks, ink, &ExtraOutputInk::ink) > 0;
}

// Goes through the inks of the job once to collect inputs, extra inks and channels above solid,
// and numbers the double strikes after that. One ink that cannot be had gives up the whole layout.
std::optional<OutputSpace> InkConverter::MakeOutputSpace(std::span<const InkHandle> inks,
                                                         const std::vector<bool>& inkMask) {
  const std::vector<TQor::InkInfo> destination = GetNamesOfDstProcInks();
  if (destination.empty()) return std::nullopt;
  const std::size_t count = destination.size();
  OutputSpace output{
      .inputs = {}, .destinationInks = static_cast<int>(count), .doubleStrikes = std::vector<int>(count, -1)};
  const auto addExtraInk = [&](const TQor::InkInfo& ink) {
    if (std::ranges::count(output.extraInks, ink) == 0) output.extraInks.push_back(ink);
  };
  // Stored values count extra inks behind those of the destination: with 4 of these, value 5
  // belongs to the extra ink whose customValue is 1. A number that no extra ink has adds nothing.
  const auto addCustomInk = [&](std::size_t number) {
    const auto& extras = settings_.extraOutputInks;
    const auto extra = std::ranges::find(extras, static_cast<int>(number), &ExtraOutputInk::customValue);
    if (extra != extras.end()) addExtraInk(extra->ink);
  };

  std::vector<bool> isAboveSolid(count);
  for (const InkHandle& given : inks) {
    const InkHandle ink = DoInkMap(given);
    if (!ink) return std::nullopt;
    output.inputs.push_back(ink);
    const TQor::InkInfo info = ink->GetInkInfo();
    // The item is looked up for the ink that the mapping led to, not for the one that the job
    // gave.
    const AdvOptItem* const item = GetAdvItem(AdvItemFindInk(info));
    // Files may tell of an ink that is kept, but of no channel for it. One that the destination has is kept
    // in its own channel.
    const bool isKept = item && item->IsKeepInOutput();
    if (std::ranges::count(destination, info) == 0 && (isKept || IsExtraOutputInk(info))) addExtraInk(info);
    const auto values = item ? GetToldValues(*item) : std::nullopt;
    for (std::size_t i = 0; values && i < values->size(); ++i) {
      const double percent = (*values)[i];
      // Above 100 percent one strike is not enough: 130 in channel 2 marks that channel for a
      // second one. Further inks may mark it again without effect.
      if (i < count && percent > 100) isAboveSolid[i] = true;
      if (i >= count && percent > 0) addCustomInk(i - count);
    }
  }

  // This waits until all inks are read, as any of them may still add an extra ink. The number is
  // asked for anew each time, with the earlier double strikes already entered.
  for (std::size_t i = 0; i < count; ++i)
    if (isAboveSolid[i]) output.doubleStrikes[i] = output.GetNrChannels();
  // Roads come last, since ChooseRoads is given the output with its inputs, extra inks and double
  // strikes filled in.
  output.roads = ChooseRoads(output, inkMask);
  return output;
}
