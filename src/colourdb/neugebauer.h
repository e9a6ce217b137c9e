#pragma once

#include <array>
#include <span>
#include <vector>

#include "platform/numeric/lin_interp.h"
#include "tqor/colour.h"

// Predicts the colour of a print from the measured combinations of its solids, and from a wedge of each
// channel alone that tells its dot gain, to X, Y and Z each, so that the wedges print as measured. Whether 0
// or 1 is the paper is up to the caller. Converts on many threads at once.
class neugeb_model_t {
 public:
  // All are XYZ, three numbers each. Of the 2^n primaries, number p has those channels at 0 whose bit is set
  // in p, and the others at 1. The wedges follow each other, with one patch for each of the steps, which run
  // from 0 to 1 or from 1 to 0.
  neugeb_model_t(std::span<const double> primaries, std::span<const double> steps,
                 std::span<const double> wedges);

  void eval(std::span<const double> device, ColorOut xyz) const;

  using XYZ = std::array<double, 3>;
  // How much of a channel prints like its 1 end, as X, Y and Z each see it. One that hardly changes sees what
  // the strongest one does.
  XYZ GetAreas(int channel, double device) const;
  // The same of each channel as one number: of the component that changes most, of equal ones the last.
  void dot_areas(std::span<const double> device, std::span<double> areas) const;

 private:
  struct Channel {
    std::array<lin_interp_double, 3> curves;  // of X, Y and Z, from device value to area
    int strongest = 0;                        // of them
  };
  static Channel MakeChannel(std::span<const double> steps, std::span<const double> wedge);
  // Of the primaries from `first` on that differ in these channels.
  XYZ Mix(std::span<const XYZ> areas, std::size_t first) const;

  std::vector<XYZ> primaries_;
  std::vector<Channel> channels_;
};
