/*
 * Values of three kinds are written to a cache file, flushed, and read back through a second
 * handle, followed by calls with null or unusable arguments. In this test 0 means success, and a
 * failed open gives a null handle.
 */
#include "tqor/cache_file.h"

#include <gtest/gtest.h>

#include <array>
#include <string>

#include "platform/files/files.h"

TEST(HostCacheFiles, KeepWhatWasWritten) {
  const TemporaryFolder folder;
  const std::string path = (folder.Path() / "index.res").string();
  {
    // The inner block releases this handle before the file is opened again, so the values below
    // have to come from disk.
    const auto file = TQor_CacheFileNew(path.c_str(), 0);
    ASSERT_TRUE(file);
    EXPECT_EQ(TQor_CacheFileChangeInt(file, "a", "number", 7), 0);
    EXPECT_EQ(TQor_CacheFileChangeDouble(file, "b", "share", 0.25), 0);
    EXPECT_EQ(TQor_CacheFileChangeString(file, "c d", "name", "x = [y]", true, true), 0);
    EXPECT_EQ(TQor_CacheFileFlush(file), 0);
  }
  const auto file = TQor_CacheFileNew(path.c_str(), 0);
  int number = 0;
  double share = 0;
  std::array<char, 5> text;
  EXPECT_EQ(TQor_CacheFileSearchInt(file, "a", "number", &number), 0);
  EXPECT_EQ(TQor_CacheFileSearchDouble(file, "b", "share", &share), 0);
  // The buffer holds five characters, so "x = [y]" is cut to "x = " and its terminating zero. A
  // cut text still counts as found.
  EXPECT_EQ(TQor_CacheFileSearchString(file, "c d", "name", text.data(), text.size(), true, true), 0);
  EXPECT_EQ(number, 7);
  EXPECT_EQ(share, 0.25);
  EXPECT_STREQ(text.data(), "x = ");
  EXPECT_NE(TQor_CacheFileSearchInt(file, "a", "other", &number), 0);

  // state carries the position of the scan between calls and has to start at 0. The topics are
  // "a", "b" and "c d".
  int topics = 0, state = 0;
  while (TQor_CacheFileTopicScan(file, &state)) ++topics;
  EXPECT_EQ(topics, 3);
  EXPECT_EQ(TQor_CacheFileFlush(nullptr), -1);
  EXPECT_FALSE(TQor_CacheFileNew("/no/such/folder/index.res", 0));
  EXPECT_FALSE(TQor_CacheFileNew(nullptr, 0));
  EXPECT_EQ(TQor_CacheFileChangeString(file, "a", "empty", nullptr, false, false), 0);
  EXPECT_NE(TQor_CacheFileSearchInt(file, nullptr, nullptr, &number), 0);
}
