/*
 * Exercises the functions that deal with the inks of a strategy: its output channels, mappings,
 * modifications, conversions to the destination, and the stabilizing and clean colour settings.
 * Strategies and inks come from a StrategyLibrary made in each test, so changes in one test do not
 * reach another. Most checks follow one pattern: change the strategy through a function, read the
 * result back through its counterpart, then try a bad index, a null or a swapped argument. The
 * first test covers the answers given without a strategy.
 */
#include "tqor/strategy_inks.h"

#include <gtest/gtest.h>

#include "platform/text/messages.h"
#include "strategy/strategies.h"
#include "tqor/clean_colors.h"
#include "tqor/ink_modification.h"
#include "tqor/stabilize.h"

using TQor::InkInfo;
using Level = TQor::ColTransfRecalculateAdvItem;
using Strategy = std::shared_ptr<TColTransf>;

namespace {

std::shared_ptr<TInkModification> Lighter(const char* ink) {
  // The three rows point to single doubles, which fits the one percentage passed with them; more
  // points would need real arrays behind each pointer. Only the first row holds a change, of 10.
  const double percentage = 100, by = 10, none = 0;
  const double* const rows[] = {&by, &none, &none};
  return TQor_InkModificationNew("pms1000c", ink, 1, &percentage, rows, -1);
}

// Counts through the context pointer and returns the new count, so successive calls return 1, 2, 3
// and not 0.
int CountCalls(void* calls, int, int) { return ++*static_cast<int*>(calls); }

}  // namespace

