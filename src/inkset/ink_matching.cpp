/*
 * Compares lists of inks and carries values from one order of inks to another. The two matchers
 * first bring both lists to the names of the ink database, then compare, one in any order and one
 * in the order of the second list. The rest does without the database: inks are written to a text
 * and read back, and the places of stored values are found by the names as they stand.
 */
#include "inkset/ink_matching.h"

#include <algorithm>
#include <boost/algorithm/string/join.hpp>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/text/names.h"

TQor::InkInfo CompleteInk(const TLibrary& library, const TQor::InkInfo& ink) {
  const auto database = library.GetInkDatabase();
  const InkHandle known = database ? database->NewInkByInfo(ink) : nullptr;
  return known ? known->GetInkInfo() : ink;
}

namespace {

// An ink without a name equals nothing, not even another one without.
bool Equal(const TQor::InkInfo& a, const TQor::InkInfo& b) { return !a.GetInkName().empty() && a == b; }

std::vector<TQor::InkInfo> Complete(const TLibrary& library, std::span<const TQor::InkInfo> inks) {
  std::vector<TQor::InkInfo> complete;
  for (const auto& ink : inks) complete.push_back(CompleteInk(library, ink));
  return complete;
}

}  // namespace

bool MatchInkLists(const TLibrary& library, std::span<const TQor::InkInfo> a, int special,
                   std::span<const TQor::InkInfo> b, int partner) {
  if (a.empty() || a.size() > b.size()) return false;
  const auto wanted = Complete(library, a), present = Complete(library, b);
  std::vector<bool> isUsed(present.size());
  for (int i = 0; i < std::ssize(wanted); ++i) {
    // A bound ink may only be found at its partner's place; an equal one elsewhere doesn't count.
    const bool isBound = i == special && wanted.size() >= 4 && partner != -1;
    bool isFound = false;
    for (int j = 0; j < std::ssize(present); ++j) {
      if (isUsed[j] || (isBound && j != partner) || !Equal(wanted[i], present[j])) continue;
      isUsed[j] = isFound = true;
    }
    if (!isFound) return false;
  }
  return true;
}

bool MatchInkInfoLists(const TLibrary& library, std::span<const TQor::InkInfo> a, int x,
                       std::span<const TQor::InkInfo> b, int y) {
  if (a.empty() || a.size() > b.size() || (x >= 0 && x != y)) return false;
  const auto wanted = Complete(library, a), present = Complete(library, b);
  // With equal sizes no ink can be left out, so each has to match at its own place.
  if (wanted.size() == present.size()) return std::ranges::equal(wanted, present, Equal);
  auto rest = present.begin();
  for (const auto& ink : wanted) {
    // Searches from the back down to the ink found before. For A, B in A, B, A the first A takes
    // the last place, nothing is left for B, and the lists don't match.
    const auto last = std::find_if(present.rbegin(), std::make_reverse_iterator(rest),
                                   [&](const auto& other) { return Equal(ink, other); });
    // The base lies one behind the ink found, so it equals the start of the rest only when nothing
    // was found.
    if (last.base() == rest) return false;
    rest = last.base();
  }
  return true;
}

std::string FormatInks(std::span<const TQor::InkInfo> inks) {
  std::string text;
  for (const auto& ink : inks) {
    // One ink without book or name empties the whole text, since places in it would no longer fit
    // the list.
    if (ink.GetBookName().empty() || ink.GetInkName().empty()) return {};
    // Names are encoded because ParseInks splits at spaces and slashes.
    text += (text.empty() ? "" : " ") + TQor_EncodeIllegalCharacters(ink.GetBookName()) + "/" +
            TQor_EncodeIllegalCharacters(ink.GetInkName());
  }
  return text;
}

std::vector<TQor::InkInfo> ParseInks(std::string_view text) {
  std::vector<TQor::InkInfo> inks;
  while (!text.empty()) {
    const std::string_view ink = text.substr(0, text.find(' '));
    // Takes the space along, which the last ink doesn't have.
    text.remove_prefix(std::min(ink.size() + 1, text.size()));
    // Without a slash all of it is the book, and the name stays empty.
    const std::size_t end = std::min(ink.find('/'), ink.size());
    inks.emplace_back(TQor_DecodeIllegalCharacters(ink.substr(0, end)),
                      TQor_DecodeIllegalCharacters(ink.substr(std::min(end + 1, ink.size()))));
  }
  return inks;
}

std::optional<std::vector<int>> FindValuesOfInks(std::span<const TQor::InkInfo> inks,
                                                 std::span<const TQor::InkInfo> press,
                                                 std::string& difference) {
  if (inks.empty()) inks = press;
  const bool areNamed = !FormatInks(inks).empty() && !FormatInks(press).empty();
  std::vector<int> order;
  std::vector<std::string> lacking, further;
  for (const auto& ink : press) {
    int place = areNamed ? 0 : static_cast<int>(order.size());
    // A place already given away is passed over, so an ink that is there twice gets two places.
    while (areNamed && place < std::ssize(inks) &&
           (inks[place] != ink || std::ranges::count(order, place) > 0))
      ++place;
    if (place < std::ssize(inks))
      order.push_back(place);
    else
      further.push_back(ink.GetInkName());
  }
  // For Cyan, Magenta, Orange and a press with Magenta, Cyan, Violet the order is 1, 0; place 2 is
  // left over, which gives "lacks Orange, and has Violet".
  for (int place = 0; place < std::ssize(inks); ++place)
    if (std::ranges::count(order, place) == 0) lacking.push_back(inks[place].GetInkName());
  if (lacking.empty() && further.empty()) return order;
  const std::string has = "has " + boost::algorithm::join(further, ", ");
  difference = lacking.empty() ? has + " as well" : "lacks " + boost::algorithm::join(lacking, ", ");
  if (!lacking.empty() && !further.empty()) difference += ", and " + has;
  return std::nullopt;
}
