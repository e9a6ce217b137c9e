#include "platform/numeric/geometry.h"

#include <Eigen/Dense>
#include <cmath>

namespace {

using Vector = Eigen::Vector3d;

Vector From(PointIn point) { return {point[0], point[1], point[2]}; }

std::array<double, 3> ToArray(const Vector& v) { return {v.x(), v.y(), v.z()}; }

// The t of the meeting point. Rounding doesn't let a line slip through between two triangles.
std::optional<double> Meet(const Triangle& triangle, const Vector& start, const Vector& direction) {
  constexpr double kParallel = 1e-12, kEdge = 1e-9;
  const Vector corner = From(triangle[0]), ab = From(triangle[1]) - corner, ac = From(triangle[2]) - corner;
  const Vector normal = ab.cross(ac);
  const double slope = normal.dot(direction);
  const bool flat = normal.norm() <= kParallel * ab.norm() * ac.norm();
  if (flat || std::abs(slope) <= kParallel * normal.norm() * direction.norm()) return std::nullopt;

  const Vector across = (start - corner).cross(direction);
  const double b = -ac.dot(across) / slope, c = ab.dot(across) / slope;
  if (!(b >= -kEdge && c >= -kEdge && b + c <= 1 + kEdge)) return std::nullopt;
  return normal.dot(corner - start) / slope;
}

}  // namespace

// By the region of the plane in which the point's foot lies: a corner's, an edge's or the triangle's own. A
// triangle without area has no region of its own.
std::array<double, 3> ClosestOnTriangle(PointIn point, const Triangle& triangle,
                                        std::span<double, 3> weights) {
  constexpr double kFlat = 1e-12;
  const Vector p = From(point), a = From(triangle[0]), b = From(triangle[1]), c = From(triangle[2]);
  const Vector ab = b - a, ac = c - a;
  const double abFromA = ab.dot(p - a), acFromA = ac.dot(p - a);
  const double abFromB = ab.dot(p - b), acFromB = ac.dot(p - b);
  const double abFromC = ab.dot(p - c), acFromC = ac.dot(p - c);
  const double areaA = abFromB * acFromC - abFromC * acFromB;
  const double areaB = abFromC * acFromA - abFromA * acFromC;
  const double areaC = abFromA * acFromB - abFromB * acFromA;
  const double bcFromB = acFromB - abFromB, cbFromC = abFromC - acFromC;
  const double flat = kFlat * ab.squaredNorm() * ac.squaredNorm();

  const auto at = [&](double onB, double onC) {
    weights[0] = 1 - onB - onC, weights[1] = onB, weights[2] = onC;
    return ToArray(a + onB * ab + onC * ac);
  };
  if (abFromA <= 0 && acFromA <= 0) return at(0, 0);
  if (abFromB >= 0 && bcFromB <= 0) return at(1, 0);
  if (acFromC >= 0 && cbFromC <= 0) return at(0, 1);
  if (areaC <= flat && abFromA > 0 && abFromB < 0) return at(abFromA / (abFromA - abFromB), 0);
  if (areaB <= flat && acFromA > 0 && acFromC < 0) return at(0, acFromA / (acFromA - acFromC));
  if (areaA <= flat && bcFromB > 0 && cbFromC > 0) {
    const double onC = bcFromB / (bcFromB + cbFromC);
    return at(1 - onC, onC);
  }
  const double area = areaA + areaB + areaC;
  return at(areaB / area, areaC / area);
}

std::optional<LineHit> proj_on_triangle_parline(const Triangle& triangle, PointIn start, PointIn direction) {
  const Vector from = From(start), along = From(direction);
  const auto t = Meet(triangle, from, along);
  if (!t) return std::nullopt;
  return LineHit{ToArray(from + *t * along), std::abs(*t)};
}

void tetra_volume_add_plane(TetraVol::TTetraVolume& volume, PointIn a, PointIn b, PointIn c) {
  volume.triangles.push_back({ToArray(From(a)), ToArray(From(b)), ToArray(From(c))});
}

std::optional<std::array<double, 3>> tetra_volume_line_intersect(const TetraVol::TTetraVolume& volume,
                                                                 PointIn from, PointIn to) {
  const Vector start = From(from), way = From(to) - start;
  std::optional<double> farthest;
  for (const Triangle& triangle : volume.triangles) {
    const auto t = Meet(triangle, start, way);
    if (t && *t >= 0 && *t <= 1 && t > farthest) farthest = t;
  }
  if (!farthest) return std::nullopt;
  return ToArray(start + *farthest * way);
}

double vect_distance(const double* a, const double* b, std::size_t n) {
  return std::sqrt(vect_square_distance(a, b, n));
}

double vect_square_distance(const double* a, const double* b, std::size_t n) {
  double sum = 0;
  for (std::size_t i = 0; i < n; ++i) sum += (a[i] - b[i]) * (a[i] - b[i]);
  return sum;
}
