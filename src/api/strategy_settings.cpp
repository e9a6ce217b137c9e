/*
 * Lets a host read and change the settings of one strategy through plain functions. The simple
 * getters read a field of StrategySettings by member pointer and give a stated fallback without a
 * strategy; the setters, apart from the one for profiles, run a TColTransf member through Call,
 * which turns its answer into a status. Setters that return nothing drop that status. A few
 * getters ask the strategy what it chooses rather than read a stored field. Text goes out as a
 * pointer lent to the host, as a copy in the host's buffer or, for missing curves, as memory the
 * host must free.
 */
#include "tqor/strategy_settings.h"

#include <algorithm>
#include <new>

#include "api/exported_strategy.h"
#include "library/rendering_intents.h"
#include "platform/text/has_index.h"

using BlackSetHandle = std::shared_ptr<const TProcLinkGCRPar>;
using Settings = StrategySettings;

namespace {

// Runs a member of the strategy. What it answers, 0 when that is no status, and -1 without a strategy.
template <class Result, class... Parameters>
int Call(const StrategyHandle& strategy, Result (TColTransf::*member)(Parameters...),
         const std::type_identity_t<Parameters>&... arguments) {
  // Because of type_identity_t the arguments take no part in deduction: the member pointer alone
  // fixes the parameter types. That is why callers can pass a View, a bool or an enum, and each
  // converts to what the member takes.
  return Exported(strategy, -1, [&](TColTransf& s) {
    // Only a member returning int reports a status. For a void member this return is dropped at
    // compile time, since it would clash with the int below. An answer of another type, such as
    // bool, would be lost and come out as 0.
    if constexpr (std::is_same_v<Result, int>) return (s.*member)(arguments...);
    (s.*member)(arguments...);
    return 0;
  });
}

// T comes from the setting alone, so a fallback such as the -1 in
// TQor_ColTransfGetMaxBackgroundDeltaEThreshold is converted to the type of the field, and {}
// means a default value. The caller gets a copy, which later setters do not change.
template <class T>
T Get(const StrategyHandle& strategy, T Settings::*setting, std::type_identity_t<T> otherwise) {
  return Exported(strategy, otherwise, [&](TColTransf& s) { return s.GetSettings().*setting; });
}

// Takes two steps, first to the process or special inks and then to the field within them. The
// fallback cannot be chosen here: it is T(), so false for useB2A, 0 for the tolerance and a null
// pointer for the gcr set.
template <class T>
T Get(const StrategyHandle& strategy, InkChoice Settings::*inks, T InkChoice::*setting) {
  return Exported(strategy, T(), [&](TColTransf& s) { return s.GetSettings().*inks.*setting; });
}

// No copy is made: the pointer leads to the characters of the string in the settings, so the host
// must read or copy them before that setting changes or the strategy goes away. An empty setting
// gives an empty text, a missing strategy gives null.
const char* GetText(const StrategyHandle& strategy, std::string Settings::*setting) {
  return Told(strategy ? (strategy->GetSettings().*setting).c_str() : nullptr);
}

// The result -1 with a null name covers two cases, no strategy and a strategy that has no set for
// these inks. The host cannot tell them apart from this call.
int GetGCRName(const StrategyHandle& strategy, InkChoice Settings::*inks, const char** name) {
  const BlackSetHandle set = Get(strategy, inks, &InkChoice::gcr);
  Write(name, set ? set->GetName().c_str() : nullptr);
  return Told(set ? 0 : -1);
}

// Serves both lists, the ink-based curves and the tuning curves. The three buffers come without a
// size, so the host must make them large enough for the names.
int GetCurve(const StrategyHandle& strategy, std::vector<InkCurve> Settings::*list, int index, char* book,
             char* ink, char* curve) {
  const std::vector<InkCurve> curves = Get(strategy, list, {});
  // The check must come before curves[index], which does no check of its own. With two curves,
  // index 1 is found, while index 2 leaves a default InkCurve: its texts go to the buffers and the
  // result is -1.
  const bool isKnown = HasIndex(curves, index);
  const InkCurve found = isKnown ? curves[index] : InkCurve();
  WriteText(book, found.ink.GetBookName());
  WriteText(ink, found.ink.GetInkName());
  WriteText(curve, found.curve);
  return Told(isKnown ? 0 : -1);
}

// Each name, and the list of them, is given back by itself.
char** MakeNames(const std::vector<std::string>& names) {
  // Three names take four blocks, one for the list and one for each name, all from the C
  // allocator, so free and not delete must end them. The list has no closing null, so the host
  // needs the count as well. An empty list must not come here: calloc for 0 entries may give null,
  // which the next line takes as out of memory.
  auto** const list = static_cast<char**>(std::calloc(names.size(), sizeof(char*)));
  if (!list) throw std::bad_alloc();
  std::ranges::transform(names, list, [](const std::string& name) { return strdup(name.c_str()); });
  return list;
}

}  // namespace

