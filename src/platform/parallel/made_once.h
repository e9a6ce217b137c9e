#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <stop_token>
#include <utility>

#include "platform/parallel/forks.h"

// What the first thread that needs it makes for all. Work that is stopped leaves nothing, and the next thread
// begins anew; those that wait can be stopped, too.
template <class Made>
class MadeOnce {
 public:
  // The make function ends early when that is requested: its answer doesn't count then, and this one is null.
  template <class Make>
  const Made* Get(const std::stop_token& end, const Make& make) {
    if (IsMade()) return &made_;
    Work& work = *work_;
    std::unique_lock lock(work.mutex);
    if (!work.ended.wait(lock, end, [&] { return !work.isUnderWay; })) return nullptr;
    if (IsMade()) return &made_;
    if (end.stop_requested()) return nullptr;
    work.isUnderWay = true;
    lock.unlock();
    const auto tell = [&] {
      lock.lock();
      work.isUnderWay = false;
      work.ended.notify_all();
    };
    try {
      Made made = make();
      const TQor::NoFork whole;
      made_ = std::move(made);
      isMade_ = !end.stop_requested();
    } catch (...) {
      tell();
      throw;
    }
    tell();
    return IsMade() ? &made_ : nullptr;
  }

  bool IsMade() const { return isMade_; }

 private:
  struct Work {
    std::mutex mutex;
    std::condition_variable_any ended;
    bool isUnderWay = false;
  };
  TQor::OfEachProcess<Work> work_;
  std::atomic<bool> isMade_ = false;
  Made made_{};
};
