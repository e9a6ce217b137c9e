/*
 * These tests run TQor_ColTransfFindBestInkSet over strategies from a StrategyLibrary and check
 * the parallel lists it fills: category, deltaE, tableName and outputValues, where position i
 * belongs to ink i of the job. Searches that should succeed mostly go through the fixture's Find,
 * which returns the result by value. Searches that should be refused call the export directly,
 * since there -1 is the right answer. Settings such as advanced items, the table of a book or the
 * treatment of opaque inks are made on the strategy first, because the search reads them from
 * there.
 */
#include "tqor/best_ink_set.h"

#include "strategy/strategies.h"

namespace {

using Result = TQor::FindBestInkSetStruct;
using Option = TQor::ColTransfInkOption;
using TQor::ColTransfType;
using StrategyHandle = std::shared_ptr<TColTransf>;

class BestInkSet : public testing::Test {
 protected:
  Result Find(const StrategyHandle& strategy, const std::vector<InkHandle>& inks, double maxDeltaE = 1000,
              bool useFirstTable = false, const std::vector<double>& opacities = {}) const {
    Result result;
    // EXPECT and not ASSERT, as gtest's ASSERT macros return without a value and do not compile in
    // a function that returns a Result. After a failed search the lists may therefore be empty
    // when a caller indexes them.
    EXPECT_EQ(
        TQor_ColTransfFindBestInkSet(strategy, maxDeltaE, inks, &result, {}, useFirstTable, opacities, false),
        0);
    // The strategy must still be able to convert a solid after the search. This line dereferences
    // the strategy, so a test with a null one has to call the export itself.
    EXPECT_TRUE(strategy->ConvertInkSolid({"goec", "Brick"})) << "a job is left";
    return result;
  }

