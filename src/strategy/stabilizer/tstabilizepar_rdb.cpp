/*
 * Stores the settings as named items of a topic and reads them back. VisitOptions and VisitRule
 * name the fields once and serve both ways: WriteRdb turns each value to text with ToText, and
 * ReadRdb fills it through FromText. The overload for a field's type picks its form in the file,
 * so a new type needs one of each. A missing item keeps its start value, while one that cannot be
 * read becomes what its FromText falls back to.
 */
#include <algorithm>
#include <array>

#include "platform/text/numbers.h"
#include "platform/text/topic_text.h"
#include "strategy/stabilizer/tstabilizepar.h"

using TQor::AvoidCombinationRule;
using TQor::DropForceRule;
using TQor::InkSetInk;
using TQor::StabilizeOption;
using RulesMode = TStabilizePar::RulesMode;

namespace {

// From the code -1 on.
constexpr std::array<std::string_view, 11> kInkNames{"Unknown", "Cyan",  "Magenta", "Yellow", "Black", "Red",
                                                     "Orange",  "Green", "Blue",    "Violet", "NrInks"};

// An enumeration whose number is stored, not its name.
template <class Enumeration>
struct AsNumber {
  // The reference lets a temporary wrapper write through to the field. For a constant field the
  // type is deduced as constant too, so the same visitor serves for writing the file.
  explicit AsNumber(Enumeration& wanted) : value(wanted) {}
  Enumeration& value;
};

std::string ToText(int value) { return std::to_string(value); }
std::string ToText(bool value) { return value ? "1" : "0"; }
std::string ToText(double value) { return FormatAtLeast(value, 3, 5); }
std::string ToText(RulesMode mode) { return mode == RulesMode::Generic ? "Generic" : "ClassicOrlend"; }
std::string ToText(StabilizeOption target) {
  return target == StabilizeOption::SingleInk ? "SingleInk" : "AllInks";
}
std::string ToText(InkSetInk ink) {
  // Code -1 has place 0, and black, code 3, has place 4. A code below -1 wraps to a huge place and
  // becomes "Unknown", like one beyond the table.
  const std::size_t place = static_cast<int>(ink) + 1;
  return std::string(kInkNames[place < kInkNames.size() ? place : 0]);
}
template <class Enumeration>
std::string ToText(AsNumber<Enumeration> number) {
  return ToText(static_cast<int>(number.value));
}

void FromText(std::string_view text, int& value) { value = ScanNumber<int>(text).value_or(0); }
// Any number but 0 is true; a text that is no number is false.
void FromText(std::string_view text, bool& value) { value = ScanNumber<int>(text).value_or(0) != 0; }
void FromText(std::string_view text, double& value) { value = ScanNumber<double>(text).value_or(0); }
// Anything but the exact word "Generic" means the options.
void FromText(std::string_view text, RulesMode& mode) {
  mode = text == "Generic" ? RulesMode::Generic : RulesMode::ClassicOrlend;
}
void FromText(std::string_view text, StabilizeOption& target) {
  target = text == "SingleInk" ? StabilizeOption::SingleInk : StabilizeOption::AllInks;
}
void FromText(std::string_view text, InkSetInk& ink) {
  const auto found = std::ranges::find(kInkNames, text);
  // A name that is not in the table becomes None; for the others the place less one is the code,
  // so "Black" gives 3.
  ink = found == kInkNames.end() ? InkSetInk::None : InkSetInk(found - kInkNames.begin() - 1);
}
template <class Enumeration>
void FromText(std::string_view text, AsNumber<Enumeration> number) {
  // Any number is taken over, even one that no enumerator has; a text without a number gives 0.
  number.value = Enumeration{ScanNumber<int>(text).value_or(0)};
}

// Each item with its value, in the order of the file. Reading and writing both go through these.
template <class Par, class Visit>
void VisitOptions(Par& par, Visit&& visit) {
  // The names are the format of the file: a renamed item would be missing in older files and keep
  // its start value.
  visit("Difference Function", AsNumber(par.difference));
  visit("Total DeltaE", par.totalDeltaE);
  visit("Use Maximum Number of Inks", par.maxNrInks.isOn);
  visit("Maximum Number of Inks", par.maxNrInks.count);
  visit("Maximum Number of Inks DeltaE", par.maxNrInks.deltaE);
  const auto visitOption = [&](const std::string& name, auto& option) {
    visit(name, option.isOn);
    visit(name + " Option", AsNumber(option.kind));
    visit(name + " DeltaE", option.deltaE);
    visit(name + " Percentage", option.percentage);
  };
  visitOption("Force Solid", par.forceSolid);
  visitOption("Drop Black", par.dropBlack);
  visitOption("Drop Min", par.dropMin);
  visit("Allow Blue Black Combinations", par.blueBlack.isAllowed);
  visit("Allow Blue Black Min Percentage", par.blueBlack.min);
  visit("Allow Blue Black Max Percentage", par.blueBlack.max);
  visit("StabilizeRulesMode", par.rulesMode);
}

template <class Rule, class Visit>
requires std::same_as<std::remove_const_t<Rule>, DropForceRule>
void VisitRule(Rule& rule, Visit&& visit) {
  visit("Target", rule.Target);
  visit("Ink", rule.Ink);
  visit("ApplyDrop", rule.ApplyDrop);
  visit("DropPercentage", rule.DropPercentage);
  visit("ApplyForceSolid", rule.ApplyForceSolid);
  visit("ForceSolidPercentage", rule.ForceSolidPercentage);
}

template <class Rule, class Visit>
requires std::same_as<std::remove_const_t<Rule>, AvoidCombinationRule>
void VisitRule(Rule& rule, Visit&& visit) {
  visit("FirstInk", rule.FirstInk);
  visit("SecondInk", rule.SecondInk);
  visit("ApplyRange", rule.ApplyRange);
  visit("DropPercentage", rule.DropPercentage);
  visit("ForceSolidPercentage", rule.ForceSolidPercentage);
}

// "Num" + kind + "s" tells how many rules follow.
constexpr std::string_view kDropForceRule = "DropForceRule", kAvoidCombinationRule = "AvoidCombinationRule";

std::string CountItem(std::string_view kind) { return "Num" + std::string(kind) + "s"; }
// Numbers start at 0: the ink of the second rule is "DropForceRule1_Ink".
std::string RuleItem(std::string_view kind, std::size_t number, std::string_view field) {
  return std::string(kind) + std::to_string(number) + "_" + std::string(field);
}

}  // namespace

