#pragma once

#include <optional>

#include "platform/curves/calibration/base_curve.h"
#include "platform/curves/calibration/bezier_curve.h"
#include "platform/curves/calibration/calibration_params.h"

// A press calibration curve from tone value to tone value, both as fractions. The letter and the number of
// its parameters give the course in the middle. Towards an end it leaves that course when the parameters ask
// for it, or when it would arrive there too flat or too steep.
class CCalvoraCurve {
 public:
  // 0, the error of the parameters, or -105 when no course to an end exists. Before, after an error and with
  // linear parameters the curve is the identity.
  int Init(const CCalibrationCurveParams& params);

  double GetY(double x) const;
  double GetX(double y) const;  // an input that gives y within 0.0001, if there is one

  double GetHighlightEnd() const { return highlightEnd_; }  // where the middle begins; 0: at once
  double GetShadowStart() const { return shadowStart_; }    // where it ends; 1: not before the end

 private:
  using BaseCurve = CalvoraLib_Calibration::CurveFitTo50PercentValue;

  ValueRange<double> Slopes() const;
  double FindJunction(CurveEnd side, const BaseCurve& base) const;
  std::optional<CBezierCurve> BuildEndSegment(CurveEnd side, const BaseCurve& base, double junction) const;

  CCalibrationCurveParams params_;
  const BaseCurve* baseCurve_ = nullptr;
  std::optional<CBezierCurve> highlightSegment_, shadowSegment_;
  double highlightEnd_ = 0, shadowStart_ = 1;
};
