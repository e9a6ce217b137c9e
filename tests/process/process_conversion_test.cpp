/*
 * Checks the frame that TProc puts around the conversions of a kind of process, using FilterPress
 * and variants of it whose results can be calculated by hand. The kinds convert one colour at a
 * time; the frame makes them ready, splits long runs over threads, chooses the white for the
 * rendering intent, and turns failures into -1. The tests compare its results with a plain loop,
 * then go through cancelling, failing, defaults, bytes, and the policies for inks beyond the first
 * four. Most of them share one library without files and one equal energy light.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <cmath>
#include <limits>
#include <thread>

#include "filter_press.h"
#include "support/library_tree.h"

namespace {

using TQor::RenderingIntent;

const auto library = std::make_shared<TLibrary>("", "");
const TObserver observer("2 degree");

TProc::ToXYZPar To(RenderingIntent intent = RenderingIntent::Absolute) {
  return {.intent = intent, .illuminant = EqualEnergy(), .observer = &observer};
}

// This is set up before main. It can use the light already then because EqualEnergy creates it on
// the first call.
const TProc::FromXYZPar kFrom{.illuminant = EqualEnergy(), .observer = &observer};

struct OneThreadPress : FilterPress {
  using FilterPress::FilterPress;
  // Keeps the frame on the calling thread, which leftItsThread then confirms.
  bool SupportsParallelConversion() const override { return false; }
};

// One colour after the other, without the frame.
std::vector<double> PlainLab(FilterPress& press, const std::vector<double>& device, ColorIn white) {
  // Calls DoToXYZ directly and so does not make the press ready. The press must have converted
  // through the frame before, otherwise its paper is still all zeros and every colour comes out
  // black.
  std::vector<double> lab;
  // The white decides the intent: the light itself gives absolute Lab, the light times the paper
  // gives relative Lab.
  const TLabSpace space(white);
  for (std::size_t i = 0; i < device.size(); i += press.GetNrInks()) {
    std::array<double, 3> colour;
    press.DoToXYZ(std::span(device).subspan(i, press.GetNrInks()), colour, To());
    space.XYZToLab(colour, colour);
    TLabSpace::ClampLab(colour);
    lab.insert(lab.end(), colour.begin(), colour.end());
  }
  return lab;
}

TEST(ProcessConversion, GivesTheSameForAnyNumberOfColours) {
  const auto parallel = std::make_shared<FilterPress>(library);
  const auto serial = std::make_shared<OneThreadPress>(library);
  std::array<double, 3> light, paper;
  library->GetWhiteXYZ(EqualEnergy(), &observer, light);
  for (int i = 0; i < 3; ++i) paper[i] = light[i] * FilterPress::kPaper[i];
  for (const auto& press : {parallel, std::shared_ptr<FilterPress>(serial)})
    for (const int count : {0, 1, 100, 101, 100'000}) {
      const auto device = ManyColours(count, 4);
      std::vector<double> lab(3 * count), xyz(3 * count), back(4 * count), quality(count);
      ASSERT_EQ(press->ToLab(device, lab, To()), 0);
      // Compared exactly, without a tolerance: splitting the work must not change a single bit,
      // nor the order of the colours.
      EXPECT_EQ(lab, PlainLab(*press, device, light)) << count;

      std::vector<double> relative(3 * count);
      ASSERT_EQ(press->ToLab(device, relative, To(RenderingIntent::Relative)), 0);
      EXPECT_EQ(relative, PlainLab(*press, device, paper)) << count;

      ASSERT_EQ(press->ToXYZ(device, xyz, To()), 0);
      ASSERT_EQ(press->FromXYZ(xyz, back, quality, kFrom), 0);
      std::vector<double> again(3 * count);
      ASSERT_EQ(press->ToXYZ(back, again, To()), 0);
      // The way back prints without black, so the inks differ from those at the start and only the
      // colours can be compared. Where black made a colour too dark, quality is negative. With an
      // ink at 0.1 and solid black, 0.145 * 0.05 = 0.00725 of the light is left, less than the
      // 0.05 of a solid, and the quality is (0.00725 - 0.05) / 0.95 = -0.045 or lower.
      for (int i = 0; i < count; ++i)
        ASSERT_TRUE(quality[i] < 0 || std::abs(again[3 * i + 1] - xyz[3 * i + 1]) < 1e-9) << i;

      std::vector<double> fromLab(4 * count);
      // The empty span stands for a quality that is not wanted. Relative Lab has to lead to the
      // same inks as the XYZ it belongs to.
      ASSERT_EQ(press->FromLab(relative, fromLab, {}, RenderingIntent::Relative, kFrom), 0);
      for (int i = 0; i < 4 * count; ++i) ASSERT_NEAR(fromLab[i], back[i], 1e-9) << i;
    }
  // Asked only after all counts, as short runs need not leave the calling thread.
  EXPECT_TRUE(parallel->leftItsThread);
  EXPECT_FALSE(serial->leftItsThread);
}

TEST(ProcessConversion, ManyThreadsMayBeginWithAFreshProcess) {
  const auto press = std::make_shared<FilterPress>(library);
  const auto device = ManyColours(500, 4);
  std::vector<std::vector<double>> labs(8, std::vector<double>(1500));
  std::vector<std::thread> threads;
  for (auto& lab : labs)
    threads.emplace_back([&] { press->ToLab(device, lab, To(RenderingIntent::Relative)); });
  for (auto& thread : threads) thread.join();
  // All eight threads may find the press not ready, yet only one may initialise it while the
  // others wait for the result.
  EXPECT_EQ(press->timesInitialised, 1);
  // The threads drop the return value of ToLab, so this makes sure that something was written;
  // otherwise eight lists of zeros would agree as well.
  EXPECT_NE(labs[0], std::vector<double>(1500));
  for (const auto& lab : labs) EXPECT_EQ(lab, labs[0]);
}

TEST(ProcessConversion, EndsEarlyWhenCancelled) {
  struct SlowPress : FilterPress {
    using FilterPress::FilterPress;
    int DoFromXYZ(ColorIn xyz, std::span<double> device, double& quality,
                  const FromXYZPar& par) const override {
      // At a millisecond for each colour the whole run would take 100 seconds of work, so it
      // cannot be finished before the first report.
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      return FilterPress::DoFromXYZ(xyz, device, quality, par);
    }
  };
  constexpr int kCount = 100'000;
  const auto press = std::make_shared<SlowPress>(library);
  // A converted colour has values from 0 to 1, so -1 marks places that were not reached. There are
  // four of them to a colour, hence the division below.
  std::vector<double> device(4 * kCount, -1);
  int told = 0;
  // Notes the number reported and asks to stop as soon as it is above 0. Being cancelled is not a
  // failure, so the conversion still returns 0.
  const auto stopAfterTheFirst = [&](int done) { return (told = done) > 0; };
  EXPECT_EQ(press->FromXYZ(std::vector<double>(3 * kCount), device, {}, kFrom, stopAfterTheFirst), 0);
  const auto untouched = std::ranges::count(device, -1) / 4;
  EXPECT_GT(told, 0);
  EXPECT_GT(untouched, kCount / 2);
  // Threads may finish colours after the last report, so the number told may be lower than what
  // was converted, but not higher.
  EXPECT_LE(told, kCount - untouched);
}

TEST(ProcessConversion, FailsWithTheKind) {
  struct BrokenPress : FilterPress {
    using FilterPress::FilterPress;
    // InitFromXYZ of the base goes through this too, so both directions fail. The caller gets -1
    // and not the 2.
    int InitToXYZ(const ToXYZPar&) override { return 2; }
  };
  struct GapPress : FilterPress {
    using FilterPress::FilterPress;
    int DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const override {
      return device[0] == 0.5 ? 7 : FilterPress::DoToXYZ(device, xyz, par);
    }
  };
  for (const int count : {3, 3000}) {
    std::vector<double> device(4 * count, 1.0), colours(3 * count);
    // Only the last colour hits the gap: with 3 colours its first ink has index 8. A single
    // failure at the end of a long run must still reach the caller.
    device[4 * (count - 1)] = 0.5;
    const auto broken = std::make_shared<BrokenPress>(library);
    EXPECT_EQ(broken->ToLab(device, colours, To()), -1);
    EXPECT_EQ(broken->FromLab(colours, device, {}, RenderingIntent::Absolute, kFrom), -1);
    EXPECT_EQ(broken->GetWhiteInfo(EqualEnergy(), &observer), nullptr);
    EXPECT_FALSE(broken->IsInsideGamut(EqualEnergy(), &observer, std::array{20., 20., 20.}));
    const auto gap = std::make_shared<GapPress>(library);
    EXPECT_EQ(gap->ToXYZ(device, colours, To()), -1);
    EXPECT_EQ(gap->ToLab(device, colours, To()), -1);
  }
}

TEST(ProcessConversion, KnowsItsPaperUnderEveryLight) {
  const auto press = std::make_shared<FilterPress>(library);
  const TObserver wide("10 degree");
  const auto* const white = press->GetWhiteInfo(EqualEnergy(), &observer);
  ASSERT_TRUE(white);
  // The light has a Y of 100, of which the paper leaves 0.92.
  EXPECT_NEAR(white->white[1], 92, 1e-9);
  EXPECT_NE(press->GetWhiteInfo(EqualEnergy(), &wide), white);
  // The same pointer comes back, so the white is calculated once for a light and observer and
  // kept, even after another observer was asked for.
  EXPECT_EQ(press->GetWhiteInfo(EqualEnergy(), &observer), white);

  std::array<double, 3> paper;
  press->ToLab(std::array{1., 1., 1., 1.}, paper, To(RenderingIntent::Relative));
  EXPECT_NEAR(paper[0], 100, 1e-9);
  EXPECT_NEAR(std::hypot(paper[1], paper[2]), 0, 1e-9);
}

TEST(ProcessConversion, MeansTheDefaultsOfTheLibraryWhenNothingIsSaid) {
  // The shared library was opened without folders. This test needs one with default light and
  // observer, and the tree has to outlive what is opened from it.
  const LibraryTree tree;
  const auto handle = tree.Open();
  const auto loaded = handle->Get();
  const auto press = std::make_shared<FilterPress>(loaded);
  const TIlluminant& light = *loaded->GetDefaultIlluminant();
  const TObserver& eye = *loaded->GetDefaultObserver();
  EXPECT_EQ(press->GetWhiteInfo(nullptr, nullptr), press->GetWhiteInfo(&light, &eye));

  const std::array device{0.5, 0.4, 0.3, 0.9};
  std::array<double, 3> xyz, measured;
  ASSERT_EQ(press->ToXYZ(device, xyz, {}), 0);
  // The measurement holds either plain colour values or a spectrum. Both have to give the XYZ of
  // the direct conversion under the default light and observer.
  for (const bool spectral : {false, true}) {
    const auto measurement = press->ToMeasurement(device, spectral);
    ASSERT_TRUE(measurement) << spectral;
    EXPECT_EQ(measurement->GetUniformSpectrum().empty(), !spectral);
    EXPECT_TRUE(std::ranges::equal(measurement->GetCoord(), device));
    ASSERT_EQ(measurement->GetXYZ(light, eye, measured), 0);
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(measured[i], xyz[i], 1e-6) << spectral;
  }
}

TEST(ProcessConversion, TellsWhatCanBePrinted) {
  const auto press = std::make_shared<FilterPress>(library);
  // Lightness 100 is the paper, as the Lab space is relative to it. So 101 would need paper
  // lighter than it is, and an a of 250 is far more vivid than the inks reach.
  struct {
    std::array<double, 3> lab;
    bool isInside;
  } const cases[] = {{{99, 0, 0}, true}, {{60, 5, 5}, true}, {{101, 0, 0}, false}, {{60, 250, 0}, false}};
  const TLabSpace space = press->GetWhiteInfo(EqualEnergy(), &observer)->lab;
  for (const auto& [lab, isInside] : cases) {
    std::array<double, 3> xyz;
    space.LabToXYZ(lab, xyz);
    EXPECT_EQ(press->IsInsideGamut(EqualEnergy(), &observer, xyz), isInside) << lab[0] << " " << lab[1];
  }
}

TEST(ProcessConversion, MapsBytes) {
  const auto press = std::make_shared<FilterPress>(library);
  std::array<double, 4> device;
  // The two numbers are the bytes for device values 1 and 0, so a byte b becomes 1 - b / 200.
  // Bytes beyond the range are not cut off: 255 gives -0.275.
  press->BytesToDevice(std::array<std::uint8_t, 4>{0, 100, 200, 255}, 0, 200, device);
  EXPECT_EQ(device, (std::array{1., 0.5, 0., -0.275}));
  std::array<std::uint8_t, 4> bytes;
  // In this direction values are rounded and cut off: 0.5 * 255 = 127.5 becomes 128, 1.2 becomes
  // 255, and a value that is not a number becomes 0.
  press->DeviceToBytes(std::array{0.5, 1.2, -0.1, std::nan("")}, 255, 0, bytes);
  EXPECT_EQ(bytes, (std::array<std::uint8_t, 4>{128, 255, 0, 0}));
}

// Prints lightness with the first ink, and misses dark colours unless it may use the fifth.
struct FiveInkPress : FilterPress {
  explicit FiveInkPress(std::shared_ptr<TLibrary> lib) : FilterPress(std::move(lib), 5) {}
  int DoFromXYZ(ColorIn xyz, std::span<double> device, double& quality,
                const FromXYZPar& par) const override {
    FilterPress::DoFromXYZ(xyz, device, quality, par);
    // Replaces the quality of the base. Without the fifth ink a Y of 60 is met, 45 misses by 5 and
    // 20 by 30; with it nothing is missed.
    quality = par.limits.Allows(4) ? 0 : -std::max(0., 50 - xyz[1]);
    if (par.limits.Allows(4)) device[4] = 0;
    return 0;
  }
};

TEST(ProcessConversion, UsesFurtherInksOnlyWhereFourMissTheColour) {
  const auto press = std::make_shared<FiveInkPress>(library);
  const std::array xyz{60., 60., 60., 45., 45., 45., 20., 20., 20.};
  std::array<double, 9> lab;
  std::array<double, 3> light;
  library->GetWhiteXYZ(EqualEnergy(), nullptr, light);
  TLabSpace(light).XYZToLab(xyz, lab);
  // The fifth ink is 0 where it prints and 1 where it does not. With a tolerance of 10 the miss of
  // 5 is accepted and only the darkest colour, which misses by 30, is converted again with all
  // inks.
  struct {
    TQor::CmykPolicy policy;
    std::array<double, 3> fifth;
  } const cases[] = {{TQor::CmykPolicy::Off, {0, 0, 0}},
                     {TQor::CmykPolicy::WithinTolerance, {1, 1, 0}},
                     {TQor::CmykPolicy::Always, {1, 1, 1}}};
  for (const auto& [policy, fifth] : cases) {
    std::array<double, 15> device;
    ASSERT_EQ(
        press->FromLab(lab, device, {}, {.illuminant = EqualEnergy(), .cmykPolicy = policy, .tolerance = 10}),
        0);
    // With five inks to a colour, the fifth of the three colours stands at 4, 9 and 14.
    EXPECT_EQ((std::array{device[4], device[9], device[14]}), fifth) << static_cast<int>(policy);
  }
  // None of the first four inks may print here. Within a tolerance the limits then stay as they
  // are, while the strict policy takes away the fifth as well and leaves no ink at all.
  const InkLimits onlyFifth{.mask = {false, false, false, false, true}};
  EXPECT_EQ(press->KeepToPolicy(TQor::CmykPolicy::WithinTolerance, onlyFifth).mask, onlyFifth.mask);
  EXPECT_EQ(press->KeepToPolicy(TQor::CmykPolicy::Always, onlyFifth).mask, std::vector<bool>(5));
}

}  // namespace
