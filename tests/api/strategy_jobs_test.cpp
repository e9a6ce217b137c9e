/*
 * Runs conversion jobs over small byte buffers, from InitConvert through Convert to EndConvert,
 * and compares the bytes written. The fixture holds a strategy whose source and destination are
 * the same process, so expected bytes can be worked out by hand; tests that need a real conversion
 * take another strategy from the library. Other tests check refused byte codes, missing planes,
 * exceptions from callbacks, logs, and the questions a host asks before a job. The last one asks
 * everything without a strategy.
 */
#include "tqor/strategy_jobs.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <new>
#include <set>

#include "strategy/strategies.h"
#include "tqor/conversion_log.h"
#include "tqor/messages.h"
#include "tqor/strategy.h"
#include "tqor/tqor_db.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

class Jobs : public testing::Test {
 protected:
  // The defaults describe separate planes with one byte per sample and no sample count fixed by
  // the job.
  struct Steps {
    int in = 1, out = 1, isInterleaved = 0, count = 0;
  };
  // Input runs from 0 for no ink to 255 for solid, output the other way round, so a byte v of an
  // ink comes out as 255 - v. The job reports to CountSamples, which adds to finished.
  int Begin(const Steps& steps) {
    const double opacities[] = {0, 0};
    return TQor_ColTransfInitConvert(strategy, inks, opacities, steps.in, 0, 255, steps.out, 255, 0,
                                     steps.isInterleaved, steps.count, {}, {}, nullptr, &finished,
                                     &CountSamples, false);
  }
  static int CountSamples(void* context, const std::uint8_t* const*, int, std::uint8_t* const*, int,
                          int count) {
    *static_cast<int*>(context) += count;
    return 0;
  }

  // Declared first, because strategy and inks are made from it and members are initialised in the
  // order of their declaration.
  const StrategyLibrary library;
  // Nothing is converted, but solid is 0 in the output.
  const std::shared_ptr<TColTransf> strategy = library.New(kCoated, kCoated);
  const std::vector<InkHandle> inks{library.Ink("process", "Cyan"), library.Ink("process", "Black")};
  int finished = 0;
};

TEST_F(Jobs, ConvertAsManySamplesAsHostsAskFor) {
  const Bytes in{10, 20, 30, 40, 50, 60};
  // Each sample is a pair of cyan and black. The first, 10 and 20, gives 255 - 10 = 245 and 255 -
  // 20 = 235, with 255 for the unprinted magenta and yellow between them; the second, 30 and 40,
  // gives 225 and 215.
  const Bytes first{245, 255, 255, 235}, second{225, 255, 255, 215};
  const Steps packed{.out = 4, .isInterleaved = 1}, two{.out = 4, .isInterleaved = 1, .count = 2},
      one{.out = 4, .isInterleaved = 1, .count = 1};
  // A count or step of 0 in Convert stands for what the job was begun with. If the job has a
  // count, it is also the upper limit: asking for 3 of 1 converts 1, and asking for 0 of 2
  // converts 2. With neither, the call fails.
  const struct {
    const char* what;
    Steps begun;
    int count, inStep, outStep;
    int result, samples;
  } cases[] = {{"packed", packed, 2, 0, 0, 0, 2},       {"with steps of its own", {}, 2, 2, 4, 0, 2},
               {"none", packed, 0, 0, 0, -1, 0},        {"as many as the job tells", two, 0, 9, 9, 0, 2},
               {"fewer than that", two, 1, 0, 0, 0, 1}, {"no more than that", one, 3, 0, 0, 0, 1}};
  for (const auto& [what, begun, count, inStep, outStep, result, samples] : cases) {
    ASSERT_EQ(Begin(begun), 0);
    // Two samples fill 8 of the 12 bytes; the rest must remain 1, as must everything in the case
    // that fails.
    Bytes out(12, 1), wanted = out;
    if (samples > 0) std::ranges::copy(first, wanted.begin());
    if (samples > 1) std::ranges::copy(second, wanted.begin() + 4);
    const std::uint8_t* const inPlanes[] = {&in[0], &in[1]};
    std::uint8_t* const outPlanes[] = {&out[0], &out[1], &out[2], &out[3]};
    EXPECT_EQ(TQor_ColTransfConvert(strategy, inPlanes, outPlanes, count, inStep, outStep), result) << what;
    EXPECT_EQ(out, wanted) << what;
    // Reads the reported samples and sets the counter back to 0 for the next case.
    EXPECT_EQ(std::exchange(finished, 0), samples) << what;
    EXPECT_EQ(TQor_ColTransfEndConvert(strategy, false), 0);
  }
}

