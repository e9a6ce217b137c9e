/*
 * Turns lists of numbers into text with columns of tenths and back.
 */
#include "strategy/file/strategy_text.h"

#include <gtest/gtest.h>

namespace {

TEST(StrategyText, KeepsItsColumnsUnlessThatLosesDigits) {
  EXPECT_EQ(ToText(std::vector{0.0, 12.5, 66.47, 100.0}, CountedTenths()), "4   0.0  12.5  66.47  100.0  ");
  EXPECT_EQ(ToText({50, -5, 7.25}, Tenths()), "50.0  -5.0  7.25  ");
}

TEST(StrategyText, OfManyInksFitsIntoOlderEngines) {
  // Thirds never end in decimals, so 16 of them need rounding: 255 characters leave less than 16
  // for each, count included.
  const std::vector<double> values(16, 200 / 3.0);
  const std::string text = ToText(values, CountedTenths());
  EXPECT_LE(text.size(), 255);
  std::vector<double> read;
  FromText(text, read, CountedTenths());
  ASSERT_EQ(read.size(), values.size());
  for (const double value : read) EXPECT_NEAR(value, values[0], 1e-9);
}

}  // namespace
