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
  // Steps between neighbouring entries, and every which entry on each axis is always exact. Entries hold
  // anything until the table is filled.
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
  // interpolates most others.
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
  // Two neighbours that are always exact, and how far an entry lies from the lower to the upper.
  struct Between {
    int lower, upper;
    double fraction;

    bool IsExact() const { return fraction == 0 || fraction == 1; }
  };
  // The entries of an a and a b.
  struct Row {
    std::uint32_t first;
    Range near;
    bool hasNodes;  // that are always exact

    bool Has(int l, const Between& place) const {
      return (near.first <= l && l <= near.last) || (hasNodes && place.IsExact());
    }
  };
  std::vector<Between> FindExact(const Axis& axis) const;
  void InterpolateRow(std::span<const Between> alongL, std::span<const std::uint32_t, 4> corners,
                      std::span<const double, 4> shares, const Row& exact, std::vector<double>& mixed);

  int outputs_, reduction_;
  std::array<Axis, 3> axes_;
  mutable SparsePoints entries_;
};
