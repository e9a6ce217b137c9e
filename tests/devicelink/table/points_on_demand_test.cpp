#include "devicelink/table/points_on_demand.h"

#include <gmock/gmock.h>

#include <numeric>

#include "platform/parallel/parallel_for.h"

namespace {

using testing::ElementsAre;

TEST(PointsOnDemand, MakeThoseAroundACellThatAreMissing) {
  PointsOnDemand grid(2, 4, true);
  std::vector<std::size_t> made;
  const auto make = [&](std::size_t point) {
    made.push_back(point);
    return point != 11;
  };
  EXPECT_TRUE(grid.Complete(std::array{5u, 5u}, make));
  EXPECT_THAT(made, ElementsAre(5, 6, 10, 9));
  EXPECT_FALSE(grid.Complete(std::array{6u}, make));
  EXPECT_FALSE(grid.Complete(std::array{6u}, make)) << "what failed is tried again";
  EXPECT_THAT(made, ElementsAre(5, 6, 10, 9, 7, 11, 11));
}

TEST(PointsOnDemand, AreMadeOnceForAllThreads) {
  constexpr int kPoints = 30, kCells = kPoints - 1, kThreads = 64;
  PointsOnDemand grid(1, kPoints, true);
  std::vector<int> made(kPoints);  // threads that make a point twice, or read it before, are a data race
  std::vector<std::uint32_t> cells(kCells);
  std::iota(cells.begin(), cells.end(), 0);
  const auto ask = [&](int first, int end) {
    for (; first < end; ++first)
      if (!grid.Complete(cells, [&](std::size_t point) { return ++made[point] == 1; }) ||
          std::accumulate(made.begin(), made.end(), 0) != kPoints)
        return -1;
    return 0;
  };
  EXPECT_EQ(TQor::ParallelFor(ask, kThreads, 1), 0);
}

}  // namespace
