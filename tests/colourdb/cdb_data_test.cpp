/*
 * Checks how a folder of colour groups keeps its content on disk, using several handles on one
 * folder to stand for programs that share it. Changes gather in a CDB_DATA and hold the folder's
 * lock; cdb_update_group writes them out and cdb_unlock gives them up, and until then another
 * handle sees the old state and is refused changes of its own. The tests therefore look through a
 * second or fresh handle, or at the files themselves. Further tests fill the disk, kill a writing
 * process, damage files, replace a press, and read what other programs wrote.
 */
#include "colourdb/cdb_data.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <functional>
#include <random>
#include <thread>

#include "library/tlibrary.h"
#include "platform/files/locks.h"
#include "platform/text/names.h"
#include "platform/text/topic_text.h"
#include "process/tprocfac.h"
#include "support/full_disk.h"
#include "support/library_tree.h"
#include "support/sample_library.h"
#include "tqor/inkdatabase.h"
#include "tqor/process.h"

namespace {

using Values = std::vector<double>;

constexpr const char* kFolder = "idb.Spots_cdb";

class ColourFolder : public testing::Test {
 protected:
  ColourFolder() {
    fs::create_directories(files);
    EXPECT_TRUE(cdbi_gr_create_group(library, kFolder));
  }

  // For tests that write thousands of files.
  void KeepInMemory() {
    // Has to run before a test opens the folder: it deletes what the constructor made and puts a
    // link to a folder in memory in its place, so the list of groups has to be created again.
    fs::remove_all(files);
    fs::create_directory_symlink(memory.Path(), files);
    ASSERT_TRUE(cdbi_gr_create_group(library, kFolder));
  }
  // Each stands for a program of its own.
  std::shared_ptr<CDB_DATA> Open() const { return cdb_open(library, kFolder); }
  // As the folder lists them.
  std::vector<std::string> ListGroups() const {
    constexpr std::string_view kStart = "gr_";
    std::vector<std::string> names;
    // Reads the file itself, not a CDB_DATA, so tests see what reached the disk; a missing file
    // counts as an empty list.
    const TopicText list = TopicText::Parse(ReadFile(files / "cdb_group.res").value_or(""));
    for (const RdbTopic& topic : list.Topics())
      if (topic.name.starts_with(kStart) && topic.name != "gr_global")
        names.push_back(TQor_DecodeIllegalCharacters(topic.name.substr(kStart.size())));
    return names;
  }
  // The last two values stay fixed, so lightness alone tells one version of a colour from another.
  ColourHandle Lab(double lightness, std::string_view name = "Red") const {
    return std::make_shared<TCOLOR>(library, name, "lab", Values{lightness, 20, -30});
  }
  ColourHandle Spectrum(double value) const {
    // Round brackets matter: this makes 36 equal values, while braces would make a list of two.
    return std::make_shared<TCOLOR>(library, "", "spec", Values(36, value));
  }
  // Gives -1 for a colour that isn't found, which no colour in these tests has as its lightness.
  static double LightnessOf(CDB_DATA& folder, std::string_view group, std::string_view colour = "Red") {
    const ColourHandle found = cdb_get_color(folder, group, colour);
    return found ? found->GetStoredValues()[0] : -1;
  }

  const LibraryTree tree;
  const TemporaryFolder memory{"/dev/shm"};
  const std::shared_ptr<TQorLibrary> handle = tree.Open();
  const std::shared_ptr<TLibrary> library = handle->Get();
  const fs::path files = tree.root / "w/idb/Spots_cdb";
};

std::vector<std::string> NamesOf(const ColourGroup& group) {
  std::vector<std::string> names;
  for (const auto& colour : group.GetColours()) names.push_back(colour.name);
  return names;
}

}  // namespace

