/*
 * Fills interpolation tables through a callback whose values add up linearly over the inks, so
 * that the result is known for any pixel. A Link owns the gradations, the buffer its tables share
 * and the count of calculated points; its tables ask Sum for grid points that are still empty.
 * Results are compared with the plain sum, between threads and between targets, and the count
 * shows which points were calculated and how often.
 */
#include "platform/numeric/link_tables.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <mutex>
#include <numeric>
#include <random>
#include <thread>

#include "platform/numeric/every_target.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Point = std::vector<int>;  // a grid index on each ink
using testing::ElementsAre;

Bytes EvenGradations() {
  // Eighteen levels in seventeen steps of 15 end exactly at 17 * 15 = 255.
  Bytes levels(18);
  for (int i = 0; i < 18; ++i) levels[i] = 15 * i;
  return levels;
}

// Calculates a sum over the gradations of all inks, which interpolation reproduces, and counts the points.
struct Sum : VariableResTable::SinglePointCalculationCallBack {
  // Keeps only a reference to the count, so the Link that owns it must outlive the tables that
  // hold this callback.
  Sum(std::vector<Bytes> gradations, std::map<Point, int>& calls)
      : gradations(std::move(gradations)), calls(calls) {}

  bool Calculate(const std::uint8_t* gridIndices, float* out) override {
    // One lock for all callbacks, because several threads may calculate for one table and the map
    // is changed here.
    static std::mutex mutex;
    const std::scoped_lock lock(mutex);
    // Failed attempts return before they are counted, so the map holds successful calculations
    // only.
    if (fails) return false;
    ++calls[Point(gridIndices, gridIndices + gradations.size())];
    out[0] = out[1] = out[2] = 0;
    for (std::size_t i = 0; i < gradations.size(); ++i)
      for (int j = 0; j < 3; ++j) out[j] += gradations[i][gridIndices[i]] * Factor(i, j);
    return true;
  }
  // Runs from 0.125 to 0.5 and differs between neighbouring inks and outputs, so mixing up either
  // changes the sum.
  static float Factor(std::size_t ink, int value) { return 0.125f * (1 + (ink + value) % 4); }

  std::vector<Bytes> gradations;
  std::map<Point, int>& calls;
  static inline bool fails = false;
};

// A link's tables over all or some of its inks.
struct Link {
  // The parameter is moved from first, so the buffer is sized from the member; this needs
  // gradations declared before buffer.
  explicit Link(std::vector<Bytes> gradations)
      : gradations(std::move(gradations)),
        buffer(std::make_unique<SharedBuffer>(this->gradations.front().size(), 3)) {}

  // The callback gets the gradations of the chosen inks only, closed up, while the table also gets
  // the full mask. With {true, false, true} the points counted by Sum have two indices.
  std::unique_ptr<VariableResolutionTable> MakeTable(const std::vector<bool>& inks) {
    std::vector<Bytes> own;
    for (std::size_t i = 0; i < inks.size(); ++i)
      if (inks[i]) own.push_back(gradations[i]);
    auto table = std::make_unique<VariableResolutionTable>(own, *buffer, inks);
    table->SetSinglePointCalculationCallBack(std::make_unique<Sum>(own, calls));
    return table;
  }

  std::vector<Bytes> gradations;
  std::unique_ptr<SharedBuffer> buffer;
  std::map<Point, int> calls;
};

struct Image {
  // Ink i of pixel p is planes[i][p * inks], so callers pass the number of inks as the step. The
  // list of pixels runs from count - 1 down to 0, so results come out in the reverse order of the
  // image.
  Image(int inks, std::size_t count) : bytes(inks * count), pixels(count) {
    std::mt19937 random(1);
    for (auto& byte : bytes) byte = random();
    for (int i = 0; i < inks; ++i) planes.push_back(&bytes[i]);
    std::iota(pixels.rbegin(), pixels.rend(), 0);
  }
  Bytes bytes;  // packed
  std::vector<const std::uint8_t*> planes;
  std::vector<std::uint32_t> pixels;  // from the last to the first
};

}  // namespace

