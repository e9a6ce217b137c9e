/*
 * Compares the settings of a stabilisation, gives them the start values of a kind of strategy, and
 * finds or suggests rules for inks. The comparisons ignore what is switched off, yet IsDefault
 * looks at it, so two settings can be equal while only one of them is the default. A rule for a
 * single ink goes before one for all inks, and both may stand in a valid list.
 */
#include "strategy/stabilizer/tstabilizepar.h"

#include <algorithm>

#include "inkset/inksettable.h"

using TQor::AvoidCombinationRule;
using TQor::ColTransfType;
using TQor::DropForceRule;
using TQor::InkSetInk;
using TQor::StabilizeOption;

namespace {

// What new rules leave of an ink.
constexpr double kLeast = 2, kMost = 98;

bool IsFor(const DropForceRule& rule, InkSetInk ink) {
  return rule.Target == StabilizeOption::SingleInk && rule.Ink == ink;
}
bool IsForAll(const DropForceRule& rule) { return rule.Target == StabilizeOption::AllInks; }

// A rule for all inks and one for a single ink do not clash, since GetDropForceRule prefers the
// latter.
bool AreForTheSame(const DropForceRule& a, const DropForceRule& b) {
  return IsForAll(a) ? IsForAll(b) : IsFor(a, a.Ink) && IsFor(b, a.Ink);
}
bool AreForTheSame(const AvoidCombinationRule& a, const AvoidCombinationRule& b) { return a.HasInksOf(b); }

template <class Rule>
bool AreAllForOthers(const std::vector<Rule>& rules) {
  // Each rule is held against those before it, so a pair is tested once; an empty list is valid.
  for (auto rule = rules.begin(); rule != rules.end(); ++rule)
    if (std::any_of(rules.begin(), rule, [&](const Rule& r) { return AreForTheSame(r, *rule); }))
      return false;
  return true;
}

}  // namespace

bool AreValid(const std::vector<DropForceRule>& rules) { return AreAllForOthers(rules); }
bool AreValid(const std::vector<AvoidCombinationRule>& rules) { return AreAllForOthers(rules); }

bool TStabilizePar::Option::operator==(const Option& other) const {
  if (!isOn || !other.isOn) return isOn == other.isOn;
  if (kind != other.kind) return false;
  return kind == StabilizeOption::SingleInk ? deltaE == other.deltaE : percentage == other.percentage;
}

bool TStabilizePar::InkLimit::operator==(const InkLimit& other) const {
  if (!isOn || !other.isOn) return isOn == other.isOn;
  return count == other.count && deltaE == other.deltaE;
}

bool TStabilizePar::BlueBlack::operator==(const BlueBlack& other) const {
  if (isAllowed || other.isAllowed) return isAllowed == other.isAllowed;
  return min == other.min && max == other.max;
}

TStabilizePar::TStabilizePar(ColTransfType type) {
  const bool isOrlend = type == ColTransfType::Orlend;
  rulesMode = isOrlend ? RulesMode::ClassicOrlend : RulesMode::Generic;
  // Only the switches differ between the kinds; the three options keep their kind SingleInk and
  // deltaE of 2.
  forceSolid.isOn = dropBlack.isOn = dropMin.isOn = isOrlend;
}

bool TStabilizePar::IsDefault(ColTransfType type) const {
  const auto isUsual = [](const Option& option) {
    return option.kind == StabilizeOption::SingleInk && option.deltaE == 2;
  };
  // Percentages beyond the usual ones and more inks mean the same.
  const bool areOptionsUsual = !maxNrInks.isOn && maxNrInks.count >= 3 && maxNrInks.deltaE <= 0 &&
                               isUsual(forceSolid) && forceSolid.percentage >= 100 &&  //
                               isUsual(dropBlack) && dropBlack.percentage <= 0 &&      //
                               isUsual(dropMin) && dropMin.percentage <= 0;
  const bool isRestUsual = difference == TQor::DifferenceFunction::CIE1976 && totalDeltaE == 2 &&
                           blueBlack.isAllowed && blueBlack.min == 0 && blueBlack.max == 100 &&
                           dropForceRules.empty() && avoidCombinationRules.empty();
  // The three switches count only where the options are followed: with Generic rules, a strategy
  // of another kind can be the default whether they are on or off.
  const bool usesOptions = type == ColTransfType::Orlend || rulesMode == RulesMode::ClassicOrlend;
  return areOptionsUsual && isRestUsual &&
         (!usesOptions || (forceSolid.isOn && dropBlack.isOn && dropMin.isOn));
}

int TStabilizePar::GetMinimumBuild(ColTransfType type) const {
  if (type == ColTransfType::Digital) return 13020;
  if (blueBlack.isAllowed) return 710;
  // A pair forbidden over the whole range from 0 to 100 gives 1200; any other range, such as 10 to
  // 100, gives 1202.
  return blueBlack.min == 0 && blueBlack.max == 100 ? 1200 : 1202;
}

const DropForceRule* TStabilizePar::GetDropForceRule(InkSetInk ink) const {
  if (ink == InkSetInk::None) return nullptr;
  // Two passes, so that the ink's own rule wins wherever it stands in the list. The pointer leads
  // into `dropForceRules` and holds only until that list changes.
  auto found = std::ranges::find_if(dropForceRules, [&](const auto& rule) { return IsFor(rule, ink); });
  if (found == dropForceRules.end()) found = std::ranges::find_if(dropForceRules, IsForAll);
  return found == dropForceRules.end() ? nullptr : &*found;
}

DropForceRule TStabilizePar::SuggestNewDropForceRule(TQor::InkSet inks,
                                                     const std::vector<DropForceRule>& rules) const {
  DropForceRule suggested{
      .ApplyDrop = true, .DropPercentage = kLeast, .ApplyForceSolid = true, .ForceSolidPercentage = kMost};
  const auto& present = rules.empty() ? dropForceRules : rules;
  if (present.empty()) return suggested;
  // The first ink without a rule of its own is taken; a rule for all inks does not cover it here.
  // When each ink has one, the target stays as it began.
  for (const InkSetInk ink : GetInkSetInksInInkSet(inks)) {
    if (std::ranges::any_of(present, [&](const auto& rule) { return IsFor(rule, ink); })) continue;
    suggested.Target = StabilizeOption::SingleInk;
    suggested.Ink = ink;
    break;
  }
  return suggested;
}

std::optional<AvoidCombinationRule> TStabilizePar::SuggestNewAvoidCombinationRule(
    TQor::InkSet inks, const std::vector<AvoidCombinationRule>& rules) const {
  const auto& present = rules.empty() ? avoidCombinationRules : rules;
  const std::vector<InkSetInk> all = GetInkSetInksInInkSet(inks);
  // With inks A, B and C the pairs come as A-B, A-C, B-C; if only A-B has a rule, A-C is
  // suggested. Fewer than two inks make no pair.
  for (auto first = all.begin(); first != all.end(); ++first)
    for (auto second = first + 1; second != all.end(); ++second) {
      const AvoidCombinationRule suggested{*first, *second, true, kLeast, kMost};
      if (std::ranges::none_of(present, [&](const auto& rule) { return rule.HasInksOf(suggested); }))
        return suggested;
    }
  return std::nullopt;
}
