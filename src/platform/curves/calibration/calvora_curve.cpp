#include "platform/curves/calibration/calvora_curve.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int kNoEndSegment = -105;

// Where an end of the curve meets the middle when it reaches furthest inwards, shape codes apart.
constexpr double kLastHighlightEnd = 0.49, kFirstShadowStart = 0.51;

// One end of the curve: the corner it would reach by itself, the direction in which the middle lies, and
// where the parameters want it to end.
struct End {
  double corner, inward;
  CurvePoint point;
  int shape;
};

End EndOf(const CCalibrationCurveParams& params, CurveEnd side) {
  const FlexibleValues& flexible = params.GetFlexible();
  if (side == CurveEnd::highlight) return {0, 1, {flexible.keep0, params.GetMinimum()}, flexible.highlight};
  return {1, -1, {1, params.GetMaximum()}, flexible.shadow};
}

// The two numbers of a shape code: how far the end reaches, 1 being the middle of the curve, and how steeply
// it begins, from 0 to 1. Below 0 the code doesn't tell.
double ShapeJunctionFactor(int code) {
  constexpr int kFurthest = 19;  // from code 200 on the curve would fall
  if (code < 1 || code == 10000) return -1;
  return code > 10000 ? (code - 10000) / 100 / 99.0 : std::min(code / 10, kFurthest) / 9.0;
}

double ShapeSlopeFactor(int code) {
  if (code < 1 || code == 10000) return -1;
  return code > 10000 ? (code - 10000) % 100 / 99.0 : (code % 10 - 1) * 0.125;
}

// The point so far away on the tangent, below 0 to the left.
CurvePoint Along(const Tangent& tangent, double distance) {
  const double angle = std::atan(tangent.slope);
  return {tangent.x + distance * std::cos(angle), tangent.y + distance * std::sin(angle)};
}

// Tangents of one length at the end and at the joint.
struct Handles {
  double length, endSlope;
};

// The slope at the end lies between the flattest and the steepest one with which the handles don't pass each
// other; the shape code tells where. Nothing without such a code, or when there is no such slope.
std::optional<Handles> FindHandles(const CCalibrationCurveParams& params, const End& end,
                                   const Tangent& joint) {
  const double steepness = ShapeSlopeFactor(end.shape);
  if (steepness < 0) return std::nullopt;
  const double flat = params.GetFlatAngle(), steep = params.GetSteepAngle(), angle = std::atan(joint.slope);
  const double width = end.inward * (joint.x - end.point.x), height = end.inward * (joint.y - end.point.y);
  const double length = std::sqrt(width * width + height * height) / 3;
  // What the joint's handle leaves to that of the end.
  const CurvePoint fromJoint = Along(joint, -end.inward * length);
  const double dx = end.inward * (fromJoint.x - end.point.x), dy = end.inward * (fromJoint.y - end.point.y);
  if (std::cos(steep) * length > dx)
    return Handles{width / (std::cos(angle) + std::cos(steep)), std::tan(steep)};
  if (std::sin(flat) * length > dy)
    return Handles{height / (std::sin(angle) + std::sin(flat)), std::tan(flat)};

  const double restX = length * length - dx * dx, restY = length * length - dy * dy;
  const double flattest = std::atan(restX >= 0 ? std::sqrt(restX) / dx : std::tan(flat));
  const double steepest = std::atan(restY > 0 ? dy / std::sqrt(restY) : std::tan(steep));
  if (flattest > steepest) return std::nullopt;
  return Handles{length, std::tan(flattest + steepness * (steepest - flattest))};
}

}  // namespace

int CCalvoraCurve::Init(const CCalibrationCurveParams& params) {
  baseCurve_ = nullptr;
  highlightSegment_.reset();
  shadowSegment_.reset();
  highlightEnd_ = 0;
  shadowStart_ = 1;
  if (const int error = params_.Assign(params)) return error;
  if (params_.IsLinear()) return 0;

  const BaseCurve& base = CalvoraLib_Calibration::BaseCurveOf(params_.GetLetter(), params_.GetNumber());
  const auto& [keep0, highlight, keep100, shadow] = params_.GetFlexible();
  const ValueRange<double> slopes = Slopes();
  const bool hasHighlight =
      params_.GetMinimum() > 0 || keep0 > 0 || highlight > 0 || !slopes.Holds(base.GetSlope(0));
  const bool hasShadow = params_.GetMaximum() < 1 || shadow > 0 || !slopes.Holds(base.GetSlope(1));
  if (hasHighlight) highlightEnd_ = FindJunction(CurveEnd::highlight, base);
  if (hasShadow) shadowStart_ = FindJunction(CurveEnd::shadow, base);
  if (highlightEnd_ > shadowStart_) {
    highlightEnd_ = std::min(highlightEnd_, kLastHighlightEnd);
    shadowStart_ = std::max(shadowStart_, kFirstShadowStart);
  }
  if (hasHighlight) highlightSegment_ = BuildEndSegment(CurveEnd::highlight, base, highlightEnd_);
  if (hasShadow) shadowSegment_ = BuildEndSegment(CurveEnd::shadow, base, shadowStart_);
  if ((hasHighlight && !highlightSegment_) || (hasShadow && !shadowSegment_)) return kNoEndSegment;
  baseCurve_ = &base;
  return 0;
}

