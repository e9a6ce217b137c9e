/*
 * Gives a host access to the stabilisation parameters and to the calculations that use them. The
 * first part creates, copies, compares, reads and changes a TStabilizePar held by a shared handle,
 * with rule lists checked before they are stored. The last part computes colour builds: each call
 * makes a TStabilizer for the given process, wraps the host's arrays as spans as long as the
 * process has inks, and returns the stabiliser's status. Failure codes differ between functions,
 * so -1 and 1 are not interchangeable.
 */
#include "tqor/stabilize.h"

#include "api/exported.h"
#include "strategy/stabilizer/tstabilizepar.h"
#include "strategy/stabilizer/tstabilizer.h"

using TQor::AvoidCombinationRule;
using TQor::BlackGeneration;
using TQor::CmykPolicy;
using TQor::DifferenceFunction;
using TQor::DropForceRule;
using TQor::StabilizeOption;

using ParHandle = std::shared_ptr<TStabilizePar>;
using ConstParHandle = std::shared_ptr<const TStabilizePar>;
using ProcHandle = std::shared_ptr<TProc>;

namespace {

// Builds the parameters inside Guarded, with a null handle as the fallback result. Passing an
// existing TStabilizePar picks its copy constructor, which is how both the long constructor
// function and the copy function use it.
template <class... Arguments>
ParHandle Make(const Arguments&... arguments) {
  return Guarded(ParHandle(), [&] { return std::make_shared<TStabilizePar>(arguments...); });
}

// Writes through all four pointers without testing them, so callers must have checked them first,
// as TQor_StabilizeParGetValues does with its list of places.
void Get(const TStabilizePar::Option& option, bool* isOn, StabilizeOption* kind, double* deltaE,
         double* percentage) {
  *isOn = option.isOn;
  *kind = option.kind;
  *deltaE = option.deltaE;
  *percentage = option.percentage;
}

// The same for an ink limit, which has a count where an option has a kind and a percentage; the
// pointers must be checked beforehand here too.
void Get(const TStabilizePar::InkLimit& limit, bool* isOn, int* count, double* deltaE) {
  *isOn = limit.isOn;
  *count = limit.count;
  *deltaE = limit.deltaE;
}

// Runs the body on the inks of a process and its stabiliser. Null arrays are refused.
template <class Body>
int Stabilize(const ProcHandle& proc, std::initializer_list<const void*> arrays, Body&& body) {
  // A missing array is turned into a missing process, so both cases end in the same -1 and the
  // body can use its arrays without testing them. Only pointers named in the list get this
  // treatment; optional outputs must be left out and tested by the body.
  return Exported(AreGiven(arrays) ? proc : nullptr, -1, [&](TProc& p) -> int {
    // Made from the shared handle rather than from p, and made anew for each call, so no
    // stabiliser state carries over from one call to the next.
    TStabilizer stabilizer(proc);
    // This count is the length of every build, lock and device array the bodies touch: with 6 inks
    // the host must provide 6 entries in each.
    return body(stabilizer, static_cast<std::size_t>(p.GetNrInks()));
  });
}

}  // namespace

ParHandle TQor_StabilizeParNew(TQor::ColTransfType type) { return Make(type); }

ParHandle TQor_StabilizeParNew(int difference, double totalDeltaE, bool useMaxNrInks, int maxNrInks,
                               double maxNrInksDeltaE, bool forceSolid, StabilizeOption forceSolidOption,
                               double forceSolidDeltaE, double forceSolidPercentage, bool dropBlack,
                               StabilizeOption dropBlackOption, double dropBlackDeltaE,
                               double dropBlackPercentage, bool dropMin, StabilizeOption dropMinOption,
                               double dropMinDeltaE, double dropMinPercentage) {
  // Filled as a local and copied into shared storage at the end. Members without an argument here,
  // such as blueBlack and the two rule lists, keep the values the default constructor gives them.
  TStabilizePar par;
  // The cast does not check that the number names a known difference function.
  par.difference = static_cast<TQor::DifferenceFunction>(difference);
  par.totalDeltaE = totalDeltaE;
  // The braces fill members by position: on/off, count, then delta E. The options below take
  // on/off, kind, delta E, percentage; as the last two are both doubles, swapping them would still
  // compile.
  par.maxNrInks = {useMaxNrInks, maxNrInks, maxNrInksDeltaE};
  par.forceSolid = {forceSolid, forceSolidOption, forceSolidDeltaE, forceSolidPercentage};
  par.dropBlack = {dropBlack, dropBlackOption, dropBlackDeltaE, dropBlackPercentage};
  par.dropMin = {dropMin, dropMinOption, dropMinDeltaE, dropMinPercentage};
  return Make(par);
}