// Hosts that convert planes, too, give the step of these.
TEST_F(Jobs, RefuseInterleavedPixelsWithOtherBytes) {
  const Bytes in{10, 20, 99, 30, 40, 99}, wanted{245, 255, 255, 235, 225, 255, 255, 215};
  Bytes out(wanted.size());
  // A job may be begun again without ending the one before. With two inks, a step of up to 2
  // leaves no foreign bytes between the pixels.
  for (const int step : {0, 1, 2}) EXPECT_EQ(Begin({.in = step, .out = 4, .isInterleaved = 1}), 0) << step;
  EXPECT_EQ(Begin({.in = 3, .out = 4, .isInterleaved = 1}), -1);
  EXPECT_THAT(strategy->GetError().text, testing::HasSubstr("begin without interleaving"));
  EXPECT_EQ(TQor_ColTransfConvertAligned(strategy, in.data(), out.data(), 2), -1);
  // Without interleaving the same step of 3 is accepted: it passes over the 99 after each pair.
  ASSERT_EQ(Begin({.in = 3, .out = 4}), 0);
  EXPECT_EQ(TQor_ColTransfConvertAligned(strategy, in.data(), out.data(), 2), 0);
  EXPECT_EQ(out, wanted);
}

// With others all pages would come out blank, or as a negative.
TEST_F(Jobs, TakeOnlyBytesThatTellInks) {
  const auto process = TQor_ProcDBNew(library.handle, kCoated);
  const auto link = TQor_ProcLinkNew(library.handle, "dorvu", process, process);
  const auto refused = [](const std::string& told, int noInk, int solid) {
    const std::string values = std::to_string(noInk) + " and " + std::to_string(solid);
    EXPECT_THAT(told, testing::HasSubstr("bytes which differ, not " + values));
  };
  // The pairs cover equal codes, which cannot tell ink from no ink, and codes outside the range of
  // a byte on either end.
  for (const auto& [noInk, solid] : {std::pair(0, 0), {255, 255}, {300, 0}, {0, -5}})
    for (const bool isInput : {true, false}) {
      // Only one side gets the bad pair while the other stays valid, so the refusal must come from
      // the side under test.
      const LinkEncoding codes =
          isInput ? LinkEncoding{noInk, solid, 255, 0} : LinkEncoding{255, 0, noInk, solid};
      const auto& [inNoInk, inSolid, outNoInk, outSolid] = codes;
      EXPECT_EQ(
          TQor_ColTransfInitConvert(strategy, inks, nullptr, 0, inNoInk, inSolid, 0, outNoInk, outSolid), -1);
      refused(TQor_ColTransfGetError(strategy), noInk, solid);
      // Takes away what InitConvert left, so the next message read is that of the link.
      TQor_TakeMessages();
      EXPECT_FALSE(TQor_ProcLinkNew(
          library.handle, "dorvu", process, process,
          {.inNoInk = inNoInk, .inSolid = inSolid, .outNoInk = outNoInk, .outSolid = outSolid}));
      refused(TQor_TakeMessages(), noInk, solid);
      EXPECT_FALSE(TQor_ProcLinkDBNew(library.handle, "dorvu", TQor_ProcLinkGetName(link), inNoInk, inSolid,
                                      outNoInk, outSolid));
      refused(TQor_TakeMessages(), noInk, solid);
    }
}

