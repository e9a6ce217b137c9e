/*
 * Plays a host that refines a press by printing and measuring, then converts with the saved
 * result. A simulated print that departs from the profile takes the place of paper and instrument.
 * Colours go in through TQor_ProcRefinementGenerate, Iterate starts each round, the history hands
 * out the values to print next, and the last round uses Finalize before the refinement is saved.
 * The other tests cover a proofer with a device link, the difference between a decision and a
 * failure, and calls that cannot succeed.
 */
#include <gmock/gmock.h>

#include <random>

#include "support/charts.h"
#include "support/measuring.h"
#include "support/sample_library.h"
#include "tqor/devicelink.h"
#include "tqor/messages.h"
#include "tqor/process.h"
#include "tqor/refinement.h"
#include "tqor/strategy.h"
#include "tqor/strategy_jobs.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Device = std::vector<double>;
using Lab = std::array<double, 3>;
using Refinement = std::shared_ptr<TProcRefinement>;

constexpr const char* kPress = "ISOCoated_v2_eci.icc";
constexpr int kInks = 4;

// All that a host does to a refinement, with a press that prints more ink than its profile says.
class RefiningHost : public testing::Test {
 protected:
  // Each colour under the number that the refinement has for it.
  void PrintAndMeasure(const Refinement& refinement, const std::vector<Device>& chart, bool isLast) {
    // The history holds, for each chart colour, the device values to print next. It must have as
    // many entries as the chart, as the loop pairs them by index: the measurement of entry i is
    // reported under the unchanged chart[i].
    std::vector<TQor::TProcRefinementPairHistory> histories;
    ASSERT_EQ(TQor_ProcRefinementGetHistory(refinement, &histories), 0);
    ASSERT_EQ(histories.size(), chart.size());
    for (std::size_t i = 0; i < chart.size(); ++i)
      (isLast ? TQor_ProcRefinementFinalize : TQor_ProcRefinementGenerate)(
          refinement, chart[i].data(), print_.Measure(histories[i].currentValues).data());
  }

  static Bytes Convert(const std::shared_ptr<TQorLibrary>& library, const Bytes& job,
                       const char* refinement) {
    // The same press is source and destination, so that a run with a refinement and one without
    // differ in the refinement alone. A null refinement gives the plain conversion.
    const auto strategy = TQor_ColTransfNew(library, TQor::ColTransfType::Classic, "dorvu", kPress, kPress,
                                            {}, TQor::BlackGeneration::Separation,
                                            TQor::RenderingIntent::Relative, 0, nullptr, nullptr);
    Bytes inks(job.size());
    EXPECT_EQ(
        TQor_ColTransfInitConvert(strategy, TQor_ProcGetInks(TQor_ProcDBNew(library, kPress)), nullptr, kInks,
                                  0, 255, kInks, 0, 255, 1, 0, {}, {}, refinement, nullptr, nullptr, false),
        0);
    EXPECT_EQ(
        TQor_ColTransfConvertAligned(strategy, job.data(), inks.data(), static_cast<int>(job.size() / kInks)),
        0);
    TQor_ColTransfEndConvert(strategy, false);
    return inks;
  }

  const SampleCopy copy_;
  MeasuredPrint print_{Press("cmyk", {.gain = 0.08, .density = 0.95}), Scatter::usual};
};

TEST_F(RefiningHost, PrintsWhatTheProfilePromisesAfterFiveRounds) {
  {
    // The inner block lets go of the first library before the second is opened, so the refinement
    // has to come back from what was saved.
    const auto library = TQor_Init(copy_.root.string());
    const Refinement refinement = TQor_ProcRefinementNew(library, kInks, "", "", "", kPress, "", false, "",
                                                         TQor::InkSet::CMYK, "", "", false);
    ASSERT_TRUE(refinement);
    std::vector<Device> chart;
    // Black is given in bytes and the other inks in percent; both become device values, where 1 is
    // no ink: 20 percent gives 0.8, and a black of 85 gives 1 - 85/255, about 0.67.
    for (const double black : {0, 85, 170, 255})
      for (const auto& patch : FullGrid(3, {0, 20, 40, 60, 80, 100})) {
        Device& device = chart.emplace_back();
        for (const double percent : patch) device.push_back(1 - percent / 100);
        device.push_back(1 - black / 255);
      }
    for (const Device& device : chart)
      TQor_ProcRefinementGenerate(refinement, device.data(), print_.Measure(device).data());
    for (int round = 1; round <= 5; ++round) {
      EXPECT_EQ(TQor_ProcRefinementIterate(refinement, round == 5), 0);
      PrintAndMeasure(refinement, chart, round == 5);
    }
    ASSERT_EQ(TQor_ProcRefinementSave(refinement, "Press"), 0);
  }

  // Another program.
  const auto library = TQor_Init(copy_.root.string());
  const auto press = TQor_ProcDBNew(library, kPress);
  Bytes job(std::size_t{3000} * kInks);
  // A fixed seed gives the same job on each run, so the limits below are held against the same
  // colours.
  std::mt19937 random(1);
  for (std::uint8_t& ink : job) ink = static_cast<std::uint8_t>(random());
  const Bytes plain = Convert(library, job, nullptr), refined = Convert(library, job, "Press");
  std::vector<double> differences;
  double before = 0, after = 0;
  for (std::size_t i = 0; i < job.size(); i += kInks) {
    Device device;
    // The plain conversion sets the goal: the profile says what its inks should look like, and
    // both prints are measured against that.
    for (int ink = 0; ink < kInks; ++ink) device.push_back(1 - plain[i + ink] / 255.0);
    Lab wanted;
    ASSERT_EQ(TQor_ProcToLAB(press, false, device.data(), wanted.data(), nullptr, 1), 0);
    const auto missed = [&](const Bytes& inks) {
      return Distance(print_.LabOf(std::span(inks).subspan(i, kInks)), wanted);
    };
    before += missed(plain) / 3000;
    differences.push_back(missed(refined));
    after += differences.back() / 3000;
  }
  std::ranges::sort(differences);
  // Shows that the press is far enough off for the refinement to have something to mend.
  EXPECT_GT(before, 4.4);
  EXPECT_LT(after, 0.9);
  // In the sorted list, index 2970 of 3000 marks 99 percent: at most 29 pixels may miss by 3 or
  // more.
  EXPECT_LT(differences[2970], 3);
}

