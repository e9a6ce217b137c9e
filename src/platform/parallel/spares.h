#pragma once

#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "platform/parallel/forks.h"

// Things that take long to make, of which each thread needs one for a while: those that nobody has.
template <class Thing>
class Spares {
 public:
  // Gives it back at the end.
  class Lent {
   public:
    Lent(Spares& owner, std::unique_ptr<Thing> thing) : owner_(owner), thing_(std::move(thing)) {}
    Lent(const Lent&) = delete;
    ~Lent() {
      const std::scoped_lock lock(owner_.mutex_);
      owner_.things_.push_back(std::move(thing_));
    }
    Thing& operator*() const { return *thing_; }
    Thing* operator->() const { return thing_.get(); }

   private:
    Spares& owner_;
    std::unique_ptr<Thing> thing_;
  };

  // A new one when there is none.
  template <class Make>
  Lent Take(const Make& make) {
    std::unique_lock lock(mutex_);
    if (things_.empty()) {
      lock.unlock();
      return {*this, make()};
    }
    auto thing = std::move(things_.back());
    things_.pop_back();
    return {*this, std::move(thing)};
  }

 private:
  TQor::MutexOverForks mutex_;
  std::vector<std::unique_ptr<Thing>> things_;
};