TEST_F(Jobs, NeedThePlanesOfPrintedInksAlone) {
  // These strategies differ in their work: the fixture's converts nothing, one needs a link, and
  // one also limits the coverage. A channel without a plane has to be left out in each case.
  const auto withLink = library.New(), limited = library.New();
  limited->SetMaxCoverage(150);
  std::vector<InkHandle> withSpot = inks;
  withSpot.push_back(library.Ink("pms1000c", "Moss"));
  const Bytes in{0, 100, 200, 255, 90, 0, 180, 255, 40, 0, 0, 0};
  const std::array<const std::uint8_t*, 3> planes{&in[0], &in[4], &in[8]};
  constexpr int kPixels = 4, kChannels = 4;
  for (const auto& job : {strategy, withLink, limited})
    for (const int noInk : {0, 255})
      for (const int step : {1, -1, kChannels}) {
        SCOPED_TRACE(testing::Message() << "no ink is " << noInk << ", step " << step);
        ASSERT_EQ(TQor_ColTransfInitConvert(job, withSpot, nullptr, 1, 0, 255, step, noInk, 255 - noInk, 0),
                  0);
        const auto print = [&](int unwanted) {
          // The bytes start as 7, so a channel that was left out can be recognised by its
          // untouched bytes.
          Bytes printed(std::size_t{kPixels} * kChannels, 7);
          std::array<std::uint8_t*, kChannels> out;
          // With a negative step the pointer starts at the last pixel of its plane: channel 1
          // begins at 1 * 4 + 3 = 7 and runs down to 4. With a step of 4 the channels lie side by
          // side and start at 0 to 3.
          for (int channel = 0; channel < kChannels; ++channel)
            out[channel] = step == kChannels ? &printed[channel]
                                             : &printed[channel * kPixels + (step < 0 ? kPixels - 1 : 0)];
          if (unwanted >= 0) out[unwanted] = nullptr;
          EXPECT_EQ(TQor_ColTransfConvert(job, planes.data(), out.data(), kPixels), 0);
          return printed;
        };
        // Channel 1 is left out of the second run. The other channels must match the full run byte
        // for byte, so a missing plane may not influence them.
        const Bytes whole = print(-1), part = print(1);
        for (int i = 0; i < kPixels * kChannels; ++i) {
          const int channel = step == kChannels ? i % kChannels : i / kPixels;
          EXPECT_EQ(part[i], channel == 1 ? 7 : whole[i]) << i;
        }
        EXPECT_EQ(TQor_ColTransfEndConvert(job), 0);
      }

  ASSERT_EQ(
      withLink->AdvItemAdd(-1, {.ink = withSpot[2]->GetInkInfo()}, TQor::ColTransfInkOption::DoNotProof), 0);
  // The item above excludes Moss from the proof, which is why its input plane may be null below.
  // The plane of black is still needed.
  for (const int step : {1, 2}) {
    ASSERT_EQ(TQor_ColTransfInitConvert(withLink, withSpot, nullptr, step, 255, 0, 4, 0, 255, 0), 0);
    Bytes out(8);
    std::array<std::uint8_t*, 4> channels{&out[0], &out[1], &out[2], &out[3]};
    auto some = planes;
    some[2] = nullptr;
    EXPECT_EQ(TQor_ColTransfConvert(withLink, some.data(), channels.data(), 2), 0);
    some[1] = nullptr;
    TQor_TakeMessages();
    EXPECT_EQ(TQor_ColTransfConvert(withLink, some.data(), channels.data(), 2), -1);
    // Inks are counted from 1 in the message, so index 1 is reported as ink 2.
    EXPECT_EQ(TQor_TakeMessages(), "Ink 2 of 3 has no plane\n");
  }
}

TEST_F(Jobs, TellWhenMemoryIsShort) {
  strategy->SetName("Poster");
  // The exception is thrown by the finishing callback, inside Convert. It must not reach the host,
  // but become -1 and a message with the number of samples and the name of the strategy.
  const auto fill = [](const LinkPixels&) { throw std::bad_alloc(); };
  ASSERT_EQ(strategy->InitConvert({.inks = inks, .finish = fill}), 0);
  const Bytes in{10, 20};
  Bytes out(4);
  EXPECT_EQ(TQor_ColTransfConvertAligned(strategy, in.data(), out.data(), 1), -1);
  EXPECT_EQ(strategy->GetError().text,
            "TColTransf::Convert : Unable to allocate memory for 1 samples in strategy Poster");
}

TEST_F(Jobs, LeaveNothingBehindWhenTheHostStopsThem) {
  const auto converting = library.New();
  converting->AddExtraOutputInk({"pms1000c", "Moss"});
  // A progress callback that throws must end the job with -1 and not let the exception out. The
  // four process inks and the extra Moss, 5 in all, must be as they were before.
  const auto stop = [](void*, int, int) -> int { throw std::runtime_error("stopped"); };
  const int result = TQor_ColTransfInitConvert(converting, inks, nullptr, 1, 0, 255, 1, 0, 255, 0, 0, stop,
                                               {}, nullptr, nullptr, nullptr, false);
  EXPECT_EQ(result, -1);
  EXPECT_EQ(converting->GetNumberOfOutputInks(), 5);
}

