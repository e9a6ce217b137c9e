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

// What comes between a patch and its reading: a press prints no tone twice alike, and an instrument is a
// little off each time.
class Scatter {
 public:
  enum Amount {
    none,  // for what must come out exactly
    usual  // tones around 50 % vary by 2 % of ink, and readings are 0.7 off on average (CIE 1976)
  };
  explicit Scatter(Amount amount, unsigned seed = 1) : random_(seed), factor_(amount == usual) {}

  // The device values that get to the paper: tints vary, solids don't.
  std::vector<double> Print(std::span<const double> device) {
    constexpr double kTones = 0.02;
    std::vector<double> printed;
    for (const double value : device) printed.push_back(value + kTones * Roll() * 4 * value * (1 - value));
    return printed;
  }

  template <class Lab>
  Lab Read(Lab lab) {
    constexpr double kNoise = 0.7, kMeanLength = 1.596;  // of three normal deviations of 1 together
    for (double& value : lab) value += kNoise / kMeanLength * Roll();
    return lab;
  }

 private:
  double Roll() { return factor_ * normal_(random_); }

  std::mt19937 random_;
  std::normal_distribution<double> normal_;
  double factor_;
};

// The other half of a refinement: a press prints whole bytes, and an instrument reads them.
class MeasuredPrint {
 public:
  MeasuredPrint(Press press, Scatter::Amount scatter, unsigned seed = 1)
      : press_(std::move(press)), scatter_(scatter, seed) {}

  // Of ink bytes, 0 for no ink and 255 for solid.
  std::array<double, 3> Measure(std::span<const std::uint8_t> inks) {
    return scatter_.Read(press_.Lab(scatter_.Print(DeviceOf(inks))));
  }
  std::array<double, 3> Measure(std::span<const double> device) { return Measure(BytesOf(device)); }

  std::size_t InkCount() const { return press_.InkCount(); }
  // Without scatter, to judge by.
  std::array<double, 3> LabOf(std::span<const std::uint8_t> inks) const { return press_.Lab(DeviceOf(inks)); }
  std::array<double, 3> LabOf(std::span<const double> device) const { return LabOf(BytesOf(device)); }

 private:
  static std::vector<double> DeviceOf(std::span<const std::uint8_t> inks) {
    std::vector<double> device;
    for (const std::uint8_t ink : inks) device.push_back(1 - ink / 255.0);
    return device;
  }
  static std::vector<std::uint8_t> BytesOf(std::span<const double> device) {
    std::vector<std::uint8_t> bytes;
    for (const double value : device)
      bytes.push_back(static_cast<std::uint8_t>(std::lround((1 - value) * 255)));
    return bytes;
  }

  Press press_;
  Scatter scatter_;
};
