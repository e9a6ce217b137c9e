/*
 * Hands out inks under numbered names and finds them again as long as somebody holds them. The
 * list has only weak pointers, so that an entry can outlive its ink until Add tidies up.
 */
#include "ink/database/looseinks.h"

#include <charconv>

#include "platform/text/fold.h"

namespace {

constexpr std::string_view kPrefix = "ink";

}  // namespace

InkHandle TLooseInks::Add(const TInk& ink) {
  std::unique_lock lock(mutex_);
  // Taken under the lock, so that two threads cannot get one number.
  const std::uint64_t number = next_++;
  lock.unlock();

  TInk::Description description = ink.GetDescription();
  description.name = std::string(kPrefix) + std::to_string(number);
  description.book = kBook;
  auto loose = ink.WithDescription(std::move(description));

  lock.lock();
  // Inks that are gone leave the list now and then, so that each costs the same in a list of any length.
  if (inks_.size() >= sizeToTidyAt_) {
    constexpr std::size_t kLeast = 100;
    std::erase_if(inks_, [](const auto& entry) { return entry.second.expired(); });
    // With 50 inks left the next tidying comes at 200.
    sizeToTidyAt_ = kLeast + 2 * inks_.size();
  }
  inks_.emplace(number, loose);
  return loose;
}

InkHandle TLooseInks::Find(std::string_view name) const {
  if (!StartsWithCi(name, kPrefix)) return nullptr;
  const std::string_view digits = name.substr(kPrefix.size());
  std::uint64_t number = 0;
  std::from_chars(digits.data(), digits.data() + digits.size(), number);
  // Writing the number again turns away "ink07", "ink7a", a bare "ink" and numbers too large,
  // which leave 0.
  if (std::to_string(number) != digits) return nullptr;
  const std::scoped_lock lock(mutex_);
  const auto found = inks_.find(number);
  return found == inks_.end() ? nullptr : found->second.lock();
}

std::vector<InkHandle> TLooseInks::GetInks() const {
  std::vector<InkHandle> inks;
  const std::scoped_lock lock(mutex_);
  for (const auto& [number, known] : inks_)
    if (auto ink = known.lock()) inks.push_back(std::move(ink));
  return inks;
}
