/*
 * Checks that the documents of an ink book change on disk as one set, even if the disk is full, a
 * file cannot be put in place or the writer is killed. Each document carries a number, and the
 * tests read these numbers back to see which save a document came from.
 */
#include "ink/book/book_files.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <nlohmann/json.hpp>
#include <random>
#include <thread>

#include "library/tlibrary.h"
#include "platform/files/locks.h"
#include "support/full_disk.h"
#include "support/library_tree.h"

using nlohmann::json;
using TQor::EncryptionType;
using enum InkBookFiles::Document;

namespace {

class InkBookFilesTest : public testing::Test {
 protected:
  static std::shared_ptr<const json> Document(int number) {
    return std::make_shared<json>(json{{"number", number}, {"padding", std::string(1'000, 'x')}});
  }
  // The saves use numbers from 0 up, so -1 can only mean that there was no document to read.
  int NumberIn(InkBookFiles::Document document) const {
    const auto read = files.Read(document);
    return read ? read->at("number").get<int>() : -1;
  }

  const LibraryTree tree;
  const std::shared_ptr<TLibrary> library = std::make_shared<TLibrary>(tree.root, fs::path());
  const InkBookFiles files{library, "My. book", 0, EncryptionType::None};
};

}  // namespace

TEST_F(InkBookFilesTest, AreWrittenTogetherOrNotAtAll) {
  EXPECT_TRUE(files.Write({{inks, Document(1)}, {tints, Document(2)}, {events, Document(3)}}));
  // The full stop and the space of the book's name are escaped by their hexadecimal codes, 2e and
  // 20.
  EXPECT_TRUE(fs::exists(tree.root / "w/idb/tintsandoverprints/My~2e~20book.json"));
  EXPECT_EQ(NumberIn(events), 3);
  EXPECT_EQ(NumberIn(conversionTables), -1);

  const auto before = tree.Content();
  {
    const FullDisk full;
    EXPECT_FALSE(files.Write({{inks, std::make_shared<json>(json::object())}, {tints, Document(4)}}));
  }
  EXPECT_EQ(tree.Content(), before);

  EXPECT_TRUE(files.Write({{tints, Document(5)}}));
  EXPECT_EQ(NumberIn(inks), 1);
  EXPECT_EQ(NumberIn(tints), 5);

  // The inks are in place already when the last document turns out to have none.
  fs::create_directories(files.GetPath(conversionTables));
  // A directory stands where the last file belongs, so this write fails, and the inks and tints
  // must read as before.
  EXPECT_FALSE(files.Write({{inks, Document(6)}, {tints, Document(6)}, {conversionTables, Document(6)}}));
  fs::remove(files.GetPath(conversionTables));
  EXPECT_EQ(NumberIn(inks), 1);
  EXPECT_EQ(NumberIn(tints), 5);
  EXPECT_TRUE(files.RemoveAll());
  EXPECT_EQ(NumberIn(inks), -1);
  for (const auto& [file, content] : tree.Content()) EXPECT_FALSE(file.stem() == "My~2e~20book") << file;
}

TEST_F(InkBookFilesTest, BelongTogetherAfterTheProgramWasKilled) {
  ASSERT_TRUE(files.Write({{inks, Document(0)}, {tints, Document(0)}}));
  std::mt19937 random(std::random_device{}());
  for (int round = 0; round < 100; ++round) {
    const pid_t writer = fork();
    if (writer == 0) {
      // The child never leaves its loop, so the lock is still held when it is killed. The check
      // after the rounds shows that it does not outlive its holder.
      const auto lock = files.Lock();
      for (int i = 1;; ++i) files.Write({{inks, Document(i)}, {tints, Document(i)}});
    }
    // The kill comes after 1,000 to 3,999 microseconds, so it can hit any stage of a save.
    std::this_thread::sleep_for(std::chrono::microseconds(1'000 + random() % 3'000));
    kill(writer, SIGKILL);
    waitpid(writer, nullptr, 0);
    // Which save survived does not matter, only that both documents come from the same one.
    ASSERT_EQ(NumberIn(tints), NumberIn(inks)) << "round " << round;
  }
  EXPECT_FALSE(files.IsLocked());
}

// What a save left behind that was given up before others changed the book.
TEST_F(InkBookFilesTest, IgnoreLeftoversOfOtherInks) {
  ASSERT_TRUE(files.Write({{inks, Document(1)}, {tints, Document(1)}}));
  const auto leave = [&](const std::string& text) {
    SaveFile(files.GetPath(tints, JsonFileKind::Temporary), text);
  };
  // Cut off in the middle, this is no valid JSON, and the stored tints count.
  leave("{\"number\": 2");
  EXPECT_EQ(NumberIn(tints), 1);
  leave("{\"number\": 3}");
  // This leftover is complete, but the inks are now dated later than it, so it does not belong to
  // them. Reading also removes it.
  fs::last_write_time(files.GetPath(inks), std::time(nullptr) + 100);
  EXPECT_EQ(NumberIn(tints), 1);
  EXPECT_FALSE(fs::exists(files.GetPath(tints, JsonFileKind::Temporary)));
}
