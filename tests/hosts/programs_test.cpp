/*
 * Starts a host program as separate processes on a library tree and checks what this process finds
 * there afterwards. Some tests let the processes finish, alone or side by side, and compare the
 * library with what they should have stored. Others kill them after a random time and demand that
 * the tree holds either the old state or the new one. The fixture supplies the copy of the library
 * and the calls to start a process and to wait for it; a kill is followed by such a wait, so that
 * the process is gone before the tree is read.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <boost/filesystem/operations.hpp>
#include <chrono>
#include <map>
#include <random>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "hosts/tint_on_papers.h"
#include "support/cloud.h"
#include "support/library_tree.h"
#include "support/sample_library.h"
#include "tqor/facade.h"
#include "tqor/ink.h"
#include "tqor/inkdatabase.h"
#include "tqor/inklimit.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_archives.h"
#include "tqor/strategy_inks.h"
#include "tqor/strategy_settings.h"
#include "tqor/tqor_db.h"

using TQor::SynchronizationResult;

namespace {

constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc",
                     *kShared = "Shared.icc";

// Other programs on a library of their own.
class Programs : public testing::Test {
 protected:
  const SampleCopy sample;
  // Taken from the copy, which has to be declared first to be initialised first.
  const std::string root = sample.root.string();

  pid_t Start(const char* command, std::vector<std::string> names) const {
    return StartOn(root, command, std::move(names));
  }
  // Static and with its own library, for the test that aims at a fresh copy in each round. The
  // arguments become the program, the command, the library and then the names. The pointers are
  // collected after the insertion, because that may move the strings, and a null pointer ends the
  // list. The caller has to pass the process to ResultOf, or it stays behind as a zombie.
  static pid_t StartOn(const std::string& library, const char* command, std::vector<std::string> names) {
    names.insert(names.begin(), {TQOR_HOST_PROGRAM, command, library});
    std::vector<char*> arguments;
    for (std::string& name : names) arguments.push_back(name.data());
    arguments.push_back(nullptr);
    pid_t program = -1;
    EXPECT_EQ(posix_spawn(&program, TQOR_HOST_PROGRAM, nullptr, nullptr, arguments.data(), environ), 0);
    return program;
  }
  // Waits for the process and gives its exit code, or -1 when a signal ended it. A killed process
  // and a crashed one thus both give -1, which no exit code can equal.
  static int ResultOf(pid_t program) {
    int status = -1;
    waitpid(program, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  }
  int Run(const char* command, std::vector<std::string> names) const {
    return ResultOf(Start(command, std::move(names)));
  }

  // Folders are listed as well as files, so a folder left behind counts as a difference too.
  std::set<fs::path> Files() const {
    std::set<fs::path> files;
    for (const auto& entry : fs::recursive_directory_iterator(root)) files.insert(entry.path());
    return files;
  }
};

// The colour of the first and third ink at full strength: in these device values 0 is full ink and
// 1 is none. The press has to have four inks. The callers compare the results exactly, as the same
// press gives the same numbers.
std::array<double, 3> Green(const std::shared_ptr<TProc>& press) {
  const std::array device{0.0, 1.0, 0.0, 1.0};
  std::array<double, 3> lab{};
  EXPECT_EQ(TQor_ProcToLAB(press, false, device.data(), lab.data(), nullptr, 1), 0);
  return lab;
}

}  // namespace

TEST_F(Programs, TakeOverWhatOthersSaveReplaceAndRemove) {
  const auto library = TQor_Init(root);
  const auto coated = Green(TQor_ProcDBNew(library, kCoated));
  const auto uncoated = Green(TQor_ProcDBNew(library, kUncoated));
  // Demands that a change is noticed, taken over once and then no longer reported. Gives the
  // shared press as it is after that, or null when it has been removed.
  const auto takeOver = [&] {
    EXPECT_TRUE(TQor_NeedsSynchronize(library));
    EXPECT_EQ(TQor_Synchronize(library), SynchronizationResult::Synchronized);
    EXPECT_FALSE(TQor_NeedsSynchronize(library));
    return TQor_ProcDBNew(library, kShared);
  };

  ASSERT_EQ(Run("copy", {kCoated, kShared}), 0);
  const auto saved = takeOver();
  EXPECT_EQ(Green(saved), coated);

  ASSERT_EQ(Run("copy", {kUncoated, kShared}), 0);
  // Another program has replaced the press on disk, but a press that is already open keeps its
  // colours until the library is synchronised, and after that as well, as the last lines show.
  EXPECT_EQ(Green(saved), coated);
  const auto replaced = takeOver();
  EXPECT_EQ(Green(replaced), uncoated);

  ASSERT_EQ(Run("remove", {kShared}), 0);
  EXPECT_FALSE(takeOver());
  // The removal takes the press out of the library, not away from those who still hold it.
  EXPECT_EQ(Green(saved), coated);
  EXPECT_EQ(Green(replaced), uncoated);
}

TEST_F(Programs, FillInkBooksAtTheSameTime) {
  const auto library = TQor_Init(root);
  // Both are started before either is waited for, so that their writing overlaps.
  const pid_t first = Start("books", {"First "}), second = Start("books", {"Second "});
  EXPECT_EQ(ResultOf(first), 0);
  EXPECT_EQ(ResultOf(second), 0);
  EXPECT_EQ(TQor_Synchronize(library), SynchronizationResult::Synchronized);
  // The size of the process book is the measure for the 20 new books. An ink that one program lost
  // to the other would make a book smaller.
  const auto inks = TIDB_GetInksInBook(library, "process").size();
  for (const std::string program : {"First ", "Second "})
    for (int i = 0; i < 10; ++i) {
      const std::string book = program + std::to_string(i);
      EXPECT_EQ(TIDB_GetInksInBook(library, book.c_str()).size(), inks) << book;
    }
}

TEST_F(Programs, StoreDeviceLinksAtTheSameTime) {
  const auto library = TQor_Init(root);
  const pid_t first = Start("links", {"First "}), second = Start("links", {"Second "});
  EXPECT_EQ(ResultOf(first), 0);
  EXPECT_EQ(ResultOf(second), 0);
  EXPECT_EQ(TQor_Synchronize(library), SynchronizationResult::Synchronized);
  // Ten links from each program have to be found by name. If one program wrote back an older list
  // over that of the other, some of these names would be missing.
  for (const std::string program : {"First ", "Second "})
    for (int i = 0; i < 10; ++i) {
      const std::string name = program + std::to_string(i);
      EXPECT_TRUE(TQor_ProcLinkDBNew(library, "dorvu", name.c_str(), 0, 255, 0, 255)) << name;
    }
}

TEST_F(Programs, StoreStrategiesAtTheSameTimeAndTakeThemOver) {
  const auto library = TQor_Init(root);
  const auto takeOver = [&] {
    EXPECT_TRUE(TQor_NeedsSynchronize(library));
    EXPECT_EQ(TQor_Synchronize(library), SynchronizationResult::Synchronized);
    EXPECT_FALSE(TQor_NeedsSynchronize(library));
    return TQor_ColTransfDBNew(library, "First 0");
  };
  // Counts the strategies that have this press as their destination, which tells the two programs'
  // work apart.
  const auto countFor = [&](const char* press) {
    return TQorDB_ColTransfListForDstProcess(library, press).size();
  };
  const pid_t first = Start("strategies", {"First ", kCoated}),
              second = Start("strategies", {"Second ", kUncoated});
  EXPECT_EQ(ResultOf(first), 0);
  EXPECT_EQ(ResultOf(second), 0);
  const auto saved = takeOver();
  EXPECT_TRUE(saved);
  EXPECT_EQ(countFor(kCoated), 10u);
  EXPECT_EQ(countFor(kUncoated), 10u);

  // The ten strategies of the first program are saved again under their names for the other press.
  // That press then has 10 + 10 = 20, as they replace the old ones instead of joining them.
  ASSERT_EQ(Run("strategies", {"First ", kUncoated}), 0);
  // Before the library is synchronised the same object comes back; afterwards it is a new one,
  // while the old one remains usable for its holder.
  EXPECT_EQ(TQor_ColTransfDBNew(library, "First 0"), saved);
  EXPECT_NE(takeOver(), saved);
  EXPECT_EQ(countFor(kUncoated), 20u);
  EXPECT_STREQ(TQor_ColTransfGetName(saved), "First 0");
}

TEST_F(Programs, KilledWhileTheyStoreLinksLeaveNoneWithoutItsFile) {
  std::mt19937 random(std::random_device{}());
  // The most links found in a round. It tells at the end whether any kill came late enough to
  // matter.
  std::size_t most = 0;
  std::chrono::microseconds shortest{50'000};
  for (int round = 0; round < 20; ++round) {
    const pid_t program = Start("link", {"Round" + std::to_string(round) + "_"});
    // Waits between one and almost three times the shortest time: at first 50 ms plus 0 to 99
    // steps of 1 ms, so 149 ms at most. The names carry the round, since the links of earlier
    // rounds stay in the tree.
    std::this_thread::sleep_for(shortest + random() % 100 * shortest / 50);
    kill(program, SIGKILL);
    ResultOf(program);
    const auto library = TQor_Init(root, "", nullptr, false, true);
    const auto links = TQorDB_ProcLinkList(library, "", "", "", TQor::BlackGeneration::None,
                                           TQor::RenderingIntent::None, true, nullptr);
    // A link that is listed must have its file. A file without an entry in the list is not looked
    // for here.
    for (const auto& link : links)
      EXPECT_TRUE(fs::exists(sample.root / "w/dorvu" / (TQor_ProcLinkGetName(link) + std::string(".pl"))));
    most = std::max(most, links.size());
    // Doubled as long as no link has been seen at all, for then the kills come before the first
    // one is stored.
    if (most == 0) shortest *= 2;  // a slow machine
  }
  // Without a single link the loop above would have passed without checking anything.
  EXPECT_GT(most, 0u);
}

TEST_F(Programs, KilledWhileTheySavePressesAndProfilesLeaveTheOldOnesOrTheNewOnes) {
  const char* const inks[] = {"Cyan", "Magenta", "Yellow", "Black"};
  const char* const books[] = {"process", "process", "process", "process"};
  // Serves as the reference for the shared press, which may be found with two inks or with four.
  std::map<int, std::array<double, 3>> solids;  // of both presses, by the number of their inks
  {
    const auto library = TQor_Init(root);
    for (const int count : {2, 4}) {
      const std::string name = std::to_string(count) + " inks";
      ASSERT_EQ(TQorDB_ProcAdd(library, name.c_str(), "print", 0, 200, count, 0, nullptr, inks, books, -1, 0,
                               0, {}),
                0);
      // Full ink for the first inks of the coated press and none for the rest: 0, 0, 1, 1 for two
      // inks and 0, 0, 0, 0 for four.
      std::vector<double> device(4, 1.0);
      std::fill_n(device.begin(), count, 0.0);
      TQor_ProcToLAB(TQor_ProcDBNew(library, kCoated), false, device.data(), solids[count].data(), nullptr,
                     1);
    }
    // Written out before the other programs start, as they find the two presses by name in the
    // tree.
    ASSERT_EQ(TQorDB_ProcFlush(library), 0);
  }
  const fs::path profile = sample.root / "w/cmn/cache/Shared.icc";
  std::mt19937 random(std::random_device{}());
  std::set<int> presses, profiles;
  std::chrono::microseconds shortest{80'000};
  // At least 25 rounds are run, and up to 40 while one of the two presses or profiles has not been
  // seen yet.
  constexpr int kRounds = 25, kMostRounds = 40;
  const auto hasSeenAll = [&] { return presses.size() == 2 && profiles.size() == 2; };
  for (int round = 0; round < kRounds || (round < kMostRounds && !hasSeenAll()); ++round) {
    const std::vector<std::string> names{"Shared", "2 inks", "4 inks"};
    const pid_t programs[] = {Start("presses", names), Start("presses", names)};
    for (const pid_t program : programs) {
      // The waits add up: the first program is killed after 80 to 159 ms, the second after another
      // such wait. For that time the second goes on alone, perhaps after the first was stopped in
      // the middle of a write.
      std::this_thread::sleep_for(shortest + random() % 100 * shortest / 100);
      kill(program, SIGKILL);
      // Only a signal gives -1. An exit code would mean that the program gave up by itself before
      // the kill.
      ASSERT_EQ(ResultOf(program), -1) << "nothing fails";
    }
    if (!hasSeenAll()) shortest += shortest / 4;  // a slow machine
    const auto library = TQor_Init(root, "", nullptr, false, true);
    const auto press = TQor_ProcDBNew(library, "Shared");
    // The press may be missing until it has been seen once. From then on a kill must not lose it.
    ASSERT_TRUE(press || presses.empty());
    if (!press) continue;
    const int count = TQor_ProcGetNrInks(press);
    presses.insert(count);
    std::array<double, 3> solid{};
    // Four zeros, full ink, are enough for either press; one with two inks has only two values to
    // read.
    EXPECT_EQ(TQor_ProcToLAB(press, false, std::array<double, 4>{}.data(), solid.data(), nullptr, 1), 0);
    // The number of inks and the colour have to belong together. A mixture of the two presses
    // would have the count of one and the solid of the other.
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(solid[i], solids[count][i], 0.1) << count << " inks";
    // The profile may come later than the press, so its absence is no failure.
    if (!fs::exists(profile)) continue;
    // Importing reads the profile back, which a half written one would not survive. The round
    // serves as its name.
    const auto whole = TQor_ProcNewImportICC(library, profile.c_str(), std::to_string(round).c_str());
    ASSERT_TRUE(whole);
    profiles.insert(TQor_ProcGetNrInks(whole));
  }
  EXPECT_TRUE(hasSeenAll());
  const auto library = TQor_Init(root, "", nullptr, false, true);
  EXPECT_EQ(TQorDB_ProcGetCachedICCProcName(library, "Shared"), profile);
}

// Strategies with a cached device link, a press, and different inks of one book.
std::vector<std::string> PackStrategies(const fs::path& folder) {
  // A library of its own, so that the importing libraries do not know these things yet. The
  // archives lie in the folder of the caller and remain when this copy is no longer used.
  const SampleCopy sender;
  const auto library = TQor_Init(sender.root.string());
  EXPECT_EQ(TQorDB_ProcCopy(library, kUncoated, kShared, true), 0);
  EXPECT_EQ(TIDB_CreateInkBook(library, "Shared", "", 5, 5, 1, TQor::InkBookType::Local, true, ""), 0);
  std::vector<std::string> archives;
  for (const char* const ink : {"Cyan", "Magenta"}) {
    // The first archive is written before Magenta joins the book, so that ink can reach another
    // library only by the second archive.
    EXPECT_EQ(TIDB_AddInk(library, "Shared", -1, -1, -1, TIDB_GetInk(library, "process", ink), ink, false),
              0);
    const auto strategy = TQor_ColTransfNew(library, TQor::ColTransfType::Classic, "coltrfrmpl", kCoated,
                                            kShared, {}, TQor::BlackGeneration::Separation,
                                            TQor::RenderingIntent::Relative, 0, nullptr, nullptr);
    TQor_ColTransfSetDeviceLinkPolicy(strategy, TQor::ColTransfDeviceLinkPolicy::Cached, "coltrfrmpl", "");
    TQor_ColTransfAddInkMapping(strategy, "goec", "Brick", "Shared", ink);
    EXPECT_EQ(TQor_ColTransfSave(strategy, ink, nullptr, true, false), 0);
    archives.push_back((folder / ink).string());
    EXPECT_EQ(TQor_ColTransfExport(TQor_ColTransfDBNew(library, ink), archives.back().c_str(), nullptr,
                                   nullptr, 31, {}, {}),
              0);
  }
  return archives;
}

TEST_F(Programs, ImportStrategiesIntoOneBookAtOnce) {
  const TemporaryFolder folder;
  const auto archives = PackStrategies(folder.Path());
  for (int round = 0; round < 20; ++round) {
    const pid_t programs[] = {Start("import", {archives[0], "A"}), Start("import", {archives[1], "B"})};
    for (const pid_t program : programs) ASSERT_EQ(ResultOf(program), 0) << round;
    const auto library = TQor_Init(root, "", nullptr, false, true);
    // Both programs bring a book of the same name. If one replaced the book of the other instead
    // of adding to it, one of the two inks would be gone.
    for (const char* const ink : {"Cyan", "Magenta"})
      ASSERT_TRUE(TIDB_GetInk(library, "Shared", ink)) << round;
    // Makes the next round begin without the book again, so that both programs have to create it.
    ASSERT_EQ(TIDB_RemoveBook(library, "Shared", true), 0);
  }
}

TEST_F(Programs, KilledWhileTheyImportStrategiesLeaveNothingHalf) {
  const TemporaryFolder folder;
  const std::string archive = PackStrategies(folder.Path())[0];
  std::mt19937 random(std::random_device{}());
  std::set<int> found;  // how many of the things that come along
  // How long the last undisturbed import took. The first one, into the fixture's library, sets it
  // before any kill is timed by it.
  std::chrono::steady_clock::duration usual{};
  const auto import = [&](const std::string& library) {
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(ResultOf(StartOn(library, "import", {archive, "A"})), 0);
    usual = std::chrono::steady_clock::now() - start;
  };
  import(root);
  for (int round = 0; round < 50; ++round) {
    const SampleCopy target;
    const pid_t program = StartOn(target.root.string(), "import", {archive, "A"});
    // From none to 99 hundredths of the usual time: with an import of 400 ms and a random 25, the
    // kill comes after 100 ms.
    std::this_thread::sleep_for(usual * (random() % 100) / 100);
    kill(program, SIGKILL);
    ResultOf(program);
    const auto library = TQor_Init(target.root.string(), "", nullptr, false, true);
    ASSERT_TRUE(library);
    const auto press = TQor_ProcDBNew(library, kShared);
    const bool hasBook = !TIDB_GetInksInBook(library, "Shared").empty();
    const auto strategy = TQor_ColTransfDBNew(library, "A");
    // Whatever press is there has to convert colours, even if nothing else has arrived.
    if (press) Green(press);
    EXPECT_TRUE(!hasBook || TInk_IsProfiledInk(TIDB_GetInk(library, "Shared", "Cyan")));
    // Who finds the strategy finds all that it needs.
    if (strategy) {
      // The strategy has to come last: once it can be opened, the press, the book and the cached
      // link are in place. The reverse is allowed, a press or a book without the strategy.
      ASSERT_TRUE(press && hasBook);
      EXPECT_TRUE(fs::exists(target.root / "w/coltrfrmpl/A.pl"));
      EXPECT_EQ(TQor_ColTransfGetError(strategy, nullptr), "");
    }
    import(target.root.string());
    // Counts 0 to 3 of press, book and strategy as the kill left them, although the import has
    // been repeated by now: the three were looked up before it. That repetition has to succeed on
    // whatever was left.
    found.insert((press != nullptr) + hasBook + (strategy != nullptr));
  }
  // More than one count shows that the kills struck at different stages.
  EXPECT_GT(found.size(), 1u);
}

TEST_F(Programs, PrintTheSameWithAnInkThatOthersSaved) {
  const auto library = TQor_Init(root);
  const auto measured = TIDB_GetInk(library, "process", "Magenta");
  ASSERT_TRUE(TInk_IsProfiledInk(measured));
  ASSERT_EQ(TIDB_CreateInkBook(library, "Mine", "", 1, 1, 1, TQor::InkBookType::Local, true, ""), 0);
  ASSERT_EQ(TIDB_AddInk(library, "Mine", 0, 0, 0, measured, "Warm red", false), 0);
  ASSERT_EQ(TIDB_SaveBook(library, "Mine"), 0);

  std::vector<std::string> expected{"Mine", "Warm red"};
  for (const double value : PrintTintOnPapers(library, measured)) {
    char text[40];
    // Hexadecimal digits carry the exact value through the command line, where decimal ones could
    // be rounded. The other program thus can be held to the same bits.
    std::snprintf(text, sizeof text, "%a", value);
    expected.push_back(text);
  }
  // Book, ink and nine values; a shorter list would have the other program compare less.
  ASSERT_EQ(expected.size(), 2 + 9u);
  EXPECT_EQ(Run("tint", expected), 0);
}

TEST_F(Programs, KilledWhileTheySaveLeaveTheOldProcessOrTheNewOne) {
  ASSERT_EQ(Run("copy", {kCoated, kShared}), 0);
  // Examined once before the files are listed, so that anything this leaves in the tree counts as
  // known.
  ASSERT_EQ(Run("examine", {kShared}), 0);
  const auto files = Files();
  std::mt19937 random(std::random_device{}());
  for (int round = 0; round < 40; ++round) {
    const pid_t saver = Start("save", {kShared});
    // Between 15 and 45 ms.
    std::this_thread::sleep_for(std::chrono::microseconds(15'000 + random() % 30'000));
    kill(saver, SIGKILL);
    ResultOf(saver);
    ASSERT_EQ(Run("examine", {kShared}), 0) << "round " << round;
  }
  // After 40 kills the tree may have gained nothing but names that begin with a dot.
  for (const fs::path& file : Files())
    EXPECT_TRUE(files.contains(file) || file.filename().native().starts_with('.')) << file;
}

TEST_F(Programs, KilledWhileTheySaveInkLimitationsLeaveTheOldOneOrTheNewOne) {
  const auto library = TQor_Init(root);
  std::mt19937 random(std::random_device{}());
  std::set<double> totals;
  std::chrono::microseconds shortest{10'000};
  for (int round = 0; round < 25; ++round) {
    const pid_t savers[] = {Start("limits", {"Shared"}), Start("limits", {"Shared"})};
    for (const pid_t saver : savers) {
      // Between 10 and almost 30 ms at first. The second saver outlives the first by one such
      // wait, and so has to cope with whatever the first one left.
      std::this_thread::sleep_for(shortest + random() % 100 * shortest / 50);
      kill(saver, SIGKILL);
      ResultOf(saver);
      ASSERT_NE(TQor_Synchronize(library), SynchronizationResult::Failed);
      if (TQorIL_ListAll(library, true).empty()) continue;  // killed before the first one
      std::vector<double> values;
      ASSERT_EQ(
          TQorIL_GetValues(TQorIL_InkLimitDBNew(library, "Shared"), QorInkLimit::Step::TotalInk, values), 0);
      totals.insert(values.at(0));
    }
    // Both savers are gone and the loop has synchronised since, so there is nothing more to take
    // over.
    ASSERT_EQ(TQor_Synchronize(library), SynchronizationResult::NothingChanged);
    if (totals.size() < 2) shortest += shortest / 4;  // a slow machine, or a busy one
  }
  // Both totals have to be seen, and no third one, which a mixture of the two would give.
  EXPECT_EQ(totals, (std::set<double>{240, 360}));
}

TEST_F(Programs, ChangeTheTreeWhileManyThreadsConvertInTurn) {
  std::vector<std::uint8_t> page(4 * 1000);
  // Runs through varied bytes, wrapping at 256: the value at 7 is 259 - 256 = 3.
  for (std::size_t i = 0; i < page.size(); ++i) page[i] = static_cast<std::uint8_t>(i * 37);
  // Opens the library, the strategy and the inks in each call, so that every job reads the tree
  // while it may be changing.
  const auto print = [&] {
    std::vector<std::uint8_t> printed(page.size());
    const auto library = TQorMORVA_InitQorRootDirSpec(root, "", nullptr);
    const auto strategy = TQorMORVA_ColtransfNewSrcDst_Digital(library, "dorvu", kCoated, kUncoated, {}, {},
                                                               TQor::RenderingIntent::Relative);
    const auto inks = TQor_ProcGetInks(TQorMORVA_ProcDBNew(library, kCoated));
    EXPECT_EQ(
        TQorMORVA_ColTransfInitConvert(strategy, inks, nullptr, 4, 0, 255, 4, 0, 255, false, 0, nullptr, {}),
        0);
    std::array<const std::uint8_t*, 4> in{};
    std::array<std::uint8_t*, 4> out{};
    // The inks lie side by side in a pixel. Each pointer starts at its own ink, and the step of 4
    // in the call above leads to the next pixel.
    for (int ink = 0; ink < 4; ++ink) in[ink] = &page[ink], out[ink] = &printed[ink];
    EXPECT_EQ(TQorMORVA_ColTransfConvert(strategy, in.data(), out.data(), 1000), 0);
    EXPECT_EQ(TQorMORVA_ColTransfEndConvert(strategy), 0);
    return printed;
  };
  const auto alone = print();
  // A conversion that merely copied the page would make the comparisons below worthless.
  EXPECT_NE(alone, page);

  // Started after the lone print, which is the reference. It saves a press that the jobs do not
  // use, so their result must not change.
  const pid_t saver = Start("save", {kShared});
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i)
    threads.emplace_back([&] {
      for (int job = 0; job < 5; ++job) EXPECT_EQ(print(), alone);
    });
  for (std::thread& thread : threads) thread.join();
  // Stopped only after the 40 jobs, so that the tree could change during all of them.
  kill(saver, SIGKILL);
  ResultOf(saver);
  TQorMORVA_Finalize();
}

TEST_F(Programs, RefreshTheirLibraryAtEachCall) {
  EXPECT_EQ(Run("open twice", {"kept"}), 0);
  // Handed on to the program with the environment of this process, and removed afterwards so that
  // later tests start without it.
  setenv("TQOR_ALWAYS_REFRESH", "1", true);
  EXPECT_EQ(Run("open twice", {"anew"}), 0);
  unsetenv("TQOR_ALWAYS_REFRESH");
}

TEST_F(Programs, SendCurvesToEmptyLibraries) {
  const LibraryTree other;
  fs::create_directory(other.folder.Path() / "zel_data_dgc_v010");
  const std::string archive = (other.folder.Path() / "archive").string();
  EXPECT_EQ(Run("send curve", {archive}), 0);
  EXPECT_EQ(Run("take curve", {archive, other.root.string()}), 0);
}

TEST_F(Programs, EndWithEverythingOpen) {
  // Has to live until the program has ended, as that is given its domain and token.
  const CloudRepository cloud;
  // A crash while everything is torn down would give -1 instead of 0.
  EXPECT_EQ(Run("end", {cloud.Domain(), cloud.traveller.token}), 0);
}

TEST_F(Programs, FailToSaveOnAFullDisk) {
  ASSERT_EQ(Run("copy", {kCoated, kShared}), 0);
  // Maps each path to its bytes. What cannot be read as a file, such as a folder, counts as empty
  // but still by its name, so new and missing entries show as well.
  const auto content = [&] {
    std::map<fs::path, std::string> content;
    for (const fs::path& file : Files()) content[file] = ReadFile(file).value_or("");
    return content;
  };
  const auto before = content();
  for (const char* const size : {"0", "100"}) {
    EXPECT_EQ(Run("full", {size, kShared}), 0);
    EXPECT_EQ(content(), before);
  }
}
