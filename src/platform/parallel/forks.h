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

// A mutex that is free in every child of a fork.
class MutexOverForks {
 public:
  void lock();
  void unlock();

 private:
  std::mutex mutex_;
};

}  // namespace TQor
