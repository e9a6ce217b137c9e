/*
 * Keeps the inks of a book in one map by key, beside indexes of their abbreviations, their taken
 * places and the runs that these form. Put and Remove change them all together, and the finding
 * methods rely on that. A place is stored as a single number, which IndexOf and PositionOf convert
 * from and to page, column and row. Abbreviations and places lead to views of the keys in inks_,
 * so an entry must not go before what points to it.
 */
#include "ink/book/ink_table.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <iterator>
#include <span>

#include "platform/colour/labspace.h"
#include "platform/text/fold.h"

using JsonHelpers::ToLower;

void InkTable::Clear(TBookDimensions dimensions) {
  dimensions_ = dimensions;
  keysByIndex_.clear();
  taken_.clear();
  keysOfAbbreviations_.clear();
  inks_.clear();
}

void InkTable::Put(std::string key, InkHandle ink, TBookPosition position) {
  // Frees the place and abbreviation of the ink that had the key, so that an ink put back where it
  // was doesn't find its own place taken.
  Remove(key);
  const auto index = IndexOf(position);
  const bool hasPlace = index && !keysByIndex_.contains(*index);
  const auto entry =
      inks_.emplace(std::move(key), Entry{ink, hasPlace ? position : TBookPosition(), {}}).first;
  if (hasPlace) {
    // A view of the key in the map, whose nodes don't move; the argument has been moved from.
    keysByIndex_.emplace(*index, entry->first);
    taken_.add(*index);
  }
  if (!ink->GetShortName().empty()) keysOfAbbreviations_.emplace(ToLower(ink->GetShortName()), entry->first);
}

void InkTable::Remove(std::string_view key) {
  const auto entry = inks_.find(key);
  if (entry == inks_.end()) return;
  if (const auto index = IndexOf(entry->second.position)) {
    keysByIndex_.erase(*index);
    taken_.subtract(*index);
  }
  const auto sameAbbreviation = keysOfAbbreviations_.equal_range(ToLower(entry->second.ink->GetShortName()));
  // Inks can share an abbreviation, so only the one with this key goes. The loop ends there, as
  // erasing makes the iterator invalid.
  for (auto [own, end] = sameAbbreviation; own != end; ++own) {
    if (own->second != key) continue;
    keysOfAbbreviations_.erase(own);
    break;
  }
  // Comes last because key may itself be a view into this entry, as FindKey returns it.
  inks_.erase(entry);
}

std::string_view InkTable::FindKey(std::string_view nameOrAbbreviation) const {
  const std::string wanted = ToLower(nameOrAbbreviation);
  if (const auto entry = inks_.find(wanted); entry != inks_.end()) return entry->first;
  const auto [first, end] = keysOfAbbreviations_.equal_range(wanted);
  // Of several inks with this abbreviation the one put last is found, since a multimap adds equal
  // keys at the end of their range.
  return first == end ? std::string_view() : std::prev(end)->second;
}

InkHandle InkTable::GetInk(std::string_view key) const {
  const auto entry = inks_.find(key);
  return entry == inks_.end() ? nullptr : entry->second.ink;
}

std::string_view InkTable::GetKeyAt(TBookPosition position) const {
  const auto index = IndexOf(position);
  const auto place = index ? keysByIndex_.find(*index) : keysByIndex_.end();
  return place == keysByIndex_.end() ? std::string_view() : place->second;
}

TBookPosition InkTable::GetPosition(std::string_view key) const {
  const auto entry = inks_.find(key);
  return entry == inks_.end() ? TBookPosition() : entry->second.position;
}

TBookPosition InkTable::FindFree(TBookPosition start) const {
  const std::size_t index = IndexOf(start).value_or(0);
  // Touching places merge into one run, so the place behind a run is not taken. With 4 to 7 taken,
  // a start at 5 gives 8. Free places before the start are not looked at.
  const auto run = taken_.find(index);
  return PositionOf(run == taken_.end() ? index : boost::icl::last(*run) + 1);
}

TBookPosition InkTable::FindFreeAtEnd() const {
  // Gaps are passed over: with 0, 1 and 5 taken this gives 6.
  return PositionOf(keysByIndex_.empty() ? 0 : keysByIndex_.rbegin()->first + 1);
}

