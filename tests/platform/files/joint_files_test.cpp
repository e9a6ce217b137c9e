/*
 * Tests that a group of files changes together, also when the writer is killed halfway. Replace
 * takes the list of changes and returns false if it could not make them; Finish settles what an
 * interrupted Replace left behind, and must run before the files are read again. The fixture gives
 * JointFiles a root and the path of its record, and Content takes a snapshot of the whole tree, so
 * that leftover records and drafts show up as well as wrong texts.
 */
#include "platform/files/joint_files.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <boost/filesystem/directory.hpp>
#include <boost/filesystem/operations.hpp>
#include <map>
#include <random>
#include <thread>

#include "platform/files/files.h"

namespace {

class JointFilesTest : public testing::Test {
 protected:
  using Change = JointFiles::Change;

  JointFilesTest() {
    for (const char* const place : {"a", "b"}) fs::create_directory(root / place);
  }

  // Maps paths relative to root to their texts and leaves out folders. A file that cannot be read
  // appears with an empty text.
  std::map<std::string, std::string> Content() const {
    std::map<std::string, std::string> content;
    for (const auto& entry : fs::recursive_directory_iterator(root))
      if (!IsDirectory(entry.path()))
        content[entry.path().lexically_relative(root).native()] = ReadFile(entry.path()).value_or("");
    return content;
  }

  const TemporaryFolder folder{"/dev/shm"};  // as thousands of files are written again and again
  const fs::path root = folder.Path();
  // Uses root, which uses folder, so the three members must stay in this order.
  const JointFiles files{root, root / "a/all.tmp"};
};

}  // namespace

TEST_F(JointFilesTest, AllChangeOrNone) {
  const Change first[] = {{root / "a/1", "1"}, {root / "b/2", "2", root / "b/2.bck"}, {root / "b/3", "3"}};
  ASSERT_TRUE(files.Replace(first));
  // An empty text writes an empty file, while no text removes the file. The third path receives
  // the content from before the change: "2" here, not "".
  const Change second[] = {{root / "a/1", "new"}, {root / "b/2", "", root / "b/2.bck"}, {root / "b/3", {}}};
  ASSERT_TRUE(files.Replace(second));
  const auto before = Content();
  EXPECT_EQ(before, (std::map<std::string, std::string>{{"a/1", "new"}, {"b/2", ""}, {"b/2.bck", "2"}}));

  fs::create_directory(root / "b/folder");
  // A folder can be neither overwritten nor removed as a file, "a/1" is a file and can hold
  // nothing, and an empty path names no file.
  const Change impossible[] = {
      {root / "b/folder", "x"}, {root / "b/folder", {}}, {root / "a/1/4", "x"}, {"", "x"}};
  for (const Change& last : impossible) {
    // The impossible change comes last, after one that replaces, one that removes and one that
    // creates, so none of these may remain in effect.
    const Change changes[] = {{root / "a/1", "newer"}, {root / "b/2", {}}, {root / "b/4", "4"}, last};
    EXPECT_FALSE(files.Replace(changes)) << last.file;
    EXPECT_EQ(Content(), before) << last.file;
  }
}

TEST_F(JointFilesTest, AreAllOldOrAllNewAfterTheProgramWasKilled) {
  constexpr int kFiles = 100, kRounds = 100;
  const auto write = [&](int version) {
    std::vector<Change> changes;
    for (int i = 0; i < kFiles; ++i)
      changes.push_back({root / (i % 2 ? "a" : "b") / std::to_string(i), std::to_string(version)});
    // This file exists after odd versions only, so removal and creation are interrupted too, not
    // just replacement.
    changes.push_back({root / "odd", version % 2 ? std::optional("") : std::nullopt});
    return files.Replace(changes);
  };
  ASSERT_TRUE(write(0));
  std::mt19937 random(std::random_device{}());
  int last = 0;
  for (int round = 0; round < kRounds; ++round) {
    const pid_t writer = fork();
    if (writer == 0)
      for (int version = last + 1;; ++version) write(version);
    // A random wait of less than 20 ms lets the kill hit different steps of the writing.
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 20'000));
    kill(writer, SIGKILL);
    waitpid(writer, nullptr, 0);
    ASSERT_TRUE(files.Finish());
    auto content = Content();
    const int version = std::stoi(content["a/1"]);
    // erase returns 1 if the file was there, which must match an odd version. It also takes the
    // file out, so that exactly the 100 numbered ones remain to be counted.
    ASSERT_EQ(content.erase("odd"), version % 2) << "round " << round;
    ASSERT_EQ(content.size(), kFiles) << "round " << round;
    for (const auto& [file, text] : content) ASSERT_EQ(text, std::to_string(version)) << file;
    // A version that was seen once must not be lost again by a later kill.
    ASSERT_GE(version, last);
    last = version;
  }
}

TEST_F(JointFilesTest, IgnoreRecordsThatAreDamagedOrLeadElsewhere) {
  const auto text = [](std::initializer_list<std::string_view> parts) {
    std::string joined;
    // Ends each part with a zero byte, the last one too.
    for (const std::string_view part : parts) joined.append(part) += '\0';
    return joined;
  };
  ASSERT_TRUE(SaveFile(root / "kept", "kept"));
  fs::create_directory(root / "inner");
  const JointFiles inner(root / "inner", root / "inner/all.tmp");
  // Besides empty and meaningless records, these name the file "kept" outside the inner root by a
  // relative path, by an absolute one and in first place. The last record breaks off without its
  // closing zero.
  const std::string records[] = {"",
                                 "x",
                                 text({".tqor-1", "-../kept", ""}),
                                 text({".tqor-1", "-" + (root / "kept").native(), ""}),
                                 text({"../kept", "-1", ""}),
                                 text({".tqor-1"}) + "-kep"};
  for (const char* const name : {"all.tmp", "all.new"})
    for (const std::string& record : records) {
      ASSERT_TRUE(SaveFile(root / "inner" / name, record));
      EXPECT_TRUE(inner.Finish());
      // A refused record must be cleared away as well, and Finish still reports success.
      EXPECT_TRUE(fs::is_empty(root / "inner")) << record;
      EXPECT_EQ(ReadFile(root / "kept"), "kept") << record;
    }
}
