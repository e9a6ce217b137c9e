/*
 * Runs conversions, saves, removals, listings and synchronisation of one library at the same time,
 * to show that results stay the same and nobody waits for ever. The main test takes a reference
 * conversion first, then lets every task repeat on its own thread until a shared flag ends them.
 * The others single out one meeting each: texts added during hashing, a question asked while
 * loading is locked, and a host function that calls back into the library. In each of them the
 * flag or lock must be released before the threads are joined.
 */
#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <thread>

#include "devicelink/link_pipeline.h"
#include "devicelink/tproc_link_fac.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "support/sample_library.h"
#include "tqor/devicelink.h"
#include "tqor/process.h"
#include "tqor/tqor_db.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc";

// What a host does with the links of a library, each task on a thread of its own, again and again.
class LinksOnManyThreads : public testing::Test {
 protected:
  std::shared_ptr<TProcLink> Make(const TQor::ProcLinkPar& request, const char* source = "srgb.icc") const {
    return TQor_ProcLinkNew(library, "dorvu", TQor_ProcDBNew(library, source),
                            TQor_ProcDBNew(library, kCoated), request);
  }
  static Bytes Convert(const std::shared_ptr<TProcLink>& link) {
    constexpr int kPixels = 9000;
    Bytes screen(4 * kPixels), printed(4 * kPixels);
    // A fixed pattern, so every call converts the same 9000 pixels and results can be compared
    // byte by byte.
    for (std::size_t i = 0; i < screen.size(); ++i) screen[i] = static_cast<std::uint8_t>(i * i / 7);
    EXPECT_EQ(TQor_ProcLinkConvertAligned(link, screen.data(), 4, printed.data(), 4, kPixels), 0);
    return printed;
  }

  // The tests write into the library, so each works on a copy. It is declared before the library,
  // which is opened on it and closed before the copy goes away.
  const SampleCopy sample;
  const std::shared_ptr<TQorLibrary> library = TQor_Init(sample.root.string());
};

TEST_F(LinksOnManyThreads, ConvertTheSameWhateverElseIsDoneWithThem) {
  const auto press = Make({});
  TQor_ProcLinkSetName(press, "Press");
  // The link has to be stored before the threads start, since some tasks look it up by the name
  // Press.
  ASSERT_EQ(TQor_ProcLinkSaveInDB(press, 0), 0);
  const Bytes printed = Convert(press);
  // A second library object on the same folder, used below to change the files from outside the
  // first one.
  const auto other = TQor_Init(sample.root.string(), "", nullptr, false, true);

  const fs::path profile = sample.root / "r/icc" / kCoated;
  // Read before any thread runs, so the task that rewrites the profile writes the full and
  // unchanged content.
  const std::string coated = ReadFile(profile).value();
  const auto convert = [&](int) { EXPECT_EQ(Convert(press), printed); };
  const std::function<void(int)> tasks[] = {
      convert,
      convert,
      [&](int) {
        EXPECT_EQ(Convert(TQor_ProcLinkDBNew(library, "dorvu", "Press", 0, 255, 0, 255)), printed);
      },
      [&](int) { TQor_ProcLinkUnloadAcceleration(press); },
      [&](int) { EXPECT_TRUE(TQorDB_ProcLinkRecalculate(library, "dorvu", "Press")); },
      [&](int i) {
        // Coverage alternates between 300 and 301 and every third round uses the screen profile,
        // so requests repeat after six rounds and new and known links mix.
        const auto mine = Make({.maxCoverage = 300 + i % 2}, i % 3 ? kUncoated : "srgb.icc");
        bool failed = false;
        TQor_ProcLinkGetContentHash(mine, failed);
        EXPECT_FALSE(failed);
      },
      [&](int i) {
        const auto job = Make({.useB2A = i % 2 == 0, .reuse = false});
        TQor_ProcLinkSetName(job, "Job");
        EXPECT_EQ(TQor_ProcLinkSaveInDB(job, 0), 0);
        // No other task uses the name Job, so saving must succeed each time although the link is
        // removed again at once.
        TQorDB_ProcLinkRemove(library, "dorvu", "Job");
      },
      [&](int) {
        for (const auto& link : TQorDB_ProcLinkList(library, "", "", "", TQor::BlackGeneration::None,
                                                    TQor::RenderingIntent::None, false, nullptr))
          EXPECT_NE(*TQor_ProcLinkGetName(link), '\0');
        TQor::ProcReferences references;
        TQorDB_ProcIsReferenced(library, kCoated, &references);
        TQorDB_ProcLinkSetUCPL(library, "dorvu", "Press", 0);
      },
      [&](int i) {
        // Another object with the same colours.
        SaveFile(profile, coated);
        TQorDB_ProcLinkCopy(other, "dorvu", "Press", ("Copy " + std::to_string(i)).c_str(), "");
        // The first library learns of the rewritten profile and the new copy here, while the other
        // tasks still use its links.
        TQor_Synchronize(library);
      },
  };
  std::atomic<bool> isOver = false;
  // Declared after the flag and the tasks, so the threads are joined before anything they refer to
  // is gone.
  std::vector<std::jthread> threads;
  for (const auto& task : tasks)
    threads.emplace_back([&] {
      for (int i = 0; !isOver; ++i) task(i);
    });
  std::this_thread::sleep_for(std::chrono::milliseconds(700));
  // Joining happens at the end of the scope and would never finish without this.
  isOver = true;
}

