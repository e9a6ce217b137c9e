/*
 * Checks that the log functions of a host may wait for another thread that uses the library, and
 * may throw. Hear is registered for curves and ink limitations and passes control to `inFunction`,
 * which the test exchanges. Each fault is caused twice: first with a function that waits for a
 * thread, then with one that throws, whose text must turn up among the messages.
 */
#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <stdexcept>

#include "curve/curve_tree.h"
#include "tqor/curves.h"
#include "tqor/inklimit.h"
#include "tqor/messages.h"
#include "tqor/process.h"

// What a host may do in the functions that hear of faults.

namespace {

constexpr const char* kThrown = "the window is gone";

// At namespace scope because Hear is handed over as a plain function, which can't capture
// anything.
std::function<void()> inFunction;
std::atomic<int> calls = 0;
void Hear(const char*) {
  ++calls;
  inFunction();
}

TEST(LogFunctions, MayWaitForAThreadThatUsesTheLibraryOrThrow) {
  const CurveTree tree;
  const auto& library = tree.opened;
  TQor_SetMavelLogFunction(library, [](TQor::CurveLogMessageType, const char* text) { Hear(text); });
  TQorIL_SetLogCallBacks(Hear, Hear);
  using enum TQor::CurveType;
  const std::pair<const char*, std::function<void()>> faults[] = {
      {"a curve that can't be written",
       [&] {
         // A folder already has the name of the target, so the curve can't be saved there.
         fs::create_directories(tree.folderOfCurves / "Folder.dgc");
         TQor_CurveDGCNew(library, "New.dgc");
         EXPECT_THROW(TQor_CurveResourceSaveAs(library, "New.dgc", DotGain, "Folder.dgc"),
                      TQor::CurveException);
       }},
      {"an open curve that somebody damages",
       [&] {
         tree.Write("Open.dgc", kGain);
         EXPECT_TRUE(TQor_InitCurveResource(library, "Open.dgc", false));
         // The curve is open by now, so TQor_Synchronize meets the damage when it looks at the
         // file again.
         tree.Write("Open.dgc", "{");
         TQor_Synchronize(library);
       }},
      {"ink limitations that many threads read", [&] {
         const fs::path folder = tree.root / "w" / "inklimit";
         fs::create_directories(folder);
         for (const std::string name : {"a", "b", "c", "d", "e", "f", "g", "h"})
           SaveFile(folder / (name + ".inklimit"), "damaged");
         EXPECT_TRUE(TQor_InkLimitationList(library).empty());
       }}};
  std::atomic<int> kelvin = 4000;
  for (const auto& [name, cause] : faults) {
    SCOPED_TRACE(name);
    std::vector<std::future<void>> others;  // those that still wait end after the call
    inFunction = [&] {
      // If the library held a lock while it calls the host, the other thread could not finish. The
      // limit turns such a deadlock into a failed test.
      constexpr std::chrono::seconds kPatience(20);
      others.push_back(std::async(std::launch::async, [&] { TQor_ProcLabNew(library, ++kelvin); }));
      ASSERT_EQ(others.back().wait_for(kPatience), std::future_status::ready);
    };
    calls = 0;
    cause();
    EXPECT_GT(calls, 0);
    // A failed ASSERT leaves just the lambda, so the loop has to look for it here.
    if (testing::Test::HasFatalFailure()) break;

    // Drops the messages of the first pass, so that the text found below comes from the exception.
    TQor_TakeMessages();
    inFunction = [] { throw std::runtime_error(kThrown); };
    cause();
    EXPECT_THAT(TQor_TakeMessages(), testing::HasSubstr(kThrown));
  }
  // These functions belong to no library and would stay set for later tests, with `inFunction`
  // still throwing.
  TQorIL_SetLogCallBacks(nullptr, nullptr);
}

}  // namespace