// ---- from where to where ----

int TQor_ColTransfGetSrcDstProfileNames(StrategyHandle strategy, const char** source,
                                        const char** destination, bool useDefaults) {
  // Both are cleared first, so the host finds null and not an old pointer when there is no
  // strategy or a profile has no name.
  Write(source, nullptr);
  Write(destination, nullptr);
  return Exported(strategy, -1, [&](TColTransf& s) {
    TColTransf::Profiles names = s.GetSrcDstProfileNames();
    // The defaults are filled into this local copy alone; the strategy keeps its own names.
    if (useDefaults) names = names.WithDefaults();
    // The local names end with this block, so the text goes out through the strategy's lent values
    // instead. An empty name stays null rather than becoming an empty text.
    if (!names.source.empty()) Write(source, s.GetLentValues().Lend(names.source));
    if (!names.destination.empty()) Write(destination, s.GetLentValues().Lend(names.destination));
    return 0;
  });
}

// Unlike the other setters this one goes through ForItems, which makes the progress callback and
// its context into the tell that the strategy expects. The fixed 0 only fills the place of a
// status; the host gets no result.
void TQor_ColTransfSetSrcDstProfiles(StrategyHandle strategy, const char* source, const char* destination,
                                     TQor::ColTransfRecalculateAdvItem level,
                                     int (*progress)(void*, int, int), void* context,
                                     TQor::ColTransfProfileUpdateSettings update) {
  ForItems(strategy, progress, context, [&](TColTransf& s, const TColTransf::Progress& tell) {
    s.SetSrcDstProfiles(View(source), View(destination), level, tell, update);
    return 0;
  });
}

// Uses the getters for the profile names and the illuminant, so the same rules hold: defaults are
// not asked for, and a profile without a name gives null. The result speaks for the names only.
// Without a strategy the remaining values are still written, from fallbacks such as the Relative
// intent.
int TQor_ColTransfGetProfileInfo(StrategyHandle strategy, const char** source, const char** destination,
                                 const char** illuminant, TQor::RenderingIntent* intent,
                                 TQor::BlackGeneration* blackGeneration, TQor::GamutMapping* gamutMapping,
                                 TQor::GamutMapping* specialGamutMapping) {
  const int result = TQor_ColTransfGetSrcDstProfileNames(strategy, source, destination, false);
  const auto profiles = Exported(
      strategy, TColTransf::Profiles{{}, {}, TQor::RenderingIntent::Relative, {}, {}}, [](TColTransf& s) {
        TColTransf::Profiles names = s.GetSrcDstProfileNames();
        // With the Named policy the black generation stays the one that came with the profiles.
        // With another policy the one chosen for the press takes its place.
        if (s.GetSettings().linkPolicy != TQor::ColTransfDeviceLinkPolicy::Named)
          names.blackGeneration = s.ChooseForPress().process.blackGeneration;
        return names;
      });
  Write(illuminant, TQor_ColTransfGetIlluminantName(strategy));
  Write(intent, profiles.intent);
  Write(blackGeneration, profiles.blackGeneration);
  Write(gamutMapping, profiles.gamutMapping);
  // This mapping is read from the stored settings, while the process mapping above came along with
  // the profile names.
  Write(specialGamutMapping, Get(strategy, &Settings::special, &InkChoice::gamutMapping));
  return result;
}

