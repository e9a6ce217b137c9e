#include "inklimit/fitted_curve.h"

#include <algorithm>
#include <cmath>

namespace {

// Closer points have no slope between them.
constexpr double kLeastStep = 0.001;

// y + slope u + square u^2 + cube u^3 at u = x - start.
struct Piece {
  double start, y, slope = 0, square = 0, cube = 0;

  double At(double x) const {
    const double u = x - start;
    return y + u * (slope + u * (square + u * cube));
  }
};

bool LieTogether(const CurvePoint& a, const CurvePoint& b) { return std::abs(b.x - a.x) < kLeastStep; }

Piece LevelBetween(const CurvePoint& a, const CurvePoint& b) { return {.start = a.x, .y = (a.y + b.y) / 2}; }

enum class SlopeAt { start, end };

// The piece before the second point or behind the last but one, which has the slope there. Where it would
// turn back below 0 it gets flatter.
Piece FitEndQuadratic(const CurvePoint& a, const CurvePoint& b, double slope, SlopeAt place) {
  if (LieTogether(a, b)) return LevelBetween(a, b);
  constexpr double kLevel = 0.05, kFlat = 0.0002, kStraight = 0.0005, kFlatter = 0.8;
  constexpr int kMostTries = 10;
  if (std::abs(a.y - b.y) < kLevel && std::abs(slope) < kFlat) return {.start = a.x, .y = a.y};

  const double width = b.x - a.x, mean = (b.y - a.y) / width;
  Piece piece{};
  for (int tries = 0; tries < kMostTries; ++tries, slope *= kFlatter) {
    const bool atStart = place == SlopeAt::start;
    piece = {.start = a.x,
             .y = a.y,
             .slope = atStart ? slope : 2 * mean - slope,
             .square = (atStart ? mean - slope : slope - mean) / width};
    if (std::abs(piece.square) < kStraight) break;
    const double turn = a.x - piece.slope / (2 * piece.square);
    if (turn < a.x || turn > b.x || piece.At(turn) > 0) break;
  }
  return piece;
}

// Whether it rises and falls before u = width.
bool TurnsWithin(const Piece& piece, double width) {
  const double root = piece.square * piece.square - 3 * piece.slope * piece.cube;
  if (root <= 0) return false;
  // Of the two turns one is a quotient by the cube, which may be 0, and the other has that sum below it.
  const double sum = -(piece.square + std::copysign(std::sqrt(root), piece.square));
  const auto isWithin = [width](double u) { return u > 0 && u < width; };
  return isWithin(sum / (3 * piece.cube)) || isWithin(piece.slope / sum);
}

// With the slopes at both points. Where it would turn between them it gets a flatter start.
Piece FitInnerCubic(const CurvePoint& a, const CurvePoint& b, double slopeA, double slopeB) {
  if (LieTogether(a, b)) return LevelBetween(a, b);
  constexpr int kMostTries = 20;
  const double width = b.x - a.x, mean = (b.y - a.y) / width;
  Piece piece{};
  for (int tries = 0; tries < kMostTries; ++tries) {
    const double start = slopeA * (1 - tries / double{kMostTries});
    piece = {.start = a.x,
             .y = a.y,
             .slope = start,
             .square = (3 * mean - 2 * start - slopeB) / width,
             .cube = (start + slopeB - 2 * mean) / (width * width)};
    if (!TurnsWithin(piece, width)) break;
  }
  return piece;
}

// Of a point between two others.
double SlopeBetween(const CurvePoint& before, const CurvePoint& after) {
  return LieTogether(before, after) ? 1 : (after.y - before.y) / (after.x - before.x);
}

// One for each point but the last.
std::vector<Piece> PiecesThrough(std::span<const CurvePoint> points) {
  const std::size_t last = points.size() - 1;
  std::vector<double> slopes(points.size());
  for (std::size_t i = 1; i < last; ++i) slopes[i] = SlopeBetween(points[i - 1], points[i + 1]);

  std::vector<Piece> pieces{FitEndQuadratic(points[0], points[1], slopes[1], SlopeAt::end)};
  for (std::size_t i = 1; i + 1 < last; ++i)
    pieces.push_back(FitInnerCubic(points[i], points[i + 1], slopes[i], slopes[i + 1]));
  pieces.push_back(FitEndQuadratic(points[last - 1], points[last], slopes[last - 1], SlopeAt::start));
  return pieces;
}

}  // namespace

std::optional<std::vector<double>> FitAndSampleCurve(std::span<const CurvePoint> points, int count,
                                                     double scale) {
  if (points.size() < 3) return std::nullopt;
  const std::vector<Piece> pieces = PiecesThrough(points);
  const auto inner = points.subspan(1, points.size() - 2);
  std::vector<double> samples(count);
  for (int i = 0; i < count; ++i) {
    const double x = std::max(i / double(count - 1), points[0].x);
    const auto behind = std::ranges::upper_bound(inner, x, {}, &CurvePoint::x) - inner.begin();
    samples[i] = std::clamp(pieces[behind].At(x) * scale, 0.0, scale);
  }
  return samples;
}
