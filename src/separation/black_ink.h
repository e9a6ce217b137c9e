#pragma once

class TXYZ2DevMethod;

// The channel whose solid is the darkest.
int FindBlackInk(const TXYZ2DevMethod& process);

// Whether an ink can take the place of three others.
bool IsBlack(const TXYZ2DevMethod& process, int channel);
