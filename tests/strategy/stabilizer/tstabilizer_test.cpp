/*
 * Runs TStabilizer on presses of four and seven inks and checks the builds it generates, refines
 * and stabilizes. Amounts are written in percent, turned into device values for the calls, and
 * turned back into rounded percent for most checks. The target colour is usually a tint of a spot
 * ink or what a given build prints. Results are held against expected amounts, against Broken,
 * which works out the limits of a parameter set on its own, or against a search through a grid of
 * builds. The tests share one opened library.
 */
#include "strategy/stabilizer/tstabilizer.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cmath>
#include <numeric>

#include "ink/database/tinkdatabase.h"
#include "ink/tprocink.h"
#include "library/tlibrary.h"
#include "process/filter_press.h"
#include "process/tprocfac.h"
#include "support/sample_library.h"

namespace {

using enum TQor::InkSetInk;
using TQor::ColTransfType;
using Par = TStabilizePar;
using Lab = std::array<double, 3>;
using Percents = std::vector<double>;

constexpr auto kSingle = TQor::StabilizeOption::SingleInk, kAll = TQor::StabilizeOption::AllInks;

// Cyan, magenta, yellow and black come first in both.
struct Press {
  const char* name;
  // The order is that of the device channels: the position of an ink here is its index in every
  // build for this press.
  std::vector<TQor::InkSetInk> inks;
};
const Press kFourInks{"ISOCoated_v2_eci.icc", {Cyan, Magenta, Yellow, Black}};
const Press kSevenInks{"Seven inks.icc", {Cyan, Magenta, Yellow, Black, Orange, Green, Violet}};

// Device values run against the amount of ink: 0 % is 1, 25 % is 0.75 and a solid is 0.
std::vector<double> ToDevice(const Percents& percents) {
  std::vector<double> device;
  for (const double percent : percents) device.push_back(1 - percent / 100);
  return device;
}

Percents ToPercents(const std::vector<double>& device) {
  Percents percents;
  for (const double value : device) percents.push_back(std::round(1e6 * (1 - value)) / 1e4);
  return percents;
}

// The library returns the square of the difference. The root brings it to the scale of tolerances
// such as totalDeltaE.
double Difference(const Lab& a, const Lab& b, TQor::DifferenceFunction function = {}) {
  return std::sqrt(TLabSpace::CalcSquareDeltaEConvertedStatic(a, b, function));
}

int CountUsed(const Percents& inks) {
  return static_cast<int>(std::ranges::count_if(inks, [](double percent) { return percent > 0; }));
}

// What a build breaks of the limits of single inks, of pairs of them, and of their number; empty for nothing.
std::string Broken(const Par& par, const Press& press, const Percents& inks) {
  // The mode decides which half of the parameters counts: the options, or the lists of rules. The
  // limit on the number of inks is read in both.
  const bool isByOptions = par.rulesMode == Par::RulesMode::ClassicOrlend;
  const auto of = [&](TQor::InkSetInk ink) {
    const auto found = std::ranges::find(press.inks, ink);
    // An ink that the press lacks counts as 0 %, so a pair with orange can't be hit on a press of
    // four.
    return found == press.inks.end() ? 0 : inks[found - press.inks.begin()];
  };
  // By options a limit of two is not checked, so three inks pass there. By rules, or with another
  // count, more inks than the limit are a breach.
  if (par.maxNrInks.isOn && !(isByOptions && par.maxNrInks.count == 2) &&
      CountUsed(inks) > par.maxNrInks.count)
    return "too many inks";
  for (std::size_t i = 0; i < inks.size(); ++i) {
    // These defaults mean no limit, as no amount lies below 0 or above 100.
    double least = 0, most = 100;
    if (isByOptions) {
      const auto& drop = press.inks[i] == Black ? par.dropBlack : par.dropMin;
      if (drop.isOn && drop.kind == kAll) least = drop.percentage;
      if (par.forceSolid.isOn && par.forceSolid.kind == kAll) most = par.forceSolid.percentage;
    } else if (const auto* rule = par.GetDropForceRule(press.inks[i])) {
      if (rule->ApplyDrop) least = rule->DropPercentage;
      if (rule->ApplyForceSolid) most = rule->ForceSolidPercentage;
    }
    // No ink, a solid and the limits themselves are fine. With limits of 5 and 95, the amounts 0,
    // 5, 95 and 100 pass, while 4.9 and 95.1 are breaches.
    if (inks[i] > 0 && inks[i] < least) return "a trace of ink " + std::to_string(i);
    if (inks[i] > most && inks[i] < 100) return "nearly solid ink " + std::to_string(i);
  }
  // Both ends are excluded, unlike in the combination rules below. With 5 and 95, violet at 5 %
  // may stand beside black at 30 %.
  const auto isBetween = [](double amount, double low, double high) { return amount > low && amount < high; };
  const auto& [areAllowed, low, high] = par.blueBlack;
  if (isByOptions && !areAllowed && isBetween(of(Violet), low, high) && isBetween(of(Black), low, high))
    return "blue with black";
  if (isByOptions) return {};
  for (const auto& rule : par.avoidCombinationRules) {
    // Both ends belong to the range. The test for more than 0 is needed where a range starts at 0,
    // or an unused ink would count as hit.
    const auto isHit = [&](double amount) {
      return amount > 0 && amount >= rule.DropPercentage && amount <= rule.ForceSolidPercentage;
    };
    if (rule.ApplyRange && isHit(of(rule.FirstInk)) && isHit(of(rule.SecondInk))) return "a combination";
  }
  return {};
}

Par RulesForInks() {
  Par par(ColTransfType::Classic);
  // Black gets narrower limits than the other inks: 8 % of cyan may stay, but 8 % of black has to
  // go.
  par.dropForceRules = {{kAll, TQor::kAnyInk, true, 5, true, 95}, {kSingle, Black, true, 10, true, 90}};
  return par;
}

Par RulesForPairs() {
  Par par = RulesForInks();
  // A pair is hit when both inks lie in the range. Cyan at 9 % beside orange at 50 % passes, while
  // green and yellow clash in whatever amounts they print. On a press of four just magenta with
  // black can be hit.
  par.avoidCombinationRules = {
      {Cyan, Orange, true, 10, 90}, {Magenta, Black, true, 10, 80}, {Green, Yellow, true, 0, 100}};
  return par;
}

Par OptionsForAllInks() {
  Par par(ColTransfType::Orlend);
  // The limits match those of RulesForInks except for black, which counts as nearly solid from 95
  // % here and from 90 % there.
  par.forceSolid = {true, kAll, 2, 95};
  par.dropMin = {true, kAll, 2, 5};
  par.dropBlack = {true, kAll, 2, 10};
  par.blueBlack = {false, 5, 95};
  return par;
}

// What remains are limits of pairs and of the number of inks.
Par WithoutSingleInks(Par par) {
  // Clears the options as well as the rules, so it serves parameters of either mode.
  par.forceSolid = par.dropMin = par.dropBlack = {};
  par.dropForceRules.clear();
  return par;
}

template <class P>
P Limited(P par, int count, double deltaE = 0) {
  // Broken reads the count but not the difference.
  par.maxNrInks = {true, count, deltaE};
  return par;
}

class Stabilizer : public testing::Test {
 protected:
  // Static, so that the library is opened once for the whole fixture. Whatever a test changed in
  // it would be seen by the tests that run later.
  static inline const std::shared_ptr<TQorLibrary> handle = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TLibrary> library = handle->Get();

