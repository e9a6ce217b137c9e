/*
 * Checks a value that is made on first demand and then shared by the callers of Get, which takes a
 * stop token and a maker. One test stops the first caller, whose maker then returns or throws, and
 * expects a later caller to make the value anew. The other forks while one thread makes the value
 * and a second waits for it.
 */
#include "platform/parallel/made_once.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <future>
#include <optional>
#include <stdexcept>
#include <thread>

TEST(MadeOnce, IsBegunAnewByWhoWaitsWhenTheFirstIsStoppedOrFails) {
  for (const bool fails : {false, true}) {
    SCOPED_TRACE(fails);
    MadeOnce<int> once;
    std::stop_source first, other;
    std::promise<void> begun;
    const auto make = [&] {
      begun.set_value();
      while (!first.stop_requested()) std::this_thread::yield();
      std::this_thread::sleep_for(std::chrono::milliseconds(20));  // others wait by now
      return fails ? throw std::runtime_error("fails") : 1;
    };
    auto ofFirst = std::async(std::launch::async, [&] { return once.Get(first.get_token(), make); });
    begun.get_future().wait();
    auto ofOther =
        std::async(std::launch::async, [&] { return once.Get(other.get_token(), [] { return 2; }); });
    other.request_stop();
    // The first maker is still running here, so this would hang if a waiting caller ignored its
    // own token.
    EXPECT_EQ(ofOther.get(), nullptr) << "who waits can be stopped, too";

    first.request_stop();
    // The 1 of the stopped first call must be dropped, so this call runs its own maker and gets 3.
    const int* const made = once.Get({}, [] { return 3; });
    ASSERT_TRUE(made);
    EXPECT_EQ(*made, 3);
    EXPECT_EQ(once.Get({}, [] { return 4; }), made);
    if (fails)
      EXPECT_THROW(ofFirst.get(), std::runtime_error);
    else
      EXPECT_EQ(ofFirst.get(), nullptr);
  }
}

TEST(MadeOnce, IsMadeAnewByAChildThatIsForkedMeanwhile) {
  // The optional lets the child destroy the object by hand, as _exit runs no destructors.
  std::optional<MadeOnce<int>> once(std::in_place);
  std::promise<void> begun;
  std::atomic<bool> isForked = false;
  const auto make = [&] {
    begun.set_value();
    while (!isForked) std::this_thread::yield();
    return 1;
  };
  auto making = std::async(std::launch::async, [&] { return *once->Get({}, make); });
  begun.get_future().wait();
  auto waiting = std::async(std::launch::async, [&] { return *once->Get({}, [] { return 2; }); });
  // Gives the second thread time to be waiting inside Get when the process forks.
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  const pid_t child = fork();
  if (child == 0) {
    alarm(10);
    const int made = *once->Get({}, [] { return 3; });
    once.reset();  // though its parent's threads still wait for it
    _exit(made == 3 ? 0 : 1);
  }
  isForked = true;
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(making.get(), 1);
  EXPECT_EQ(waiting.get(), 1);
}