std::vector<InkHandle> InkTable::GetInks() const {
  std::vector<InkHandle> inks;
  inks.reserve(inks_.size());
  for (const auto& [key, entry] : inks_) inks.push_back(entry.ink);
  return inks;
}

void InkTable::FindClosest(const TInk& reference, TQor::DifferenceFunction difference, int most,
                           TInkBook::Closest& closest, const TInkBook::Progress& progress) {
  const auto solidOf = [](const TInk& ink) {
    return ink.GetLabValue(nullptr, nullptr, TInk::RelativeTo::light).value_or(Lab{100, 0, 0});
  };
  const Lab wanted = solidOf(reference);
  using Found = std::pair<double, const InkHandle*>;
  std::vector<Found> found;
  found.reserve(inks_.size());
  const auto takeOver = [&](std::size_t count) {
    for (const auto& [distance, ink] : std::span(found).first(count)) {
      (*ink)->GetRealInk();  // it leaves the book, and keeps its tints
      closest.emplace_back(*ink, distance);
    }
  };

  // A host lets others in when he is asked, who may change the book.
  std::deque<InkHandle> held;
  int reported = 0;
  std::size_t count = 0;
  for (auto next = inks_.begin(); next != inks_.end(); ++next) {
    // With 400 inks the host is first asked at the fourth, where 4 * 100 / 400 is 1. The limit
    // matters when inks vanish meanwhile and count exceeds the size.
    const int percent = std::min<int>(100, ++count * 100 / inks_.size());
    if (progress && percent > reported) {
      // Copies, since the entry may be gone after the call. lower_bound then goes on at the same
      // ink or, if it was removed, at the one that follows.
      const auto [key, ink] = std::pair(next->first, next->second.ink);
      if (progress(percent, ink->GetName())) return takeOver(found.size());
      reported = percent;
      next = inks_.lower_bound(key);
      if (next == inks_.end()) break;
    }
    Entry& entry = next->second;
    if (!entry.solid) entry.solid = solidOf(*entry.ink);
    // Comparing inks takes longer, and one ink has one colour.
    if (*entry.solid == wanted && entry.ink->IsSameInk(reference)) continue;
    // found keeps pointers to handles. With a host they point into held, whose elements stay where
    // they are while a deque grows at its end.
    const InkHandle& ink = progress ? held.emplace_back(entry.ink) : entry.ink;
    found.emplace_back(
        std::sqrt(TLabSpace::CalcSquareDeltaEConvertedStatic(*entry.solid, wanted, difference)), &ink);
  }

  const std::size_t wantedInks = std::max(most, 0);
  const std::size_t kept = std::min(wantedInks, found.size());
  std::ranges::partial_sort(found, found.begin() + kept, {}, &Found::first);
  takeOver(kept);
  // closest may hold inks from before the call, so old and new ones are ordered and cut together.
  std::ranges::sort(closest, {}, &TInkBook::Closest::value_type::second);
  closest.resize(std::min(wantedInks, closest.size()));
}

// On a page the rows run fastest, then the columns.
std::optional<std::size_t> InkTable::IndexOf(TBookPosition position) const {
  const auto [pages, columns, rows] = dimensions_;
  const auto [page, column, row] = position;
  const auto isWithin = [](int place, int end) { return place >= 0 && place < end; };
  if (!isWithin(page, pages) || !isWithin(column, columns) || !isWithin(row, rows)) return std::nullopt;
  // With 3 columns and 4 rows, page 1, column 2, row 3 is (1 * 3 + 2) * 4 + 3 = 23. The number of
  // pages has no part in it, so AddPage leaves stored indexes valid.
  return (static_cast<std::size_t>(page) * columns + column) * rows + row;
}

TBookPosition InkTable::PositionOf(std::size_t index) const {
  const auto [pages, columns, rows] = dimensions_;
  if (pages <= 0 || columns <= 0 || rows <= 0) return {};
  const std::size_t onPage = static_cast<std::size_t>(columns) * rows, page = index / onPage;
  // An index behind the last page is no position, which is how FindFree and FindFreeAtEnd tell
  // that there is no room.
  if (page >= static_cast<std::size_t>(pages)) return {};
  return {static_cast<int>(page), static_cast<int>(index / rows % columns), static_cast<int>(index % rows)};
}
