/*
 * Makes a strategy of one kind into one of another, and tells beforehand which features would get
 * lost. ChangeType reads the saved file twice: as the old kind, which then serves to convert
 * single inks, and as the new kind, which is returned. Inks that the new kind would treat
 * differently are converted by the old strategy and stored in the new one as custom values. From
 * Classic to Digital, the rules of kFeatures then reset what Digital lacks; GetUnsupportedFeatures
 * asks the same rules and changes nothing. Some differences that remain become warnings.
 */
#include "strategy/change_of_kind.h"

#include <algorithm>
#include <optional>
#include <string>
#include <vector>

#include "devicelink/tproc_link_fac.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"
#include "strategy/file/strategy_file.h"
#include "strategy/tcoltransf.h"

using Black = TQor::BlackGeneration;
using Feature = TQor::ColTransfFeature;
using Parameters = TQor::ColTransfConversionParameters;
using Policy = TQor::ColTransfDeviceLinkPolicy;
using StrategyHandle = std::shared_ptr<TColTransf>;
using TQor::ColTransfType;

namespace {

void Report(const std::string& text) { error_mess_fl(text, "tcoltransftypechanger"); }

// ---- mappings of all inks of a book ----

// What names have in common.
struct Affixes {
  std::string prefix, suffix;

  // Starts with the whole first name and shortens it until it fits every name; an empty string
  // fits any, so the loops end. There must be at least one name. "P 10 C" and "P 25 C" leave the
  // prefix "P " and the suffix " C".
  explicit Affixes(const std::vector<std::string>& names) : prefix(names.front()), suffix(names.front()) {
    for (const std::string& name : names) {
      while (!StartsWithCi(name, prefix)) prefix.pop_back();
      while (!EndsWithCi(name, suffix)) suffix.erase(0, 1);
    }
  }
  // In a name that is hardly longer they overlap.
  std::string_view GetMiddle(std::string_view name) const {
    // The name must be one that the affixes were made of, as it has to start with the prefix. AA
    // and AAA share AA at both ends: of AAA only A is left, which is shorter than the suffix and
    // becomes the middle.
    name.remove_prefix(prefix.size());
    return name.substr(0, name.size() < suffix.size() ? name.size() : name.size() - suffix.size());
  }
};

// What turns the names of all inks of a book into those of the inks that they are mapped to. Nothing when an
// ink is not mapped, when the mappings lead into several books, and when the names have no rule.
std::optional<InkBookMapping> FindRule(const std::vector<InkMapping>& mappings,
                                       const std::vector<TQor::InkInfo>& inks) {
  std::vector<std::string> from, to;
  std::string book;
  for (const TQor::InkInfo& ink : inks) {
    const auto mapping = std::ranges::find(mappings, ink, &InkMapping::from);
    if (mapping == mappings.end()) return std::nullopt;
    if (book.empty()) book = mapping->to.GetBookName();
    if (!EqualsCi(mapping->to.GetBookName(), book)) return std::nullopt;
    from.push_back(mapping->from.GetInkName());
    to.push_back(mapping->to.GetInkName());
  }
  // "P 10 C" to "Q 10 U" and "P 25 C" to "Q 25 U" have the middles 10 and 25 on both sides, so the
  // rule puts "Q " for "P " and " U" for " C". If the second went to "Q 35 U", there would be no
  // rule.
  const Affixes ofSource(from), ofGoal(to);
  for (std::size_t ink = 0; ink < from.size(); ++ink)
    if (!EqualsCi(ofSource.GetMiddle(from[ink]), ofGoal.GetMiddle(to[ink]))) return std::nullopt;
  return InkBookMapping{
      inks.front().GetBookName(), book, ofSource.prefix, ofGoal.prefix, ofSource.suffix, ofGoal.suffix};
}

void SetInkMappings(TColTransf& strategy, const std::vector<InkMapping>& mappings) {
  // The mappings must not be the strategy's own list, which is emptied here before they are read.
  strategy.ClearInkMapping();
  for (const InkMapping& mapping : mappings) strategy.AddInkMapping(mapping);
}

// One mapping for the book in place of those of its inks, where it leads each of them to the same ink.
void ReplaceMappings(TColTransf& strategy, const TInkDatabase& database, std::string_view book) {
  const std::vector<TQor::InkInfo> inks = NamesOf(database.GetInks(book));
  // A copy, because the strategy's list is cleared below and this one may have to be put back.
  const std::vector<InkMapping> before = strategy.GetSettings().inkMappings;
  const auto rule = inks.empty() ? std::nullopt : FindRule(before, inks);
  if (!rule) return;

  // Asks the strategy where it leads the inks of the book now. It runs before and after the
  // change, so that the rule is judged by its effect.
  const auto findGoals = [&] {
    std::vector<InkHandle> goals;
    for (const TQor::InkInfo& ink : inks) goals.push_back(database.NewInkByInfo(strategy.MapInk(ink)));
    return goals;
  };
  const std::vector<InkHandle> goals = findGoals();
  std::vector<InkMapping> others = before;
  std::erase_if(
      others, [&](const InkMapping& mapping) { return std::ranges::find(inks, mapping.from) != inks.end(); });
  SetInkMappings(strategy, others);
  strategy.AddInkBookMapping(*rule);
  const auto isSame = [](const InkHandle& a, const InkHandle& b) {
    // A null goal on either side counts as a difference, and then the single mappings come back.
    return a && b && a->GetInkInfo() == b->GetInkInfo();
  };
  if (std::ranges::equal(goals, findGoals(), isSame)) return;
  strategy.RemoveInkBookMapping(static_cast<int>(strategy.GetSettings().inkBookMappings.size()) - 1);
  SetInkMappings(strategy, before);
}

void ReplaceMappings(TColTransf& strategy) {
  const auto database = strategy.GetLibrary()->GetInkDatabase();
  // Collected before anything changes, since the calls below rewrite the list that this loop
  // reads. LessCi makes one book of spellings that differ in case.
  std::set<std::string, LessCi> books;
  for (const InkMapping& mapping : strategy.GetSettings().inkMappings)
    books.insert(mapping.from.GetBookName());
  if (!database) return;
  for (const std::string& book : books) ReplaceMappings(strategy, *database, book);
}

// ---- what Digital strategies lack ----

constexpr std::string_view kLight = "CIE Illuminant D50", kLinks = "coltrfrmpl";
// A limit of 400 counts as not in use, as 0 does; 320 would be reported and reset to 0.
constexpr int kFullCoverage = 400;

// A strategy and its processes, as features depend on them.
struct Use {
  // A reference: it shows what the resets have changed so far, while names and press stay as
  // MakeUse found them. The strategy must outlive it.
  const StrategySettings& settings;
  TColTransf::Profiles names;
  std::shared_ptr<TProc> press;  // null for an unknown one
  std::string_view blackSet;     // to be added

