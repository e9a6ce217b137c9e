#include "separation/black_ink.h"

#include <cmath>

#include "separation/txyz2devmethod.h"

namespace {

std::array<double, 3> PrintSolid(const TXYZ2DevMethod& process, int channel) {
  std::vector<double> device(process.GetNrChannels(), 1.0);
  device[channel] = 0;
  std::array<double, 3> lab{};
  process.ToLab(device, lab);
  return lab;
}

}  // namespace

int FindBlackInk(const TXYZ2DevMethod& process) {
  int darkest = -1;
  double least = 0;
  for (int channel = 0; channel < process.GetNrChannels(); ++channel) {
    const auto [L, a, b] = PrintSolid(process, channel);
    const double distance = std::hypot(L, a, b);
    if (darkest >= 0 && distance >= least) continue;
    darkest = channel;
    least = distance;
  }
  return darkest;
}

bool IsBlack(const TXYZ2DevMethod& process, int channel) {
  constexpr double kMostChroma = 20;
  const auto [L, a, b] = PrintSolid(process, channel);
  return std::hypot(a, b) < kMostChroma;
}
