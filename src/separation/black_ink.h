#pragma once

class TXYZ2DevMethod;

// The channel whose solid is the darkest.
int FindDarkestInk(const TXYZ2DevMethod& process);
// That one if it is grey and dark enough to take the place of three others, otherwise -1.
int FindBlackInk(const TXYZ2DevMethod& process);
// How much black takes the place of grey for each bit of ink that a limit leaves no room for.
constexpr double kBlackForExcess = 2;
