#include "platform/parallel/parallel_for.h"

#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <exception>
#include <functional>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

namespace TQor {
namespace {

unsigned Cores() { return std::max(1u, std::thread::hardware_concurrency()); }

// One call's parts. Whoever is free takes the next one, the caller among them, so a call ends even when every
// other thread is busy with the loops that it stands in.
class Loop {
 public:
  Loop(const std::function<int(std::int32_t, std::int32_t)>& body, std::int32_t count, std::int32_t threshold)
      : body_(body), count_(count) {
    const auto ceiling = [](std::int64_t a, std::int64_t b) { return (a + b - 1) / b; };
    size_ = ceiling(count, std::min<std::int64_t>(ceiling(count, threshold), 2 * Cores()));
    outcomes_.resize(ceiling(count, size_));
  }

  bool HasParts() const { return next_ < outcomes_.size(); }

  void TakeParts() {
    for (std::size_t part; (part = next_++) < outcomes_.size();) {
      try {
        const auto own = body_;
        const std::int64_t first = part * size_;
        outcomes_[part].status = own(first, std::min<std::int64_t>(count_, first + size_));
      } catch (...) {
        outcomes_[part].failure = std::current_exception();
      }
    }
  }

  int Result() const {
    for (const auto& outcome : outcomes_)
      if (outcome.failure) std::rethrow_exception(outcome.failure);
    return std::ranges::all_of(
               outcomes_, [](int status) { return status == 0; }, &Outcome::status)
               ? 0
               : -1;
  }

  std::size_t helpers = 0;  // threads of the crew inside TakeParts, guarded by the crew's mutex

 private:
  struct Outcome {
    int status = 0;
    std::exception_ptr failure;
  };

  const std::function<int(std::int32_t, std::int32_t)>& body_;
  const std::int64_t count_;
  std::int64_t size_;
  std::vector<Outcome> outcomes_;
  std::atomic<std::size_t> next_ = 0;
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
      Hire();
      loops_.push_back(&loop);
    }
    wake_.notify_one();
    loop.TakeParts();
    std::unique_lock lock(mutex_);
    std::erase(loops_, &loop);
    left_.wait(lock, [&] { return loop.helpers == 0; });
  }

 private:
  void Hire() {
    try {
      for (; hired_ + 1 < Cores(); ++hired_) std::thread(&Crew::Help, this).detach();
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
      loop.TakeParts();
      lock.lock();
      std::erase(loops_, &loop);
      if (--loop.helpers == 0) left_.notify_all();
    }
  }

  static Crew* crew;

  std::mutex mutex_;
  std::condition_variable wake_, left_;
  std::vector<Loop*> loops_;  // those that may have parts left
  unsigned hired_ = 0;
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
