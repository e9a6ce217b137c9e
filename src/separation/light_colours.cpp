#include "separation/light_colours.h"

#include <algorithm>
#include <cmath>
#include <vector>

LightColours::LightColours(const TXYZ2DevMethod& method, ColorIn light)
    : method_(method), inLight_(light), lightest_(method.GetWhite()[1]) {
  // White ink on brown board, and vivid ones on black.
  std::vector<double> device(method.GetNrChannels(), 1.0);
  for (double& ink : device) {
    std::array<double, 3> solid{};
    ink = 0;
    if (method.ToXYZ(device, solid)) lightest_ = std::max(lightest_, solid[1]);
    ink = 1;
  }
}

std::array<double, 3> LightColours::Raise(ColorIn xyz) const {
  // How much more the lightness counts that a colour misses: so many times, and half of that where it is 10.
  constexpr double kMost = 4, kHalf = 10;
  constexpr double kNeutral = 10, kOfInks = 30;  // chroma in the light
  const TLabSpace& onPaper = method_.GetLabSpace();
  std::array<double, 3> colour, lightest{0, lightest_, 0};
  inLight_.XYZToLab(xyz, colour);
  const double neutral =
      std::clamp((kOfInks - std::hypot(colour[1], colour[2])) / (kOfInks - kNeutral), 0.0, 1.0);
  onPaper.XYZToLab(xyz, colour);
  onPaper.XYZToLab(lightest, lightest);
  const double missed = colour[0] - lightest[0];
  colour[0] += neutral * kMost * missed * missed / (missed + kHalf);
  onPaper.LabToXYZ(colour, colour);
  return colour;
}

bool LightColours::Convert(const TMap& options, ColorIn xyz, std::span<double> device,
                           double& distance) const {
  if (!(xyz[1] > lightest_)) return method_.Convert(options, xyz, device, distance);
  if (!method_.Convert(options, Raise(xyz), device, distance)) return false;
  std::array<double, 3> asked, printed;
  method_.GetLabSpace().XYZToLab(xyz, asked);
  if (distance == 0 || !method_.ToLab(device, printed)) return true;
  distance = -std::hypot(printed[0] - asked[0], printed[1] - asked[1], printed[2] - asked[2]);
  return true;
}
