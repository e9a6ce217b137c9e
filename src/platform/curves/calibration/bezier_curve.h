#pragma once

#include <array>
#include <optional>

#include "platform/curves/calibration/calibration_params.h"

struct CurvePoint {
  double x, y;
};

// A point of a curve and the slope there.
struct Tangent {
  double x, y, slope;
};

// Nothing for lines that are parallel, or nearly so.
std::optional<CurvePoint> IntersectTangents(const Tangent& a, const Tangent& b);

// The course of a calibration curve between its end and the joint where the middle begins. It keeps the slope
// of the joint.
class CBezierCurve {
 public:
  // With one bend, as far from the end as from the joint unless the end would become too flat or too steep.
  static std::optional<CBezierCurve> MakeQuadric(CurveEnd side, ValueRange<double> slopes,
                                                 const CurvePoint& end, const Tangent& joint);
  // With both slopes given, and drawn towards the line through `middle`.
  static std::optional<CBezierCurve> MakeCubic(const Tangent& left, const Tangent& right,
                                               const Tangent& middle);

  double GetBezierY(double x) const;  // 0 to the left of the curve, 1 to its right

 private:
  // a + b t + c t² + d t³
  struct Cubic {
    double a, b, c, d;
    double At(double t) const { return ((d * t + c) * t + b) * t + a; }
    double SlopeAt(double t) const { return (3 * d * t + 2 * c) * t + b; }
  };
  explicit CBezierCurve(std::array<CurvePoint, 4> points);
  double ParameterAt(double x) const;

  double left_, right_;
  Cubic x_, y_;  // over t from 0 to 1, left to right
};
