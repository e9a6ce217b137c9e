/*
 * Checks that a file is replaced as a whole or not at all. Most of the tests go through SaveFile
 * or through an AtomicFile, whose draft takes the place of the old content at Commit and vanishes
 * if it is destroyed before. Failures are provoked with limits, rights and killed writers, where a
 * child process takes the lasting changes so that the test program keeps its own state. Afterwards
 * the tests compare the content and often count the entries of the folder, which reveals drafts
 * left behind.
 */
#include "platform/files/files.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <boost/filesystem/directory.hpp>
#include <boost/filesystem/operations.hpp>
#include <csignal>
#include <functional>
#include <thread>

#include "platform/text/reasons.h"

namespace {

class Files : public testing::Test {
 protected:
  // Counts the direct entries of root, hidden names included, so a leftover draft changes the
  // result.
  std::ptrdiff_t Count() const { return std::distance(fs::directory_iterator(root), {}); }

  const TemporaryFolder folder;
  const fs::path root = folder.Path();
  const fs::path file = root / "file.json";
};

unsigned ModeOf(const fs::path& path) { return fs::status(path).permissions(); }

// What the test answers in a child process, which may change its rights and limits.
bool InChild(const std::function<bool()>& test) {
  const pid_t child = fork();
  if (child == 0) _exit(test() ? 0 : 1);
  int status = -1;
  waitpid(child, &status, 0);
  // The status is 0 only after a normal exit with 0, so a child ended by a signal counts as a
  // failure too.
  return status == 0;
}

}  // namespace

TEST_F(Files, ReadBackWhatWasSaved) {
  for (const std::size_t size : {0, 1, 65536, 1'000'000}) {
    std::string bytes(size, '\r');
    // Steps of 7 reach all 256 byte values, since 7 and 256 share no factor; that takes 1792
    // bytes, which the two larger sizes have.
    for (std::size_t i = 0; i < size; i += 7) bytes[i] = static_cast<char>(i);
    ASSERT_TRUE(SaveFile(file, bytes));
    EXPECT_TRUE(ReadFile(file) == bytes) << size;
  }
  EXPECT_EQ(Count(), 1);
  EXPECT_FALSE(ReadFile(root / "missing"));
  EXPECT_FALSE(ReadFile(root));
}

TEST_F(Files, KeepTheirContentUntilTheNewOneIsCommitted) {
  ASSERT_TRUE(SaveFile(file, "old"));
  {
    AtomicFile draft(file);
    draft.Stream() << "new";
    EXPECT_EQ(ReadFile(file), "old");
  }
  EXPECT_EQ(ReadFile(file), "old");
  EXPECT_EQ(Count(), 1);

  AtomicFile draft(file);
  draft.Stream() << "12345";
  // Writing goes on at offset 1, so "12345" becomes "1x345": a draft can be corrected before it is
  // committed.
  draft.Stream().seekp(1) << "x";
  EXPECT_TRUE(draft.Commit());
  EXPECT_EQ(ReadFile(file), "1x345");
  EXPECT_FALSE(draft.Commit());
}

TEST_F(Files, LoseTheDraftsOfKilledProgramsAlone) {
  const auto write = [&] {
    AtomicFile draft(file);
    draft.Stream() << "new";
    // Leaves without running the destructor of the draft, as a kill would, so the draft stays in
    // the folder.
    _exit(0);
    return true;
  };
  EXPECT_TRUE(InChild(write));
  ASSERT_TRUE(SaveFile(root / ".tqor-1-0", "one of several"));
  AtomicFile draft(file);
  // The three are the draft of the ended child, the saved ".tqor-1-0" and the open draft. Just the
  // first may go, and the open one must still commit.
  EXPECT_EQ(Count(), 3);
  RemoveAbandonedDrafts(root);
  RemoveAbandonedDrafts(root / "missing");
  EXPECT_EQ(Count(), 2);
  EXPECT_TRUE(draft.Commit());
}

