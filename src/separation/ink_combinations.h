#pragma once

#include <span>
#include <vector>

#include "separation/mc_umbrella.h"

class TXYZ2DevMethod;

// The channel whose solid is the darkest.
int FindBlackInk(const TXYZ2DevMethod& process);

// Whether an ink can take the place of three others.
bool IsBlack(const TXYZ2DevMethod& process, int channel);
// The three colours that together make the best black.
std::vector<int> FindDarkeners(const TXYZ2DevMethod& process, std::span<const int> colours);

// Which of the coloured inks of a process print with black, or without one (-1), by their channels. Together
// the groups reach whatever the inks print. Those on bare paper come first. A process without colours has one
// group, of black.
std::vector<McPrimaryCombination> MakeCombinations(const TXYZ2DevMethod& process, int black,
                                                   std::span<const int> colours);
