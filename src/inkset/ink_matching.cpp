#include "inkset/ink_matching.h"

#include <algorithm>
#include <vector>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"

TQor::InkInfo CompleteInk(const TLibrary& library, const TQor::InkInfo& ink) {
  const auto database = library.GetInkDatabase();
  if (!database) return ink;
  return {ink.GetBookName(), database->GetCompleteInkName(ink.GetBookName(), ink.GetInkName())};
}

namespace {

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
  if (wanted.size() == present.size()) return std::ranges::equal(wanted, present, Equal);
  auto rest = present.begin();
  for (const auto& ink : wanted) {
    const auto last = std::find_if(present.rbegin(), std::make_reverse_iterator(rest),
                                   [&](const auto& other) { return Equal(ink, other); });
    if (last.base() == rest) return false;
    rest = last.base();
  }
  return true;
}
