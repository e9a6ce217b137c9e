/*
 * Uses the objects of a library in ways that strain their lifetimes: after it was closed, released
 * in random order, unloaded or changed while other threads compute, and in forked children. Each
 * test works on a sample copy of its own. Most compare with an answer taken beforehand, while
 * nothing else was running. Background threads loop until their stop token is set, which the
 * destructor of a jthread does before it joins, so they are declared after whatever they refer to.
 */
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "support/sample_library.h"
#include "tqor/cloud_exchange.h"
#include "tqor/illuminants.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/tqor_db.h"

// What a host may do with the objects of a library, whenever and on whichever thread.

namespace {

constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc";
// A 0 is solid ink and a 1 is none, so this is cyan and yellow on top of each other.
constexpr std::array kGreen{0.0, 1.0, 0.0, 1.0};

using Colour = std::array<double, 3>;

Colour Green(const std::shared_ptr<TProc>& press) {
  // Starts as zeros, so a failed call gives a defined colour besides the reported failure.
  Colour lab{};
  EXPECT_EQ(TQor_ProcToLAB(press, false, kGreen.data(), lab.data(), nullptr, 1), 0);
  return lab;
}

}  // namespace

TEST(Handles, StayGoodAfterTheLibraryWasClosed) {
  const SampleCopy sample;
  auto library = TQor_Init(sample.root.string());
  // One press is asked for a colour before the library closes and the other is not, so data first
  // needed after the closing is covered too.
  const auto used = TQor_ProcDBNew(library, kCoated), unused = TQor_ProcDBNew(library, kUncoated);
  const Colour coated = Green(used);
  const auto colour = TQor_ProcToMeasurement(used, kGreen.data(), false);
  // A plain pointer that owns nothing, yet it is used below after the library was let go.
  const TIlluminant* const light = TQor_GetDefaultIlluminant(library);
  library.reset();
  library = TQor_Init(sample.root.string());
  ASSERT_TRUE(library);
  // A different object shows that the library was really opened again. Otherwise the rest would
  // prove nothing about closing.
  EXPECT_NE(TQor_ProcDBNew(library, kCoated), used);

  EXPECT_EQ(Green(unused), Green(TQor_ProcDBNew(library, kUncoated)));
  // Unloading must not spoil the handle either: the next line wants the same colour from it.
  EXPECT_EQ(TQor_ProcUnload(used), 0);
  EXPECT_EQ(Green(used), coated);
  Colour xyz, measured;
  ASSERT_EQ(TQor_ProcToXYZ(used, kGreen.data(), xyz.data(), light, 1), 0);
  EXPECT_EQ(colour->GetXYZ(*light, TObserver("2 degree"), measured), 0);
  // The press and the measurement reach the colour by different ways, so a tiny difference is
  // allowed.
  for (int i = 0; i < 3; ++i) EXPECT_NEAR(measured[i], xyz[i], 1e-9);
  std::array<double, 4> device;
  EXPECT_EQ(TQor_ProcFromXYZ(used, xyz.data(), device.data(), nullptr, nullptr, {}, 1, nullptr), 0);
  EXPECT_EQ(TQor_ProcSave(used, "Late.icc", true, nullptr, nullptr), -1) << "it has no library";
}

TEST(Handles, MayGoInAnyOrder) {
  const SampleCopy sample;
  // A fixed seed, so that a failure comes back in the next run.
  std::mt19937 random(1);
  for (int round = 0; round < 20; ++round) {
    std::vector<std::shared_ptr<const void>> held;
    {
      // The names end with this block, after which these objects are held here by the vector
      // alone.
      const auto library = TQor_Init(sample.root.string());
      const auto press = TQor_ProcDBNew(library, kCoated);
      held = {library,
              press,
              TQor_ProcLabNew(library, 6500),
              TQor_ProcToMeasurement(press, kGreen.data(), false),
              TQor_ProcToCgats(library, press, true),
              TQor_BlockSynchronization(library)};
    }
    // A null handle would be released without testing anything.
    ASSERT_EQ(std::ranges::count(held, nullptr), 0);
    // The handles are then taken from the end one by one, so the shuffled order decides which goes
    // first.
    std::ranges::shuffle(held, random);
    while (!held.empty()) held.pop_back();
  }
}

