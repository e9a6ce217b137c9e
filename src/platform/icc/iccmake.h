#pragma once

#include <array>
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

// What a profile is made of. Device values are 1.0 for no ink and 0.0 for solid, Lab is relative to the
// paper.
struct TICCTables {
  std::string type;               // "mon" for a display, else an output device
  std::vector<std::string> inks;  // one to four, each with its book
  std::vector<std::string> books;
  // Three or four inks that are not cyan, magenta, yellow and black in this order: the profile has to tell.
  bool hasOtherInks = false;

  // Lab at every grid point of the device values, which rise from 0.0, the first ink fastest.
  int gridA2B;
  std::vector<double> lab{};

  // Device values at every grid point of Lab, L fastest, with L from 0 to 100.390625, a and b from -128 to
  // 127.996. The points stand evenly, unless there are curves that tell for L, a and b at which share of the
  // axis each share of the range stands.
  int gridB2A;
  std::vector<std::array<double, 256>> labAxes{};
  std::vector<double> device{};
  std::vector<double> gamut{};  // the distance to the nearest printable colour, 0 inside the gamut

  // For each ink, from device value to device value: before the table to Lab, and after the one from Lab.
  std::vector<std::array<double, 256>> dotGain{}, refinement{};

  std::array<double, 3> paper;  // XYZ, 0 to 100
  std::string description, privateTag;
};

// Where the header of a profile names its creator, and how it names this engine.
inline constexpr std::size_t kCreatorPlace = 80;
inline constexpr std::string_view kOwnCreator = "TQOR";