// The copy is a separate object, so changing a setting through one handle leaves the other as it
// was. A null handle gives null back.
ParHandle TQor_StabilizeParCopy(ConstParHandle par) { return Told(par ? Make(*par) : nullptr); }

bool TQor_StabilizeParEqual(ConstParHandle par, ConstParHandle other) {
  // Compares contents when both handles are set. Otherwise it compares the handles themselves, so
  // two nulls are equal and a null never equals a real object.
  return par && other ? *par == *other : par == other;
}

int TQor_StabilizeParGetValues(ConstParHandle par, int* difference, double* totalDeltaE, bool* useMaxNrInks,
                               int* maxNrInks, double* maxNrInksDeltaE, bool* forceSolid,
                               StabilizeOption* forceSolidOption, double* forceSolidDeltaE,
                               double* forceSolidPercentage, bool* dropBlack,
                               StabilizeOption* dropBlackOption, double* dropBlackDeltaE,
                               double* dropBlackPercentage, bool* dropMin, StabilizeOption* dropMinOption,
                               double* dropMinDeltaE, double* dropMinPercentage) {
  // Must name each pointer the lambda below writes through, because that lambda does no testing of
  // its own. An output added to the function has to be added here as well.
  const std::initializer_list<const void*> places{difference,          totalDeltaE,      useMaxNrInks,
                                                  maxNrInks,           maxNrInksDeltaE,  forceSolid,
                                                  forceSolidOption,    forceSolidDeltaE, forceSolidPercentage,
                                                  dropBlack,           dropBlackOption,  dropBlackDeltaE,
                                                  dropBlackPercentage, dropMin,          dropMinOption,
                                                  dropMinDeltaE,       dropMinPercentage};
  // Without a handle the caller gets the default values for the Orlend kind instead of a failure,
  // so this function can be used to read defaults.
  if (!par) par = Make(TQor::ColTransfType::Orlend);
  // One missing output swaps the parameters for null, so the values are either all written or none
  // are.
  return Do(AreGiven(places) ? par : nullptr, [&](const TStabilizePar& p) {
    *difference = static_cast<int>(p.difference);
    *totalDeltaE = p.totalDeltaE;
    Get(p.maxNrInks, useMaxNrInks, maxNrInks, maxNrInksDeltaE);
    Get(p.forceSolid, forceSolid, forceSolidOption, forceSolidDeltaE, forceSolidPercentage);
    Get(p.dropBlack, dropBlack, dropBlackOption, dropBlackDeltaE, dropBlackPercentage);
    Get(p.dropMin, dropMin, dropMinOption, dropMinDeltaE, dropMinPercentage);
  });
}

int TQor_StabilizeParGetMaxNrInks(ConstParHandle par, bool* use, int* count, double* deltaE) {
  // A null handle is read as a limit with count 0 and default values for the other members.
  const auto limit = par ? par->maxNrInks : TStabilizePar::InkLimit{.count = 0};
  Write(use, limit.isOn);
  Write(count, limit.count);
  Write(deltaE, limit.deltaE);
  // The values are written before this check, so the outputs that were given are filled even if
  // another is missing or the handle is null. The empty body is there only to obtain the status.
  // This differs from TQor_StabilizeParGetValues, which writes nothing in the case of a missing
  // output.
  return Do(AreGiven({use, count, deltaE}) ? par : nullptr, [](const TStabilizePar&) {});
}

int TQor_StabilizeParSetMaxNrInks(ParHandle par, bool use, int count, double deltaE) {
  return Do(par, [&](TStabilizePar& p) { p.maxNrInks = {use, count, deltaE}; });
}