TEST(StrategyInks, OfNoStrategyAreNone) {
  const Strategy none;
  const StrategyLibrary library;
  const InkHandle ink = library.Ink("pms1000c", "Brick");
  double values[7] = {};

  // The calls run while this array is initialised, before the loop checks the first answer; the
  // name tells in a failure message which function gave it.
  const struct {
    const char* name;
    int answer;
  } failures[] = {
      {"SetInksForMC", TQor_ColTransfSetInksForMC(none, {}, {}, {}, nullptr, nullptr)},
      {"AddInkMapping", TQor_ColTransfAddInkMapping(none, "a", "b", "c", "d")},
      {"RemoveInkMapping", TQor_ColTransfRemoveInkMapping(none, 0)},
      {"AddInkBookMapping", TQor_ColTransfAddInkBookMapping(none, "a", "b", "", "", "", "")},
      {"RemoveInkBookMapping", TQor_ColTransfRemoveInkBookMapping(none, 0)},
      {"SetInkModification", TQor_ColTransfSetInkModification(none, Lighter("Brick"))},
      {"RemoveInkModification", TQor_ColTransfRemoveInkModification(none, "pms1000c", "Brick")},
      {"ClearInkModification", TQor_ColTransfClearInkModification(none)},
      {"GetReferenceLab", TQor_ColTransfGetReferenceLab(none, ink, values)},
      {"GetQorConversion", TQor_ColtransfGetQorConversion(none, ink, values, {})},
      {"GetColorimetricConversion", TQor_ColtransfGetColorimetricConversion(none, ink, values, nullptr)},
      {"GetProofConversion", TQor_ColtransfGetProofConversion(none, ink, values)},
      {"GetUnifiedConversion", TQor_ColtransfGetUnifiedConversion(none, ink, values)},
      {"SetStabilizePar", TQor_ColTransfSetStabilizePar(none, TQor_StabilizeParNew({}))},
      {"SetUseStabilizeColorBuilds", TQor_ColTransfSetUseStabilizeColorBuilds(none, 1)},
      {"SetCleanColorsSettings", TQor_ColTransfSetCleanColorsSettings(none, TQor_CleanColorsSettingsNew())},
  };
  for (const auto& [name, answer] : failures) EXPECT_EQ(answer, -1) << name;

  // This table holds the functions themselves, as they share one signature, and the loop calls
  // them. Counts answer 0 without a strategy, not the -1 of the table above, so a host can loop
  // over them without a check.
  const struct {
    const char* name;
    int (*function)(Strategy);
  } counts[] = {
      {"NumberOfOutputInks", TQor_ColTransfGetNumberOfOutputInks},
      {"NumberOfInksInDstProc", TQor_ColTransfGetNumberOfInksInDstProc},
      {"NumberOfExtraOutputInks", TQor_ColTransfGetNumberOfExtraOutputInks},
      {"NumberOfInkMapping", TQor_ColTransfGetNumberOfInkMapping},
      {"NumberOfInkBookMapping", TQor_ColTransfGetNumberOfInkBookMapping},
      {"NumberOfInkModification", TQor_ColTransfGetNumberOfInkModification},
      {"UseStabilizeColorBuilds", TQor_ColTransfGetUseStabilizeColorBuilds},
      {"RefineColorBuildFlags", TQor_ColTransfGetRefineColorBuildFlags},
      {"UseCleanColorBuilds", TQor_ColTransfGetUseCleanColorBuilds},
  };
  for (const auto& [name, function] : counts) EXPECT_EQ(function(none), 0) << name;
  EXPECT_EQ(TQor_ColTransfInkIsProcessInk(none, "process", "Cyan"), 0);

  EXPECT_TRUE(TQor_ColTransfGetNamesOfOutputInks(none, false, false).empty());
  EXPECT_TRUE(TQor_ColTransfGetNamesOfDstProcInks(none).empty());
  // The function returns a reference, so even without a strategy it has to refer to something that
  // outlives the call. Equal addresses show that both calls refer to the same object.
  EXPECT_EQ(&TQor_ColTransfGetNamesOfDstProcInks(none), &TQor_ColTransfGetNamesOfDstProcInks(none));
  EXPECT_TRUE(TQor_ColTransfGetInksForMC(none).empty());
  EXPECT_TRUE(TQor_ColTransfGetDoubleStrikeInksInOutput(none).empty());
  EXPECT_TRUE(TQor_ColTransfGetReferencedInks(none).empty());
  EXPECT_EQ(TQor_ColTransfGetDstInkSetExcludingInksMC(none, true), TQor::InkSet::Unknown);
  EXPECT_FALSE(TQor_ColTransfGetInkModification(none, 0));
  EXPECT_FALSE(TQor_ColTransfGetStabilizePar(none));
  EXPECT_FALSE(TQor_ColTransfGetCleanColorSettings(none));
  // An ink comes back as the same handle when there is nothing to modify it.
  EXPECT_EQ(TQor_ColTransfModifyInk(none, ink), ink);

  // These return nothing to compare; the test only needs them to come back with a null strategy.
  TQor_ColTransfResetInksForMC(none, {}, nullptr, nullptr);
  TQor_ColTransfClearInkMapping(none);
  TQor_ColTransfClearInkBookMapping(none);

  // The buffers start with text so that the empty strings below prove that the function cleared
  // them, although it failed.
  char book[256] = "old", name[256] = "old";
  EXPECT_EQ(TQor_ColTransfGetExtraOutputInk(none, 0, book, name), -1);
  EXPECT_STREQ(book, "");
  EXPECT_STREQ(name, "");
  std::string a = "old", b = a, c = a, d = a, e = a, f = a;
  EXPECT_EQ(TQor_ColTransfGetInkMapping(none, 0, &a, &b, &c, &d), -1);
  EXPECT_EQ(a + b + c + d, "");
  // Only four strings went into the previous call, so e and f still hold "old" and need no refill
  // for the next one.
  a = b = c = d = "old";
  EXPECT_EQ(TQor_ColTransfGetInkBookMapping(none, 0, &a, &b, &c, &d, &e, &f), -1);
  EXPECT_EQ(a + b + c + d + e + f, "");
  // Mapping fails here, but the outputs receive the ink that was asked for, so a caller that
  // ignores the -1 goes on with the unmapped ink.
  EXPECT_EQ(TQor_ColTransfMapInk(none, "pms1000c", "Brick", &a, &b), -1);
  EXPECT_EQ(a + b, "pms1000cBrick");
}

