#pragma once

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

// A mutex that is free in every child of a fork.
class MutexOverForks {
 public:
  void lock();
  void unlock();

 private:
  std::mutex mutex_;
};

}  // namespace TQor
