#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <utility>
#include <vector>

#include "platform/numeric/sparse_points.h"

// A table from Lab to device samples of 0 to 255, over L from 0 to 128 and a and b from -128 to 128.
class LabToProcTable {
 public:
  // Steps between neighbouring entries, and every which entry on each axis is always exact. Nothing comes
  // out until the table is filled.
  LabToProcTable(int outputs, int stepL, int stepA, int stepB, int reduction);

  std::size_t GetNrEntries() const;
  // Of all entries: L moves fastest, then a, then b.
  std::vector<float> GetValues() const;
  void SetValues(std::span<const float> values);

  // Converts n colours to n times the outputs. This call's share of all the work runs from lo to hi, of 0 to
  // 1. Any answer but 0 stops the filling.
  using LabToDevice = std::function<int(const double* lab, std::size_t n, double* out, double lo, double hi)>;

  // Fills the table and returns 0, or what stopped it and left the table unfinished. An approximate table
  // asks for the entries within `intermediate` entries of the given points or between such along L, and
  // interpolates most others, when a colour first needs them.
  int FillTable(const std::vector<std::array<double, 3>>& points, const LabToDevice& labToDevice,
                bool approximate, int intermediate);

  // From planes of L, a and b. Colours outside the table get what its nearest side holds.
  void Interpolate(std::array<const float*, 3> planes, float* out, std::size_t count) const;

 private:
  struct Axis {
    float start;
    int step, entries;
  };
  struct Range {
    int first, last;
  };

  std::array<int, 3> IndexOf(std::size_t entry) const;

  // For each a and b the entries along L from the first to the last that is near a point.
  std::vector<Range> RangesNear(const std::vector<std::array<double, 3>>& points, int distance) const;
  int Ask(const LabToDevice& labToDevice, std::span<const std::uint32_t> entries);
  // Interpolates an entry. False when the table isn't filled.
  bool Mix(std::uint32_t entry) const;

  int outputs_, reduction_;
  std::array<Axis, 3> axes_;
  mutable SparsePoints entries_;
};
