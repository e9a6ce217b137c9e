#pragma once

#include <cstdint>
#include <vector>

// A TIFF file of cyan, magenta, yellow, black and a spot colour: a byte for each ink of a pixel, side by
// side, 0 for none and 255 for solid.
struct TiffPage {
  static constexpr int kInks = 5;

  std::uint32_t width = 0, height = 0;
  std::vector<std::uint8_t> bytes{};

  // Both throw a std::runtime_error that tells what is wrong with the file.
  static TiffPage Read(const char* path);
  void Write(const char* path) const;
};
