#include "platform/parallel/host_calls.h"

#include <pthread.h>

#include <exception>
#include <iterator>
#include <memory>
#include <ranges>

#include "platform/parallel/forks.h"
#include "platform/text/messages.h"

namespace TQor {
namespace {

using Calls = std::vector<std::function<void()>>;

// What this thread is still to tell. No object: others of the thread may tell something while they end.
thread_local Calls* untold = nullptr;

// Locks are let go in destructors, which no exception and no end of the thread may leave.
void Tell(const std::function<void()>& call) {
  int before = 0;
  pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &before);
  try {
    call();
  } catch (const std::exception& failure) {
    error_mess_fl(failure.what());
  } catch (...) {
    error_mess_fl("A callback threw something other than an exception");
  }
  pthread_setcancelstate(before, nullptr);
}

// What the host causes meanwhile comes after it: his functions aren't called within each other.
void TellAll() {
  static thread_local bool isTelling = false;
  if (!untold || std::exchange(isTelling, true)) return;
  while (untold)
    for (const auto& call : TakeUntold()) Tell(call);
  isTelling = false;
}

}  // namespace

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
  if (!last) TellAll();
}

AskingHost::AskingHost() : forks_(CountForks()) {
  while (CallMutex* const mutex = CallMutex::last) {
    held_.emplace_back(mutex, std::exchange(mutex->depth_, 0));
    CallMutex::last = mutex->before_;
    mutex->mutex_.unlock();
  }
  TellAll();
}

AskingHost::~AskingHost() {
  if (forks_ != CountForks()) return;
  for (const auto& [mutex, depth] : held_ | std::views::reverse) {
    mutex->mutex_.lock();
    mutex->depth_ = depth;
    mutex->before_ = std::exchange(CallMutex::last, mutex);
  }
}

void TellHost(std::vector<std::function<void()>> calls) {
  if (calls.empty()) return;
  if (!untold) untold = new Calls;
  std::ranges::move(calls, std::back_inserter(*untold));
  if (!CallMutex::last) TellAll();
}

std::vector<std::function<void()>> TakeUntold() {
  const std::unique_ptr<Calls> taken(std::exchange(untold, nullptr));
  return taken ? std::move(*taken) : Calls();
}

}  // namespace TQor
