#pragma once

#include <atomic>
#include <memory>
#include <mutex>

namespace TQor {

// While a thread has one, forks wait: their children find whole what it changes, and free what it locks. For
// work that ends soon and asks no host, who may hold what it needs while he forks.
class NoFork {
 public:
  NoFork();
  ~NoFork();
  NoFork(const NoFork&) = delete;
};

// Lets forks go ahead though this thread has a NoFork: where it waits for another program, with nothing half
// changed. It does nothing for a thread that holds off forks for something else, too.
class ForksMeanwhile {
 public:
  ForksMeanwhile();
  ~ForksMeanwhile();
  ForksMeanwhile(const ForksMeanwhile&) = delete;

 private:
  const bool isLetting_;
};

// A mutex that is free in every child of a fork, which finds whole what it guards. For what is done at once.
class MutexOverForks {
 public:
  void lock();  // and no others than of this kind after it: who has one of those may wait for the fork
  void unlock();

 private:
  std::mutex mutex_;
};

// How often this process and those before it have been forked.
int CountForks();

// One for each process: a child of a fork begins with a new one. For what tells that long work is under way,
// its lock above all: the thread that would end it isn't in the child, which begins the work anew. So things
// are made apart, and put in their place last, where they are whole at every moment.
template <class Thing>
class OfEachProcess {
 public:
  OfEachProcess() = default;
  OfEachProcess(const OfEachProcess&) = delete;
  // That of the parent stays: threads that aren't here may have it locked, or wait for it.
  ~OfEachProcess() {
    if (Own* const own = own_; own && own->forks == CountForks()) delete own;
  }

  Thing& operator*() const {
    Own* own = own_.load(std::memory_order_acquire);
    if (own && own->forks == CountForks()) return own->thing;
    auto made = std::make_unique<Own>();
    return own_.compare_exchange_strong(own, made.get()) ? made.release()->thing : own->thing;
  }
  Thing* operator->() const { return &**this; }

 private:
  struct Own {
    Thing thing{};
    const int forks = CountForks();
  };
  mutable std::atomic<Own*> own_ = nullptr;
};

}  // namespace TQor