TEST(SubTable, ReproducesSumsOfInksOnAnyGradations) {
  // The repeated 1 makes cells of no width, which still have to give finite results.
  const Bytes uneven = {0, 1, 1, 1, 9, 100, 101, 254, 255};
  for (const int inks : {1, 4, 8, 9, 15}) {  // from nine on points are found in another way
    SCOPED_TRACE(inks);
    std::vector<Bytes> gradations(inks, uneven);
    gradations[0] = EvenGradations();
    Link link(gradations);
    const auto table = link.MakeTable(std::vector<bool>(inks, true));
    const Image image(inks, 300);
    std::vector<float> results(3 * 300), again(3 * 300);
    // Serves as the reference: the targets below must match it exactly, the true sum only within a
    // tolerance.
    table->RegularInterpolate(image.planes.data(), inks, results.data(), 300, image.pixels.data());
    OnEveryTarget([&] {
      table->RegularInterpolate(image.planes.data(), inks, again.data(), 300, image.pixels.data());
      EXPECT_TRUE(again == results);
    });
    for (std::size_t p = 0; p < 300; ++p) {
      for (int j = 0; j < 3; ++j) {
        float sum = 0;
        for (int i = 0; i < inks; ++i) sum += image.planes[i][image.pixels[p] * inks] * Sum::Factor(i, j);
        EXPECT_NEAR(results[3 * p + j], sum, 1e-3);
      }
    }
  }
}

TEST(SubTable, ServesAsManyGradationsAsThereAreBytes) {
  // Holds 0 and 2 to 255, so byte 1 alone lies between two levels.
  Bytes all(255);
  std::iota(all.begin() + 1, all.end(), 2);
  Link link({all, {0, 255}});
  const auto table = link.MakeTable({true, true});
  Bytes bytes(256);
  std::iota(bytes.begin(), bytes.end(), 0);
  const std::uint8_t* const planes[] = {bytes.data(), bytes.data()};
  std::vector<std::uint32_t> pixels(bytes.begin(), bytes.end());
  std::vector<float> results(3 * 256);
  table->RegularInterpolate(planes, 1, results.data(), 256, pixels.data());
  for (int byte = 0; byte < 256; ++byte)
    EXPECT_NEAR(results[3 * byte], byte * (Sum::Factor(0, 0) + Sum::Factor(1, 0)), 1e-3);
}

TEST(SubTable, CalculatesEachPointOnceOnAnyNumberOfThreads) {
  const int inks = 5;
  const std::size_t count = 8000, threads = 8, part = count / threads;
  const Image image(inks, count);
  std::vector<float> expected(3 * count), results(3 * count);
  // The second link has the same gradations, but a buffer and a count of its own, so the two runs
  // can be compared.
  Link alone(std::vector(inks, EvenGradations())), shared(alone.gradations);
  const std::vector<bool> all(inks, true);
  alone.MakeTable(all)->RegularInterpolate(image.planes.data(), inks, expected.data(), count,
                                           image.pixels.data());
  {
    const auto table = shared.MakeTable(all);
    // Declared after the table, so the threads are joined before the table goes and before the
    // results are read below.
    std::vector<std::jthread> crew;
    for (std::size_t first = 0; first < count; first += part)
      crew.emplace_back([&, first] {
        table->RegularInterpolate(image.planes.data(), inks, &results[3 * first], part, &image.pixels[first]);
        // Again over the points of all threads.
        std::vector<float> again(3 * count);
        table->RegularInterpolate(image.planes.data(), inks, again.data(), count, image.pixels.data());
        EXPECT_TRUE(again == expected);
      });
  }
  EXPECT_TRUE(results == expected);
  EXPECT_EQ(shared.calls, alone.calls);
  for (const auto& [point, times] : shared.calls) ASSERT_EQ(times, 1);
}

