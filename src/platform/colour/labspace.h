#pragma once

#include <array>
#include <span>

#include "tqor/colour.h"

// CIELAB on a white of any scale. XYZ above the white and below 0 convert, too. Spans of 3n doubles are n
// colours; input and output may be the same.
//
// LHC is lightness, hue in radians from 0 to 2 pi, and chroma.
class TLabSpace {
 public:
  explicit TLabSpace(ColorIn white);
  // Not 0 when a component of the white is not above 0, or not finite.
  int GetError() const;

  void XYZToLab(std::span<const double> xyz, std::span<double> lab) const;
  void LabToXYZ(std::span<const double> lab, std::span<double> xyz) const;
  void XYZToLHC(ColorIn xyz, ColorOut lhc) const;
  void LHCToXYZ(ColorIn lhc, ColorOut xyz) const;
  static void LabToLHC(ColorIn lab, ColorOut lhc);
  static void LHCToLab(ColorIn lhc, ColorOut lab);

  // L not below 0 (above 100 it stays), a within 500 and b within 200 of 0: no real colour changes.
  static void ClampLab(std::span<double> lab);

  // The Lab on the white `to` of the colour that has `lab` on the white `from`.
  static void LabToLab(ColorIn from, ColorIn to, std::span<const double> lab, std::span<double> out);
  // The XYZ that has on the white `to` the Lab it had on the white `from`.
  static void XYZToLabToXYZ(ColorIn from, ColorIn to, ColorOut xyz);

  // The squared difference. The first Lab is the reference of those formulas that have one.
  static double CalcSquareDeltaEConvertedStatic(ColorIn a, ColorIn b, TQor::DifferenceFunction function) {
    if (function != TQor::DifferenceFunction::CIE1976) return SquareDifference(a, b, function);
    const double dL = a[0] - b[0], da = a[1] - b[1], db = a[2] - b[2];
    return dL * dL + da * da + db * db;
  }
  // The difference itself, of two XYZ.
  double CalcDeltaE(ColorIn xyz1, ColorIn xyz2, TQor::DifferenceFunction function) const;

  // The spot colour tone value of ISO 20654 from three Labs: 0 for the paper, 1 for the solid, more and less
  // beyond them. 0 when paper and solid are one colour.
  static double CalcSCTV(ColorIn tint, ColorIn paper, ColorIn solid);

 private:
  static double SquareDifference(ColorIn a, ColorIn b, TQor::DifferenceFunction function);

  std::array<double, 3> white_;
};

// The row-major 3 x 3 matrix that takes XYZ under one white to XYZ under another.
std::array<double, 9> BradfordMatrix(ColorIn from, ColorIn to);

// Colour spaces by number: 0 CIELAB, 1 its LHC, 2 XYZ, 3 xyY.
class TColorSpace {
 public:
  TColorSpace(ColorIn white, int number);
  int GetError() const;  // not 0 for an unusable white or an unknown number

  void FromXYZ(ColorIn xyz, ColorOut values) const;

  // The squared difference of two Labs: by the function in space 0, the distance in the others.
  double CalcSquareDeltaE(ColorIn labA, ColorIn labB, TQor::DifferenceFunction function) const;

  static std::span<const char* const> GetColorSpaceList();
  // For space 0 in the order of TQor::DifferenceFunction.
  static std::span<const char* const> GetDifferenceFunctionList(int colorSpace);

 private:
  TLabSpace lab_;
  int number_;
};