TEST(StrategyInks, AreTheChannelsOfItsOutput) {
  const StrategyLibrary library;
  const Strategy strategy = library.New(kCoated, kSevenInks);
  strategy->AddExtraOutputInk({"pms1000c", "Brick"});
  // Seven inks of the destination process plus the extra Brick make 8; the count of the process
  // alone stays at 7.
  EXPECT_EQ(TQor_ColTransfGetNumberOfOutputInks(strategy), 8);
  EXPECT_EQ(TQor_ColTransfGetNumberOfInksInDstProc(strategy), 7);
  const auto& inks = TQor_ColTransfGetNamesOfDstProcInks(strategy);
  ASSERT_EQ(inks.size(), 7u);
  EXPECT_EQ(inks[6], InkInfo("ClassicColors", "Violet"));
  // The address is kept to show that a second call neither rebuilds nor moves the list. Callers
  // may hold such a pointer only as long as the strategy does not change.
  const InkInfo* const violet = &inks[6];
  EXPECT_EQ(&TQor_ColTransfGetNamesOfDstProcInks(strategy)[6], violet) << "stays while nothing changes";
  EXPECT_EQ(TQor_ColTransfGetNumberOfExtraOutputInks(strategy), 1);
  char book[256], name[256] = "old";
  // Index 1 is one past the only extra ink. Here the buffer keeps its text, unlike the call
  // without a strategy, which empties it.
  EXPECT_EQ(TQor_ColTransfGetExtraOutputInk(strategy, 1, book, name), -1);
  EXPECT_STREQ(name, "old");
  EXPECT_EQ(TQor_ColTransfGetExtraOutputInk(strategy, 0, book, name), 0);
  EXPECT_STREQ(book, "pms1000c");
  EXPECT_STREQ(name, "Brick");
  // Case does not matter for the name, as "cyan" finds the ink. Violet is a channel of this output
  // too, but its book is not "process", and the answer is 0.
  EXPECT_EQ(TQor_ColTransfInkIsProcessInk(strategy, "process", "cyan"), 1);
  EXPECT_EQ(TQor_ColTransfInkIsProcessInk(strategy, "ClassicColors", "Violet"), 0);

  int calls = 0;
  // Copies the two inks, so the comparison below does not depend on the referenced list after the
  // strategy has changed.
  const std::vector<InkInfo> free{inks[4], inks[5]};
  EXPECT_EQ(TQor_ColTransfSetInksForMC(strategy, free, Level::None, Level::None, CountCalls, &calls), 0);
  EXPECT_EQ(TQor_ColTransfGetInksForMC(strategy), free);
  // Without the inks at 4 and 5, five of the seven remain: the four process inks and Violet, which
  // was at 6.
  EXPECT_EQ(TQor_ColTransfGetDstInkSetExcludingInksMC(strategy, true), TQor::InkSet::CMYKV);
  // The 8 output channels less the 2 inks set above give 6; with the two flags exchanged, all 8
  // are named.
  EXPECT_EQ(TQor_ColTransfGetNamesOfOutputInks(strategy, false, true).size(), 6u);
  EXPECT_EQ(TQor_ColTransfGetNamesOfOutputInks(strategy, true, false).size(), 8u);
  EXPECT_TRUE(TQor_ColTransfGetDoubleStrikeInksInOutput(strategy).empty());
  TQor_ColTransfResetInksForMC(strategy, Level::None, nullptr, nullptr);
  EXPECT_TRUE(TQor_ColTransfGetInksForMC(strategy).empty());
}

