/*
 * Checks an interpolation table against affine functions, which interpolation between vertices
 * gives back up to rounding, so no stored reference values are needed. For several shapes the
 * vertices are filled along the scan, then 200 random colours go through one call with strides and
 * through single calls, and both results are compared. The second test asks for shapes that must
 * yield no table.
 */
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
  // The factors differ between inputs, so swapped channels show: for j = 1 and i = 2 the factor is
  // 6 + 7 % 5 - 4 = 4.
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
      // Index 0 lies at low and points - 1 at high: for 7 points from -3 to 8, index 3 gives -3 +
      // 11 * 3 / 6 = 2.5.
      for (int i = 0; i < inputs; ++i) colour[i] = low + (high - low) * index[i] / (points - 1);
      double* const vertex = md_tetrad_vertex_get(*table, index.data());
      for (int j = 0; j < outputs; ++j) vertex[j] = Affine(colour.data(), inputs, j);
    } while (md_tetrad_scan_vertex(*table, index.data()));

    // Packed colours, some of them outside the range, into planes.
    const std::size_t count = 200;
    Values colours = RandomValues(count * inputs, low - 0.1, high + 0.1, random);
    // The expected colour below turns NaN into low, since fmax returns its other argument then.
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
        // No tolerance here: both forms of the call must agree exactly.
        EXPECT_EQ(results[j * count + p], one[j]);
      }
    }
  }
}

TEST(DoubleTable, RefusesShapesBeyondItsLimits) {
  EXPECT_FALSE(md_tetrad_new(0, 3, 9, 0, 1));
  EXPECT_FALSE(md_tetrad_new(33, 1, 2, 0, 1));
  EXPECT_FALSE(md_tetrad_new(3, 0, 9, 0, 1));
  EXPECT_FALSE(md_tetrad_new(3, 3, 1, 0, 1));
  EXPECT_FALSE(md_tetrad_new(3, 3, 9, 1, 1));
  // 52 points on 5 axes make 380,204,032 vertices, which is 1,901,020,160 values with 5 outputs.
  EXPECT_FALSE(md_tetrad_new(5, 5, 52, 0, 255));
}
