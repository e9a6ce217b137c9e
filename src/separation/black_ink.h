#pragma once

class TXYZ2DevMethod;

// The channel whose solid is the darkest. -1 when it has more chroma than that.
int FindBlackInk(const TXYZ2DevMethod& process, double mostChroma);