const char* TQor_ColTransfGetIlluminantName(StrategyHandle strategy) {
  return GetText(strategy, &Settings::illuminant);
}

int TQor_ColTransfSetIlluminantName(StrategyHandle strategy, const char* name) {
  return Call(strategy, &TColTransf::SetIlluminantName, View(name));
}

// The intent is normalized before the strategy sees it, so it may read back as another value than
// the host passed.
void TQor_ColTransfSetRenderingIntent(StrategyHandle strategy, TQor::RenderingIntent intent) {
  Call(strategy, &TColTransf::SetRenderingIntent, NormalizeRenderingIntent(intent));
}

// Without a strategy both buffers are still written, from a default InkInfo, and the result is -1.
// A strategy gives 0 whether or not it has a substrate color of its own, so the host must look at
// the texts to know.
int TQor_ColTransfGetOverruleSubstrateColor(StrategyHandle strategy, char* book, char* ink) {
  const TQor::InkInfo substrate = Get(strategy, &Settings::substrate, {});
  WriteText(book, substrate.GetBookName());
  WriteText(ink, substrate.GetInkName());
  return strategy ? 0 : -1;
}

int TQor_ColTransfSetOverruleSubstrateColor(StrategyHandle strategy, const char* book, const char* ink) {
  return Call(strategy, &TColTransf::SetOverruleSubstrateColor, View(book), View(ink));
}

// Without a strategy link and product are not written at all, unlike the names in
// TQor_ColTransfGetSrcDstProfileNames, so the host should set them beforehand.
TQor::ColTransfDeviceLinkPolicy TQor_ColTransfGetDeviceLinkPolicy(StrategyHandle strategy, const char** link,
                                                                  const char** product) {
  if (!strategy) return TQor::ColTransfDeviceLinkPolicy::FromSettings;
  Write(link, GetText(strategy, &Settings::linkName));
  Write(product, GetText(strategy, &Settings::linkProduct));
  return Get(strategy, &Settings::linkPolicy, {});
}

// Here product comes before link, the reverse of TQor_ColTransfGetDeviceLinkPolicy. Both are plain
// texts, so the compiler does not notice a swap.
void TQor_ColTransfSetDeviceLinkPolicy(StrategyHandle strategy, TQor::ColTransfDeviceLinkPolicy policy,
                                       const char* product, const char* link) {
  Call(strategy, &TColTransf::SetDeviceLinkPolicy, policy, View(product), View(link),
       TColTransf::NamedLink::forget);
}

const char* TQor_ColTransfGetProcLinkRefinementFile(StrategyHandle strategy) {
  return GetText(strategy, &Settings::linkRefinement);
}

int TQor_ColTransfSetProcLinkRefinementFile(StrategyHandle strategy, const char* name) {
  return Call(strategy, &TColTransf::SetProcLinkRefinementFile, View(name));
}

bool TQor_ColTransfGetProcLinkRefinementSpotColors(StrategyHandle strategy) {
  return Get(strategy, &Settings::refinesSpotColors, false);
}

void TQor_ColTransfSetProcLinkRefinementSpotColors(StrategyHandle strategy, bool refine) {
  Call(strategy, &TColTransf::SetProcLinkRefinementSpotColors, refine);
}

// ---- black ----

void TQor_ColTransfSetBlackGeneration(StrategyHandle strategy, TQor::BlackGeneration blackGeneration) {
  Call(strategy, &TColTransf::SetBlackGeneration, blackGeneration);
}

// Gives the choice made for the press and not the stored field, so it can differ from what
// TQor_ColTransfSetSpecialBlackGeneration was given.
TQor::BlackGeneration TQor_ColTransfGetSpecialBlackGeneration(StrategyHandle strategy) {
  return Exported(strategy, TQor::BlackGeneration(),
                  [](TColTransf& s) { return s.ChooseForPress().special.blackGeneration; });
}

int TQor_ColTransfSetSpecialBlackGeneration(StrategyHandle strategy, TQor::BlackGeneration blackGeneration) {
  return Call(strategy, &TColTransf::SetSpecialBlackGeneration, blackGeneration);
}