bool TQor_StabilizeParGetAllowBlueBlackCombinations(ConstParHandle par, double* min, double* max) {
  // A null handle reads as "not allowed", with the default bounds written to min and max. The
  // false returned is therefore the same as for parameters that really forbid the combination.
  const auto blueBlack = par ? par->blueBlack : TStabilizePar::BlueBlack{.isAllowed = false};
  Write(min, blueBlack.min);
  Write(max, blueBlack.max);
  return blueBlack.isAllowed;
}

int TQor_StabilizeParSetAllowBlueBlackCombinations(ParHandle par, bool allow, double min, double max) {
  // Both bounds are stored as given, also when allow is false, and their order is not checked.
  return Do(par, [&](TStabilizePar& p) { p.blueBlack = {allow, min, max}; });
}

// ---- rules ----

int TQor_StabilizeParGetDropForceRules(ConstParHandle par, std::vector<DropForceRule>& rules) {
  // Replaces the caller's list rather than adding to it; without parameters the list is left as it
  // was.
  return Do(par, [&](const TStabilizePar& p) { rules = p.dropForceRules; });
}

int TQor_StabilizeParGetAvoidCombinationRules(ConstParHandle par, std::vector<AvoidCombinationRule>& rules) {
  return Do(par, [&](const TStabilizePar& p) { rules = p.avoidCombinationRules; });
}

int TQor_StabilizeParSetDropForceRules(ParHandle par, const std::vector<DropForceRule>& rules) {
  return Exported(par, -1, [&](TStabilizePar& p) {
    // The whole list is checked before anything is stored, so one bad rule leaves the earlier
    // rules in place. The result is then -1, the same as for a null handle.
    if (!AreValid(rules)) return -1;
    p.dropForceRules = rules;
    return 0;
  });
}

int TQor_StabilizeParValidateDropForceRules(ConstParHandle par, const std::vector<DropForceRule>& rules) {
  return Told(par && AreValid(rules) ? 0 : -1);
}

int TQor_StabilizeParSetAvoidCombinationRules(ParHandle par, const std::vector<AvoidCombinationRule>& rules) {
  return Exported(par, -1, [&](TStabilizePar& p) {
    // Here a bad list gives 1, which keeps -1 for a missing handle, unlike the drop and force
    // rules above. The stored rules stay unchanged.
    if (!AreValid(rules)) return 1;
    p.avoidCombinationRules = rules;
    return 0;
  });
}

int TQor_StabilizeParValidateAvoidCombinationRules(ConstParHandle par,
                                                   const std::vector<AvoidCombinationRule>& rules) {
  // Keeps the codes in line with the setter: -1 for no parameters, 1 for bad rules, 0 for good
  // ones.
  if (!par) return Told(-1);
  return AreValid(rules) ? 0 : 1;
}

int TQor_StabilizeParSuggestNewDropForceRule(ConstParHandle par, TQor::InkSet inks, DropForceRule& rule,
                                             const std::vector<DropForceRule>& rules) {
  // The list passed in is the caller's and may differ from the one stored in the parameters, for
  // example while it is being edited. The suggestion is only written to rule; the caller has to
  // add it and set the list.
  return Do(par, [&](const TStabilizePar& p) { rule = p.SuggestNewDropForceRule(inks, rules); });
}

int TQor_StabilizeParSuggestNewAvoidCombinationRule(ConstParHandle par, TQor::InkSet inks,
                                                    AvoidCombinationRule& rule,
                                                    const std::vector<AvoidCombinationRule>& rules) {
  return Exported(par, -1, [&](const TStabilizePar& p) {
    const auto suggested = p.SuggestNewAvoidCombinationRule(inks, rules);
    // With no suggestion the output is reset to a default rule and the result is 1, so the
    // caller's earlier contents do not survive and could not be mistaken for a new rule.
    rule = suggested.value_or(AvoidCombinationRule());
    return suggested ? 0 : 1;
  });
}

// ---- colour builds ----

