#pragma once

#include <array>

#include "tqor/colour.h"

// A screen that adds the light of three primaries. Device values run from 0 to 255, XYZ to 100.
struct SFM_MON {
  std::array<double, 9> toXYZ, toLuminances;  // between XYZ and the luminances of the primaries, row by row
  std::array<double, 3> black, full;          // these luminances at 0 and at 255
  double gamma;
};

// The one in which colours mix that are no spectra. Nearly everything that prints lies within its primaries.
const SFM_MON& GetWideGamutMonitor();

void sfm_mon_XYZ_from_dev(const SFM_MON& monitor, ColorIn device, ColorOut xyz);
// A primary that would have to shine less than at 0, or more than at 255, does as much as it can.
void sfm_mon_dev_from_XYZ(const SFM_MON& monitor, ColorIn xyz, ColorOut device);