TEST_F(ColourFolder, ShowsChangesToOthersWhenTheyAreComplete) {
  const auto mine = Open(), theirs = Open();
  ASSERT_TRUE(mine && theirs);
  EXPECT_FALSE(cdb_open(library, "idb.Missing_cdb"));
  EXPECT_TRUE(cdb_gr_add_group(*mine, "Warm Reds"));
  EXPECT_TRUE(cdbi_add_color(*mine, "warm reds", Lab(50)));
  // Spectrum gives a colour without a name, so the options supply it. "Global" is also a topic
  // that the colour files keep for themselves, and the two must not mix.
  EXPECT_TRUE(cdbi_add_color(*mine, "Warm Reds", Spectrum(0.25), {.name = "Global"}));
  EXPECT_EQ(LightnessOf(*mine, "Warm Reds"), 50);
  // Until the update, the second handle neither sees the new group nor may add one of its own,
  // since the first holds the lock.
  EXPECT_FALSE(cdb_gr_group_exists(*theirs, "Warm Reds"));
  EXPECT_FALSE(cdb_gr_add_group(*theirs, "Others"));

  const JointFiles::Change book{tree.root / "w/idb/idb_Spots.res", "with its colours"};
  EXPECT_TRUE(cdb_update_group(*mine, {&book, 1}));
  EXPECT_EQ(ReadFile(book.file), book.content);
  EXPECT_EQ(ListGroups(), std::vector<std::string>{"warm reds"});
  EXPECT_EQ(LightnessOf(*theirs, "WARM REDS"), 50);
  EXPECT_EQ(cdb_get_color(*theirs, "warm reds", "Global")->GetStoredValues()[35], 0.25);
  EXPECT_EQ(cdb_get_color(*theirs, "warm reds", "Global")->GetName(), "Global");
  const auto group = FindColourGroup(*theirs, "Warm Reds");
  EXPECT_EQ(group, FindColourGroup(*theirs, "Warm Reds"));
  EXPECT_EQ(group->GetSettings().type, 101);
  EXPECT_EQ(group->GetSettings().pages, 1);

  // What was given up leaves nothing, and what was handed out stays.
  EXPECT_TRUE(cdbi_rem_col(*theirs, "Warm Reds", "Red"));
  // The handle sees its own pending removal; cdb_unlock drops it, and the stored 50 returns.
  EXPECT_EQ(LightnessOf(*theirs, "Warm Reds"), -1);
  cdb_unlock(*theirs);
  EXPECT_EQ(LightnessOf(*theirs, "Warm Reds"), 50);
  EXPECT_TRUE(cdb_gr_rem_group(*mine, "Warm Reds") && cdb_update_group(*mine));
  EXPECT_FALSE(FindColourGroup(*theirs, "Warm Reds"));
  EXPECT_EQ(NamesOf(*group), (std::vector<std::string>{"Red", "Global"}));
  // With the group gone, the list is the one file that may remain: no colour files, and no lock
  // file either.
  for (const auto& entry : fs::directory_iterator(files)) EXPECT_EQ(entry.path().filename(), "cdb_group.res");
}

TEST_F(ColourFolder, RefusesWhatItCannotKeepAndStaysAsItWas) {
  const auto folder = Open();
  for (const char* const group : {"spots", "closed", "a", "a_b"})
    ASSERT_TRUE(cdb_gr_add_group(*folder, group));
  ASSERT_TRUE(cdbi_add_color(*folder, "spots", Lab(50)));
  ASSERT_TRUE(cdbi_add_color(*folder, "closed", Lab(50)));
  ASSERT_TRUE(cdbi_gr_set_group_wp(*folder, "closed", 1));
  ASSERT_TRUE(cdb_update_group(*folder));
  const auto before = tree.Content();

  const auto unknown = std::make_shared<TCOLOR>(library, "Red", "missing", Values{1});
  // Group names match whatever their case, so "SPOTS" is taken already, while removal matches
  // colours exactly: "red" doesn't find "Red". "closed" is write-protected, which blocks removal
  // of the group as well as changes to its colours.
  const std::function<bool()> changes[] = {
      [&] { return cdb_gr_add_group(*folder, "SPOTS"); },
      [&] { return cdb_gr_add_group(*folder, std::string(100, '/')); },
      [&] { return cdb_gr_rem_group(*folder, "missing"); },
      [&] { return cdb_gr_rem_group(*folder, "closed"); },
      [&] { return cdbi_add_color(*folder, "missing", Lab(1)); },
      [&] { return cdbi_add_color(*folder, "closed", Lab(1, "New")); },
      [&] { return cdbi_add_color(*folder, "spots", Lab(1)); },
      [&] { return cdbi_add_color(*folder, "spots", Lab(1, "")); },
      [&] { return cdbi_add_color(*folder, "spots", unknown, {.replaces = true}); },
      [&] { return cdbi_rem_col(*folder, "closed", "Red"); },
      [&] { return cdbi_rem_col(*folder, "spots", "red"); },
      [&] { return cdb_gr_set_proc_support(*folder, "spots", "spec", true); },
  };
  for (std::size_t i = 0; i < std::size(changes); ++i) {
    EXPECT_FALSE(changes[i]()) << i;
    // A refused change must not keep the lock, and the update after it must find nothing to write.
    EXPECT_FALSE(flock_held(files / "cdb_lock.lock")) << i;
    EXPECT_TRUE(cdb_update_group(*folder)) << i;
    EXPECT_EQ(tree.Content(), before) << i;
  }

  // A full disk loses nothing either.
  EXPECT_TRUE(cdbi_add_color(*folder, "spots", Lab(60), {.replaces = true}));
  {
    // The disk is full for this block alone. The change stays pending after the failure, so the
    // same handle can write it later without adding the colour again.
    const FullDisk full;
    EXPECT_FALSE(cdb_update_group(*folder));
  }
  EXPECT_EQ(LightnessOf(*Open(), "spots"), 50);
  EXPECT_TRUE(cdb_update_group(*folder));
  EXPECT_EQ(LightnessOf(*Open(), "spots"), 60);
}

