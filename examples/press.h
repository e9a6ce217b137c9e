#pragma once

#include <array>
#include <memory>
#include <random>
#include <vector>

class TProc;

// In the place of a real press and an instrument: prints cyan, magenta, yellow and black as a profile tells,
// but with faults that the profile doesn't know.
class Press {
 public:
  struct Faults {
    double gain = 0;                             // of the dots, 0 to 0.24
    std::array<double, 4> fullInks{1, 1, 1, 1};  // more of each brings no colour
    double mostInk = 4;                          // more of all together takes it away
  };

  Press(std::shared_ptr<TProc> profile, const Faults& faults)
      : profile_(std::move(profile)), faults_(faults) {}

  // Labs of device values, 1.0 for no ink and 0.0 for solid: as they are,
  std::vector<double> Print(const std::vector<double>& device) const { return LabsOf(device, false); }
  // as people see them beside the paper,
  std::vector<double> PrintOnWhite(const std::vector<double>& device) const { return LabsOf(device, true); }
  // and as an instrument reads them, a little off each time.
  std::vector<double> Measure(const std::vector<double>& device);

 private:
  std::vector<double> LabsOf(std::vector<double> device, bool relative) const;

  std::shared_ptr<TProc> profile_;
  Faults faults_;
  std::mt19937 random_{1};
};
