/*
 * Makes the rules that a build has to keep while it is searched for. A rule is a closure that
 * looks at the amounts of a build and returns nothing when they are in order, else the ways on,
 * each of which narrows one ink to a range, some at a price. Either the options or the lists of
 * rules count, by `rulesMode`, and percentages become amounts from 0 to 1. The closures hold
 * copies, so they may outlive the arguments they were made from.
 */
#include "strategy/stabilizer/stabilizing_rules.h"

#include <algorithm>
#include <cmath>

using TQor::InkSetInk;
using Way = BuildSearch::Way;
using Rule = BuildSearch::Rule;
using Ways = std::optional<std::vector<Way>>;

namespace {

constexpr InkRange kNoInk{0, 0}, kSolid{1, 1};

// A limit, as precise as amounts are: an ink that lies at it keeps it.
double ToLimit(double percentage) { return std::round(percentage * 1e4) / 1e6; }

// Amounts that an ink does not print, without the limits, and what they become.
struct Gap {
  int ink;
  double from, to, end;

  bool Holds(const InkAmounts& inks) const { return inks[ink] > from && inks[ink] < to; }
};

// 2 percent gives the gap from 0 to 0.02, which ends at 0. The cap of 1 keeps a solid ink out of
// it, even at 100 percent or more.
Gap TooSmall(int ink, double percentage) { return {ink, 0, std::min(ToLimit(percentage), 1.), 0}; }
// 98 percent gives the gap from 0.98 to 1. Without the floor of 0, a negative percentage would
// make inks solid that do not print at all.
Gap NearlySolid(int ink, double percentage) { return {ink, std::max(ToLimit(percentage), 0.), 1, 1}; }

// What the given build has within a gap goes, or becomes solid, one ink after the other: the next one may
// have left its gap by then. Inks that only get there later may also stop at the limit; one that the
// given build does without has to be worth it.
Rule LeaveOut(const std::vector<Gap>& gaps, const InkAmounts& given) {
  return [=](const InkAmounts& inks, const InkRanges&) -> Ways {
    std::vector<Way> ways;
    for (const Gap& gap : gaps)
      if (gap.Holds(inks) && gap.Holds(given)) ways.push_back({gap.ink, {gap.end, gap.end}});
    if (!ways.empty()) return ways;
    // Reached only when no ink is in a gap both here and in the given build. The first gap counts,
    // so where two overlap, the order in which they were added decides.
    const auto gap = std::ranges::find_if(gaps, [&](const Gap& next) { return next.Holds(inks); });
    if (gap == gaps.end()) return std::nullopt;
    // With a limit of 0.02, an ink at 0.01 that the given build lacks may go to 0 for nothing, or
    // print from 0.02 on for 0.5.
    const double price = gap->from == 0 && given[gap->ink] == 0 ? kWorthAnInk : 0;
    return {{{gap->ink, {0, gap->from}}, {gap->ink, {gap->to, 1}, price}}};
  };
}

// Not both of them between these two. One of them can always be left out.
Rule KeepApart(int first, int second, double from, double to) {
  return [=](const InkAmounts& inks, const InkRanges&) -> Ways {
    // The floor of 0 keeps an ink that does not print from counting, even where `from` is
    // negative.
    const auto isBetween = [&](int ink) { return inks[ink] > std::max(from, 0.) && inks[ink] < to; };
    if (!isBetween(first) || !isBetween(second)) return std::nullopt;
    std::vector<Way> ways;
    for (const int ink : {first, second}) {
      ways.push_back({ink, {0, std::max(from, 0.)}});
      if (to <= 1) ways.push_back({ink, {to, 1}});
    }
    return ways;
  };
}

std::vector<Gap> GapsOfOptions(const TStabilizePar& par, const std::vector<InkSetInk>& inks) {
  const auto isForAll = [](const TStabilizePar::Option& option) {
    return option.isOn && option.kind == TQor::StabilizeOption::AllInks;
  };
  // By the options a limit of two inks makes neither an AtMostInks rule nor gaps for small
  // amounts; the gaps for nearly solid inks stay.
  const bool isForTwoInks = par.maxNrInks.isOn && par.maxNrInks.count == 2;
  std::vector<Gap> gaps;
  for (int ink = 0; ink < std::ssize(inks); ++ink) {
    if (isForAll(par.forceSolid)) gaps.push_back(NearlySolid(ink, par.forceSolid.percentage));
    const auto& drop = inks[ink] == InkSetInk::Black ? par.dropBlack : par.dropMin;
    if (isForAll(drop) && !isForTwoInks) gaps.push_back(TooSmall(ink, drop.percentage));
  }
  return gaps;
}

std::vector<Gap> GapsOfRules(const TStabilizePar& par, const std::vector<InkSetInk>& inks) {
  std::vector<Gap> gaps;
  for (int ink = 0; ink < std::ssize(inks); ++ink) {
    // Null for an ink without a standard name, even when there is a rule for all inks, so it gets
    // no gap.
    const TQor::DropForceRule* const rule = par.GetDropForceRule(inks[ink]);
    if (rule && rule->ApplyDrop) gaps.push_back(TooSmall(ink, rule->DropPercentage));
    if (rule && rule->ApplyForceSolid) gaps.push_back(NearlySolid(ink, rule->ForceSolidPercentage));
  }
  return gaps;
}

void AddOptionsForPairs(const TStabilizePar& par, const std::vector<InkSetInk>& inks,
                        std::vector<Rule>& rules) {
  const auto black = std::ranges::find(inks, InkSetInk::Black);
  if (par.blueBlack.isAllowed || black == inks.end()) return;
  for (int ink = 0; ink < std::ssize(inks); ++ink)
    if (inks[ink] == InkSetInk::Blue || inks[ink] == InkSetInk::Violet)
      rules.push_back(KeepApart(ink, static_cast<int>(black - inks.begin()), ToLimit(par.blueBlack.min),
                                ToLimit(par.blueBlack.max)));
}

void AddRulesForPairs(const TStabilizePar& par, const std::vector<InkSetInk>& inks,
                      std::vector<Rule>& rules) {
  // A range from 2 to 98 becomes 0.0199 to 0.9801, so that 0.02 and 0.98 lie inside the open ends
  // of KeepApart. One up to 100 ends at 1.0001: then solid inks clash too, and the only way is
  // down.
  constexpr double kBeyond = 0.01;  // the ends of the range belong to it
  for (const TQor::AvoidCombinationRule& rule : par.avoidCombinationRules) {
    const auto first = std::ranges::find(inks, rule.FirstInk),
               second = std::ranges::find(inks, rule.SecondInk);
    if (!rule.ApplyRange || first == second || first == inks.end() || second == inks.end()) continue;
    rules.push_back(KeepApart(static_cast<int>(first - inks.begin()), static_cast<int>(second - inks.begin()),
                              ToLimit(rule.DropPercentage - kBeyond),
                              ToLimit(rule.ForceSolidPercentage + kBeyond)));
  }
}

}  // namespace

