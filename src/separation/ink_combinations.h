#pragma once

#include <span>
#include <vector>

#include "separation/mc_umbrella.h"

class TXYZ2DevMethod;

// The channel whose solid is the darkest.
int FindBlackInk(const TXYZ2DevMethod& process);

// Which of the coloured inks of a process print with black, by their channels. Together the groups reach
// whatever the inks print. Those on bare paper come first. A process without colours has one group, of black.
std::vector<McPrimaryCombination> MakeCombinations(const TXYZ2DevMethod& process, int black,
                                                   std::span<const int> colours);