int TQor_ColTransfGetProcessGCRName(StrategyHandle strategy, const char** name) {
  return GetGCRName(strategy, &Settings::process, name);
}

int TQor_ColTransfSetProcessGCRByName(StrategyHandle strategy, const char* name) {
  return Call(strategy, &TColTransf::SetProcessGCRByName, View(name));
}

// The host gets a share of the set, which stays valid after the strategy takes another one. The
// set is const through this handle, so a change is made by passing a different set to the setter.
BlackSetHandle TQor_ColTransfGetProcessGCRParam(StrategyHandle strategy) {
  return Get(strategy, &Settings::process, &InkChoice::gcr);
}

int TQor_ColTransfSetProcessGCRParam(StrategyHandle strategy, BlackSetHandle set) {
  return Call(strategy, &TColTransf::SetProcessGCRParam, set);
}

int TQor_ColTransfGetSpecialGCRName(StrategyHandle strategy, const char** name) {
  return GetGCRName(strategy, &Settings::special, name);
}

int TQor_ColTransfSetSpecialGCRByName(StrategyHandle strategy, const char* name) {
  return Call(strategy, &TColTransf::SetSpecialGCRByName, View(name));
}

BlackSetHandle TQor_ColTransfGetSpecialGCRParam(StrategyHandle strategy) {
  return Get(strategy, &Settings::special, &InkChoice::gcr);
}

int TQor_ColTransfSetSpecialGCRParam(StrategyHandle strategy, BlackSetHandle set) {
  return Call(strategy, &TColTransf::SetSpecialGCRParam, set);
}

bool TQor_ColTransfGetProcessUseB2A(StrategyHandle strategy) {
  return Get(strategy, &Settings::process, &InkChoice::useB2A);
}

int TQor_ColTransfSetProcessUseB2A(StrategyHandle strategy, bool use) {
  return Call(strategy, &TColTransf::SetProcessUseB2A, use);
}

bool TQor_ColTransfGetSpecialUseB2A(StrategyHandle strategy) {
  return Get(strategy, &Settings::special, &InkChoice::useB2A);
}

int TQor_ColTransfSetSpecialUseB2A(StrategyHandle strategy, bool use) {
  return Call(strategy, &TColTransf::SetSpecialUseB2A, use);
}

bool TQor_ColTransfGetBlackPointCompensation(StrategyHandle strategy) {
  return Get(strategy, &Settings::blackPointCompensation, false);
}

void TQor_ColTransfSetBlackPointCompensation(StrategyHandle strategy, bool use) {
  Call(strategy, &TColTransf::SetBlackPointCompensation, use);
}

// ---- dot-gain curves ----

const char* TQor_ColTransfGetDefaultDGCName(StrategyHandle strategy) {
  return GetText(strategy, &Settings::defaultDgc);
}

int TQor_ColTransfSetDefaultDGC(StrategyHandle strategy, const char* curve) {
  return Call(strategy, &TColTransf::SetDefaultDGC, View(curve));
}

int TQor_ColTransfGetNumberOfInkBasedDGCs(StrategyHandle strategy) {
  return CountOf(strategy, &Settings::inkBasedDgcs);
}

// The index runs from 0 to one less than TQor_ColTransfGetNumberOfInkBasedDGCs gives.
int TQor_ColTransfGetInkBasedDGC(StrategyHandle strategy, int index, char* book, char* ink, char* curve) {
  return GetCurve(strategy, &Settings::inkBasedDgcs, index, book, ink, curve);
}

// A null curve drops the ink too: the strategy then gets a default InkInfo in place of the one
// named. A curve that is an empty text keeps the ink, so the two calls are not the same.
int TQor_ColTransfSetInkBasedDGC(StrategyHandle strategy, const char* book, const char* ink,
                                 const char* curve) {
  // An ink has no curve by an empty name alone.
  return Call(strategy, &TColTransf::SetInkBasedDGC, curve ? TQor::InkInfo(book, ink) : TQor::InkInfo(),
              View(curve));
}

int TQor_ColTransfClearInkBasedDGCs(StrategyHandle strategy) {
  return Call(strategy, &TColTransf::ClearInkBasedDGCs);
}