  const StrategyLibrary library;
};

// One job holds an ink for each expected category, so the rows also show that neighbours in a job
// do not disturb each other. Rows with an option get an advanced item first; the others must be
// sorted by the strategy alone.
TEST_F(BestInkSet, TellsWhatBecomesOfInks) {
  const auto strategy = library.New(kCoated, kUncoated, ColTransfType::Digital);
  TStabilizePar rules(ColTransfType::Digital);
  rules.dropForceRules = {
      {.ApplyDrop = true, .DropPercentage = 20, .ApplyForceSolid = true, .ForceSolidPercentage = 60}};
  strategy->SetStabilizePar(rules);
  // Choosing table 0 for this book is what makes its Brick a ByConversionTable ink, while Red from
  // ClassicColors, also without an option, is Converted.
  strategy->SetForPantone(0, "goec");
  const auto inks = library.Get()->GetInkDatabase();
  const std::vector<double> custom{0.5, 0, 1, 0.25};
  const AdvOptItem::Lab measured{50, 30, 20};
  const struct {
    InkHandle ink;
    std::optional<Option> option;
    Result::Category category;
    // An ink that is not compared is expected to have a negative deltaE and an empty list of
    // output values. hasOwnValues marks the rows whose advanced item carries the custom amounts.
    bool isCompared, hasOwnValues;
  } cases[] = {
      {library.Ink("process", "Cyan"), {}, Result::ProcessInk, false, false},
      {inks->NewColorInk("lab", std::array{60.0, 20.0, 20.0}, 0), {}, Result::Unregistered, true, false},
      {library.Ink("goec", "Brick"), {}, Result::ByConversionTable, true, false},
      {library.Ink("ClassicColors", "Red"), {}, Result::Converted, true, false},
      {library.Ink("ClassicColors", "Orange"), Option::CustomValues, Result::CustomValues, true, true},
      {library.Ink("ClassicColors", "Green"), Option::KeepInOutput, Result::KeptInOutput, false, false},
      {library.Ink("ClassicColors", "Blue"), Option::DoNotProof, Result::NotPrinted, false, false},
      {library.Ink("ClassicColors", "Violet"), Option::StabilizedColorBuild, Result::StabilizedColorBuild,
       true, false},
      {library.Ink("pms1000c", "Brick"), Option::RefinedOutputProfileValues, Result::Refined, true, true},
      {library.Ink("pms1000c", "Plum"), Option::RefinedOnThePress, Result::RefinedAndMeasured, true, true},
  };
  std::vector<InkHandle> job;
  for (const auto& next : cases) {
    job.push_back(next.ink);
    if (!next.option) continue;
    TColTransf::NewItem item{.ink = next.ink->GetInkInfo()};
    if (next.hasOwnValues) item.values = custom;
    if (next.category == Result::RefinedAndMeasured) item.measuredLab = measured;
    // The search below would put the ink in another category without its item, so the test stops
    // here if adding fails.
    ASSERT_EQ(strategy->AdvItemAdd(-1, item, *next.option), 0) << next.ink->GetName();
  }
  const Result result = Find(strategy, job);
  for (std::size_t i = 0; i < job.size(); ++i) {
    const auto& next = cases[i];
    EXPECT_EQ(result.category[i], next.category) << job[i]->GetName();
    EXPECT_EQ(result.deltaE[i] >= 0, next.isCompared) << job[i]->GetName();
    EXPECT_EQ(result.tableName[i], next.category == Result::ByConversionTable ? "Coated paper" : "");
    EXPECT_EQ(result.outputValues[i].empty(), !next.isCompared) << job[i]->GetName();
    // Amounts come back as complements of what the item was given: 0.5, 0, 1, 0.25 is read as 0.5,
    // 1, 0, 0.75. Rows without own values skip the loop through its condition.
    for (std::size_t ink = 0; next.hasOwnValues && ink < custom.size(); ++ink)
      EXPECT_NEAR(result.outputValues[i][ink], 1 - custom[ink], 1e-9) << job[i]->GetName();
  }
}

TEST_F(BestInkSet, ComparesWhatIsPrinted) {
  const auto strategy = library.New(kCoated, kSevenInks);
  std::vector<InkHandle> inks;
  for (const char* ink : {"Orange", "Green", "Violet", "Red"})
    inks.push_back(library.Ink("ClassicColors", ink));
  const Result result = Find(strategy, inks);
  EXPECT_TRUE(result.withinTolerance);
  // Red, the last ink, is left out of this limit; it only takes part in the largest difference
  // below.
  for (int ink = 0; ink < 3; ++ink) EXPECT_LT(result.deltaE[ink], 5) << ink;
  // The verdict rests on the worst ink, and the limit itself still counts as within tolerance.
  // With a largest difference of 8, a tolerance of 8 passes and 7.992 does not. This needs
  // repeated searches to give the very same numbers.
  const double most = *std::ranges::max_element(result.deltaE);
  EXPECT_TRUE(Find(strategy, inks, most).withinTolerance);
  EXPECT_FALSE(Find(strategy, inks, 0.999 * most).withinTolerance);
}

TEST_F(BestInkSet, ComparesEachInkAsAloneHoweverManyThereAre) {
  std::vector<InkHandle> inks;
  // The remainders spread the colours without random numbers: L runs from 35 to 84, a from -40 to
  // 39 and b from -39 to 40. Ink 13, for example, is 48, -29, -23.
  for (int i = 0; i < 140; ++i)
    inks.push_back(library.Get()->GetInkDatabase()->NewColorInk(
        "lab", std::array{35.0 + i % 50, i * 7 % 80 - 40.0, 40.0 - i * 11 % 80}, 0));
  for (const auto type : {ColTransfType::Classic, ColTransfType::Proof}) {
    const auto strategy = library.New(kCoated, kUncoated, type);
    const Result together = Find(strategy, inks);
    // Steps of 13 pick inks 0 to 130, eleven searches of one ink for each type instead of 140.
    for (std::size_t i = 0; i < inks.size(); i += 13) {
      const Result alone = Find(strategy, {inks[i]});
      // The doubles are compared for exact equality, so dividing a long job into portions or
      // threads must not change even the rounding.
      EXPECT_EQ(together.deltaE[i], alone.deltaE[0]) << i;
      EXPECT_EQ(together.outputValues[i], alone.outputValues[0]) << i;
    }
  }
}

// Beside its paper the ink then looks as beside its own, by any kind of strategy.
TEST_F(BestInkSet, ComparesMatchedInksOnThePaper) {
  const InkHandle brick = library.Ink("pms1000c", "Brick");
  for (const auto type :
       {ColTransfType::Classic, ColTransfType::Orlend, ColTransfType::Digital, ColTransfType::Proof}) {
    const auto strategy = library.New(kUncoated, kCoated, type);
    strategy->SetInksOrSolidsMatch(TQor::ColTransfMatch::Inks);
    EXPECT_LT(Find(strategy, {brick}).deltaE[0], 1) << static_cast<int>(type);
  }
}

TEST_F(BestInkSet, KeepsOpaqueInksWhereTheyAreNotConverted) {
  const auto strategy = library.New(kCoated, kUncoated, ColTransfType::Orlend);
  const InkHandle brick = library.Ink("goec", "Brick");
  const auto categoryOf = [&](double opacity) {
    return Find(strategy, {brick}, 1000, false, {opacity}).category[0];
  };
  strategy->SetConvertOpaqueInks(1);
  EXPECT_EQ(categoryOf(0.5), Result::Converted);
  strategy->SetConvertOpaqueInks(0);
  EXPECT_EQ(categoryOf(0.5), Result::KeptInOutput);
  EXPECT_EQ(categoryOf(0.02), Result::Converted);
}

TEST_F(BestInkSet, TakesTheFirstTableOfABook) {
  const auto strategy = library.New();
  const InkHandle brick = library.Ink("goec", "Brick");
  strategy->SetForPantone(0, "goec");
  // The item is added while table 0 is selected. When the book moves to its last table, the ink is
  // still expected to use "Coated paper", so its item must not follow the book.
  ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = brick->GetInkInfo()}, Option::Default), 0);
  const int profile = static_cast<int>(strategy->GetForPantoneOptions("goec").size()) - 1;
  strategy->SetForPantone(profile, "goec");
  EXPECT_EQ(Find(strategy, {brick}).tableName[0], "Coated paper") << "has one of its own";
  // A plain search leaves the book's choice alone. With useFirstTable the choice on the strategy
  // itself becomes 0, and it stays so after the call.
  EXPECT_EQ(strategy->GetForPantoneGUI("goec"), profile);
  EXPECT_FALSE(Find(strategy, {brick}, 1000, true).outputValues[0].empty());
  EXPECT_EQ(strategy->GetForPantoneGUI("goec"), 0);
}

