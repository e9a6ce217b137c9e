#pragma once

#include <array>
#include <functional>
#include <iosfwd>
#include <optional>
#include <span>
#include <utility>
#include <vector>

// The top of what a press of many inks can print, as a height over a plane of hues. Any two inks, over fixed
// amounts of the others, print a curved surface; those that lie on top stay.
//
// Device values are 1.0 for no ink and 0.0 for solid, angles are radians.

struct PrintedColours {
  std::vector<std::vector<double>> levels;  // of each ink, from 1.0 down to 0.0
  std::function<std::array<double, 3>(std::span<const double> device)> convert;
  int mode = 0;  // which of the three numbers of a colour is its height
};

struct TPrimary {
  std::array<double, 3> colour{};  // of the solid ink
  int index = 0;
  bool isDarkening = false;  // it lies under what others print
};

struct HueInterval {
  double phiMin = 0, range = 0;
};
// From 0 to a full turn; nothing for a grey.
std::optional<double> PlaneAngle(double x, double y);
// Full turns don't count.
bool AngleInInterval(double phi, double low, double high);

// The surface that two inks print.
class TPrimComb {
 public:
  using Colour = std::array<double, 3>;

  // The base tells all other inks. Where the surface folds, the edge at the solid of the masking ink does not
  // count.
  TPrimComb(const PrintedColours& press, int inkA, int inkB, std::vector<double> base, int maskingInk = -1);

  bool HasInk(int ink) const { return ink == inkA_ || ink == inkB_; }
  // Of the other inks.
  bool HasAtLeastAsManySolids(const TPrimComb& other) const;

  // The height of the surface at the place of a colour; nothing beside it.
  std::optional<double> LocatePoint(const Colour& colour) const;
  bool LiesAbove(const Colour& colour) const;

  // Where another surface lies.
  enum class Place { Under, Above, Beside, Crossing, Same };
  Place CompareWith(const TPrimComb& other) const;

  // The hues that it covers; nothing for none, and for a surface all around the greys.
  std::optional<HueInterval> DeterminePosPhiMinPosDeltaPhi() const;

  // What each of the two inks prints with a third one, over the solid of the other. Nothing unless the third
  // ink leads away from the greys, within the same hues.
  std::vector<TPrimComb> MakeSaturatingPrimCombs(const PrintedColours& press, const TPrimary& third) const;

  // A line of text for each point of the grid, for plots.
  enum class Values { Determinant, FirstDerivatives, SecondDerivatives, Colours };
  void Dump(std::ostream& out, Values values) const;

 private:
  enum class Along { A, B };
  enum class Step { Forward, Central };
  using Grid = std::vector<Colour>;

  int Columns() const { return static_cast<int>(levelsA_.size()); }
  int Rows() const { return static_cast<int>(levelsB_.size()); }
  int CountTriangles() const { return 2 * (Columns() - 1) * (Rows() - 1); }
  const Colour& At(int column, int row) const { return colours_[row * Columns() + column]; }
  std::vector<double> Device(int column, int row) const;
  // The grid points of a triangle; two make a cell.
  std::array<std::pair<int, int>, 3> CornersOf(int triangle) const;
  std::optional<double> HeightOf(int triangle, const Colour& colour) const;

  void MaskCrossingTriangles();
  bool HideCoveredTriangles(const std::vector<char>& masked);
  std::vector<Colour> UsablePoints() const;

  bool OnlyTouches(const TPrimComb& other) const;
  bool CPsOnSameSideOfStraightCmnBound(int side, const Colour& colour) const;
  std::vector<double> DeviceOfSide(int side) const;
  Colour Corner(int number) const;

  Grid Differences(const Grid& values, Along along, Step step) const;

  int inkA_, inkB_, maskingInk_;
  std::vector<double> base_;  // -1 for the two inks
  std::vector<double> levelsA_, levelsB_;
  int x_, y_, height_;          // the axes of the plane, and of the height
  Grid colours_;                // along ink A first
  std::vector<char> isHidden_;  // each triangle
};

class TTriangularTopSurface {
 public:
  // Nothing, with a message, for a press without inks, an ink with one level, or another mode than 0 to 2.
  static std::optional<TTriangularTopSurface> Make(PrintedColours press);

  // The highest first.
  const std::vector<TPrimary>& GetPrimaries() const { return primaries_; }
  const std::vector<TPrimComb>& GetUmbrellaParts() const { return parts_; }
  // The darkening ink that lies lowest; nothing, with a message, when none does.
  std::optional<TPrimary> FindDarkeningPrimary() const;
  // The hues of all parts, and a little more.
  HueInterval DeterminePosPhiMinPosDeltaPhi() const;

  // The first part above the colour; null for none.
  const TPrimComb* FindCombAbove(const TPrimComb::Colour& colour) const;
  // Whether parts without it lie above the ink.
  bool IsPrimaryCovered(const TPrimary& primary) const;

 private:
  explicit TTriangularTopSurface(PrintedColours press) : press_(std::move(press)) {}

  void MakePrimaries();
  void DetermineNonSaturatedUmbrellaParts();
  void DetermineSaturatedUmbrellaParts();
  bool AddPrimComb(const TPrimComb& part);
  void RemoveCoveredPrimaries();

  PrintedColours press_;
  std::vector<TPrimary> primaries_;
  std::vector<TPrimComb> parts_;
};
