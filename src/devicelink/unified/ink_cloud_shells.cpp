#include <algorithm>
#include <cmath>

#include "devicelink/unified/ink_cloud.h"

namespace {

double Clamp(double value) { return std::clamp(value, 0.0, 1.0); }

// What all colours of one darkness have in common. A shell runs from its grey middle to its pure rim.
struct Shell {
  explicit Shell(double darkness) : darkness(darkness) {
    constexpr double kLight = 0.3, kDark = 0.6;  // greys need no black before, and black alone behind
    const double fall = Clamp((darkness - kLight) / (kDark - kLight));
    blackRadius = std::lerp(0.8, 1.0, fall);
    greyRadius = blackRadius * (1 - fall);
    grey = darkness < kLight ? 1 : greyRadius;
    specialRadius = Clamp(1 - 2 * (darkness - kLight));
  }

  double Black(double radius) const {
    const double ofRim = 2 * Clamp(darkness - 0.5);
    return std::lerp(darkness, ofRim, Clamp(radius / blackRadius));
  }
  // What all three colours print together in place of black.
  double Grey(double radius) const {
    return greyRadius > 0 ? darkness * grey * (1 - Clamp(radius / greyRadius)) : 0;
  }
  // How much of a special ink is made of the two beside it.
  double Replaced(double radius) const {
    if (specialRadius == 0) return 0;
    return Clamp((specialRadius - radius) / (specialRadius - greyRadius));
  }

  double darkness, blackRadius, grey, greyRadius, specialRadius;
};

// The colours from solid p to an ink beside it, which is the special one of p and q or, without one, q.
struct Fan {
  int p, q, third, special, black;

  // The place is the darkness, the radius and the hue.
  void operator()(const std::array<double, 3>& place, std::span<double> amounts) const {
    const auto [darkness, radius, hue] = place;
    const Shell shell(darkness);
    const double rim = radius * Clamp(2 * darkness);
    const double ofP = rim * Clamp(2 - 2 * hue), beside = rim * Clamp(2 * hue);
    const double grey = shell.Grey(radius);
    amounts[third] = grey;
    amounts[black] = shell.Black(radius) - grey;
    if (special < 0) {
      amounts[p] = grey + ofP;
      amounts[q] = grey + beside;
      return;
    }
    const double replaced = shell.Replaced(radius);
    amounts[special] = (1 - replaced) * beside;
    amounts[p] = grey + std::lerp(ofP, rim * (1 - hue / 2), replaced);
    amounts[q] = grey + replaced * rim * hue / 2;
  }
};

// What the solid special ink prints with the two beside it, and black.
struct Patch {
  int p, q, special, black;

  void operator()(const std::array<double, 3>& place, std::span<double> amounts) const {
    amounts[special] = 1;
    amounts[black] = place[0];
    amounts[p] = place[1];
    amounts[q] = place[2];
  }
};

}  // namespace

std::vector<InkCube> MakeInkShells(const InksOfCloud& inks) {
  constexpr int kPoints = 25;  // with one wherever a ramp bends
  const auto& [cyan, magenta, yellow, black, red, green, blue, count, mostInk] = inks;
  const struct {
    int p, q, third, special;
  } sectors[] = {{magenta, yellow, cyan, red}, {cyan, yellow, magenta, green}, {cyan, magenta, yellow, blue}};
  std::vector<InkCube> cubes;
  for (const auto& [p, q, third, special] : sectors) {
    cubes.emplace_back(inks, kPoints, Deepen(Fan{p, q, third, special, black}, inks));
    if (special < 0) continue;
    cubes.emplace_back(inks, kPoints, Deepen(Fan{q, p, third, special, black}, inks));
    cubes.emplace_back(inks, kPoints, Deepen(Patch{p, q, special, black}, inks));
  }
  return cubes;
}
