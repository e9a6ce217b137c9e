#include "platform/curves/calibration/bezier_curve.h"

#include <algorithm>
#include <cmath>

std::optional<CurvePoint> IntersectTangents(const Tangent& a, const Tangent& b) {
  constexpr double kParallel = 1e-5;
  if (std::abs(b.slope - a.slope) < kParallel) return std::nullopt;
  const double x = ((b.slope * b.x - b.y) - (a.slope * a.x - a.y)) / (b.slope - a.slope);
  return CurvePoint{x, (x - a.x) * a.slope + a.y};
}

std::optional<CBezierCurve> CBezierCurve::MakeQuadric(CurveEnd side, ValueRange<double> slopes,
                                                      const CurvePoint& end, const Tangent& joint) {
  const Tangent bisector{(end.x + joint.x) / 2, (end.y + joint.y) / 2,
                         -(joint.x - end.x) / (joint.y - end.y)};
  auto bend = IntersectTangents(joint, bisector);
  if (!bend) return std::nullopt;

  const double slope = (bend->y - end.y) / (bend->x - end.x);
  const bool highlight = side == CurveEnd::highlight;
  const bool allowed = highlight ? slopes.Holds(slope) : slope > slopes.low;
  if (!allowed) {
    const bool steep = highlight ? slope > slopes.high : std::abs(slope) > 1;
    bend = IntersectTangents(joint, {end.x, end.y, steep ? slopes.high : slopes.low});
    if (!bend) return std::nullopt;
  }

  // A curve of second degree, written as one of third.
  const auto towardsBend = [&](double x, double y) {
    return CurvePoint{x + 2 * (bend->x - x) / 3, y + 2 * (bend->y - y) / 3};
  };
  return CBezierCurve({end, towardsBend(end.x, end.y), towardsBend(joint.x, joint.y), {joint.x, joint.y}});
}

std::optional<CBezierCurve> CBezierCurve::MakeCubic(const Tangent& left, const Tangent& right,
                                                    const Tangent& middle) {
  const auto nearLeft = IntersectTangents(left, middle), nearRight = IntersectTangents(middle, right);
  if (!nearLeft || !nearRight) return std::nullopt;
  // Between the ends, so that x rises all along the curve.
  const auto between = [](double low, double value, double high) {
    return std::min(std::max(value, low), high);
  };
  const auto limited = [&](const CurvePoint& point) {
    return CurvePoint{between(left.x, point.x, right.x), between(left.y, point.y, right.y)};
  };
  return CBezierCurve({{{left.x, left.y}, limited(*nearLeft), limited(*nearRight), {right.x, right.y}}});
}

CBezierCurve::CBezierCurve(std::array<CurvePoint, 4> points) {
  if (points.front().x > points.back().x) std::ranges::reverse(points);
  const auto along = [&points](double CurvePoint::*axis) {
    const double p0 = points[0].*axis, p1 = points[1].*axis, p2 = points[2].*axis, p3 = points[3].*axis;
    return Cubic{p0, 3 * (p1 - p0), 3 * (p0 - 2 * p1 + p2), p3 - p0 + 3 * (p1 - p2)};
  };
  left_ = points.front().x;
  right_ = points.back().x;
  x_ = along(&CurvePoint::x);
  y_ = along(&CurvePoint::y);
}

double CBezierCurve::GetBezierY(double x) const {
  if (x < left_) return 0;
  if (x > right_) return 1;
  return y_.At(ParameterAt(x));
}

// Newton's steps, halving the interval instead where they would leave it.
double CBezierCurve::ParameterAt(double x) const {
  constexpr int kMostSteps = 50;
  constexpr double kExact = 1e-12;
  double low = 0, high = 1, t = (x - left_) / (right_ - left_);
  for (int steps = 0; steps < kMostSteps; ++steps) {
    const double distance = x_.At(t) - x;
    (distance > 0 ? high : low) = t;
    double next = t - distance / x_.SlopeAt(t);
    if (!(next >= low && next <= high)) next = (low + high) / 2;
    const double step = next - t;
    t = next;
    if (std::abs(step) < kExact) break;
  }
  return t;
}
