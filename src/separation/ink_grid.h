#pragma once

#include <array>
#include <memory>
#include <span>
#include <vector>

#include "platform/numeric/lab_surface.h"
#include "platform/numeric/nearest_mixture.h"

class TClusterGroup;
class TXYZ2DevMethod;

// What four inks print, kept at the points of a grid: good for finding the way, when the process itself is
// slower and knows no slopes.
class InkGrid {
 public:
  static constexpr int kInks = 4;
  using Inks = std::array<double, kInks>;  // device values
  using Colour = std::array<double, 3>;    // Lab

  // Null when the process fails. Takes all cores.
  static std::unique_ptr<const InkGrid> Make(const TXYZ2DevMethod& process, int levels);

  struct Print {
    Colour lab;
    std::array<Colour, kInks> slopes;  // by the device value of each ink
  };
  Print At(const Inks& inks) const;

  int GetLevels() const { return levels_; }

  // What can be printed while one ink stays at a level.
  struct Slice {
    int ink;
    double value;
    double darkest, lightest;
    std::unique_ptr<const TClusterGroup> colours;  // gives the other three inks, in their order
  };
  Slice MakeSlice(int ink, int level) const;

  // What lies around all colours of some slices, between points of the grid.
  LabSurface MakeSurface(std::span<const Slice* const> slices) const;
  Mixture::Points LabsOf(const LabSurface& surface) const;  // of its samples
  Inks InksOf(const LabSurface::Found& mixture) const;

 private:
  explicit InkGrid(int levels);

  double ValueOf(int level) const { return static_cast<double>(level) / (levels_ - 1); }

  int levels_;
  std::array<int, kInks> strides_;
  std::vector<std::array<float, 4>> labs_;  // and nothing; the first ink runs fastest
};
