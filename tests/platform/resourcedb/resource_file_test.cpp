/*
 * Checks the functions that keep topics and items of a resource file in an Rdb. Files are read
 * into it, edits stay in memory until rdb_flush, and rdb_err gives the outcome of the last call.
 * Topics can also be listed from the start or from a place in the Rdb, which has to stay right
 * when topics are added or removed.
 */
#include "platform/resourcedb/resource_file.h"

#include <gmock/gmock.h>

#include "platform/files/files.h"

using testing::ElementsAre;

class ResourceFile : public testing::Test {
 protected:
  // Names from the cursor on, as they are listed.
  static std::vector<std::string> List(Rdb& db, int cursor) {
    // rdb_list_topic changes the cursor itself; with 0 kept, the list would start again in each
    // round.
    std::vector<std::string> names;
    while (const auto name = rdb_list_topic(db, cursor)) names.push_back(*name);
    return names;
  }

  std::string Written() const { return ReadFile(file_).value_or("no file"); }

  const TemporaryFolder folder_;
  const fs::path file_ = folder_.Path() / "cdb_group.res";
};

TEST_F(ResourceFile, AppearsWithItsContentOnFlush) {
  const auto db = rdb_open_create(file_);
  ASSERT_TRUE(db);
  EXPECT_TRUE(rdb_add_topic(*db, "General"));
  EXPECT_TRUE(rdb_add_topic(*db, "Pair_0"));
  EXPECT_TRUE(rdb_add_item(*db, "general", "nrog", "1"));
  EXPECT_TRUE(rdb_add_item(*db, "Pair_0", "v", "0 0.5"));
  // Names match in any case here, so this replaces the 1 and keeps the spelling nrog.
  EXPECT_TRUE(rdb_add_item(*db, "General", "NROG", "2"));
  EXPECT_EQ(Written(), "no file");
  EXPECT_TRUE(rdb_flush(*db));
  EXPECT_EQ(Written(), "[General]\nnrog=\t2\n[Pair_0]\nv=\t0 0.5\n");
  EXPECT_EQ(Written(), rdb_text(*db).Format("=\t"));
}

TEST_F(ResourceFile, ChangesOnlyOnFlushAndIsReadAgainOnPush) {
  ASSERT_TRUE(SaveFile(file_, "[gr_global]\nnrog=\t0; groups\ndate=\ttoday\n"));
  const auto db = rdb_open_push(file_);
  ASSERT_TRUE(db);
  // The number ends before the semicolon, but the whole text stays the value, as the search below
  // shows.
  EXPECT_EQ(rdb_search_int(*db, "GR_global", "nrog"), 0);
  EXPECT_TRUE(rdb_modify(*db, "gr_global", "nrog", "-17"));
  EXPECT_EQ(rdb_search_int(*db, "gr_global", "nrog"), -17);

  // Reading the file again replaces the -17, which was never flushed.
  EXPECT_TRUE(rdb_push_rfile(*db, file_));
  EXPECT_EQ(*rdb_search(*db, "gr_global", "nrog"), "0; groups");
  EXPECT_TRUE(rdb_remove_item(*db, "gr_global", "nrog"));
  EXPECT_TRUE(rdb_flush(*db));
  EXPECT_EQ(Written(), "[gr_global]\ndate=\ttoday\n");

  const auto state = GetFileState(file_);
  // Nothing has changed since the last flush, so the file must not be touched.
  EXPECT_TRUE(rdb_flush(*db));
  EXPECT_EQ(GetFileState(file_), state);
}

TEST_F(ResourceFile, TellsWhatFailed) {
  ASSERT_TRUE(SaveFile(file_, "[a]\nx=text\n"));
  const auto db = rdb_open();
  // The call under test is an argument and so runs before rdb_err is asked for its code.
  const auto expectError = [&](bool done, int error) {
    EXPECT_FALSE(done);
    EXPECT_EQ(rdb_err(*db), error);
  };
  ASSERT_TRUE(rdb_push_rfile(*db, file_));
  expectError(rdb_search(*db, "b", "x"), rdbNoTopic);
  expectError(rdb_search(*db, "A", "x"), rdbNoTopic);
  expectError(rdb_search(*db, "a", "y"), rdbNoItem);
  expectError(rdb_modify(*db, "a", "y", ""), rdbNoItem);
  expectError(rdb_add_item(*db, "b", "x", ""), rdbNoTopic);
  expectError(rdb_remove_topic(*db, "b"), rdbNoTopic);
  expectError(rdb_add_topic(*db, "_internal_"), rdbNoTopic);
  expectError(rdb_search_int(*db, "a", "x").has_value(), rdbNoNumber);
  // Places count from 0 and _internal_ takes the first, so with a there are only 0 and 1.
  expectError(rdb_posat_topic(*db, 2), rdbNoTopic);
  EXPECT_FALSE(db->changed);

  expectError(rdb_push_rfile(*db, folder_.Path() / "missing.res"), rdbNoFile);
  rdb_set_case(*db, NameCase::any);
  EXPECT_TRUE(rdb_search(*db, "A", "X"));
  EXPECT_EQ(rdb_err(*db), rdbFine);

  // Gives the flush a change to write; without one it could leave the file alone.
  rdb_add_topic(*db, "b");
  db->path = folder_.Path() / "missing" / "a.res";
  expectError(rdb_flush(*db), rdbNotWritten);
  // Fails at once when the folder is missing, though a file would be written only on flush.
  EXPECT_FALSE(rdb_open_create(db->path));
  EXPECT_FALSE(rdb_open_push(db->path));
}

TEST_F(ResourceFile, ListsItsTopicsFromAnyPlace) {
  const auto db = rdb_open();
  for (const auto name : {"global", "cyan", "red", "green"}) rdb_add_topic(*db, name);
  EXPECT_EQ(rdb_get_nr_topics(*db), 5);
  EXPECT_THAT(List(*db, 0), ElementsAre("_internal_", "global", "cyan", "red", "green"));
  // Cursor 1 goes on behind the current place, which is the end after a full list.
  EXPECT_THAT(List(*db, 1), ElementsAre());

  EXPECT_TRUE(rdb_posat_topic(*db, 3));
  rdb_add_item(*db, "global", "nr", "3");
  // Adding cyan again moves it to the end. red slides from place 3 to 2 but stays current, and
  // cursor 2 lists from the current topic on.
  rdb_add_topic(*db, "cyan");
  EXPECT_THAT(List(*db, 2), ElementsAre("red", "green", "cyan"));

  EXPECT_TRUE(rdb_posat_topic(*db, 2));
  // With the current topic gone, cursor 1 must still go on with its successor green and not skip
  // it.
  EXPECT_TRUE(rdb_remove_topic(*db, "red"));
  EXPECT_THAT(List(*db, 1), ElementsAre("green", "cyan"));
}
