/*
 * Remembers up to 1000 page positions under a mutex, each by its search and last hit joined, and
 * drops the oldest first.
 */
#include "platform/cloud/local/pages.h"

namespace Cloud::Local {

std::optional<Pages::Page> Pages::Find(const std::string& search, const std::string& after) {
  const std::scoped_lock lock(mutex_);
  const auto known = pages_.find(search + after);
  return known == pages_.end() ? std::nullopt : std::optional(known->second);
}

void Pages::Keep(const std::string& search, const std::string& after, Page page) {
  constexpr std::size_t kMost = 1000;
  const std::scoped_lock lock(mutex_);
  // A key kept again gets the new page but holds its place in order_, so both containers stay
  // equally long.
  if (pages_.insert_or_assign(search + after, page).second) order_.push_back(search + after);
  if (order_.size() <= kMost) return;
  pages_.erase(order_.front());
  order_.pop_front();
}

}  // namespace Cloud::Local
