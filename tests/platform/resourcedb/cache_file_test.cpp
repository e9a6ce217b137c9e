/*
 * Checks a file of topics and items that several programs may change at once. TCacheFile reads the
 * file when it is constructed, edits stay in memory, and Save merges them with what the file holds
 * by then. The tests cover encoded names, walks over topics, merging, damaged files that must not
 * be overwritten, and many processes of which some are killed while they work.
 */
#include "platform/resourcedb/cache_file.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <random>
#include <sstream>
#include <thread>

#include "platform/files/files.h"
#include "platform/text/messages.h"

using enum TCacheFile::Form;

class CacheFile : public testing::Test {
 protected:
  // A missing file gives a text of its own, so tests can tell it from an empty one.
  std::string Written() const { return ReadFile(file_).value_or("no file"); }

  // Must stand before file_, whose initialiser uses its path.
  const TemporaryFolder folder_;
  const fs::path file_ = folder_.Path() / "zelqor_proc_link.res";
};

TEST_F(CacheFile, TellsWhetherItCanBeUsed) {
  // Status 4 means that there is no file and none was made, 0 that it can be used, and 1 that the
  // path is no usable file. The second argument true makes an empty file at once.
  EXPECT_EQ(TCacheFile(file_, false).GetStatus(), 4);
  EXPECT_EQ(Written(), "no file");
  EXPECT_EQ(TCacheFile(file_, true).GetStatus(), 0);
  EXPECT_EQ(Written(), "");
  EXPECT_EQ(TCacheFile(file_, false).GetStatus(), 0);
  EXPECT_EQ(TCacheFile(folder_.Path(), false).GetStatus(), 1);
  EXPECT_EQ(TCacheFile(folder_.Path() / "missing" / "a.res", true).GetStatus(), 1);
}

TEST_F(CacheFile, KeepsNumbersAndTextsUnderTheirNames) {
  TCacheFile file(file_, false);
  file.AddItem("Press A", "kmap", 7, plain);
  file.AddItem("Press A", "gamma", 1.0 / 3, plain);
  file.AddItem("Press A", "large", 100000.0, plain);
  // The form after the value belongs to the topic and the next one to the value. A plain name is
  // encoded, so this stored topic is the same as the plain "Press A" above, and the slash in the
  // value becomes ~2f.
  file.AddItem("Press~20A", "gcr_name", "My/Set", stored, plain);
  // Replaces the 7 but keeps the place of the item; as a stored value the text keeps its blank.
  file.AddItem("Press A", "kmap", "8 channels", plain, stored);
  ASSERT_TRUE(file.Save());
  EXPECT_EQ(file.GetStatus(), 0);
  // The first line announces that the file closes with the line end, which lets a reader notice a
  // file that was cut.
  EXPECT_EQ(Written(),
            "last=end\n[Press~20A]\nkmap=8 channels\n"
            "gamma=0.3333333333333333\nlarge=100000\ngcr_name=My~2fSet\nend\n");

  const TCacheFile read(file_, false);
  // A number is read from the start of the value, so "8 channels" gives 8, while "My~2fSet" below
  // gives nothing.
  EXPECT_EQ(read.Search<int>("Press~20A", "kmap"), 8);
  EXPECT_EQ(read.Search<int>("Press A", "large", plain), 100000);
  EXPECT_EQ(read.Search<double>("Press A", "gamma", plain), 1.0 / 3);
  EXPECT_EQ(read.Search<std::string>("Press A", "gcr_name", plain), "My~2fSet");
  EXPECT_EQ(read.Search<std::string>("Press A", "gcr_name", plain, plain), "My/Set");
  EXPECT_EQ(read.Search<int>("Press A", "Kmap", plain), std::nullopt);
  EXPECT_EQ(read.Search<int>("Press A", "gcr_name", plain), std::nullopt);
  EXPECT_EQ(read.Search<int>("press~20a", "kmap"), std::nullopt);
}