TEST_F(ColourFolder, OnlyReadsWhatWasShipped) {
  const auto folder = Open();
  ASSERT_TRUE(cdb_gr_add_group(*folder, "spots") && cdbi_add_color(*folder, "spots", Lab(50)) &&
              cdb_update_group(*folder));
  fs::create_directories(tree.root / "r/idb");
  fs::rename(files, tree.root / "r/idb/Spots_cdb");
  const auto before = tree.Content();
  EXPECT_EQ(LightnessOf(*folder, "spots"), 50);
  EXPECT_FALSE(cdbi_rem_col(*folder, "spots", "Red"));
  EXPECT_EQ(tree.Content(), before);
}

// The file of "a" in "lab_wp" could be that of "a_lab" in "wp".
TEST_F(ColourFolder, KeepsTheFilesOfGroupsApart) {
  const auto folder = Open();
  const auto white = std::make_shared<TCOLOR>(library, "White", "lab_wp", Values{1, 0, 0, 96, 100, 82});
  ASSERT_TRUE(cdb_gr_add_group(*folder, "a") && cdbi_add_color(*folder, "a", white));
  // As long as this process is stored for "a", its file is cdb_a_lab_wp.res, the very name "a_lab"
  // would need for "wp", so adding that group is refused.
  EXPECT_EQ(cdb_get_color(*folder, "a", "White")->GetProcess(), "lab_wp");
  EXPECT_FALSE(cdb_gr_add_group(*folder, "a_lab"));
  ASSERT_TRUE(cdbi_rem_col(*folder, "a", "White") && cdb_update_group(*folder));

  ASSERT_TRUE(cdb_gr_add_group(*folder, "a_lab") && cdbi_add_color(*folder, "a_lab", Lab(50)));
  ASSERT_TRUE(cdbi_add_color(*folder, "a", white));
  // With "a_lab" there first, the colour is kept in xyz instead, which avoids the shared file
  // name.
  EXPECT_EQ(cdb_get_color(*folder, "a", "White")->GetProcess(), "xyz");
  // Removing "a" must not take along files that start with cdb_a_ but belong to "a_lab".
  EXPECT_TRUE(cdb_gr_rem_group(*folder, "a") && cdb_update_group(*folder));
  EXPECT_EQ(LightnessOf(*Open(), "a_lab"), 50);
}

// The list keeps its counts in a topic that could be that of a group.
TEST_F(ColourFolder, MayHaveAGroupOfAnyName) {
  const auto folder = Open();
  ASSERT_TRUE(cdb_gr_add_group(*folder, "Global") && cdbi_add_color(*folder, "global", Lab(50)));
  ASSERT_TRUE(cdb_gr_add_group(*folder, "Next") && cdb_update_group(*folder));
  // The group "Global" has to get a topic name other than gr_global, which ListGroups leaves out;
  // otherwise it would be missing here.
  EXPECT_EQ(ListGroups(), (std::vector<std::string>{"global", "next"}));
  EXPECT_EQ(LightnessOf(*Open(), "Global"), 50);
  EXPECT_EQ(FindColourGroup(*folder, "next")->GetSettings().type, 102);
}

