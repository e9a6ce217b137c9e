#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/parallel/forks.h"

// The base of objects that a store of the library hands out, and of such stores.
class TObj {
 public:
  virtual ~TObj() = default;
};

class TObjFac {
 public:
  virtual ~TObjFac() = default;
  virtual int Clear() = 0;
};

// The objects of a store in the order of listing, for any number of threads. Tests run one at a time and must
// not call the list.
template <class T>
class TObjList {
 public:
  // Whether the list keeps an object alive, or only knows it until its last holder lets go.
  enum class Keep { always, whileHeld };
  using Test = std::function<bool(const T&)>;

  // Lists the object, unless the test finds a listed one: then that is the answer. Of two threads that load
  // the same thing, the second so gets what the first has loaded.
  std::shared_ptr<T> Add(std::shared_ptr<T> object, Keep keep, const Test& same = {}) {
    Held held;
    const std::scoped_lock lock(mutex_);
    if (same)
      if (auto listed = FindLocked(same, held)) return listed;
    std::erase_if(entries_, [](const Entry& entry) { return entry.known.expired(); });
    entries_.push_back({object.get(), object, keep == Keep::always ? object : nullptr});
    return object;
  }

  // The first that passes; null without one.
  std::shared_ptr<T> Find(const Test& test) const {
    Held held;
    const std::scoped_lock lock(mutex_);
    return FindLocked(test, held);
  }

  std::vector<std::shared_ptr<T>> Objects() const {
    Held objects;
    const std::scoped_lock lock(mutex_);
    for (const Entry& entry : entries_)
      if (auto object = entry.known.lock()) objects.push_back(std::move(object));
    return objects;
  }

  // Whether somebody besides the list holds it.
  bool IsInUse(const T* object) const {
    const std::scoped_lock lock(mutex_);
    return std::ranges::any_of(entries_, [object](const Entry& entry) {
      return entry.IsOf(object) && entry.known.use_count() > (entry.kept ? 1 : 0);
    });
  }

  // Takes it from the list; its holders keep it. False when it is not listed.
  bool Remove(const T* object) {
    Entry removed;
    const std::scoped_lock lock(mutex_);
    const auto entry = std::ranges::find_if(entries_, [object](const Entry& e) { return e.IsOf(object); });
    if (entry == entries_.end()) return false;
    removed = std::move(*entry);
    entries_.erase(entry);
    return true;
  }

  void Clear() {
    std::vector<Entry> removed;
    const std::scoped_lock lock(mutex_);
    removed.swap(entries_);
  }

 private:
  struct Entry {
    const T* address = nullptr;
    std::weak_ptr<T> known;
    std::shared_ptr<T> kept;  // null for whileHeld

    bool IsOf(const T* object) const { return address == object && !known.expired(); }
  };

  // Whoever lets go last destroys the object, and a destructor may call the list. So what a function has held
  // or removed goes after its lock, being declared before it.
  using Held = std::vector<std::shared_ptr<T>>;

  std::shared_ptr<T> FindLocked(const Test& test, Held& held) const {
    for (const Entry& entry : entries_) {
      auto object = entry.known.lock();
      if (!object) continue;
      held.push_back(object);
      if (test(*object)) return object;
    }
    return nullptr;
  }

  mutable TQor::MutexOverForks mutex_;
  std::vector<Entry> entries_;
};