TEST_F(CacheFile, TopicsAreWalkedCopiedAndEmptied) {
  ASSERT_TRUE(SaveFile(file_, "[a]\nx=1\n[b]\ny=2\n[c]\nz=3\n"));
  TCacheFile file(file_, false);
  std::string walked;
  for (auto* topic = file.ScanTopics(true); topic; topic = file.ScanTopics(false)) {
    walked += topic->name;
    // The topic under the walk is removed after its name was read, and the walk must still go on
    // to c.
    if (topic->name == "b") file.RemoveTopic("b", stored);
  }
  EXPECT_EQ(walked, "abc");
  EXPECT_EQ(file.ScanTopics(false), nullptr);
  EXPECT_EQ(TCacheFile::TopicAsText(*file.ScanTopics(true)), "[a]\nx=1\n");

  // Reads the file as it is on disk, still with b, because nothing has been saved yet.
  const TCacheFile old(file_, false);
  // Adding a topic that exists empties it, so x is gone from a.
  file.AddTopic("a", stored);
  EXPECT_TRUE(file.CopyTopic(old, "b"));
  EXPECT_FALSE(file.CopyTopic(old, "d"));
  EXPECT_FALSE(file.RemoveTopic("d", stored));
  ASSERT_TRUE(file.Save());
  EXPECT_EQ(Written(), "last=end\n[a]\n[b]\ny=2\n[c]\nz=3\nend\n");
}

TEST_F(CacheFile, TakesTextsFromItsOwnTopics) {
  TCacheFile file(file_, false);
  file.AddTopic("0", stored);
  const RdbTopic* last = file.ScanTopics(true);
  // The value passed in is the name inside a topic of the same file, so AddItem must not lose it
  // when the new topic makes the storage grow. In round 1 topic 1 gets the value 0, then the walk
  // steps on to topic 1.
  for (int i = 1; i < 100; ++i, last = file.ScanTopics(false))
    file.AddItem(std::to_string(i), "before", last->name, stored, stored);
  for (int i = 1; i < 100; ++i) EXPECT_EQ(file.Search<int>(std::to_string(i), "before"), i - 1);
}

TEST_F(CacheFile, SaveKeepsWhatOthersChanged) {
  ASSERT_TRUE(SaveFile(file_, "[a]\nx=1\n[b]\nx=1\n[c]\nx=1\n"));
  TCacheFile first(file_, false), second(file_, false);
  EXPECT_TRUE(first == second);
  first.AddItem("a", "x", 2, stored);
  first.RemoveTopic("b", stored);
  first.AddItem("new", "x", 2, stored);
  ASSERT_TRUE(first.Save());
  EXPECT_FALSE(first.TookOutsideChanges());

  // second still holds the state from before first was saved. Its Save must write only its own
  // changes, so x=2 in a, the removal of b and the topic new survive.
  second.AddItem("c", "x", 3, stored);
  second.AddItem("last", "x", 3, stored);
  ASSERT_TRUE(second.Save());
  EXPECT_TRUE(second.TookOutsideChanges());
  EXPECT_EQ(Written(), "last=end\n[a]\nx=2\n[c]\nx=3\n[new]\nx=2\n[last]\nx=3\nend\n");
  // Save also takes the changes of others into memory.
  EXPECT_EQ(second.Search<int>("new", "x"), 2);

  // Without changes of its own Save writes nothing: the file stays as it is, without the line that
  // announces its end.
  ASSERT_TRUE(SaveFile(file_, "[a]\n"));
  EXPECT_TRUE(second.Save());
  EXPECT_FALSE(second.TookOutsideChanges());
  EXPECT_EQ(Written(), "[a]\n");
}