// A result of 0 with a count of 0 and null names means that nothing is missing. With three missing
// curves the count is 3 and names is a list from MakeNames, which the host must free.
int TQor_ColTransfGetMissingDGCs(StrategyHandle strategy, int* count, char*** names) {
  if (!strategy) Write(count, 0);
  Write(names, nullptr);
  return Exported(strategy, -1, [&](TColTransf& s) {
    const auto missing = s.GetMissingDGCs();
    // The list can be absent, which is not the same as empty. The count is not written in that
    // case, so the host must look at the result before the count.
    if (!missing) return -1;
    Write(count, static_cast<int>(missing->size()));
    // A host that wants only the count may pass null for names; no list is then made, as nobody
    // could free it. An empty list keeps the null written above.
    if (names && !missing->empty()) *names = MakeNames(*missing);
    return 0;
  });
}

bool TQor_ColTransfGetUseOptimizedDGC(StrategyHandle strategy) {
  return Get(strategy, &Settings::useOptimizedDgc, false);
}

void TQor_ColTransfSetUseOptimizedDGC(StrategyHandle strategy, bool use) {
  Call(strategy, &TColTransf::SetUseOptimizedDGC, use);
}

int TQor_ColTransfGetNumberOfTuningCurves(StrategyHandle strategy) {
  return CountOf(strategy, &Settings::tuningCurves);
}

int TQor_ColTransfGetTuningCurve(StrategyHandle strategy, int index, char* book, char* ink, char* curve) {
  return GetCurve(strategy, &Settings::tuningCurves, index, book, ink, curve);
}

// The ink is passed on even when the curve is null, unlike in TQor_ColTransfSetInkBasedDGC, so the
// strategy learns which ink is meant.
int TQor_ColTransfSetTuningCurve(StrategyHandle strategy, const char* book, const char* ink,
                                 const char* curve) {
  return Call(strategy, &TColTransf::SetTuningCurve, TQor::InkInfo(book, ink), View(curve));
}

int TQor_ColTransfClearTuningCurves(StrategyHandle strategy) {
  return Call(strategy, &TColTransf::ClearTuningCurves);
}

// ---- policies ----

void TQor_ColTransfGetCMYKPolicy(StrategyHandle strategy, TQor::CmykPolicy* process,
                                 TQor::CmykPolicy* special, double* tolerance) {
  // The three values come from different places: the process policy from the strategy's chosen
  // one, the special policy from the choice for the press, and the tolerance straight from the
  // settings. Without a strategy they are Off, Off and 0.
  Write(process,
        Exported(strategy, TQor::CmykPolicy::Off, [](TColTransf& s) { return s.GetChosenCMYKPolicy(); }));
  Write(special, Exported(strategy, TQor::CmykPolicy::Off,
                          [](TColTransf& s) { return s.ChooseForPress().special.cmykPolicy; }));
  Write(tolerance, Get(strategy, &Settings::special, &InkChoice::tolerance));
}

void TQor_ColTransfSetCMYKPolicy(StrategyHandle strategy, TQor::CmykPolicy process, TQor::CmykPolicy special,
                                 double tolerance) {
  // The two policies are set by separate members, one after the other, and the tolerance goes with
  // the special inks alone.
  Call(strategy, &TColTransf::ChooseCMYKPolicy, process);
  Call(strategy, &TColTransf::SetCMYKPolicyForSpecialInks, special, tolerance);
}

void TQor_ColTransfSetGamutMappingTechnique(StrategyHandle strategy, TQor::GamutMapping gamutMapping) {
  Call(strategy, &TColTransf::SetGamutMappingTechnique, gamutMapping);
}

void TQor_ColTransfSetGamutMappingTechniqueForSpecialInk(StrategyHandle strategy,
                                                         TQor::GamutMapping gamutMapping) {
  Call(strategy, &TColTransf::SetGamutMappingTechniqueForSpecialInk, gamutMapping);
}

// A missing strategy also gives 0, so a host that cares must check its handle first.
int TQor_ColTransfGetMaxCoverage(StrategyHandle strategy) { return Get(strategy, &Settings::maxCoverage, 0); }

