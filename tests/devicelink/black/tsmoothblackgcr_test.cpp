/*
 * Checks that an ink-saving separation prints the same colours with less ink, within a limit on
 * total ink and without jumps. Device values run from 1 for bare paper to 0 for solid ink, so ink
 * is one minus the value. The fixture opens the sample library, builds three processes and makes a
 * saver from a process paired with itself. Tests pass device colours through Separate, or through
 * a whole link, then turn source and result into Lab with the same process and compare them.
 */
#include "devicelink/black/tsmoothblackgcr.h"

#include <gmock/gmock.h>

#include <cmath>
#include <numeric>

#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/tproc_link_fac.h"
#include "ink/database/tinkdatabase.h"
#include "ink/tprocink.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "support/photograph.h"
#include "support/sample_library.h"

namespace {

using testing::AllOf;
using testing::Each;
using testing::Ge;
using testing::Le;

using Values = TProcLinkGCRParInkSave::Values;
using Device = std::array<double, 4>;
constexpr Device kPaper{1, 1, 1, 1};

constexpr TQor::BlackGenMode kModes[] = {TQor::BlackGenMode{0}, TQor::BlackGenMode{1}, TQor::BlackGenMode{2}};
constexpr double kMostInk = 2.8;

// The field tac holds the unused share of four solid inks, so a limit of 2.8 gives 1 - 2.8 / 4 =
// 0.3. Tests turn it back with 4 * (1 - tac).
Values Ordinary(TQor::BlackGenMode mode) {
  return {.mode = mode, .start = 0.5, .maxK = 0.05, .tac = 1 - kMostInk / 4};
}

// Sums one minus each value, so it works for one pixel and for a whole image alike: {0.2, 0.3,
// 0.3, 0.05} holds 4 - 0.85 = 3.15 inks.
double InkOf(std::span<const double> device) {
  return static_cast<double>(device.size()) - std::reduce(device.begin(), device.end());
}

// As an image that was separated by the process's own table.
std::vector<double> PhotographFor(TProc& process) {
  const std::vector<double> lab = Photograph(96, 64);
  // Three Lab numbers per pixel become four device values.
  std::vector<double> device(lab.size() / 3 * 4);
  EXPECT_EQ(process.FromLab(lab, device, {}, TQor::RenderingIntent::Relative, {.prefersProfileTable = true}),
            0);
  return device;
}

struct InkSaving : testing::Test {
  // Two profiles and a press of measured inks.
  std::vector<std::shared_ptr<TProc>> MakeProcesses() const {
    // The order matters to callers: coated comes first and uncoated second, and tests pick them by
    // position. Black is the fourth ink of the third process, hence kInk 3.
    const auto processes = library->GetProcFac();
    TProcInk::Inks inks{.inks = {}, .kInk = 3};
    for (const char* const name : {"Cyan", "Magenta", "Yellow", "Black"})
      inks.inks.push_back(library->GetInkDatabase()->NewInkByName("process", name));
    return {processes->MakeProc("ISOCoated_v2_eci.icc"), processes->MakeProc("Uncoated press.icc"),
            std::make_shared<TProcInk>(library, std::move(inks))};
  }

  static std::unique_ptr<const TSmoothBlackGCR> MakeSaver(const std::shared_ptr<TProc>& process,
                                                          const Values& values) {
    // Source and destination are the same process, so what the saver changes is the mix of inks
    // and not the press.
    const auto par = TProcLinkPar::Make("gcr", process, process,
                                        {.gcr = std::make_shared<TProcLinkGCRParInkSave>("saving", values)});
    return NewSmoothBlackGCR(*par);
  }