// As programs before this one left them: with copies of the colours in further processes, and with amounts of
// ink that somebody has entered.
TEST_F(ColourFolder, ReadsWhatOtherProgramsWroteAndLeavesThemNothingOld) {
  const auto write = [&](const char* name, const std::string& text) {
    ASSERT_TRUE(SaveFile(files / name, text));
  };
  write(
      "cdb_group.res",
      "[_internal_]\n[gr_global]\nnrog=1\nmtnr=101\n[gr_pms]\nuwp=0\nwp=0\nnroc=3\nnrop=1\nn2groc=1\nabbr=1\n"
      "psx=1\npsy=1\nmncx=5\nmncy=5\ntype_nr=101\nsupproc= lab xyz pms\n");
  write("cdb_pms_gen.res",
        "[_internal_]\n[global]\ndate=x\n[Red]\ncepm=lab 1 0 0 0 0\n[Green]\ncepm=lab 1 1 0 1 "
        "0\n[wb]\ncepm=lab 1 2 0 2 0\n");
  write("cdb_pms_lab.res", "[global]\n[Red]\nv=50 60 40\n[Green]\nv=50 -60 40\n[wb]\nv=20 5 -40\n");
  const std::string copies = "[global]\n[Red]\nv=1 2 3\n[Green]\nv=1 2 3\n[wb]\nv=1 2 3\n";
  write("cdb_pms_xyz.res", copies);
  write("cdb_pms_unknown.res", copies);
  write("pmsshrt.dat", "Warm Black,wb\n");

  const auto folder = Open();
  EXPECT_EQ(LightnessOf(*folder, "pms", "Warm Black"), 20);
  const auto xyz = cdbi_get_col(*folder, "pms", "Red", "xyz");
  ASSERT_TRUE(xyz);
  // Lightness 50 gives Y = 100 * ((50 + 16) / 116)^3, about 18.4; the old copy in the xyz file
  // would give 2.
  EXPECT_NEAR((*xyz)[1], 18.4, 0.1);

  EXPECT_TRUE(cdbi_add_color(*folder, "pms", Lab(70), {.replaces = true}));
  EXPECT_TRUE(cdbi_rem_col(*folder, "pms", "wb"));
  EXPECT_TRUE(cdb_update_group(*folder));
  EXPECT_EQ(NamesOf(*FindColourGroup(*Open(), "pms")), (std::vector<std::string>{"Green", "Red"}));
  const auto text = ReadFile(files / "cdb_pms_gen.res");
  // Positions are counted anew: Green goes from "lab 1 1 0 1 0" to "lab 1 0 0 1 0", and the
  // replaced Red now follows it with 1 as its second number.
  EXPECT_NE(text->find("lab 1 0 0 1 0"), text->npos) << *text;
  EXPECT_NE(text->find("lab 1 1 0 2 0"), text->npos) << *text;
  // Of global, Red, Green and wb, the copies must lose the replaced Red and the removed wb, which
  // leaves two topics. That holds even for a process that the list doesn't name for this group.
  for (const char* const file : {"cdb_pms_xyz.res", "cdb_pms_unknown.res"})
    EXPECT_EQ(TopicText::Parse(*ReadFile(files / file)).Topics().size(), 2u) << file;
}

