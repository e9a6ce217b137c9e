/*
 * Checks ClosestOnTriangle, which returns the point of a triangle nearest to another point and
 * writes the shares of the corners that mix it. One test goes through face, corners and edges; the
 * other takes triangles shrunk to a line or a point and leaves the shares unchecked.
 */
#include "platform/numeric/geometry.h"

#include <gmock/gmock.h>

#include <random>

namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using Point = std::array<double, 3>;

auto Near(const Point& p) {
  return ElementsAre(DoubleNear(p[0], 1e-9), DoubleNear(p[1], 1e-9), DoubleNear(p[2], 1e-9));
}

constexpr Triangle kTriangle{{{0, 0, 1}, {4, 0, 1}, {0, 4, 1}}};

}  // namespace

TEST(Geometry, FindsTheNearestPointOfATriangle) {
  struct {
    const char* where;
    // Weights follow the corners a, b, c: beside bc, 0.25 * (4, 0, 1) + 0.75 * (0, 4, 1) is (1, 3,
    // 1).
    Point point, nearest, weights;
  } cases[] = {
      {"above", {1, 1, 5}, {1, 1, 1}, {0.5, 0.25, 0.25}},
      {"beyond corner a", {-1, -2, 0}, {0, 0, 1}, {1, 0, 0}},
      {"beyond corner b", {9, -1, 0}, {4, 0, 1}, {0, 1, 0}},
      {"beyond corner c", {-1, 9, 0}, {0, 4, 1}, {0, 0, 1}},
      {"beside ab", {1, -3, 2}, {1, 0, 1}, {0.75, 0.25, 0}},
      {"beside ac", {-3, 3, 2}, {0, 3, 1}, {0.25, 0, 0.75}},
      {"beside bc", {4, 6, 1}, {1, 3, 1}, {0, 0.25, 0.75}},
  };
  for (const auto& [where, point, nearest, weights] : cases) {
    Point shares;
    EXPECT_THAT(ClosestOnTriangle(point, kTriangle, shares), Near(nearest)) << where;
    EXPECT_THAT(shares, Near(weights)) << where;
  }
}

TEST(Geometry, FindsTheNearestPointOfTrianglesWithoutArea) {
  const Point a{0, 0, 0}, b{3, 0, 0}, c{9, 0, 0}, beside{6, 2, 0};
  struct {
    // Where the corners span x = 6, the order they come in must not matter. With a, a, b the line
    // ends at x = 3, so b is nearest.
    Triangle triangle;
    Point nearest;
  } cases[] = {{{a, b, c}, {6, 0, 0}}, {{c, a, b}, {6, 0, 0}}, {{b, c, a}, {6, 0, 0}}, {{a, a, c}, {6, 0, 0}},
               {{a, c, a}, {6, 0, 0}}, {{c, a, a}, {6, 0, 0}}, {{a, a, a}, a},         {{a, a, b}, b}};
  for (const auto& [triangle, nearest] : cases) {
    Point weights;
    EXPECT_THAT(ClosestOnTriangle(beside, triangle, weights), Near(nearest));
  }
}