std::vector<Rule> MakeRulesForCombinations(const TStabilizePar& par, const std::vector<InkSetInk>& inks) {
  std::vector<Rule> rules;
  const bool isByOptions = par.rulesMode == TStabilizePar::RulesMode::ClassicOrlend;
  if (par.maxNrInks.isOn && (par.maxNrInks.count > 2 || !isByOptions))
    rules.push_back(AtMostInks(par.maxNrInks.count));
  if (isByOptions)
    AddOptionsForPairs(par, inks, rules);
  else
    AddRulesForPairs(par, inks, rules);
  return rules;
}

Rule LimitSingleInks(const TStabilizePar& par, const std::vector<InkSetInk>& inks, const InkAmounts& given) {
  const bool isByOptions = par.rulesMode == TStabilizePar::RulesMode::ClassicOrlend;
  return LeaveOut(isByOptions ? GapsOfOptions(par, inks) : GapsOfRules(par, inks), given);
}

Rule OnlyInksOf(const InkAmounts& given) {
  return [=](const InkAmounts& inks, const InkRanges&) -> Ways {
    // Names one ink at a time; a further one shows when the rule is asked again.
    for (int ink = 0; ink < std::ssize(inks); ++ink)
      if (inks[ink] > 0 && given[ink] == 0) return {{{ink, kNoInk}}};
    return std::nullopt;
  };
}

bool Keeps(const InkAmounts& inks, const std::vector<Rule>& rules) {
  const InkRanges any(inks.size());
  return std::ranges::none_of(rules, [&](const Rule& rule) { return rule(inks, any).has_value(); });
}

int CountUsedInks(const InkAmounts& inks) {
  return static_cast<int>(std::ranges::count_if(inks, [](double amount) { return amount > 0; }));
}

int CountSolidInks(const InkAmounts& inks) { return static_cast<int>(std::ranges::count(inks, 1.)); }

// Each way takes out one ink, so five inks with a count of 3 need two rounds. `kept` still counts
// as used. An empty list of ways would mean a broken rule without a way out, not a kept one.
Rule AtMostInks(int count, int kept) {
  return [=](const InkAmounts& inks, const InkRanges&) -> Ways {
    if (CountUsedInks(inks) <= count) return std::nullopt;
    std::vector<Way> ways;
    for (int ink = 0; ink < std::ssize(inks); ++ink)
      if (inks[ink] > 0 && ink != kept) ways.push_back({ink, kNoInk});
    return ways;
  };
}

Rule AtLeastSolidInks(int count) {
  return [=](const InkAmounts& inks, const InkRanges&) -> Ways {
    if (CountSolidInks(inks) >= count) return std::nullopt;
    std::vector<Way> ways;
    for (int ink = 0; ink < std::ssize(inks); ++ink)
      if (inks[ink] < 1) ways.push_back({ink, kSolid});
    return ways;
  };
}

Rule PayForTraces() {
  constexpr double kTrace = 0.01;
  return [=](const InkAmounts& inks, const InkRanges& ranges) -> Ways {
    for (int ink = 0; ink < std::ssize(inks); ++ink) {
      // The last way below narrows the ink to at most 0.01, which tells here that its price is
      // paid. Without this the rule would object to the same trace again.
      const bool isPaid = ranges[ink].most <= kTrace;
      if (inks[ink] > 0 && inks[ink] < kTrace && !isPaid)
        return {{{ink, kNoInk}, {ink, {kTrace, 1}}, {ink, {0, kTrace}, kWorthAnInk}}};
    }
    return std::nullopt;
  };
}
