#pragma once

#include <vector>

#include "strategy/stabilizer/build_search.h"
#include "strategy/stabilizer/tstabilizepar.h"

// What a stabilised build keeps to, whatever it costs: how many inks and which pairs of them may print
// together, and how much of each. `inks` tells which standard ink each one is, and `given` is the build to
// stabilise.
std::vector<BuildSearch::Rule> MakeRulesForCombinations(const TStabilizePar& par,
                                                        const std::vector<TQor::InkSetInk>& inks);
BuildSearch::Rule LimitSingleInks(const TStabilizePar& par, const std::vector<TQor::InkSetInk>& inks,
                                  const InkAmounts& given);
// No ink that the given build does without.
BuildSearch::Rule OnlyInksOf(const InkAmounts& given);
bool Keeps(const InkAmounts& inks, const std::vector<BuildSearch::Rule>& rules);

// What another ink has to bring a colour nearer, or it stays out.
inline constexpr double kWorthAnInk = 0.5;

int CountUsedInks(const InkAmounts& inks);
int CountSolidInks(const InkAmounts& inks);

// `kept` may go only by itself, not to meet the limit; -1 for none.
BuildSearch::Rule AtMostInks(int count, int kept = -1);
BuildSearch::Rule AtLeastSolidInks(int count);
// A trace of an ink stays only where it brings the colour half a difference nearer.
BuildSearch::Rule PayForTraces();