// Tables of older books, and amounts of ink that somebody has entered.
TEST_F(ColourFolder, KeepsValuesThatWereGivenByHand) {
  for (const bool isTable : {false, true}) {
    ProcHeader header = MakeHeaderOfKind("print");
    header.name = isTable ? "Table" : "pms";
    header.isTable = isTable;
    header.inks = {{"Cyan", ""}, {"Black", ""}};
    ASSERT_EQ(library->GetProcFac()->AddProc(header), 0);
  }
  const auto folder = Open();
  ASSERT_TRUE(cdb_gr_add_group(*folder, "spots", {.processes = {{"lab"}}}));
  for (const char* const name : {"Red", "Blue"}) ASSERT_TRUE(cdbi_add_color(*folder, "spots", Lab(50, name)));
  ASSERT_TRUE(cdb_update_group(*folder));
  for (const char* const file : {"cdb_spots_pms.res", "cdb_spots_table.res"})
    ASSERT_TRUE(SaveFile(files / file, "[global]\n[Red]\nv=150 20\n[Blue]\nv=10 20\n"));

  const auto after = Open();
  ASSERT_TRUE(cdbi_add_color(*after, "spots", Lab(60, "Blue"), {.replaces = true}));
  ASSERT_TRUE(cdb_gr_set_group_caching(*after, "spots", "spec"));
  // First with the change pending, then after it was written. Red keeps its amounts; Blue has lost
  // them because its colour was replaced, and yet the group goes on supporting both presses.
  for (const bool isWritten : {false, true}) {
    for (const char* const process : {"pms", "Table"}) {
      EXPECT_EQ(cdbi_get_col(*after, "spots", "Red", process), (Values{150, 20}));
      EXPECT_FALSE(cdbi_get_col(*after, "spots", "Blue", process));
      EXPECT_TRUE(cdb_group_supports_proc(*after, process, "spots"));
    }
    ASSERT_TRUE(isWritten || cdb_update_group(*after));
  }
  // The colours are stored in lab, so its support can't be withdrawn. That of pms can, and its
  // file goes with it.
  EXPECT_FALSE(cdb_gr_set_proc_support(*after, "spots", "lab", false));
  EXPECT_TRUE(cdb_gr_set_proc_support(*after, "spots", "pms", false) && cdb_update_group(*after));
  EXPECT_FALSE(fs::exists(files / "cdb_spots_pms.res"));
}

TEST_F(ColourFolder, TellsWhichPressesItHasTablesFor) {
  // The presses after Sheetfed differ from it in one point each: three inks, not complete, not
  // listed in the group below, or not a table.
  const struct {
    const char* name;
    int inks;
    bool isTable, isComplete;
  } presses[] = {{"Sheetfed", 4, true, true},
                 {"Three", 3, true, true},
                 {"Unmeasured", 4, true, false},
                 {"Elsewhere", 4, true, true},
                 {"Plain", 4, false, true}};
  for (const auto& [name, inks, isTable, isComplete] : presses) {
    ProcHeader header = MakeHeaderOfKind("print");
    header.name = name;
    header.guiName = std::string(name) + " press";
    header.isTable = isTable;
    header.isComplete = isComplete;
    for (const char* const ink : {"Cyan", "Magenta", "Yellow", "Black"})
      if (std::ssize(header.inks) < inks) header.inks.push_back({ink, "process"});
    ASSERT_EQ(library->GetProcFac()->AddProc(header), 0);
  }
  const auto folder = Open();
  ASSERT_TRUE(
      cdb_gr_add_group(*folder, "spots", {.processes = {{"Sheetfed", "Three", "Unmeasured", "Plain"}}}));
  ASSERT_TRUE(cdb_update_group(*folder));

  using TQor::InkSet;
  // Zero inks sets no limit on their number, and a null book none on the group, so "Elsewhere"
  // joins in. A book that isn't found gives an empty list, unlike a null one.
  const struct {
    int inks;
    const char* book;
    InkSet inkSet;
    bool completeOnly;
    std::vector<std::string> found;
  } cases[] = {{0, "Spots", InkSet::Unknown, true, {"Sheetfed", "Three"}},
               {0, "Spots", InkSet::Unknown, false, {"Sheetfed", "Three", "Unmeasured"}},
               {3, "Spots", InkSet::Unknown, true, {"Three"}},
               {0, "Spots", InkSet::CMYK, true, {"Sheetfed"}},
               {0, nullptr, InkSet::CMYK, true, {"Sheetfed", "Elsewhere"}},
               {0, "No such book", InkSet::Unknown, true, {}}};
  for (const auto& [inks, book, inkSet, completeOnly, found] : cases) {
    const auto names = TQor_GetConversionTableProcesses(handle, inks, book, inkSet, completeOnly);
    EXPECT_EQ(std::vector<std::string>(names.begin(), names.end()), found);
    const auto shown = TQor_GetConversionTableNames(handle, inks, book, inkSet, completeOnly);
    ASSERT_EQ(shown.size(), found.size());
    for (std::size_t i = 0; i < shown.size(); ++i) EXPECT_EQ(shown[i], found[i] + " press");
  }
  EXPECT_TRUE(TQor_GetConversionTableNames(nullptr, 0, "Spots", InkSet::Unknown, true).empty());
}

