#pragma once

#include <span>

#include "strategy/stabilizer/build_search.h"
#include "strategy/stabilizer/tstabilizepar.h"

// Where to look for builds: with black, unless the given build has none, and without it.
struct BuildSearches {
  BuildSearch& usual;
  BuildSearch& withoutBlack;
  int black;  // the number of that ink, -1 for none
};

// Follows the options for single inks: forces inks solid and drops others as long as the colour stays near
// enough. Goes without black where that comes nearer. All builds keep the rules; `given` is that of the host.
BuildSearch::Build FollowOptions(const TStabilizePar& par, std::span<const BuildSearch::Rule> rules,
                                 const BuildSearches& searches, const InkAmounts& given,
                                 BuildSearch::Build build);