TEST_F(LinksOnManyThreads, TakeTextsOfTheHostWhileTheyAreWritten) {
  const auto link = TQor_ProcLinkNew(library, "dorvu", TQor_ProcDBNew(library, "srgb.icc"),
                                     TQor_ProcDBNew(library, "Seven inks.icc"), {});
  std::atomic<bool> isOver = false;
  const std::jthread writing([&] {
    // Hashes the link over and over while the main thread adds texts to it, and gives up at the
    // first failure.
    for (bool failed = false; !isOver && !failed;) TQor_ProcLinkGetContentHash(link, failed);
  });
  for (int i = 0; i < 1000; ++i)
    EXPECT_EQ(TQor_ProcLinkAddPrivateTag(link, std::to_string(i).c_str(), "A text of the host"), 0);
  isOver = true;
}

// A link that is saved makes its tables so, on all cores.
TEST_F(LinksOnManyThreads, KnowTheirInksWhileTheLibraryIsHeld) {
  const auto link = Make({}, kUncoated);
  const auto pipeline = link->GetPipeline();
  library->Get()->RaiseChangeNumber();
  // This thread holds the loading lock from here on, so a question that needed it would have to
  // wait.
  auto loading = library->Get()->LockLoading();
  ASSERT_TRUE(pipeline->Begin());
  const auto asked =
      std::async(std::launch::async, [&] { link->GetProcLinkPar().destination->GetCmykInks(); });
  EXPECT_EQ(asked.wait_for(std::chrono::seconds(5)), std::future_status::ready);
  // The future of std::async waits for its task when it is destroyed, which is before the lock is.
  // Unlocking first lets a blocked task end, so the test fails instead of hanging.
  loading.unlock();
}

TEST_F(LinksOnManyThreads, AskFunctionsThatUseTheLibrary) {
  const auto like = Make({}), helper = Make({}, kUncoated);
  for (int i = 0; i < 5; ++i) {
    // The function of the host hands the first three values through and then calls the library for
    // another link, so it enters the library again from within a conversion, a hash or a save.
    const auto link =
        TQor_ProcLinkUnifiedNewUserDefined(like, [&](const double* screen, double* inks, double*) {
          std::copy_n(screen, 3, inks);
          return TQor_ProcLinkMakeAcceleration(helper, false);
        });
    // Converts while the link is hashed, named and saved below. It is joined at the end of each
    // round, before the link it refers to goes away.
    const std::jthread converting([&] { Convert(link); });
    // Starts as true, so the call has to clear it.
    bool failed = true;
    TQor_ProcLinkGetContentHash(link, failed);
    EXPECT_FALSE(failed);
    TQor_ProcLinkSetName(link, "Host");
    EXPECT_EQ(TQor_ProcLinkSaveInDB(link, 0), 0);
  }
}

}  // namespace