TEST_F(Files, KeepTheirContentWhenTheDiskIsFull) {
  ASSERT_TRUE(SaveFile(file, "old"));
  // Both sizes exceed the limit of 4096 bytes. A short text may fail only when buffers are
  // flushed, a long one already while it is written.
  for (const std::size_t size : {5'000, 5'000'000})
    EXPECT_TRUE(InChild([&] {
      // Going over the limit raises SIGXFSZ, which would end the child; when it is ignored, the
      // write fails with an error instead.
      signal(SIGXFSZ, SIG_IGN);
      const rlimit limit{4096, 4096};
      return setrlimit(RLIMIT_FSIZE, &limit) == 0 && !SaveFile(file, std::string(size, 'n'));
    }));
  EXPECT_EQ(ReadFile(file), "old");
  EXPECT_EQ(Count(), 1);
}

TEST_F(Files, CannotBeSavedWhereNothingMayBeWritten) {
  fs::create_directory(root / "folder");
  ASSERT_TRUE(SaveFile(root / "protected", "old"));
  fs::permissions(root / "protected", fs::perms(0444));
  // A temporary folder has mode 0700, which would keep out the other user that the child may
  // become.
  fs::permissions(root, fs::perms(0777));
  EXPECT_TRUE(InChild([&] {
    // Root may write in spite of mode 0444, so the child gives up root first. The folder itself is
    // open to it, as saving "other" shows, so the refusal must come from the file's own mode.
    const bool anybody = geteuid() != 0 || setuid(65534) == 0;
    return anybody && !SaveFile(root / "protected", "new") && SaveFile(root / "other", "new");
  }));
  EXPECT_EQ(ReadFile(root / "protected"), "old");
  EXPECT_FALSE(SaveFile(root / "folder", "new"));
  // Drops the reasons that earlier failures left, so that the text below comes from one failure
  // alone.
  TakeReasons();
  const fs::path missing = root / "missing" / "file";
  EXPECT_FALSE(SaveFile(missing, "new"));
  EXPECT_EQ(TakeReasons(),
            "The file " + missing.string() + " could not be written: No such file or directory.\n");
  EXPECT_FALSE(SaveFile("/dev/null", "new"));
  EXPECT_FALSE(AtomicFile("").Stream());
  EXPECT_EQ(Count(), 3);
}

TEST_F(Files, KeepTheirRights) {
  // A new file gets 0666 without the bits of 027, which is 0640. The mask holds for the whole
  // process and is put back at once.
  const mode_t before = umask(027);
  ASSERT_TRUE(SaveFile(file, "a"));
  umask(before);
  EXPECT_EQ(ModeOf(file), 0640u);
  fs::permissions(file, fs::perms(0664));
  ASSERT_TRUE(SaveFile(file, "b"));
  EXPECT_EQ(ModeOf(file), 0664u);
  ASSERT_TRUE(SaveFile(file, "c", AtomicFile::Access::ownerOnly));
  EXPECT_EQ(ModeOf(file), 0600u);
}

TEST_F(Files, AreReplacedBehindSymbolicLinks) {
  fs::create_directory(root / "real");
  // The relative target counts from the folder of the link and does not exist yet: the first save
  // has to create it through both links, the second to replace it.
  fs::create_symlink("real/file", root / "link");
  fs::create_symlink(root / "link", root / "second");
  for (const char* content : {"first", "replaced"}) {
    ASSERT_TRUE(SaveFile(root / "second", content));
    EXPECT_TRUE(fs::is_symlink(root / "link"));
    EXPECT_EQ(ReadFile(root / "real" / "file"), content);
  }
}

TEST_F(Files, AreReadWholeWhileTheyAreReplaced) {
  // The length tells the version, so a reader can rebuild what it should have read: 100,027 bytes
  // must all be 'b', as 27 % 26 is 1. A mixture of two versions would differ.
  const auto version = [](int i) { return std::string(100'000 + i, static_cast<char>('a' + i % 26)); };
  ASSERT_TRUE(SaveFile(file, version(0)));
  std::atomic<bool> done = false;
  std::jthread writer([&] {
    for (int i = 1; i < 200; ++i) EXPECT_TRUE(SaveFile(file, version(i)));
    done = true;
  });
  while (!done) {
    const auto bytes = ReadFile(file);
    ASSERT_TRUE(bytes);
    ASSERT_TRUE(*bytes == version(bytes->size() - 100'000));
  }
}

TEST_F(Files, AreCreatedOnlyWhenMissing) {
  EXPECT_TRUE(CreateFileIfMissing(file));
  EXPECT_EQ(ReadFile(file), "");
  ASSERT_TRUE(SaveFile(file, "content"));
  EXPECT_TRUE(CreateFileIfMissing(file));
  EXPECT_EQ(ReadFile(file), "content");
  EXPECT_FALSE(CreateFileIfMissing(root));
  EXPECT_FALSE(CreateFileIfMissing(root / "missing" / "file"));
}

TEST_F(Files, TakeTheCurrentTimeWhenTouched) {
  ASSERT_TRUE(CreateFileIfMissing(file));
  const auto now = std::time(nullptr);
  for (const fs::path& path : {file, root}) {
    // A time far in the past makes the touch visible; the ASSERT proves that it was set.
    fs::last_write_time(path, 1000);
    ASSERT_EQ(GetFileState(path)->seconds, 1000);
    EXPECT_TRUE(TouchFile(path));
    EXPECT_NEAR(GetFileState(path)->seconds, now, 2);
  }
  EXPECT_FALSE(TouchFile(root / "missing"));
  EXPECT_FALSE(GetFileState(root / "missing"));
}

TEST_F(Files, HaveANewStateAfterEverySave) {
  ASSERT_TRUE(SaveFile(file, "a"));
  const auto state = GetFileState(file);
  EXPECT_EQ(GetFileState(file), state);
  // Both saves can fall into the same second, so the state must differ in more than its seconds.
  ASSERT_TRUE(SaveFile(file, "b"));
  EXPECT_NE(GetFileState(file), state);
}

TEST_F(Files, OfATemporaryFolderGoWithIt) {
  fs::path path;
  {
    const TemporaryFolder inner(root / "made" / "too");
    path = inner.Path();
    EXPECT_EQ(path.parent_path(), root / "made" / "too");
    EXPECT_EQ(ModeOf(path), 0700u);
    fs::create_directory(path / "folder");
    ASSERT_TRUE(SaveFile(path / "folder" / "file", "content"));
  }
  EXPECT_FALSE(fs::exists(path));
  ASSERT_TRUE(CreateFileIfMissing(file));
  // A file stands where the parent folder should be, and the failure shows as an empty path.
  EXPECT_TRUE(TemporaryFolder(file).Path().empty());
}
