#pragma once

#include <array>
#include <span>
#include <vector>

#include "devicelink/profile_curve.h"
#include "tqor/colour.h"

// Where the points stand that the table of a profile from Lab to inks has, and which of them make up a colour
// for programs that read it. They are counted with L running fastest, then a.
class LabGrid {
 public:
  // For a press that prints these colours, three numbers each.
  LabGrid(int grid, std::span<const double> printed);

  // For L, a and b at which share of the axis each share of its range stands.
  const std::vector<ProfileCurve>& GetAxes() const { return axes_; }
  int CountPoints() const { return grid_ * grid_ * grid_; }
  std::array<double, 3> At(int point) const;
  bool IsGrey(int point) const;

  struct Part {
    int point;
    double share;
  };
  using Mixture = std::array<Part, 8>;
  Mixture FindMixture(ColorIn lab) const;

 private:
  int grid_;
  std::vector<ProfileCurve> axes_;
  std::array<std::vector<double>, 3> values_;  // of the points on each axis
};
