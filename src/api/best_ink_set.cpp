/*
 * Checks a request of the host for completeness, then hands its inks, opacities and limits to the
 * search on the strategy, which gives its outcome through the result.
 */
#include "tqor/best_ink_set.h"

#include <algorithm>

#include "api/exported_strategy.h"
#include "strategy/best_ink_set.h"

int TQor_ColTransfFindBestInkSet(StrategyHandle strategy, double maxDeltaE,
                                 const std::vector<InkHandle>& inks, TQor::FindBestInkSetStruct* result,
                                 TQor::DifferenceFunction difference, bool useFirstTable,
                                 const std::vector<double>& opacities, bool) {
  // An incomplete request replaces the strategy by null, so the lambda may dereference the result
  // unchecked. A limit of NaN fails here, too.
  const bool isComplete = result && maxDeltaE > 0 && !inks.empty() && std::ranges::count(inks, nullptr) == 0;
  return Exported(isComplete ? strategy : nullptr, -1, [&](TColTransf& s) {
    return FindBestInkSet(s,
                          {.inks = inks,
                           .opacities = opacities,
                           .maxDeltaE = maxDeltaE,
                           .difference = difference,
                           .useFirstTable = useFirstTable},
                          *result);
  });
}
