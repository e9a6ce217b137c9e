#pragma once

#include <optional>
#include <span>

#include "platform/curves/calibration/calibration_params.h"

// An output that a calibration curve should have. Weights below 1 count as 1; a point above 1 counts in all
// parts of the curve.
struct CalibrationPoint {
  double x, y, weight = 1;
};

struct CalibrationMatch {
  CCalibrationCurveParams params;
  double error;  // root mean square of the weighted deviations
};

// The parameters whose curve comes closest to the points. Minimum, maximum, keep0 and keep100 are those of
// `start`.
//
// Up to 10 the mode is the exponent of the mean deviation, and only letter and number are searched. Above,
// the exponent is its last digit, and the shapes of both ends are searched too, for letters and numbers up to
// mode / 10 - 1 steps from the best ones (never more than CVCALC_FITPOWERMODE_MAX in the environment, or 5).
//
// Nothing without points, or when the chosen curve cannot be built.
std::optional<CalibrationMatch> MatchCalibrationCurve(std::span<const CalibrationPoint> points,
                                                      const CCalibrationCurveParams& start, double mode);
// Leaves out points with other inputs.
std::optional<CalibrationMatch> MatchCalibrationCurveInRange(std::span<const CalibrationPoint> points,
                                                             const CCalibrationCurveParams& start,
                                                             double mode, ValueRange<double> inputs);