TEST(StrategyInks, AreMappedToOthers) {
  const StrategyLibrary library;
  const Strategy strategy = library.New();
  ASSERT_EQ(TQor_ColTransfAddInkMapping(strategy, "pms1000c", "Brick", "goec", "Moss"), 0);
  ASSERT_EQ(TQor_ColTransfAddInkBookMapping(strategy, "pms1000c", "goec", "1", "2", "3", "4"), 0);
  EXPECT_EQ(TQor_ColTransfGetNumberOfInkMapping(strategy), 1);
  EXPECT_EQ(TQor_ColTransfGetNumberOfInkBookMapping(strategy), 1);

  std::string a, b, c, d, e, f;
  // Both mappings fit Brick, and the one for the single ink wins: the book mapping alone would
  // give "goecBrick".
  EXPECT_EQ(TQor_ColTransfMapInk(strategy, "pms1000c", "Brick", &a, &b), 0);
  EXPECT_EQ(a + b, "goecMoss");
  // Sand has no mapping of its own, so the book mapping applies, which changes the book and keeps
  // the name.
  EXPECT_EQ(TQor_ColTransfMapInk(strategy, "pms1000c", "Sand", &a, &b), 0);
  EXPECT_EQ(a + b, "goecSand");
  // Empties the queue, so the message read below stems from the calls that follow.
  TakeMessages();
  // An ink without a name cannot be mapped, and the results of the previous call must not remain
  // in the outputs.
  EXPECT_EQ(TQor_ColTransfMapInk(strategy, "pms1000c", "", &a, &b), -1);
  EXPECT_EQ(a + b, "");
  EXPECT_EQ(TQor_ColTransfMapInk(strategy, "pms1000c", "Sand", &a, nullptr), -1);
  EXPECT_EQ(TakeMessages().back().text,
            "TColTransf::MapInk : Unable to map ink to strategy : output buffer not allocated");

  EXPECT_EQ(TQor_ColTransfGetInkMapping(strategy, 0, &a, &b, &c, &d), 0);
  EXPECT_EQ(a + b + c + d, "pms1000cBrickgoecMoss");
  // An index past the end fails without touching the strings, so they still hold the mapping read
  // before.
  EXPECT_EQ(TQor_ColTransfGetInkMapping(strategy, 1, &a, &b, &c, &d), -1);
  EXPECT_EQ(a, "pms1000c") << "as before";
  EXPECT_EQ(TQor_ColTransfGetInkBookMapping(strategy, 0, &a, &b, &c, &d, &e, &f), 0);
  EXPECT_EQ(a + b + c + d + e + f, "pms1000cgoec1234");
  // One missing output among six makes the whole call fail, and the strings that were given keep
  // their text.
  EXPECT_EQ(TQor_ColTransfGetInkBookMapping(strategy, 0, &a, nullptr, &c, &d, &e, &f), -1);
  EXPECT_EQ(a, "pms1000c") << "as before";
  // With a negative index the given strings are emptied despite the missing ones. f was not passed
  // and keeps the "4" read above, so the sum of the four is "4".
  EXPECT_EQ(TQor_ColTransfGetInkBookMapping(strategy, -1, &a, &b, &c, nullptr, nullptr, nullptr), -1);
  EXPECT_EQ(a + b + c + f, "4");

  EXPECT_EQ(TQor_ColTransfRemoveInkMapping(strategy, 1), -1);
  EXPECT_EQ(TQor_ColTransfRemoveInkMapping(strategy, 0), 0);
  EXPECT_EQ(TQor_ColTransfRemoveInkBookMapping(strategy, -1), -1);
  EXPECT_EQ(TQor_ColTransfRemoveInkBookMapping(strategy, 0), 0);
  // This covers both kinds of mapping, so it is false only after the ink mapping and the book
  // mapping are both gone.
  EXPECT_FALSE(strategy->HasInkMappings());
  TQor_ColTransfAddInkMapping(strategy, "pms1000c", "Brick", "goec", "Moss");
  TQor_ColTransfAddInkBookMapping(strategy, "pms1000c", "goec", "", "", "", "");
  TQor_ColTransfClearInkMapping(strategy);
  EXPECT_EQ(TQor_ColTransfGetNumberOfInkMapping(strategy), 0);
  TQor_ColTransfClearInkBookMapping(strategy);
  EXPECT_FALSE(strategy->HasInkMappings());
}

TEST(StrategyInks, AreModified) {
  const StrategyLibrary library;
  const Strategy strategy = library.New();
  const InkHandle brick = library.Ink("pms1000c", "Brick");
  EXPECT_EQ(TQor_ColTransfSetInkModification(strategy, nullptr), -1);
  ASSERT_EQ(TQor_ColTransfSetInkModification(strategy, Lighter("Brick")), 0);
  EXPECT_EQ(TQor_ColTransfGetNumberOfInkModification(strategy), 1);
  EXPECT_STREQ(TQor_InkModificationGetInkName(TQor_ColTransfGetInkModification(strategy, 0)), "Brick");
  // The only modification has index 0, so these are the nearest indices on either side of it.
  for (const int index : {-1, 1}) EXPECT_FALSE(TQor_ColTransfGetInkModification(strategy, index));
  // A modified ink is another object; the handle passed in is not the one returned. Once the
  // modification is removed, the same handle comes back.
  EXPECT_NE(TQor_ColTransfModifyInk(strategy, brick), brick);
  // With book and ink exchanged nothing matches, yet the answer is 0. A caller cannot take 0 as
  // proof that something was removed, and has to look at the count; only the null book below gives
  // -1.
  EXPECT_EQ(TQor_ColTransfRemoveInkModification(strategy, "Brick", "pms1000c"), 0);
  EXPECT_EQ(TQor_ColTransfGetNumberOfInkModification(strategy), 1) << "the book comes first";
  EXPECT_EQ(TQor_ColTransfRemoveInkModification(strategy, "pms1000c", "Brick"), 0);
  EXPECT_EQ(TQor_ColTransfRemoveInkModification(strategy, nullptr, "Brick"), -1);
  EXPECT_EQ(TQor_ColTransfModifyInk(strategy, brick), brick);
  TQor_ColTransfSetInkModification(strategy, Lighter("Sand"));
  EXPECT_EQ(TQor_ColTransfClearInkModification(strategy), 0);
  EXPECT_EQ(TQor_ColTransfGetNumberOfInkModification(strategy), 0);
}

