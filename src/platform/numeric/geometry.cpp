/*
 * Finds the nearest point of a triangle in space, and distances between points of any dimension.
 * ClosestOnTriangle tests corners first, then edges, then takes the inside, and each case relies
 * on the earlier ones having failed. All its cases end in one helper, which sets the weights and
 * builds the point from them.
 */
#include "platform/numeric/geometry.h"

#include <Eigen/Dense>
#include <cmath>

namespace {

using Vector = Eigen::Vector3d;

Vector From(PointIn point) { return {point[0], point[1], point[2]}; }

std::array<double, 3> ToArray(const Vector& v) { return {v.x(), v.y(), v.z()}; }

}  // namespace

// By the region of the plane in which the point's foot lies: a corner's, an edge's or the triangle's own. A
// triangle without area has no region of its own.
std::array<double, 3> ClosestOnTriangle(PointIn point, const Triangle& triangle,
                                        std::span<double, 3> weights) {
  // Relative to the sides, so that the same shape counts as flat at any size.
  constexpr double kFlat = 1e-12;
  const Vector p = From(point), a = From(triangle[0]), b = From(triangle[1]), c = From(triangle[2]);
  const Vector ab = b - a, ac = c - a;
  const double abFromA = ab.dot(p - a), acFromA = ac.dot(p - a);
  const double abFromB = ab.dot(p - b), acFromB = ac.dot(p - b);
  const double abFromC = ab.dot(p - c), acFromC = ac.dot(p - c);
  // Each of these is in proportion to its corner's weight at the foot, and negative when the foot
  // lies beyond the opposite edge.
  const double areaA = abFromB * acFromC - abFromC * acFromB;
  const double areaB = abFromC * acFromA - abFromA * acFromC;
  const double areaC = abFromA * acFromB - abFromB * acFromA;
  // Products with the edge bc, which is ac - ab, from either end.
  const double bcFromB = acFromB - abFromB, cbFromC = abFromC - acFromC;
  const double flat = kFlat * ab.squaredNorm() * ac.squaredNorm();

  const auto at = [&](double onB, double onC) {
    weights[0] = 1 - onB - onC, weights[1] = onB, weights[2] = onC;
    return ToArray(a + onB * ab + onC * ac);
  };
  // A triangle shrunk to one point ends here too, as all products are 0.
  if (abFromA <= 0 && acFromA <= 0) return at(0, 0);
  if (abFromB >= 0 && bcFromB <= 0) return at(1, 0);
  if (acFromC >= 0 && cbFromC <= 0) return at(0, 1);
  // The strict signs keep the divisor above 0. With 3 from a and -1 from b, the foot lies 3 / 4 of
  // the way to b.
  if (areaC <= flat && abFromA > 0 && abFromB < 0) return at(abFromA / (abFromA - abFromB), 0);
  if (areaB <= flat && acFromA > 0 && acFromC < 0) return at(0, acFromA / (acFromA - acFromC));
  if (areaA <= flat && bcFromB > 0 && cbFromC > 0) {
    const double onC = bcFromB / (bcFromB + cbFromC);
    return at(1 - onC, onC);
  }
  const double area = areaA + areaB + areaC;
  return at(areaB / area, areaC / area);
}

double Distance(PointIn a, PointIn b) { return vect_distance(a.data(), b.data(), a.size()); }

double vect_distance(const double* a, const double* b, std::size_t n) {
  return std::sqrt(vect_square_distance(a, b, n));
}

double vect_square_distance(const double* a, const double* b, std::size_t n) {
  double sum = 0;
  for (std::size_t i = 0; i < n; ++i) sum += (a[i] - b[i]) * (a[i] - b[i]);
  return sum;
}
