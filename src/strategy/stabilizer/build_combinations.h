#pragma once

#include <vector>

#include "strategy/stabilizer/build_search.h"

// Which inks may print together, each in its range.
using BuildCombinations = std::vector<InkRanges>;

// Those of a process. `inks` tells which standard ink each one is.
BuildCombinations MakeBuildCombinations(TProc& proc, const std::vector<TQor::InkSetInk>& inks);

// What is left of them without some inks, one flag for each.
BuildCombinations WithoutInks(const BuildCombinations& combinations, const std::vector<bool>& left);
// The same with inks whose amounts are given.
BuildCombinations WithLockedInks(BuildCombinations combinations, const std::vector<bool>& locks,
                                 const InkAmounts& inks);

bool IsWithin(const InkAmounts& inks, const InkRanges& ranges);
