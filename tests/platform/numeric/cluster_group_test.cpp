/*
 * Tests TClusterGroup as the inverse of a map from device values to Lab. Samples enter by AddPoint
 * and count only after UpdateForAddedPoints; then a colour can be looked up freely, on a plane, or
 * within a distance. The result is 0 for a colour that is reached and otherwise minus the distance
 * to the nearest one, together with the device values for it. The tests send these through the map
 * again, or compare the distance with a search over all faces of the sampled solid.
 */
#include "platform/numeric/cluster_group.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <limits>
#include <random>
#include <thread>
#include <vector>

#include "platform/numeric/every_target.h"
#include "platform/numeric/geometry.h"
#include "support/press.h"

namespace {

using Point = std::array<double, 3>;
using Map = std::function<Point(const Point&)>;

constexpr double kNone = std::numeric_limits<double>::quiet_NaN();

std::unique_ptr<TClusterGroup> EmptyGroup(int parameters, double step = 0.25) {
  return TClusterGroup::Create(parameters, 0, 100, step, -500, 500, step, -200, 200, step, 6000);
}

// The first value runs fastest, and this regular order is what the shuffled copies in the tests
// take away. At least 2 levels are needed, as the step is 1 / (levels - 1); 17 levels give 4913
// points.
std::vector<Point> Grid(int levels) {
  std::vector<Point> points;
  for (int k = 0; k < levels; ++k)
    for (int j = 0; j < levels; ++j)
      for (int i = 0; i < levels; ++i)
        points.push_back({i / (levels - 1.0), j / (levels - 1.0), k / (levels - 1.0)});
  return points;
}

// Feeds the samples in the order given and finishes the group, which would not answer without the
// update.
std::unique_ptr<TClusterGroup> Sampled(const Map& map, const std::vector<Point>& points) {
  auto group = EmptyGroup(3);
  for (const Point& point : points) EXPECT_TRUE(group->AddPoint(point, map(point)));
  group->UpdateForAddedPoints();
  return group;
}

Point Printed(const Point& device) {
  static const Press press("cmy");
  return press.Lab(device);
}

// Turns back in the middle of the second value.
Point Folded(const Point& p) {
  // The second term is the same for 0.2 and 0.8, namely 19.2, and has its peak of 30 at 0.5. The
  // last term moves the two halves apart, by -4 and -16, so that they do not cover each other
  // exactly.
  return {20 + 60 * p[0], 120 * p[1] * (1 - p[1]) + 10 * p[2], 80 * p[2] - 40 - 20 * p[1]};
}

// A box from (0, -50, -50) to (100, 50, 50).
Point Straight(const Point& p) { return {100 * p[0], 100 * p[1] - 50, 100 * p[2] - 50}; }

std::vector<Point> Random(int count, const Point& low, const Point& high) {
  std::mt19937 random(3);
  std::vector<Point> points(count);
  for (Point& point : points)
    for (int i = 0; i < 3; ++i) point[i] = std::uniform_real_distribution(low[i], high[i])(random);
  return points;
}

// Every face of every tetrahedron: along each way from corner to corner of a cell.
std::vector<Triangle> AllFaces(const Map& map, int levels) {
  std::vector<Triangle> faces;
  for (const Point& start : Grid(levels)) {
    // Points on an upper side have no cell beyond them. The comparison is exact, because the last
    // level is a number divided by itself.
    if (std::ranges::max(start) == 1) continue;
    std::array<int, 3> order = {0, 1, 2};
    // Each of the six orders of the axes gives one tetrahedron of the cell. With the order 1, 0, 2
    // and a step s its corners are (0, 0, 0), (0, s, 0), (s, s, 0) and (s, s, s) from the start.
    do {
      std::array<Point, 4> corners = {start, start, start, start};
      for (int corner = 1; corner < 4; ++corner)
        for (int i = 0; i < corner; ++i) corners[corner][order[i]] += 1.0 / (levels - 1);
      // Leaves out one corner at a time and takes the three that follow it. Inner faces are kept
      // too, since a map that folds back can have its border there.
      for (int left = 0; left < 4; ++left) {
        Triangle face;
        for (int i = 0; i < 3; ++i) face[i] = map(corners[(left + 1 + i) % 4]);
        faces.push_back(face);
      }
    } while (std::ranges::next_permutation(order).found);
  }
  return faces;
}

}  // namespace

