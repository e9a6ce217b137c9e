#pragma once

#include "ink/trealink.h"

class TInk;
class TLibrary;

// What an ink lets through of the light changes when it lies on other ink rather than on the paper. These
// exponents of its transmission tell how: above 1 it filters more strongly, below it less.
struct OverprintExponents {
  Spectrum onGrey, onBlack;
};

// From its tints on grey and on black, unless the library knows them for such an ink.
OverprintExponents FindOverprintExponents(const TInk& ink, const TRealInk& measured, const TPit* dotGain);

// Of an ink whose spectrum on the paper and on another ground is known.
Spectrum ComputeExponents(const Spectrum& paper, const Spectrum& ground, const Spectrum& inkOnPaper,
                          const Spectrum& inkOnGround);

// The exponents that the library lists for the ink with the most similar solid, and the mean difference of
// the two solids. Without a list all exponents are 1.
struct KnownExponents {
  Spectrum exponents;
  double difference;
};
KnownExponents ReadIARData(const TLibrary& library, const Spectrum& solid);
