#include "platform/parallel/parallel_for.h"

#include <pthread.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <exception>
#include <latch>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

namespace TQor {
namespace {

unsigned MostParts() { return 2 * std::max(1u, std::thread::hardware_concurrency()); }

// Threads that stay for the next call, since starting one costs more than a small part of the work. A job
// never waits for another one: when no thread is idle it gets a new one.
class Crew {
 public:
  // The crew of this process. It is never destroyed, so threads may outlast the program's static objects. A
  // forked child has none of its parent's threads and begins with a new crew.
  static Crew& Get() {
    static const bool renewedInChildren = pthread_atfork(nullptr, nullptr, [] { crew = new Crew; }) == 0;
    static_cast<void>(renewedInChildren);
    return *crew;
  }

  // False when the system gives no more threads.
  bool Start(std::function<void()> job) {
    {
      const std::lock_guard lock(mutex_);
      if (idle_ > jobs_.size()) {
        jobs_.push_back(std::move(job));
        wake_.notify_one();
        return true;
      }
    }
    try {
      std::thread([this, job = std::move(job)] {
        job();
        Serve();
      }).detach();
      return true;
    } catch (const std::system_error&) {
      return false;
    }
  }

 private:
  void Serve() {
    std::unique_lock lock(mutex_);
    while (idle_ < MostParts()) {
      ++idle_;
      wake_.wait(lock, [this] { return !jobs_.empty(); });
      --idle_;
      const auto job = std::move(jobs_.front());
      jobs_.pop_front();
      lock.unlock();
      job();
      lock.lock();
    }
  }

  static Crew* crew;

  std::mutex mutex_;
  std::condition_variable wake_;
  std::deque<std::function<void()>> jobs_;
  std::size_t idle_ = 0;
};

Crew* Crew::crew = new Crew;

// Calls back on a thread of its own until it is destroyed.
class Poller {
 public:
  explicit Poller(const std::function<void()>& callback) : running_(callback != nullptr) {
    if (running_ && !Crew::Get().Start([this, &callback] { Poll(callback); })) running_ = false;
  }

  ~Poller() {
    std::unique_lock lock(mutex_);
    stop_ = true;
    changed_.notify_all();
    changed_.wait(lock, [this] { return !running_; });
  }

 private:
  void Poll(const std::function<void()>& callback) {
    std::unique_lock lock(mutex_);
    try {
      while (!stop_) {
        lock.unlock();
        callback();
        lock.lock();
        changed_.wait_for(lock, std::chrono::milliseconds(200), [this] { return stop_; });
      }
    } catch (...) {
      // A callback that fails is not called again; the work goes on.
      lock.lock();
    }
    running_ = false;
    changed_.notify_all();
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  bool stop_ = false;
  bool running_;
};

struct Outcome {
  int status = 0;
  std::exception_ptr failure;
};

}  // namespace

int ParallelFor(const std::function<int(std::int32_t, std::int32_t)>& body, std::int32_t count,
                std::int32_t threshold, const std::function<void()>& callback) {
  if (count <= threshold) return body(0, count);

  const auto ceiling = [](std::int64_t a, std::int64_t b) { return (a + b - 1) / b; };
  const std::int64_t size = ceiling(count, std::min<std::int64_t>(ceiling(count, threshold), MostParts()));
  std::vector<Outcome> outcomes(ceiling(count, size));

  const auto run = [&](std::size_t part) {
    try {
      const auto own = body;
      const std::int64_t first = part * size;
      outcomes[part].status = own(first, std::min<std::int64_t>(count, first + size));
    } catch (...) {
      outcomes[part].failure = std::current_exception();
    }
  };

  {
    std::latch others(outcomes.size() - 1);
    for (std::size_t part = 1; part < outcomes.size(); ++part) {
      const auto job = [&, part] {
        run(part);
        others.count_down();
      };
      if (!Crew::Get().Start(job)) job();
    }
    const Poller poller(callback);
    run(0);
    others.wait();
  }

  for (const auto& outcome : outcomes)
    if (outcome.failure) std::rethrow_exception(outcome.failure);
  return std::ranges::all_of(
             outcomes, [](int status) { return status == 0; }, &Outcome::status)
             ? 0
             : -1;
}

}  // namespace TQor
