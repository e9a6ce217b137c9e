#pragma once

#include <optional>
#include <span>
#include <vector>

struct CurvePoint {
  double x, y;
};

// Samples of a smooth curve through three or more points with rising x: `count` of them at equal steps from
// x = 0 to 1, each times `scale` and between 0 and that. Between the inner points the curve doesn't turn
// where a flatter start prevents it. Points closer than 0.001 share their mean, and before the first one the
// curve is level. Nothing for fewer points.
std::optional<std::vector<double>> FitAndSampleCurve(std::span<const CurvePoint> points, int count,
                                                     double scale);
