/*
 * Checks the parameters of stabilization on their own, without converting anything. The first
 * tests change a par and ask whether it still equals its original, counts as the default of its
 * type, or needs another build to read it. The middle ones work on lists of rules, mostly through
 * the TQor_StabilizePar functions on one shared par, so a later call can depend on rules set by an
 * earlier one. The last ones write a par to a topic and read topics with missing or odd items.
 */
#include "strategy/stabilizer/tstabilizepar.h"

#include <gtest/gtest.h>

#include <functional>

#include "platform/text/topic_text.h"

namespace {

using enum TQor::InkSetInk;
using TQor::AvoidCombinationRule;
using TQor::ColTransfType;
using TQor::DropForceRule;
using TQor::kAnyInk;
using TQor::StabilizeOption;
using Par = TStabilizePar;
using Change = std::function<void(Par&)>;

constexpr auto kSingle = StabilizeOption::SingleInk, kAll = StabilizeOption::AllInks;

TEST(Stabilization, EqualsWhatDoesTheSame) {
  const Change nothing = [](Par&) {};
  const DropForceRule cyan{kSingle, Cyan}, black{kSingle, Black};
  struct {
    const char* what;
    // The first function brings both sides into the state in which the second matters or doesn't:
    // dropMin.deltaE counts for single inks once the option is on, but not for all inks, where the
    // percentage still does.
    Change before, change;
    bool equal;
  } cases[] = {
      {"tolerance", nothing, [](Par& p) { p.totalDeltaE = 2.5; }, false},
      {"of an option that is off", nothing, [](Par& p) { p.dropMin.deltaE = 3; }, true},
      {"of single inks", [](Par& p) { p.dropMin.isOn = true; }, [](Par& p) { p.dropMin.deltaE = 3; }, false},
      {"of all inks",
       [](Par& p) {
         p.dropMin = {true, kAll};
       },
       [](Par& p) { p.dropMin.deltaE = 3; }, true},
      {"amount",
       [](Par& p) {
         p.dropMin = {true, kAll};
       },
       [](Par& p) { p.dropMin.percentage = 3; }, false},
      {"unused limit", nothing, [](Par& p) { p.maxNrInks.count = 3; }, true},
      {"limit", [](Par& p) { p.maxNrInks.isOn = true; }, [](Par& p) { p.maxNrInks.count = 3; }, false},
      {"unused range", nothing, [](Par& p) { p.blueBlack.min = 5; }, true},
      {"range", [](Par& p) { p.blueBlack.isAllowed = false; }, [](Par& p) { p.blueBlack.min = 5; }, false},
      {"mode", nothing, [](Par& p) { p.rulesMode = Par::RulesMode::ClassicOrlend; }, false},
      {"order of rules",
       [&](Par& p) {
         // The order of these rules counts. That of the two inks in a pair doesn't, so Cyan with
         // Black equals Black with Cyan in the next case.
         p.dropForceRules = {cyan, black};
       },
       [&](Par& p) {
         p.dropForceRules = {black, cyan};
       },
       false},
      {"order of inks",
       [](Par& p) {
         p.avoidCombinationRules = {{Cyan, Black}};
       },
       [](Par& p) {
         p.avoidCombinationRules = {{Black, Cyan}};
       },
       true},
  };
  for (const auto& [what, before, change, equal] : cases) {
    Par first(ColTransfType::Classic);
    before(first);
    Par second = first;
    EXPECT_EQ(first, second) << what;
    change(second);
    EXPECT_EQ(first == second, equal) << what;
    EXPECT_EQ(second == first, equal) << what;
  }
}

TEST(Stabilization, KnowsWhatAStrategyBeginsWith) {
  for (const auto type : {ColTransfType::Classic, ColTransfType::Orlend, ColTransfType::Digital})
    EXPECT_TRUE(Par(type).IsDefault(type));
  // Classic makes no use of these three in its own rules mode, so turning them on leaves a
  // default. Changing only the mode to ClassicOrlend doesn't, as the options count there.
  const Change options = [](Par& p) { p.forceSolid.isOn = p.dropBlack.isOn = p.dropMin.isOn = true; };
  struct {
    const char* what;
    ColTransfType type;
    // The change need not keep the fields to keep the default: forceSolid.percentage may be 150
    // but not 99.9, and a Proof par may have a count of 3 inks but not of 2.
    Change change;
    bool isDefault;
  } cases[] = {
      {"options without use", ColTransfType::Classic, options, true},
      {"without an option", ColTransfType::Orlend, [](Par& p) { p.dropMin.isOn = false; }, false},
      {"by options", ColTransfType::Classic, [](Par& p) { p.rulesMode = Par::RulesMode::ClassicOrlend; },
       false},
      {"by all options", ColTransfType::Classic, [](Par& p) { p = Par(ColTransfType::Orlend); }, true},
      {"3 inks", ColTransfType::Proof, [](Par& p) { p.maxNrInks.count = 3; }, true},
      {"2 inks", ColTransfType::Proof, [](Par& p) { p.maxNrInks.count = 2; }, false},
      {"150 %", ColTransfType::Orlend, [](Par& p) { p.forceSolid.percentage = 150; }, true},
      {"99.9 %", ColTransfType::Orlend, [](Par& p) { p.forceSolid.percentage = 99.9; }, false},
      {"for all inks", ColTransfType::Classic, [](Par& p) { p.dropBlack.kind = kAll; }, false},
      {"range", ColTransfType::Classic, [](Par& p) { p.blueBlack.max = 99; }, false},
      {"rules", ColTransfType::Classic, [](Par& p) { p.avoidCombinationRules.resize(1); }, false},
  };
  for (const auto& [what, type, change, isDefault] : cases) {
    Par par(type);
    change(par);
    EXPECT_EQ(par.IsDefault(type), isDefault) << what;
  }
}

TEST(Stabilization, TellsWhichBuildReadsIt) {
  struct {
    ColTransfType type;
    // Holds isAllowed, min and max. For Classic, {true, 5, 100} gives 710, while a forbidden one
    // gives 1200 with the full range of 0 to 100 and 1202 with the other ranges here. Digital
    // gives 13020.
    Par::BlueBlack blueBlack;
    int build;
  } cases[] = {{ColTransfType::Digital, {false, 5, 100}, 13020},
               {ColTransfType::Classic, {true, 5, 100}, 710},
               {ColTransfType::Classic, {false, 0, 100}, 1200},
               {ColTransfType::Classic, {false, 0, 99}, 1202},
               {ColTransfType::Classic, {false, 5, 100}, 1202}};
  for (const auto& [type, blueBlack, build] : cases) {
    Par par(type);
    par.blueBlack = blueBlack;
    EXPECT_EQ(par.GetMinimumBuild(type), build);
  }
}

TEST(StabilizationRules, AreRefusedWhenTwoAreForTheSame) {
  const auto par = TQor_StabilizeParNew(ColTransfType::Classic);
  // Neither of the two kinds used elsewhere. Two equal rules with it are accepted, so they aren't
  // checked against each other as those for all inks or a single ink are.
  constexpr auto kOther = StabilizeOption{7};
  // Two rules for all inks clash even when one names an ink, and two for Cyan clash although
  // another stands between them. The refusal is -1 here, but 1 for pairs.
  struct {
    std::vector<DropForceRule> rules;
    int answer;
  } ofInks[] = {{{{kAll}, {kAll, Cyan}}, -1},
                {{{kSingle, Cyan}, {kAll, Cyan}, {kSingle, Cyan}}, -1},
                {{{kOther, Cyan}, {kSingle, Cyan}, {kAll}, {kSingle, Black}, {kOther, Cyan}}, 0}};
  for (const auto& [rules, answer] : ofInks) {
    EXPECT_EQ(TQor_StabilizeParValidateDropForceRules(par, rules), answer);
    EXPECT_EQ(TQor_StabilizeParSetDropForceRules(par, rules), answer);
  }
  struct {
    std::vector<AvoidCombinationRule> rules;
    int answer;
  } ofPairs[] = {{{{Cyan, Magenta}, {Magenta, Cyan}}, 1}, {{{Cyan, Cyan}, {Cyan, Magenta}}, 0}};
  for (const auto& [rules, answer] : ofPairs) {
    EXPECT_EQ(TQor_StabilizeParValidateAvoidCombinationRules(par, rules), answer);
    EXPECT_EQ(TQor_StabilizeParSetAvoidCombinationRules(par, rules), answer);
  }

  std::vector<DropForceRule> rules;
  std::vector<AvoidCombinationRule> pairs;
  EXPECT_EQ(TQor_StabilizeParGetDropForceRules(par, rules), 0);
  EXPECT_EQ(TQor_StabilizeParGetAvoidCombinationRules(par, pairs), 0);
  EXPECT_EQ(rules, ofInks[2].rules);
  EXPECT_EQ(pairs, ofPairs[1].rules);
}

TEST(StabilizationRules, ForOneInkComeBeforeThatForAll) {
  Par par;
  EXPECT_FALSE(par.GetDropForceRule(Black));
  par.dropForceRules = {{kAll}, {kSingle, Black}};
  // The pointer leads into the par's own list, so changing the list can make it invalid. The rule
  // for Black wins although the one for all comes first.
  EXPECT_EQ(par.GetDropForceRule(Black), &par.dropForceRules[1]);
  EXPECT_EQ(par.GetDropForceRule(Cyan), &par.dropForceRules[0]);
  EXPECT_FALSE(par.GetDropForceRule(None));
}

TEST(StabilizationRules, AreSuggestedForWhatHasNone) {
  const auto par = TQor_StabilizeParNew(ColTransfType::Classic);
  // Without rules the suggestion is one for all inks. Otherwise it is the first ink of the set
  // that has none, and all inks again when the four have theirs.
  struct {
    std::vector<DropForceRule> rules;
    StabilizeOption target;
    TQor::InkSetInk ink;
  } ofInks[] = {{{}, kAll, kAnyInk},
                {{{kAll}}, kSingle, Cyan},
                {{{kSingle, Cyan}}, kSingle, Magenta},
                {{{kSingle, Yellow}, {kSingle, Cyan}, {kSingle, Magenta}, {kSingle, Black}}, kAll, kAnyInk}};
  for (const auto& [rules, target, ink] : ofInks) {
    DropForceRule rule;
    EXPECT_EQ(TQor_StabilizeParSuggestNewDropForceRule(par, TQor::InkSet::CMYK, rule, rules), 0);
    EXPECT_EQ(rule, (DropForceRule{target, ink, true, 2, true, 98}));
  }

  const auto suggest = [&](TQor::InkSet inks, const std::vector<AvoidCombinationRule>& rules) {
    // Starts with a pair that no case expects, so a rule left untouched shows. When no pair is
    // left, the answer is 1 and the rule is a default one.
    AvoidCombinationRule rule{Red, Red};
    const int answer = TQor_StabilizeParSuggestNewAvoidCombinationRule(par, inks, rule, rules);
    EXPECT_EQ(answer, rule == AvoidCombinationRule() ? 1 : 0);
    return std::pair(rule.FirstInk, rule.SecondInk);
  };
  EXPECT_EQ(suggest(TQor::InkSet::CMY, {}), std::pair(Cyan, Magenta));
  EXPECT_EQ(suggest(TQor::InkSet::CMY, {{Magenta, Cyan}}), std::pair(Cyan, Yellow));
  EXPECT_EQ(suggest(TQor::InkSet::CMY, {{Cyan, Magenta}, {Yellow, Cyan}, {Yellow, Magenta}}),
            std::pair(kAnyInk, kAnyInk));
  EXPECT_EQ(suggest(TQor::InkSet::MonoChrome, {}), std::pair(kAnyInk, kAnyInk));
  // Without rules those of the set count.
  ASSERT_EQ(TQor_StabilizeParSetAvoidCombinationRules(par, {{Cyan, Magenta}}), 0);
  // The earlier calls with an empty list count on a par without pairs, so the setting above has to
  // stay behind them.
  EXPECT_EQ(suggest(TQor::InkSet::CMY, {}), std::pair(Cyan, Yellow));
}

constexpr const char* kTopic = "Stabilize Color Builds Settings";

TEST(StabilizationFiles, GiveBackWhatWasWritten) {
  Par par(ColTransfType::Classic);
  par.difference = TQor::DifferenceFunction::CIE2000;
  // Has no more than the three decimals of the file and is exact in binary, so it comes back
  // equal.
  par.totalDeltaE = 1.125;
  par.maxNrInks = {true, 3, 0.5};
  par.forceSolid = {true, kAll, 1, 97.5};
  par.dropBlack = {true, kSingle, 3, 4};
  par.dropMin = {true, kAll, 5, 6};
  par.blueBlack = {false, 7, 98};
  par.dropForceRules = {{kAll, kAnyInk, true, 2, false, 99}, {kSingle, Violet, false, 3, true, 98}};
  par.avoidCombinationRules = {{Cyan, Orange, true, 10, 90}};
  TopicText file;
  RdbTopic& topic = file.Add(kTopic);
  par.WriteRdb(topic);
  // Reads with another type than the par was made with, so an item missing from the file would get
  // the default of Orlend and could make the two differ.
  EXPECT_EQ(Par::ReadRdb(file, kTopic, ColTransfType::Orlend), par);

  // As other builds read it.
  const struct {
    // The texts are part of the format: kAll is 1 for an option but AllInks for a rule, and
    // kAnyInk is NrInks.
    const char *item, *value;
  } items[] = {{"Total DeltaE", "1.125"},
               {"Force Solid Option", "1"},
               {"Drop Black Percentage", "4.000"},
               {"Allow Blue Black Max Percentage", "98.000"},
               {"StabilizeRulesMode", "Generic"},
               {"NumDropForceRules", "2"},
               {"DropForceRule0_Target", "AllInks"},
               {"DropForceRule0_Ink", "NrInks"},
               {"DropForceRule1_ApplyForceSolid", "1"},
               {"AvoidCombinationRule0_SecondInk", "Orange"}};
  for (const auto& [item, value] : items) {
    const std::string* const written = topic.Find(item);
    ASSERT_TRUE(written) << item;
    EXPECT_EQ(*written, value) << item;
  }
}

TEST(StabilizationFiles, MayLackItemsOrHoldOthers) {
  const auto read = [](const std::string& items, ColTransfType type = ColTransfType::Classic) {
    return Par::ReadRdb(TopicText::Parse(std::string("[") + kTopic + "]\n" + items), kTopic, type);
  };
  for (const auto type : {ColTransfType::Classic, ColTransfType::Orlend})
    EXPECT_EQ(read("", type), Par(type));
  // Case matters: generic isn't taken for Generic, and the mode becomes ClassicOrlend.
  EXPECT_EQ(read("StabilizeRulesMode=generic\n").rulesMode, Par::RulesMode::ClassicOrlend);
  EXPECT_EQ(read("Total DeltaE=much\n").totalDeltaE, 0);
  EXPECT_EQ(read("NumDropForceRules=2\n").dropForceRules, std::vector<DropForceRule>(2));
  // Unknown words don't drop the rule: the target falls back to all inks and the ink to None.
  const auto odd = read("NumDropForceRules=1\nDropForceRule0_Target=singleink\nDropForceRule0_Ink=Purple\n");
  EXPECT_EQ(odd.dropForceRules, (std::vector<DropForceRule>{{kAll, None}}));
  EXPECT_TRUE(read("NumAvoidCombinationRules=-3\n").avoidCombinationRules.empty());
  // No file of this size holds so many.
  EXPECT_LT(read("NumAvoidCombinationRules=2000000000\n").avoidCombinationRules.size(), 10'000u);
}

}  // namespace