TEST(SubTable, AsksAgainForPointsThatFailed) {
  // Four and nine inks take the two ways of finding points.
  for (const int inks : {4, 9}) {
    Link link(std::vector(inks, EvenGradations()));
    const auto table = link.MakeTable(std::vector<bool>(inks, true));
    const Image image(inks, 10);
    std::vector<float> results(3 * 10);
    const auto interpolate = [&] {
      return table->RegularInterpolate(image.planes.data(), inks, results.data(), 10, image.pixels.data());
    };
    // The flag is static and so reaches the callback the table already owns. It has to be cleared
    // again, or later tests would fail too.
    Sum::fails = true;
    EXPECT_FALSE(interpolate());
    EXPECT_FALSE(table->EnsureIteratorHasConversion(table->GetBufferStart()));
    Sum::fails = false;
    EXPECT_TRUE(interpolate());
    EXPECT_TRUE(table->EnsureIteratorHasConversion(table->GetBufferStart()));
  }
}

TEST(SubTable, CalculatesOnlyCornersWithAShare) {
  Link link(std::vector(3, EvenGradations()));
  const auto table = link.MakeTable({true, true, true});
  // 255 is level 17 and 30 is level 2, both exactly; 37 lies between levels 2 and 3. So only two
  // of the eight corners of the cell have a share.
  const Bytes pixel = {255, 30, 37};
  const std::uint8_t* const planes[] = {&pixel[0], &pixel[1], &pixel[2]};
  const std::uint32_t first = 0;
  float values[3];
  table->RegularInterpolate(planes, 1, values, 1, &first);
  EXPECT_EQ(link.calls, (std::map<Point, int>{{{17, 2, 2}, 1}, {{17, 2, 3}, 1}}));
}

TEST(SubTable, SharesPointsAtWhichAnInkIsAbsent) {
  Link link({{0, 100, 255}, {0, 255}, {0, 255}});
  const auto pair = link.MakeTable({true, false, true}), all = link.MakeTable({true, true, true});
  for (auto at = pair->GetBufferStart(); !at.end; pair->GetNextBufferPoint(at))
    pair->EnsureIteratorHasConversion(at);
  EXPECT_EQ(link.calls.size(), 6u);

  std::size_t missing = 0;
  for (auto at = all->GetBufferStart(); !at.end; all->GetNextBufferPoint(at)) {
    // Both tables use one buffer: of its 3 * 2 * 2 points, the six without the second ink were
    // filled through pair, and the other six are still NaN.
    EXPECT_EQ(std::isnan(at.values[0]), at.gridIndices[1] != 0);
    missing += std::isnan(at.values[0]);
  }
  EXPECT_EQ(missing, 6u);
}

TEST(SubTable, WalksWithTheLastInkFastestAndKeepsWhatIsWrittenThere) {
  Link link({{0, 51, 255}, {0, 255}});
  const auto table = link.MakeTable({true, true});
  std::vector<Bytes> points;
  for (auto at = table->GetBufferStart(); !at.end; table->GetNextBufferPoint(at)) {
    // Writes each point's number in the walk, 0 to 5, in place of a calculation.
    std::fill_n(at.values, 3, points.size());
    points.push_back(at.gridIndices);
  }
  EXPECT_THAT(points,
              ElementsAre(Bytes{0, 0}, Bytes{0, 1}, Bytes{1, 0}, Bytes{1, 1}, Bytes{2, 0}, Bytes{2, 1}));

  // Lies exactly on point {1, 1}, the fourth of the walk, which holds 3. As it is already filled,
  // the callback isn't asked.
  const Bytes pixel = {51, 255};
  const std::uint8_t* const planes[] = {&pixel[0], &pixel[1]};
  const std::uint32_t first = 0;
  float values[3];
  table->RegularInterpolate(planes, 1, values, 1, &first);
  EXPECT_THAT(values, ElementsAre(3, 3, 3));
  EXPECT_TRUE(link.calls.empty());
}
