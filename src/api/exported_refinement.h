#pragma once

#include <vector>

#include "api/exported.h"
#include "platform/text/has_index.h"
#include "refinement/refinement_pair.h"

// Labs as the hosts of refinements give them, three numbers each.

inline LabColour LabOf(const double* lab) { return {lab[0], lab[1], lab[2]}; }

// One for each neighbour that was printed in the place of a colour; none for an unknown colour and for one
// that was printed itself.
inline std::vector<LabColour> LabsOf(const std::vector<TRefinementPair>& pairs, int index,
                                     const double* const* labs) {
  if (!HasIndex(pairs, index) || !pairs[index].GetLast().grid) return {};
  std::vector<LabColour> measured;
  for (std::size_t i = 0; i < pairs[index].GetLast().grid->points.size(); ++i)
    measured.push_back(LabOf(labs[i]));
  return measured;
}