TEST(ColoursOfAPress, AreNewWhenItWasReplaced) {
  const SampleCopy sample;
  const auto handle = TQor_Init(sample.root.string());
  const auto library = handle->Get();
  const auto put = [&](TQor::OverprintModel model, std::initializer_list<const char*> names) {
    std::vector<std::shared_ptr<TInk>> inks;
    for (const char* const name : names) inks.push_back(TIDB_GetInk(handle, "process", name));
    const auto press = TQor_ProcNew(handle, inks, -1, "", nullptr, 0, nullptr, model);
    return TQor_ProcSave(press, "Press", true, nullptr, nullptr) == 0;
  };
  ASSERT_TRUE(put(TQor::OverprintModel::Classic, {"Cyan", "Yellow"}));
  fs::create_directories(sample.root / "w/idb/Spots_cdb");
  ASSERT_TRUE(cdbi_gr_create_group(library, kFolder));
  const auto folder = cdb_open(library, kFolder);
  ASSERT_TRUE(cdb_gr_add_group(*folder, "spots", {.processes = {{"Press", "lab"}}}));
  // Stored as amounts of the press's two inks, while Lime is stored in lab. look() thus converts
  // in both directions, from the press and into it.
  const auto green = std::make_shared<TCOLOR>(library, "Green", "Press", Values{150, 120});
  ASSERT_TRUE(cdbi_add_color(*folder, "spots", green));
  ASSERT_TRUE(cdbi_add_color(*folder, "spots",
                             std::make_shared<TCOLOR>(library, "Lime", "lab", Values{70, -30, 40})));
  ASSERT_TRUE(cdb_update_group(*folder));

  const auto look = [&] {
    return std::pair(cdbi_get_col(*folder, "spots", "Green", "lab"),
                     cdbi_get_col(*folder, "spots", "Lime", "Press"));
  };
  const auto before = look();
  const int number = library->GetChangeNumber();
  ASSERT_TRUE(before.first && before.second);
  EXPECT_EQ(look(), before);
  // Same inks, another overprint model: both conversions change although the folder does not, so
  // results from before must not come back.
  ASSERT_TRUE(put(TQor::OverprintModel::Generic, {"Cyan", "Yellow"}));
  EXPECT_GT(library->GetChangeNumber(), number);
  EXPECT_NE(look().first, before.first);
  EXPECT_NE(look().second, before.second);

  // Amounts of other inks mean nothing.
  ASSERT_TRUE(put(TQor::OverprintModel::Classic, {"Cyan", "Magenta", "Yellow"}));
  // Green still has two amounts, but the press now takes three inks, so there is nothing to
  // convert. Lime starts from lab and simply gets three amounts.
  EXPECT_FALSE(look().first);
  EXPECT_FALSE(cdb_color_get_values(green, "lab"));
  EXPECT_FALSE(cdb_color_get_xyz(green, nullptr, nullptr, TQor::RenderingIntent::Absolute));
  EXPECT_EQ(look().second->size(), 3u);
}

// They put changes in place that they find unfinished.
TEST_F(ColourFolder, CanBeChangedAlthoughOthersRead) {
  auto reader = flock_get(files / "cdb_lock.lock");
  ASSERT_TRUE(reader);
  // Lets go of the lock after 30 ms, so cdb_lock_for_write has to wait for it instead of giving
  // up. The thread is declared after reader and so joins before reader is destroyed.
  const std::jthread reading([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    reader.reset();
  });
  EXPECT_TRUE(cdb_lock_for_write(*Open()));
}