  bool HasTwoProcesses() const { return !EqualsCi(names.source, names.destination); }
  bool HasProfile() const { return press && press->IsICCProc(); }
  // SamePure needs a known press of at least 4 inks that is no ICC process. Anything else, an
  // unknown press too, gets Separation.
  Black GetSuitingBlack() const {
    constexpr int kInksWithBlack = 4;
    return press && press->GetNrInks() >= kInksWithBlack && !press->IsICCProc() ? Black::SamePure
                                                                                : Black::Separation;
  }
  // Whether a set is to be added, or there is one that only this strategy knows.
  bool HasOtherBlackSet() const {
    // A set with a name does not count. One without counts when it has content, or when the caller
    // wants a set added.
    const TProcLinkGCRPar& set = *settings.process.gcr;
    return GetSuitingBlack() == Black::SamePure && set.GetName().empty() &&
           (!set.IsEmpty() || !blackSet.empty());
  }
};

Use MakeUse(const TColTransf& strategy, std::string_view blackSet) {
  const auto processes = strategy.GetLibrary()->GetProcFac();
  Use use{strategy.GetSettings(), strategy.GetSrcDstProfileNames().WithDefaults(), nullptr, blackSet};
  if (processes) use.press = processes->FindProc(use.names.destination);
  return use;
}

void ResetBlack(TColTransf& strategy, const Use& use) {
  if (!use.HasTwoProcesses()) return;
  // The set that the caller names is tried first. When that fails and the strategy still has one,
  // that one is removed. The black generation is set last, whatever became of the set.
  if (use.HasOtherBlackSet() && strategy.SetProcessGCRByName(use.blackSet) != 0 &&
      !use.settings.process.gcr->IsEmpty())
    strategy.SetProcessGCRParam(nullptr);
  strategy.SetBlackGeneration(use.GetSuitingBlack());
}

void ResetSpecialBlack(TColTransf& strategy, const Use& use) {
  if (!use.settings.special.gcr->IsEmpty()) strategy.SetSpecialGCRParam(nullptr);
  if (use.settings.special.blackGeneration == Black::OfProcess)
    strategy.SetSpecialBlackGeneration(Black::Separation);
}

struct FeatureRule {
  Feature feature;
  bool (*isUsed)(const Use& use);
  void (*reset)(TColTransf& strategy, const Use& use);  // also where the feature does not show
};

// One row serves both the report and the reset. RemoveFeatures does not ask isUsed, so a reset has
// to cope with a strategy that does not use the feature.
constexpr FeatureRule kFeatures[] = {
    {Feature::Illuminant,
     [](const Use& use) {
       // No illuminant at all counts as the usual one, but the reset writes the name in any case.
       return !use.settings.illuminant.empty() && !EqualsCi(use.settings.illuminant, kLight);
     },
     [](TColTransf& strategy, const Use&) { strategy.SetIlluminantName(kLight); }},
    {Feature::SubstrateColor, [](const Use& use) { return !use.settings.substrate.IsEmpty(); },
     [](TColTransf& strategy, const Use&) { strategy.SetOverruleSubstrateColor({}, {}); }},
    {Feature::InkModifications, [](const Use& use) { return !use.settings.inkModifications.empty(); },
     [](TColTransf& strategy, const Use&) { strategy.ClearInkModification(); }},
    {Feature::RenderingIntent,
     [](const Use& use) { return use.names.intent != TQor::RenderingIntent::Relative; },
     [](TColTransf& strategy, const Use&) { strategy.SetRenderingIntent(TQor::RenderingIntent::Relative); }},
    {Feature::BlackGeneration,
     [](const Use& use) {
       return use.HasTwoProcesses() &&
              (use.names.blackGeneration != use.GetSuitingBlack() || use.HasOtherBlackSet());
     },
     ResetBlack},
    {Feature::ProcessInksByColour,
     [](const Use& use) { return use.HasProfile() && !use.settings.process.useB2A; },
     [](TColTransf& strategy, const Use& use) {
       if (use.HasProfile()) strategy.SetProcessUseB2A(true);
     }},
    {Feature::GamutMapping,
     [](const Use& use) { return use.names.gamutMapping != TQor::GamutMapping::Default; },
     [](TColTransf& strategy, const Use&) {
       strategy.SetGamutMappingTechnique(TQor::GamutMapping::Default);
     }},
    {Feature::CmykPolicy,
     [](const Use& use) {
       return use.HasTwoProcesses() && use.press &&
              use.settings.process.cmykPolicy != TQor::CmykPolicy::Always;
     },
     [](TColTransf& strategy, const Use& use) {
       // The feature shows only with two processes, but the policy is reset with one as well when
       // the press is known.
       if (use.press && use.settings.process.cmykPolicy != TQor::CmykPolicy::Always)
         strategy.SetCMYKPolicy(TQor::CmykPolicy::Always);
     }},
    {Feature::DeviceLinkPolicy,
     [](const Use& use) { return use.HasTwoProcesses() && use.settings.linkPolicy != Policy::Cached; },
     [](TColTransf& strategy, const Use&) {
       strategy.SetDeviceLinkPolicy(Policy::Cached, kLinks, {}, TColTransf::NamedLink::keepProcesses);
     }},
    {Feature::DeviceLinkRefinement, [](const Use& use) { return !use.settings.linkRefinement.empty(); },
     [](TColTransf& strategy, const Use&) { strategy.SetProcLinkRefinementFile({}); }},
    {Feature::RefinedSpotColors, [](const Use& use) { return use.settings.refinesSpotColors; },
     [](TColTransf& strategy, const Use&) { strategy.SetProcLinkRefinementSpotColors(false); }},
    {Feature::MatchInks, [](const Use& use) { return use.settings.match != TQor::ColTransfMatch::Solids; },
     [](TColTransf& strategy, const Use&) { strategy.SetInksOrSolidsMatch(TQor::ColTransfMatch::Solids); }},
    {Feature::SpecialGamutMapping,
     [](const Use& use) { return use.settings.special.gamutMapping != TQor::GamutMapping::Default; },
     [](TColTransf& strategy, const Use&) {
       strategy.SetGamutMappingTechniqueForSpecialInk(TQor::GamutMapping::Default);
     }},
    {Feature::SpecialBlackSet, [](const Use& use) { return !use.settings.special.gcr->IsEmpty(); },
     ResetSpecialBlack},
    {Feature::SpecialInksByColour,
     [](const Use& use) { return use.HasProfile() && !use.settings.special.useB2A; },
     [](TColTransf& strategy, const Use& use) {
       if (use.HasProfile()) strategy.SetSpecialUseB2A(true);
     }},
    {Feature::MaxCoverage,
     [](const Use& use) {
       return use.settings.maxCoverage != 0 && use.settings.maxCoverage != kFullCoverage;
     },
     [](TColTransf& strategy, const Use& use) {
       if (use.settings.maxCoverage != kFullCoverage) strategy.SetMaxCoverage(0);
     }},
    {Feature::OptimizedDotGain, [](const Use& use) { return use.settings.useOptimizedDgc; },
     [](TColTransf& strategy, const Use&) { strategy.SetUseOptimizedDGC(false); }},
    {Feature::TuningCurves,
     [](const Use& use) {
       return std::ranges::any_of(use.settings.tuningCurves,
                                  [](const InkCurve& tuned) { return !tuned.curve.empty(); });
     },
     [](TColTransf& strategy, const Use&) { strategy.ClearTuningCurves(); }},
    {Feature::InkMappings, [](const Use& use) { return !use.settings.inkMappings.empty(); },
     [](TColTransf& strategy, const Use&) { ReplaceMappings(strategy); }},
};

bool LosesFeatures(const TColTransf& strategy, ColTransfType type) {
  // The only change that takes features away. For others GetUnsupportedFeatures answers an empty
  // set, and ChangeType leaves RemoveFeatures out.
  return strategy.IsClassic() && type == ColTransfType::Digital;
}

void RemoveFeatures(TColTransf& strategy, std::string_view blackSet) {
  const Use use = MakeUse(strategy, blackSet);
  for (const FeatureRule& rule : kFeatures) rule.reset(strategy, use);
}

// ---- inks that keep what they printed with ----

// Whether the ink has an option that the new kind lacks, and no values that go with it.
bool IsException(const AdvOptItem& item, const TColTransf& changed) {
  if (item.HasToldValues()) return false;
  // ConversionTable is in none of the lists that OffersInkOption searches, so the question is
  // whether the new strategy knows the book.
  return item.IsConversionTable() ? !changed.FindSpecialBook(item.ink.GetBookName())
                                  : !OffersInkOption(changed.GetType(), item.option);
}

// Whether a change of the ink's colour leaves what its item prints.
bool IsPrintedAsTold(const AdvOptItem& item) {
  return item.IsKeepInOutput() || item.option == TQor::ColTransfInkOption::DoNotProof || item.HasToldValues();
}

// Modified inks and exceptions, each once. Nothing, with a message, when one has no name.
std::optional<std::vector<TQor::InkInfo>> FindInksToFreeze(const TColTransf& changed, const TColTransf& old) {
  const auto& modifications = changed.GetSettings().inkModifications;
  const auto& items = old.GetSettings().items;
  std::vector<TQor::InkInfo> inks;
  const auto add = [&](const TQor::InkInfo& ink, std::string_view what, std::ptrdiff_t index) {
    inks.push_back(ink);
    if (!ink.GetBookName().empty() && !ink.GetInkName().empty()) return true;
    Report("TColTransfTypeChanger::FreezeFeatures : Could not retrieve ink or book name for " +
           std::string(what) + " " + std::to_string(index) + " for strategy " + changed.GetName());
    return false;
  };
  for (const TInkModification& modification : modifications) {
    const AdvOptItem* const item = old.GetAdvItem(old.AdvItemFindInk(modification.ink));
    // A modification changes the ink's colour, which does not matter to an item that prints as
    // told. Exceptions are left to the second loop, so that they are not added twice.
    if (item && (IsPrintedAsTold(*item) || IsException(*item, changed))) continue;
    if (!add(modification.ink, "ink modification", &modification - modifications.data())) return std::nullopt;
  }
  for (const AdvOptItem& item : items)
    if (IsException(item, changed) && !add(item.ink, "exception", &item - items.data())) return std::nullopt;
  return inks;
}

// The old strategy as a converter of single inks, without what the new one does to all inks of a job, too.
void LeaveOutSharedSteps(TColTransf& old, ColTransfType type) {
  // Frozen values that had these steps in them would get them a second time from the new strategy.
  old.ClearInkMapping();
  old.ClearInkBookMapping();
  old.SetDefaultDGC({});
  old.ClearInkBasedDGCs();
  // From Classic to Digital, RemoveFeatures takes the tuning curves and the refinement of spot
  // colours from the new strategy. The old one has to keep them, so that their effect goes into
  // the frozen values.
  if (LosesFeatures(old, type)) return;
  old.ClearTuningCurves();
  old.SetProcLinkRefinementSpotColors(false);
}

// What the solid prints with, for an item. Such an ink prints with those of the press alone.
std::optional<std::vector<double>> FreezeInk(TColTransf& old, const TQor::InkInfo& ink) {
  const auto printed = old.ConvertInkSolid(ink);
  if (!printed) {
    Report("TColTransfTypeChanger::FreezeInk : ink '" + ink.GetInkName() + "' not found in book '" +
           ink.GetBookName() + "s'");
    return std::nullopt;
  }
  constexpr double kSolid = 255;
  // There is a place for each custom channel, but the loop fills only those of the destination's
  // inks; the others keep the starting value.
  std::vector<double> values(old.GetNrCustomChannels(), 1.0);
  for (int channel = 0; channel < old.GetNumberOfInksInDstProc(); ++channel)
    values[channel] = 1 - (*printed)[channel] / kSolid;
  return values;
}

// Values leave a spot ink out as well, but not an ink of the source.
void TellInksPrintedAgain(TColTransf& changed, const TColTransf& old) {
  constexpr auto kLeftOut = TQor::ColTransfInkOption::DoNotProof;
  if (OffersInkOption(changed.GetType(), kLeftOut)) return;
  // Only inks of the source are warned of. A spot ink with this option is an exception where the
  // new kind lacks it, and FreezeFeatures has given it values.
  for (const AdvOptItem& item : old.GetSettings().items)
    if (item.option == kLeftOut && changed.InkIsProcessInk(item.ink))
      changed.Warn("TColTransfTypeChanger : The strategy prints " + item.ink.GetInkName() +
                   " again: those of its new kind leave no ink of the source out.");
}

bool FreezeFeatures(TColTransf& changed, TColTransf& old) {
  const auto inks = FindInksToFreeze(changed, old);
  if (!inks) return false;
  // Converts them all before it touches an item, and keeps the values in the order of the inks, on
  // which the last loop relies.
  std::vector<std::vector<double>> values;
  for (const TQor::InkInfo& ink : *inks) {
    const auto frozen = FreezeInk(old, ink);
    if (!frozen) return false;
    values.push_back(*frozen);
  }
  // The index is looked up anew for each ink, as a deletion can move the items behind it. The item
  // has to go before the one with the frozen values is added.
  for (const TQor::InkInfo& ink : *inks)
    if (const int index = changed.AdvItemFindInk(ink); index >= 0) changed.AdvItemDelete(index);
  for (std::size_t i = 0; i < values.size(); ++i)
    if (changed.AdvItemAdd(-1, {.ink = (*inks)[i], .values = values[i]},
                           TQor::ColTransfInkOption::CustomValues) != 0)
      return false;
  return true;
}

// ---- what kinds print in ways of their own, which no setting changes ----

bool MatchesSolids(const TColTransf& strategy) {
  return strategy.GetSettings().match == TQor::ColTransfMatch::Solids;
}

// Whether it looks for the nearest colour where the press can't print one. Others leave that to the press.
bool FindsNearestSolids(const TColTransf& strategy) { return strategy.IsOrlend() || strategy.IsDigital(); }

void TellOtherSolids(TColTransf& changed, const TColTransf& old) {
  // Goes on only when both match solids and just one looks for the nearest colour: Classic to
  // Orlend warns, Orlend to Digital does not.
  if (!MatchesSolids(old) || !MatchesSolids(changed) ||
      FindsNearestSolids(old) == FindsNearestSolids(changed))
    return;
  changed.Warn(
      std::string("TColTransfTypeChanger : Spot colours that the press can't print may look different: ") +
      (FindsNearestSolids(changed) ? "the new kind prints the nearest colour."
                                   : "the new kind leaves it to the press which colour comes nearest."));
}

// Whether each tint of the ink gets inks for its own colour. Else it has a share of those of the solid.
bool ConvertsTints(TColTransf& strategy, const TQor::InkInfo& ink) {
  const AdvOptItem* const item = strategy.GetAdvItem(strategy.AdvItemFindInk(ink));
  // For an item with values the unified device link decides. Else only the output profile can
  // convert tints, chosen by the item or, without one, by the book, and it does so unless the
  // strategy matches solids.
  if (item && item->UsesValues()) return strategy.UseUnifiedDeviceLinkForProcessAndSpot();
  const bool isByProfile =
      item ? item->option == TQor::ColTransfInkOption::OutputProfile
           : strategy.GetForPantone(ink.GetBookName()) == TQor::ColTransfPantoneOption::OutputProfile;
  return isByProfile && !MatchesSolids(strategy);
}

void TellOtherTints(TColTransf& changed, TColTransf& old) {
  std::vector<std::string> inks;
  for (const AdvOptItem& item : changed.GetSettings().items) {
    // An item without a value above 0 puts down no ink, so its tints are not compared.
    const bool prints = item.UsesValues() && std::ranges::any_of(item.values, [](double v) { return v > 0; });
    if (prints && ConvertsTints(changed, item.ink) != ConvertsTints(old, item.ink))
      inks.push_back(item.ink.GetInkName());
  }
  if (inks.empty()) return;
  changed.Warn("TColTransfTypeChanger : Tints of " + inks.front() +
               (inks.size() > 1 ? " and " + std::to_string(inks.size() - 1) + " more" : "") +
               " may look different, and the solid stays: the new kind " +
               (changed.UseUnifiedDeviceLinkForProcessAndSpot() ? "converts each by its own colour."
                                                                : "prints them with a share of its inks."));
}

// ---- the new strategy ----

// Its device link was made for the old kind, and stays with the old strategy.
void ForgetCachedLink(TColTransf& changed) {
  // Another policy is not touched. Here it goes to FromSettings and back, with empty names both
  // times, and so ends as it was.
  if (changed.GetSettings().linkPolicy != Policy::Cached) return;
  changed.SetDeviceLinkPolicy(Policy::FromSettings, {}, {});
  changed.SetDeviceLinkPolicy(Policy::Cached, {}, {});
}

void TakeCleanColorsOfLink(TColTransf& changed, const TColTransf& old) {
  const auto links = old.GetLibrary()->GetProcLinkFac();
  const StrategySettings& settings = old.GetSettings();
  // The old strategy is asked, as ForgetCachedLink has already been through the new one. Without a
  // factory or a link, the new strategy keeps the settings that it has.
  const auto link = links ? links->FindProcLink(settings.linkProduct, settings.linkName) : nullptr;
  if (link) changed.SetCleanColorsSettings(link->GetProcLinkPar().cleanColors);
}

}  // namespace

