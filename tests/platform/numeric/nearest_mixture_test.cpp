/*
 * Compares the mixture nearest to the origin with a search over all triangles, and the farthest
 * point along a direction with a plain maximum. The search over triangles holds only while the
 * origin is outside the points, so the case inside has a test of its own.
 */
#include "platform/numeric/nearest_mixture.h"

#include <gtest/gtest.h>

#include <limits>
#include <random>

#include "platform/numeric/every_target.h"
#include "platform/numeric/geometry.h"

TEST(NearestMixture, IsTheNearestPointOfAllTrianglesBesideTheOrigin) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> anyValue(-1, 1);
  for (int run = 0; run < 300; ++run) {
    Mixture::Points points(1 + run % 9, 3);
    for (double& value : points.reshaped()) value = anyValue(random);
    // Moves x to at least 0.5, so the origin is outside and the nearest mixture lies on a
    // triangle.
    points.col(0).array() += 1.5;

    const auto at = [&](Eigen::Index i) { return std::array{points(i, 0), points(i, 1), points(i, 2)}; };
    const std::array<double, 3> origin{};
    double least = std::numeric_limits<double>::infinity();
    // Repeated indices give edges and single points too, which runs with one or two points need.
    for (Eigen::Index a = 0; a < points.rows(); ++a)
      for (Eigen::Index b = 0; b <= a; ++b)
        for (Eigen::Index c = 0; c <= b; ++c) {
          std::array<double, 3> weights;
          const auto nearest = ClosestOnTriangle(origin, {at(a), at(b), at(c)}, weights);
          least = std::min(least, vect_distance(nearest.data(), origin.data(), 3));
        }

    const Mixture mixture = Mixture::Nearest(points);
    EXPECT_NEAR(mixture.Of(points).norm(), least, 1e-5) << run;
    // Mixing ones gives the sum of the weights.
    EXPECT_NEAR(mixture.Of(Mixture::Points::Ones(points.rows(), 3))[0], 1, 1e-9) << run;
  }
}

TEST(NearestMixture, IsTheOriginBetweenThePoints) {
  const Mixture::Points points{{-1, -1, -1}, {3, 0, 0}, {0, 3, 0}, {0, 0, 3}, {2, 2, 2}};
  EXPECT_LT(Mixture::Nearest(points).Of(points).norm(), 1e-9);
}

TEST(NearestMixture, FindsTheFirstOfThePointsThatLieAsFarOnEveryTarget) {
  OnEveryTarget([] {
    std::mt19937 random(1);
    for (int count = 1; count <= 40; ++count) {
      Mixture::Points points(count, 3);
      // Values 0, 1 and 2 make ties frequent and keep the products exact.
      for (double& value : points.reshaped()) value = static_cast<double>(random() % 3);
      const Eigen::Vector3d way(1, -1, 2);
      Eigen::Index first = 0;
      const double distance = (points * way).maxCoeff(&first);
      const auto found = Mixture::FindFarthest(points, way);
      EXPECT_EQ(found.point, first) << count;
      EXPECT_EQ(found.distance, distance) << count;
    }
  });
}
