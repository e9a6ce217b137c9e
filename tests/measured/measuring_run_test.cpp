#include <gtest/gtest.h>

#include <cmath>

#include "platform/files/files.h"
#include "support/library_tree.h"
#include "support/press.h"
#include "tqor/illuminants.h"
#include "tqor/measured.h"
#include "tqor/process.h"
#include "tqor/tqor_db.h"

// What a host does that measures a chart. It uses the exported interface alone.

namespace {

constexpr int kNAndK = 13;
constexpr const char* kName = "New press";

class MeasuringRun : public testing::Test {
 protected:
  MeasuringRun() {
    for (std::size_t i = 0; i < blackLevels.size(); ++i)
      secondaryLevels.insert(secondaryLevels.end(), levels.begin(), levels.end());
    for (std::size_t k = blackLevels.size(); k-- > 0;)
      for (std::size_t y = levels.size(); y-- > 0;)
        for (std::size_t m = levels.size(); m-- > 0;)
          for (std::size_t c = levels.size(); c-- > 0;)
            patches.push_back({levels[c], levels[m], levels[y], blackLevels[k]});
    const char* const inks[] = {"Cyan", "Magenta", "Yellow", "Black"};
    const char* const books[] = {"process", "process", "process", "process"};
    EXPECT_EQ(TQorDB_ProcAdd(library, kName, "print", 0, 200, 4, 0, nullptr, inks, books, 3, 0, 0, {}), 0);
    EXPECT_EQ(TQorDB_ProcFlush(library), 0);
  }

  void Restart() {
    run.reset();
    library.reset();
    library = tree.Open();
  }
  void Begin(bool load = false, int next = -1) {
    const int count = static_cast<int>(blackLevels.size());
    run = TQor_ProcDataNew(library, kName, kNAndK, 1, nullptr, &count, blackLevels.data(),
                           secondaryCounts.data(), secondaryLevels.data(), 0, nullptr, {}, load, next);
    ASSERT_TRUE(run);
  }
  // Up to that entry.
  void MeasureUpTo(int end) {
    const TMeasGeom geometry(0);
    for (int entry; (entry = TQor_ProcGetNextSampToMeas(run)) < end;) {
      const std::array<double, 4> device = entry == 0 ? std::array{1., 1., 1., 1.} : patches[entry - 1];
      const TReflectionSpectrum measured(TSpectrum(press.Print(device)), geometry);
      ASSERT_EQ(TQor_ProcMeasSetSamp(run, entry, device.data(), &measured), 0);
    }
  }
  // How far the press of the library is from the patches at worst, or nothing when it tells no colours.
  std::optional<double> MissedPatches() {
    std::vector<double> device, lab(3 * patches.size());
    for (const auto& patch : patches) device.insert(device.end(), patch.begin(), patch.end());
    const auto proc = TQor_ProcDBNew(library, kName);
    const int count = static_cast<int>(patches.size());
    if (TQor_ProcToLAB(proc, false, device.data(), lab.data(), nullptr, count) != 0) return std::nullopt;
    double worst = 0;
    for (std::size_t i = 0; i < patches.size(); ++i) {
      const auto real = press.Lab(patches[i]);
      worst = std::max(worst,
                       std::hypot(real[0] - lab[3 * i], real[1] - lab[3 * i + 1], real[2] - lab[3 * i + 2]));
    }
    return worst;
  }

  const LibraryTree tree;
  std::shared_ptr<TQorLibrary> library = tree.Open();
  const Press press{"cmyk", {.gain = 0.12}};
  const std::vector<double> blackLevels{1, 0.75, 0.5, 0.25, 0}, levels{1, 0.8, 0.6, 0.4, 0.2, 0};
  const std::vector<int> secondaryCounts{6, 6, 6, 6, 6};
  std::vector<double> secondaryLevels;
  std::vector<std::array<double, 4>> patches;
  const int all = 5 * 216 + 1;
  std::shared_ptr<TProc> run;
};

TEST_F(MeasuringRun, MakesAPress) {
  Begin();
  EXPECT_EQ(TQor_ProcGetNextSampToMeas(run), 0);
  EXPECT_EQ(TQor_ProcGetSampList(run, std::vector<double>(4 * all).data()), 1);
  const TXYZMeasurement withoutSpectrum(50, 50, 50, TMeasGeom(0), *TQor_GetDefaultIlluminant(library),
                                        *TQor_GetDefaultObserver(library));
  EXPECT_EQ(TQor_ProcMeasSetRef(run, &withoutSpectrum), 1);
  MeasureUpTo(all);
  EXPECT_EQ(TQor_ProcMeasAllSampsSet(run), 1);
  std::vector<double> device(4 * all);
  EXPECT_EQ(TQor_ProcGetSampList(run, device.data()), 0);
  EXPECT_EQ(device[0], 1);
  EXPECT_EQ(device[4], 0);

  // Nobody else sees it before it is saved.
  EXPECT_FALSE(MissedPatches());
  EXPECT_EQ(TQor_ProcMeasSave(run, kName, 0), 0);
  EXPECT_LT(MissedPatches().value_or(99), 0.01);
  Restart();
  EXPECT_LT(MissedPatches().value_or(99), 0.01);

  const auto data = TQor_ProcFileDataDBNew(library, kName);
  EXPECT_EQ(TQor_ProcFileDataGetCompletedPart(data, true), all - 1);
  int count = 0;
  EXPECT_EQ(TQor_ProcFileDataGetDeviceCoord(data, 1, &count)[0], 0.2);
  EXPECT_EQ(count, 4);
  EXPECT_EQ(TQor_ProcFileDataGetSpectrum(data, all, &count), nullptr);
  EXPECT_EQ(TQor_ProcGetSamples(library, TQor_ProcDBNew(library, kName)).size(), all - 1u);
}

TEST_F(MeasuringRun, GoesOnAfterARestart) {
  Begin();
  MeasureUpTo(500);
  EXPECT_EQ(TQor_ProcMeasSave(run, kName, 0), 0);
  Restart();
  EXPECT_FALSE(MissedPatches());
  Begin(true);
  EXPECT_EQ(TQor_ProcGetNextSampToMeas(run), 500);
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
  EXPECT_EQ(TQor_ProcUnload(run), 0);
  EXPECT_EQ(TQor_ProcMeasAllSampsSet(run), 1);
  // The index does not run ahead of the file.
  EXPECT_EQ(TQorDB_ProcFlush(library), 0);
  Restart();
  EXPECT_FALSE(MissedPatches());
  Begin(true);
  EXPECT_EQ(TQor_ProcGetNextSampToMeas(run), 500);
}

TEST_F(MeasuringRun, SavesItselfUnderAnyName) {
  Begin();
  MeasureUpTo(all);
  ASSERT_EQ(TQor_ProcMeasSave(run, kName, 0), 0);
  const auto held = std::exchange(run, nullptr);
  TQor_ProcUnload(held);
  Begin();
  MeasureUpTo(10);
  ASSERT_EQ(TQor_ProcMeasSave(run, kName, 1), 0);
  EXPECT_EQ(TQor_ProcSave(held, "Second press", false, nullptr, nullptr), 0);
  Restart();
  EXPECT_EQ(TQor_ProcFileDataGetCompletedPart(TQor_ProcFileDataDBNew(library, "Second press"), true),
            all - 1);
  EXPECT_EQ(TQor_ProcFileDataGetCompletedPart(TQor_ProcFileDataDBNew(library, kName), true), 9);
}

TEST_F(MeasuringRun, NeedsAChartOfTheProcess) {
  const int two = 2;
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

}  // namespace