std::set<Feature> GetUnsupportedFeatures(const TColTransf& strategy, ColTransfType type,
                                         const Parameters& parameters) {
  std::set<Feature> features;
  if (!LosesFeatures(strategy, type)) return features;
  const Use use = MakeUse(strategy, parameters.BlackSet);
  for (const FeatureRule& rule : kFeatures)
    if (rule.isUsed(use)) features.insert(rule.feature);
  return features;
}

StrategyHandle ChangeType(const StrategyHandle& strategy, ColTransfType type, std::string_view newName,
                          const Parameters& parameters) {
  // The caller gets the same object back, not a copy.
  if (!strategy || strategy->GetType() == type) return strategy;
  const auto& library = strategy->GetLibrary();
  const std::string& name = strategy->GetName();
  // Works from the saved file, so changes that are only in memory are not carried over.
  const auto found = library->SearchFile("coltrfrm", name, "ctr", FileName::encoded, ReportMissing::yes);
  const auto file = found.status == 0 ? StrategyFile::Read(found.path) : std::nullopt;
  // Loaded anew because LeaveOutSharedSteps strips it, which must not happen to the caller's
  // strategy.
  const auto old = file ? TColTransf::Load(library, name, *file) : nullptr;
  if (!old || old->IsLost()) return nullptr;
  const auto changed = std::make_shared<TColTransf>(library, type);
  changed->SetName(name);  // which old files leave settings to
  // The same text as for the old one, so both start from the same settings.
  changed->ReadText(file->text, file->path);
  if (!changed->IsUsable()) return nullptr;
  changed->SetName(newName);
  ForgetCachedLink(*changed);

  TakeCleanColorsOfLink(*changed, *old);
  LeaveOutSharedSteps(*old, type);
  if (!FreezeFeatures(*changed, *old)) return nullptr;
  // Has to follow FreezeFeatures, which reads the ink modifications of the new strategy:
  // RemoveFeatures clears them.
  if (LosesFeatures(*old, type)) RemoveFeatures(*changed, parameters.BlackSet);
  TellInksPrintedAgain(*changed, *old);
  // The warnings look at the settings as they end up: RemoveFeatures can set the match to solids,
  // and FreezeFeatures adds items with values.
  TellOtherSolids(*changed, *old);
  TellOtherTints(*changed, *old);
  // Returned without a name; newName served the steps above and their messages.
  changed->SetName({});
  return changed;
}