void TQor_ColTransfSetMaxCoverage(StrategyHandle strategy, int percent) {
  Call(strategy, &TColTransf::SetMaxCoverage, percent);
}

bool TQor_ColTransfGetForceUseUnifiedDeviceLinksForProcess(StrategyHandle strategy) {
  return Get(strategy, &Settings::unifiedForProcess, false);
}

void TQor_ColTransfSetForceUseUnifiedDeviceLinksForProcess(StrategyHandle strategy, bool force) {
  Call(strategy, &TColTransf::SetForceUseUnifiedDeviceLinksForProcess, force);
}

// The function lies one level deeper, inside stabilizePar, where the member pointers taken by the
// Get helpers do not reach. The null check is therefore made here.
TQor::DifferenceFunction TQor_ColTransfGetDifferenceFunction(StrategyHandle strategy) {
  return strategy ? strategy->GetSettings().stabilizePar.difference : TQor::DifferenceFunction::CIE1976;
}

int TQor_ColTransfSetDifferenceFunction(StrategyHandle strategy, TQor::DifferenceFunction function) {
  return Call(strategy, &TColTransf::SetDifferenceFunction, function);
}

void TQor_ColTransfGetInksOrSolidsMatch(StrategyHandle strategy, TQor::ColTransfMatch* match) {
  Write(match, Get(strategy, &Settings::match, {}));
}

void TQor_ColTransfSetInksOrSolidsMatch(StrategyHandle strategy, TQor::ColTransfMatch match) {
  Call(strategy, &TColTransf::SetInksOrSolidsMatch, match);
}

void TQor_ColTransfGetOverprintModel(StrategyHandle strategy, TQor::OverprintModel* model) {
  Write(model, Get(strategy, &Settings::overprintModel, {}));
}

void TQor_ColTransfSetOverprintModel(StrategyHandle strategy, TQor::OverprintModel model) {
  Call(strategy, &TColTransf::SetOverprintModel, model);
}

// The fallback -1 can be told from a real threshold, as a color difference is not negative.
double TQor_ColTransfGetMaxBackgroundDeltaEThreshold(StrategyHandle strategy) {
  return Get(strategy, &Settings::maxBackgroundDeltaE, -1);
}

void TQor_ColTransfSetMaxBackgroundDeltaEThreshold(StrategyHandle strategy, double deltaE) {
  Call(strategy, &TColTransf::SetMaxBackgroundDeltaEThreshold, deltaE);
}

TQor::UnprofiledInksTintBehavior TQor_ColTransfGetUnprofiledInksTintBehavior(StrategyHandle strategy) {
  return Get(strategy, &Settings::tintBehavior, TQor::UnprofiledInksTintBehavior::OfInk);
}

void TQor_ColTransfSetUnprofiledInksTintBehavior(StrategyHandle strategy,
                                                 TQor::UnprofiledInksTintBehavior behavior) {
  Call(strategy, &TColTransf::SetUnprofiledInksTintBehavior, behavior);
}

bool TQor_ColtransfGetLinearizeSpotColors(StrategyHandle strategy) {
  return Get(strategy, &Settings::linearizeSpotColors, false);
}

int TQor_ColtransfSetLinearizeSpotColors(StrategyHandle strategy, bool linearize) {
  return Call(strategy, &TColTransf::SetLinearizeSpotColors, linearize);
}

int TQor_ColTransfGetConvertOpaqueInks(StrategyHandle strategy) {
  return Get(strategy, &Settings::convertOpaqueInks, 0);
}

// The whole int goes to the strategy, not just whether it is zero, and the member's own status
// comes back.
int TQor_ColTransfSetConvertOpaqueInks(StrategyHandle strategy, int convert) {
  return Call(strategy, &TColTransf::SetConvertOpaqueInks, convert);
}

int TQor_ColTransfGetConvertUnregisteredInks(StrategyHandle strategy) {
  return Get(strategy, &Settings::convertUnregisteredInks, 0);
}

int TQor_ColTransfSetConvertUnregisteredInks(StrategyHandle strategy, int convert) {
  return Call(strategy, &TColTransf::SetConvertUnregisteredInks, convert);
}
