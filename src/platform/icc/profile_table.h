#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "platform/numeric/large_table.h"
#include "tqor/colour.h"

// What a profile's table tells of the colours of five inks and more. It is the table that Little CMS reads,
// in the same way, but in a tenth of the time: what has no share in a colour is left out, and most colours
// are printed with a few of the inks.
class ProfileTable {
 public:
  // Takes an open profile of Little CMS. Null for fewer inks, and where more than a table between curves
  // leads to Lab: then Little CMS has to be asked.
  static std::unique_ptr<const ProfileTable> Read(void* profile, int intent);

  // Of inks as device values: 1.0 for none and 0.0 for solid.
  void ToLab(std::span<const double> device, ColorOut lab) const;

 private:
  // Evenly from 0 to 1.
  using Curve = std::vector<float>;
  struct Ink {
    Curve curve{};
    std::uint32_t step = 0;  // from one point of the table to the next
    int last = 0;            // the place of the solid
  };
  struct Corner {
    std::uint32_t point;
    float share;
  };
  struct Point {
    float values[4];  // the last is nothing, and makes it quick
  };

  static float Follow(const Curve& curve, float value);
  std::size_t FindCorners(std::span<const double> device, std::span<Corner> corners) const;

  std::vector<Ink> inks_;
  std::vector<Point, ZeroedMemory<Point>> points_;
  std::vector<Curve> curves_;  // of what the table has
  struct Axis {
    double scale, zero;
  } axes_[3];
};
