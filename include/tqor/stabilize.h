#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <vector>

#include "tqor/export.h"
#include "tqor/inkset.h"
#include "tqor/kinds.h"
#include "tqor/rendering.h"

// How the inks that match a colour best become inks that print alike from run to run: without traces of an
// ink, nearly solid inks, or inks that disturb each other. Percentages are amounts of ink; a delta E is the
// most that a change may cost.

class TProc;
struct TStabilizePar;

namespace TQor {

// Stands for no ink in particular.
inline constexpr InkSetInk kAnyInk{9};

// How an option works, and what a rule is for.
enum class StabilizeOption : std::int32_t { SingleInk = 0, AllInks = 1 };

// Smaller amounts of the ink are left out, and larger ones printed solid. A rule for all inks holds for those
// without a rule of their own.
struct DropForceRule {
  StabilizeOption Target = StabilizeOption::AllInks;
  InkSetInk Ink = kAnyInk;  // of a rule for a single ink
  bool ApplyDrop = false;
  double DropPercentage = 0;
  bool ApplyForceSolid = false;
  double ForceSolidPercentage = 100;

  bool operator==(const DropForceRule&) const = default;
};

// Two inks that don't print together where both lie within the range, whose ends belong to it. A rule whose
// range doesn't apply, as each begins, has no effect.
struct AvoidCombinationRule {
  InkSetInk FirstInk = kAnyInk, SecondInk = kAnyInk;
  bool ApplyRange = false;
  double DropPercentage = 0, ForceSolidPercentage = 100;

  // In either order.
  bool HasInksOf(const AvoidCombinationRule& other) const {
    return std::minmax(FirstInk, SecondInk) == std::minmax(other.FirstInk, other.SecondInk);
  }
  bool operator==(const AvoidCombinationRule& other) const {
    return HasInksOf(other) && ApplyRange == other.ApplyRange && DropPercentage == other.DropPercentage &&
           ForceSolidPercentage == other.ForceSolidPercentage;
  }
};

}  // namespace TQor

// Functions that answer an int answer 0 when done. Whatever is asked of an empty set gives the value in
// brackets.

// As a strategy of that kind begins.
TQOR_EXPORT std::shared_ptr<TStabilizePar> TQor_StabilizeParNew(TQor::ColTransfType type);
// With options alone. The first int is a TQor::DifferenceFunction. Of an option for single inks the delta E
// counts, of one for all inks the percentage.
TQOR_EXPORT std::shared_ptr<TStabilizePar> TQor_StabilizeParNew(
    int difference, double totalDeltaE, bool useMaxNrInks, int maxNrInks, double maxNrInksDeltaE,
    bool forceSolid, TQor::StabilizeOption forceSolidOption, double forceSolidDeltaE,
    double forceSolidPercentage, bool dropBlack, TQor::StabilizeOption dropBlackOption,
    double dropBlackDeltaE, double dropBlackPercentage, bool dropMin, TQor::StabilizeOption dropMinOption,
    double dropMinDeltaE, double dropMinPercentage);
TQOR_EXPORT std::shared_ptr<TStabilizePar> TQor_StabilizeParCopy(std::shared_ptr<const TStabilizePar> par);
// Values that don't count don't matter. Two empty sets are equal.
TQOR_EXPORT bool TQor_StabilizeParEqual(std::shared_ptr<const TStabilizePar> par,
                                        std::shared_ptr<const TStabilizePar> other);

// What TQor_StabilizeParNew takes (0, with the values of the kind Orlend).
TQOR_EXPORT int TQor_StabilizeParGetValues(
    std::shared_ptr<const TStabilizePar> par, int* difference, double* totalDeltaE, bool* useMaxNrInks,
    int* maxNrInks, double* maxNrInksDeltaE, bool* forceSolid, TQor::StabilizeOption* forceSolidOption,
    double* forceSolidDeltaE, double* forceSolidPercentage, bool* dropBlack,
    TQor::StabilizeOption* dropBlackOption, double* dropBlackDeltaE, double* dropBlackPercentage,
    bool* dropMin, TQor::StabilizeOption* dropMinOption, double* dropMinDeltaE, double* dropMinPercentage);
// (-1, with false and zeros)
TQOR_EXPORT int TQor_StabilizeParGetMaxNrInks(std::shared_ptr<const TStabilizePar> par, bool* use, int* count,
                                              double* deltaE);
TQOR_EXPORT int TQor_StabilizeParSetMaxNrInks(std::shared_ptr<TStabilizePar> par, bool use, int count,
                                              double deltaE);  // (-1)
// Whether blue and black may print together; else they may not where both lie within the range, which may be
// null (false, 0 and 100).
TQOR_EXPORT bool TQor_StabilizeParGetAllowBlueBlackCombinations(std::shared_ptr<const TStabilizePar> par,
                                                                double* min, double* max);