TEST_F(CacheFile, IsNotWrittenOverWhenItIsDamaged) {
  TCacheFile file(file_, false);
  for (const char* const topic : {"a", "b", "c"}) file.AddItem(topic, "x", 1, stored);
  ASSERT_TRUE(file.Save());
  const std::string whole = Written();

  std::vector<std::string> damaged{std::string(50, '\0'), "\x8f\x1c[\x07", whole + std::string(9, '\0')};
  // Cuts begin right after the first line and stop two characters short of the whole, so the cut
  // that loses just the last newline is left out.
  for (std::size_t size = whole.find('\n') + 1; size < whole.size() - 1; ++size)
    damaged.push_back(whole.substr(0, size));
  for (const std::string& bytes : damaged) {
    ASSERT_TRUE(SaveFile(file_, bytes));
    // Empties the log, so that exactly one message can be expected from the constructor.
    TakeMessages();
    TCacheFile later(file_, false);
    EXPECT_EQ(later.GetStatus(), 1) << bytes;
    EXPECT_THAT(TakeMessages(),
                testing::ElementsAre(testing::Field(&LoggedMessage::text,
                                                    testing::HasSubstr(file_.string() + " is damaged"))));
    // A topic counts only when the next one follows it, since its own end might be cut off: after
    // [a] and x=1 alone, a is not found.
    EXPECT_EQ(later.Search<int>("a", "x").has_value(), bytes.find("[b]") != bytes.npos) << bytes;
    later.AddItem("d", "x", 1, stored);
    EXPECT_FALSE(later.Save());
    EXPECT_EQ(Written(), bytes);
  }

  // As they are made, as other programs leave them, and as the last topic leaves them.
  for (const char* const bytes : {"", "\n", "[a]\nx=1", "last=end\nend\n"}) {
    ASSERT_TRUE(SaveFile(file_, bytes));
    TCacheFile later(file_, false);
    EXPECT_EQ(later.GetStatus(), 0) << bytes;
    later.AddItem("d", "x", 1, stored);
    EXPECT_TRUE(later.Save()) << bytes;
  }
}

TEST_F(CacheFile, LosesNoTopicOfManyProcesses) {
  constexpr int kProcesses = 8, kTopics = 100;
  const TemporaryFolder memory("/dev/shm");  // on a disk they would mostly wait for the disk
  const fs::path shared = memory.Path() / "shared.res";
  // Children report a topic here once it is saved, and the parent later looks for the reported
  // names in the file.
  int reports[2];
  ASSERT_EQ(pipe(reports), 0);
  const auto start = [&](const std::string& process) {
    const pid_t child = fork();
    if (child != 0) return child;
    for (int i = 0; i < kTopics; ++i) {
      const std::string topic = process + "_" + std::to_string(i) + "\n";
      TCacheFile file(shared, true);
      file.AddItem(topic.substr(0, topic.size() - 1), "value", i, stored);
      while (!file.Save()) continue;
      // A write this short to a pipe is not mixed with those of other processes, so names stay
      // whole.
      if (write(reports[1], topic.data(), topic.size()) < 0) break;
    }
    // Leaves without running the destructors of the objects copied from the parent.
    _exit(0);
  };
  std::vector<pid_t> children;
  for (int i = 1; i < kProcesses; ++i) children.push_back(start(std::to_string(i)));

  const auto expectWhole = [&] {
    TCacheFile file(shared, false);
    // Status 4 is allowed, because the first child may not have made the file yet; 1 would mean
    // damage.
    ASSERT_NE(file.GetStatus(), 1);
    for (auto* topic = file.ScanTopics(true); topic; topic = file.ScanTopics(false))
      EXPECT_TRUE(topic->Find("value")) << topic->name;
  };
  std::mt19937 random(1);
  for (int victim = 0; victim < 20; ++victim) {
    const pid_t child = start("victim" + std::to_string(victim));
    // Up to 9,999 microseconds, so that the kill hits different steps of the victim's work.
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 10'000));
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    expectWhole();
  }
  // The pipe is read only after this wait, so it must hold the names of all children: at most 7 *
  // 490 + 20 * 1,200 = 27,430 bytes, below the usual 64 KiB of a Linux pipe.
  for (const pid_t child : children) waitpid(child, nullptr, 0);
  // The parent's writing end must be closed too, or the read below would never see the end of the
  // pipe.
  close(reports[1]);

  std::string names;
  for (char buffer[4096]; const auto count = read(reports[0], buffer, sizeof buffer);) {
    ASSERT_GT(count, 0);
    names.append(buffer, count);
  }
  close(reports[0]);
  // The seven survivors report 700 names, and victims may add some before they are killed.
  EXPECT_GE(std::ranges::count(names, '\n'), (kProcesses - 1) * kTopics);

  const TCacheFile file(shared, false);
  std::istringstream lines(names);
  for (std::string name; std::getline(lines, name);) EXPECT_TRUE(file.Search<int>(name, "value")) << name;
}
