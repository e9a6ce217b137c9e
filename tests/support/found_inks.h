#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "process/tproc.h"

// What tests ask of the inks that a process finds for colours.

struct Missed {
  double average, nearlyWorst;  // Lab differences; the second is that of the 99th percentile
  double unprintable;           // the share that the process says it cannot print
};

// Prints colours of any inks, at most so many solids together, and has the process find inks for them again.
inline Missed PrintThereAndBack(TProc& proc, const TProc::FromXYZPar& par, double mostInk = 4) {
  constexpr int kColours = 10'000;
  const int inks = proc.GetNrInks();
  std::mt19937 random(1);
  std::uniform_real_distribution<double> anyValue(0, 1);
  std::vector<double> device, xyz(3 * kColours), lab(xyz.size()), again(xyz.size()), quality(kColours);
  while (std::ssize(device) < kColours * inks) {
    std::vector<double> colour(inks);
    double ink = 0;
    for (double& value : colour) ink += 1 - (value = anyValue(random));
    if (ink <= mostInk) device.insert(device.end(), colour.begin(), colour.end());
  }
  EXPECT_EQ(proc.ToXYZ(device, xyz, {}), 0);
  EXPECT_EQ(proc.ToLab(device, lab, {}), 0);
  EXPECT_EQ(proc.FromXYZ(xyz, device, quality, par), 0);
  EXPECT_EQ(proc.ToLab(device, again, {}), 0);

  std::vector<double> differences;
  double sum = 0;
  for (int i = 0; i < 3 * kColours; i += 3) {
    differences.push_back(
        std::hypot(lab[i] - again[i], lab[i + 1] - again[i + 1], lab[i + 2] - again[i + 2]));
    sum += differences.back();
  }
  std::ranges::sort(differences);
  const auto unprintable = std::ranges::count_if(quality, [](double value) { return value < 0; });
  return {sum / kColours, differences[kColours * 99 / 100], static_cast<double>(unprintable) / kColours};
}

// From paper to black and beyond: how much any ink changes at most within a quarter of lightness.
inline double LargestStepOfGreys(TProc& proc, const TProc::FromLabOptions& options) {
  constexpr int kGreys = 401;
  const int inks = proc.GetNrInks();
  std::vector<double> lab(3 * kGreys), device(kGreys * inks);
  for (int i = 0; i < kGreys; ++i) lab[3 * i] = 100 - i / 4.0;
  EXPECT_EQ(proc.FromLab(lab, device, {}, options), 0);
  double largest = 0;
  for (int i = inks; i < std::ssize(device); ++i)
    largest = std::max(largest, std::abs(device[i] - device[i - inks]));
  return largest;
}