TEST_F(Jobs, AreLogged) {
  TQor_ColTransfSetLogging(strategy, true);
  std::set<std::string> files;
  // The first byte differs in each job, so a log that held the input of another job would not
  // match.
  for (std::uint8_t job = 0; job < 10; ++job) {
    ASSERT_EQ(Begin({.out = 4, .isInterleaved = 1}), 0);
    const Bytes in{job, 20, 30, 40};
    Bytes out(8);
    EXPECT_EQ(TQor_ColTransfConvertAligned(strategy, in.data(), out.data(), 2), 0);
    EXPECT_EQ(TQor_ColTransfEndConvert(strategy, false), 0);
    const auto [file, isNew] = files.insert(TQor_ColTransfGetLogPath(strategy));
    // Ten short jobs in quick succession must not share a log file, or one would overwrite or
    // extend another.
    EXPECT_TRUE(isNew) << *file;
    const ColTransfLog log = ColTransfLogger::ReadLog(*file);
    ASSERT_EQ(log.inks.size(), 2);
    EXPECT_EQ(log.inks[1], TQor::InkInfo("process", "Black"));
    // One call to convert makes one record, which holds the input as given: two samples of two
    // inks, 4 bytes.
    EXPECT_EQ(log.records, std::vector<Bytes>{in});
  }
}

TEST_F(Jobs, TellWhatNeedsToBeConverted) {
  using Needs = TQor::ColTransfNeedsConvert;
  std::vector<InkHandle> withSpot = inks;
  withSpot.push_back(library.Ink("pms1000c", "Moss"));
  // With equal processes only a spot ink needs work, so the answer is none for process inks and
  // some with Moss. Different processes make it all.
  EXPECT_EQ(TQor_ColTransfNeedsConvert(strategy, inks, {}), Needs::None);
  EXPECT_EQ(TQor_ColTransfNeedsConvert(strategy, withSpot, {}), Needs::Some);
  EXPECT_EQ(TQor_ColTransfNeedsConvert(library.New(), withSpot, {}), Needs::All);
  EXPECT_FALSE(TQor_ColTransfNeedsDeviceLink(strategy));
  EXPECT_TRUE(TQor_ColTransfNeedsDeviceLink(library.New()));

  ASSERT_EQ(strategy->InitConvert({.inks = withSpot}), 0);
  // The values follow the order of the inks: cyan, black, Moss. Process values alone need no
  // conversion here, but the smallest amount of the spot ink does.
  const int processOnly[] = {100, 50, 0}, spot[] = {0, 0, 1};
  EXPECT_EQ(TQor_ColTransfSampleNeedsConvert(strategy, processOnly), 0);
  EXPECT_EQ(TQor_ColTransfSampleNeedsConvert(strategy, spot), 1);
  EXPECT_EQ(TQor_ColTransfInitGetUseCurves(strategy), 0);
}

TEST(JobsOfNobody, AnswerWhatHeadersTell) {
  const int sample = 0;
  // An empty pointer gives -1 where a call reports success or failure, and a neutral answer such
  // as None, false or an empty path elsewhere.
  EXPECT_EQ(TQor_ColTransfInitConvert({}, {}, nullptr, 1, 0, 255, 1, 0, 255, 0, 0, {}, {}, nullptr, nullptr,
                                      nullptr, false),
            -1);
  EXPECT_EQ(TQor_ColTransfConvert({}, nullptr, nullptr, 1, 1, 1), -1);
  EXPECT_EQ(TQor_ColTransfConvertAligned({}, nullptr, nullptr, 1), -1);
  EXPECT_EQ(TQor_ColTransfEndConvert({}, false), -1);
  EXPECT_EQ(TQor_ColTransfInitOutputSpace({}, {}), -1);
  EXPECT_EQ(TQor_ColTransfNeedsConvert({}, {}, {}), TQor::ColTransfNeedsConvert::None);
  EXPECT_EQ(TQor_ColTransfSampleNeedsConvert({}, &sample), -1);
  EXPECT_EQ(TQor_ColTransfInitGetUseCurves({}), 0);
  EXPECT_FALSE(TQor_ColTransfNeedsDeviceLink({}));
  // The pointer type is written out because the other overload takes a strategy type in this
  // place, and bare braces would fit both.
  EXPECT_FALSE(TQor_GetUseUnifiedDeviceLinkForProcessAndSpot(std::shared_ptr<TColTransf>(), {}));
  EXPECT_FALSE(TQor_GetUseUnifiedDeviceLinkForProcessAndSpot(TQor::ColTransfType::Proof, {}, {}));
  TQor_ColTransfSetLogging({}, true);
  EXPECT_EQ(TQor_ColTransfGetLogPath({}), "");
}

}  // namespace
