/*
 * Builds an ink modification from percentages and rows of differences, reads each part back, and
 * then leaves out one argument after another. An index out of range answers 0, a bad argument
 * yields no object, and a null object answers -1.
 */
#include "tqor/ink_modification.h"

#include <gtest/gtest.h>

TEST(InkModification, KeepsWhatAHostChanges) {
  const double percentages[] = {50, 100}, l[] = {1, 2}, a[] = {3, 4}, b[] = {5, 6};
  const double* const rows[] = {l, a, b};
  const auto changed = TQor_InkModificationNew("process", "Cyan", 2, percentages, rows, 0);
  ASSERT_TRUE(changed);
  EXPECT_STREQ(TQor_InkModificationGetBookName(changed), "process");
  EXPECT_STREQ(TQor_InkModificationGetInkName(changed), "Cyan");
  EXPECT_EQ(TQor_InkModificationGetNumberOfPercentages(changed), 2);
  EXPECT_EQ(TQor_InkModificationGetPercentage(changed, 1), 100);
  // The index picks the percentage and the row picks l, a or b: index 1 in row 2 is b[1], which is
  // 6. The last four cases lie just outside on either side and give 0.
  struct {
    int index, row;
    double difference;
  } cases[] = {{0, 0, 1}, {1, 0, 2}, {0, 1, 3}, {1, 2, 6}, {2, 0, 0}, {-1, 0, 0}, {0, 3, 0}, {0, -1, 0}};
  for (const auto& [index, row, difference] : cases)
    EXPECT_EQ(TQor_InkModificationGetModification(changed, index, row), difference) << index << " " << row;
  EXPECT_EQ(TQor_InkModificationGetPercentage(changed, 2), 0);
  EXPECT_EQ(TQor_InkModificationGetOpacity(changed), 0);
  const auto opaqueAsBefore = TQor_InkModificationNew("process", "Cyan", 2, percentages, rows, -0.5);
  // A negative opacity doesn't come back as given: -0.5 turns into -1.
  EXPECT_EQ(TQor_InkModificationGetOpacity(opaqueAsBefore), -1);

  EXPECT_FALSE(TQor_InkModificationNew("", "Cyan", 2, percentages, rows, 0));
  EXPECT_FALSE(TQor_InkModificationNew("process", nullptr, 2, percentages, rows, 0));
  for (const int count : {0, -1})
    EXPECT_FALSE(TQor_InkModificationNew("process", "Cyan", count, percentages, rows, 0));
  EXPECT_FALSE(TQor_InkModificationNew("process", "Cyan", 2, nullptr, rows, 0));
  EXPECT_FALSE(TQor_InkModificationNew("process", "Cyan", 2, percentages, nullptr, 0));
  EXPECT_EQ(TQor_InkModificationGetNumberOfPercentages(nullptr), -1);
}
