/*
 * Works out the lowest build of the engine that can use a strategy. GetRequiredEngineVersion asks
 * the helpers about the kind of strategy, its single settings and the shared objects it uses, and
 * keeps the highest answer. Helpers answer kFirst when they need nothing special, which leaves
 * that maximum unchanged. Those for a kind of strategy return at the first match, so their tests
 * must run from the latest build down to the earliest.
 */
#include <algorithm>

#include "cloud/cloud_state.h"
#include "curve/tcurvefactory.h"
#include "devicelink/tproc_link_refinement.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "process/tprocfac.h"
#include "strategy/file/strategy_file.h"
#include "strategy/strategy_record.h"
#include "strategy/tcoltransf.h"

// Builds of the engine are numbered in several ways, but always rise: a strategy needs the last of those that
// one of its settings asks for.

using TQor::BlackGeneration;
using TQor::ColTransfInkOption;
using Policy = TQor::ColTransfDeviceLinkPolicy;

namespace {

// Builds, each called after what it brought first.
namespace Build {
// Compared as plain numbers, so a later build must have a larger value, whatever its number of
// digits: 1301 comes before 13011, and 13020 before 14001.
constexpr int kFirst = 76, kRefinedValues = 77, kRefinements = 79, kSecondSpecialBook = 179, kManyInks = 710,
              kOpacities = 711, kExtraValues = 1200, kGenericOverprint = 1201, kFurtherBlack = 1203,
              kBookMappings = 1300, kMeasuredTargets = 1301, kThreeInks = 13011, kStabilizedBuilds = 13020,
              kBlackOfDigital = 14001, kSpecialBlack = 14002, kProofs = 15000, kLinearSpots = 16000,
              kBlackPoint = 16001, kDifferenceFunctions = 17000, kRefinedOnPress = 17001,
              kUnifiedForProcess = 18000, kPapersAlike = 18001;
}  // namespace Build

bool HasItem(const StrategySettings& settings, ColTransfInkOption option) {
  return std::ranges::count(settings.items, option, &AdvOptItem::option) > 0;
}

// ---- of single settings ----

int VersionOf(const TProcLinkGCRPar& set) {
  // A set with content, or a preset, can ask for more than 77 by its own minimum. An empty set
  // needs 77 if it has a name and 76 if not.
  if (!set.IsEmpty() || set.GetKind() == TProcLinkGCRPar::Kind::Preset)
    return std::max(set.GetMinimumBuild(), Build::kRefinedValues);
  return set.GetName().empty() ? Build::kFirst : Build::kRefinedValues;
}

int VersionOf(const AdvOptItem& item) {
  const auto isBeyondSolid = [](double percent) { return percent > 100; };
  // Comes first because 1301 is above what the options below can ask for, at most 179.
  if (item.measuredLab) return Build::kMeasuredTargets;
  switch (item.option) {
    case ColTransfInkOption::RefinedOutputProfileValues:
    case ColTransfInkOption::SmallestDeltaE:
      return Build::kRefinedValues;
    case ColTransfInkOption::CustomValues:
      // Values are percentages. One of 120 needs build 77, while 100 is still a plain solid and
      // needs only 76.
      return std::ranges::any_of(item.values, isBeyondSolid) ? Build::kRefinedValues : Build::kFirst;
    case ColTransfInkOption::ConversionTable:
      return item.ink.GetBookName() == TColTransf::kSpecialBookNames[1] ? Build::kSecondSpecialBook
                                                                        : Build::kFirst;
    default:
      return Build::kFirst;
  }
}

int VersionOfRefinement(const TLibrary& library, std::string_view name) {
  if (name.empty()) return Build::kFirst;
  const auto refinements = library.GetProcLinkRefinementFactory();
  const auto refinement = refinements ? refinements->Load(name) : nullptr;
  // A refinement that is named but can't be loaded still counts, with 79. One that can be loaded
  // raises this only if its own minimum is higher.
  return refinement ? std::max(refinement->GetMinimumVersion(), Build::kRefinements) : Build::kRefinements;
}

// ---- of what kinds of strategies can do ----

// The black generation for other inks that Digital strategies had before they could choose it.
BlackGeneration FindFixedBlackGeneration(const StrategySettings& settings, const TProc* destination,
                                         TQor::InkSet inks) {
  // The destination may be null if it couldn't be loaded; the inks then decide.
  if (destination && destination->IsNAndKProc()) return BlackGeneration::OfProcess;
  const bool hasFirstFour =
      inks == TQor::InkSet::CMYK || settings.special.cmykPolicy != TQor::CmykPolicy::Off;
  return hasFirstFour ? BlackGeneration::Separation : BlackGeneration::Maximum;
}

// Tested from 17001 downwards, so the first match is the highest build that applies. A new test
// belongs at the place of its build, or a lower one would hide it.
int VersionOfDigital(TColTransf& strategy) {
  const StrategySettings& settings = strategy.GetSettings();
  const auto destination = strategy.LoadDstProc();
  if (HasItem(settings, ColTransfInkOption::RefinedOnThePress)) return Build::kRefinedOnPress;
  if (settings.stabilizePar.difference != TQor::DifferenceFunction::CIE1976)
    return Build::kDifferenceFunctions;
  // Black point compensation asks for this build only with a destination that is loaded and does
  // not count as CMY under the channel mask.
  if (settings.blackPointCompensation && destination && !destination->IsCMYMask(strategy.GetMcChannelMask()))
    return Build::kBlackPoint;
  if (settings.linearizeSpotColors || settings.process.blackGeneration == BlackGeneration::SameAmount)
    return Build::kLinearSpots;
  const TQor::InkSet inks = strategy.GetDstInkSetExcludingInksMC();
  // Such a destination is left out of the test below, whatever black generation is set.
  const bool hasOwnTable = destination && destination->IsICCProc() && destination->GetNrInks() >= 5;
  // A choice equal to what was fixed before needs no newer build. With CMYK inks and a destination
  // that isn't N and K, for example, Separation passes and Maximum needs 14002.
  if (inks != TQor::InkSet::CMY && !hasOwnTable &&
      settings.special.blackGeneration != FindFixedBlackGeneration(settings, destination.get(), inks))
    return Build::kSpecialBlack;
  if (!settings.process.gcr->GetName().empty() || !settings.process.gcr->IsEmpty())
    return Build::kBlackOfDigital;
  if (HasItem(settings, ColTransfInkOption::StabilizedColorBuild)) return Build::kStabilizedBuilds;
  // Three inks need 13011, which is the higher of the two numbers.
  return inks == TQor::InkSet::CMY ? Build::kThreeInks : Build::kBookMappings;
}

int VersionOfOrlend(TColTransf& strategy) {
  const StrategySettings& settings = strategy.GetSettings();
  if (settings.linkPolicy == Policy::Cached && strategy.NeedsDeviceLink()) return Build::kProofs;
  const auto destination = strategy.LoadDstProc();
  const bool usesMost = settings.special.blackGeneration == BlackGeneration::Maximum;
  // Maximum for a multicolour destination, or another choice for a different one, is the older
  // pairing and needs 710. A mismatch, such as multicolour with Separation, needs 1203. Without a
  // destination there is nothing to compare, so 710 holds.
  return destination && destination->IsMCProc() != usesMost ? Build::kFurtherBlack : Build::kManyInks;
}

int VersionOfNamedLink(TColTransf& strategy) {
  // Tested before the inks are counted, since 711 is above the 710 that they can ask for.
  if (EqualsCi(strategy.GetSettings().linkProduct, "orlend")) return Build::kOpacities;
  constexpr int kFew = 4;
  // Either process may be missing and is then not counted. More than four inks on one side is
  // enough.
  for (const auto& proc : {strategy.LoadSrcProc(), strategy.LoadDstProc()})
    if (proc && proc->GetNrInks() > kFew) return Build::kManyInks;
  return Build::kFirst;
}

int VersionOfKind(TColTransf& strategy) {
  if (strategy.IsProof()) return Build::kProofs;
  if (strategy.IsDigital()) return VersionOfDigital(strategy);
  return strategy.IsOrlend() ? VersionOfOrlend(strategy) : Build::kFirst;
}

// ---- of what is or was a copy from a repository ----

bool IsOrWasShared(const std::shared_ptr<TProc>& process) {
  // A process that was once a copy counts like one that still is, and a missing process doesn't
  // count.
  return process && (process->IsCloudCache() || process->IsUsedToBeCloud());
}

bool UsesSharedProcesses(const TColTransf& strategy) {
  const auto processes = strategy.GetLibrary()->GetProcFac();
  // Defaults are filled in first, so that a process the strategy uses without naming it is looked
  // up as well.
  const auto names = strategy.GetSrcDstProfileNames().WithDefaults();
  return processes && (IsOrWasShared(processes->FindProc(names.source)) ||
                       IsOrWasShared(processes->FindProc(names.destination)));
}

bool UsesSharedCurves(const TColTransf& strategy) {
  const auto curves = strategy.GetLibrary()->GetCurveFactory();
  return curves && std::ranges::any_of(strategy.GetDGCs(), [&](const std::string& name) {
           // A curve that can't be found asks for nothing.
           const auto curve = curves->GetCurve(name, TQor::CurveType::DotGain);
           return curve && (curve->GetCloudState().IsCopy() || curve->IsUsedToBeCloud());
         });
}

}  // namespace

