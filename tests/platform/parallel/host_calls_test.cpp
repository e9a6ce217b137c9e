/*
 * Checks that the locks of a thread are free for others while an AskingHost lives and are held
 * again after it, even a mutex taken twice. The second test forks while another thread holds the
 * mutex and ends the AskingHost in the child.
 */
#include "platform/parallel/host_calls.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <future>
#include <memory>

namespace {

// Tries from a new thread, because the owner itself can lock again and would see no difference.
bool IsFree(TQor::CallMutex& mutex) {
  return std::async(std::launch::async, [&] { return TQor::CallLock(mutex, std::try_to_lock).owns_lock(); })
      .get();
}

TEST(HostCalls, LetOtherThreadsGoOn) {
  TQor::CallMutex outer, inner;
  {
    const TQor::CallLock lock(outer), other(inner), again(outer);
    {
      const TQor::AskingHost asking;
      EXPECT_TRUE(IsFree(outer));
      EXPECT_TRUE(IsFree(inner));
      // A lock taken while asking is held as usual, until the nested AskingHost gives it up too.
      const TQor::CallLock ofHost(outer);
      const TQor::AskingHost once;
      EXPECT_TRUE(IsFree(outer));
    }
    EXPECT_FALSE(IsFree(outer));
    EXPECT_FALSE(IsFree(inner));
  }
  EXPECT_TRUE(IsFree(outer));
  EXPECT_TRUE(IsFree(inner));
}

// Another thread of the parent has the lock by then, which will never give it back there.
TEST(HostCalls, GoOnInAChildThatIsForkedMeanwhile) {
  TQor::CallMutex mutex;
  const TQor::CallLock lock(mutex);
  auto asking = std::make_unique<TQor::AskingHost>();
  std::promise<void> isLocked, isForked;
  const auto other = std::async(std::launch::async, [&] {
    const TQor::CallLock ofOther(mutex);
    isLocked.set_value();
    isForked.get_future().wait();
  });
  isLocked.get_future().wait();
  const pid_t child = fork();
  if (child == 0) {
    constexpr int kPatience = 10;
    // If the reset blocks, the alarm kills the child and the status is not 0.
    alarm(kPatience);
    asking.reset();
    _exit(0);
  }
  isForked.set_value();
  int status = -1;
  EXPECT_EQ(waitpid(child, &status, 0), child);
  EXPECT_EQ(status, 0);
}

}  // namespace
