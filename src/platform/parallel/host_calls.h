#pragma once

#include <functional>
#include <mutex>
#include <utility>
#include <vector>

namespace TQor {

// A recursive mutex that other calls of hosts may wait for. Its thread lets it go whenever it calls a
// function of the host: what it guards can be another afterwards.
class CallMutex {
 public:
  void lock();
  bool try_lock();
  void unlock();

 private:
  friend class AskingHost;
  friend void TellHost(std::vector<std::function<void()>> calls);

  std::mutex mutex_;
  int depth_ = 0;                // how often its thread has it
  CallMutex* before_ = nullptr;  // that its thread has, too
  static thread_local CallMutex* last;
  bool IsOwn() const;  // of this thread
};
using CallLock = std::unique_lock<CallMutex>;

// Stands around each call of a function of the host, who may wait there for a thread that uses the library:
// as long as it lives, this one has none of these mutexes.
class AskingHost {
 public:
  AskingHost();
  ~AskingHost();
  AskingHost(const AskingHost&) = delete;

 private:
  std::vector<std::pair<CallMutex*, int>> held_;  // the last one first, with its depth
  const int forks_;
};

// Calls functions of the host that want no answer, such as that of a log. He may wait there, too, and the
// work can't let go of what it has half changed: the calls come as soon as this thread has none of these
// mutexes.
void TellHost(std::vector<std::function<void()>> calls);
// Those that are still to come, for another thread that makes them.
std::vector<std::function<void()>> TakeUntold();

}  // namespace TQor