TEST(StrategyInks, BecomeInksOfTheDestination) {
  const StrategyLibrary library;
  const Strategy strategy = library.New();
  const InkHandle brick = library.Ink("pms1000c", "Brick");
  double lab[3];
  ASSERT_EQ(TQor_ColTransfGetReferenceLab(strategy, brick, lab), 0);
  const auto own = brick->GetLabValue(nullptr, nullptr, TInk::RelativeTo::light);
  // The Lab value for the strategy need not equal that of the ink itself, so the second component
  // is only compared within 10.
  EXPECT_NEAR(lab[1], (*own)[1], 10);
  EXPECT_EQ(TQor_ColTransfGetReferenceLab(strategy, brick, nullptr), -1);

  const auto proof = library.New(kCoated, kUncoated, TQor::ColTransfType::Proof);
  using Values = double*;
  // Starts at a value that is neither yes nor no, so the 0 expected after the loop must have been
  // written by the conversion.
  int isStabilized = -1;
  // The kinds of conversion differ in what they return on success: 4 for the first two, 0 for the
  // last two. Callers should therefore test for a negative answer and not for a nonzero one.
  const struct {
    const char* how;
    int answer;
    std::function<int(const InkHandle&, Values)> convert;
  } cases[] = {
      {"profile", 4,
       [&](auto& ink, Values v) { return TQor_ColtransfGetQorConversion(strategy, ink, v, {}); }},
      {"colour", 4,
       [&](auto& ink, Values v) {
         return TQor_ColtransfGetColorimetricConversion(strategy, ink, v, &isStabilized);
       }},
      {"proof", 0, [&](auto& ink, Values v) { return TQor_ColtransfGetProofConversion(proof, ink, v); }},
      {"link", 0, [&](auto& ink, Values v) { return TQor_ColtransfGetUnifiedConversion(strategy, ink, v); }},
  };
  for (const auto& [how, answer, convert] : cases) {
    // The destination has four inks, and the fifth place stays at -1 unless a conversion writes
    // too far.
    double values[5] = {-1, -1, -1, -1, -1};
    EXPECT_EQ(convert(brick, values), answer) << how;
    // Brick is magenta and yellow.
    EXPECT_GT(values[0], 0.5) << how;
    // Here 1 is no ink and 0 is solid, so cyan lies above 0.5 while magenta and yellow lie below
    // it.
    EXPECT_LT(values[1], 0.5) << how;
    EXPECT_LT(values[2], 0.5) << how;
    EXPECT_EQ(values[4], -1) << how;
    EXPECT_EQ(convert(nullptr, values), -1) << how;
    EXPECT_EQ(convert(brick, nullptr), -1) << how;
  }
  EXPECT_EQ(isStabilized, 0);
  strategy->AddInkMapping({{"pms1000c", "Plum"}, {"goec", "Moss"}});
  // The target of a mapping counts as a referenced ink, although no item of the strategy was made
  // for it.
  EXPECT_TRUE(TQor_ColTransfGetReferencedInks(strategy).contains({"goec", "Moss"}));
}

