/*
 * Checks the exported functions for the parameters of stabilization and the colour builds made
 * with them. The first two tests send values through a set and back, and then do the same calls
 * without one. The last one takes a Lab value through the matching, stabilizing and refining
 * calls, where the best match has to be made before it can be stabilized.
 */
#include "tqor/stabilize.h"

#include <gtest/gtest.h>

#include <array>

#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "strategy/stabilizer/tstabilizepar.h"
#include "support/sample_library.h"

namespace {

using TQor::AvoidCombinationRule;
using TQor::ColTransfType;
using TQor::DropForceRule;
using Par = TStabilizePar;

constexpr auto kSingle = TQor::StabilizeOption::SingleInk, kAll = TQor::StabilizeOption::AllInks;

struct Values {
  int difference = -1;
  double totalDeltaE = -1;
  Par::InkLimit limit;
  Par::Option forceSolid, dropBlack, dropMin;

  // Reads a whole set in one call, which must succeed for a null pointer too: AnswerWithoutASet
  // reads values that way. The two numbers start at -1, so a value that was not written stands
  // out.
  explicit Values(const std::shared_ptr<const Par>& par) {
    EXPECT_EQ(TQor_StabilizeParGetValues(par, &difference, &totalDeltaE, &limit.isOn, &limit.count,
                                         &limit.deltaE, &forceSolid.isOn, &forceSolid.kind,
                                         &forceSolid.deltaE, &forceSolid.percentage, &dropBlack.isOn,
                                         &dropBlack.kind, &dropBlack.deltaE, &dropBlack.percentage,
                                         &dropMin.isOn, &dropMin.kind, &dropMin.deltaE, &dropMin.percentage),
              0);
  }
};

TEST(StabilizationExports, TakeAndGiveValues) {
  // The three options each take a switch, a kind, a difference and a percentage in a row. Their
  // numbers all differ, so values that end up in a neighbouring option are noticed.
  const auto par =
      TQor_StabilizeParNew(2, 1.5, true, 3, 0.5, true, kAll, 1, 97, true, kSingle, 2, 3, true, kAll, 4, 5);
  const Values values(par);
  EXPECT_EQ(values.difference, 2);
  EXPECT_EQ(values.totalDeltaE, 1.5);
  EXPECT_EQ(values.limit, (Par::InkLimit{true, 3, 0.5}));
  EXPECT_EQ(values.forceSolid, (Par::Option{true, kAll, 1, 97}));
  EXPECT_EQ(values.dropBlack, (Par::Option{true, kSingle, 2, 3}));
  EXPECT_EQ(values.dropMin, (Par::Option{true, kAll, 4, 5}));
  EXPECT_EQ(par->rulesMode, Par::RulesMode::ClassicOrlend);

  const auto copy = TQor_StabilizeParCopy(par);
  EXPECT_TRUE(TQor_StabilizeParEqual(par, copy));
  // Changes the copy only. That the two are no longer equal shows that they do not share their
  // values.
  EXPECT_EQ(TQor_StabilizeParSetMaxNrInks(copy, true, 2, 0.25), 0);
  EXPECT_FALSE(TQor_StabilizeParEqual(par, copy));
  Par::InkLimit limit;
  EXPECT_EQ(TQor_StabilizeParGetMaxNrInks(copy, &limit.isOn, &limit.count, &limit.deltaE), 0);
  EXPECT_EQ(limit, (Par::InkLimit{true, 2, 0.25}));

  double min, max;
  // Both ends of the range may be left out. The answer is true before anything was set.
  EXPECT_TRUE(TQor_StabilizeParGetAllowBlueBlackCombinations(par, nullptr, nullptr));
  EXPECT_EQ(TQor_StabilizeParSetAllowBlueBlackCombinations(par, false, 10, 90), 0);
  EXPECT_FALSE(TQor_StabilizeParGetAllowBlueBlackCombinations(par, &min, &max));
  EXPECT_EQ(std::pair(min, max), std::pair(10.0, 90.0));
}

TEST(StabilizationExports, AnswerWithoutASet) {
  const auto par = TQor_StabilizeParNew(ColTransfType::Orlend);
  EXPECT_FALSE(TQor_StabilizeParCopy(nullptr));
  EXPECT_TRUE(TQor_StabilizeParEqual(nullptr, nullptr));
  EXPECT_FALSE(TQor_StabilizeParEqual(par, nullptr));
  EXPECT_FALSE(TQor_StabilizeParEqual(nullptr, par));
  EXPECT_TRUE(Values(nullptr).dropMin.isOn);

  bool use = true;
  int count = 7;
  double min = 7, max = 7;
  // The variables hold other values beforehand, because the call has to reset them although it
  // fails. The last one, min, only serves as the place for the difference here.
  EXPECT_EQ(TQor_StabilizeParGetMaxNrInks(nullptr, &use, &count, &min), -1);
  EXPECT_EQ(std::tuple(use, count, min), std::tuple(false, 0, 0.0));
  EXPECT_EQ(TQor_StabilizeParSetMaxNrInks(nullptr, true, 1, 1), -1);
  // Without a set the range is the full one from 0 to 100, not 0 to 0.
  EXPECT_FALSE(TQor_StabilizeParGetAllowBlueBlackCombinations(nullptr, &min, &max));
  EXPECT_EQ(std::pair(min, max), std::pair(0.0, 100.0));
  EXPECT_EQ(TQor_StabilizeParSetAllowBlueBlackCombinations(nullptr, true, 0, 100), -1);

  std::vector<DropForceRule> rules(1);
  std::vector<AvoidCombinationRule> pairs(1);
  EXPECT_EQ(TQor_StabilizeParGetDropForceRules(nullptr, rules), -1);
  EXPECT_EQ(TQor_StabilizeParSetDropForceRules(nullptr, rules), -1);
  EXPECT_EQ(TQor_StabilizeParValidateDropForceRules(nullptr, rules), -1);
  EXPECT_EQ(TQor_StabilizeParSuggestNewDropForceRule(nullptr, TQor::InkSet::CMYK, rules[0], rules), -1);
  EXPECT_EQ(TQor_StabilizeParGetAvoidCombinationRules(nullptr, pairs), -1);
  EXPECT_EQ(TQor_StabilizeParSetAvoidCombinationRules(nullptr, pairs), -1);
  EXPECT_EQ(TQor_StabilizeParValidateAvoidCombinationRules(nullptr, pairs), -1);
  EXPECT_EQ(TQor_StabilizeParSuggestNewAvoidCombinationRule(nullptr, TQor::InkSet::CMYK, pairs[0], pairs),
            -1);
}

TEST(StabilizationExports, MakeColourBuilds) {
  const std::shared_ptr<TQorLibrary> library = TQor_Init(SampleLibrary().string());
  const auto proc = library->Get()->GetProcFac()->MakeProc("ISOCoated_v2_eci.icc");
  const auto par = std::make_shared<Par>(ColTransfType::Classic);
  par->dropForceRules = {{.ApplyDrop = true, .DropPercentage = 5}};
  std::array<double, 3> lab;
  // The colour comes from a build with 0.97 for the second ink, which is 3 percent of ink. That is
  // below the 5 percent of the rule, so stabilizing has to drop this ink, and its value becomes 1.
  ASSERT_EQ(proc->ToLab(std::array{0.6, 0.97, 0.8, 1.}, lab, {}), 0);
  const TQor::CmykPolicy policy{};
  const double tolerance = 0;
  const auto black = TQor::BlackGeneration::Separation;
  std::vector<double> match(4), stable(4), same(4), refined(4);
  int changed = -1;
  EXPECT_EQ(TQor_ProcGenerateBestMatchColorBuild(proc, 0, lab.data(), match.data(), {}, false, policy,
                                                 tolerance, black, 0),
            0);
  EXPECT_EQ(TQor_ProcGenerateStabilizedColorBuild(proc, par, lab.data(), stable.data(), &changed, {}, false,
                                                  policy, tolerance, black, 0),
            0);
  EXPECT_EQ(changed, 1);
  EXPECT_EQ(stable[1], 1);
  // Stabilizes the match from above and must arrive at the same build as the call that starts from
  // the Lab value. The place for the number of changes may be left out.
  EXPECT_EQ(TQor_ProcStabilizeBestMatchColorBuild(proc, par, lab.data(), match.data(), same.data(), nullptr,
                                                  {}, black),
            0);
  EXPECT_EQ(same, stable);

  // What the build uses is selected, too.
  const std::array build{0.5, 1., 1., 1.};
  const std::array locks{0, 0, 0, 0};
  // None of the four inks is selected and none is locked. Only the first is used by the build,
  // with 0.5, so it alone may take part, and the others must stay at exactly 1.
  EXPECT_EQ(TQor_ProcRefineColorBuild(proc, 0, lab.data(), build.data(), locks.data(), refined.data(),
                                      std::vector<bool>(4), false, black, 1),
            0);
  EXPECT_LT(refined[0], 1);
  EXPECT_EQ(std::vector(refined.begin() + 1, refined.end()), std::vector(3, 1.));

  changed = -1;
  EXPECT_EQ(TQor_ProcStabilizeBestMatchColorBuild(proc, nullptr, lab.data(), match.data(), same.data(),
                                                  &changed, {}, black),
            -1);
  // A call without parameters fails and leaves the number as it was, unlike the getters above,
  // which reset theirs.
  EXPECT_EQ(changed, -1);
}

}  // namespace