int TQor_ProcGenerateBestMatchColorBuild(ProcHandle proc, int difference, const double* lab, double* device,
                                         const std::vector<bool>& inkMask, bool useB2A,
                                         const CmykPolicy& cmykPolicy, const double& tolerance,
                                         BlackGeneration blackGeneration, int refineFlags) {
  return Stabilize(proc, {lab, device}, [&](TStabilizer& stabilizer, std::size_t inks) {
    const TStabilizer::Options options{.limits = {.mask = inkMask},
                                       .prefersProfileTable = useB2A,
                                       .cmykPolicy = cmykPolicy,
                                       .tolerance = tolerance,
                                       .blackGeneration = blackGeneration};
    // The span over device lets the stabiliser write straight into the host's array. The braces
    // accept an int without checking that it names a known difference function.
    return stabilizer.GenerateBestMatchColorBuild(DifferenceFunction{difference}, ColorIn(lab, 3),
                                                  {device, inks}, options, refineFlags);
  });
}

int TQor_ProcGenerateStabilizedColorBuild(ProcHandle proc, std::shared_ptr<const TStabilizePar> par,
                                          const double* lab, double* device, int* changed,
                                          const std::vector<bool>& inkMask, bool useB2A,
                                          const CmykPolicy& cmykPolicy, const double& tolerance,
                                          BlackGeneration blackGeneration, int refineFlags) {
  // The parameters are listed with the arrays so that a null handle is refused before *par is
  // reached. changed is left out because it is optional.
  return Stabilize(proc, {par.get(), lab, device}, [&](TStabilizer& stabilizer, std::size_t inks) {
    const TStabilizer::Options options{.limits = {.mask = inkMask},
                                       .prefersProfileTable = useB2A,
                                       .cmykPolicy = cmykPolicy,
                                       .tolerance = tolerance,
                                       .blackGeneration = blackGeneration};
    bool isChanged = false;
    const auto status = stabilizer.GenerateStabilizedColorBuild(*par, ColorIn(lab, 3), {device, inks},
                                                                options, refineFlags, isChanged);
    // The flag is passed on only after a finished calculation; with another status the caller's
    // variable keeps its old value.
    if (status == TStabilizer::done && changed) *changed = isChanged;
    return status;
  });
}

int TQor_ProcStabilizeBestMatchColorBuild(ProcHandle proc, std::shared_ptr<const TStabilizePar> par,
                                          const double* lab, const double* build, double* device,
                                          int* changed, const std::vector<bool>& inkMask,
                                          BlackGeneration blackGeneration) {
  return Stabilize(proc, {par.get(), lab, build, device}, [&](TStabilizer& stabilizer, std::size_t inks) {
    bool isChanged = false;
    // Reads the finished build and writes the result to a separate span, both one value per ink.
    // The options name only the mask and black generation, so the rest keep their defaults.
    const auto status = stabilizer.StabilizeBestMatchColorBuild(
        *par, ColorIn(lab, 3), {build, inks}, {device, inks},
        {.limits = {.mask = inkMask}, .blackGeneration = blackGeneration}, isChanged);
    if (status == TStabilizer::done && changed) *changed = isChanged;
    return status;
  });
}

int TQor_ProcRefineColorBuild(ProcHandle proc, int difference, const double* lab, const double* build,
                              const int* locks, double* device, const std::vector<bool>& inkMask, bool useB2A,
                              BlackGeneration blackGeneration, int refineFlags) {
  return Stabilize(proc, {lab, build, locks, device}, [&](TStabilizer& stabilizer, std::size_t inks) {
    const std::span given(build, inks);
    // Each int becomes a flag, with anything but zero meaning locked: {0, 2, 0, 1} gives false,
    // true, false, true.
    const std::vector<bool> areLocked(locks, locks + inks);
    // The mask depends on the build as well as on inkMask here, whereas the functions above pass
    // inkMask on as it is.
    const TStabilizer::Options options{.limits = {.mask = SelectInksOf(given, inkMask)},
                                       .prefersProfileTable = useB2A,
                                       .blackGeneration = blackGeneration};
    return stabilizer.RefineColorBuild(DifferenceFunction{difference}, ColorIn(lab, 3), given, areLocked,
                                       {device, inks}, options, refineFlags);
  });
}
