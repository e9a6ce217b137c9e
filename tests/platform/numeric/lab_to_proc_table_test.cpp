/*
 * Checks LabToProcTable, a grid over Lab that is filled by a conversion function and then
 * interpolated. FillTable gets colours on the surface of the gamut, the function, and whether it
 * may approximate; it passes the function batches of colours with the progress before and after
 * each. The first test measures precision with a press that can be inverted exactly. The others
 * check the order of entries, inputs beyond the grid, stopping on an error and unusable surface
 * colours.
 */
#include "platform/numeric/lab_to_proc_table.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>
#include <utility>

#include "platform/numeric/matrix.h"

namespace {

// A press of three inks whose colours have exact device samples.
class Press {
 public:
  static void ToLab(const std::array<double, 3>& samples, double* lab) {
    double f[3];
    for (int k = 0; k < 3; ++k) {
      double light = 0;
      // Each row of kLight adds up to 1, so samples of 0 give Lab 100, 0, 0, and samples of 255
      // let no light through and give L 0.
      for (int i = 0; i < 3; ++i) light += kLight[3 * k + i] * std::pow(1 - samples[i] / 255, kGain);
      f[k] = light > 216 / 24389.0 ? std::cbrt(light) : (24389 / 27.0 * light + 16) / 116;
    }
    lab[0] = 116 * f[1] - 16;
    lab[1] = 500 * (f[0] - f[1]);
    lab[2] = 200 * (f[1] - f[2]);
  }

  // The samples of a colour, cut off where it can't be printed.
  static void FromLab(const double* lab, double* samples) {
    static const Mat inverse = *mat_invert(mat_new(kLight, 3));
    const double middle = (lab[0] + 16) / 116, f[] = {middle + lab[1] / 500, middle, middle - lab[2] / 200};
    Eigen::Vector3d light;
    // This undoes the two branches of ToLab, which meet at 6/29.
    for (int k = 0; k < 3; ++k)
      light[k] = f[k] > 6 / 29.0 ? std::pow(f[k], 3) : (116 * f[k] - 16) * 27 / 24389;
    const Eigen::Vector3d through = inverse * light;
    // Colours outside the gamut can need less than no light, whose fractional power is not a
    // number, so the clamp has to come first.
    for (int i = 0; i < 3; ++i)
      samples[i] = 255 * (1 - std::pow(std::clamp(through[i], 0.0, 1.0), 1 / kGain));
  }

 private:
  static constexpr double kGain = 1.5;
  static constexpr double kLight[] = {0.45, 0.35, 0.2, 0.2, 0.75, 0.05, 0, 0.1, 0.9};
};

}  // namespace

TEST(LabTable, ConvertsLittleOutsideTheGamutAndIsRightInside) {
  std::vector<std::array<double, 3>> surface;
  // One ink stays at 0 or 255 while the other two go through 18 steps each: six faces of 324
  // points.
  for (int ink = 0; ink < 3; ++ink)
    for (const double end : {0, 255})
      for (int u = 0; u <= 255; u += 15)
        for (int v = 0; v <= 255; v += 15) {
          std::array<double, 3> samples = {end, double(u), double(v)};
          // The fixed sample moves to another position for each ink: for ink 1, end, u, v becomes
          // u, v, end.
          std::ranges::rotate(samples, samples.begin() + ink);
          Press::ToLab(samples, surface.emplace_back().data());
        }

  std::size_t conversions = 0;
  double done = 0;
  const auto convert = [&](const double* lab, std::size_t n, double* out, double lo, double hi) {
    // Each batch must begin at the progress where the last one ended, from 0 up to 1.
    EXPECT_EQ(lo, done);
    done = hi;
    conversions += n;
    for (std::size_t p = 0; p < n; ++p) Press::FromLab(lab + 3 * p, out + 3 * p);
    return 0;
  };
  LabToProcTable table(3, 2, 2, 2, 4);
  EXPECT_EQ(table.FillTable(surface, convert, true, 5), 0);
  EXPECT_EQ(done, 1);
  EXPECT_LT(conversions, table.GetNrEntries() / 3);

  std::mt19937 random(1);
  int close = 0;
  for (int p = 0; p < 10'000; ++p) {
    std::array<double, 3> samples, lab;
    // Samples from 15 to 230 keep away from the limits, where the conversion is cut off.
    for (double& sample : samples) sample = 15 + random() % 216;
    Press::ToLab(samples, lab.data());
    const std::array<float, 3> from = {float(lab[0]), float(lab[1]), float(lab[2])};
    float result[3];
    table.Interpolate({&from[0], &from[1], &from[2]}, result, 1);
    double worst = 0;
    for (int i = 0; i < 3; ++i) worst = std::max(worst, std::abs(result[i] - samples[i]));
    close += worst < 1;
  }
  EXPECT_GE(close, 9900);
}

