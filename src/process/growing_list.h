#pragma once

#include <atomic>
#include <list>
#include <mutex>
#include <utility>

#include "platform/parallel/forks.h"

// Values that are made when they are first needed and stay where they are. Any thread reads them, without a
// lock, while another one adds a value.
template <class T>
class GrowingList {
 public:
  // The value for which the predicate is true, or null.
  template <class Predicate>
  const T* Find(const Predicate& isIt) const {
    for (const Entry* entry = newest_; entry; entry = entry->older)
      if (isIt(entry->value)) return &entry->value;
    return nullptr;
  }

  // The one that is there already, should another thread have been faster.
  template <class Predicate>
  const T* Add(T value, const Predicate& isIt) {
    const std::scoped_lock lock(adding_);
    if (const T* const known = Find(isIt)) return known;
    newest_ = &entries_.emplace_back(Entry{std::move(value), newest_});
    return &entries_.back().value;
  }

  // For when nobody reads.
  void Clear() {
    newest_ = nullptr;
    entries_.clear();
  }

 private:
  struct Entry {
    T value;
    const Entry* older;
  };
  std::atomic<const Entry*> newest_ = nullptr;
  std::list<Entry> entries_;
  TQor::MutexOverForks adding_;
};
