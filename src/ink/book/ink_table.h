#pragma once

#include <array>
#include <boost/icl/interval_set.hpp>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "ink/book/tinkbook.h"

// The inks of one book, found by name, by abbreviation and by position. A key is a name in lower case.
// Finding takes the same time in a book of any size.
class InkTable {
 public:
  explicit InkTable(TBookDimensions dimensions = {}) : dimensions_(dimensions) {}
  InkTable(const InkTable&) = delete;
  InkTable& operator=(const InkTable&) = delete;

  void Clear(TBookDimensions dimensions);
  void AddPage() { ++dimensions_.pages; }
  // In place of what has the key. A position outside the book, or taken, is none: such an ink has no place.
  void Put(std::string key, InkHandle ink, TBookPosition position);
  void Remove(std::string_view key);

  // The key under which a name or abbreviation in any letter case stands; empty for none.
  std::string_view FindKey(std::string_view nameOrAbbreviation) const;
  InkHandle GetInk(std::string_view key) const;
  std::string_view GetKeyAt(TBookPosition position) const;  // empty for a free one
  TBookPosition GetPosition(std::string_view key) const;

  // In order of positions; none when there is none.
  TBookPosition FindFree(TBookPosition start) const;
  TBookPosition FindFreeAtEnd() const;

  std::vector<InkHandle> GetInks() const;  // in order of keys
  std::size_t GetCount() const { return inks_.size(); }

  // As TInkBook::FindClosestInks.
  void FindClosest(const TInk& reference, TQor::DifferenceFunction difference, int most,
                   TInkBook::Closest& closest, const TInkBook::Progress& progress);

 private:
  using Lab = std::array<double, 3>;
  struct Entry {
    InkHandle ink;
    TBookPosition position;
    std::optional<Lab> solid;  // worked out on first use
  };
  std::optional<std::size_t> IndexOf(TBookPosition position) const;
  TBookPosition PositionOf(std::size_t index) const;

  TBookDimensions dimensions_;
  std::map<std::string, Entry, std::less<>> inks_;
  std::multimap<std::string, std::string_view, std::less<>> keysOfAbbreviations_;
  // Only taken places, so that the dimensions of a book cost nothing; and their runs, behind which the next
  // free one lies.
  std::map<std::size_t, std::string_view> keysByIndex_;
  boost::icl::interval_set<std::size_t> taken_;
};
