/*
 * Turns Lab colours given as doubles into packed 32-bit pixels and compares the words. A table
 * fixes the coding of single colours; then long runs, interleaved or in planes, must give the same
 * words as calls for one colour at a time.
 */
#include "tqor/lab_pixels.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

namespace {

TEST(LabPixels, AreCodedAsStoredImagesAre) {
  const struct {
    double L, a, b;
    // L is in the low byte, a in the middle one and b above it. L 100 gives 0xe8 and 50 gives
    // 0x74, while 110 stops at 0xff. 0.9 becomes 0x80 as a but 0x7f as b, so the two are not
    // rounded alike. NaN gives 0.
    std::uint32_t pixel;
  } cases[] = {
      {100, 0, -0.5, 0x7e7fe8},  {0, 0.9, 0.9, 0x7f8000},      {50, -127, 128, 0xff0074},
      {110, 129, 300, 0xffffff}, {-5, -200, -127.5, 0x000000}, {NAN, -INFINITY, INFINITY, 0xff0000},
  };
  for (const auto& [L, a, b, pixel] : cases) {
    // The top byte belongs to the caller and must come through unchanged.
    std::uint32_t word = 0xab123456;
    EXPECT_EQ(zelqor_LABd_to_LABc(&L, &a, &b, &word, 1, 1, 1), 0);
    EXPECT_EQ(word, 0xab000000 | pixel) << L << " " << a << " " << b;
  }
}

// Every instruction set ends a row in its own way.
TEST(LabPixels, MayLieInPlanesOrOneAfterTheOther) {
  constexpr int kCount = 1000;
  std::vector<double> colours(3 * kCount);
  for (std::size_t i = 0; i < colours.size(); ++i) colours[i] = std::fmod(static_cast<double>(i) * 7.77, 99);
  std::vector<std::uint32_t> together(2 * kCount, 5), alone(2 * kCount, 5);
  // Colours are 3 doubles apart and pixels 2 words apart. The words between hold 5 in both
  // buffers, so a long run that writes into the gaps is noticed.
  zelqor_LABd_to_LABc(&colours[0], &colours[1], &colours[2], together.data(), 3, 2, kCount);
  for (int i = 0; i < kCount; ++i)
    zelqor_LABd_to_LABc(&colours[3 * i], &colours[3 * i + 1], &colours[3 * i + 2], &alone[2 * i], 1, 1, 1);
  EXPECT_EQ(together, alone);

  const double* const planes = colours.data();
  // Colour i now takes entries i, 1000 + i and 2000 + i. The second half of both buffers still
  // holds the equal words from before, so whole vectors can be compared.
  zelqor_LABd_to_LABc(planes, planes + kCount, planes + 2 * kCount, together.data(), 1, 1, kCount);
  for (int i = 0; i < kCount; ++i)
    zelqor_LABd_to_LABc(planes + i, planes + kCount + i, planes + 2 * kCount + i, &alone[i], 1, 1, 1);
  EXPECT_EQ(together, alone);
}

}  // namespace
