#include "platform/numeric/tetrad.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>

namespace {

using Values = std::vector<double>;

Values RandomValues(std::size_t count, double low, double high, std::mt19937& random) {
  std::uniform_real_distribution<> distribution(low, high);
  Values values(count);
  for (double& value : values) value = distribution(random);
  return values;
}

// Any affine function: output j of a colour.
double Affine(const double* colour, int inputs, int j) {
  double sum = j + 0.5;
  for (int i = 0; i < inputs; ++i) sum += (i * 3 + j * 7 % 5 - 4) * colour[i];
  return sum;
}

}  // namespace

TEST(DoubleTable, ReproducesAffineFunctionsAndHoldsThemAtItsEnds) {
  constexpr struct {
    int inputs, outputs, points;
    double low, high;
  } shapes[] = {{1, 1, 2, 0, 1}, {2, 5, 7, -3, 8},   {3, 3, 51, 0, 1},
                {4, 3, 9, 0, 1}, {6, 12, 5, 0, 255}, {12, 2, 2, 0, 1}};
  std::mt19937 random(1);
  for (const auto& [inputs, outputs, points, low, high] : shapes) {
    SCOPED_TRACE(std::to_string(inputs) + " inputs");
    const auto table = md_tetrad_new(inputs, outputs, points, low, high);
    std::vector<std::int32_t> index(inputs);
    Values colour(inputs);
    do {
      for (int i = 0; i < inputs; ++i) colour[i] = low + (high - low) * index[i] / (points - 1);
      double* const vertex = md_tetrad_vertex_get(*table, index.data());
      for (int j = 0; j < outputs; ++j) vertex[j] = Affine(colour.data(), inputs, j);
    } while (md_tetrad_scan_vertex(*table, index.data()));

    // Packed colours, some of them outside the range, into planes.
    const std::size_t count = 200;
    Values colours = RandomValues(count * inputs, low - 0.1, high + 0.1, random);
    colours[0] = std::numeric_limits<double>::quiet_NaN();
    Values results(count * outputs);
    std::vector<const double*> in;
    std::vector<double*> out;
    for (int i = 0; i < inputs; ++i) in.push_back(&colours[i]);
    for (int j = 0; j < outputs; ++j) out.push_back(&results[j * count]);
    md_tetrad_interp(*table, in.data(), inputs, out.data(), 1, count);

    for (std::size_t p = 0; p < count; ++p) {
      Values one(outputs);
      md_tetrad_interp(*table, &colours[p * inputs], one.data());
      for (int i = 0; i < inputs; ++i) colour[i] = std::fmin(std::fmax(low, colours[p * inputs + i]), high);
      for (int j = 0; j < outputs; ++j) {
        EXPECT_NEAR(results[j * count + p], Affine(colour.data(), inputs, j), 1e-10 * (high - low));
        EXPECT_EQ(results[j * count + p], one[j]);
      }
    }
  }
}

TEST(DoubleTable, OfIdentityMovesOnlyColoursNearWrittenVertices) {
  const int inputs = 7, points = 52;
  const auto table = md_tetrad_new_identity(inputs, points, 0, 255);
  std::mt19937 random(2);
  std::vector<std::vector<std::int32_t>> written(100, std::vector<std::int32_t>(inputs));
  for (auto& index : written) {
    for (auto& point : index) point = random() % points;
    md_tetrad_vertex_get(*table, index.data())[3] += 9;
  }
  for (const auto& index : written) {
    Values colour(inputs), result(inputs);
    for (int i = 0; i < inputs; ++i) colour[i] = 5 * index[i];
    md_tetrad_interp(*table, colour.data(), result.data());
    colour[3] += 9;
    EXPECT_EQ(result, colour);
  }
  for (int p = 0; p < 1000; ++p) {
    Values colour(inputs), result(inputs);
    for (double& value : colour) value = random() % 256;
    const bool isNear = std::ranges::any_of(written, [&](const auto& index) {
      for (int i = 0; i < inputs; ++i)
        if (std::abs(colour[i] - 5 * index[i]) >= 5) return false;
      return true;
    });
    if (isNear) continue;
    md_tetrad_interp(*table, colour.data(), result.data());
    for (int i = 0; i < inputs; ++i) EXPECT_NEAR(result[i], colour[i], 1e-12 * 255);
  }
}

TEST(DoubleTable, OfIdentityEqualsOneThatHoldsEveryVertex) {
  const int points = 52;
  const auto identity = md_tetrad_new_identity(3, points, 0, 255),
             dense = md_tetrad_new(3, 3, points, 0, 255);
  std::int32_t index[3] = {};
  do {
    double* const vertex = md_tetrad_vertex_get(*dense, index);
    for (int i = 0; i < 3; ++i) vertex[i] = index[i] * 255.0 / 51.0;
  } while (md_tetrad_scan_vertex(*dense, index));
  std::mt19937 random(3);
  for (int written = 0; written < 20'000; ++written) {
    for (auto& point : index) point = random() % points;
    const double value = random() % 256;
    md_tetrad_vertex_get(*identity, index)[1] = value;
    md_tetrad_vertex_get(*dense, index)[1] = value;
  }
  for (int p = 0; p < 10'000; ++p) {
    const Values colour = RandomValues(3, 0, 255, random);
    Values expected(3), result(3);
    md_tetrad_interp(*dense, colour.data(), expected.data());
    md_tetrad_interp(*identity, colour.data(), result.data());
    ASSERT_EQ(result, expected);
  }
}

TEST(DoubleTable, RefusesShapesBeyondItsLimits) {
  EXPECT_FALSE(md_tetrad_new(0, 3, 9, 0, 1));
  EXPECT_FALSE(md_tetrad_new(33, 1, 2, 0, 1));
  EXPECT_FALSE(md_tetrad_new(3, 0, 9, 0, 1));
  EXPECT_FALSE(md_tetrad_new(3, 3, 1, 0, 1));
  EXPECT_FALSE(md_tetrad_new(3, 3, 9, 1, 1));
  EXPECT_FALSE(md_tetrad_new(5, 5, 52, 0, 255));
  EXPECT_FALSE(md_tetrad_new_identity(12, 52, 0, 255));
  EXPECT_TRUE(md_tetrad_new_identity(11, 52, 0, 255));
}
