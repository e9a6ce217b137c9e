#include "platform/parallel/parallel_for.h"

#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <exception>
#include <functional>
#include <iterator>
#include <limits>
#include <mutex>
#include <optional>
#include <sstream>
#include <string>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

#include "platform/parallel/host_calls.h"
#include "platform/text/reasons.h"

namespace TQor {
namespace {

// Asked once: the system reads a file for it, which takes longer than many a part of a loop.
std::int64_t Cores() {
  static const std::int64_t cores = std::max(1u, std::thread::hardware_concurrency());
  return cores;
}

// One call's indices. Whoever is free takes the next part, the caller among them, so a call ends even when
// every other thread is busy with the loops that it stands in.
class Loop {
 public:
  Loop(const std::function<int(std::int32_t, std::int32_t)>& body, std::int32_t count, std::int32_t threshold)
      : body_(body), count_(count), smallest_(threshold) {}

  bool HasParts() const { return next_ < count_; }
  std::int64_t CountParts() const { return (count_ + smallest_ - 1) / smallest_; }  // at most

  void TakeParts() {
    while (const auto part = Take()) {
      const auto [first, end] = *part;
      try {
        const auto own = body_;
        if (own(first, end) != 0) status_ = -1;
      } catch (...) {
        const std::lock_guard lock(mutex_);
        if (first > firstFailure_) continue;
        firstFailure_ = first;
        failure_ = std::current_exception();
      }
    }
  }

  // For a thread that helps the caller, who hears what it has to tell, and makes its calls of host functions:
  // they may wait for locks that the caller has.
  void Help() {
    const std::size_t told = CountReasons();
    CallMutex untilTaken;
    const CallLock nothingIsToldHere(untilTaken);
    TakeParts();
    auto untold = TakeUntold();
    if (CountReasons() == told && untold.empty()) return;
    const std::string reasons = TakeReasons();
    const std::lock_guard lock(mutex_);
    reasonsOfHelpers_ += reasons;
    std::ranges::move(untold, std::back_inserter(untoldByHelpers_));
  }

  int Result() {
    TellHost(std::move(untoldByHelpers_));
    std::istringstream lines(reasonsOfHelpers_);
    for (std::string line; std::getline(lines, line);) KeepReason(line);
    if (failure_) std::rethrow_exception(failure_);
    return status_;
  }

  std::size_t helpers = 0;  // threads of the crew inside TakeParts, guarded by the crew's mutex

 private:
  // Large parts first and small ones at the end, so that all threads end together, however late some began.
  std::optional<std::pair<std::int32_t, std::int32_t>> Take() {
    std::int64_t first = next_, end;
    do {
      if (first >= count_) return std::nullopt;
      end = std::min(count_, first + std::max(smallest_, (count_ - first) / (2 * Cores())));
    } while (!next_.compare_exchange_weak(first, end));
    return std::pair(first, end);
  }

  const std::function<int(std::int32_t, std::int32_t)>& body_;
  const std::int64_t count_, smallest_;
  std::atomic<std::int64_t> next_ = 0;
  std::atomic<int> status_ = 0;
  std::mutex mutex_;
  std::string reasonsOfHelpers_;
  std::vector<std::function<void()>> untoldByHelpers_;
  std::exception_ptr failure_;  // of the lowest index
  std::int64_t firstFailure_ = std::numeric_limits<std::int64_t>::max();
};

// The threads that help with loops, one less than there are cores. They stay for the next loop.
class Crew {
 public:
  // The crew of this process. It is never destroyed, so its threads may outlast the program's static objects.
  // A forked child has none of its parent's threads and begins with a new crew.
  static Crew& Get() {
    static const int renewedInChildren = pthread_atfork(nullptr, nullptr, [] { crew = new Crew; });
    static_cast<void>(renewedInChildren);
    return *crew;
  }

  void Run(Loop& loop) {
    {
      const std::lock_guard lock(mutex_);
      Hire(std::min(Cores(), loop.CountParts()));
      loops_.push_back(&loop);
    }
    wake_.notify_one();
    loop.TakeParts();
    std::unique_lock lock(mutex_);
    std::erase(loops_, &loop);
    left_.wait(lock, [&] { return loop.helpers == 0; });
  }

 private:
  // So many threads in all, the caller among them: others take longer to come than a short program needs.
  void Hire(std::int64_t threads) {
    try {
      for (; hired_ + 1 < threads; ++hired_) std::thread(&Crew::Help, this).detach();
    } catch (const std::system_error&) {
      // The system gives no more threads for now: loops run on those there are.
    }
  }

  void Help() {
    std::unique_lock lock(mutex_);
    for (;;) {
      wake_.wait(lock, [this] { return !loops_.empty(); });
      Loop& loop = *loops_.front();
      ++loop.helpers;
      lock.unlock();
      // Waking a thread may take longer than a part: each wakes two more, and only while there is work.
      for (int i = 0; i < 2 && loop.HasParts(); ++i) wake_.notify_one();
      loop.Help();
      lock.lock();
      std::erase(loops_, &loop);
      if (--loop.helpers == 0) left_.notify_all();
    }
  }

  static Crew* crew;

  std::mutex mutex_;
  std::condition_variable wake_, left_;
  std::vector<Loop*> loops_;  // those that may have parts left
  std::int64_t hired_ = 0;
};

Crew* Crew::crew = new Crew;

// Calls back on a thread of its own until it is destroyed.
class Poller {
 public:
  explicit Poller(const std::function<void()>& callback) {
    if (callback) thread_ = std::thread(&Poller::Poll, this, std::cref(callback));
  }

  ~Poller() {
    if (!thread_.joinable()) return;
    {
      const std::lock_guard lock(mutex_);
      stop_ = true;
    }
    stopped_.notify_one();
    thread_.join();
  }

 private:
  void Poll(const std::function<void()>& callback) {
    std::unique_lock lock(mutex_);
    try {
      while (!stop_) {
        lock.unlock();
        callback();
        lock.lock();
        stopped_.wait_for(lock, std::chrono::milliseconds(200), [this] { return stop_; });
      }
    } catch (...) {
      // A callback that fails is not called again; the work goes on.
    }
  }

  std::mutex mutex_;
  std::condition_variable stopped_;
  bool stop_ = false;
  std::thread thread_;
};

}  // namespace

int ParallelFor(const std::function<int(std::int32_t, std::int32_t)>& body, std::int32_t count,
                std::int32_t threshold, const std::function<void()>& callback) {
  if (count <= threshold) return body(0, count);
  Loop loop(body, count, threshold);
  {
    const Poller poller(callback);
    Crew::Get().Run(loop);
  }
  return loop.Result();
}

}  // namespace TQor
