#pragma once

#include <array>
#include <cmath>
#include <cstdint>
#include <random>
#include <span>
#include <vector>

#include "support/press.h"

// Between two Labs, by CIE 1976.
inline double Distance(const std::array<double, 3>& a, const std::array<double, 3>& b) {
  return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

// The other half of a refinement: a press prints whole bytes, and an instrument reads them, a little off each
// time.
class MeasuredPrint {
 public:
  // The noise is the average difference of a reading from the true colour.
  MeasuredPrint(Press press, double noise, unsigned seed = 1)
      : press_(std::move(press)), random_(seed), deviation_(0, noise / kMeanLength) {}

  // Of ink bytes, 0 for no ink and 255 for solid.
  std::array<double, 3> Measure(std::span<const std::uint8_t> inks) {
    auto lab = LabOf(inks);
    for (double& value : lab) value += deviation_(random_);
    return lab;
  }
  std::array<double, 3> Measure(std::span<const double> device) { return Measure(BytesOf(device)); }

  std::size_t InkCount() const { return press_.InkCount(); }
  // Without noise, to judge by.
  std::array<double, 3> LabOf(std::span<const std::uint8_t> inks) const {
    std::vector<double> device;
    for (const std::uint8_t ink : inks) device.push_back(1 - ink / 255.0);
    return press_.Lab(device);
  }
  std::array<double, 3> LabOf(std::span<const double> device) const { return LabOf(BytesOf(device)); }

 private:
  static constexpr double kMeanLength = 1.596;  // of three normal deviations of 1 together

  static std::vector<std::uint8_t> BytesOf(std::span<const double> device) {
    std::vector<std::uint8_t> bytes;
    for (const double value : device)
      bytes.push_back(static_cast<std::uint8_t>(std::lround((1 - value) * 255)));
    return bytes;
  }

  Press press_;
  std::mt19937 random_;
  std::normal_distribution<double> deviation_;
};