TEST(LabTable, HoldsEntriesWithLFastestAndItsSidesBeyondThem) {
  LabToProcTable table(5, 2, 2, 2, 4);
  // Steps of 2 give 65 values of L from 0 to 128, and 129 each of a and b from -128 to 128.
  ASSERT_EQ(table.GetNrEntries(), 65u * 129 * 129);
  std::vector<float> values;
  for (int b = -128; b <= 128; b += 2)
    for (int a = -128; a <= 128; a += 2)
      for (int l = 0; l <= 128; l += 2)
        for (int j = 0; j < 5; ++j) values.push_back(100 + l / 4.0F + a / 2.0F - b / 4.0F + j);
  // The loops above put the inks of an entry side by side, then go through L, a and b, with b
  // slowest.
  table.SetValues(values);
  EXPECT_EQ(table.GetValues(), values);

  const float nan = std::numeric_limits<float>::quiet_NaN();
  const float l[] = {0, 128, 50.5F, 200, nan}, a[] = {-128, 128, -20.25F, 0, 1},
              b[] = {-128, 128, 33, -500, nan};
  // Values beyond the grid count as its nearest end: L 200 and b -500 become 128 and -128, so 100
  // + 32 + 0 + 32 = 164. NaN counts as the lower end: 100 + 0 + 0.5 + 32 = 132.5.
  const float expected[] = {68, 164, 94.25F, 164, 132.5F};
  float results[5 * std::size(expected)];
  table.Interpolate({l, a, b}, results, std::size(expected));
  for (std::size_t p = 0; p < std::size(expected); ++p)
    for (int j = 0; j < 5; ++j) EXPECT_NEAR(results[5 * p + j], expected[p] + j, 0.03);
}

TEST(LabTable, AsksForEveryEntryUnlessApproximateAndStopsWhenTold) {
  std::size_t asked = 0;
  int answer = 0;
  const auto convert = [&](const double*, std::size_t n, double* out, double, double) {
    std::fill_n(out, n, 7.0);
    asked += n;
    return answer;
  };
  LabToProcTable table(1, 2, 2, 2, 4);
  EXPECT_EQ(table.FillTable({}, convert, false, 5), 0);
  EXPECT_EQ(asked, table.GetNrEntries());
  asked = 0;
  answer = 3;
  EXPECT_EQ(table.FillTable({}, convert, false, 5), 3);
  // The first answer other than 0 ends the filling and is what FillTable returns, so few entries
  // have been asked for by then.
  EXPECT_LT(asked, table.GetNrEntries() / 10);
}

TEST(LabTable, PassesOverPointsThatAreNoColours) {
  std::size_t asked = 0;
  const auto convert = [&](const double*, std::size_t n, double* out, double, double) {
    std::fill_n(out, n, 7.0);
    asked += n;
    return 0;
  };
  LabToProcTable table(1, 2, 2, 2, 4);
  table.FillTable({{50, 1, 2}}, convert, true, 5);
  // The number asked for with the one good colour is the measure; exchange also sets the counter
  // back for the next filling.
  const std::size_t expected = std::exchange(asked, 0);
  constexpr double kInfinite = std::numeric_limits<double>::infinity();
  for (const double bad : {std::numeric_limits<double>::quiet_NaN(), kInfinite, -kInfinite, 1e12, -1e12}) {
    // The bad value stands once in each of L, a and b. Had any of these points been used, more or
    // other entries might be asked for than with the good colour alone.
    table.FillTable({{bad, 1, 2}, {50, 1, 2}, {50, bad, 2}, {50, 1, bad}}, convert, true, 5);
    EXPECT_EQ(std::exchange(asked, 0), expected) << bad;
  }
}
