/*
 * Tests locks that are files, between threads, processes and copies of one handle. flock_get
 * returns a handle that holds the lock until its last copy is gone, optionally waiting for it, and
 * flock_held asks without taking. Children made by Fork compete for the lock or die with it, and
 * Await collects their wait status, which is 0 only if the child ended by itself with 0.
 */
#include "platform/files/locks.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <boost/filesystem/operations.hpp>
#include <csignal>
#include <string>
#include <system_error>
#include <thread>
#include <vector>

#include "platform/files/files.h"
#include "support/full_disk.h"

using namespace std::chrono_literals;

namespace {

class Locks : public testing::Test {
 protected:
  const TemporaryFolder folder;
  const fs::path file = folder.Path() / "book.lock";
};

// Runs the work in a child process, which ends with its answer.
template <class Work>
pid_t Fork(Work work) {
  const pid_t child = fork();
  if (child == 0) _exit(work());
  return child;
}

int Await(pid_t child) {
  int status = -1;
  waitpid(child, &status, 0);
  return status;
}

}  // namespace

TEST_F(Locks, HaveOneHolder) {
  auto lock = flock_get(file);
  ASSERT_TRUE(lock);
  EXPECT_TRUE(flock_held(file));
  EXPECT_EQ(ReadFile(file), std::to_string(getpid()) + "\n");
  // The holding process itself gets no second lock either.
  EXPECT_FALSE(flock_get(file));
  // The child answers 1 if it got the lock or saw it free, so 0 means that it was refused.
  EXPECT_EQ(Await(Fork([&] { return flock_get(file) || !flock_held(file); })), 0);

  auto second = lock;
  // The copy keeps the lock alive; letting go of the last copy frees it and removes the file.
  lock.reset();
  EXPECT_TRUE(flock_held(file));
  second.reset();
  EXPECT_FALSE(flock_held(file));
  EXPECT_FALSE(fs::exists(file));
  EXPECT_TRUE(flock_get(file));
  EXPECT_FALSE(flock_get(folder.Path() / "missing" / "book.lock"));
}

TEST_F(Locks, AreWaitedForOnlyWhileSomebodyHoldsThem) {
  using Clock = std::chrono::steady_clock;
  auto lock = flock_get(file);
  const auto begin = Clock::now();
  EXPECT_FALSE(flock_get(file, 50ms));
  EXPECT_GE(Clock::now() - begin, 50ms);
  const std::jthread holder([&] {
    std::this_thread::sleep_for(50ms);
    lock.reset();
  });
  EXPECT_TRUE(flock_get(file, 60s));
  // A missing folder cannot be cured by waiting, so this must fail at once in spite of its 60
  // seconds. The 30 seconds below prove that neither call used up its patience.
  EXPECT_FALSE(flock_get(folder.Path() / "missing" / "book.lock", 60s));
  EXPECT_LT(Clock::now() - begin, 30s);
}

TEST_F(Locks, KeepProcessesFromEachOther) {
  // Ordinary memory is copied at a fork, so each child would count alone; a shared mapping lets
  // them see one counter.
  void* shared = mmap(nullptr, sizeof(int), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  ASSERT_NE(shared, MAP_FAILED);
  auto& holders = *new (shared) std::atomic<int>(0);
  std::vector<pid_t> children;
  for (int i = 0; i < 4; ++i)
    children.push_back(Fork([&] {
      for (int turn = 0; turn < 200;) {
        const auto lock = flock_get(file);
        if (!lock) continue;
        // Any value but 1 means that two processes are inside at once. The yield that follows
        // gives the others a chance to try exactly then.
        if (++holders != 1) return 1;
        sched_yield();
        --holders;
        ++turn;
      }
      return 0;
    }));
  for (const pid_t child : children) EXPECT_EQ(Await(child), 0);
}

TEST_F(Locks, EndWithTheirProcess) {
  const pid_t holder = Fork([&] {
    const auto lock = flock_get(file);
    return pause();
  });
  // The child needs time to take the lock, and killing it earlier would prove nothing.
  ASSERT_TRUE(ThreadHelpers::TryWithTimeout([&] { return flock_held(file); }, 5s));
  kill(holder, SIGKILL);
  Await(holder);
  // A kill runs no destructor, so the file stays, yet it must no longer count as held.
  EXPECT_TRUE(fs::exists(file));
  EXPECT_FALSE(flock_held(file));
  EXPECT_TRUE(flock_get(file));
}

TEST_F(Locks, EndWithProcessesThatDieWhileTheyTakeThem) {
  for (int round = 0; round < 100; ++round) {
    const pid_t holder = Fork([&] {
      for (;;) flock_get(file);
      return 0;
    });
    // The waits grow from 1000 to 2683 microseconds, so the kills fall on different steps of
    // taking and letting go.
    std::this_thread::sleep_for(std::chrono::microseconds(1000 + 17 * round));
    kill(holder, SIGKILL);
    Await(holder);
    // An empty file counts as held, so a process killed while taking the lock must not leave one
    // behind.
    ASSERT_FALSE(flock_held(file)) << "round " << round;
  }
}

TEST_F(Locks, StayWhenAForkedChildLetsGoOfItsCopy) {
  auto lock = flock_get(file);
  // The child resets its own copy of the handle, which must neither remove the file nor free the
  // parent's lock.
  EXPECT_EQ(Await(Fork([&] { return lock.reset(), 0; })), 0);
  EXPECT_TRUE(flock_held(file));
  EXPECT_FALSE(flock_get(file));
}

TEST_F(Locks, AreHeldByAnEmptyFileUntilSomebodyTakesThem) {
  ASSERT_TRUE(CreateFileIfMissing(file));
  EXPECT_TRUE(flock_held(file));
  EXPECT_TRUE(flock_get(file));
  EXPECT_FALSE(flock_held(file));
}

TEST_F(Locks, TellWhyThereIsNone) {
  {
    const FullDisk full(0);
    EXPECT_FALSE(flock_get(file));
    EXPECT_NE(WhyNotLocked(file).find(std::generic_category().message(EFBIG)), std::string::npos);
  }
  fs::remove(file);
  const auto lock = flock_get(file);
  ASSERT_TRUE(lock);
  EXPECT_NE(WhyNotLocked(file).find("Another program"), std::string::npos);
}

TEST(TryWithTimeout, TriesAtLeastOnceAndUntilItSucceeds) {
  const auto succeedsAt = [](int last, std::chrono::milliseconds patience, int& tries) {
    return ThreadHelpers::TryWithTimeout([&] { return ++tries == last; }, patience);
  };
  int tries = 0;
  // Without patience there is still one try. The counter runs on through the calls: the next
  // succeeds at 4, and the last waits for 0, which is already passed.
  EXPECT_FALSE(succeedsAt(2, 0ms, tries));
  EXPECT_EQ(tries, 1);
  EXPECT_TRUE(succeedsAt(4, 10s, tries));
  EXPECT_EQ(tries, 4);
  const auto begin = std::chrono::steady_clock::now();
  EXPECT_FALSE(succeedsAt(0, 50ms, tries));
  EXPECT_GE(std::chrono::steady_clock::now() - begin, 50ms);
}
