/*
 * Checks how InkInfo compares, when it counts as empty and how Set treats a null name.
 */
#include "tqor/inkinfo.h"

#include <gtest/gtest.h>

#include <set>

using TQor::InkInfo;
using TQor::InkSetInk;

TEST(InkInfo, NamesOneInkInAnyLetterCase) {
  // The set finds duplicates by the less-than operator, so one entry shows that ordering ignores
  // letter case too.
  const std::set<InkInfo> inks{InkInfo("process", "Cyan"), InkInfo("PROCESS", "cyan"),
                               InkInfo(InkSetInk::Cyan)};
  EXPECT_EQ(inks.size(), 1u);
  EXPECT_FALSE(InkInfo("a", "") == InkInfo("", "a"));
  // The ink name is compared before the book name; the other way round "a" would come last.
  EXPECT_LT(InkInfo("a", ""), InkInfo("", "a"));
}

TEST(InkInfo, IsEmptyWithoutNames) {
  for (const InkInfo& ink :
       {InkInfo(), InkInfo(nullptr, nullptr), InkInfo(static_cast<InkSetInk>(9)), InkInfo(InkSetInk::None)}) {
    EXPECT_TRUE(ink.IsEmpty());
    EXPECT_EQ(ink, InkInfo());
  }
}

TEST(InkInfo, KeepsANameThatIsNotGiven) {
  InkInfo ink("process", "Cyan");
  // Null leaves the book as it was, so only the ink changes.
  ink.Set(nullptr, "Black");
  EXPECT_EQ(ink, InkInfo(InkSetInk::Black));
  EXPECT_STREQ(ink.GetInkNamePtr(), "Black");
  EXPECT_STREQ(ink.GetBookNamePtr(), "process");
}