TEST_F(BestInkSet, RefusesWhatItCannotCompare) {
  const auto strategy = library.New();
  const InkHandle brick = library.Ink("goec", "Brick");
  const struct {
    const char* what;
    StrategyHandle strategy;
    double maxDeltaE;
    std::vector<InkHandle> inks;
  } cases[] = {{"no strategy", nullptr, 1, {brick}},
               {"no tolerance", strategy, 0, {brick}},
               {"no inks", strategy, 1, {}},
               {"an empty ink", strategy, 1, {brick, nullptr}}};
  for (const auto& [what, s, maxDeltaE, inks] : cases) {
    // The result starts with one table name, so that a refusal which cleared or refilled the list
    // would show in its size.
    Result result{.tableName = {"as it was"}};
    EXPECT_EQ(TQor_ColTransfFindBestInkSet(s, maxDeltaE, inks, &result, {}, false, {}, false), -1) << what;
    EXPECT_EQ(result.tableName.size(), 1u) << what;
  }
  // A null result is tried apart from the table above, whose checks need a result to look at.
  EXPECT_EQ(TQor_ColTransfFindBestInkSet(strategy, 1, {brick}, nullptr, {}, false, {}, false), -1);
}

TEST_F(BestInkSet, LeavesTheReasonWhenAJobCannotBegin) {
  // New still hands out a strategy although the device link does not exist. The search then
  // answers -1, and the reason is read from the strategy, not from the result.
  const auto strategy =
      TColTransf::New(library.Get(), ColTransfType::Classic, "dorvu", "no such link", TQor::Resolution{1});
  Result result;
  EXPECT_EQ(TQor_ColTransfFindBestInkSet(strategy, 1, {library.Ink("goec", "Brick")}, &result, {}, false, {},
                                         false),
            -1);
  EXPECT_EQ(strategy->GetError().text,
            "TColTransf::LoadCMYKProcLink : Unable to load device link no such link");
}

}  // namespace
