#pragma once

#include <array>
#include <span>
#include <vector>

#include "tqor/colour.h"

class TXYZ2DevMethod;

// Inks that no group has, since the others of a process print nearly all of their colours. Each is there for
// its own tints and what lies near them, and fades out from there; and for what the groups miss.
class UngroupedInks {
 public:
  UngroupedInks(const TXYZ2DevMethod& process, std::span<const int> inks, std::span<const int> others);

  struct Share {
    int ink = -1;        // the channel; -1 for none
    double share = 0;    // how much of the colour it prints: 1 for its tints
    double value = 1.0;  // of the device
  };
  Share FindShare(ColorIn lab) const;

 private:
  using Colour = std::array<double, 3>;
  struct Spot {
    int ink;
    std::vector<Colour> tints;                // from the paper to the solid
    std::vector<std::vector<Colour>> rivals;  // of other inks with nearly the same solid
  };

  std::vector<Spot> spots_;  // those that differ from all others
};
