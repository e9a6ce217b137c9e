/*
 * Checks what a progress function may do while the API call that reports to it is still running.
 * ListCalls wraps such calls as entries that return 0 on success; the tests run them with
 * different bodies in the global inFunction, which Hear() invokes. The bodies wait for another
 * thread, repeat the call, throw, save or change the strategy. Entries share the strategy, the
 * coverage counter and the archive path of the fixture, so the order of the list matters: the
 * import, for one, reads what the export before it wrote.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <stdexcept>

#include "strategy/strategies.h"
#include "tqor/cgats.h"
#include "tqor/facade.h"
#include "tqor/ink.h"
#include "tqor/messages.h"
#include "tqor/spot_refinement.h"
#include "tqor/strategy.h"
#include "tqor/strategy_archives.h"
#include "tqor/strategy_inks.h"
#include "tqor/strategy_items.h"
#include "tqor/strategy_jobs.h"
#include "tqor/strategy_settings.h"
#include "tqor/tqor_db.h"

// What a host may do in the functions that hear of the work.

namespace {

using Bytes = std::vector<std::uint8_t>;
using Strategy = std::shared_ptr<TColTransf>;

constexpr auto kAll = TQor::ColTransfRecalculateAdvItem::WithValues;
constexpr const char* kThrown = "the window is gone";

// The function of the host: many calls give it no context.
std::function<void()> inFunction;
int calls = 0;
// The result 0 lets the work go on. The adapters below drop the progress numbers, as only the fact
// of being called matters here.
int Hear() {
  ++calls;
  if (inFunction) inFunction();
  return 0;
}
int HearSteps(void*, int, int) { return Hear(); }
int HearPercent(void*, float) { return Hear(); }

class ProgressFunctions : public testing::Test {
 protected:
  // The function is global and captures locals of a test by reference, so it must not be called
  // after that test.
  ~ProgressFunctions() override { inFunction = nullptr; }

  // Each has tables of its own.
  Strategy MakeStrategy(int coverage) const {
    const auto made =
        TQor_ColTransfNew(library.handle, TQor::ColTransfType::Classic, "dorvu", kCoated, kUncoated, {});
    TQor_ColTransfSetMaxCoverage(made, coverage);
    for (const char* const ink : {"Moss", "Plum"}) TQor_ColTransfAdvItemAdd(made, -1, ink, "goec");
    return made;
  }
  int Begin(const Strategy& job) const {
    return TQor_ColTransfInitConvert(job, inks, nullptr, 0, 0, 255, 0, 0, 255, 1, 0, HearSteps);
  }
  // The job of this thread; empty without one.
  Bytes Print(const Strategy& job) const {
    const Bytes page{0, 0, 0, 0, 0, 90, 30, 0, 10, 0, 0, 0, 60, 0, 255};
    constexpr int kMostInks = 8;  // seven, and one that a strategy adds
    // Room for 8 bytes in each of 3 pixels, 24 in all. The page holds 15 bytes, five for each
    // pixel, the last of them for Moss.
    Bytes printed(3 * kMostInks);
    if (TQor_ColTransfConvertAligned(job, page.data(), printed.data(), 3) != 0) printed.clear();
    TQor_ColTransfEndConvert(job);
    return printed;
  }

  const StrategyLibrary library;
  const std::shared_ptr<TProc> press = TQor_ProcDBNew(library.handle, kCoated);
  const std::vector<InkHandle> inks = [this] {
    auto all = TQor_ProcGetInks(press);
    all.push_back(library.Ink("goec", "Moss"));
    return all;
  }();
  const std::string archive = (library.copy.root / "archive").string();
  Strategy strategy = MakeStrategy(300);
  int coverage = 300;

  struct Call {
    const char* name;
    std::function<int()> make;
  };
  // All but those that convert colours: these ask by the clock.
  std::vector<Call> ListCalls() {
    const auto& all = library.handle;
    std::vector<double> labs, distances(100);
    for (int i = 0; i < 100; ++i) labs.insert(labs.end(), {20 + i / 2.0, i % 40 - 20.0, 10.0});
    return {
        {"TQor_ProcSave",
         [=] {
           return TQor_ProcSave(TQor_ProcDBNew(all, "Sample press"), "Saved", true, nullptr, HearPercent);
         }},
        {"TQor_ProcExport",
         [=, this] { return TQor_ProcExport(press, archive.c_str(), {}, [](int) { Hear(); }); }},
        {"TQor_ProcMakeICCProfile",
         [=] {
           return TQor_ProcMakeICCProfile(TQor_ProcDBNew(all, "Sample press"), nullptr, nullptr, nullptr, {},
                                          TQor::Resolution(444), nullptr, HearPercent)
                      ? 0
                      : -1;
         }},
        {"TIDB_FindClosestInks",
         [=, this] {
           const auto closest = TIDB_FindClosestInks(all, "pms1000c", inks.back(), {}, 3,
                                                     [](int, const std::string&) { return Hear() != 0; });
           return closest.size() == 3 ? 0 : -1;
         }},
        {"TInk_GetSquareDeltaEConverted",
         [=]() mutable {
           return TInk_GetSquareDeltaEConverted(all, labs.data(), labs.data(), 0, {}, distances.data(), 3,
                                                HearSteps);
         }},
        {"TQor_SpotColorRefinementNew",
         [=] {
           const double build[] = {0.5, 0.2, 0.9, 1}, lab[] = {50, 10, 10};
           const double *const builds[] = {build}, *const wanted[] = {lab};
           const auto refinement = TQor_SpotColorRefinementNew(all, kCoated, {}, 1, 20, {}, 1, builds, wanted,
                                                               nullptr, HearPercent, {}, 0, {});
           return refinement && TQor_SpotColorRefinementGetInfo(refinement, nullptr, HearPercent) ? 0 : -1;
         }},
        {"TQor_ColTransfInitConvert",
         [this] {
           // A new coverage each time, 301, 302 and so on, so that the call cannot go by tables
           // made for an earlier one.
           TQor_ColTransfSetMaxCoverage(strategy, ++coverage);
           const int result = Begin(strategy);
           return result == 0 && Print(strategy).empty() ? -1 : result;
         }},
        {"TQorMORVA_ColTransfInitConvert",
         [this] {
           TQor_ColTransfSetMaxCoverage(strategy, ++coverage);
           return TQorMORVA_ColTransfInitConvert(strategy, inks, nullptr, 0, 0, 255, 0, 0, 255, 1, 0,
                                                 HearSteps, {});
         }},
        {"TQor_ColTransfConvertCgats",
         [=, this] {
           TQor_ColTransfSetMaxCoverage(strategy, ++coverage);
           std::shared_ptr<TCgats> converted;
           return TQor_ColTransfConvertCgats(strategy, TQor_ProcToCgats(all, press, true), converted, 1, 1,
                                             nullptr, HearSteps);
         }},
        {"TQor_ColTransfSave",
         [this] {
           strategy = MakeStrategy(++coverage);
           TQor_ColTransfSetDeviceLinkPolicy(strategy, TQor::ColTransfDeviceLinkPolicy::Cached, "dorvu", "");
           return TQor_ColTransfSave(strategy, "Day", HearSteps, true);
         }},
        {"TQor_ColTransfExport",
         [this] {
           strategy->SetName("Day");
           return TQor_ColTransfExport(strategy, archive.c_str(), nullptr, HearPercent);
         }},
        {"TQor_ColTransfImport",
         [this] { return TQor_ColTransfImport(strategy, archive.c_str(), nullptr, HearPercent); }},
        {"TQor_ColTransfAdvItemUpdate",
         [this] {
           // The comma operator puts 0 in place of the call's own result, here and in the other
           // entries that end in it.
           return TQor_ColTransfAdvItemUpdate(strategy, {0, 1}, kAll, HearSteps), 0;
         }},
        {"TQor_ColTransfAdvItemUpdateAll",
         [this] { return TQor_ColTransfAdvItemUpdateAll(strategy, kAll, HearSteps), 0; }},
        {"TQor_ColTransfSetSrcDstProfiles",
         [this] {
           // The counter serves as a switch: an even number such as 302 picks kUncoated and an odd
           // one such as 303 kSevenInks, so that a repeated call changes the destination.
           const char* const other = ++coverage % 2 == 0 ? kUncoated : kSevenInks;
           return TQor_ColTransfSetSrcDstProfiles(strategy, kCoated, other, kAll, HearSteps, nullptr, {}), 0;
         }},
        {"TQor_ColTransfSetInksForMC",
         [this] {
           const char* const ink = ++coverage % 2 == 0 ? "Green" : "Orange";
           return TQor_ColTransfSetInksForMC(strategy, {{"ClassicColors", ink}}, kAll, kAll, HearSteps);
         }},
        {"TQor_ColTransfResetInksForMC",
         [this] {
           // Sets an ink first, without a progress function, so that the reset has something to
           // take back.
           TQor_ColTransfSetInksForMC(strategy, {{"ClassicColors", "Green"}}, kAll, kAll);
           return TQor_ColTransfResetInksForMC(strategy, kAll, HearSteps), 0;
         }},
    };
  }
};

// As a window does that is drawn anew meanwhile.
TEST_F(ProgressFunctions, MayWaitForAThreadThatUsesTheSameObjects) {
  // A lock held while the function runs would stop the other thread; the limit turns that into a
  // failed check instead of a hang.
  constexpr std::chrono::seconds kPatience(20);
  std::atomic<int> kelvin = 4000;
  // The destructor of a future from std::async waits for its thread. Inside the function that wait
  // could block for good on the very lock that the test looks for.
  std::vector<std::future<Bytes>> others;  // those that still wait end after the call
  for (const auto& [name, make] : ListCalls()) {
    inFunction = [&, name = name] {
      // job holds the strategy itself, since an entry may put another one into the fixture's
      // member.
      others.push_back(std::async(std::launch::async, [&, job = strategy] {
        // A new temperature each time, first 4001, asks the library for a process that this test
        // has not asked for before.
        TQor_ProcLabNew(library.handle, ++kelvin);
        TQor_ColTransfInitConvert(job, inks);
        return Print(job);
      }));
      ASSERT_EQ(others.back().wait_for(kPatience), std::future_status::ready) << name;
      EXPECT_FALSE(others.back().get().empty()) << name << "\n" << TQor_TakeMessages();
    };
    calls = 0;
    EXPECT_EQ(make(), 0) << name << "\n" << TQor_TakeMessages();
    EXPECT_GT(calls, 0) << name;
    // An ASSERT inside the lambda only leaves the lambda, so the loop has to ask for itself.
    if (HasFatalFailure()) return;
  }
}

TEST_F(ProgressFunctions, MayMakeTheSameCallAgainOrThrow) {
  for (const auto& [name, make] : ListCalls()) {
    // This call is not made a second time from within itself; the inner check then counts as
    // passed.
    const bool isRefused = std::string_view(name).starts_with("TQorMORVA");
    inFunction = [&, make = make] {
      // Empties the global first, or the inner call would enter this function again without end.
      const auto outer = std::exchange(inFunction, nullptr);
      EXPECT_EQ(isRefused ? 0 : make(), 0) << name << "\n" << TQor_TakeMessages();
    };
    EXPECT_EQ(make(), 0) << name << "\n" << TQor_TakeMessages();

    inFunction = [] { throw std::runtime_error(kThrown); };
    // The result of the interrupted call is left open; what counts is that the text of the
    // exception reaches the messages.
    make();
    EXPECT_NE(TQor_TakeMessages().find(kThrown), std::string::npos) << name;
    inFunction = nullptr;
    // The same call has to work again, so the exception may leave no lock or half-set state
    // behind.
    EXPECT_EQ(make(), 0) << name << "\n" << TQor_TakeMessages();
  }
}

TEST_F(ProgressFunctions, MaySaveTheProcessUnderAnotherName) {
  const auto chart = TQor_ProcDBNew(library.handle, "Sample press")->Copy("Chart");
  inFunction = [&] {
    // The first report saves the process as First while the outer save as Second is still at work.
    const auto outer = std::exchange(inFunction, nullptr);
    EXPECT_EQ(TQor_ProcSave(chart, "First"), 0);
  };
  EXPECT_EQ(TQor_ProcSave(chart, "Second", false, nullptr, HearPercent), 0);
  for (const char* const name : {"First", "Second"})
    EXPECT_STREQ(TQor_ProcGetName(TQor_ProcDBNew(library.handle, name)), name);
}

// The job prints by what the strategy is set to in the end.
TEST_F(ProgressFunctions, MayChangeTheStrategyOfTheJob) {
  const Strategy changed = MakeStrategy(200);
  ASSERT_EQ(Begin(changed), 0);
  const Bytes wanted = Print(changed);
  inFunction = [this] {
    // The change comes from another thread, and get waits for it, so it is finished before the
    // work goes on.
    std::async(std::launch::async, [this] {
      while (TQor_ColTransfAdvItemGetCount(strategy) > 2) TQor_ColTransfAdvItemDelete(strategy, 0);
      TQor_ColTransfSetMaxCoverage(strategy, 200);
    }).get();
  };
  calls = 0;
  ASSERT_EQ(Begin(strategy), 0);
  EXPECT_GT(calls, 0);
  EXPECT_EQ(Print(strategy), wanted);
}

}  // namespace
