/*
 * Prints each channel alone at full ink and measures how far its Lab colour lies from absolute
 * black, which gives the darkest ink and tells whether that one is neutral enough to serve as
 * black.
 */
#include "separation/black_ink.h"

#include <array>
#include <cmath>
#include <vector>

#include "separation/txyz2devmethod.h"

namespace {

std::array<double, 3> PrintSolid(const TXYZ2DevMethod& process, int channel) {
  // 1.0 is bare and 0 is solid.
  std::vector<double> device(process.GetNrChannels(), 1.0);
  device[channel] = 0;
  std::array<double, 3> lab{};
  process.ToLab(device, lab);
  return lab;
}

}  // namespace

int FindDarkestInk(const TXYZ2DevMethod& process) {
  int darkest = -1;
  double least = 0;
  for (int channel = 0; channel < process.GetNrChannels(); ++channel) {
    const auto [l, a, b] = PrintSolid(process, channel);
    // Chroma counts too: a neutral solid at L 20 beats one at L 15 with b -40, about 43.
    const double distance = std::hypot(l, a, b);
    if (darkest >= 0 && distance >= least) continue;
    darkest = channel;
    least = distance;
  }
  return darkest;
}

int FindBlackInk(const TXYZ2DevMethod& process) {
  constexpr double kMostLightness = 60, kMostChroma = 20;
  const int darkest = FindDarkestInk(process);
  const auto [l, a, b] = PrintSolid(process, darkest);
  return l < kMostLightness && std::hypot(a, b) < kMostChroma ? darkest : -1;
}
