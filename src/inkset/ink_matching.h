#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "tqor/inkinfo.h"

class TLibrary;

// Whether lists name the same inks. The names are taken as the ink database has them.

// The ink under the names that the database has for it and its book, which people may know by others; an
// unknown one as it is.
TQor::InkInfo CompleteInk(const TLibrary& library, const TQor::InkInfo& ink);

// Whether all inks of `a` are in `b`, in any order. From four inks on, the one with number `special` may be
// bound to a partner, the ink with that number in `b`; -1 binds nothing.
bool MatchInkLists(const TLibrary& library, std::span<const TQor::InkInfo> a, int special,
                   std::span<const TQor::InkInfo> b, int partner);

// The same in the order of `b`. An ink that `b` has twice stands for its last place. Unless x is -1, y has to
// be the same.
bool MatchInkInfoLists(const TLibrary& library, std::span<const TQor::InkInfo> a, int x,
                       std::span<const TQor::InkInfo> b, int y);

// ---- values for each ink of a press ----
// A press may be measured anew with its inks in another order, or with others. Whatever is kept for each of
// them is kept with their names, as one text: "process/Cyan ClassicColors/Orange".

// Empty unless all have a name.
std::string FormatInks(std::span<const TQor::InkInfo> inks);
std::vector<TQor::InkInfo> ParseInks(std::string_view text);

// Where the values of each ink of the press stand among those for `inks`. They go by their place where a list
// lacks names, as in files of earlier programs, which tell none. Nothing when the press has other inks, and
// what differs: "lacks Orange, and has Violet".
std::optional<std::vector<int>> FindValuesOfInks(std::span<const TQor::InkInfo> inks,
                                                 std::span<const TQor::InkInfo> press,
                                                 std::string& difference);

// Brings a list with an entry for each ink into that order. One without them stays as it is.
template <class List>
void OrderValues(List& list, std::span<const int> order) {
  if (list.size() != order.size()) return;
  List ordered;
  for (const int ink : order) ordered.push_back(std::move(list[ink]));
  list = std::move(ordered);
}
