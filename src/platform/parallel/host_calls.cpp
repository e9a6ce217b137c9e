#include "platform/parallel/host_calls.h"

#include <ranges>

#include "platform/parallel/forks.h"

namespace TQor {

thread_local CallMutex* CallMutex::last = nullptr;

bool CallMutex::IsOwn() const {
  const CallMutex* own = last;
  while (own && own != this) own = own->before_;
  return own != nullptr;
}

void CallMutex::lock() {
  if (!IsOwn()) {
    mutex_.lock();
    before_ = std::exchange(last, this);
  }
  ++depth_;
}

bool CallMutex::try_lock() {
  if (!IsOwn()) {
    if (!mutex_.try_lock()) return false;
    before_ = std::exchange(last, this);
  }
  ++depth_;
  return true;
}

void CallMutex::unlock() {
  CallMutex** own = &last;
  while (*own && *own != this) own = &(*own)->before_;
  // A host may fork in his function. What the child goes on with there is its own.
  if (!*own || --depth_ > 0) return;
  *own = before_;
  mutex_.unlock();
}

AskingHost::AskingHost() : forks_(CountForks()) {
  while (CallMutex* const mutex = CallMutex::last) {
    held_.emplace_back(mutex, std::exchange(mutex->depth_, 0));
    CallMutex::last = mutex->before_;
    mutex->mutex_.unlock();
  }
}

AskingHost::~AskingHost() {
  if (forks_ != CountForks()) return;
  for (const auto& [mutex, depth] : held_ | std::views::reverse) {
    mutex->mutex_.lock();
    mutex->depth_ = depth;
    mutex->before_ = std::exchange(CallMutex::last, mutex);
  }
}

}  // namespace TQor