  std::shared_ptr<TProc> Open(const Press& press) const {
    return library->GetProcFac()->MakeProc(press.name);
  }

  static Lab LabOf(TProc& proc, const std::vector<double>& device) {
    Lab lab;
    // EXPECT rather than ASSERT, because a fatal assertion can't be used in a function that
    // returns a value.
    EXPECT_EQ(proc.ToLab(device, lab, {}), 0);
    return lab;
  }

  // Each ink of the books, and tints of it.
  std::vector<Lab> GetSpotColours() const {
    std::vector<Lab> labs;
    for (const char* book : {"pms1000c", "goec", "ClassicColors"})
      for (const auto& ink : library->GetInkDatabase()->GetInks(book)) {
        // A process of this one ink, with a single channel. Tint 1 becomes device value 0, the
        // solid, and each ink adds four colours to the list.
        TProcInk tints(library, {.inks = {ink}});
        for (const double tint : {1., 0.75, 0.5, 0.25}) labs.push_back(LabOf(tints, {1 - tint}));
      }
    return labs;
  }
};

// Takes each spot colour through matching and stabilizing under eight sets of parameters. What
// comes out must break no limit, use no more inks than the match, report truthfully whether it
// changed, come out the same from a new stabilizer, and be ready within a second.
TEST_F(Stabilizer, KeepsAllRulesForSpotColours) {
  const struct {
    const char* what;
    Par par;
  } cases[] = {
      {"no rules", Par(ColTransfType::Classic)},
      {"rules for inks", RulesForInks()},
      {"rules for pairs", RulesForPairs()},
      {"two inks", Limited(RulesForPairs(), 2)},
      {"options for single inks", Par(ColTransfType::Orlend)},
      {"two inks if that is near", Limited(Par(ColTransfType::Orlend), 2, 1.5)},
      {"options for all inks", OptionsForAllInks()},
      {"options and three inks", Limited(OptionsForAllInks(), 3)},
  };
  const auto colours = GetSpotColours();
  // With four tints per ink this takes at least 13 inks, so the test can't pass on empty or nearly
  // empty books.
  ASSERT_GE(colours.size(), 50u);
  for (const Press& press : {kFourInks, kSevenInks}) {
    const auto proc = Open(press);
    // One object serves all cases and colours of a press. The comparison with a new object further
    // down would show if an earlier call influenced a later one.
    TStabilizer stabilizer(proc);
    std::vector<double> match(press.inks.size()), stable(match), again(match);
    for (const auto& [what, par] : cases) {
      // The slowest colour of a case, in seconds. It covers matching and stabilizing together,
      // without the checks. The clock counts in a duration type of its own, so std::max has to be
      // told the common type.
      std::chrono::duration<double> longest{};
      for (const Lab& lab : colours) {
        const auto start = std::chrono::steady_clock::now();
        // The match is both the input of the stabilizer and the yardstick for the number of inks
        // and for the changed flag.
        stabilizer.GenerateBestMatchColorBuild(par.difference, lab, match, {}, 0);
        bool changed;
        ASSERT_EQ(stabilizer.StabilizeBestMatchColorBuild(par, lab, match, stable, {}, changed), 0);
        longest = std::max<std::chrono::duration<double>>(longest, std::chrono::steady_clock::now() - start);
        const auto inks = ToPercents(stable);
        EXPECT_EQ(Broken(par, press, inks), "")
            << press.name << ", " << what << ": " << testing::PrintToString(inks);
        // Inks may be exchanged for others, but their number must not grow.
        EXPECT_LE(CountUsed(inks), CountUsed(ToPercents(match))) << what;
        EXPECT_EQ(changed, ToPercents(match) != inks) << what;
        // Options for single inks have their price.
        const bool isForSingleInks = par.forceSolid.isOn && par.forceSolid.kind == kSingle;
        const double misses = Difference(lab, LabOf(*proc, stable));
        // Reads as an implication: if the options are for single inks and the build was changed,
        // the difference from the target must stay within totalDeltaE, with 0.01 of slack.
        EXPECT_TRUE(!isForSingleInks || !changed || misses < par.totalDeltaE + 0.01) << what;
        TStabilizer(proc).StabilizeBestMatchColorBuild(par, lab, match, again, {}, changed);
        EXPECT_EQ(again, stable) << what;
      }
      EXPECT_LT(longest.count(), 1) << what;
    }
  }
}

// Inks that print together. A press of four has the first of them.
const std::vector<std::vector<int>> kGroups{{0, 1, 2, 3}, {4, 1, 2, 3}, {0, 5, 2, 3}, {0, 1, 6, 3}};

// Two inks and a trace of a third, in each way.
TEST_F(Stabilizer, BringsInNoInkForATraceThatGoes) {
  Par options = OptionsForAllInks();
  // Violet and black occur together in one of the groups. With the pair allowed, the trace is the
  // one thing that has to change.
  options.blueBlack.isAllowed = true;
  for (const Press& press : {kFourInks, kSevenInks}) {
    const auto proc = Open(press);
    TStabilizer stabilizer(proc);
    for (const auto& group : kGroups) {
      // Compares addresses, so the loop must run over references. The later groups index inks 4 to
      // 6, which a press of four doesn't have.
      if (press.inks.size() == 4 && &group != &kGroups[0]) break;
      for (const int trace : group)
        for (const int left : group) {
          if (left == trace) continue;
          Percents given(press.inks.size()), stable(given);
          // The main inks get 30 to 90 %, clear of every limit, and 4.5 % is below the drop limits
          // of 5 and 10. In the first group, with cyan as trace and magenta left out, the build is
          // {4.5, 0, 50, 60}.
          for (const int ink : group) given[ink] = ink == left ? 0 : ink == trace ? 4.5 : 30 + 10 * ink;
          const auto build = ToDevice(given);
          for (const Par& par : {RulesForInks(), options}) {
            bool changed;
            stabilizer.StabilizeBestMatchColorBuild(par, LabOf(*proc, build), build, stable, {}, changed);
            const Percents inks = ToPercents(stable);
            // Just the two main inks were given more than 5 %. So the trace must be gone, and
            // neither the ink left out nor one outside the group may have come in.
            for (std::size_t ink = 0; ink < inks.size(); ++ink)
              EXPECT_EQ(inks[ink] > 0, given[ink] > 5)
                  << press.name << testing::PrintToString(given) << testing::PrintToString(inks);
          }
        }
    }
  }
}

// All builds of four inks in steps of 5 %, without what the rules have taken from the match.
TEST_F(Stabilizer, ComesAsNearAsAnyBuildThatKeepsTheRules) {
  // From 0 to 100 % in steps of 5 makes 21 levels, and 21 to the power of 4 makes 194,481 builds
  // for each group.
  constexpr int kLevels = 21;
  const auto colours = GetSpotColours();
  for (const Press& press : {kFourInks, kSevenInks}) {
    const auto proc = Open(press);
    const std::size_t count = press.inks.size();
    std::vector<double> grid;
    for (const auto& group : kGroups) {
      if (count == 4 && &group != &kGroups[0]) break;
      for (int i = 0; i < kLevels * kLevels * kLevels * kLevels; ++i) {
        std::vector<double> device(count, 1);
        // Reads i as a number in base 21 with one digit for each ink of the group. For i = 23 the
        // first digit is 2 and the second 1: 10 % of the first ink, 5 % of the second, none of the
        // others.
        for (int rest = i; const int ink : group) {
          device[ink] = 1 - rest % kLevels / (kLevels - 1.);
          rest /= kLevels;
        }
        // Builds lie one after another, count values each, so that one ToLab call converts the
        // whole grid. The colour of build i then starts at labs[3 * i].
        grid.insert(grid.end(), device.begin(), device.end());
      }
    }
    std::vector<double> labs(grid.size() / count * 3);
    ASSERT_EQ(proc->ToLab(grid, labs, {}), 0);

    TStabilizer stabilizer(proc);
    Par forTwo = Limited(RulesForPairs(), 2);
    // Another formula than the other cases use. The search below has to measure with the same one,
    // or it would look for a different nearest build.
    forTwo.difference = TQor::DifferenceFunction::CIE2000;
    const struct {
      Par par;
      int mostInk = 0;  // percent of all inks together; 0: any amount
    } cases[] = {{RulesForPairs()}, {forTwo}, {OptionsForAllInks()}, {RulesForInks(), 160}};
    for (const auto& [par, mostInk] : cases)
      for (std::size_t colour = 0; colour < colours.size(); colour += 5) {
        const Lab& lab = colours[colour];
        std::vector<double> match(count), stable(count);
        bool changed;
        // Both calls get the same limit on the total. Without it in the second one, replacing inks
        // could exceed what the match kept to.
        const TStabilizer::Options options{.limits = {.maxCoverage = mostInk}};
        stabilizer.GenerateBestMatchColorBuild(par.difference, lab, match, options, 0);
        stabilizer.StabilizeBestMatchColorBuild(par, lab, match, stable, options, changed);
        const Percents given = ToPercents(match), found = ToPercents(stable);
        const double mostAllowed = mostInk > 0 ? mostInk : 100.0 * static_cast<double>(count);
        EXPECT_LE(std::reduce(found.begin(), found.end()), mostAllowed + 0.01);
        // What a single ink loses is no reason for others.
        const bool bringsInOthers = !Broken(WithoutSingleInks(par), press, given).empty();
        // Black is worth a difference by the options. Without it there is none afterwards.
        const bool isByOptions = par.rulesMode == Par::RulesMode::ClassicOrlend;
        if (!changed || (isByOptions && given[3] > 0)) continue;
        // Stays this large if the grid holds no allowed build, and then the comparison at the end
        // sets no bound.
        double nearest = 1e9;
        Percents best;
        for (std::size_t i = 0; i < labs.size() / 3; ++i) {
          const double difference =
              Difference(lab, {labs[3 * i], labs[3 * i + 1], labs[3 * i + 2]}, par.difference);
          // Comes before the checks of the rules, as it is cheaper and rules out most builds once
          // a near one is found.
          if (difference >= nearest) continue;
          // Copies one build out of the grid by a pair of pointers. The end is formed by adding to
          // the pointer, since indexing past the last build would be out of range.
          const auto inks = ToPercents({&grid[i * count], &grid[i * count] + count});
          bool isAllowed = CountUsed(inks) <= CountUsed(given) && Broken(par, press, inks).empty() &&
                           (mostInk == 0 || std::reduce(inks.begin(), inks.end()) < mostInk);
          for (std::size_t ink = 0; ink < count; ++ink) {
            // Ties a build to what the match allows. An ink that was a trace must be gone, one
            // that was nearly solid must be 100 %, and one that was absent may come in only if the
            // match broke more than limits of single inks. For {4, 50, 40, 0} cyan must be 0 and
            // black stays out. The 90 for black is that of the rules; by options, matches with
            // black were skipped above.
            isAllowed &= given[ink] >= (ink == 3 ? 10 : 5) || inks[ink] == 0 || given[ink] == 0;
            isAllowed &= given[ink] <= (ink == 3 ? 90 : 95) || inks[ink] == 100;
            isAllowed &= given[ink] > 0 || inks[ink] == 0 || bringsInOthers;
          }
          if (!isAllowed || (isByOptions && inks[3] > 0)) continue;
          nearest = difference;
          best = inks;
        }
        // The stabilizer isn't bound to steps of 5 %, so it may well come nearer than the grid. It
        // must not be more than 0.1 behind.
        EXPECT_LT(Difference(lab, LabOf(*proc, stable), par.difference), nearest + 0.1)
            << press.name << testing::PrintToString(given) << testing::PrintToString(ToPercents(stable))
            << testing::PrintToString(best);
      }
  }
}

TEST_F(Stabilizer, ChangesWhatIsUnstable) {
  // Marks an ink whose amount is not checked. It lies outside 0 to 100, so it can't be mistaken
  // for an amount.
  constexpr double kAny = -1;
  Par keepBlack = OptionsForAllInks();
  // The limit for the other inks stays on, which shows that 4 % of black is not judged by it.
  keepBlack.dropBlack.isOn = false;
  Par oddLimits = RulesForInks();  // that doubles can't hold
  // A build at exactly 7.2 % may come back from its device value a hair below the limit and must
  // still count as being on it.
  oddLimits.dropForceRules = {{kAll, TQor::kAnyInk, true, 7.2, true, 92.6}};
  const struct {
    const char* what;
    const Press& press;
    Par par;
    Percents given, expected;
  } cases[] = {
      {"a trace goes", kFourInks, RulesForInks(), {4, 50, 40, 0}, {0, kAny, kAny, 0}},
      {"nearly solid is solid", kFourInks, RulesForInks(), {96, 50, 0, 0}, {100, kAny, 0, 0}},
      {"no trace of black comes in", kFourInks, RulesForInks(), {1, 64, 96, 0}, {0, kAny, 100, 0}},
      {"limits stay", kFourInks, RulesForInks(), {5, 95, 0, 10}, {5, 95, 0, 10}},
      {"odd limits stay, too", kFourInks, oddLimits, {7.2, 92.6, 0, 0}, {7.2, 92.6, 0, 0}},
      {"black has a rule of its own", kFourInks, RulesForInks(), {50, 50, 0, 8}, {kAny, kAny, kAny, 0}},
      {"black has an option of its own", kFourInks, keepBlack, {50, 50, 0, 4}, {50, 50, 0, 4}},
      {"by options a trace goes", kFourInks, OptionsForAllInks(), {4, 50, 40, 0}, {0, kAny, kAny, 0}},
      {"two inks may hold traces", kFourInks, Limited(OptionsForAllInks(), 2), {2, 50, 0, 0}, {2, 50, 0, 0}},
      {"inks that don't go together",
       kSevenInks,
       RulesForPairs(),
       {0, 0, 30, 0, 0, 40, 0},
       {kAny, 0, kAny, 0, 0, 0, 0}},
      {"inks beside the range", kSevenInks, RulesForPairs(), {9, 0, 0, 0, 50, 0, 0}, {9, 0, 0, 0, 50, 0, 0}},
      {"blue at the limit of black",
       kSevenInks,
       OptionsForAllInks(),
       {0, 0, 0, 30, 0, 0, 5},
       {0, 0, 0, 30, 0, 0, 5}},
  };
  // The target is the colour of the given build itself, so there is nothing to gain in accuracy.
  // What changes, changes because of the limits.
  for (const auto& [what, press, par, given, expected] : cases) {
    const auto proc = Open(press);
    const auto build = ToDevice(given);
    std::vector<double> stable(build.size());
    bool changed;
    ASSERT_EQ(
        TStabilizer(proc).StabilizeBestMatchColorBuild(par, LabOf(*proc, build), build, stable, {}, changed),
        0);
    const Percents inks = ToPercents(stable);
    for (std::size_t ink = 0; ink < inks.size(); ++ink)
      EXPECT_TRUE(expected[ink] == kAny || inks[ink] == expected[ink])
          << what << ": " << testing::PrintToString(inks);
    // An ink marked kAny differs from the amount given, so these cases demand that a change is
    // reported.
    EXPECT_EQ(changed, given != expected) << what;
  }
}

// Cyan, yellow, green and violet are no combination. Black makes up for those that go.
TEST_F(Stabilizer, MakesUpForInksThatNeverPrintTogether) {
  const auto proc = Open(kSevenInks);
  // Magenta at 2 % is below the limit of 5 and has to go.
  const auto build = ToDevice({50, 2, 60, 0, 0, 50, 50});
  const Lab lab = LabOf(*proc, build);
  Par par = OptionsForAllInks();
  // Otherwise the black that comes in could clash with the violet.
  par.blueBlack.isAllowed = true;
  std::vector<double> stable(7);
  bool changed;
  TStabilizer(proc).StabilizeBestMatchColorBuild(par, lab, build, stable, {}, changed);
  EXPECT_TRUE(changed);
  // Less than 1 means that black prints.
  EXPECT_LT(stable[3], 1);
  EXPECT_LT(Difference(lab, LabOf(*proc, stable)), 10) << testing::PrintToString(ToPercents(stable));
}

// Violet and black don't go together; three process inks print the same colour.
TEST_F(Stabilizer, TakesFurtherInksWhereTheyAreWorthIt) {
  const auto proc = Open(kSevenInks);
  // Both amounts lie between 5 and 95, the range in which OptionsForAllInks forbids the pair.
  const auto build = ToDevice({0, 0, 0, 55, 0, 0, 67});
  const Lab lab = LabOf(*proc, build);
  std::vector<double> stable(7);
  bool changed;
  TStabilizer(proc).StabilizeBestMatchColorBuild(OptionsForAllInks(), lab, build, stable, {}, changed);
  EXPECT_TRUE(changed);
  EXPECT_LT(Difference(lab, LabOf(*proc, stable)), 1) << testing::PrintToString(ToPercents(stable));
}

TEST_F(Stabilizer, HasNoInksForColoursThemselves) {
  const auto lab = library->GetProcFac()->MakeProc("lab");
  std::vector<double> device{1, 2, 3};
  // The channels of this process are colour values and not inks. The call must report that and
  // leave the vector as it was.
  EXPECT_EQ(TStabilizer(lab).GenerateBestMatchColorBuild({}, Lab{55, 10, -15}, device, {}, 0), 5);
  EXPECT_EQ(device, (std::vector<double>{1, 2, 3}));
}

TEST_F(Stabilizer, ChangesSingleInksWithinTheirAllowance) {
  const auto proc = Open(kFourInks);
  // Holds one trace, magenta, and one nearly solid ink, yellow, so that each allowance has one ink
  // to act on.
  const auto build = ToDevice({60, 1, 97.5, 0});
  const struct {
    double forceSolid, dropMin, total;
    // A negative number stands for an amount between none and solid. An allowance of 0 leaves its
    // ink alone. A total of 5 has room for both changes; with a total of 1 the trace still goes,
    // but yellow stays short of solid.
    Percents expected;
  } cases[] = {{0, 0, 5, {60, 1, 97.5}},
               {0, 2, 5, {-1, 0, -1}},
               {2, 0, 5, {-1, -1, 100}},
               {2, 2, 5, {-1, 0, 100}},
               {2, 2, 1, {-1, 0, -1}}};
  for (const auto& [forceSolid, dropMin, total, expected] : cases) {
    Par par(ColTransfType::Orlend);
    par.totalDeltaE = total;
    par.forceSolid.deltaE = forceSolid;
    par.dropMin.deltaE = dropMin;
    std::vector<double> stable(4);
    bool changed;
    TStabilizer(proc).StabilizeBestMatchColorBuild(par, LabOf(*proc, build), build, stable, {}, changed);
    const Percents inks = ToPercents(stable);
    // Runs over the three amounts listed, so black is not checked.
    for (std::size_t ink = 0; ink < expected.size(); ++ink)
      EXPECT_TRUE(expected[ink] < 0 ? inks[ink] > 0 && inks[ink] < 100 : inks[ink] == expected[ink])
          << forceSolid << ", " << dropMin << ": " << testing::PrintToString(inks);
  }
}

TEST_F(Stabilizer, RefinesBuilds) {
  const auto proc = Open(kSevenInks);
  TStabilizer stabilizer(proc);
  // The target is a build that four inks can print. Refining starts from one with 4 % too much
  // cyan and 6 % too much yellow.
  const Lab lab = LabOf(*proc, ToDevice({40, 30, 20, 0, 0, 0, 0}));
  const Percents given{44, 30, 26, 0, 0, 0, 0};
  const auto build = ToDevice(given);
  const double before = Difference(LabOf(*proc, build), lab);
  const std::vector<bool> none(7), cyan{true, false, false, false, false, false, false},
      orange{false, false, false, false, true, false, false},
      onlyFour{true, true, true, true, false, false, false};
  // A lock keeps an ink at its amount, and a mask names the inks that may print. The output starts
  // at -1, so a channel that was not written would stand out.
  const auto refine = [&](const std::vector<bool>& locks, const std::vector<bool>& mask, int flags) {
    std::vector<double> refined(7, -1);
    EXPECT_EQ(stabilizer.RefineColorBuild({}, lab, build, locks, refined, {.limits = {.mask = mask}}, flags),
              0);
    return refined;
  };
  EXPECT_EQ(refine(none, {}, TStabilizer::dontRefine), build);
  // Four single bits, and 12 for two of them together.
  for (const int flags : {1, 2, 4, 8, 12}) {
    EXPECT_LT(Difference(LabOf(*proc, refine(none, {}, flags)), lab), 0.1) << flags;
    // Cyan is held at 44 % although the target has 40, so the build can't be asked to meet the
    // colour, just to come nearer than before.
    const auto locked = refine(cyan, onlyFour, flags);
    EXPECT_NEAR(locked[0], build[0], 1e-9);
    EXPECT_LT(Difference(LabOf(*proc, locked), lab), before) << flags;
    EXPECT_EQ(std::vector(locked.begin() + 4, locked.end()), std::vector(3, 1.)) << flags;
  }
  // Orange is locked, and the mask leaves it out.
  const auto withOrange = ToDevice({0, 30, 20, 0, 30, 0, 0});
  std::vector<double> refined(7);
  EXPECT_EQ(
      stabilizer.RefineColorBuild({}, lab, withOrange, orange, refined, {.limits = {.mask = onlyFour}}, 1),
      TStabilizer::contradictingLocks);
  // The vector held zeros, so this shows that the given build is handed back even when the locks
  // are refused.
  EXPECT_EQ(refined, withOrange);
}

// Within a tolerance of 1, further inks are taken for a colour that four can't meet, such as pure
// orange, but not without refining. The policy Always stays with four even then.
TEST_F(Stabilizer, PrefersFourInksWhereTheyMeetTheColour) {
  const auto proc = Open(kSevenInks);
  const struct {
    const char* what;
    Percents colour;
    TQor::CmykPolicy policy;
    int refineFlags;
    bool usesMore;
  } cases[] = {
      {"a plain colour", {40, 30, 20, 0, 0, 0, 0}, TQor::CmykPolicy::WithinTolerance, 1, false},
      {"pure orange", {0, 0, 0, 0, 100, 0, 0}, TQor::CmykPolicy::WithinTolerance, 1, true},
      {"pure orange, not refined", {0, 0, 0, 0, 100, 0, 0}, TQor::CmykPolicy::WithinTolerance, 0, false},
      {"always", {0, 0, 0, 0, 100, 0, 0}, TQor::CmykPolicy::Always, 1, false},
  };
  for (const auto& [what, colour, policy, refineFlags, usesMore] : cases) {
    std::vector<double> device(7);
    const Lab lab = LabOf(*proc, ToDevice(colour));
    ASSERT_EQ(TStabilizer(proc).GenerateBestMatchColorBuild(
                  {}, lab, device, {.cmykPolicy = policy, .tolerance = 1}, refineFlags),
              0);
    // Channels from index 4 on are the inks beyond cyan, magenta, yellow and black.
    EXPECT_EQ(std::any_of(device.begin() + 4, device.end(), [](double value) { return value < 1; }), usesMore)
        << what;
  }
}

TEST_F(Stabilizer, LeavesOutInksThatAreNotSelected) {
  const auto proc = Open(kFourInks);
  // The mask below leaves out magenta, which the build prints at 50 %. It must come out as exactly
  // 1, no ink.
  const auto build = ToDevice({60, 50, 2, 0});
  std::vector<double> stable(4);
  bool changed;
  TStabilizer(proc).StabilizeBestMatchColorBuild(RulesForInks(), LabOf(*proc, build), build, stable,
                                                 {.limits = {.mask = {true, false, true, false}}}, changed);
  EXPECT_EQ(stable[1], 1);
  EXPECT_EQ(stable[3], 1);
  EXPECT_LT(stable[0], 1);
}

// Orange and violet stand for a magenta that is left out, though the inks of a set don't print so otherwise.
TEST_F(Stabilizer, PrintsColoursWithWhateverInksAreLeft) {
  // The inks are added in the order of the channels, which puts black at index 3.
  TProcFac::Inks inks{.inks = {}, .kInk = 3, .name = "inks"};
  for (const auto name : {"Cyan", "Magenta", "Yellow", "Black"})
    inks.inks.push_back(library->GetInkDatabase()->NewInkByName("process", name));
  for (const auto name : {"Orange", "Green", "Violet"})
    inks.inks.push_back(library->GetInkDatabase()->NewInkByName("ClassicColors", name));
  const auto proc = library->GetProcFac()->MakeProc(inks);
  constexpr int kRefine = 1;
  const Lab lab = LabOf(*proc, ToDevice({0, 0, 0, 30, 65, 0, 60}));
  std::vector<double> device(7);
  // The flags are bits, joined here to refine and to apply keepInksOfCmyk in one call.
  ASSERT_EQ(TStabilizer(proc).GenerateBestMatchColorBuild(
                {}, lab, device, {.limits = {.mask = {true, false, true, true, true, true, true}}},
                kRefine | TStabilizer::keepInksOfCmyk),
            TStabilizer::done);
  EXPECT_LT(Difference(LabOf(*proc, device), lab), 1) << testing::PrintToString(ToPercents(device));
}

TEST_F(Stabilizer, KnowsInksByTheirNames) {
  // On this press index 4 is green at 3 % and index 5 is orange at 4 %, the reverse of kSevenInks.
  // The one rule drops green below 5 %, so orange must stay; going by position would hit the wrong
  // ink.
  const auto build = ToDevice({0, 50, 0, 0, 3, 4, 0});
  Par par(ColTransfType::Classic);
  par.dropForceRules = {{kSingle, Green, true, 5}};
  // Green comes before orange.
  const auto proc = std::make_shared<FilterPress>(library, 7);
  auto inks = StandardInksOf(*proc);
  ASSERT_EQ(proc->SetInks(inks), 0);
  std::vector<double> stable(7);
  bool changed;
  TStabilizer(proc).StabilizeBestMatchColorBuild(par, LabOf(*proc, build), build, stable, {}, changed);
  EXPECT_EQ(ToPercents(stable), (Percents{0, 50, 0, 0, 0, 4, 0}));

  // Takes the place of green with an ink that is none of the set, which the stabilizer refuses by
  // default.
  inks[4] = TQor::InkInfo("ClassicColors", "Fog");
  ASSERT_EQ(proc->SetInks(inks), 0);
  EXPECT_EQ(
      TStabilizer(proc).StabilizeBestMatchColorBuild(par, LabOf(*proc, build), build, stable, {}, changed),
      TStabilizer::unknownInks);

  // Strategies print with any inks. Rules hold for those that have a name.
  par.dropForceRules.push_back({kSingle, Orange, true, 5});
  EXPECT_EQ(TStabilizer(proc, TStabilizer::Inks::any)
                .StabilizeBestMatchColorBuild(par, LabOf(*proc, build), build, stable, {}, changed),
            TStabilizer::done);
  // Fog now has the 3 % at index 4 and stays, as no rule names it. Orange at 4 % falls under the
  // rule just added.
  EXPECT_EQ(ToPercents(stable), (Percents{0, 50, 0, 0, 3, 0, 0}));
}

TEST_F(Stabilizer, RefusesWhatIsNoColour) {
  // The build has a trace of 2 %, so a call that went through would change it. The -1 in each
  // channel shows that nothing was written.
  const auto build = ToDevice({2, 50, 0, 0}), untouched = std::vector<double>(4, -1);
  const auto refuses = [&](const Press& press, const Lab& lab) {
    TStabilizer stabilizer(Open(press));
    auto device = untouched;
    bool changed;
    EXPECT_EQ(stabilizer.GenerateBestMatchColorBuild({}, lab, device, {}, 1), -1);
    EXPECT_EQ(stabilizer.StabilizeBestMatchColorBuild(RulesForInks(), lab, build, device, {}, changed), -1);
    EXPECT_EQ(stabilizer.RefineColorBuild({}, lab, build, {}, device, {}, 1), -1);
    EXPECT_EQ(device, untouched);
  };
  // The last value is finite, but its square exceeds the range of a double, so differences
  // computed from it would be infinite.
  for (const double value : {std::nan(""), double{INFINITY}, 1e300}) refuses(kFourInks, {50, value, 0});
}

}  // namespace
