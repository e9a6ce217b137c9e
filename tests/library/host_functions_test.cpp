/*
 * Exercises the TQor_ functions that pass plain C strings, pointers and status numbers. They cover
 * legal names, lists of functions and a cache file whose entries are found by topic and key. The
 * cache test writes and flushes through one handle, then reads through a second one.
 */
#include <gtest/gtest.h>

#include <array>
#include <string>

#include "platform/files/files.h"
#include "tqor/cache_file.h"
#include "tqor/colour.h"
#include "tqor/names.h"

TEST(LegalNames, ReplaceWhatFilesCannotHold) {
  std::array<char, 400> name;
  // The result is 1 when the name had to change and 0 when it was copied as it is. Book names turn
  // spaces and dots into underscores, ink names turn underscores and dots into spaces.
  EXPECT_EQ(TQor_MakeLegalInkBookName("Spot 1.a", name.data()), 1);
  EXPECT_STREQ(name.data(), "Spot_1_a");
  EXPECT_EQ(TQor_MakeLegalProcName("Press", name.data()), 0);
  EXPECT_STREQ(name.data(), "Press");
  EXPECT_EQ(TQor_MakeLegalInkName("Spot_1.a", name.data()), 1);
  EXPECT_STREQ(name.data(), "Spot 1 a");

  // The 255th byte would be the first half of a character.
  TQor_MakeLegalInkName((std::string(254, 'x') + "é").c_str(), name.data());
  EXPECT_EQ(name.data(), std::string(254, 'x'));
}

TEST(HostLists, AreInTheOrderOfTheirNumbers) {
  EXPECT_EQ(TQor_GetDifferenceFunctionListSize(0), 6);
  EXPECT_GT(TQor_GetColorSpaceListSize(), 0);
  int densities = 0;
  // The count is optional: a null pointer is accepted and gives the same list.
  EXPECT_EQ(TQor_GetDensityFunctionList(&densities), TQor_GetDensityFunctionList(nullptr));
  EXPECT_EQ(densities, 9);
}

TEST(HostCacheFiles, KeepWhatWasWritten) {
  const TemporaryFolder folder;
  const std::string path = (folder.Path() / "index.res").string();
  {
    const auto file = TQor_CacheFileNew(path.c_str(), 0);
    ASSERT_TRUE(file);
    EXPECT_EQ(TQor_CacheFileChangeInt(file, "a", "number", 7), 0);
    EXPECT_EQ(TQor_CacheFileChangeDouble(file, "b", "share", 0.25), 0);
    EXPECT_EQ(TQor_CacheFileChangeString(file, "c d", "name", "x = [y]", true, true), 0);
    // The flush comes before the handle leaves its scope, so that the entries are in the file for
    // the next one.
    EXPECT_EQ(TQor_CacheFileFlush(file), 0);
  }
  const auto file = TQor_CacheFileNew(path.c_str(), 0);
  int number = 0;
  double share = 0;
  std::array<char, 5> text;
  EXPECT_EQ(TQor_CacheFileSearchInt(file, "a", "number", &number), 0);
  EXPECT_EQ(TQor_CacheFileSearchDouble(file, "b", "share", &share), 0);
  // A buffer of 5 holds four characters and the closing zero. The longer text is cut to "x = " and
  // the call still returns 0.
  EXPECT_EQ(TQor_CacheFileSearchString(file, "c d", "name", text.data(), text.size(), true, true), 0);
  EXPECT_EQ(number, 7);
  EXPECT_EQ(share, 0.25);
  EXPECT_STREQ(text.data(), "x = ");
  EXPECT_NE(TQor_CacheFileSearchInt(file, "a", "other", &number), 0);

  // The scan keeps its position in state, which has to start at 0. Three topics were written: a, b
  // and "c d".
  int topics = 0, state = 0;
  while (TQor_CacheFileTopicScan(file, &state)) ++topics;
  EXPECT_EQ(topics, 3);
  EXPECT_EQ(TQor_CacheFileFlush(nullptr), -1);
  EXPECT_FALSE(TQor_CacheFileNew("/no/such/folder/index.res", 0));
  EXPECT_FALSE(TQor_CacheFileNew(nullptr, 0));
  EXPECT_EQ(TQor_CacheFileChangeString(file, "a", "empty", nullptr, false, false), 0);
  EXPECT_NE(TQor_CacheFileSearchInt(file, nullptr, nullptr, &number), 0);
}