TQOR_EXPORT int TQor_StabilizeParSetAllowBlueBlackCombinations(std::shared_ptr<TStabilizePar> par, bool allow,
                                                               double min, double max);  // (-1)

// ---- rules, which take the place of the options in all kinds but Orlend (-1) ----

TQOR_EXPORT int TQor_StabilizeParGetDropForceRules(std::shared_ptr<const TStabilizePar> par,
                                                   std::vector<TQor::DropForceRule>& rules);
TQOR_EXPORT int TQor_StabilizeParGetAvoidCombinationRules(std::shared_ptr<const TStabilizePar> par,
                                                          std::vector<TQor::AvoidCombinationRule>& rules);
// -1, with nothing changed, when two rules are for the same ink or both for all.
TQOR_EXPORT int TQor_StabilizeParSetDropForceRules(std::shared_ptr<TStabilizePar> par,
                                                   const std::vector<TQor::DropForceRule>& rules);
TQOR_EXPORT int TQor_StabilizeParValidateDropForceRules(std::shared_ptr<const TStabilizePar> par,
                                                        const std::vector<TQor::DropForceRule>& rules);
// 1, with nothing changed, when two rules are for the same inks.
TQOR_EXPORT int TQor_StabilizeParSetAvoidCombinationRules(
    std::shared_ptr<TStabilizePar> par, const std::vector<TQor::AvoidCombinationRule>& rules);
TQOR_EXPORT int TQor_StabilizeParValidateAvoidCombinationRules(
    std::shared_ptr<const TStabilizePar> par, const std::vector<TQor::AvoidCombinationRule>& rules);
// A rule to add to these, or to those of the set when there are none: for the first ink without one, or for
// all.
TQOR_EXPORT int TQor_StabilizeParSuggestNewDropForceRule(std::shared_ptr<const TStabilizePar> par,
                                                         TQor::InkSet inks, TQor::DropForceRule& rule,
                                                         const std::vector<TQor::DropForceRule>& rules);
// The same for two inks. 1 when no pair is left.
TQOR_EXPORT int TQor_StabilizeParSuggestNewAvoidCombinationRule(
    std::shared_ptr<const TStabilizePar> par, TQor::InkSet inks, TQor::AvoidCombinationRule& rule,
    const std::vector<TQor::AvoidCombinationRule>& rules);

// ---- colour builds: the device values of a process that print an absolute Lab (-1) ----
//
// 0 when done. Otherwise nothing is set: 5 when the process has inks that are not among the standard ones, -1
// also for a Lab that is no colour. Ints for a difference function are a TQor::DifferenceFunction. An empty
// mask means all inks; `useB2A` asks the table of a profile rather than the inverse of its colours. Further
// inks join the first four as the policy and the tolerance tell; builds that are not refined keep to the
// first four by the policy WithinTolerance.
//
// Refine flags: 0 leaves the match as it was found, 1 brings it nearer to the colour. With 4 it keeps its
// inks, with 2 only one of the first four inks does, and with 8 traces of an ink are avoided.

TQOR_EXPORT int TQor_ProcGenerateBestMatchColorBuild(std::shared_ptr<TProc> proc, int difference,
                                                     const double* lab, double* device,
                                                     const std::vector<bool>& inkMask, bool useB2A,
                                                     const TQor::CmykPolicy& cmykPolicy,
                                                     const double& tolerance,
                                                     TQor::BlackGeneration blackGeneration, int refineFlags);
// The best match made stable. `changed`, unless it is null, tells whether it had to be.
TQOR_EXPORT int TQor_ProcGenerateStabilizedColorBuild(
    std::shared_ptr<TProc> proc, std::shared_ptr<const TStabilizePar> par, const double* lab, double* device,
    int* changed, const std::vector<bool>& inkMask, bool useB2A, const TQor::CmykPolicy& cmykPolicy,
    const double& tolerance, TQor::BlackGeneration blackGeneration, int refineFlags);
// The same for a build of the host.
TQOR_EXPORT int TQor_ProcStabilizeBestMatchColorBuild(std::shared_ptr<TProc> proc,
                                                      std::shared_ptr<const TStabilizePar> par,
                                                      const double* lab, const double* build, double* device,
                                                      int* changed, const std::vector<bool>& inkMask,
                                                      TQor::BlackGeneration blackGeneration);
// Brings a build nearer to the colour. Inks with a lock other than 0 stay, and those that it uses count as
// selected by the mask. 6, with the build as it was, when no inks may print together with the locked ones.
TQOR_EXPORT int TQor_ProcRefineColorBuild(std::shared_ptr<TProc> proc, int difference, const double* lab,
                                          const double* build, const int* locks, double* device,
                                          const std::vector<bool>& inkMask, bool useB2A,
                                          TQor::BlackGeneration blackGeneration, int refineFlags);
