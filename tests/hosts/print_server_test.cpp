/*
 * Runs jobs and opens strategies on a copy of the sample library, as a server would that keeps one
 * library for many clients. A job is a begin, a conversion and an end on a strategy. The first
 * test compares a strategy that serves job after job with strategies made for a single job, the
 * second follows the error text of one strategy across two threads, and the third opens a saved
 * strategy while another thread recalculates a device link.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "support/sample_library.h"
#include "tqor/devicelink.h"
#include "tqor/inkdatabase.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_inks.h"
#include "tqor/strategy_jobs.h"
#include "tqor/strategy_settings.h"
#include "tqor/tqor_db.h"

// One program that prints the jobs of many.

namespace {

using Bytes = std::vector<std::uint8_t>;
using Strategy = std::shared_ptr<TColTransf>;

constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc",
                     *kSevenInks = "Seven inks.icc";

class PrintServer : public testing::Test {
 protected:
  const SampleCopy sample;
  // Built from the folder of the copy, so it has to stay declared after it: members are
  // initialised in the order of their declaration.
  const std::shared_ptr<TQorLibrary> library = TQor_Init(sample.root.string());
};

}  // namespace

// Jobs that begin while another one runs take over what it has found out about its spot inks, as those do
// that begin after a job has left it.
TEST_F(PrintServer, PrintsEachJobWithTheInksThatItMayUse) {
  auto inks = TQor_ProcGetInks(TQor_ProcDBNew(library, kUncoated));
  for (const char* const spot : {"Moss", "Plum"}) inks.push_back(TIDB_GetInk(library, "goec", spot));
  // The empty mask forbids no ink. The other two have a place for each of the seven inks of the
  // destination.
  const std::vector<bool> all, withoutMagenta{true, false, true, true, true, true, true},
      withoutBlack{true, true, true, false, true, true, true};
  Bytes page;
  // Tints 5, 30 and so on up to 255 are 11 steps, which makes 22 pixels for the two spots. The
  // first four inks stay at 0, so whatever is printed comes from Moss or Plum alone.
  for (int tint = 5; tint <= 255; tint += 25)
    for (const int spot : {0, 1})
      for (int ink = 0; ink < 6; ++ink) page.push_back(static_cast<std::uint8_t>(ink == 4 + spot ? tint : 0));
  // 132 bytes by 6 inks are 22 pixels. This needs a source press of four inks, since the loop
  // above writes six bytes to a pixel whatever the press has.
  const int pixels = static_cast<int>(page.size() / inks.size());
  const auto print = [&](const Strategy& strategy, const std::vector<bool>& inkMask) {
    EXPECT_EQ(TQor_ColTransfInitConvert(strategy, inks, nullptr, 0, 0, 255, 0, 0, 255, 1, 0, {}, inkMask), 0)
        << TQor_ColTransfGetError(strategy);
    Bytes printed(static_cast<std::size_t>(pixels) * TQor_ColTransfGetNumberOfOutputInks(strategy));
    EXPECT_EQ(TQor_ColTransfConvertAligned(strategy, page.data(), printed.data(), pixels), 0);
    EXPECT_EQ(TQor_ColTransfEndConvert(strategy, true), 0);
    return printed;
  };
  for (const auto type : {TQor::ColTransfType::Classic, TQor::ColTransfType::Orlend,
                          TQor::ColTransfType::Digital, TQor::ColTransfType::Proof})
    for (const auto tints :
         {TQor::UnprofiledInksTintBehavior::OfInk, TQor::UnprofiledInksTintBehavior::OfDestination}) {
      const auto make = [&] {
        auto strategy = TQor_ColTransfNew(library, type, "dorvu", kUncoated, kSevenInks, {});
        TQor_ColTransfSetUnprofiledInksTintBehavior(strategy, tints);
        return strategy;
      };
      const Strategy shared = make();
      // The mask changes from job to job and the first one returns at the end, so anything kept
      // from an earlier mask would show as a difference from the strategy that is made for this
      // job alone.
      for (const auto& inkMask : {withoutMagenta, all, withoutBlack, withoutMagenta})
        EXPECT_EQ(print(shared, inkMask), print(make(), inkMask))
            << "kind " << static_cast<int>(type) << ", tints " << static_cast<int>(tints);
    }
}

TEST_F(PrintServer, TellsEachJobWhatWentWrongWithIt) {
  const auto inks = TQor_ProcGetInks(TQor_ProcDBNew(library, kCoated));
  const auto strategy =
      TQor_ColTransfNew(library, TQor::ColTransfType::Classic, "dorvu", kCoated, kUncoated, {});
  const auto begin = [&](int noInk) {
    return TQor_ColTransfInitConvert(strategy, inks, nullptr, 0, noInk, 255);
  };
  // No ink and full ink are both 255 here, which leaves no range for the tints, so the job is
  // refused.
  ASSERT_EQ(begin(255), -1);
  const std::string reason = TQor_ColTransfGetError(strategy);
  EXPECT_NE(reason, "");
  // Joined at once, so the two threads take turns. The success in the other thread clears the text
  // there and must leave the reason that this thread hears as it was.
  std::jthread([&] {
    EXPECT_EQ(TQor_ColTransfGetError(strategy), reason) << "who has asked for nothing hears the last one";
    EXPECT_EQ(begin(0), 0);
    EXPECT_EQ(TQor_ColTransfGetError(strategy), "");
    EXPECT_EQ(TQor_ColTransfEndConvert(strategy), 0);
  }).join();
  EXPECT_EQ(TQor_ColTransfGetError(strategy), reason);
}

// That takes seconds, and half a minute to many inks.
TEST_F(PrintServer, OpensStrategiesWhileADeviceLinkIsMadeAnew) {
  const auto link = TQor_ProcLinkNew(library, "dorvu", TQor_ProcDBNew(library, kSevenInks),
                                     TQor_ProcDBNew(library, "CMYKOGV_ClassicColors"),
                                     {.reuse = false, .maxCoverage = 240});
  ASSERT_EQ(TQor_ProcLinkSetName(link, "Long"), 0);
  ASSERT_EQ(TQor_ProcLinkSaveInDB(link, 0), 0);
  const auto strategy =
      TQor_ColTransfNew(library, TQor::ColTransfType::Classic, "dorvu", kCoated, kUncoated, {});
  ASSERT_EQ(TQor_ColTransfSave(strategy, "Day"), 0);
  // Declared before the thread, whose destructor joins it, so the flag outlives the last write to
  // it.
  std::atomic<bool> isDone = false;
  std::jthread making([&] {
    // An EXPECT lets the thread go on after a failure. An ASSERT would return before the flag is
    // set, and the loop below would never end.
    EXPECT_TRUE(TQorDB_ProcLinkRecalculate(library, "dorvu", "Long"));
    isDone = true;
  });
  int opened = 0;
  for (; !isDone; ++opened) EXPECT_TRUE(TQor_ColTransfDBNew(library, "Day"));
  // If opening had to wait for the link, the loop would hardly get beyond its first pass.
  EXPECT_GT(opened, 10);
}
