#pragma once

#include <array>
#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/limits/clean_colors_settings.h"
#include "ink/tinkmodification.h"
#include "process/tproc.h"
#include "strategy/advoptitem.h"
#include "strategy/stabilizer/tstabilizepar.h"
#include "tqor/colour.h"
#include "tqor/inkinfo.h"
#include "tqor/rendering.h"
#include "tqor/strategy_options.h"

// Where strategies begin that nobody gave a process.
inline constexpr std::string_view kDefaultProcess = "ISOCoated_v2_eci.icc";

// How colours become inks: there is one for process inks, and one for all others.
struct InkChoice {
  TQor::BlackGeneration blackGeneration = TQor::BlackGeneration::Separation;
  std::shared_ptr<const TProcLinkGCRPar> gcr = TProcLinkGCRPar::NewDefault();  // never null
  bool useB2A = true;
  TQor::GamutMapping gamutMapping = TQor::GamutMapping::Default;
  TQor::CmykPolicy cmykPolicy = TQor::CmykPolicy::Always;
  double tolerance = 0;  // of the policy WithinTolerance
  // Whether somebody has chosen the policy for this very press, of process inks. Else it means measured ones.
  bool isPolicyChosen = false;

  // The policy that holds for a press. Profiles of more than four inks, and others that were not measured,
  // print with every ink that is free unless somebody has chosen the policy for them.
  TQor::CmykPolicy GetPolicyFor(const TProc& press) const;
  // The inks of the press that may print by it; those of `free` where it leaves the choice.
  InkLimits GetLimitsFor(TProc& press, const InkLimits& free) const;

  // Whether a preset tells the black, which a unified link obeys.
  bool HasBlackPreset() const { return gcr->GetKind() == TProcLinkGCRPar::Kind::Preset && !gcr->IsEmpty(); }
};

// What a strategy itself chose for the inks that its press had when it was last set. Where its settings tell
// something else, somebody has set that. Nothing where older files don't tell, and where a named link has it.
struct PressChoices {
  std::optional<TQor::CmykPolicy> policy{}, specialPolicy{};
  std::optional<TQor::BlackGeneration> black{}, specialBlack{};
};

// One ink that is to be printed as another one.
struct InkMapping {
  TQor::InkInfo from, to;
};

// The inks of a book that are to be printed as those of another one. Where that lacks an ink of the same
// name, the beginning and the end of the name that people see are replaced.
struct InkBookMapping {
  std::string from, to;
  std::string prefixFrom{}, prefixTo{}, suffixFrom{}, suffixTo{};
};

// A printed ink beyond those of the destination.
struct ExtraOutputInk {
  TQor::InkInfo ink;
  int customValue = -1;  // its place among the custom values behind the destination's inks; -1: it has none
};

// The name of a dot-gain curve for one ink, as it was given; empty for none. Jobs read it when they begin.
struct InkCurve {
  TQor::InkInfo ink;
  std::string curve;
};

// What is chosen of a special ink book: one of its conversion tables, or the output profile. The name counts,
// since a change of inks brings other tables; TColTransf::GetForPantoneGUI tells where people see it.
struct SpecialBookChoice {
  int option = 0;       // the position that a host asked for
  std::string table{};  // empty for the output profile
};
inline constexpr std::size_t kSpecialBooks = 2;

// All that a strategy is set to, and that its file holds. As constructed, it is what a strategy has that no
// kind and no file has changed.
struct StrategySettings {
  explicit StrategySettings(TQor::ColTransfType type) : stabilizePar(type) {}

  // ---- from where to where ----
  std::string source{}, destination{};  // an empty destination is the source
  TQor::ColTransfDeviceLinkPolicy linkPolicy = TQor::ColTransfDeviceLinkPolicy::FromSettings;
  static constexpr TQor::Resolution kUsualResolution{1};
  TQor::Resolution resolution = kUsualResolution;  // of links that are made
  // The named link, or the cached one once it is made.
  std::string linkProduct{}, linkName{};
  std::string illuminant = "CIE Illuminant D50";
  // Of that light as the file was written, which another library may have otherwise; empty: untold.
  std::string digestOfLight{};
  TQor::RenderingIntent intent = TQor::RenderingIntent::Relative;
  bool blackPointCompensation = false;
  InkChoice process{}, special{};  // InkConverter::ChooseForPress tells what holds for the press as it is
  PressChoices chosen{};
  bool unifiedForProcess = false;  // a unified device link also for process inks
  int maxCoverage = 0;             // percent of one solid; 0: any amount
  std::string linkRefinement{};    // empty: none
  bool refinesSpotColors = false;
  // Of the press, by name: those that were made for a strategy of which this one is a copy.
  std::vector<std::string> pressRefinements{};
  TCleanColorsSettings cleanColors{};
  // An ink that everything is printed on, in place of the paper; empty for the paper.
  TQor::InkInfo substrate{};
  // Whether it also counts when a press is its own source. Older strategies print as if there were none.
  bool hasSubstrateOnOwnPress = false;

