/*
 * Converts random pixels with a strategy from kUncoated to kCoated and measures how far two
 * results lie apart. New makes a strategy in the library of the suite, Convert takes it through
 * the calls from InitOutputSpace to EndConvert, and FindTrace runs Convert twice to compare the
 * bytes by FindMostChange. All tests of a suite share that library, so a test that changes it
 * changes it for those that follow.
 */
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <random>
#include <utility>
#include <vector>

#include "strategy/strategies.h"

// Jobs of strategies from an uncoated paper to a coated one, with the inks of books beside those of the
// process.
class StrategyJobs : public testing::Test {
 protected:
  using Bytes = std::vector<std::uint8_t>;
  using ColTransfType = TQor::ColTransfType;
  using RenderingIntent = TQor::RenderingIntent;
  static constexpr std::array kAllKinds{ColTransfType::Classic, ColTransfType::Orlend, ColTransfType::Digital,
                                        ColTransfType::Proof};
  static constexpr int kTable = 0, kOutputProfile = 1;  // what people choose of the book

  static void SetUpTestSuite() { library = new StrategyLibrary; }
  // The exchange leaves null behind, so no stale pointer remains when a further suite sets up the
  // library again.
  static void TearDownTestSuite() { delete std::exchange(library, nullptr); }

  using Inks = std::vector<InkHandle>;
  static InkHandle Spot(const char* name) { return library->Ink("pms1000c", name); }
  static Inks ProcessInks() {
    Inks inks;
    for (const char* const name : {"Cyan", "Magenta", "Yellow", "Black"})
      inks.push_back(library->Ink("process", name));
    return inks;
  }
  static Inks WithSpot(const char* name) {
    Inks inks = ProcessInks();
    inks.push_back(Spot(name));
    return inks;
  }

  // Spot colours go through links, though their book has a table, too.
  static std::shared_ptr<TColTransf> New(ColTransfType type,
                                         RenderingIntent intent = RenderingIntent::Relative,
                                         const char* source = kUncoated, const char* destination = kCoated) {
    auto strategy =
        TColTransf::New(library->Get(), type,
                        {.product = "dorvu", .source = source, .destination = destination, .intent = intent});
    strategy->SetForPantone(kOutputProfile, "pms1000c");
    return strategy;
  }
  static std::shared_ptr<TProc> Process(const char* name) {
    return library->Get()->GetProcFac()->MakeProc(name);
  }

  // All inks of a pixel side by side, 0 for none.
  static Bytes Convert(TColTransf& strategy, ConversionRequest request, const Bytes& pixels) {
    // Must come first: the number of output inks, which sizes the buffer and the step below,
    // belongs to the output space of these inks.
    EXPECT_EQ(strategy.InitOutputSpace(request.inks), 0) << strategy.GetError().text;
    const std::size_t count = pixels.size() / request.inks.size();
    Bytes printed(count * strategy.GetNumberOfOutputInks());
    request.inStep = std::ssize(request.inks);
    request.outStep = strategy.GetNumberOfOutputInks();
    EXPECT_EQ(strategy.InitConvert(request), 0) << strategy.GetError().text;
    EXPECT_EQ(strategy.ConvertAligned(pixels.data(), printed.data(), static_cast<int>(count)), 0);
    strategy.EndConvert(TColTransf::SpotLinks::keep);
    return printed;
  }

  static std::vector<double> LabOf(TProc& process, const Bytes& pixels, RenderingIntent intent) {
    std::vector<double> device;
    // Device values count the other way round than bytes: byte 0, no ink, becomes 1, and byte 255,
    // the solid, becomes 0.
    for (const std::uint8_t byte : pixels) device.push_back(1 - byte / 255.0);
    std::vector<double> lab(pixels.size() / process.GetNrInks() * 3);
    EXPECT_EQ(process.ToLab(device, lab, {.intent = intent}), 0);
    return lab;
  }

  static int FindMostChange(const Bytes& from, const Bytes& to) {
    EXPECT_EQ(from.size(), to.size());
    // Goes by the length of the first range, so both must be equally long. Two empty ones give 0.
    return std::transform_reduce(
        from.begin(), from.end(), to.begin(), 0, [](int a, int b) { return std::max(a, b); },
        [](int a, int b) { return std::abs(a - b); });
  }

  // The most that a byte changes when the job has further inks, which print nowhere.
  static int FindTrace(TColTransf& strategy, TProcLink::Use use, const Inks& inks, const Inks& unused) {
    constexpr int kPixels = 60;
    Inks all = inks;
    std::vector<bool> isUsed(inks.size(), true);
    for (std::size_t i = 0; i < unused.size(); ++i) {
      // Spreads the unused inks among the others: a, b, c with x, y become x, a, y, b, c. There
      // may be at most one more of them than of the used inks, or the place lies beyond the end.
      const auto place = static_cast<std::ptrdiff_t>(2 * i);
      all.insert(all.begin() + place, unused[i]);
      isUsed.insert(isUsed.begin() + place, false);
    }
    // The fixed seed gives the same pixels in each run.
    std::mt19937 random(1);
    Bytes ofInks, ofAll;
    for (int i = 0; i < kPixels; ++i)
      for (const bool prints : isUsed) {
        // About half of the amounts are 0, so that many pixels lack some inks. An unused ink draws
        // no random number, so the amounts of the others stay the same whatever is put between
        // them.
        ofAll.push_back(!prints || random() % 2 ? 0 : static_cast<std::uint8_t>(random()));
        if (prints) ofInks.push_back(ofAll.back());
      }
    const bool makesTables = use == TProcLink::Use::images;
    const Bytes wanted = Convert(strategy, {.inks = inks, .makesTables = makesTables}, ofInks),
                found = Convert(strategy, {.inks = all, .makesTables = makesTables}, ofAll);
    return FindMostChange(wanted, found);
  }

  static inline StrategyLibrary* library = nullptr;
};
