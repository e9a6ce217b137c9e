/*
 * Turns the ink orders of a process into lists of ranges, one range for each ink in the order of
 * the process, and narrows such lists when inks are left out or locked. Rows that bar no ink are
 * replaced by the usual sets of inks. An empty list means that no combination allows what was
 * asked.
 */
#include "strategy/stabilizer/build_combinations.h"

#include <algorithm>

#include "inkset/inksettable.h"

using TQor::InkSetInk;

namespace {

constexpr InkRange kNoInk{0, 0}, kAnyAmount{0, 1}, kSolid{1, 1};

// Both ends count, so equal ranges hold each other. Largest relies on this to drop duplicates.
bool Holds(const InkRange& outer, const InkRange& inner) {
  return inner.least >= outer.least && inner.most <= outer.most;
}

// The ink that is not needed beside this one; None beside the first four.
InkSetInk OppositeOf(InkSetInk ink) {
  switch (StandardizeInkSetInk(ink)) {
    case InkSetInk::Red:
      return InkSetInk::Cyan;
    case InkSetInk::Green:
      return InkSetInk::Magenta;
    case InkSetInk::Blue:
      return InkSetInk::Yellow;
    default:
      return InkSetInk::None;
  }
}

// The first four inks, and those with each further one in place of its opposite. Screens have none of the
// four, and mix all that they have.
BuildCombinations UsualCombinations(const std::vector<InkSetInk>& inks) {
  const auto isFurther = [](InkSetInk ink) { return OppositeOf(ink) != InkSetInk::None; };
  if (std::ranges::all_of(inks, isFurther)) return {InkRanges(inks.size(), kAnyAmount)};
  BuildCombinations combinations;
  const auto add = [&](InkSetInk further) {
    InkRanges& ranges = combinations.emplace_back();
    for (const InkSetInk ink : inks) {
      // With cyan, magenta, yellow, black and red, the call for None bars red, and the call for
      // red bars cyan and leaves the other four free.
      const bool isUsed =
          ink == further || (OppositeOf(ink) == InkSetInk::None && ink != OppositeOf(further));
      ranges.push_back(isUsed ? kAnyAmount : kNoInk);
    }
  };
  add(InkSetInk::None);
  for (const InkSetInk ink : inks)
    if (isFurther(ink)) add(ink);
  return combinations;
}

// Without those that lie in others.
BuildCombinations Largest(const BuildCombinations& combinations) {
  BuildCombinations largest;
  for (const InkRanges& next : combinations) {
    const auto holdsNext = [&](const InkRanges& other) { return std::ranges::equal(other, next, Holds); };
    if (std::ranges::any_of(largest, holdsNext)) continue;
    // A larger combination may come after smaller ones, so those kept so far are checked against
    // it as well.
    std::erase_if(largest, [&](const InkRanges& other) { return std::ranges::equal(next, other, Holds); });
    largest.push_back(next);
  }
  return largest;
}

}  // namespace

BuildCombinations MakeBuildCombinations(TProc& proc, const std::vector<InkSetInk>& inks) {
  BuildCombinations combinations;
  for (const std::vector<int>& codes : proc.GetInkOrder()) {
    InkRanges ranges;
    // A code from 0 up lets the ink vary, -2 demands it solid, and other negative codes bar it.
    for (const int code : codes) ranges.push_back(code >= 0 ? kAnyAmount : code == -2 ? kSolid : kNoInk);
    if (std::ranges::find(ranges, kNoInk) != ranges.end()) {
      combinations.push_back(std::move(ranges));
      continue;
    }
    // All inks can print together. More than four print no stable colour.
    const auto usual = UsualCombinations(inks);
    // Several such rows add the same combinations again. WithoutInks drops the duplicates, and
    // BuildSearch::Find looks at equal ranges once.
    combinations.insert(combinations.end(), usual.begin(), usual.end());
  }
  return combinations;
}

BuildCombinations WithoutInks(const BuildCombinations& combinations, const std::vector<bool>& left) {
  BuildCombinations others;
  for (InkRanges ranges : combinations) {
    bool isPossible = true;
    for (std::size_t ink = 0; ink < ranges.size(); ++ink) {
      if (!left[ink]) continue;
      // An ink that must be solid cannot be left out, so its combination goes.
      isPossible &= ranges[ink].least == 0;
      ranges[ink] = kNoInk;
    }
    if (isPossible) others.push_back(std::move(ranges));
  }
  // Leaving inks out can make one combination part of another: without red, magenta, yellow and
  // black lie within the first four.
  return Largest(others);
}

BuildCombinations WithLockedInks(BuildCombinations combinations, const std::vector<bool>& locks,
                                 const InkAmounts& inks) {
  for (std::size_t ink = 0; ink < locks.size(); ++ink) {
    if (!locks[ink]) continue;
    const InkRange locked{inks[ink], inks[ink]};
    // An ink locked at 0.4 rules out combinations that bar it or demand it solid. In the others
    // its range shrinks to that one amount, which BuildSearch then treats as fixed.
    std::erase_if(combinations, [&](const InkRanges& ranges) { return !Holds(ranges[ink], locked); });
    for (InkRanges& ranges : combinations) ranges[ink] = locked;
  }
  return combinations;
}

// Compares without tolerance, so amounts should come rounded by ToAmount. Lists of different
// lengths do not match.
bool IsWithin(const InkAmounts& inks, const InkRanges& ranges) {
  return std::ranges::equal(inks, ranges, [](double amount, const InkRange& range) {
    return Holds(range, {amount, amount});
  });
}
