/*
 * Converts colours through shared strategies while other threads, a second library handle or a
 * forked child change, unload or replace what those strategies were made from. The fixture
 * prepares a press and a stored strategy, and its helpers begin a job and convert a fixed pattern
 * of samples, so that equal jobs give equal bytes. A typical test takes a result in peace as its
 * reference, causes the disturbance and compares again. Jobs are begun, converted and ended; which
 * one a thread means depends on what it has begun or joined before, and some tests settle what
 * happens when that is unclear.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <random>
#include <thread>

#include "strategy/strategies.h"
#include "tqor/ink_modification.h"
#include "tqor/inkdatabase.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_inks.h"
#include "tqor/strategy_items.h"
#include "tqor/strategy_jobs.h"
#include "tqor/strategy_settings.h"
#include "tqor/tqor_db.h"

// Jobs that run while others work with their strategy, their press and their library.

namespace {

using Strategy = std::shared_ptr<TColTransf>;
using Bytes = std::vector<std::uint8_t>;

constexpr int kSamples = 40'000;

// Gives a test its own StrategyLibrary with "Press.icc", a copy of kUncoated, and a strategy "Day"
// that prints to it. Because strategies refer to the press by name, a test can put another press
// in its place under them.
class RunningJobs : public testing::Test {
 protected:
  void SetUp() override {
    // The press has to be there before the strategy that names it is made. A fatal failure here
    // keeps the test body from running.
    ASSERT_EQ(TQorDB_ProcCopy(library.handle, kUncoated, "Press.icc", false), 0);
    ASSERT_EQ(TQor_ColTransfSave(library.New(kCoated, "Press.icc"), "Day", {}, false, false), 0);
  }

  static int Begin(const Strategy& strategy, const std::vector<InkHandle>& inks, bool withoutTables = false) {
    return TQor_ColTransfInitConvert(strategy, inks, nullptr, 1, 0, 255, 4, 0, 255, 1, 0, {}, {}, nullptr,
                                     nullptr, nullptr, withoutTables);
  }
  // Nothing when it fails.
  static Bytes Convert(const Strategy& strategy, int inks, int samples = kSamples) {
    // The input grows with the number of inks, while the output is four bytes a sample whatever
    // goes in: one ink and 40,000 samples make 40,000 bytes in and 160,000 out. A number of inks
    // that doesn't fit the job would let the conversion read past the input.
    Bytes in(std::size_t{1} * samples * inks), out(std::size_t{4} * samples);
    // The pattern depends on the index alone, so calls of the same size get the same input. The
    // cast keeps the low byte: index 5 gives 25 / 7 = 3, index 50 gives 357 and so 101.
    for (std::size_t i = 0; i < in.size(); ++i) in[i] = static_cast<std::uint8_t>(i * i / 7);
    return TQor_ColTransfConvertAligned(strategy, in.data(), out.data(), samples) == 0 ? out : Bytes();
  }

  // Has to stay above inks, whose initializers ask it for their handles; members are initialized
  // in the order of their declaration.
  StrategyLibrary library;
  const std::vector<InkHandle> inks{library.Ink("process", "Cyan"), library.Ink("process", "Magenta"),
                                    library.Ink("process", "Black"), library.Ink("goec", "Moss")};
};

TEST_F(RunningJobs, GoOnAsTheyBeganWhateverOthersDo) {
  const Strategy day = TQor_ColTransfDBNew(library.handle, "Day");
  const auto other = TQor_Init(library.copy.root.string(), "", nullptr, false, true);
  const auto save = [](const std::shared_ptr<TQorLibrary>& saver) {
    const Strategy copy = TQor_ColTransfDBNewCopy(saver, "Day");
    TQor_ColTransfSetMaxCoverage(copy, 120);
    EXPECT_EQ(TQor_ColTransfSave(copy, "Day", {}, true, false), 0);
  };
  // The disturbances add up, so their order counts: those that copy "Day" come before its removal,
  // and the handle that the others use is given up last.
  const struct {
    const char* what;
    std::function<void()> disturb;
  } cases[] = {
      {"a copy is saved in the place of the strategy", [&] { save(library.handle); }},
      {"the strategy is changed", [&] { TQor_ColTransfSetMaxCoverage(day, 150); }},
      {"it is read again", [&] { TQor_ColTransfReloadFromFile(day, nullptr); }},
      {"it is unloaded", [&] { TQor_ColTransfUnload(day); }},
      {"another program saves it",
       [&] {
         save(other);
         EXPECT_EQ(TQor_Synchronize(library.handle), TQor::SynchronizationResult::Synchronized);
       }},
      {"it is removed", [&] { EXPECT_EQ(TQorDB_ColTransfRemove(library.handle, "Day"), 0); }},
      {"the press is another one",
       [&] { EXPECT_EQ(TQorDB_ProcCopy(library.handle, kCoated, "Press.icc", true), 0); }},
      {"the library is closed", [&] { library.handle.reset(); }},
  };
  ASSERT_EQ(Begin(day, inks), 0) << TQor_ColTransfGetError(day, nullptr);
  const Bytes undisturbed = Convert(day, 4);
  ASSERT_FALSE(undisturbed.empty());
  std::atomic<int> rounds = 0, wrong = 0;
  std::jthread converting([&](const std::stop_token& end) {
    for (; !end.stop_requested(); ++rounds) wrong += Convert(day, 4) != undisturbed;
  });
  for (const auto& [what, disturb] : cases) {
    // Read ahead of the disturbance, so that rounds running during it count too: from 10, the loop
    // below waits until 13 are done.
    const int before = rounds;
    disturb();
    while (rounds < before + 3) std::this_thread::yield();
    EXPECT_EQ(wrong.exchange(0), 0) << "while " << what;
  }
  // Assigning an empty thread asks the old one to stop and joins it. Without this, a round could
  // still be converting while the job is ended.
  converting = {};
  EXPECT_EQ(TQor_ColTransfEndConvert(day, false), 0);
  EXPECT_EQ(Begin(day, inks), 0) << "without a library: " << TQor_ColTransfGetError(day, nullptr);
  EXPECT_FALSE(Convert(day, 4).empty());
}

TEST_F(RunningJobs, OfOneStrategyDontMeet) {
  const Strategy day = TQor_ColTransfDBNew(library.handle, "Day");
  // The jobs take 4, 1, 2 and 1 inks. The second and fourth are of one size but of different inks,
  // so a mix-up between them would show in the bytes alone.
  const std::vector<std::vector<InkHandle>> jobs{inks, {inks[0]}, {inks[3], inks[2]}, {inks[3]}};
  std::vector<Bytes> alone;
  for (const auto& job : jobs) {
    ASSERT_EQ(Begin(day, job), 0);
    alone.push_back(Convert(day, static_cast<int>(job.size())));
    TQor_ColTransfEndConvert(day, false);
  }
  std::vector<std::jthread> threads;
  // Each thread works with its own job on the shared strategy, four times over. The index is
  // captured by value, as the loop moves on while the thread runs.
  for (std::size_t i = 0; i < jobs.size(); ++i)
    threads.emplace_back([&, i] {
      const int count = static_cast<int>(jobs[i].size());
      for (int round = 0; round < 4; ++round) {
        EXPECT_EQ(Begin(day, jobs[i]), 0);
        EXPECT_EQ(Convert(day, count), alone[i]) << "job " << i;
        EXPECT_EQ(TQor_ColTransfEndConvert(day, false), 0);
        // This thread has ended its job, and asking again still answers 0. It must not end the job
        // of another thread instead, whose conversion would then fail.
        EXPECT_EQ(TQor_ColTransfEndConvert(day, false), 0) << "once too often";
      }
    });
  threads.clear();

  // Begun here, and converted and ended elsewhere.
  ASSERT_EQ(Begin(day, jobs[0]), 0);
  std::jthread([&] { EXPECT_EQ(Convert(day, 4), alone[0]); }).join();
  std::jthread([&] { TQor_ColTransfEndConvert(day, false); }).join();
  EXPECT_TRUE(Convert(day, 4).empty());
}

TEST_F(RunningJobs, ConvertInChildrenThatAreForkedWhileOthersConvert) {
  constexpr int kThreads = 3, kChildren = 20, kPixels = 4000, kSingleColours = 50;
  // With another limit of ink, a strategy needs tables that nobody has made.
  const auto print = [&](int mostInk) {
    const Strategy own = TQor_ColTransfDBNewCopy(library.handle, "Day");
    TQor_ColTransfSetMaxCoverage(own, mostInk);
    Bytes printed;
    // Goes both ways, with tables and by single colours, and joins the results: 4 times 4000 and 4
    // times 50 bytes make 16,200. A failure on either way gives nothing at all.
    for (const bool withoutTables : {false, true}) {
      if (Begin(own, inks, withoutTables) != 0) return Bytes();
      const Bytes some = Convert(own, 4, withoutTables ? kSingleColours : kPixels);
      if (some.empty()) return Bytes();
      printed.insert(printed.end(), some.begin(), some.end());
    }
    return printed;
  };
  const Bytes undisturbed = print(300);
  ASSERT_FALSE(undisturbed.empty());
  // The shared counter gives the threads limits from 150 to 299 and then from 150 again, so they
  // never print with the 300 of the children.
  std::atomic<int> limit = 0;
  std::vector<std::jthread> others;
  for (int i = 0; i < kThreads; ++i)
    others.emplace_back([&](const std::stop_token& end) {
      while (!end.stop_requested()) EXPECT_FALSE(print(150 + limit++ % 150).empty());
    });
  for (int i = 0; i < kChildren; ++i) {
    // The child gets only the thread that forks. A lock that another thread holds at this moment
    // stays locked in the child for good, and a conversion that needs it would hang.
    const pid_t child = fork();
    if (child == 0) {
      // A child that hangs is killed by the signal after 60 seconds, so the parent's waitpid
      // returns and the status isn't 0.
      alarm(60);
      // Leaves at once instead of returning to the test, where the destructors of others would
      // wait for threads that the child doesn't have.
      _exit(print(300) == undisturbed ? 0 : 1);
    }
    // Stays -1, and so fails the check, when there is no child to wait for.
    int status = -1;
    waitpid(child, &status, 0);
    ASSERT_EQ(status, 0) << "child " << i;
  }
}

TEST_F(RunningJobs, PrintTheInksOfTheHostWhateverTheirBookHasByNow) {
  const auto books = library.Get()->GetInkDatabase();
  ASSERT_TRUE(books->CreateBook("House", {1, 1, 2}, TQor::InkBookType::Local));
  const double blue[] = {30, 0, -50}, red[] = {50, 60, 40}, offsets[] = {-10}, none[] = {0},
               percentages[] = {100};
  const auto add = [&](const char* name, const double* lab) {
    return books->AddInk("House", {}, *books->NewColorInk("lab", std::span(lab, 3), 0), name,
                         TInkDatabase::Existing::replace);
  };
  const double* const rows[] = {offsets, none, none};
  const std::vector<double> values{0.2, 1, 0.5, 1};
  for (const auto type : {TQor::ColTransfType::Classic, TQor::ColTransfType::Proof}) {
    ASSERT_TRUE(add("Changed", red) && add("With values", red));
    // The handles are taken while both inks are red, and the jobs below go on using them after the
    // book has changed.
    const std::vector<InkHandle> held{library.Ink("House", "Changed"), library.Ink("House", "With values")};
    // Makes a new strategy each time, so an equal result can't come from one set up before the
    // change. One ink gets a modification, the other custom values; both are given by the name of
    // book and ink, which by then leads to something else or nothing.
    const auto print = [&] {
      const Strategy strategy = library.New(kCoated, kUncoated, type);
      EXPECT_EQ(TQor_ColTransfSetInkModification(
                    strategy, TQor_InkModificationNew("House", "Changed", 1, percentages, rows, -1)),
                0);
      EXPECT_EQ(TQor_ColTransfAdvItemAdd(strategy, -1, "With values", "House",
                                         TQor::ColTransfInkOption::CustomValues, 4, values.data(), nullptr,
                                         nullptr),
                0);
      EXPECT_EQ(Begin(strategy, held), 0) << TQor_ColTransfGetError(strategy, nullptr);
      return Convert(strategy, 2);
    };
    const Bytes before = print();
    ASSERT_TRUE(add("Changed", blue) && add("With values", blue));
    EXPECT_EQ(print(), before) << "replaced, type " << static_cast<int>(type);
    ASSERT_TRUE(books->RemoveInk("House", "Changed") && books->RemoveInk("House", "With values"));
    EXPECT_EQ(print(), before) << "removed, type " << static_cast<int>(type);
  }
}

TEST_F(RunningJobs, AreForOnePressWhenItIsReplacedBeforeTheyBegin) {
  const Strategy orlend = library.New(kCoated, "Press.icc", TQor::ColTransfType::Orlend);
  int changes = 0;
  double told = 0;
  const auto replace = [&](void*, int total, int done) {
    const double share = 1.0 * done / total;
    EXPECT_GE(share, told) << "the work begins anew, but hosts see it go on";
    told = share;
    // Counts from 0, so the fourth call replaces the press and no later one does it again.
    if (changes++ == 3) {
      EXPECT_EQ(TQorDB_ProcCopy(library.handle, kCoated, "Press.icc", true), 0);
    }
    return 0;
  };
  ASSERT_EQ(TQor_ColTransfInitConvert(orlend, inks, nullptr, 1, 0, 255, 4, 0, 255, 1, 0, replace, {}, nullptr,
                                      nullptr, nullptr, false),
            0);
  ASSERT_GT(changes, 0);
  const Bytes printed = Convert(orlend, 4);
  // Made after the replacement, so it works with the new press from start to end. Equal bytes mean
  // that the first job didn't mix the two presses.
  const Strategy later = library.New(kCoated, "Press.icc", TQor::ColTransfType::Orlend);
  ASSERT_EQ(Begin(later, inks), 0);
  EXPECT_TRUE(printed == Convert(later, 4));
}

// Strategies that store their device link store it under their own name.
TEST_F(RunningJobs, KeepTheLinkOfAStrategyThatSomebodyReplaces) {
  // Makes a new strategy each time and saves it as "Night" over the former one, so the links of
  // different strategies meet under one name.
  const auto store = [&](int maxCoverage, const char* press = "Press.icc") {
    const Strategy strategy = library.New(kCoated, press);
    strategy->SetDeviceLinkPolicy(TQor::ColTransfDeviceLinkPolicy::Cached, "dorvu", {});
    TQor_ColTransfSetMaxCoverage(strategy, maxCoverage);
    EXPECT_EQ(TQor_ColTransfSave(strategy, "Night", {}, true, false), 0);
  };
  const auto print = [&](const Strategy& strategy) {
    EXPECT_EQ(Begin(strategy, inks), 0) << TQor_ColTransfGetError(strategy, nullptr);
    const Bytes printed = Convert(strategy, 4);
    TQor_ColTransfEndConvert(strategy, false);
    return printed;
  };
  store(0);
  const Strategy held = TQor_ColTransfDBNew(library.handle, "Night");
  const Bytes before = print(held);
  store(100);
  // Shows that the two strategies print differently; otherwise the next check would prove nothing.
  EXPECT_NE(print(TQor_ColTransfDBNew(library.handle, "Night")), before);
  EXPECT_EQ(print(held), before);
  TQor_ColTransfUnload(held);
  EXPECT_EQ(print(held), before) << "unloaded";
  // The coverage is 0 as in the held strategy, so the press has to tell the two links apart.
  store(0, kCoated);
  EXPECT_EQ(print(held), before) << "the other one is for another press";
  // It can take its place again.
  ASSERT_EQ(TQor_ColTransfSave(held, nullptr, {}, true, false), 0) << TQor_ColTransfGetError(held, nullptr);
  const auto other = TQor_Init(library.copy.root.string(), "", nullptr, false, true);
  EXPECT_EQ(print(TQor_ColTransfDBNew(other, "Night")), before);
}

// Both convert with one link.
TEST_F(RunningJobs, BeginAgainAfterOneOfTwoStrategiesAlikeIsUnloaded) {
  const Strategy first = library.New(), second = library.New();
  const std::vector<InkHandle> page = inks;
  Bytes before;
  for (const Strategy& strategy : {first, second}) {
    ASSERT_EQ(Begin(strategy, page), 0);
    before = Convert(strategy, 4);
    TQor_ColTransfEndConvert(strategy, false);
  }
  TQor_ColTransfUnload(second);
  for (const Strategy& strategy : {second, first}) {
    ASSERT_EQ(Begin(strategy, page), 0) << TQor_ColTransfGetError(strategy, nullptr);
    EXPECT_EQ(Convert(strategy, 4), before);
    TQor_ColTransfEndConvert(strategy, false);
  }
}

// Jobs without tables ask the processes for each colour.
TEST_F(RunningJobs, GoOnWhileStrategiesToTheSamePressAreUnloaded) {
  constexpr int kColours = 50;
  const Bytes page = [&] {
    Bytes colours(kColours * inks.size());
    for (std::size_t i = 0; i < colours.size(); ++i) colours[i] = static_cast<std::uint8_t>(i * i / 7);
    return colours;
  }();
  const auto begin = [&](const Strategy& strategy) {
    return TQor_ColTransfInitConvert(strategy, inks, nullptr, 1, 0, 255, 4, 0, 255, 1, 0, {}, {}, nullptr,
                                     nullptr, nullptr, true);
  };
  const auto convert = [&](const Strategy& strategy) {
    Bytes out(kColours * 4);
    return TQor_ColTransfConvertAligned(strategy, page.data(), out.data(), kColours) == 0 ? out : Bytes();
  };
  const auto ask = [&] {
    const std::array grey{0.5, 0.6, 0.6, 0.9};
    std::array<double, 3> lab{};
    const auto press = TQor_ProcDBNew(library.handle, "Press.icc");
    return TQor_ProcToLAB(press, false, grey.data(), lab.data(), nullptr, 1) == 0 ? lab : decltype(lab){};
  };
  std::vector<Strategy> strategies;
  for (const int most : {0, 150, 200}) {
    strategies.push_back(library.New(kCoated, "Press.icc"));
    TQor_ColTransfSetMaxCoverage(strategies.back(), most);
  }
  const auto &running = strategies[0], &unloaded = strategies[2];
  std::vector<Bytes> wanted;
  for (const Strategy& strategy : strategies) {
    ASSERT_EQ(begin(strategy), 0);
    wanted.push_back(convert(strategy));
    ASSERT_FALSE(wanted.back().empty());
    // The first strategy keeps its job, so the unloading below happens while that one is open.
    if (strategy != running) TQor_ColTransfEndConvert(strategy, false);
  }
  TQor_ColTransfUnload(unloaded);
  EXPECT_EQ(convert(running), wanted[0]);
  TQor_ColTransfEndConvert(running, false);
  const auto colour = ask();

  std::atomic<int> wrong = 0;
  std::atomic<bool> ends = false;
  // Repeats a check until ends is set and counts the failures. The function is copied into the
  // thread, since the parameter is gone when repeat returns; wrong and ends are used by reference
  // and have to outlive the thread.
  const auto repeat = [&](const std::function<bool()>& isRight) {
    return std::jthread([&, isRight] {
      while (!ends) wrong += !isRight();
    });
  };
  {
    const auto print = [&](int number) {
      return repeat([&, number] {
        const Strategy& strategy = strategies[number];
        const bool isRight = begin(strategy) == 0 && convert(strategy) == wanted[number] &&
                             convert(strategy) == wanted[number];
        TQor_ColTransfEndConvert(strategy, false);
        return isRight;
      });
    };
    // The threads take strategies 0 and 1 and the press; number 2 is left to the loop below. They
    // live in a block of their own so that they are joined before wrong is read.
    const std::jthread threads[]{print(0), print(1), repeat([&] { return ask() == colour; })};
    for (int round = 0; round < 15; ++round) {
      EXPECT_EQ(begin(unloaded), 0) << TQor_ColTransfGetError(unloaded, nullptr);
      EXPECT_EQ(convert(unloaded), wanted[2]);
      TQor_ColTransfEndConvert(unloaded, false);
      for (const Strategy& strategy : strategies) TQor_ColTransfUnload(strategy);
    }
    // Has to come before the block ends: the loops look at this flag and not at a stop token, so
    // joining them first would wait for ever.
    ends = true;
  }
  EXPECT_EQ(wrong, 0);
}

TEST_F(RunningJobs, GoOnWhenAPressGetsNotes) {
  const auto press = TQor_ProcDBNew(library.handle, "Sample press");
  const std::vector<InkHandle> page = TQor_ProcGetInks(press);
  for (const Strategy& strategy : {library.New("Sample press"), library.New(kCoated, "Sample press")}) {
    ASSERT_EQ(Begin(strategy, page), 0) << TQor_ColTransfGetError(strategy, nullptr);
    const Bytes before = Convert(strategy, 4);
    // Changes the press while the job is open. Neither this job nor the next one may print
    // differently for it.
    EXPECT_EQ(TQor_ProcSetProoferSettings(press, "A proofer", "", ""), 0);
    EXPECT_EQ(Convert(strategy, 4), before);
    TQor_ColTransfEndConvert(strategy, false);
    ASSERT_EQ(Begin(strategy, page), 0);
    EXPECT_EQ(Convert(strategy, 4), before);
    TQor_ColTransfEndConvert(strategy, false);
  }
}

// As in a pool: one thread begins the job, others convert it, and the first one may be gone by then.
TEST_F(RunningJobs, OutliveTheThreadThatBeganThem) {
  const Strategy day = TQor_ColTransfDBNew(library.handle, "Day");
  const std::vector<InkHandle> page = inks, stamp{inks[0]};
  ASSERT_EQ(Begin(day, page), 0);
  const Bytes wanted = Convert(day, 4);
  TQor_ColTransfEndConvert(day, false);

  const auto elsewhere = [](const std::function<void()>& work) { std::jthread(work).join(); };
  const auto convertPage = [&] { EXPECT_EQ(Convert(day, 4), wanted); };
  elsewhere([&] { EXPECT_EQ(Begin(day, page), 0); });
  elsewhere([&] {
    EXPECT_EQ(Begin(day, stamp), 0);
    EXPECT_FALSE(Convert(day, 1).empty());
    TQor_ColTransfEndConvert(day, false);
  });
  convertPage();
  std::promise<void> hasBegun, isDone;
  std::jthread stamping([&] {
    EXPECT_EQ(Begin(day, stamp), 0);
    hasBegun.set_value();
    isDone.get_future().wait();
    EXPECT_FALSE(Convert(day, 1).empty());
  });
  hasBegun.get_future().wait();
  // Two jobs are open now. This thread stays with the page, which it converted while that was the
  // only one.
  convertPage();
  TQor_ColTransfEndConvert(day, false);
  isDone.set_value();
  stamping.join();
}

// The samples of one job would be written beyond the buffers of another.
TEST_F(RunningJobs, ConvertNothingForThreadsThatMayMeanAnotherOne) {
  const Strategy day = TQor_ColTransfDBNew(library.handle, "Day");
  const std::vector<InkHandle> page = inks, stamp{inks[0]};
  const auto elsewhere = [](const std::function<void()>& work) { std::jthread(work).join(); };
  const auto fails = [&] {
    EXPECT_TRUE(Convert(day, 1).empty());
    EXPECT_THAT(TQor_ColTransfGetError(day, nullptr), testing::HasSubstr("several jobs at once"));
    const int sample[] = {0};
    EXPECT_EQ(TQor_ColTransfSampleNeedsConvert(day, sample), 1);
  };
  const auto begins = [&](const std::vector<InkHandle>& job) { ASSERT_EQ(Begin(day, job), 0); };

  for (const auto& job : {stamp, page, stamp}) begins(job);
  elsewhere(fails);
  EXPECT_FALSE(Convert(day, 1).empty()) << "the thread that began them means the last one";
  // Ends all three jobs of this thread; otherwise the thread that joins the next stamp couldn't
  // tell which one it means.
  EXPECT_EQ(TQor_ColTransfEndConvert(day, false), 0);

  begins(stamp);
  std::promise<void> hasJoined, isEnded;
  std::jthread joined([&] {
    EXPECT_FALSE(Convert(day, 1).empty());
    hasJoined.set_value();
    isEnded.get_future().wait();
    fails();  // the page is the only one by now
  });
  hasJoined.get_future().wait();
  std::promise<void> isDone;
  std::promise<void> hasBegun;
  std::jthread other([&] {
    begins(page);
    hasBegun.set_value();
    isDone.get_future().wait();
    EXPECT_FALSE(Convert(day, 4).empty());
    EXPECT_EQ(TQor_ColTransfEndConvert(day, false), 0);
  });
  hasBegun.get_future().wait();
  // A thread that has joined nothing can't choose between the stamp and the page, and may not end
  // one of them by chance either.
  elsewhere([&] {
    fails();
    EXPECT_EQ(TQor_ColTransfEndConvert(day, false), -1);
  });
  // Ends the stamp and leaves the page. The joined thread must fail now instead of moving on to
  // the page, which would read 160,000 bytes where its input has 40,000.
  EXPECT_EQ(TQor_ColTransfEndConvert(day, false), 0);
  isEnded.set_value();
  joined.join();
  isDone.set_value();
  other.join();

  begins(page);
  elsewhere([&] { EXPECT_FALSE(Convert(day, 4).empty()); });
}

// On a measured press, and without tables, a page of so many colours takes seconds on any machine.
TEST_F(RunningJobs, StopWhenAnotherThreadEndsThem) {
  using Clock = std::chrono::steady_clock;
  constexpr int kPage = 5'000'000;
  const Strategy day = library.New(kCoated, "Sample press");
  ASSERT_EQ(TQor_ColTransfInitConvert(day, inks, nullptr, 1, 0, 255, 1, 0, 255, 0, 0, {}, {}, nullptr,
                                      nullptr, nullptr, true),
            0);
  // Neighbours differ: a job keeps what it has found for the last colour.
  Bytes in(4 * kPage), printed(kPage);
  std::ranges::generate(in, std::minstd_rand());
  const std::vector<const std::uint8_t*> planes{&in[0], &in[kPage], &in[2 * kPage], &in[3 * kPage]};
  // All four outputs point to one buffer, as only the answer of the conversion is looked at.
  const std::vector<std::uint8_t*> out(4, printed.data());
  std::promise<void> begins;
  auto converted = std::async(std::launch::async, [&] {
    EXPECT_EQ(TQor_ColTransfConvert(day, planes.data(), out.data(), 1, 1, 1), 0);
    begins.set_value();
    return TQor_ColTransfConvert(day, planes.data(), out.data(), kPage, 1, 1);
  });
  begins.get_future().wait();
  // The conversion is still at work after 50 milliseconds, so the end below comes in the middle of
  // the page.
  EXPECT_EQ(converted.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
  const auto end = Clock::now();
  EXPECT_EQ(TQor_ColTransfEndConvert(day, false), 0);
  EXPECT_EQ(converted.get(), -1);
  EXPECT_LT(Clock::now() - end, std::chrono::seconds(1));  // a hundredth of that on a machine that is free
}

// What spot inks print over each other is calculated when a pixel first has them. Here nearly every pixel has
// others.
TEST_F(RunningJobs, StopWhileTheyMakeTablesOfSpotInks) {
  using Clock = std::chrono::steady_clock;
  constexpr int kPage = 20'000;
  std::vector<InkHandle> job = inks;
  for (const char* const book : {"ClassicColors", "pms1000c"})
    for (const TQor::InkInfo& ink : TIDB_GetInksInBook(library.handle, book))
      job.push_back(library.Ink(book, ink.GetInkName()));
  const std::size_t count = job.size();
  Bytes in(count * kPage);
  std::mt19937 random(1);
  // About half of the values are 0, so the inks that meet change from pixel to pixel. The fixed
  // seed keeps the page the same in each run.
  for (std::uint8_t& ink : in) ink = static_cast<std::uint8_t>(random() % 2 ? random() : 0);
  for (const auto type : {TQor::ColTransfType::Classic, TQor::ColTransfType::Proof}) {
    const Strategy strategy = library.New(kCoated, "Sample press", type);
    ASSERT_TRUE(strategy);
    ASSERT_EQ(Begin(strategy, job), 0);
    std::vector<const std::uint8_t*> planes;
    for (std::size_t ink = 0; ink < count; ++ink) planes.push_back(&in[ink * kPage]);
    Bytes printed(4 * kPage);
    std::vector<std::uint8_t*> out;
    for (int ink = 0; ink < 4; ++ink) out.push_back(&printed[ink * kPage]);
    auto converted = std::async(std::launch::async, [&] {
      return TQor_ColTransfConvert(strategy, planes.data(), out.data(), kPage, 1, 1);
    });
    EXPECT_EQ(converted.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
    const auto end = Clock::now();
    EXPECT_EQ(TQor_ColTransfEndConvert(strategy, false), 0);
    EXPECT_EQ(converted.get(), -1) << static_cast<int>(type);
    EXPECT_LT(Clock::now() - end, std::chrono::seconds(1)) << static_cast<int>(type);
  }
}

}  // namespace
