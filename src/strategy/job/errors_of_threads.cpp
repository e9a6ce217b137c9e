/*
 * Remembers errors by thread: Set files one under the caller's token and as the last of all, and
 * Get looks for the caller's entry before it falls back on the last. Each method holds the mutex
 * throughout.
 */
#include "strategy/job/errors_of_threads.h"

#include <algorithm>
#include <mutex>
#include <utility>

const std::shared_ptr<const void>& ThisThread() {
  // NOLINTNEXTLINE(clang-diagnostic-exit-time-destructors): it goes with its thread
  thread_local const std::shared_ptr<const void> thread = std::make_shared<char>();
  return thread;
}

ErrorsOfThreads::Error ErrorsOfThreads::Get() const {
  const std::scoped_lock lock(mutex_);
  const auto own =
      std::ranges::find(told_, ThisThread(), [](const Told& told) { return told.thread.lock(); });
  return own != told_.end() ? own->error : last_;
}

void ErrorsOfThreads::Set(Error error) {
  const std::scoped_lock lock(mutex_);
  std::erase_if(told_, [](const Told& told) {
    const auto thread = told.thread.lock();
    // Entries of ended threads go along with the caller's old one, so the list holds at most one
    // for each living thread.
    return !thread || thread == ThisThread();
  });
  // The entry takes a copy first, because the next line moves the error away.
  told_.push_back({ThisThread(), error});
  last_ = std::move(error);
}

void ErrorsOfThreads::TellOthers() {
  const std::scoped_lock lock(mutex_);
  // Threads whose entry has an empty text lose it, and so Get answers them with the last error.
  std::erase_if(told_, [](const Told& told) { return told.error.text.empty(); });
}

void ErrorsOfThreads::Clear() {
  const std::scoped_lock lock(mutex_);
  told_.clear();
  last_ = {};
}
