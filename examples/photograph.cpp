/*
 * Computes the Lab value of a pixel from its position alone. ColourAt lays sky, leaves, cloth and
 * balls over each other from back to front, and Photograph adds noise and clamps the result.
 * Positions count in heights of the picture from the upper left corner, with y growing downwards.
 * Random hashes whole numbers and keeps no state, and Clouds builds its texture from it.
 */
#include "photograph.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

namespace {

using Lab = std::array<double, 3>;

Lab Mix(const Lab& a, const Lab& b, double part) {
  Lab mixed;
  for (int i = 0; i < 3; ++i) mixed[i] = a[i] + (b[i] - a[i]) * part;
  return mixed;
}

// Eases from 0 to 1, flat at both ends and constant beyond them: Smooth(0.5, 0.9, 0.6) has t =
// 0.25 and gives about 0.16. The ends must differ.
double Smooth(double from, double to, double x) {
  const double t = std::clamp((x - from) / (to - from), 0.0, 1.0);
  return t * t * (3 - 2 * t);
}

// From 0 to 1, without any order.
double Random(std::uint32_t x, std::uint32_t y, std::uint32_t layer) {
  std::uint32_t bits = x * 0x9E3779B1u ^ y * 0x85EBCA77u ^ layer * 0xC2B2AE3Du;
  for (const int shift : {15, 13, 16}) bits = (bits ^ bits >> shift) * 0x2C1B3C6Du;
  return (bits >> 8) / double(1 << 24);
}

// Soft spots about as large as a unit, with smaller ones in them; from 0 to 1.
double Clouds(double x, double y, int layer) {
  double sum = 0, weight = 0.5;
  for (int octave = 0; octave < 4; ++octave, x *= 2, y *= 2, weight /= 2) {
    // Floor and not a plain cast, since Paint passes negative positions, which a cast would round
    // towards 0.
    const int column = static_cast<int>(std::floor(x)), row = static_cast<int>(std::floor(y));
    const double u = Smooth(0, 1, x - column), v = Smooth(0, 1, y - row);
    // Each octave takes a layer of its own, so callers keep their layer numbers at least four
    // apart.
    const auto at = [&](int i, int j) { return Random(column + i, row + j, layer + octave); };
    sum += weight * std::lerp(std::lerp(at(0, 0), at(1, 0), u), std::lerp(at(0, 1), at(1, 1), u), v);
  }
  // The four weights, 1/2 to 1/16, add up to 15/16; dividing by that brings the range back to 0 to
  // 1.
  return sum / (1 - 1.0 / 16);
}

// A round thing in the light from above left, as high as the picture times the diameter.
struct Ball {
  double x, y, radius;
  double tall;  // height by width
  Lab colour;
  double gloss;
};

// Later balls cover earlier ones. A centre with x above 1 shows only in a picture wider than it is
// high.
constexpr Ball kThings[]{{0.20, 0.66, 0.115, 1.3, {76, 17, 20}, 0.1},    // eggs as light
                         {0.40, 0.75, 0.085, 1.3, {50, 17, 23}, 0.2},    // and as brown as skin
                         {0.64, 0.76, 0.095, 0.95, {48, 62, 40}, 1},     // apple
                         {0.85, 0.80, 0.085, 1.0, {72, 42, 72}, 0.5},    // orange
                         {1.04, 0.74, 0.075, 0.8, {90, -4, 82}, 0.6},    // lemon
                         {0.76, 0.91, 0.060, 1.1, {38, 30, -30}, 0.7},   // plum
                         {0.96, 0.93, 0.055, 1.0, {62, -48, 44}, 0.8}};  // lime

// Covers what lies behind it. The same `x` and `y` as of the ball, in heights of the picture.
void Paint(const Ball& ball, double x, double y, Lab& colour) {
  const double u = (x - ball.x) / ball.radius, v = (y - ball.y) / (ball.radius * ball.tall);
  const double distance = u * u + v * v;
  if (distance >= 1) return;
  // Treats the ball as a unit sphere: u, v and depth give the direction its surface faces, and
  // light is the dot product of that with a direction of length close to 1.
  const double depth = std::sqrt(1 - distance);
  const double light = std::max(0.0, -0.45 * u - 0.6 * v + 0.66 * depth);
  const double shade = 0.22 + 0.85 * light + 0.06 * (Clouds(9 * u, 9 * v, 40) - 0.5);
  Lab lit = ball.colour;
  for (double& value : lit) value *= std::min(shade, 1.0);
  const double shine = ball.gloss * std::pow(light, 40);
  // Fades the rim into what lies behind instead of cutting it off hard.
  colour = Mix(colour, Mix(lit, {97, 0, 2}, shine), Smooth(0, 0.12, depth));
}

// The shadow of a ball on the cloth: 1 in its middle.
double ShadowOf(const Ball& ball, double x, double y) {
  const double u = (x - ball.x - 0.4 * ball.radius) / (1.5 * ball.radius);
  const double v = (y - ball.y - 0.9 * ball.radius * ball.tall) / (0.45 * ball.radius);
  return 1 - Smooth(0.1, 1, std::sqrt(u * u + v * v));
}

Lab Sky(double x, double y) {
  const Lab clear = Mix({50, 0, -42}, {84, -6, -14}, Smooth(0, 0.42, y));
  return Mix(clear, {96, 0, 1}, 0.9 * Smooth(0.5, 0.8, Clouds(3 * x, 8 * y, 1)));
}

Lab Leaves(double x, double y) {
  const double leaf = Clouds(22 * x, 22 * y, 10), tree = Clouds(5 * x, 5 * y, 20);
  return Mix(Mix({12, -8, 8}, {45, -34, 36}, Smooth(0.2, 0.75, leaf)), {74, -24, 58},
             0.7 * Smooth(0.5, 0.9, tree) * leaf);
}

// Grey, with folds.
Lab Cloth(double x, double y) {
  double lightness = 66 + 26 * std::sin(9 * x + 5 * y + 3 * Clouds(2 * x, 2 * y, 30));
  // Shadows multiply: one at full strength leaves 0.15 of the lightness, two leave 0.0225.
  for (const Ball& ball : kThings) lightness *= 1 - 0.85 * ShadowOf(ball, x, y);
  return {lightness, 0, 0};
}

Lab ColourAt(double x, double y) {
  Lab colour = Sky(x, y);
  const double treetops = 0.34 + 0.1 * Clouds(4 * x, 0, 50);
  colour = Mix(colour, Leaves(x, y), Smooth(treetops, treetops + 0.01, y));
  const double edge = 0.68 + 0.02 * std::sin(4 * x);
  colour = Mix(colour, Cloth(x, y), Smooth(edge, edge + 0.006, y));
  for (const Ball& ball : kThings) Paint(ball, x, y, colour);
  return colour;
}

}  // namespace

std::vector<double> Photograph(int width, int height) {
  constexpr double kNoise = 1.2;
  constexpr Lab kLowest{0, -128, -128}, kHighest{100, 127, 127};
  std::vector<double> labs;
  labs.reserve(std::size_t{3} * width * height);
  for (int row = 0; row < height; ++row)
    for (int column = 0; column < width; ++column) {
      // Both divide by the height, so balls keep their shape whatever the ratio of width to
      // height.
      const Lab colour = ColourAt((column + 0.5) / height, (row + 0.5) / height);
      for (int i = 0; i < 3; ++i) {
        // Lightness moves by up to 1.2 either way, the other two values by up to 0.3.
        const double noise = kNoise * (Random(column, row, 100 + i) - 0.5) * (i ? 0.5 : 2);
        labs.push_back(std::clamp(colour[i] + noise, kLowest[i], kHighest[i]));
      }
    }
  return labs;
}
