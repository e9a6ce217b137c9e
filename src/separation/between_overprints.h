#pragma once

#include <algorithm>

// What half of two overprints may miss more than they do, in Lab: with more, nobody goes that way.
constexpr double kMostLostBetween = 1.5;

// How much of other inks a colour takes that they come nearer to than its own, from 0 to 1. Neighbouring
// colours go over to them little by little, by their `share`. Overprints can lie apart, though, with worse
// ones between them: the more half of both misses than the own inks do, the faster neighbours pass the
// middle, and at last all at once. Not before it, where a small gain would exchange plates.
inline double ShareOfNearer(double share, double lostBetween) {
  const double slowness = 1 - std::clamp(lostBetween / kMostLostBetween, 0.0, 1.0);
  if (slowness == 0) return share > 0.5 ? 1 : 0;
  return std::clamp(0.5 + (share - 0.5) / slowness, 0.0, 1.0);
}
