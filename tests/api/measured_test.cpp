/*
 * Measures charts of a simulated press through the host functions, then checks the resulting
 * process against that press. The MeasuringRun tests add a process, start a run, feed it entry by
 * entry and save it; reopening the library shows what really reached the files. A run and the
 * library's process of the same name are kept apart, since measurements must not show before they
 * are saved. The last tests judge single patches by densities and spectrum.
 */
#include "tqor/measured.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <sstream>

#include "platform/files/files.h"
#include "process/tproc.h"
#include "support/library_tree.h"
#include "support/press.h"
#include "support/sample_library.h"
#include "tqor/illuminants.h"
#include "tqor/inkdatabase.h"
#include "tqor/messages.h"
#include "tqor/process.h"
#include "tqor/tqor_db.h"

namespace {

// ---- measuring a chart ----

constexpr int kNAndK = 13;
constexpr const char* kName = "New press";

// Holds a press of four inks, its chart and a library with the still unmeasured process. A test
// calls Begin before MeasureUpTo; MissedPatches looks at the library, not at `run`.
class MeasuringRun : public testing::Test {
 protected:
  MeasuringRun() {
    // The engine wants a list of levels for every black level, so the same 6 values are repeated 5
    // times, as `secondaryCounts` says.
    for (std::size_t i = 0; i < blackLevels.size(); ++i)
      secondaryLevels.insert(secondaryLevels.end(), levels.begin(), levels.end());
    // Cyan changes fastest and black slowest, each from full ink to none. The first patch is {0,
    // 0, 0, 0}, the next {0.2, 0, 0, 0}, the last bare paper. This must be the order of the
    // engine's entries, which MeasureUpTo relies on.
    for (std::size_t k = blackLevels.size(); k-- > 0;)
      for (std::size_t y = levels.size(); y-- > 0;)
        for (std::size_t m = levels.size(); m-- > 0;)
          for (std::size_t c = levels.size(); c-- > 0;)
            patches.push_back({levels[c], levels[m], levels[y], blackLevels[k]});
    const char* const inks[] = {"Cyan", "Magenta", "Yellow", "Black"};
    const char* const books[] = {"process", "process", "process", "process"};
    EXPECT_EQ(TQorDB_ProcAdd(library, kName, "print", 0, 200, 4, 0, nullptr, inks, books, 3, 0, 0, {}), 0);
    // Restart reads the files again, so the new process has to be written before a test begins.
    EXPECT_EQ(TQorDB_ProcFlush(library), 0);
  }

  // Run and library are let go before the tree is opened again, so that what is found afterwards
  // comes from the files and not from memory.
  void Restart() {
    run.reset();
    library.reset();
    library = tree.Open();
  }
  // `load` goes on with the saved measurements instead of starting afresh. `next` chooses the
  // entry to measure next; with -1 it is the first one still missing.
  void Begin(bool load = false, int next = -1) {
    const int count = static_cast<int>(blackLevels.size());
    run = TQor_ProcDataNew(library, kName, kNAndK, 1, nullptr, &count, blackLevels.data(),
                           secondaryCounts.data(), secondaryLevels.data(), 0, nullptr, {}, load, next);
    ASSERT_TRUE(run);
  }
  // Up to that entry.
  void MeasureUpTo(int end) {
    const TMeasGeom geometry(0);
    // `end` itself isn't measured: 500 covers entries 0 to 499. The engine chooses the entries, so
    // a run that was loaded goes on where it stopped.
    for (int entry; (entry = TQor_ProcGetNextSampToMeas(run)) < end;) {
      // Entry 0 is the paper, which is not in `patches`, so entry n belongs to patch n - 1.
      const std::array<double, 4> device = entry == 0 ? std::array{1., 1., 1., 1.} : patches[entry - 1];
      const TReflectionSpectrum measured(TSpectrum(press.Print(device)), geometry);
      ASSERT_EQ(TQor_ProcMeasSetSamp(run, entry, device.data(), &measured), 0);
    }
  }
  // How far the press of the library is from the patches at worst, or nothing when it tells no colours.
  std::optional<double> MissedPatches() {
    std::vector<double> device, lab(3 * patches.size());
    for (const auto& patch : patches) device.insert(device.end(), patch.begin(), patch.end());
    // Asks for the press by name, as another user of the library would, so measurements that are
    // not saved don't count.
    const auto proc = TQor_ProcDBNew(library, kName);
    const int count = static_cast<int>(patches.size());
    if (TQor_ProcToLAB(proc, false, device.data(), lab.data(), nullptr, count) != 0) return std::nullopt;
    double worst = 0;
    for (std::size_t i = 0; i < patches.size(); ++i) {
      const auto real = press.Lab(patches[i]);
      // The straight distance between both colours in Lab; the largest one is kept.
      worst = std::max(worst,
                       std::hypot(real[0] - lab[3 * i], real[1] - lab[3 * i + 1], real[2] - lab[3 * i + 2]));
    }
    return worst;
  }

