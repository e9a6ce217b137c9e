/*
 * Checks a TFNgb table built from the values at its ink corners, one pixel at a time through
 * Convert.
 */
#include "library/tfngb.h"

#include <gtest/gtest.h>

#include <array>

namespace {

std::uint8_t Convert(const TFNgb& table, std::array<std::uint8_t, 2> inks) {
  std::uint8_t out;
  const std::uint8_t* const in[] = {&inks[0], &inks[1]};
  std::uint8_t* const outputs[] = {&out};
  table.Convert(in, 1, outputs, 1, 1);
  return out;
}

}  // namespace

TEST(InkCorners, MeetTheirValuesAndMixBetweenThem) {
  // The first ink changes fastest in the list, so (255, 0) gives the second value, 100. An ink of
  // 51 is a fifth of 255, which gives 200 / 5 = 40.
  const TFNgb table(2, {}, {}, {{0, 100, 200, 250}});
  struct {
    std::array<std::uint8_t, 2> inks;
    int value;
  } cases[] = {{{0, 0}, 0}, {{255, 0}, 100}, {{0, 255}, 200}, {{255, 255}, 250}, {{0, 51}, 40}};
  for (const auto& [inks, value] : cases) EXPECT_EQ(Convert(table, inks), value);
}

TEST(InkCorners, TakeTheRangesOfTheirInputsAndOutputs) {
  // The second argument is the input range and the third the output range. Reversed input ends
  // swap the corners, so 0 gives 100.
  const TFNgb inverse(1, {255, 0}, {}, {{0, 100}});
  EXPECT_EQ(Convert(inverse, {0, 0}), 100);
  EXPECT_EQ(Convert(inverse, {255, 0}), 0);
  const TFNgb below(1, {10, 255}, {}, {{0, 100}});
  EXPECT_EQ(Convert(below, {9, 0}), 100) << "-1 wraps to 255";
  const TFNgb inverted(1, {}, {255, 0}, {{0, 255}});
  EXPECT_EQ(Convert(inverted, {255, 0}), 255) << "inverted in the table and once more after it";
}
