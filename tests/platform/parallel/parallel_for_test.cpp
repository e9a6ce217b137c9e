/*
 * Checks how ParallelFor splits the indices below a count into half-open ranges and hands them to
 * a body that returns 0 on success. Small counts go to the body in one direct call, larger ones to
 * several threads, whose failures, exceptions and kept reasons must reach the caller after the
 * parts have ended. Nesting, the progress callback and a forked child are tested as well.
 */
#include "platform/parallel/parallel_for.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <limits>
#include <mutex>
#include <numeric>
#include <set>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "platform/text/reasons.h"

using TQor::ParallelFor;

TEST(ParallelFor, CallsTheBodyOnceOnThisThreadUpToTheThreshold) {
  // Even a count of -3 reaches the body, as the range from 0 to -3, and the 5 it returns is passed
  // on unchanged.
  for (const int count : {-3, 0, 1, 100}) {
    const auto caller = std::this_thread::get_id();
    const auto body = [&](int first, int end) {
      EXPECT_EQ(std::this_thread::get_id(), caller);
      EXPECT_EQ(first, 0);
      EXPECT_EQ(end, count);
      return 5;
    };
    EXPECT_EQ(ParallelFor(body, count, 100, [] { ADD_FAILURE() << "called back"; }), 5);
  }
}

TEST(ParallelFor, CoversEveryIndexOnce) {
  constexpr int kMost = std::numeric_limits<int>::max();
  // The counts at the largest int show an overflow in the bounds of the ranges; the last case is
  // just one above its threshold.
  struct {
    int count, threshold;
  } cases[] = {{2, 1}, {10, 1}, {101, 100}, {1001, 100}, {99999, 1000}, {kMost, 1}, {kMost, kMost - 1}};
  for (const auto [count, threshold] : cases) {
    std::mutex mutex;
    // Threads finish in any order, but the set sorts by start, so a single walk finds gaps and
    // overlaps: each range must begin where the one before ended.
    std::set<std::pair<int, int>> ranges;
    const auto body = [&](int first, int end) {
      const std::lock_guard lock(mutex);
      ranges.emplace(first, end);
      return 0;
    };
    EXPECT_EQ(ParallelFor(body, count, threshold), 0);
    int covered = 0;
    for (const auto& [first, end] : ranges) {
      EXPECT_EQ(first, covered);
      EXPECT_GT(end, first);
      covered = end;
    }
    EXPECT_EQ(covered, count);
  }
}

TEST(ParallelFor, EndsEveryPartBeforeItTellsOfAFailure) {
  std::atomic<int> done = 0;
  const auto count = [&](int first, int end) {
    // Keeps parts busy for a while, so that returning at the first failure would leave done below
    // 100.
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    done += end - first;
  };
  // The part that starts at 0 counts its indices first and then returns 7, which the caller sees
  // as -1.
  EXPECT_EQ(ParallelFor([&](int first, int end) { return count(first, end), first == 0 ? 7 : 0; }, 100, 1),
            -1);
  EXPECT_EQ(done, 100);

  done = 0;
  const auto fails = [&](int first, int end) -> int {
    count(first, end);
    throw std::runtime_error(std::to_string(first));
  };
  try {
    ParallelFor(fails, 100, 1);
    ADD_FAILURE() << "no exception";
  } catch (const std::runtime_error& failure) {
    // Parts throw the start of their range, and the exception of the first range must win,
    // whichever came first in time.
    EXPECT_STREQ(failure.what(), "0");
  }
  EXPECT_EQ(done, 100);
}

TEST(ParallelFor, TellsItsCallerWhatAllThreadsReport) {
  // Drops reasons that earlier tests may have left on this thread.
  TakeReasons();
  const auto part = [](int first, int end) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    for (int i = first; i < end; ++i) KeepReason("colour " + std::to_string(i));
    return -1;
  };
  const auto nested = [&](int, int) { return ParallelFor(part, 20, 1); };
  EXPECT_EQ(ParallelFor(nested, 2, 1), -1);
  const std::string reasons = TakeReasons();
  // The outer count of 2 makes two parts, and each reports 20 colours, so 40 lines come back
  // through two levels.
  EXPECT_EQ(std::ranges::count(reasons, '\n'), 40) << reasons;
  EXPECT_NE(reasons.find("colour 19\n"), std::string::npos);
}

TEST(ParallelFor, NestsWithoutWaitingForAFreeThread) {
  std::atomic<int> sum = 0;
  const auto inner = [&](int first, int end) { return sum += end - first, 0; };
  const auto middle = [&](int, int) { return ParallelFor(inner, 50, 1); };
  EXPECT_EQ(ParallelFor([&](int, int) { return ParallelFor(middle, 4, 1); }, 4, 1), 0);
  // The outer bodies ignore their ranges, so the sum tells how often they were called: 4 * 4 calls
  // of 50 indices are 800.
  EXPECT_EQ(sum, 4 * 4 * 50);
}

TEST(ParallelFor, CallsBackWhileItWorksAndNeverAfterwards) {
  std::atomic<int> calls = 0;
  const auto sleep = [](int, int) { return std::this_thread::sleep_for(std::chrono::milliseconds(300)), 0; };
  const auto work = [&] {
    calls = 0;
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(ParallelFor(sleep, 2, 1, [&] { ++calls; }), 0);
    return std::chrono::steady_clock::now() - begin;
  };
  // Both parts sleep 300 ms at once; one after the other they would take 600 ms.
  constexpr std::chrono::milliseconds kWithoutWaiting(380);
  auto took = work();
  // A busy machine wakes threads late.
  for (int again = 0; again < 4 && (took >= kWithoutWaiting || calls != 2); ++again) took = work();
  EXPECT_LT(took, kWithoutWaiting) << "waited for the callback";
  const int during = calls;
  EXPECT_EQ(during, 2);
  // Long enough for a callback that was left running to show itself.
  std::this_thread::sleep_for(std::chrono::milliseconds(250));
  EXPECT_EQ(calls, during);

  // An exception from the callback must neither escape nor turn the result into a failure.
  EXPECT_EQ(ParallelFor(sleep, 2, 1, [] { throw std::runtime_error("progress"); }), 0);
}

TEST(ParallelFor, WorksInAForkedChild) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "the thread sanitizer allows no threads in a forked child";
#endif
  const auto body = [](int first, int end) { return first < end ? 0 : 1; };
  ASSERT_EQ(ParallelFor(body, 100, 1), 0);
  // Fork copies only the calling thread, so the child cannot count on threads that the call above
  // may have started.
  const pid_t child = fork();
  if (child == 0) {
    alarm(10);
    _exit(ParallelFor(body, 100, 1));
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}
