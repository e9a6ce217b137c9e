/*
 * Builds the surface of a cube with a side of 80 in Lab and checks LabSurface against results that
 * are easy to calculate for a cube. Points of a regular grid go into a TClusterGroup, whose
 * surface triangles then join the same colours in a LabSurface. One test looks for the place where
 * a line first meets the surface, the other for the nearest colour on it.
 */
#include "platform/numeric/lab_surface.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>

#include "platform/numeric/cluster_group.h"

namespace {

constexpr int kLevels = 9;
constexpr double kSide = 80;

// Around a cube, with all the cells that a grid has there.
LabSurface SurfaceOfCube() {
  auto group = TClusterGroup::Create(3, 0, 100, 0.25, -500, 500, 0.25, -200, 200, 0.25, 0);
  std::vector<float> labs;
  for (int point = 0; point < kLevels * kLevels * kLevels; ++point) {
    // The point number is read as three digits to base 9: point 100 is 1, 2, 1, which gives the
    // Lab colour 10, 20, 10.
    std::array<double, 3> place{point % kLevels / (kLevels - 1.0),
                                point / kLevels % kLevels / (kLevels - 1.0),
                                point / kLevels / kLevels / (kLevels - 1.0)},
        lab;
    // Colours are listed in the order in which the group gets its points, so that a point number
    // means the same in both.
    for (int axis = 0; axis < 3; ++axis) labs.push_back(float(lab[axis] = kSide * place[axis]));
    group->AddPoint(place, lab);
  }
  group->UpdateForAddedPoints();
  const auto triangles = group->GetSurface();
  return {labs, 3, {triangles.begin(), triangles.end()}};
}

// Where a way enters the cube, by its sides.
double EntersCube(const LabSurface::Colour& from, const LabSurface::Colour& to) {
  double enters = 0, leaves = 1;
  for (int axis = 0; axis < 3; ++axis) {
    const double way = to[axis] - from[axis];
    // On each axis the way passes one side going in and the other going out. It is inside from the
    // last entry to the first exit, as shares of the way: from 160 to 40 it enters at (80 - 160) /
    // -120, about 0.67.
    enters = std::max(enters, ((way > 0 ? 0 : kSide) - from[axis]) / way);
    leaves = std::min(leaves, ((way > 0 ? kSide : 0) - from[axis]) / way);
  }
  return enters <= leaves ? enters : std::numeric_limits<double>::infinity();
}

}  // namespace

TEST(LabSurface, WaysEndWhereTheyComeToItFirst) {
  const LabSurface surface = SurfaceOfCube();
  std::mt19937 random(5);
  std::uniform_real_distribution<float> outside(kSide + 1, 3 * kSide), anywhere(-kSide, 2 * kSide);
  int found = 0, missed = 0;
  for (int i = 0; i < 500; ++i) {
    // The second coordinate is above 80, so every way starts outside the cube.
    const LabSurface::Colour from{anywhere(random), outside(random), anywhere(random)},
        to{anywhere(random), anywhere(random), anywhere(random)};
    const double expected = EntersCube(from, to);
    const auto place = surface.FindFirst(from, to);
    ASSERT_EQ(place.has_value(), std::isfinite(expected)) << i;
    ++(place ? found : missed);
    EXPECT_NEAR(place.value_or(0), place ? expected : 0, 1e-4) << i;
  }
  // Both outcomes must be frequent, or the test would say little about one of them.
  EXPECT_GT(std::min(found, missed), 50);
}

TEST(LabSurface, TellsTheNearestColourAndItsMixture) {
  const LabSurface surface = SurfaceOfCube();
  // The distance in here is the limit to beat. Starting from infinity accepts any colour; the
  // second search starts from 449 and must find nothing nearer.
  LabSurface::Found found{std::numeric_limits<float>::infinity()};
  ASSERT_TRUE(surface.FindNearest({100, 33, -7}, nullptr, found));
  EXPECT_NEAR(found.squareDistance, 20 * 20 + 7 * 7, 1e-3);
  EXPECT_NEAR(found.lab[0], kSide, 1e-4);
  EXPECT_NEAR(found.lab[1], 33, 1e-4);
  EXPECT_NEAR(found.lab[2], 0, 1e-4);
  EXPECT_FALSE(surface.FindNearest({100, 33, -7}, nullptr, found)) << "nothing is nearer";
}