// Records what each kind of conversion gives for two inks, maps each ink to the other, and expects
// the two results to change places.
TEST(StrategyInks, ThatAreExchangedPrintOneAnother) {
  const StrategyLibrary library;
  const Strategy strategy = library.New(), proof = library.New(kCoated, kCoated, TQor::ColTransfType::Proof);
  const std::pair<const char*, std::function<int(const InkHandle&, double*)>> cases[] = {
      {"profile", [&](auto& ink, double* v) { return TQor_ColtransfGetQorConversion(strategy, ink, v); }},
      {"colour",
       [&](auto& ink, double* v) { return TQor_ColtransfGetColorimetricConversion(strategy, ink, v); }},
      {"proof", [&](auto& ink, double* v) { return TQor_ColtransfGetProofConversion(proof, ink, v); }},
      {"link", [&](auto& ink, double* v) { return TQor_ColtransfGetUnifiedConversion(strategy, ink, v); }}};
  const InkHandle brick = library.Ink("pms1000c", "Brick"), moss = library.Ink("goec", "Moss");
  std::array<std::array<double, 4>, std::size(cases)> ofBrick, ofMoss;
  for (std::size_t i = 0; i < std::size(cases); ++i) {
    // Success is 0 or 4 depending on the conversion, so only negative answers are ruled out.
    ASSERT_GE(cases[i].second(brick, ofBrick[i].data()), 0) << cases[i].first;
    ASSERT_GE(cases[i].second(moss, ofMoss[i].data()), 0) << cases[i].first;
  }
  // The list copies the pointers, not the strategies, so the mappings reach the same objects that
  // the lambdas above refer to.
  for (const Strategy& exchanging : {strategy, proof}) {
    exchanging->AddInkMapping({{"pms1000c", "Brick"}, {"goec", "Moss"}});
    // The second mapping leads back to the first ink. A mapping must therefore be applied just
    // once: following it on from Moss would end at Brick again, and the values would not change.
    exchanging->AddInkMapping({{"goec", "Moss"}, {"pms1000c", "Brick"}});
  }
  for (std::size_t i = 0; i < std::size(cases); ++i) {
    std::array<double, 4> values;
    cases[i].second(brick, values.data());
    // The values are compared exactly, since a mapped ink has to take the very path of the ink it
    // is mapped to.
    EXPECT_EQ(values, ofMoss[i]) << cases[i].first;
    cases[i].second(moss, values.data());
    EXPECT_EQ(values, ofBrick[i]) << cases[i].first;
  }
}

TEST(StrategyInks, AreMadeStableAndClean) {
  const StrategyLibrary library;
  const Strategy strategy = library.New();
  const auto par = TQor_ColTransfGetStabilizePar(strategy);
  // This changes only the copy that the caller holds. The strategy takes it over when
  // SetStabilizePar is called, which is why the two differ on the next line and agree after that.
  ASSERT_EQ(TQor_StabilizeParSetMaxNrInks(par, true, 2, 1), 0);
  EXPECT_FALSE(TQor_StabilizeParEqual(par, TQor_ColTransfGetStabilizePar(strategy))) << "a copy";
  EXPECT_EQ(TQor_ColTransfSetStabilizePar(strategy, par), 0);
  EXPECT_TRUE(TQor_StabilizeParEqual(par, TQor_ColTransfGetStabilizePar(strategy)));
  EXPECT_EQ(TQor_ColTransfSetUseStabilizeColorBuilds(strategy, 2), 0);
  // The setting is a number and not a flag, so 2 must not come back as 1.
  EXPECT_EQ(TQor_ColTransfGetUseStabilizeColorBuilds(strategy), 2);
  EXPECT_EQ(
      TQor_ColTransfGetRefineColorBuildFlags(library.New(kCoated, kUncoated, TQor::ColTransfType::Orlend)),
      3);

  const auto clean = TQor_ColTransfGetCleanColorSettings(strategy);
  TQor_CleanColorsSettingsAddPrimary(clean, 1);
  // A primary was added to the settings the caller holds, but clean colours remain off until those
  // settings are given back to the strategy.
  EXPECT_EQ(TQor_ColTransfGetUseCleanColorBuilds(strategy), 0);
  EXPECT_EQ(TQor_ColTransfSetCleanColorsSettings(strategy, clean), 0);
  EXPECT_EQ(TQor_ColTransfGetUseCleanColorBuilds(strategy), 1);
  // Null settings answer 1, whereas a missing strategy answers -1 in the first test, so the two
  // cases can be told apart.
  EXPECT_EQ(TQor_ColTransfSetCleanColorsSettings(strategy, nullptr), 1);
}
