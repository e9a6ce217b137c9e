/*
 * Checks a table whose points are made once a cell asks for them: Complete() hands missing points
 * to a callback that fills their vertices, and readers hold what Read() returns while they use the
 * table. The first test fixes which points are made and in what order; the others let threads ask,
 * or read, at the same time.
 */
#include "devicelink/table/points_on_demand.h"

#include <gmock/gmock.h>

#include <array>
#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

#include "platform/parallel/parallel_for.h"

namespace {

using testing::ElementsAre;

TEST(PointsOnDemand, MakeThoseAroundACellThatAreMissing) {
  md_tetrab table(3, 1, 4);
  PointsOnDemand grid(table, 2);
  std::vector<std::size_t> made;
  const auto make = [&](std::size_t point, std::span<std::uint8_t> vertices) {
    made.push_back(point);
    std::ranges::fill(vertices, static_cast<std::uint8_t>(point));
    return point != 11;
  };
  EXPECT_TRUE(grid.Complete(std::array{5u, 5u}, make));
  // Four points lie on an axis, so cell 5 has the corners 5, 6, 5 + 4 and 5 + 4 + 1. It is named
  // twice, yet its points are made once.
  EXPECT_THAT(made, ElementsAre(5, 6, 9, 10));
  EXPECT_FALSE(grid.Complete(std::array{6u}, make));
  EXPECT_FALSE(grid.Complete(std::array{6u}, make)) << "what failed is tried again";
  // Cell 6 needs 6, 7, 10 and 11. The first try makes 7 and fails at 11; the second finds 7 in
  // place and asks for 11 alone.
  EXPECT_THAT(made, ElementsAre(5, 6, 9, 10, 7, 11, 11));
  EXPECT_THAT(std::span(table.vertices).subspan(4 * 5, 9), ElementsAre(5, 5, 5, 5, 6, 6, 6, 6, 7));
}

TEST(PointsOnDemand, AreMadeOnceForAllThreads) {
  constexpr int kPoints = 200, kThreads = 64;
  md_tetrab table(1, 1, kPoints);
  PointsOnDemand grid(table, 1);
  const auto make = [&](std::size_t point, std::span<std::uint8_t> vertices) {
    // A point that is made twice finds the first one.
    vertices[0] = static_cast<std::uint8_t>(table.vertices[point] + 1);
    return true;
  };
  const auto ask = [&](int first, int end) {
    for (; first < end; ++first)
      for (std::uint32_t cell = 0; cell < kPoints - 1; ++cell) {
        if (!grid.Complete(std::array{cell}, make)) return -1;
        std::uint8_t printed = 0;
        const auto inUse = grid.Read();
        // The largest place, 255 * 198 + 99 = 50589, still fits 16 bits.
        const std::uint16_t place = static_cast<std::uint16_t>(255 * cell + 99);
        md_tetrab_interp(table, std::array{&place}.data(), std::array{&printed}.data(), 1);
        if (printed != 1) return -1;
      }
    return 0;
  };
  EXPECT_EQ(TQor::ParallelFor(ask, kThreads, 1), 0);
}

TEST(PointsOnDemand, AreAddedWhileOthersReadAllTheTime) {
  constexpr int kThreads = 8, kReads = 5000;  // a second of them
  md_tetrab table(1, 1, 2);
  PointsOnDemand grid(table, 1);
  std::atomic<int> reads = 0;
  std::vector<std::jthread> readers;
  for (int i = 0; i < kThreads; ++i)
    readers.emplace_back([&] {
      while (reads < kReads) {
        const auto inUse = grid.Read();
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
        ++reads;
      }
    });
  while (reads < kThreads) std::this_thread::yield();
  EXPECT_TRUE(grid.Complete(std::array{0u}, [](auto, auto) { return true; }));
  // exchange() tells how many reads were over when Complete() had returned, and lifts the count so
  // that the loops of the readers end.
  EXPECT_LT(reads.exchange(kReads), kReads);
}

}  // namespace
