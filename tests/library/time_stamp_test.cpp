/*
 * Checks how TTimeStamp follows the time of a file, of a marker file that it creates itself, and
 * of no file at all. IsUpToDate compares the file with the remembered time, Update takes over a
 * newer time, and Touch renews a marker so that other stamps notice.
 */
#include "library/time_stamp.h"

#include <gtest/gtest.h>

#include <boost/filesystem/operations.hpp>
#include <ctime>

#include "platform/files/files.h"

namespace {

class TimeStamps : public testing::Test {
 protected:
  const TemporaryFolder folder;
  const fs::path file = folder.Path() / "timestamp";
};

}  // namespace

TEST_F(TimeStamps, TellWhetherAFileIsStillTheOneThatWasRead) {
  ASSERT_TRUE(SaveFile(file, "content"));
  fs::last_write_time(file, 1000);
  TTimeStamp stamp(file, false);
  EXPECT_EQ(stamp.GetTime(), 1000);
  struct {
    std::time_t fileTime;
    bool upToDate;
    // An older file counts as up to date and Update does not go back: after 1001 a file time of
    // 900 leaves the stamp at 1001.
    std::int64_t updated;
  } cases[] = {{1000, true, 1000}, {1001, false, 1001}, {900, true, 1001}, {1002, false, 1002}};
  for (const auto& [fileTime, upToDate, updated] : cases) {
    fs::last_write_time(file, fileTime);
    EXPECT_EQ(stamp.IsUpToDate(), upToDate) << fileTime;
    EXPECT_EQ(stamp.Update(), 0);
    EXPECT_TRUE(stamp.IsUpToDate());
    EXPECT_EQ(stamp.GetTime(), updated);
  }
  EXPECT_TRUE(stamp.IsNewerThan(TTimeStamp(file / "missing", false)));
  EXPECT_FALSE(stamp.IsNewerThan(stamp));
}

TEST_F(TimeStamps, SeeAFileAppearAndVanish) {
  TTimeStamp stamp(file, false);
  EXPECT_EQ(stamp.GetTime(), -1);
  // A file that was never there is no change, so the stamp with time -1 is up to date. Touch does
  // not create it.
  EXPECT_TRUE(stamp.IsUpToDate());
  EXPECT_EQ(stamp.Update(), 0);
  EXPECT_EQ(stamp.Touch(), -1);
  EXPECT_FALSE(fs::exists(file));

  ASSERT_TRUE(SaveFile(file, "content"));
  EXPECT_FALSE(stamp.IsUpToDate());
  EXPECT_EQ(stamp.Update(), 0);
  EXPECT_TRUE(stamp.IsUpToDate());

  fs::remove(file);
  const auto time = stamp.GetTime();
  // A file that was seen before and is gone does count as a change. Update then fails and keeps
  // the last time.
  EXPECT_FALSE(stamp.IsUpToDate());
  EXPECT_EQ(stamp.Update(), -1);
  EXPECT_FALSE(stamp.IsUpToDate());
  EXPECT_EQ(stamp.GetTime(), time);
}

TEST_F(TimeStamps, OfMarkerFilesAreTouchedForOthersToSee) {
  TTimeStamp own(file, true);
  // With true the constructor creates the missing file, and it is empty.
  EXPECT_EQ(ReadFile(file), "");
  fs::last_write_time(file, 1000);
  TTimeStamp other(file, true);
  EXPECT_EQ(other.GetTime(), 1000);
  const auto now = std::time(nullptr);
  EXPECT_EQ(own.Touch(), 0);
  // One second of slack allows for a file time slightly behind the clock.
  EXPECT_GE(own.GetTime(), now - 1);
  EXPECT_TRUE(own.IsUpToDate());
  EXPECT_FALSE(other.IsUpToDate());
  // Only the file is created, not its folder, so the time stays -1.
  EXPECT_EQ(TTimeStamp(folder.Path() / "missing" / "timestamp", true).GetTime(), -1);
}

TEST(TimeStampsWithoutAFile, AreAlwaysUpToDate) {
  const auto now = std::time(nullptr);
  TTimeStamp stamp;
  EXPECT_GE(stamp.GetTime(), now);
  stamp.SetTime(5);
  EXPECT_TRUE(stamp.IsUpToDate());
  EXPECT_EQ(stamp.Update(), 0);
  // Without a file, Update replaces the time of 5 with the current one.
  EXPECT_GE(stamp.GetTime(), now);
  EXPECT_EQ(stamp.Touch(), -1);
}