TEST(ClusterGroup, FindsTheDeviceValuesOfPrintableColours) {
  const auto grid = Sampled(Printed, Grid(17));
  auto shuffled = Grid(17);
  std::ranges::shuffle(shuffled, std::mt19937(5));
  const auto scattered = Sampled(Printed, shuffled);

  int near = 0;
  const auto devices = Random(10'000, {0, 0, 0}, {1, 1, 1});
  for (const Point& device : devices) {
    const Point lab = Printed(device);
    Point found;
    // A small distance is allowed even for a colour that can be printed: between the samples the
    // solid is straight and may cut a little off a curved border.
    EXPECT_GT(*grid->InterpolateNParPenal(lab, found), -0.05);
    EXPECT_LT(vect_distance(Printed(found).data(), lab.data(), 3), 0.1);
    EXPECT_TRUE(grid->IsInside(lab));
    scattered->InterpolateNParPenal(lab, found);
    near += vect_distance(Printed(found).data(), lab.data(), 3) < 0.3;
  }
  // Samples in random order form no regular cells, so the demand is weaker: 99 of 100 colours
  // within 0.3.
  EXPECT_GE(near, 9900);
}

// Beyond half of each ink nothing changes any more, so that most of the grid has no volume, or not even an
// area.
TEST(ClusterGroup, FindsColoursOfInksThatSaturate) {
  const auto map = [](const Point& p) {
    return Printed({std::max(p[0], 0.5), std::max(p[1], 0.5), std::max(p[2], 0.5)});
  };
  const auto group = Sampled(map, Grid(17));
  for (const Point& device : Random(10'000, {0, 0, 0}, {1, 1, 1})) {
    const Point lab = map(device);
    Point found;
    EXPECT_GT(*group->InterpolateNParPenal(lab, found), -0.05);
    // Only colours can be compared. Device values up to 0.5 all print the same, so another set
    // than the original is just as right.
    EXPECT_LT(vect_distance(map(found).data(), lab.data(), 3), 0.1);
  }
}

TEST(ClusterGroup, FindsTheNearestColourOfAll) {
  constexpr int kLevels = 7;
  struct {
    const char* what;
    Map map;
  } cases[] = {{"a press", Printed}, {"a map that folds back", Folded}};
  for (const auto& [what, map] : cases) {
    const auto group = Sampled(map, Grid(kLevels));
    const auto faces = AllFaces(map, kLevels);
    OnEveryTarget([&] {
      int outside = 0;
      for (const Point& lab : Random(200, {0, -100, -100}, {100, 100, 100})) {
        Point found, weights;
        const double distance = -*group->InterpolateNParPenal(lab, found);
        // The tolerance is wide because found is exact only for the straight pieces between 7
        // levels, while map follows the curve.
        EXPECT_NEAR(vect_distance(map(found).data(), lab.data(), 3), distance, 2) << what;
        if (distance == 0) continue;
        ++outside;
        // The plain search over every face gives the true distance, which the group has to match
        // far more closely than the colour above.
        double nearest = 1e9;
        for (const Triangle& face : faces)
          nearest =
              std::min(nearest, vect_distance(ClosestOnTriangle(lab, face, weights).data(), lab.data(), 3));
        EXPECT_NEAR(distance, nearest, 1e-4) << what;
        // A colour still counts as inside up to 0.25 away, the step with which the group was made.
        EXPECT_EQ(group->IsInside(lab), distance <= 0.25) << what;
      }
      // Makes sure that enough of the 200 colours lay outside, as the others skip the checks
      // above.
      EXPECT_GT(outside, 100) << what;
    });
  }
}

TEST(ClusterGroup, StaysOnAPlane) {
  const auto group = Sampled(Straight, Grid(5));
  // A plane is given by four numbers, the first three times the colour plus the last being 0. For
  // the hue of (60, 100, 30) that is -30 * 100 + 100 * 30 = 0, and the nearest colour (60, 50, 15)
  // lies on it too. Four zeros mean no plane.
  struct {
    const char* what;
    Point lab;
    std::array<double, 4> plane;
    Point nearest;
  } cases[] = {
      {"inside", {30, 10, 20}, {1, 0, 0, -30}, {30, 10, 20}},
      {"no plane", {120, 80, 20}, {0, 0, 0, 0}, {100, 50, 20}},
      {"the same lightness", {60, 80, -70}, {1, 0, 0, -60}, {60, 50, -50}},
      {"the same hue", {60, 100, 30}, {0, -30, 100, 0}, {60, 50, 15}},
      {"the same hue, above white", {120, 100, 30}, {0, -30, 100, 0}, {100, 50, 15}},
      {"a plane that misses", {130, 80, 20}, {1, 0, 0, -130}, {100, 50, 20}},
      {"a side of the box", {100, 70, 20}, {1, 0, 0, -100}, {100, 50, 20}},
  };
  OnEveryTarget([&] {
    for (const auto& [what, lab, plane, nearest] : cases) {
      Point found;
      const double distance = vect_distance(lab.data(), nearest.data(), 3);
      EXPECT_NEAR(*group->InterpolatePar(lab, plane, found), -distance, 1e-4) << what;
      EXPECT_LT(vect_distance(Straight(found).data(), nearest.data(), 3), 1e-3) << what;

      // At a lightness of 130 the plane does not touch the box. InterpolatePar then answers as if
      // there were no plane, but InterpolateWithin finds nothing, however far it may go.
      const bool misses = plane[3] == -130;
      EXPECT_EQ(group->InterpolateWithin(lab, plane, distance + 1, found).has_value(), !misses) << what;
      // Half the distance is too little unless the distance is 0. In that case the limit is 0 as
      // well and must still be accepted.
      EXPECT_EQ(group->InterpolateWithin(lab, plane, distance / 2, found).has_value(), distance == 0) << what;
    }
  });
}

TEST(ClusterGroup, AnswersFromFewOrFlatSamples) {
  const auto line = [](double t) { return Point{100 * t, 0, 0}; };
  // The distances are written as the group returns them, so 3 and 4 beside the only sample make
  // -5. For one ink, a lightness of 70 is halfway between 40 at 0.5 and 100 at 1, which gives
  // 0.75. An ink with the same value in all samples must come back with that value.
  struct {
    const char* what;
    std::vector<std::pair<std::vector<double>, Point>> samples;
    Point lab;
    std::vector<double> nearest;
    double distance;
  } cases[] = {
      {"one sample", {{{0.3, 0.4}, {50, 0, 0}}}, {50, 3, 4}, {0.3, 0.4}, -5},
      {"all samples alike",
       {{{0.3}, {50, 0, 0}}, {{0.3}, {50, 0, 0}}, {{0.3}, {50, 0, 0}}},
       {50, 3, 4},
       {0.3},
       -5},
      {"one ink", {{{0}, line(0)}, {{0.5}, line(0.4)}, {{1}, line(1)}}, {70, 3, 0}, {0.75}, -3},
      {"two inks, and one that stays",
       {{{0, 0, 1}, {0, 0, 0}},
        {{1, 0, 1}, {0, 100, 0}},
        {{0, 1, 1}, {100, 0, 0}},
        {{1, 1, 1}, {100, 100, 0}}},
       {75, 50, -10},
       {0.5, 0.75, 1},
       -10},
      // Both values have a regular order of their own, but together they are no grid.
      {"values that run together",
       {{{0, 0}, line(0)},
        {{1, 0}, line(0.2)},
        {{2, 1}, line(0.6)},
        {{3, 1}, line(1)},
        {{0, 0}, line(0)},
        {{1, 0}, line(0.2)},
        {{2, 1}, line(0.6)},
        {{3, 1}, line(1)}},
       {100, 0, 0},
       {3, 1},
       0},
  };
  for (const auto& [what, samples, lab, nearest, distance] : cases) {
    const auto group = EmptyGroup(nearest.size());
    for (const auto& [parameters, colour] : samples) ASSERT_TRUE(group->AddPoint(parameters, colour)) << what;
    group->UpdateForAddedPoints();
    std::vector<double> found(nearest.size());
    EXPECT_NEAR(*group->InterpolateNParPenal(lab, found), distance, 1e-4) << what;
    for (std::size_t i = 0; i < found.size(); ++i) EXPECT_NEAR(found[i], nearest[i], 1e-4) << what;
    EXPECT_EQ(group->IsInside(lab), distance == 0) << what;
  }
}

TEST(ClusterGroup, HasNoAnswerWithoutSamplesOrForWhatIsNoColour) {
  // Create gives no group for 0 parameters or for 33.
  EXPECT_FALSE(EmptyGroup(0));
  EXPECT_FALSE(EmptyGroup(33));

  const auto group = EmptyGroup(1);
  const Point grey = {50, 0, 0};
  double found;
  const auto answers = [&](const Point& lab) {
    return group->InterpolateNParPenal(lab, {&found, 1}).has_value();
  };
  EXPECT_FALSE(group->AddPoint(std::array{kNone}, grey));
  EXPECT_FALSE(group->AddPoint(std::array{0.5}, Point{50, kNone, 0}));
  // Both samples were refused, so even after the update there is nothing to answer from.
  group->UpdateForAddedPoints();
  EXPECT_FALSE(answers(grey));

  EXPECT_TRUE(group->AddPoint(std::array{0.5}, grey));
  EXPECT_FALSE(answers(grey)) << "not yet finished";
  group->UpdateForAddedPoints();
  EXPECT_TRUE(answers(grey));
  // The last value is finite, but so far from any colour that it is turned down like the others.
  for (double bad : {kNone, std::numeric_limits<double>::infinity(), 1e30}) {
    EXPECT_FALSE(answers({50, bad, 0}));
    EXPECT_FALSE(group->IsInside(Point{50, bad, 0}));
  }
}

TEST(ClusterGroup, GivesManyThreadsTheSameAnswers) {
  auto points = Grid(9);
  const auto grid = Sampled(Printed, points);
  std::ranges::shuffle(points, std::mt19937(5));
  const auto scattered = Sampled(Printed, points);
  const auto colours = Random(500, {0, -100, -100}, {100, 100, 100});
  const auto answers = [&] {
    std::vector<double> all;
    for (const Point& lab : colours) {
      for (const auto* group : {grid.get(), scattered.get()}) {
        Point found;
        // The plane holds the lightness axis and the colour itself, so the search keeps to one
        // hue.
        all.push_back(*group->InterpolatePar(lab, std::array{0.0, -lab[2], lab[1], 0.0}, found));
        all.insert(all.end(), found.begin(), found.end());
      }
    }
    return all;
  };
  const auto expected = answers();
  std::array<std::vector<double>, 8> results;
  {
    // The threads join when this vector goes out of scope at the end of the block, before the
    // results are compared.
    std::vector<std::jthread> threads;
    for (auto& result : results) threads.emplace_back([&] { result = answers(); });
  }
  for (const auto& result : results) EXPECT_EQ(result, expected);
}