int TColTransf::GetRequiredEngineVersion() {
  const StrategySettings& s = settings_;
  const bool isNamed = s.linkPolicy == Policy::Named, isCached = s.linkPolicy == Policy::Cached;
  // Either the switch or parameters that differ from the defaults of this type are enough. Only
  // then are the parameters asked for their minimum build.
  const bool hasOwnStabilizing = s.useStabilizedBuilds != 0 || !s.stabilizePar.IsDefault(type_);
  // A negative value means that none was set; 0 is a value and counts.
  const bool hasExtraValues =
      std::ranges::any_of(s.extraOutputInks, [](const auto& ink) { return ink.customValue >= 0; });
  // Compares the lights and not their names, so a strategy that names the default light needs
  // nothing more.
  const bool hasOwnLight = GetLibrary()->GetIlluminant(s.illuminant) != GetLibrary()->GetDefaultIlluminant();
  // The order of the rows doesn't matter, because the highest build of those that apply is taken.
  // A new setting needs just a row with its condition and its build.
  const std::pair<bool, int> needs[] = {
      {UsesSharedCurves(*this), kFirstWithSharedCurves},
      {UsesSharedProcesses(*this) || IsCloudCache(*this) || FindRecord(GetLibrary(), name_),
       kFirstWithSharedObjects},
      {s.maxBackgroundDeltaE > 0.1 || s.tintBehavior != TQor::UnprofiledInksTintBehavior::OfInk,
       Build::kPapersAlike},
      {s.unifiedForProcess || s.stabilizePar.difference == TQor::DifferenceFunction::BFD,
       Build::kUnifiedForProcess},
      {s.linearizeSpotColors, Build::kLinearSpots},
      {!s.cleanColors.IsEmpty(), Build::kMeasuredTargets},
      {!s.inkBookMappings.empty() || (isCached && !IsOrlend()), Build::kBookMappings},
      {s.overprintModel == TQor::OverprintModel::Generic, Build::kGenericOverprint},
      {hasExtraValues, Build::kExtraValues},
      {!isNamed && s.process.blackGeneration == BlackGeneration::SamePure, Build::kManyInks},
      {!s.specialBooks[1].table.empty(), Build::kSecondSpecialBook},
      {hasOwnLight, Build::kRefinedValues}};

  // The start value, which the loops below can only raise. A digital strategy with the BFD
  // difference, for example, gets at least 17000 here for its kind, and its row in the table then
  // lifts it to 18000.
  int version = std::max({VersionOfKind(*this), isNamed ? VersionOfNamedLink(*this) : Build::kFirst,
                          VersionOf(*s.process.gcr), VersionOf(*s.special.gcr),
                          hasOwnStabilizing ? s.stabilizePar.GetMinimumBuild(type_) : Build::kFirst,
                          VersionOfRefinement(*GetLibrary(), s.linkRefinement)});
  for (const auto& [isSo, build] : needs)
    if (isSo) version = std::max(version, build);
  // A changed ink needs 79, or 711 if the change sets an opacity.
  for (const TInkModification& modification : s.inkModifications)
    version = std::max(version, modification.opacity ? Build::kOpacities : Build::kRefinements);
  for (const AdvOptItem& item : s.items) version = std::max(version, VersionOf(item));
  return version;
}