TEST(Handles, ServeManyThreadsThatSaveAndRemove) {
  const SampleCopy sample;
  const std::string root = sample.root.string();
  const Colour coated = Green(TQor_ProcDBNew(TQor_Init(root), kCoated)),
               uncoated = Green(TQor_ProcDBNew(TQor_Init(root), kUncoated));
  constexpr int kThreads = 8, kRounds = 6;
  const auto work = [&](int thread) {
    const std::string own = "Own " + std::to_string(thread) + ".icc";
    for (int round = 0; round < kRounds; ++round) {
      // Mixes libraries opened anew with others: thread 0 does so in rounds 0 and 4, thread 1 in
      // round 3.
      const bool anew = (round + thread) % 4 == 0;
      const auto library = TQor_Init(root, "", nullptr, thread % 2 == 0, anew);
      const char* const source = round % 2 ? kCoated : kUncoated;
      ASSERT_EQ(TQorDB_ProcCopy(library, source, own.c_str(), true), 0);
      EXPECT_EQ(Green(TQor_ProcDBNew(library, own.c_str())), round % 2 ? coated : uncoated);
      const auto names = TQorDB_ProcScan(library, "print");
      // Copied over in each round, the name must still be listed just once.
      EXPECT_EQ(std::ranges::count(names, own), 1);

      // The result is not looked at, since the other threads write and remove the same name.
      TQorDB_ProcCopy(library, source, "Shared.icc", true);
      // Others may have removed it before its colours were read.
      const auto shared = TQor_ProcDBNew(library, "Shared.icc");
      Colour green;
      // Threads in odd and even rounds store different presses here, so either colour will do, but
      // not a mixture of them.
      if (TQor_ProcToLAB(shared, false, kGreen.data(), green.data(), nullptr, 1) == 0) {
        EXPECT_TRUE(green == coated || green == uncoated);
      }
      TQorDB_ProcRem(library, "Shared.icc", true);

      // Unique to thread and round, such as "Own 3.icc2", so these pile up and can be counted at
      // the end.
      const std::string planned = own + std::to_string(round);
      EXPECT_EQ(TQorDB_ProcAdd(library, planned.c_str(), "print", 0, 200, 0, 0, nullptr, nullptr, nullptr, -1,
                               0, 0, {}),
                0);
      EXPECT_EQ(TQorDB_ProcFlush(library), 0);
    }
  };
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < kThreads; ++thread) threads.emplace_back(work, thread);
  // Joins the threads, so that the count below sees their work finished.
  threads.clear();

  const auto names = TQorDB_ProcScan(TQor_Init(root, "", nullptr, false, true), "print");
  // Each thread leaves one copied press and six planned ones: 8 * (1 + 6) = 56.
  EXPECT_EQ(std::ranges::count_if(names, [](const auto& name) { return name.starts_with("Own "); }),
            kThreads * (1 + kRounds));
}

// A host can keep the handle that it gives, or give away the only one.
TEST(Handles, StayGoodWhileOthersUnloadTheProcess) {
  const SampleCopy sample;
  const auto library = TQor_Init(sample.root.string());
  const auto get = [&] { return TQor_ProcDBNew(library, kCoated); };
  const Colour coated = Green(get());
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 3; ++thread)
    threads.emplace_back([&](const std::stop_token& end) {
      while (!end.stop_requested()) EXPECT_EQ(Green(get()), coated);
    });
  for (int i = 0; i < 1000; ++i) {
    // The temporary handle given here is the caller's only one, unlike the one kept below.
    EXPECT_EQ(TQor_ProcUnload(get()), 0);
    const auto kept = get();
    EXPECT_EQ(TQor_ProcUnload(kept), 0);
  }
  threads.clear();

  // Or copy it for another thread.
  const auto shared = get();
  // The thread owns a handle of its own to the same object, which the loop below keeps unloading
  // while colours are computed from it.
  const std::jthread other([&, copy = shared](const std::stop_token& end) {
    while (!end.stop_requested()) EXPECT_EQ(Green(copy), coated);
  });
  for (int i = 0; i < 100000; ++i) EXPECT_EQ(TQor_ProcUnload(shared), 0);
}

TEST(Handles, ServeChildrenThatAreForkedWhileOthersAsk) {
  const SampleCopy sample;
  const auto library = TQor_Init(sample.root.string());
  const auto strategy = TQor_ColTransfNew(library, TQor::ColTransfType::Classic);
  ASSERT_EQ(TQor_ColTransfSave(strategy, "Day"), 0);
  const auto ask = [&] {
    constexpr auto kStrategy = TQor::Cloud::ColorObjectType::Strategy;
    return TQor_CachedCloudColorObjectHasLocalChanges(library, "Day", kStrategy);
  };
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 3; ++thread)
    threads.emplace_back([&](const std::stop_token& end) {
      while (!end.stop_requested()) ask();
    });
  for (int i = 0; i < 20; ++i) {
    // A child has only the thread that forked. A lock that another thread held at that moment
    // stays locked in it, with nobody to release it, which would make the question hang.
    const pid_t child = fork();
    if (child == 0) {
      alarm(10);  // ends one that hangs
      // Leaves at once, without running the exit handlers and static destructors inherited from
      // the parent.
      _exit(ask() ? 1 : 0);
    }
    int status = -1;
    waitpid(child, &status, 0);
    // Zero only if the child ended by itself with the answer no. An alarm gives another status,
    // and -1 remains if waiting fails.
    ASSERT_EQ(status, 0) << i;
  }
}

TEST(Handles, MayBeChangedWhileOthersSearchTheLibrary) {
  const SampleCopy sample;
  const auto library = TQor_Init(sample.root.string());
  const std::string file = (sample.root / "exported.proc").string();
  ASSERT_EQ(TQor_ProcExport(TQor_ProcDBNew(library, kCoated), file.c_str(), {}, nullptr), 0);
  const auto withCyan = [&] {
    std::vector<std::string> names;
    EXPECT_EQ(TQor_GetProcFromInk(library, "process", "Cyan", &names), 0);
    return names;
  };
  const auto before = withCyan();

  std::jthread search([&](const std::stop_token& end) {
    while (!end.stop_requested()) EXPECT_GE(withCyan().size(), before.size());
  });
  for (int i = 0; i < 20; ++i) {
    const auto imported = TQor_ProcNewImport(library, file.c_str(), 1, nullptr, nullptr);
    // Each earlier pass saved one press, so pass 0 finds as many as before and pass 19 finds 19
    // more.
    EXPECT_EQ(withCyan().size(), before.size() + i) << "it is not saved yet";
    EXPECT_EQ(TQor_ProcSave(imported, ("Imported " + std::to_string(i)).c_str(), false, nullptr, nullptr), 0);
    // Gives the press its own inks again, so the object changes under the search while the names
    // to be found stay the same.
    EXPECT_EQ(TQor_ProcSetInks(imported, TQor_ProcGetInkInfo(imported)), 0);
  }
}
