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

// The surface of the cube from 0 to 1.
TetraVol::TTetraVolume Cube() {
  TetraVol::TTetraVolume cube;
  for (int axis = 0; axis < 3; ++axis) {
    for (double side : {0.0, 1.0}) {
      const auto corner = [&](double u, double v) {
        Point p;
        p[axis] = side, p[(axis + 1) % 3] = u, p[(axis + 2) % 3] = v;
        return p;
      };
      tetra_volume_add_plane(cube, corner(0, 0), corner(1, 0), corner(1, 1));
      tetra_volume_add_plane(cube, corner(0, 0), corner(0, 1), corner(1, 1));
    }
  }
  return cube;
}

}  // namespace

TEST(Geometry, FindsTheNearestPointOfATriangle) {
  struct {
    const char* where;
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
    Triangle triangle;
    Point nearest;
  } cases[] = {{{a, b, c}, {6, 0, 0}}, {{c, a, b}, {6, 0, 0}}, {{b, c, a}, {6, 0, 0}}, {{a, a, c}, {6, 0, 0}},
               {{a, c, a}, {6, 0, 0}}, {{c, a, a}, {6, 0, 0}}, {{a, a, a}, a},         {{a, a, b}, b}};
  for (const auto& [triangle, nearest] : cases) {
    Point weights;
    EXPECT_THAT(ClosestOnTriangle(beside, triangle, weights), Near(nearest));
  }
}

TEST(Geometry, MeetsATriangleWithAnEndlessLine) {
  const Point up{0, 0, 2}, level{1, 0, 0};
  struct {
    const char* where;
    Triangle triangle;
    Point start, direction;
    std::optional<double> parameter;
  } cases[] = {
      {"ahead", kTriangle, {1, 1, 0}, up, 0.5},
      {"behind", kTriangle, {1, 1, 5}, up, 2},
      {"an edge", kTriangle, {2, 2, 0}, up, 0.5},
      {"a corner", kTriangle, {4, 0, 0}, up, 0.5},
      {"past it", kTriangle, {3, 3, 0}, up, {}},
      {"along its plane", kTriangle, {-1, 1, 1}, level, {}},
      {"no area", {{{0, 0, 1}, {1, 1, 1}, {2, 2, 1}}}, {1, 1, 0}, up, {}},
  };
  for (const auto& [where, triangle, start, direction, parameter] : cases) {
    const auto hit = proj_on_triangle_parline(triangle, start, direction);
    ASSERT_EQ(hit.has_value(), parameter.has_value()) << where;
    if (!hit) continue;
    EXPECT_DOUBLE_EQ(hit->parameter, *parameter) << where;
    EXPECT_THAT(hit->point, Near({start[0], start[1], 1})) << where;
  }
}

TEST(Geometry, LeavesAVolumeAtItsFarthestCrossing) {
  const auto cube = Cube();
  EXPECT_THAT(*tetra_volume_line_intersect(cube, Point{0.5, 0.5, 0.5}, Point{0.5, 0.5, 9}),
              Near({0.5, 0.5, 1}));
  EXPECT_THAT(*tetra_volume_line_intersect(cube, Point{0.5, 0.5, -1}, Point{0.5, 0.5, 9}),
              Near({0.5, 0.5, 1}));
  EXPECT_FALSE(tetra_volume_line_intersect(cube, Point{0.4, 0.5, 0.5}, Point{0.5, 0.5, 0.9}))
      << "ends inside";
  EXPECT_FALSE(tetra_volume_line_intersect(cube, Point{2, 2, 2}, Point{3, 3, 3}));

  std::mt19937 random(1);
  std::uniform_real_distribution inside(0.1, 0.9), anywhere(-1.0, 1.0);
  for (int i = 0; i < 10'000; ++i) {
    const Point from{inside(random), inside(random), inside(random)};
    Point to;
    for (int j = 0; j < 3; ++j) to[j] = from[j] + 1000 * anywhere(random);
    ASSERT_TRUE(tetra_volume_line_intersect(cube, from, to)) << "no line slips through an edge";
  }
}