// One program after the other changes a twentieth of the groups.
TEST_F(ColourFolder, HoldsEachChangeWholeOrNotAtAllWhenProgramsAreKilled) {
  constexpr int kGroups = 2'000, kParts = 20, kKills = 50;
  KeepInMemory();
  const auto nameOf = [](int group) { return "Ink " + std::to_string(group); };
  const auto change = [&](CDB_DATA& folder) {
    // The lock comes before the version is read; otherwise another program could write between the
    // reading and the change, and the count would be wrong.
    if (!cdb_lock_for_write(folder)) return false;
    const int version = static_cast<int>(LightnessOf(folder, "version")) + 1;
    bool isDone = cdbi_add_color(folder, "version", Lab(version), {.replaces = true});
    // Version 23 changes groups 3, 23, 43 and so on up to 1983, 100 in all.
    for (int group = version % kParts; group < kGroups; group += kParts)
      isDone &= cdbi_add_color(folder, nameOf(group), Lab(version), {.replaces = true});
    // The group "odd" exists exactly while the version is odd, so the list of groups is tested
    // along with the colours.
    isDone &= version % 2 ? cdb_gr_add_group(folder, "odd") : cdb_gr_rem_group(folder, "odd");
    return isDone && cdb_update_group(folder);
  };
  const auto mine = Open();
  ASSERT_TRUE(cdb_gr_add_group(*mine, "version") && cdbi_add_color(*mine, "version", Lab(0)));
  for (int group = 0; group < kGroups; ++group)
    ASSERT_TRUE(cdb_gr_add_group(*mine, nameOf(group)) && cdbi_add_color(*mine, nameOf(group), Lab(0)));
  ASSERT_TRUE(cdb_update_group(*mine));

  std::mt19937 random(std::random_device{}());
  // The counter hides the function of the same name, hence ::kill below.
  for (int kill = 0; kill < kKills; ++kill) {
    const pid_t other = fork();
    // The child changes the folder without end and leaves this loop through the kill alone, so it
    // doesn't reach the checks below.
    if (other == 0)
      for (const auto theirs = Open();;) change(*theirs);
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 100'000));
    ::kill(other, SIGKILL);
    // Waits until the process is gone; its locks are released with it, which the next line relies
    // on.
    waitpid(other, nullptr, 0);
    ASSERT_FALSE(flock_held(files / "cdb_lock.lock"));

    const int version = static_cast<int>(LightnessOf(*mine, "version"));
    ASSERT_EQ(cdb_gr_group_exists(*mine, "odd"), version % 2 == 1);
    for (int group = 0; group < kGroups; ++group) {
      // The last version that changed this group. For version 23 and group 5, (23 - 5) % 20 is 18,
      // giving 5. For version 7 and group 10 the remainder is -3, which becomes 17, giving -10:
      // the group was not changed yet and still has 0.
      const int last = version - ((version - group) % kParts + kParts) % kParts;
      ASSERT_EQ(LightnessOf(*mine, nameOf(group)), std::max(last, 0)) << group << " after " << version;
    }
    ASSERT_TRUE(change(*mine));
  }
  EXPECT_EQ(ListGroups().size(), kGroups + 1 + cdb_gr_group_exists(*mine, "odd"));
}

TEST_F(ColourFolder, SurvivesDamagedFiles) {
  KeepInMemory();
  const auto folder = Open();
  ASSERT_TRUE(cdb_gr_add_group(*folder, "spots") && cdbi_add_color(*folder, "spots", Lab(50)) &&
              cdbi_add_color(*folder, "spots", Lab(60, "Blue")) && cdb_update_group(*folder));
  // A fixed seed, so a failure comes back with the same damage.
  std::mt19937 random(1);
  for (const char* const name : {"cdb_group.res", "cdb_spots_gen.res", "cdb_spots_lab.res"}) {
    const std::string sound = *ReadFile(files / name);
    // Nothing is compared here: whatever the text, reading the listed groups and converting their
    // colours has to end without a crash. The folder may fail to open, and a group may fail to be
    // found.
    const auto examine = [&](const std::string& text) {
      std::ofstream((files / name).c_str(), std::ios::binary) << text;
      const auto damaged = Open();
      for (const std::string& group : damaged ? ListGroups() : std::vector<std::string>())
        if (const auto read = FindColourGroup(*damaged, group))
          for (const auto& colour : read->GetColours()) cdbi_get_col(*damaged, group, colour.name, "xyz");
    };
    // Cuts the file after each byte, from empty up to one byte short.
    for (std::size_t size = 0; size < sound.size(); ++size) examine(sound.substr(0, size));
    for (int i = 0; i < 1'000; ++i) {
      std::string text = sound;
      for (int flips = 0; flips < 3; ++flips) text[random() % text.size()] ^= 1 << random() % 8;
      examine(text);
    }
    // Puts the sound file back, so that one file at a time is damaged and the check after the loop
    // reads good ones.
    examine(sound);
  }
  EXPECT_EQ(LightnessOf(*Open(), "spots", "Blue"), 60);

  // A colour that goes into a file without content stays there.
  ASSERT_TRUE(SaveFile(files / "cdb_spots_lab.res", ""));
  const auto emptied = Open();
  EXPECT_TRUE(cdbi_add_color(*emptied, "spots", Lab(70), {.replaces = true}) && cdb_update_group(*emptied));
  EXPECT_EQ(LightnessOf(*Open(), "spots"), 70);
}