void TStabilizePar::WriteRdb(RdbTopic& topic) const {
  const auto write = [&](std::string_view item, const auto& value) {
    topic.Set(item, ToText(value), NameCase::exact);
  };
  const auto writeRules = [&](std::string_view kind, const auto& rules) {
    // Cast to int since ToText has no overload for a size, and the call would be ambiguous.
    write(CountItem(kind), static_cast<int>(rules.size()));
    for (std::size_t i = 0; i < rules.size(); ++i)
      VisitRule(rules[i],
                [&](std::string_view field, const auto& value) { write(RuleItem(kind, i, field), value); });
  };
  VisitOptions(*this, write);
  writeRules(kDropForceRule, dropForceRules);
  writeRules(kAvoidCombinationRule, avoidCombinationRules);
}

TStabilizePar TStabilizePar::ReadRdb(const TopicText& text, std::string_view topic,
                                     TQor::ColTransfType type) {
  constexpr int kMostRules = 1000;  // a damaged file may tell any number
  TStabilizePar par(type);
  const auto read = [&](std::string_view item, auto&& value) {
    // `auto&&` takes the fields as well as a temporary AsNumber. Only an item that is found
    // changes its value.
    if (std::string stored; str_search_rdb(text, topic, item, stored)) FromText(stored, value);
  };
  const auto readRules = [&](std::string_view kind, auto& rules) {
    int count = 0;
    read(CountItem(kind), count);
    // A count of -5 gives no rules and one of 5000 gives 1000. The list needs its length before
    // the fields are read, as VisitRule fills the rules in place.
    rules.resize(std::clamp(count, 0, kMostRules));
    for (std::size_t i = 0; i < rules.size(); ++i)
      VisitRule(rules[i],
                [&](std::string_view field, auto& value) { read(RuleItem(kind, i, field), value); });
  };
  VisitOptions(par, read);
  readRules(kDropForceRule, par.dropForceRules);
  readRules(kAvoidCombinationRule, par.avoidCombinationRules);
  return par;
}