  // Must stay above library, which is initialised from it.
  const std::shared_ptr<TQorLibrary> handle = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TLibrary> library = handle->Get();
};

// What is printed in place of the source: how far it is from it, in rising order.
std::vector<double> Differences(TProc& process, std::span<const double> source,
                                std::span<const double> saved) {
  const std::size_t pixels = source.size() / 4;
  const TProc::ToXYZPar relative{.intent = TQor::RenderingIntent::Relative};
  std::vector<double> asked(3 * pixels), printed(3 * pixels), differences;
  EXPECT_EQ(process.ToLab(source, asked, relative), 0);
  EXPECT_EQ(process.ToLab(saved, printed, relative), 0);
  // Steps over Lab triples, so each entry is the straight distance of one pixel.
  for (std::size_t i = 0; i < asked.size(); i += 3)
    differences.push_back(
        std::hypot(printed[i] - asked[i], printed[i + 1] - asked[i + 1], printed[i + 2] - asked[i + 2]));
  // Callers read percentiles by index from this order: with 200 pixels, index 200 * 99 / 100 = 198
  // leaves one larger value.
  std::ranges::sort(differences);
  return differences;
}

double Mean(const std::vector<double>& values) {
  return std::reduce(values.begin(), values.end()) / static_cast<double>(values.size());
}

TEST_F(InkSaving, KeepsTheColoursOfAPhotographWithLessInk) {
  for (const auto& process : MakeProcesses()) {
    const std::vector<double> source = PhotographFor(*process);
    std::vector<double> saved(source.size());
    for (const auto mode : kModes) {
      SCOPED_TRACE(process->GetName() + " in mode " + std::to_string(static_cast<int>(mode)));
      const auto saver = MakeSaver(process, Ordinary(mode));
      ASSERT_TRUE(saver);
      double most = 0;
      for (std::size_t i = 0; i < saved.size(); i += 4) {
        const auto device = std::span(saved).subspan(i, 4);
        ASSERT_TRUE(saver->Separate(std::span(source).subspan(i, 4), device));
        // The limit holds for each pixel, so the largest sum is kept; the saving below is judged
        // over the whole image.
        most = std::max(most, InkOf(device));
      }
      EXPECT_LE(most, kMostInk + 0.01);
      // Asks for at least half a percent less ink in total, so a saver that returned its input
      // would fail here.
      EXPECT_LT(InkOf(saved), 0.995 * InkOf(source));

      const std::vector<double> differences = Differences(*process, source, saved);
      EXPECT_LT(Mean(differences), 0.2);
      EXPECT_LT(differences[differences.size() * 99 / 100], 2);
    }
  }
}

TEST_F(InkSaving, HoldsForImagesOfAProcess) {
  const auto processes = library->GetProcFac();
  const auto process = processes->MakeProc("ISOCoated_v2_eci.icc");
  // The link is given an uncoated destination, yet must report the process of the image as its
  // destination: it rewrites images within one process.
  const auto link = library->GetProcLinkFac()->MakeProcLink(
      "gcr", process, processes->MakeProc("Uncoated press.icc"),
      {.gcr = std::make_shared<TProcLinkGCRParInkSave>("saving", Ordinary(kModes[0]))});
  ASSERT_TRUE(link);
  EXPECT_EQ(link->GetProcLinkPar().destination, process);

  std::vector<double> source = PhotographFor(*process), saved(source.size());
  std::vector<std::uint8_t> pixels(source.size()), printed(source.size());
  process->DeviceToBytes(source, 0, 255, pixels);
  // Reads the bytes back into source, so that the comparison starts from the rounded values that
  // the link really got. One byte step is 1 / 255, about 0.004 of an ink.
  process->BytesToDevice(pixels, 0, 255, source);
  ASSERT_EQ(link->ConvertAligned(pixels.data(), 4, printed.data(), 4, pixels.size() / 4), 0);
  process->BytesToDevice(printed, 0, 255, saved);

  const std::vector<double> differences = Differences(*process, source, saved);
  EXPECT_LT(Mean(differences), 1);
  EXPECT_LT(differences[differences.size() * 99 / 100], 3);
  EXPECT_LT(InkOf(saved), 0.98 * InkOf(source));
  for (std::size_t i = 0; i < saved.size(); i += 4)
    ASSERT_LE(InkOf(std::span(saved).subspan(i, 4)), kMostInk + 0.01);
}

TEST_F(InkSaving, ChangesNoInkAtOnce) {
  // Each ramp runs in a straight line from bare paper to its end.
  const struct {
    const char* name;
    Device end;
  } ramps[] = {
      {"neutral", {0.2, 0.3, 0.3, 0.05}}, {"three inks", {0, 0, 0, 1}}, {"skin", {0.5, 0.3, 0.25, 0.7}}};
  constexpr int kSteps = 1000;
  // A source ink moves by at most 1 / 1000 per step, so a saved ink may move ten times as fast,
  // but not jump.
  constexpr double kMostAtOnce = 0.01;
  for (const auto& process : MakeProcesses())
    for (const auto mode : kModes) {
      const auto saver = MakeSaver(process, Ordinary(mode));
      for (const auto& [name, end] : ramps) {
        // Starting at paper makes the first step count too: nearly bare paper must stay nearly
        // bare.
        Device before = kPaper;
        for (int step = 1; step <= kSteps; ++step) {
          Device source, saved;
          for (int ink = 0; ink < 4; ++ink) source[ink] = std::lerp(1.0, end[ink], 1.0 * step / kSteps);
          ASSERT_TRUE(saver->Separate(source, saved));
          for (int ink = 0; ink < 4; ++ink)
            ASSERT_NEAR(saved[ink], before[ink], kMostAtOnce)
                << name << " in mode " << static_cast<int>(mode) << " of " << process->GetName() << ": ink "
                << ink << " at " << step;
          before = saved;
        }
      }
    }
}

TEST_F(InkSaving, LeavesPureInksAndPaper) {
  for (const auto& process : MakeProcesses())
    for (const auto mode : kModes) {
      const auto saver = MakeSaver(process, Ordinary(mode));
      for (int ink = 0; ink < 4; ++ink)
        for (int step = 0; step <= 20; ++step) {
          Device source = kPaper, saved;
          // Step 0 is paper, step 5 gives 0.75 and step 20 is the solid.
          source[ink] = 1 - step / 20.0;
          ASSERT_TRUE(saver->Separate(source, saved));
          // There is no tolerance: a single ink must come back unchanged, and the other three must
          // stay at exactly 1.
          EXPECT_EQ(saved, source);
        }
    }
}

TEST_F(InkSaving, StaysWithinItsLimitsWhateverTheyAre) {
  // The limits range from tac 0.3, which allows 2.8 inks, to tac 1, which allows none, so dark
  // sources have to give up much or all of their ink.
  const Values cases[] = {
      {.start = 0.5, .range = 0, .tac = 0.3}, {.start = 0.5, .maxK = 1, .tac = 0.3}, {.start = 1, .tac = 0.8},
      {.start = 0, .maxK = 0.5, .tac = 0.4},  {.start = 1, .maxK = 1, .tac = 1},
  };
  const auto process = MakeProcesses().front();
  for (Values values : cases)
    for (const auto mode : kModes) {
      values.mode = mode;
      const auto saver = MakeSaver(process, values);
      for (int colour = 0; colour < 81; ++colour) {
        // Counts in base 3, one digit per ink, each 0, 0.5 or 1. Colour 50 gives {1, 0.5, 1, 0.5};
        // colour 0 is four solids, the hardest for the limit.
        const Device source{colour % 3 / 2.0, colour / 3 % 3 / 2.0, colour / 9 % 3 / 2.0, colour / 27 / 2.0};
        Device saved;
        ASSERT_TRUE(saver->Separate(source, saved));
        EXPECT_THAT(saved, Each(AllOf(Ge(0), Le(1))));
        EXPECT_LE(InkOf(saved), 4 * (1 - values.tac) + 0.01);
      }
    }
}

TEST_F(InkSaving, OnAnotherPressPrintsTheColoursOfThatPress) {
  const auto coated = MakeProcesses()[0], uncoated = MakeProcesses()[1];
  const std::vector<double> source = PhotographFor(*coated);
  // Separates the photograph for the uncoated press; a null set gives the result that the saved
  // one is compared with.
  const auto print = [&](std::shared_ptr<const TProcLinkGCRPar> set) {
    const auto link = library->GetProcLinkFac()->MakeProcLink("dorvu", coated, uncoated,
                                                              {.useB2A = false, .gcr = std::move(set)});
    std::vector<double> printed(source.size());
    for (std::size_t i = 0; i < source.size(); i += 4)
      EXPECT_EQ(link->CalculateSamples(std::span(source).subspan(i, 4), std::span(printed).subspan(i, 4)), 0);
    return printed;
  };
  const auto plain = print(nullptr);
  const auto saved =
      print(std::make_shared<TProcLinkGCRParInkSave>("saving", Ordinary(TQor::BlackGenMode{0})));
  EXPECT_LT(InkOf(saved), 0.98 * InkOf(plain));
  // Both results are inks of the uncoated press, so they are compared through its process and not
  // through that of the source.
  EXPECT_LT(Mean(Differences(*uncoated, plain, saved)), 0.3);
}

}  // namespace
