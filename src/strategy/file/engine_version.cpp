#include <algorithm>

#include "devicelink/tproc_link_refinement.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "process/tproc.h"
#include "strategy/tcoltransf.h"

// Builds of the engine are numbered in several ways, but always rise: a strategy needs the last of those that
// one of its settings asks for.

using TQor::BlackGeneration;
using TQor::ColTransfInkOption;
using Policy = TQor::ColTransfDeviceLinkPolicy;

namespace {

constexpr int kFirst = 76;

bool HasItem(const StrategySettings& settings, ColTransfInkOption option) {
  return std::ranges::count(settings.items, option, &AdvOptItem::option) > 0;
}

// ---- of single settings ----

int VersionOf(const TProcLinkGCRPar& set) {
  if (!set.IsEmpty() || set.GetKind() == TProcLinkGCRPar::Kind::Preset)
    return std::max(set.GetMinimumBuild(), 77);
  return set.GetName().empty() ? kFirst : 77;
}

int VersionOf(const AdvOptItem& item) {
  const auto isBeyondSolid = [](double percent) { return percent > 100; };
  if (item.measuredLab) return 1301;
  switch (item.option) {
    case ColTransfInkOption::RefinedOutputProfileValues:
    case ColTransfInkOption::SmallestDeltaE:
      return 77;
    case ColTransfInkOption::CustomValues:
      return std::ranges::any_of(item.values, isBeyondSolid) ? 77 : kFirst;
    case ColTransfInkOption::ConversionTable:
      return item.ink.GetBookName() == TColTransf::kSpecialBookNames[1] ? 179 : kFirst;
    default:
      return kFirst;
  }
}

int VersionOfRefinement(const TLibrary& library, std::string_view name) {
  if (name.empty()) return kFirst;
  const auto refinements = library.GetProcLinkRefinementFactory();
  const auto refinement = refinements ? refinements->Load(name) : nullptr;
  return refinement ? std::max(refinement->GetMinimumVersion(), 79) : 79;
}

// ---- of what kinds of strategies can do ----

// The black generation for other inks that Digital strategies had before they could choose it.
BlackGeneration FindFixedBlackGeneration(const StrategySettings& settings, const TProc* destination,
                                         TQor::InkSet inks) {
  if (destination && destination->IsNAndKProc()) return BlackGeneration::OfProcess;
  const bool hasFirstFour =
      inks == TQor::InkSet::CMYK || settings.special.cmykPolicy != TQor::CmykPolicy::Off;
  return hasFirstFour ? BlackGeneration::Separation : BlackGeneration::Maximum;
}

int VersionOfDigital(TColTransf& strategy) {
  const StrategySettings& settings = strategy.GetSettings();
  const auto destination = strategy.LoadDstProc();
  if (HasItem(settings, ColTransfInkOption::RefinedOnThePress)) return 17001;
  if (settings.stabilizePar.difference != TQor::DifferenceFunction::CIE1976) return 17000;
  if (settings.blackPointCompensation && destination && !destination->IsCMYMask(strategy.GetMcChannelMask()))
    return 16001;
  if (settings.linearizeSpotColors || settings.process.blackGeneration == BlackGeneration::SameAmount)
    return 16000;
  const TQor::InkSet inks = strategy.GetDstInkSetExcludingInksMC();
  const bool hasOwnTable = destination && destination->IsICCProc() && destination->GetNrInks() >= 5;
  if (inks != TQor::InkSet::CMY && !hasOwnTable &&
      settings.special.blackGeneration != FindFixedBlackGeneration(settings, destination.get(), inks))
    return 14002;
  if (!settings.process.gcr->GetName().empty() || !settings.process.gcr->IsEmpty()) return 14001;
  if (HasItem(settings, ColTransfInkOption::StabilizedColorBuild)) return 13020;
  return inks == TQor::InkSet::CMY ? 13011 : 1300;
}

int VersionOfOrlend(TColTransf& strategy) {
  const StrategySettings& settings = strategy.GetSettings();
  if (settings.linkPolicy == Policy::Cached && strategy.NeedsDeviceLink()) return 15000;
  const auto destination = strategy.LoadDstProc();
  const bool usesMost = settings.special.blackGeneration == BlackGeneration::Maximum;
  return destination && destination->IsMCProc() != usesMost ? 1203 : 710;
}

int VersionOfNamedLink(TColTransf& strategy) {
  if (EqualsCi(strategy.GetSettings().linkProduct, "orlend")) return 711;
  constexpr int kFew = 4;
  for (const auto& proc : {strategy.LoadSrcProc(), strategy.LoadDstProc()})
    if (proc && proc->GetNrInks() > kFew) return 710;
  return kFirst;
}

int VersionOfKind(TColTransf& strategy) {
  if (strategy.IsProof()) return 15000;
  if (strategy.IsDigital()) return VersionOfDigital(strategy);
  return strategy.IsOrlend() ? VersionOfOrlend(strategy) : kFirst;
}

}  // namespace

int TColTransf::GetRequiredEngineVersion() {
  const StrategySettings& s = settings_;
  const bool isNamed = s.linkPolicy == Policy::Named, isCached = s.linkPolicy == Policy::Cached;
  const bool hasOwnStabilizing = s.useStabilizedBuilds != 0 || !s.stabilizePar.IsDefault(type_);
  const bool hasExtraValues =
      std::ranges::any_of(s.extraOutputInks, [](const auto& ink) { return ink.customValue >= 0; });
  const bool hasOwnLight = GetLibrary()->GetIlluminant(s.illuminant) != GetLibrary()->GetDefaultIlluminant();
  const std::pair<bool, int> needs[] = {
      {s.maxBackgroundDeltaE > 0.1 || s.tintBehavior != TQor::UnprofiledInksTintBehavior::OfInk, 18001},
      {s.unifiedForProcess || s.stabilizePar.difference == TQor::DifferenceFunction::BFD, 18000},
      {s.linearizeSpotColors, 16000},
      {!s.cleanColors.IsEmpty(), 1301},
      {!s.inkBookMappings.empty() || (isCached && !IsOrlend()), 1300},
      {s.overprintModel == TQor::OverprintModel::Generic, 1201},
      {hasExtraValues, 1200},
      {!isNamed && s.process.blackGeneration == BlackGeneration::SamePure, 710},
      {!s.specialBooks[1].table.empty(), 179},
      {hasOwnLight, 77}};

  int version =
      std::max({VersionOfKind(*this), isNamed ? VersionOfNamedLink(*this) : kFirst, VersionOf(*s.process.gcr),
                VersionOf(*s.special.gcr), hasOwnStabilizing ? s.stabilizePar.GetMinimumBuild(type_) : kFirst,
                VersionOfRefinement(*GetLibrary(), s.linkRefinement)});
  for (const auto& [isSo, build] : needs)
    if (isSo) version = std::max(version, build);
  for (const TInkModification& modification : s.inkModifications)
    version = std::max(version, modification.opacity ? 711 : 79);
  for (const AdvOptItem& item : s.items) version = std::max(version, VersionOf(item));
  return version;
}
