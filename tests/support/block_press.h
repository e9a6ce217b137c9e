#pragma once

#include <array>
#include <cmath>
#include <span>

// Lab of inks that each let a fixed share of red, green and blue light through, halftoned on top of each
// other: cyan, magenta, yellow and black, 1 for no ink and 0 for solid. Smooth and one-to-one without black;
// needs no other layer.
inline std::array<double, 3> BlockPressLab(std::span<const double> device) {
  constexpr double kSpread = 1.8;  // of light in the paper, after Yule and Nielsen
  constexpr double kShine = 0.01;  // what the surface reflects before any ink
  constexpr double kThrough[4][3] = {
      {0.03, 0.3, 0.65}, {0.6, 0.04, 0.25}, {0.95, 0.8, 0.04}, {0.02, 0.02, 0.02}};
  constexpr double kToXYZ[3][3] = {
      {0.4339, 0.3762, 0.1899}, {0.2126, 0.7152, 0.0722}, {0.0177, 0.1095, 0.8728}};
  double light[3] = {1, 1, 1}, f[3];
  for (std::size_t ink = 0; ink < device.size(); ++ink)
    for (int band = 0; band < 3; ++band)
      light[band] *= 1 - (1 - device[ink]) * (1 - std::pow(kThrough[ink][band], 1 / kSpread));
  for (int i = 0; i < 3; ++i) {
    double sum = 0;
    for (int band = 0; band < 3; ++band)
      sum += kToXYZ[i][band] * (kShine + (1 - kShine) * std::pow(light[band], kSpread));
    f[i] = sum > 216.0 / 24389 ? std::cbrt(sum) : sum * 841 / 108 + 4.0 / 29;
  }
  return {116 * f[1] - 16, 500 * (f[0] - f[1]), 200 * (f[1] - f[2])};
}