  // ---- single inks ----
  TQor::ColTransfMatch match = TQor::ColTransfMatch::Inks;
  TQor::OverprintModel overprintModel = TQor::OverprintModel::Classic;
  TQor::UnprofiledInksTintBehavior tintBehavior = TQor::UnprofiledInksTintBehavior::OfInk;
  double maxBackgroundDeltaE = -1;  // up to which papers count as alike; -1: the default
  int useStabilizedBuilds = 0;
  TStabilizePar stabilizePar;  // its difference function is that of the strategy
  int convertOpaqueInks = 1, convertUnregisteredInks = 1;
  std::vector<AdvOptItem> items{};  // at most one for each ink
  std::array<SpecialBookChoice, kSpecialBooks> specialBooks{};
  std::vector<InkMapping> inkMappings{};
  std::vector<InkBookMapping> inkBookMappings{};
  std::vector<TInkModification> inkModifications{};  // at most one for each ink

  // ---- output ----
  std::vector<ExtraOutputInk> extraOutputInks{};
  std::vector<TQor::InkInfo> mcInks{};  // inks of the destination that converted colours leave free
  int putOpaqueInksLast = 0, errorOnIgnoredProfile = 0;  // kept for other programs

  // ---- curves ----
  std::string defaultDgc{};  // of all inks without one of their own; may lack its ".dgc"
  std::vector<InkCurve> inkBasedDgcs{}, tuningCurves{};  // of inputs, and of outputs
  bool useOptimizedDgc = true, linearizeSpotColors = false;
};

// The first and the last number of a setting. Those of other types can't be asked for.
template <class T>
inline constexpr auto kNumbersOf = nullptr;
// In files, None leaves the black to who reads them.
template <>
inline constexpr std::pair kNumbersOf<TQor::BlackGeneration>{TQor::BlackGeneration::Separation,
                                                             TQor::BlackGeneration::OfProcess};
template <>
inline constexpr std::pair kNumbersOf<TQor::CmykPolicy>{TQor::CmykPolicy::Off, TQor::CmykPolicy::Always};
template <>
inline constexpr std::pair kNumbersOf<TQor::ColTransfDeviceLinkPolicy>{
    TQor::ColTransfDeviceLinkPolicy::Named, TQor::ColTransfDeviceLinkPolicy::Cached};
template <>
inline constexpr std::pair kNumbersOf<TQor::ColTransfMatch>{TQor::ColTransfMatch::Inks,
                                                            TQor::ColTransfMatch::Solids};
template <>
inline constexpr std::pair kNumbersOf<TQor::DifferenceFunction>{TQor::DifferenceFunction::CIE1976,
                                                                TQor::DifferenceFunction::BFD};
template <>
inline constexpr std::pair kNumbersOf<TQor::OverprintModel>{TQor::OverprintModel::Classic,
                                                            TQor::OverprintModel::Gravure};
template <>
inline constexpr std::pair kNumbersOf<TQor::UnprofiledInksTintBehavior>{
    TQor::UnprofiledInksTintBehavior::OfInk, TQor::UnprofiledInksTintBehavior::OfDestination};
// Colour differences that files can hold.
template <>
inline constexpr std::pair kNumbersOf<double>{std::numeric_limits<double>::lowest(),
                                              std::numeric_limits<double>::max()};

// Why a number of a host can't be taken; empty for one that means something.
template <class T>
std::string GetProblemOfNumber(T value) {
  const auto [first, last] = kNumbersOf<T>;
  if (first <= value && value <= last) return {};
  if constexpr (std::is_enum_v<T>)
    return std::to_string(static_cast<int>(value)) + " means nothing. The numbers from " +
           std::to_string(static_cast<int>(first)) + " to " + std::to_string(static_cast<int>(last)) + " do";
  else
    return "A colour difference is a finite number";
}

// Where settings name inks one by one.
template <class Settings>
auto ListNamedInks(Settings& settings) {
  std::vector<decltype(&settings.substrate)> inks{&settings.substrate};
  for (auto& [from, to] : settings.inkMappings) inks.insert(inks.end(), {&from, &to});
  const auto add = [&inks](auto& list) {
    for (auto& each : list) inks.push_back(&each.ink);
  };
  add(settings.inkModifications), add(settings.inkBasedDgcs), add(settings.items);
  add(settings.tuningCurves), add(settings.extraOutputInks);
  for (auto& ink : settings.mcInks) inks.push_back(&ink);
  for (auto& item : settings.items)
    for (auto& ink : item.valueInks) inks.push_back(&ink);
  return inks;
}