TEST_F(RefiningHost, RefinesAProoferThatHasFewerInksThanThePress) {
  const auto library = TQor_Init(copy_.root.string());
  const auto link = TQor_ProcLinkNew(library, "dorvu", TQor_ProcDBNew(library, "Seven inks.icc"),
                                     TQor_ProcDBNew(library, kPress), {});
  // The refinement is given the link by name, so the link has to be named and stored first.
  TQor_ProcLinkSetName(link, "Proof");
  ASSERT_EQ(TQor_ProcLinkSaveInDB(link, 0), 0);
  const Refinement refinement = TQor_ProcRefinementNew(library, kInks, "", "", "", kPress, "Proof", false, "",
                                                       TQor::InkSet::CMYK, "", "", false);
  ASSERT_TRUE(refinement);
  // Green that the proofer mixes.
  EXPECT_EQ(TQor_ProcRefinementGenerateForProcLink(refinement, Device{1, 1, 1, 1, 1, 0.5, 1}.data()), -5);
  std::vector<TQor::TProcRefinementPairHistory> histories;
  EXPECT_EQ(TQor_ProcRefinementGetHistory(refinement, &histories), 0);
  ASSERT_EQ(histories.size(), 1);
  EXPECT_LT(histories[0].targetLab.at(1), -20);
}

// What is decided for a colour is told by numbers below 0, too.
TEST_F(RefiningHost, HearsOfFailuresNotOfDecisions) {
  const auto library = TQor_Init(copy_.root.string());
  const Device device(kInks, 0.5);
  const Lab lab{50, 0, 0};
  const auto refine = [&](const char* press, int times) {
    const Refinement refinement = TQor_ProcRefinementNew(library, kInks, "", "", "", press, "", false, "",
                                                         TQor::InkSet::CMYK, "", "", false);
    TQor_TakeMessages();
    int decided = 0;
    while (times-- > 0) decided = TQor_ProcRefinementGenerate(refinement, device.data(), lab.data());
    return std::pair(decided, TQor_TakeMessages().empty());
  };
  // The second call with the same colour answers -5 and leaves no message, while an unknown press
  // gives -1 together with one.
  EXPECT_EQ(refine(kPress, 2), std::pair(-5, true));
  EXPECT_EQ(refine("unknown", 1), std::pair(-1, false));
}

TEST_F(RefiningHost, LearnsWhatCannotBeDone) {
  const auto library = TQor_Init(copy_.root.string());
  const auto make = [&](int inks, const char* link) {
    return TQor_ProcRefinementNew(library, inks, nullptr, nullptr, nullptr, nullptr, link, false, nullptr,
                                  TQor::InkSet::CMYK, nullptr, nullptr, false);
  };
  EXPECT_TRUE(make(kInks, nullptr));
  EXPECT_FALSE(make(kInks, "unknown link"));
  EXPECT_FALSE(make(0, nullptr));
  EXPECT_FALSE(TQor_ProcRefinementDBNew(library, "unknown"));
  EXPECT_EQ(TQor_ProcRefinementRemove(library, "unknown"), -1);

  // none is a null handle, and empty a valid refinement without a single colour; the calls in the
  // loop below treat them alike.
  const Refinement none, empty = make(kInks, nullptr);
  int* numbers = nullptr;
  Bytes pixel(kInks);
  for (const Refinement& refinement : {none, empty}) {
    EXPECT_EQ(TQor_ProcRefinementGenerate(refinement, nullptr, nullptr), -1);
    EXPECT_EQ(TQor_ProcRefinementInitConvert(refinement, 0, 255, 1), -1);
    EXPECT_EQ(TQor_ProcRefinementConvertAligned(refinement, pixel.data(), pixel.data(), 1), -1);
    EXPECT_FALSE(TQor_ProcRefinementGetBaseChart(refinement));
  }
  EXPECT_EQ(TQor_ProcRefinementGetInkSet(none), TQor::InkSet::Unknown);
  EXPECT_EQ(TQor_ProcRefinementGetIndicesToRefine(none, &numbers), -1);
  EXPECT_EQ(TQor_ProcRefinementGetIndicesToRefine(empty, &numbers), 0);
  // The array belongs to the caller and is released with delete[], which does nothing if the
  // pointer is still null.
  delete[] numbers;
}

}  // namespace