  // Members are destroyed in reverse order: the run goes first, then the library, then the folder
  // they live in.
  const LibraryTree tree;
  std::shared_ptr<TQorLibrary> library = tree.Open();
  const Press press{"cmyk", {.gain = 0.12}};
  const std::vector<double> blackLevels{1, 0.75, 0.5, 0.25, 0}, levels{1, 0.8, 0.6, 0.4, 0.2, 0};
  const std::vector<int> secondaryCounts{6, 6, 6, 6, 6};
  std::vector<double> secondaryLevels;
  std::vector<std::array<double, 4>> patches;
  // 5 black levels times 6 * 6 * 6 mixtures of the other inks, and the paper: 1081 entries.
  const int all = 5 * 216 + 1;
  std::shared_ptr<TProc> run;
};

// By every way into a library.
TEST_F(MeasuringRun, NeedsAPaperThatReflectsLight) {
  Begin();
  MeasureUpTo(all);
  const std::array<double, TSpectrum::kCount> black{};
  const TReflectionSpectrum nothing(TSpectrum(std::span<const double>(black)), TMeasGeom(0));
  // The paper is in the chart twice, as entry 0 and as the last patch without ink. Both are
  // replaced by a spectrum of zeros, so neither can serve as the paper.
  for (const int bare : {0, all - 1}) ASSERT_EQ(TQor_ProcMeasSetSamp(run, bare, nullptr, &nothing), 0);
  TQor_TakeMessages();
  EXPECT_EQ(TQor_ProcMeasSave(run, kName, 0), -1);
  EXPECT_THAT(TQor_TakeMessages(), testing::HasSubstr("no colour for the bare paper"));
  EXPECT_FALSE(MissedPatches());

  const std::string file = (tree.root / "press.proc").string();
  EXPECT_EQ(TQor_ProcExport(run, file.c_str()), -1);
  EXPECT_THAT(TQor_TakeMessages(), testing::HasSubstr("no colour for the bare paper"));
  // Older programs have written such files.
  std::ostringstream older;
  // Writes the data directly, because TQor_ProcExport has just refused it. The import has to find
  // the fault by itself.
  run->ForBinaryStream(older);
  ASSERT_TRUE(SaveFile(file, older.str()));
  EXPECT_FALSE(TQor_ProcNewImport(library, file.c_str(), 1, "Imported"));
  EXPECT_THAT(TQor_TakeMessages(), testing::HasSubstr("no colour for the bare paper"));
}

TEST_F(MeasuringRun, MakesAPress) {
  Begin();
  EXPECT_EQ(TQor_ProcGetNextSampToMeas(run), 0);
  // 1 means that entries are still missing; once everything is measured the answer is 0.
  EXPECT_EQ(TQor_ProcGetSampList(run, std::vector<double>(4 * all).data()), 1);
  const TXYZMeasurement withoutSpectrum(50, 50, 50, TMeasGeom(0), *TQor_GetDefaultIlluminant(library),
                                        *TQor_GetDefaultObserver(library));
  EXPECT_EQ(TQor_ProcMeasSetRef(run, &withoutSpectrum), 1);
  MeasureUpTo(all);
  EXPECT_EQ(TQor_ProcMeasAllSampsSet(run), 1);
  std::vector<double> device(4 * all);
  EXPECT_EQ(TQor_ProcGetSampList(run, device.data()), 0);
  // Four values per entry: the first four are the paper, so index 4 is the cyan of the first
  // patch, which is full ink.
  EXPECT_EQ(device[0], 1);
  EXPECT_EQ(device[4], 0);

  // Nobody else sees it before it is saved.
  EXPECT_FALSE(MissedPatches());
  EXPECT_EQ(TQor_ProcMeasSave(run, kName, 0), 0);
  // A press that tells no colours counts as 99 and fails as well.
  EXPECT_LT(MissedPatches().value_or(99), 0.01);
  Restart();
  EXPECT_LT(MissedPatches().value_or(99), 0.01);

  const auto data = TQor_ProcFileDataDBNew(library, kName);
  // The saved data doesn't count the paper, so 1080 patches are complete. Patch 1 is therefore the
  // second of the chart, with cyan at 0.2, and an index of 1081 lies past the end.
  EXPECT_EQ(TQor_ProcFileDataGetCompletedPart(data, true), all - 1);
  int count = 0;
  EXPECT_EQ(TQor_ProcFileDataGetDeviceCoord(data, 1, &count)[0], 0.2);
  EXPECT_EQ(count, 4);
  EXPECT_EQ(TQor_ProcFileDataGetSpectrum(data, all, &count), nullptr);
  EXPECT_EQ(TQor_ProcGetSamples(library, TQor_ProcDBNew(library, kName)).size(), all - 1u);
}

TEST_F(MeasuringRun, TakesTheNamesOfChartAndInstrumentOnce) {
  struct {
    int (*set)(std::shared_ptr<TProc>, const char*);
    const char* (*get)(std::shared_ptr<TProc>);
  } names[] = {{TQor_ProcSetChartName, TQor_ProcGetChartName},
               {TQor_ProcSetSpectrophotometerName, TQor_ProcGetSpectrophotometerName}};
  Begin();
  for (const auto& [set, get] : names) {
    // 1 means taken and -1 refused, after which the first name stays. A process that isn't being
    // measured answers 0.
    EXPECT_EQ(set(run, "First"), 1);
    EXPECT_EQ(set(run, "Second"), -1);
    EXPECT_STREQ(get(run), "First");
    EXPECT_EQ(set(TQor_ProcLabNew(library, 0), "First"), 0);
    EXPECT_EQ(set(nullptr, "First"), -1);
  }
}

TEST_F(MeasuringRun, GoesOnAfterARestart) {
  Begin();
  MeasureUpTo(500);
  EXPECT_EQ(TQor_ProcMeasSave(run, kName, 0), 0);
  Restart();
  // The unfinished press is in the file but tells no colours yet.
  EXPECT_FALSE(MissedPatches());
  Begin(true);
  EXPECT_EQ(TQor_ProcGetNextSampToMeas(run), 500);
  // A given entry wins over the first missing one, even if it has been measured.
  Begin(true, 3);
  EXPECT_EQ(TQor_ProcGetNextSampToMeas(run), 3);
  Begin(true);
  MeasureUpTo(all);
  EXPECT_EQ(TQor_ProcMeasSave(run, kName, 1), 0);
  Restart();
  EXPECT_LT(MissedPatches().value_or(99), 0.01);
}

TEST_F(MeasuringRun, KeepsWhatIsNotSaved) {
  Begin();
  MeasureUpTo(500);
  ASSERT_EQ(TQor_ProcMeasSave(run, kName, 0), 0);
  MeasureUpTo(all);
  // Entries from 500 on are just in memory, so unloading must not throw them away.
  EXPECT_EQ(TQor_ProcUnload(run), 0);
  EXPECT_EQ(TQor_ProcMeasAllSampsSet(run), 1);
  // The index does not run ahead of the file.
  EXPECT_EQ(TQorDB_ProcFlush(library), 0);
  Restart();
  // Flushing the index after the unsaved measurements must not make the press look finished: the
  // file still ends before entry 500.
  EXPECT_FALSE(MissedPatches());
  Begin(true);
  EXPECT_EQ(TQor_ProcGetNextSampToMeas(run), 500);
}

TEST_F(MeasuringRun, SavesItselfUnderAnyName) {
  Begin();
  MeasureUpTo(all);
  ASSERT_EQ(TQor_ProcMeasSave(run, kName, 0), 0);
  // Leaves `run` empty, so that Begin can start a second run under the same name while the first
  // is still held.
  const auto held = std::exchange(run, nullptr);
  TQor_ProcUnload(held);
  Begin();
  MeasureUpTo(10);
  ASSERT_EQ(TQor_ProcMeasSave(run, kName, 1), 0);
  // The file under the old name now has just 10 entries. The held run must save its own 1080
  // patches and not pick up what that file says.
  EXPECT_EQ(TQor_ProcSave(held, "Second press", false, nullptr, nullptr), 0);
  Restart();
  EXPECT_EQ(TQor_ProcFileDataGetCompletedPart(TQor_ProcFileDataDBNew(library, "Second press"), true),
            all - 1);
  // Ten entries less the paper.
  EXPECT_EQ(TQor_ProcFileDataGetCompletedPart(TQor_ProcFileDataDBNew(library, kName), true), 9);
}

TEST_F(MeasuringRun, NeedsAChartOfTheProcess) {
  const int two = 2;
  // Levels have to fall, as in the charts above; rising ones are refused. The next two calls use
  // proper levels and fail for an unknown process and for a load with nothing saved.
  const std::vector rising{0.0, 1.0};
  EXPECT_FALSE(TQor_ProcDataNew(library, kName, kNAndK, 1, nullptr, &two, rising.data(),
                                secondaryCounts.data(), secondaryLevels.data(), 0, nullptr, {}, false, 0));
  EXPECT_FALSE(TQor_ProcDataNew(library, "None", kNAndK, 1, nullptr, &two, levels.data(),
                                secondaryCounts.data(), secondaryLevels.data(), 0, nullptr, {}, false, 0));
  // There is nothing to go on with.
  EXPECT_FALSE(TQor_ProcDataNew(library, kName, kNAndK, 1, nullptr, &two, levels.data(),
                                secondaryCounts.data(), secondaryLevels.data(), 0, nullptr, {}, true, 0));
  EXPECT_EQ(TQor_ProcGetNextSampToMeas(TQor_ProcDBNew(library, "lab")), -1);
}

// The paper is what was measured as such, and not the lightest patch.
TEST_F(MeasuringRun, OfOneInkNeedsNoPaperInItsChart) {
  const char *const ink = "Black", *const book = "process";
  ASSERT_EQ(TQorDB_ProcAdd(library, "Black alone", "print", 0, 200, 1, 0, nullptr, &ink, &book, 0, 0, 0, {}),
            0);
  // No level is 1, so the chart has no bare patch and entry 0 alone tells the paper.
  const std::vector levelsOfBlack{0.9, 0.5, 0.0};
  // A single ink has nothing to be mixed with, so each level has zero others and their list may be
  // null.
  const int count = static_cast<int>(levelsOfBlack.size()), none[]{0, 0, 0};
  run = TQor_ProcDataNew(library, "Black alone", kNAndK, 1, nullptr, &count, levelsOfBlack.data(), none,
                         nullptr, 0, nullptr, {}, false, 0);
  ASSERT_TRUE(run);
  const TMeasGeom geometry(0);
  const Press black("k");
  // The order in which the engine asks: the paper first, then from full ink to the lightest level.
  for (const double level : {1.0, 0.0, 0.5, 0.9}) {
    const TReflectionSpectrum measured(TSpectrum(black.Print(std::vector{level})), geometry);
    ASSERT_EQ(TQor_ProcMeasSetSamp(run, TQor_ProcGetNextSampToMeas(run), &level, &measured), 0);
  }
  ASSERT_EQ(TQor_ProcMeasSave(run, "Black alone", 1), 0);
  double lab[3];
  ASSERT_EQ(
      TQor_ProcToLAB(TQor_ProcDBNew(library, "Black alone"), true, levelsOfBlack.data(), lab, nullptr, 1), 0);
  // This is the level 0.9. Had the lightest patch been taken for the paper, it would come out at
  // about 100.
  EXPECT_LT(lab[0], 99);
}

// ---- single patches ----

using Sample = std::vector<std::uint8_t>;
using Grid = std::vector<Sample>;
constexpr auto kCIE2000 = TQor::DifferenceFunction::CIE2000;

// The colour part is left out by empty inks and spectrum, so maxDeltaE of 0 has no effect.
bool IsEven(const Grid& grid, int size, Sample& averages, int maxDeviation) {
  return TQor_SanityCheckOnDensitiesAndColor({}, size, {grid[0].size(), nullptr}, grid, averages,
                                             static_cast<std::uint8_t>(maxDeviation), {}, 0, kCIE2000, {});
}

TEST(PatchCheck, CountsWhatLiesInTheCircle) {
  Grid grid(16, Sample{10, 200});
  // The corners are 245 away from the rest and still don't disturb a limit of 1, so they are
  // neither compared nor averaged.
  grid[0] = grid[3] = grid[12] = grid[15] = {255, 0};  // the corners
  grid[5] = {11, 200};
  Sample averages;
  EXPECT_TRUE(IsEven(grid, 4, averages, 1));
  EXPECT_EQ(averages, (Sample{10, 200}));
  EXPECT_FALSE(IsEven(grid, 4, averages, 0));
  EXPECT_TRUE(IsEven({{77}}, 1, averages, 0));
  EXPECT_EQ(averages, Sample{77});

  // Wrong sizes leave the averages.
  grid.pop_back();
  EXPECT_FALSE(IsEven(grid, 4, averages, 255));
  // The number of samples is right here, but the last has no channel.
  EXPECT_FALSE(IsEven({{1}, {1}, {1}, {}}, 2, averages, 255));
  EXPECT_FALSE(IsEven({{1}}, 65536 * 2, averages, 255));
  // Still the result of the last successful call, as a refused grid must not touch it.
  EXPECT_EQ(averages, Sample{77});
}

TEST(PatchCheck, TellsACleanPatchOfAPress) {
  const auto library = TQor_Init(SampleLibrary().string());
  std::vector<std::shared_ptr<TInk>> inks;
  for (const char* const ink : {"Cyan", "Magenta", "Yellow", "Black"})
    inks.push_back(TIDB_GetInk(library, "process", ink));
  // Kept to show at the end that the checks added no process.
  const auto processes = TQorDB_ProcScan(library, nullptr);
  Grid cyan(64, Sample{153, 0, 0, 0});
  const auto check = [&](const std::vector<double>& spectrum, const std::vector<int>& nm = {},
                         double maxDeltaE = 1) {
    Sample averages;
    return TQor_SanityCheckOnDensitiesAndColor(library, 8, inks, cyan, averages, 5, spectrum, maxDeltaE,
                                               kCIE2000, nm);
  };
  const Press press;
  const auto print = [&](std::vector<double> device) {
    const auto spectrum = press.Print(device);
    return std::vector<double>(spectrum.begin(), spectrum.end());
  };
  // Cyan at 0.4 means 60% ink, which fits the density of 153 out of 255 in the grid.
  const auto right = print({0.4, 1, 1, 1});
  EXPECT_TRUE(check(right));
  std::vector<double> coarse;
  std::vector<int> wavelengths;
  for (int nm = 390; nm <= 730; nm += 20) {
    wavelengths.push_back(nm);
    coarse.push_back(right[(nm - TSpectrum::kFirst) / TSpectrum::kStep]);
  }
  EXPECT_TRUE(check(coarse, wavelengths));
  // The same amount of ink, but magenta, while the densities still say cyan.
  EXPECT_FALSE(check(print({1, 0.4, 1, 1}))) << "another colour";

  // What is no colour never passes.
  auto broken = right;
  broken[7] = std::numeric_limits<double>::quiet_NaN();
  // The wide limit rules out the colour difference as the reason, so what fails is the spectrum
  // itself: a NaN, a missing band, or wavelengths of another length.
  EXPECT_FALSE(check(broken, {}, 1000));
  EXPECT_FALSE(check({right.begin(), right.end() - 1}, {}, 1000));
  EXPECT_FALSE(check(right, wavelengths, 1000));

  // One sample near the middle is enough to fail, although the spectrum is still the right one.
  cyan[27][0] = 240;  // smeared
  EXPECT_FALSE(check(right));
  EXPECT_EQ(TQorDB_ProcScan(library, nullptr), processes);
}

}  // namespace
