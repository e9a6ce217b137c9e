#include "separation/black_ink.h"

#include <array>
#include <cmath>
#include <vector>

#include "separation/txyz2devmethod.h"

int FindBlackInk(const TXYZ2DevMethod& process, double mostChroma) {
  int darkest = -1;
  double least = 0, chroma = 0;
  std::vector<double> device(process.GetNrChannels(), 1.0);
  for (int channel = 0; channel < process.GetNrChannels(); ++channel) {
    device[channel] = 0;
    std::array<double, 3> lab{};
    process.ToLab(device, lab);
    device[channel] = 1;
    const double distance = std::hypot(lab[0], lab[1], lab[2]);
    if (darkest >= 0 && distance >= least) continue;
    darkest = channel;
    least = distance;
    chroma = std::hypot(lab[1], lab[2]);
  }
  return chroma < mostChroma ? darkest : -1;
}
