/*
 * Interpolates random colours in a table of four inputs whose points are made on demand, and
 * requires equal results across targets, memory limits and repeated runs. Interpolate calls make
 * for points it lacks, make stores them with Set, and TakePixels then writes the results. The
 * common result is at last compared with the linear function that filled the points.
 */
#include "platform/numeric/sparse_points.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <memory>
#include <random>
#include <set>
#include <vector>

#include "platform/numeric/every_target.h"

namespace {

constexpr std::array kPoints{5, 9, 17, 3};

// Even over the whole table: what lies between points is known.
float ValueAt(std::size_t value, const std::array<double, kPoints.size()>& place) {
  double sum = 5 + 3.0 * static_cast<double>(value);
  for (std::size_t i = 0; i < place.size(); ++i) sum += place[i] * static_cast<double>(i + value) / 2;
  return static_cast<float>(sum);
}

void ExpectTheSameEverywhere(std::size_t valuesOfPoint) {
  std::mt19937 random(1);
  const auto colours = std::make_unique<SparsePoints::Colours>();
  colours->count = 203;
  // Places count in parts of a cell, and the + 1 lets the last grid point occur: with 5 points the
  // largest place is 4 * kParts.
  for (std::size_t i = 0; i < kPoints.size(); ++i)
    for (std::size_t p = 0; p < colours->count; ++p)
      colours->places[i][p] =
          static_cast<SparsePoints::Place>(random() % ((kPoints[i] - 1) * SparsePoints::kParts + 1));

  std::vector<float> first;
  OnEveryTarget([&] {
    for (const std::size_t mostMemory : {SIZE_MAX, std::size_t{0}}) {
      SparsePoints table(kPoints, valuesOfPoint, PagesOfTable::small, mostMemory);
      std::set<std::uint32_t> made;
      const auto make = [&](std::uint32_t point) {
        // The set spans both runs below, so the second run must find all its points kept, even
        // with a memory limit of 0.
        EXPECT_TRUE(made.insert(point).second) << "made again";
        std::array<double, kPoints.size()> place;
        for (std::size_t i = 0; i < place.size(); ++i) place[i] = table.GetIndex(point, static_cast<int>(i));
        std::vector<float> values(valuesOfPoint);
        for (std::size_t value = 0; value < valuesOfPoint; ++value) values[value] = ValueAt(value, place);
        table.Set(point, values);
        return true;
      };
      std::vector<float> found(valuesOfPoint * colours->count);
      for (int run = 0; run < 2; ++run) {
        ASSERT_TRUE(table.Interpolate(*colours, make));
        table.TakePixels(*colours, found.data());
        // Taken from the very first run; later runs, limits and targets must match it exactly.
        if (first.empty()) first = found;
        ASSERT_EQ(found, first);
      }
      EXPECT_GT(table.GetMemory(), 0U);
      table.Forget();
      EXPECT_EQ(table.GetMemory(), 0U);
      // After Forget the points have to be made anew, so the set is emptied or their numbers would
      // count as repeated.
      made.clear();
      ASSERT_TRUE(table.Interpolate(*colours, make));
      EXPECT_FALSE(made.empty());
    }
  });

  for (std::size_t p = 0; p < colours->count; ++p) {
    std::array<double, kPoints.size()> place;
    for (std::size_t i = 0; i < place.size(); ++i)
      place[i] = static_cast<double>(colours->places[i][p]) / SparsePoints::kParts;
    for (std::size_t value = 0; value < valuesOfPoint; ++value)
      ASSERT_NEAR(first[p * valuesOfPoint + value], ValueAt(value, place), 0.03) << "colour " << p;
  }
}

}  // namespace

TEST(SparsePoints, TellTheSameOnEveryProcessorAndWhereverPointsAreKept) {
  for (const std::size_t valuesOfPoint : {4, 6}) ExpectTheSameEverywhere(valuesOfPoint);
}
