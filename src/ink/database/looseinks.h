#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string_view>
#include <vector>

#include "ink/tink.h"
#include "platform/parallel/forks.h"

// The inks that belong to no book, as they are made for a conversion or read from a process. They have names
// in a book "nonsaveable", which has no files, and leave it when their last holder lets go, on any thread.
class TLooseInks {
 public:
  static constexpr std::string_view kBook = "nonsaveable";

  // The same ink as "ink" and a number that no other ink had or will have.
  InkHandle Add(const TInk& ink);
  InkHandle Find(std::string_view name) const;  // null for one that is gone
  std::vector<InkHandle> GetInks() const;       // in order of their numbers

 private:
  // Guards the list alone. Nothing is called under it, and no ink let go.
  mutable TQor::MutexOverForks mutex_;
  std::map<std::uint64_t, std::weak_ptr<TInk>> inks_;  // by number
  std::uint64_t next_ = 0;
  std::size_t sizeToTidyAt_ = 0;
};
