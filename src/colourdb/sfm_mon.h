#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>

#include "tqor/colour.h"

class TLibrary;

// A screen that adds the light of three primaries. Device values run from 0 to 255, XYZ to 100.
struct SFM_MON {
  // What a file tells of it.
  std::string name{};
  std::array<double, 3> white{};                     // XYZ with a Y of 1
  std::array<std::array<double, 2>, 3> primaries{};  // x and y of red, green and blue
  std::array<double, 3> gammas{};
  double drive = 0;  // the signal for 255; no colour depends on it

  // What follows from that, as MakeMonitor tells it. The matrices lead from the luminances of the primaries
  // to XYZ and back, row by row.
  std::array<double, 9> toXYZ{}, toLuminances{};
  std::array<double, 3> black{}, full{};  // these luminances at 0 and at 255
};

// Completes the description. Nothing, with a message, without gammas, and when such primaries cannot show the
// white.
std::optional<SFM_MON> MakeMonitor(SFM_MON description);

// ---- files: monitor_file.cpp ----
// The screen of that name: one that the engine knows, or else of a file in the subfolder.
std::optional<SFM_MON> sfm_mon_select(const TLibrary& library, std::string_view name,
                                      std::string_view subfolder);
// One that needs no file: "default", "calibrator", "calibrator_2" and "lpmonitor", in any letter case.
std::optional<SFM_MON> FindKnownMonitor(std::string_view name);
// The content of a file, which begins with the name of the process.
std::string FormatMonitor(SFM_MON monitor, std::string_view process);
std::optional<SFM_MON> ParseMonitor(std::string_view content);

// The one in which colours mix that are no spectra. Nearly everything that prints lies within its primaries.
const SFM_MON& GetWideGamutMonitor();

// ---- colours: sfm_mon.cpp ----
void sfm_mon_XYZ_from_dev(const SFM_MON& monitor, ColorIn device, ColorOut xyz);
// False for a colour beyond the screen. That becomes one with the same lightness when it is near, and one of
// the same hue when it is far away.
bool sfm_mon_dev_from_XYZ(const SFM_MON& monitor, ColorIn xyz, ColorOut device);
// Quick, and rough for colours beyond the screen: a primary that would have to shine less than at 0, or more
// than at 255, does as much as it can.
void ClipToMonitor(const SFM_MON& monitor, ColorIn xyz, ColorOut device);

// ---- colours beyond a screen: monitor_gamut.cpp ----
// The nearest colour of the screen, by the distance in CIELUV, as luminances of the primaries.
struct NearestOnMonitor {
  std::array<double, 3> luminances;
  double distance;
};
NearestOnMonitor sfm_mon_proj_upon_gamut_bound(const SFM_MON& monitor, ColorIn xyz);     // of the same hue
NearestOnMonitor sfm_mon_proj_upon_gamut_bound_cl(const SFM_MON& monitor, ColorIn xyz);  // or lightness