double CCalvoraCurve::GetY(double x) const {
  if (!baseCurve_) return x;
  const FlexibleValues& flexible = params_.GetFlexible();
  if (x <= flexible.keep0) return 0;
  if (x >= 1) return flexible.keep100 > 0 ? 1 : params_.GetMaximum();
  if (highlightSegment_ && x < highlightEnd_) return highlightSegment_->GetBezierY(x);
  if (shadowSegment_ && x > shadowStart_) return shadowSegment_->GetBezierY(x);
  return baseCurve_->GetValue(x);
}

double CCalvoraCurve::GetX(double y) const {
  constexpr double kExact = 0.0001;
  constexpr int kMostSteps = 200;  // where the curve jumps over y, no input comes near enough
  if (!baseCurve_) return y;
  if (y <= params_.GetMinimum()) return params_.GetFlexible().keep0;
  if (y >= params_.GetMaximum()) return 1;

  double x = y, step = 0.05, difference = GetY(x) - y;
  for (int steps = 0; steps < kMostSteps && std::abs(difference) > kExact; ++steps) {
    x += difference > 0 ? -step : step;
    if (x <= 0 || x >= 1) step /= 2;
    x = std::clamp(x, 0.0, 1.0);
    const double next = GetY(x) - y;
    if (next * difference < 0) step /= 2;
    difference = next;
  }
  return x;
}

ValueRange<double> CCalvoraCurve::Slopes() const {
  return {std::tan(params_.GetFlatAngle()), std::tan(params_.GetSteepAngle())};
}

// Goes inwards until the curve can rise from its end to there, and further when the shape or a high minimum
// (a low maximum) asks for it.
double CCalvoraCurve::FindJunction(CurveEnd side, const BaseCurve& base) const {
  constexpr double kStep = 0.005, kDepthPerLimit = 8;
  const bool highlight = side == CurveEnd::highlight;
  const double first = highlight ? 0.24 : 0.76, last = highlight ? kLastHighlightEnd : kFirstShadowStart;
  const End end = EndOf(params_, side);
  const double leastSlope = std::tan(2 * params_.GetFlatAngle());
  const auto slopeFromEnd = [&](double x) { return (base.GetValue(x) - end.point.y) / (x - end.corner); };
  const auto isBefore = [&](double x) { return end.inward * (last - x) > 0; };
  double x = first;
  while (isBefore(x) && leastSlope > slopeFromEnd(x)) x += end.inward * kStep;
  if (!isBefore(x)) return last;

  const double factor = ShapeJunctionFactor(end.shape);
  if (factor >= 0) return x + (last - x) * factor;
  const double byLimit = end.corner + kDepthPerLimit * (end.point.y - end.corner);
  return std::clamp(byLimit, std::min(x, last), std::max(x, last));
}

std::optional<CBezierCurve> CCalvoraCurve::BuildEndSegment(CurveEnd side, const BaseCurve& base,
                                                           double junction) const {
  const End end = EndOf(params_, side);
  const ValueRange<double> slopes = Slopes();
  const Tangent joint{junction, base.GetValue(junction), base.GetSlope(junction)};
  if (const auto handles = FindHandles(params_, end, joint)) {
    const Tangent outer{end.point.x, end.point.y, handles->endSlope};
    const CurvePoint fromEnd = Along(outer, end.inward * handles->length);
    const CurvePoint fromJoint = Along(joint, -end.inward * handles->length);
    // With the lowest slope of a shape code the handles end one above the other, and rounding decides which
    // course the shadows take. Names that people have stored stand for what it has decided: so the order of
    // operations up to here is part of their meaning.
    double slope = slopes.high;
    if (end.inward * (fromJoint.x - fromEnd.x) > 0) {
      slope = (fromJoint.y - fromEnd.y) / (fromJoint.x - fromEnd.x);
      if (side == CurveEnd::highlight) slope = std::min(slope, slopes.high);
    }
    const Tangent middle{fromEnd.x, fromEnd.y, slope};
    const bool highlight = side == CurveEnd::highlight;
    if (auto cubic = highlight ? CBezierCurve::MakeCubic(outer, joint, middle)
                               : CBezierCurve::MakeCubic(joint, outer, middle))
      return cubic;
  }
  return CBezierCurve::MakeQuadric(side, slopes, end.point, joint);
}
