/*
 * Judges single printed patches with TQor_SanityCheckOnDensitiesAndColor. The first test gives it
 * density samples alone and looks at evenness and averages; the second adds inks and a measured
 * spectrum, which must agree with the densities. A sample holds one byte per channel, and a grid
 * holds its samples row by row.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "support/press.h"
#include "support/sample_library.h"
#include "tqor/inkdatabase.h"
#include "tqor/measured.h"
#include "tqor/tqor_db.h"

namespace {

using Sample = std::vector<std::uint8_t>;
using Grid = std::vector<Sample>;
constexpr auto kCIE2000 = TQor::DifferenceFunction::CIE2000;

// Without library, inks and spectrum, evenness alone decides. The number of channels comes from
// the first sample, so the grid must not be empty.
bool IsEven(const Grid& grid, int size, Sample& averages, int maxDeviation) {
  return TQor_SanityCheckOnDensitiesAndColor({}, size, {grid[0].size(), nullptr}, grid, averages,
                                             static_cast<std::uint8_t>(maxDeviation), {}, 0, kCIE2000, {});
}

}  // namespace

TEST(PatchCheck, CountsWhatLiesInTheCircle) {
  Grid grid(16, Sample{10, 200});
  grid[0] = grid[3] = grid[12] = grid[15] = {255, 0};  // the corners
  // Sample 5 lies in row 1, column 1, inside the circle. Its step from 10 to 11 passes a deviation
  // of 1 but not of 0. Over the 12 samples without corners the mean is 121 / 12, about 10.08,
  // stored as 10.
  grid[5] = {11, 200};
  Sample averages;
  EXPECT_TRUE(IsEven(grid, 4, averages, 1));
  EXPECT_EQ(averages, (Sample{10, 200}));
  EXPECT_FALSE(IsEven(grid, 4, averages, 0));
  EXPECT_TRUE(IsEven({{77}}, 1, averages, 0));
  EXPECT_EQ(averages, Sample{77});

  // Wrong sizes leave the averages.
  grid.pop_back();
  EXPECT_FALSE(IsEven(grid, 4, averages, 255));
  EXPECT_FALSE(IsEven({{1}, {1}, {1}, {}}, 2, averages, 255));
  // 131072 squared is 2^34, which doesn't fit into 32 bits, so the number of samples must not be
  // compared through an int product.
  EXPECT_FALSE(IsEven({{1}}, 65536 * 2, averages, 255));
  EXPECT_EQ(averages, Sample{77});
}

TEST(PatchCheck, TellsACleanPatchOfAPress) {
  const auto library = TQor_Init(SampleLibrary().string());
  std::vector<std::shared_ptr<TInk>> inks;
  for (const char* const ink : {"Cyan", "Magenta", "Yellow", "Black"})
    inks.push_back(TIDB_GetInk(library, "process", ink));
  const auto processes = TQorDB_ProcScan(library, nullptr);
  // An 8 by 8 patch of 60% cyan: 0.6 * 255 = 153. It belongs to the device value 0.4 below, where
  // 1 means no ink.
  Grid cyan(64, Sample{153, 0, 0, 0});
  const auto check = [&](const std::vector<double>& spectrum, const std::vector<int>& nm = {},
                         double maxDeltaE = 1) {
    Sample averages;
    return TQor_SanityCheckOnDensitiesAndColor(library, 8, inks, cyan, averages, 5, spectrum, maxDeltaE,
                                               kCIE2000, nm);
  };
  const Press press;
  const auto print = [&](std::vector<double> device) {
    const auto spectrum = press.Print(device);
    return std::vector<double>(spectrum.begin(), spectrum.end());
  };
  const auto right = print({0.4, 1, 1, 1});
  EXPECT_TRUE(check(right));
  std::vector<double> coarse;
  std::vector<int> wavelengths;
  // Takes 18 bands from the full spectrum, which the check can place just by the list of
  // wavelengths.
  for (int nm = 390; nm <= 730; nm += 20) {
    wavelengths.push_back(nm);
    coarse.push_back(right[(nm - TSpectrum::kFirst) / TSpectrum::kStep]);
  }
  EXPECT_TRUE(check(coarse, wavelengths));
  EXPECT_FALSE(check(print({1, 0.4, 1, 1}))) << "another colour";

  // What is no colour never passes.
  auto broken = right;
  broken[7] = std::numeric_limits<double>::quiet_NaN();
  // A limit of 1000 would let nearly any colour difference pass, so the refusals come from the
  // NaN, the missing band and the wavelengths that don't fit.
  EXPECT_FALSE(check(broken, {}, 1000));
  EXPECT_FALSE(check({right.begin(), right.end() - 1}, {}, 1000));
  EXPECT_FALSE(check(right, wavelengths, 1000));

  // Sample 27 is row 3, column 3, near the middle. It is 87 away from its neighbours where 5 are
  // allowed.
  cyan[27][0] = 240;  // smeared
  EXPECT_FALSE(check(right));
  // The check must leave no process behind in the library.
  EXPECT_EQ(TQorDB_ProcScan(library, nullptr), processes);
}
