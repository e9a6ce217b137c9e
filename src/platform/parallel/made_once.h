#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <stop_token>
#include <utility>

// What the first thread that needs it makes for all. Work that is stopped leaves nothing, and the next thread
// begins anew; those that wait can be stopped, too.
template <class Made>
class MadeOnce {
 public:
  // The make function ends early when that is requested: its answer doesn't count then, and this one is null.
  template <class Make>
  const Made* Get(const std::stop_token& end, const Make& make) {
    if (IsMade()) return &made_;
    std::unique_lock lock(mutex_);
    if (!changed_.wait(lock, end, [this] { return state_ != State::inWork; })) return nullptr;
    if (IsMade()) return &made_;
    if (end.stop_requested()) return nullptr;
    state_ = State::inWork;
    lock.unlock();
    State reached = State::none;
    const auto tell = [&] {
      lock.lock();
      state_ = reached;
      changed_.notify_all();
    };
    try {
      made_ = make();
    } catch (...) {
      tell();
      throw;
    }
    if (!end.stop_requested()) reached = State::made;
    tell();
    return reached == State::made ? &made_ : nullptr;
  }

  bool IsMade() const { return state_ == State::made; }

 private:
  enum class State { none, inWork, made };
  std::mutex mutex_;
  std::condition_variable_any changed_;
  std::atomic<State> state_ = State::none;
  Made made_{};
};
