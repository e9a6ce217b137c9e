/*
 * Changes the settings, the press or the inks under strategies that already have items for inks,
 * and checks what the items hold and print afterwards. What the user has chosen has to stay as far
 * as the press and the requested level allow it; the rest has to come out as if the item had just
 * been added. Such a change comes either from a setter on a strategy in memory, or from a press or
 * book that is saved again, which shows when the strategy is next read from TColTransfFac. Values
 * go in from 1 for no ink down to 0 for full ink, while ValuesOf gives percents: 0.3 becomes 70.
 */
#include <gmock/gmock.h>

#include <boost/filesystem/operations.hpp>
#include <functional>
#include <map>
#include <regex>

#include "devicelink/black/tgcrblackgenerationveltrapreset.h"
#include "ink/tprocink.h"
#include "platform/files/files.h"
#include "strategy/strategies.h"
#include "strategy/strategy_items.h"
#include "strategy/tcoltransf_fac.h"
#include "tqor/inkdatabase.h"

using testing::DoubleNear;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pointwise;
using TQor::InkInfo;
using Level = TQor::ColTransfRecalculateAdvItem;
using Option = TQor::ColTransfInkOption;
using Type = TQor::ColTransfType;

// What items print after a change of the settings, the press or the inks.
namespace {

// One strategy gets its item before the setting and the other after it, and both must print the
// same bytes. The order in which a user works may thus not matter, for any setting, kind and
// option in the loops.
TEST_F(StrategyItems, PrintTheSameWheneverASettingIsMade) {
  TStabilizePar twoInks(Type::Orlend);
  twoInks.maxNrInks = {.isOn = true, .count = 2, .deltaE = 100};
  twoInks.totalDeltaE = 100;
  TGcrBlackGenerationVeltraPreset preset(library.Get(), "Mine");
  ASSERT_EQ(preset.Save("Mine"), 0);
  using S = TColTransf;
  // Where a call takes a level it gets None, so no new values are asked for and the items must
  // follow the setting by themselves. Some lambdas refer to twoInks and preset, which therefore
  // have to outlive the map.
  const std::map<std::string, std::function<void(S&)>> settings{
      {"press", [](S& s) { s.SetSrcDstProfiles(kCoated, kUncoated, Level::None, {}, {}); }},
      {"processes and light",
       [](S& s) {
         s.SetSrcDstProfiles("Sample press", "CMYKOGV_ClassicColors", Level::None, {}, {});
         s.SetIlluminantName("CIE Illuminant A");
       }},
      {"intent", [](S& s) { s.SetRenderingIntent(TQor::RenderingIntent::Absolute); }},
      {"inks matched", [](S& s) { s.SetInksOrSolidsMatch(TQor::ColTransfMatch::Inks); }},
      {"solids matched", [](S& s) { s.SetInksOrSolidsMatch(TQor::ColTransfMatch::Solids); }},
      {"substrate", [](S& s) { s.SetOverruleSubstrateColor("pms1000c", "Sand"); }},
      {"free inks",
       [](S& s) {
         s.SetInksForMC({kOrange, kCyan}, Level::None, Level::None);
       }},
      {"policy of a measured press",
       [](S& s) {
         s.SetSrcDstProfiles(kCoated, "CMYKOGV_ClassicColors", Level::None, {}, {});
         s.SetCMYKPolicyForSpecialInks(TQor::CmykPolicy::Always, 0);
       }},
      {"black", [](S& s) { s.SetSpecialBlackGeneration(TQor::BlackGeneration::Maximum); }},
      {"preset", [&](S& s) { s.SetProcessGCRParam(preset.MakeSet()); }},
      {"table", [](S& s) { s.SetSpecialUseB2A(false); }},
      {"coverage", [](S& s) { s.SetMaxCoverage(120); }},
      {"difference", [](S& s) { s.SetDifferenceFunction(TQor::DifferenceFunction::CIE2000); }},
      {"rules", [&](S& s) { s.SetStabilizePar(twoInks); }},
      {"stable builds",
       [&](S& s) {
         s.SetStabilizePar(twoInks);
         s.SetUseStabilizeColorBuilds(1);
       }},
      {"modification", [](S& s) {
         s.SetInkModification({.ink = kBrick, .labOffsets = {{100, {10, -20, 0}}}});
       }}};
  // Counts for each setting how many combinations of kind and option it made print something else.
  std::map<std::string, int> changed;
  for (const Type type : {Type::Classic, Type::Orlend, Type::Digital, Type::Proof}) {
    // A pair holds the option with which the item is added and the one it is changed to. Beginning
    // with Default tests items that were left to the strategy, also when they get custom values
    // later; the pairs added below begin with a chosen option.
    std::vector<std::pair<Option, Option>> chosen{{Option::Default, Option::Default},
                                                  {Option::Default, Option::CustomValues}};
    for (const Option option : GetInkOptions(type)) chosen.emplace_back(GetInkOptions(type).front(), option);
    for (const auto& [begin, option] : chosen) {
      const auto add = [&](S& strategy) {
        EXPECT_EQ(strategy.AdvItemAdd(-1, {.ink = kBrick}, begin), 0);
        // AdvItemChange wants the option as an index for this item, which AdvItemMapOption finds.
        EXPECT_EQ(strategy.AdvItemChange(0, {}, strategy.AdvItemMapOption(0, option)), 0);
      };
      for (const auto& [name, set] : settings) {
        // Both are made anew for each setting, as the settings would otherwise add up.
        const auto first = New(type, kSevenInks), last = New(type, kSevenInks);
        add(*first);
        // Printing at this point also gives first the chance to keep values from before the
        // setting. If it went on using them, it would differ from last, which has no item until
        // the setting is made.
        const auto before = PrintTints(*first);
        set(*first);
        set(*last);
        add(*last);
        const auto printed = PrintTints(*first);
        EXPECT_EQ(printed, PrintTints(*last))
            << name << ", kind " << static_cast<int>(type) << ", " << GetInkOptionName(option);
        EXPECT_EQ(OptionOf(*first), OptionOf(*last)) << name;
        changed[name] += printed != before;
      }
    }
  }
  // A setting without any effect would let first and last agree without proving a thing, so each
  // must have changed the print at least once.
  for (const auto& [name, options] : changed) EXPECT_GT(options, 0) << name;
}

TEST_F(StrategyItems, AreStabilizedByTheSettingUnlessTheUserHasChosen) {
  const auto strategy = New(Type::Orlend);
  // This item is left to the strategy, while the next two have an option that was chosen.
  ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kBrick}, Option::Default), 0);
  ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kSand}, Option::BestMatch), 0);
  ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kMoss}, Option::StabilizedColorBuild), 0);
  const auto strategies = library.Get()->GetColTransfFac();
  ASSERT_EQ(strategies->SaveColTransf(strategy, "Day", TColTransfFac::Existing::keep), 0);
  // With the setting off, the first two items both show BestMatch. That one was left at Default
  // and the other chosen can't be seen from the option, so the stored data has to keep the
  // difference for the loop below to work.
  const auto stored = strategies->GetColTransf("Day", TColTransfFac::Share::copy);
  for (const bool isStable : {true, false}) {
    stored->SetUseStabilizeColorBuilds(isStable);
    EXPECT_EQ(OptionOf(*stored), isStable ? Option::StabilizedColorBuild : Option::BestMatch);
    EXPECT_EQ(OptionOf(*stored, 1), Option::BestMatch);
    EXPECT_EQ(OptionOf(*stored, 2), Option::StabilizedColorBuild);
  }
}

// An ink of white goes on white when the press gets other inks.
TEST_F(StrategyItems, KeepTheValuesOfExtraInksWithThese) {
  const auto strategy = New(Type::Classic);
  // These two calls make the custom values one longer: behind the four inks of the press comes one
  // for Sand.
  strategy->AddExtraOutputInk(kSand);
  strategy->AddExtraOutputInkToCustomValues(0);
  // This is half black and full Sand, in percents 0, 0, 0, 50, 100.
  const Values given{1, 1, 1, 0.5, 0};
  ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kBrick, .values = given}, Option::CustomValues), 0);
  // The three inks that the larger press adds get 0 percent, and Sand moves behind them from index
  // 4 to 7. Back on four inks it stands at 4 again, still with 100.
  strategy->SetSrcDstProfiles(kCoated, kSevenInks, Level::None, {}, {});
  EXPECT_THAT(ValuesOf(*strategy), ElementsAre(0, 0, 0, 50, 0, 0, 0, 100));
  strategy->SetSrcDstProfiles(kCoated, kCoated, Level::None, {}, {});
  EXPECT_THAT(ValuesOf(*strategy), ElementsAre(0, 0, 0, 50, 100));
}

// The press is made anew with inks in another order, without one, and as it was.
TEST_F(StrategyItems, PrintWithTheInksThatTheirValuesAreFor) {
  // The list is taken by value because the process inks are put in front of it. With these first,
  // the index 3 in kInk means Black, whatever follows.
  const auto makePress = [&](std::vector<InkInfo> further) {
    TProcInk::Inks made{.inks = {}, .kInk = 3};
    further.insert(further.begin(),
                   {kCyan, {"process", "Magenta"}, {"process", "Yellow"}, {"process", "Black"}});
    for (const InkInfo& ink : further)
      made.inks.push_back(library.Get()->GetInkDatabase()->NewInkByInfo(ink));
    ASSERT_EQ(std::make_shared<TProcInk>(library.Get(), made)->Save("Cartons", true), 0);
  };
  makePress({kOrange, kGreen});
  // The table follows the order in which the press has just been made, with orange before green:
  // 0.5 and 0.2 are 50 percent yellow and 80 percent orange.
  AddTable(kMoss, TQor::InkSet::CMYKRG, "cartons", {1, 1, 0.5, 1, 0.2, 1});
  const auto first = New(Type::Classic, "Cartons");
  first->AddExtraOutputInk(kSand);
  first->AddExtraOutputInkToCustomValues(0);
  // In percents this is yellow 50, orange 70, green 0 and, for the extra ink, Sand 10.
  const Values brand{1, 1, 0.5, 1, 0.3, 1, 0.9};
  ASSERT_EQ(first->AdvItemAdd(-1, {.ink = kBrick, .values = brand}, Option::CustomValues), 0);
  ASSERT_EQ(first->AdvItemAdd(-1, {.ink = kMoss}, Option::Default), 0);
  // Index 0 takes the first option for this ink. The check that follows makes sure that it is the
  // table, without which the expected table values below would mean nothing.
  ASSERT_EQ(first->AdvItemChange(1, {}, 0), 0);
  ASSERT_EQ(OptionOf(*first, 1), Option::ConversionTable);

  const auto strategies = library.Get()->GetColTransfFac();
  const auto save = [&](const std::shared_ptr<TColTransf>& strategy) {
    return strategies->SaveColTransf(strategy, "Brand", TColTransfFac::Existing::replace);
  };
  ASSERT_EQ(save(first), 0);
  const struct {
    std::vector<InkInfo> further;
    // An empty table means that the case doesn't look at the item of Moss.
    Values brand, table;
    std::string lacks;
  } cases[] = {
      {{kGreen, kOrange}, {0, 0, 50, 0, 0, 70, 10}, {0, 0, 50, 0, 0, 80, 0}, ""},
      {{kGreen}, {0, 0, 50, 0, 0, 10}, {}, "The press Cartons lacks Orange, with which Brick should"},
      {{}, {0, 0, 50, 0, 10}, {}, "lacks Orange"},
      {{kOrange, kGreen}, {0, 0, 50, 0, 70, 0, 10}, {}, ""}};
  // Two strategies go through the presses: first stays in memory, while the other is read in each
  // round from what the round before has saved. The last case wants the 70 percent orange back, so
  // that value has to outlast two presses without orange, and being saved while they are in use.
  for (const auto& [further, values, table, lacks] : cases) {
    SCOPED_TRACE(further.size());
    makePress(further);
    const auto strategy = strategies->GetColTransf("Brand", TColTransfFac::Share::copy);
    for (const auto& each : {first, strategy}) {
      // A value belongs to its ink and not to its place: when green comes first, the 70 of orange
      // moves from index 4 to 5. The tolerance is for differences such as 1 - 0.9, which binary
      // numbers don't hold exactly.
      EXPECT_THAT(ValuesOf(*each), Pointwise(DoubleNear(1e-9), values));
      if (!table.empty()) {
        EXPECT_THAT(ValuesOf(*each, 1), Pointwise(DoubleNear(1e-9), table));
      }
    }
    EXPECT_THAT(strategy->GetError().text, HasSubstr(lacks));
    // HasSubstr with an empty text matches everything, so this check is needed to find a notice
    // where none is due.
    EXPECT_EQ(strategy->GetError().text.empty(), lacks.empty());
    const std::vector<InkHandle> inks{library.Ink("pms1000c", "Brick")};
    // A press that lacks an ink can still print: InitConvert returns 0, and the notice is there
    // afterwards as well.
    EXPECT_EQ(strategy->InitConvert({.inks = inks}), 0);
    EXPECT_THAT(strategy->GetError().text, HasSubstr(lacks));
    EXPECT_EQ(save(strategy), 0);
  }
}

// A press that is made of inks of its own book calls them otherwise.
TEST_F(StrategyItems, TakeTheirValuesToTheSameInksOfAnotherPress) {
  const auto inks = library.Get()->GetInkDatabase();
  ASSERT_EQ(TIDB_CreateInkBook(library.handle, "House", nullptr, 1, 2, 2), 0);
  TProcInk::Inks made{.inks = {}, .kInk = 3};
  for (const char* name : {"Cyan", "Magenta", "Yellow", "Black"}) {
    // The inks are copies of the process inks under other names. Looking for "Cyan" by name would
    // find nothing on this press, so the inks have to be recognized by what they are.
    const std::string own = "Our " + std::string(name);
    ASSERT_TRUE(inks->AddInk("House", {}, *library.Ink("process", name), own));
    made.inks.push_back(inks->NewInkByName("House", own));
  }
  ASSERT_TRUE(inks->SaveBook("House"));
  ASSERT_EQ(std::make_shared<TProcInk>(library.Get(), made)->Save("House press", true), 0);
  // As percents these are 0, 80, 70 and 10. No two are equal, so a value that lands on the wrong
  // ink is noticed.
  const Values values{1, 0.2, 0.3, 0.9};
  for (const Type type : {Type::Classic, Type::Orlend, Type::Digital, Type::Proof}) {
    const auto strategy = New(type);
    ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kBrick, .values = values}, Option::CustomValues), 0);
    // One strategy goes to the press with the other names and then to one with the usual names, so
    // the values have to come through both changes.
    for (const char* press : {"House press", kUncoated}) {
      strategy->SetSrcDstProfiles(kCoated, press, Level::None, {}, {});
      EXPECT_THAT(ValuesOf(*strategy), Pointwise(DoubleNear(1e-9), {0, 80, 70, 10}))
          << static_cast<int>(type) << " " << press;
    }
  }
}

TEST_F(StrategyItems, AreConvertedAnewByLevel) {
  // All items get these values and Lab colours, whether their option needs them or not. What is
  // left of them tells later if an item was made anew.
  const Values given{0.5, 0.5, 0.5, 0.5};
  const AdvOptItem::Lab lab{50, 10, -20};
  const struct {
    InkInfo ink;
    Option option;
    // The lowest level at which the item is made anew. Levels rise from None to All, so WithValues
    // reaches the first five items and leaves Orange and Green as they are.
    Level from;
  } items[] = {{kBrick, Option::DigitalOutputProfile, Level::Converted},
               {kSand, Option::StabilizedColorBuild, Level::Converted},
               {kMoss, Option::CustomValues, Level::WithValues},
               {kPlum, Option::RefinedOutputProfileValues, Level::WithValues},
               {kBlue, Option::RefinedOnThePress, Level::WithValues},
               {kOrange, Option::KeepInOutput, Level::All},
               {kGreen, Option::DoNotProof, Level::All}};
  for (const Level level : {Level::None, Level::Converted, Level::WithValues, Level::All}) {
    const auto strategy = New(Type::Digital);
    for (const auto& [ink, option, from] : items)
      ASSERT_EQ(strategy->AdvItemAdd(
                    -1, {.ink = ink, .values = given, .measuredLab = lab, .adjustedTargetLab = lab}, option),
                0);
    int calls = 0;
    strategy->AdvItemUpdateAll(level, [&](int total, int done) {
      // Progress is told for all seven items in turn, from 1 to 7, even at Level::None, which
      // makes none of them anew.
      EXPECT_EQ(total, 7);
      EXPECT_EQ(done, ++calls);
    });
    EXPECT_EQ(calls, 7);
    for (int i = 0; i < 7; ++i) {
      SCOPED_TRACE(testing::Message() << "level " << static_cast<int>(level) << ", item " << i);
      const auto& [ink, option, from] = items[i];
      const bool isNew = level >= from;
      const AdvOptItem& item = *strategy->GetAdvItem(i);
      // Brick has this option from the start, so for Brick it's the measured colour in the next
      // check that shows whether anything was done.
      EXPECT_EQ(item.option, isNew ? Option::DigitalOutputProfile : option);
      EXPECT_EQ(item.measuredLab.has_value(), !isNew);
      // Among the items that stay, RefinedOnThePress alone keeps an adjusted target. The others
      // have lost it even at Level::None.
      EXPECT_EQ(item.adjustedTargetLab.has_value(), !isNew && option == Option::RefinedOnThePress);
      if (isNew) {
        EXPECT_THAT(ValuesOf(*strategy, i),
                    Pointwise(DoubleNear(1e-9),
                              Converted(*strategy, library.Ink(ink.GetBookName(), ink.GetInkName()))));
      }
    }
    // There is an extra output ink as long as Orange is kept in the output, which ends when
    // Level::All makes that item anew too.
    EXPECT_EQ(strategy->GetSettings().extraOutputInks.empty(), level == Level::All);
  }
}

TEST_F(StrategyItems, FollowTheirInkAndTheirPressUnlessTheUserHasSetThem) {
  constexpr const char *kPress = "House press", *kBook = "House colours", *kName = "Day";
  const auto inks = library.Get()->GetInkDatabase();
  const auto processes = library.Get()->GetProcFac();
  const auto strategies = library.Get()->GetColTransfFac();
  // The strategy knows its press by name, so saving a copy of another process under kPress changes
  // the press beneath it.
  const auto setPress = [&](const char* to) {
    return processes->FindProc(to)->Copy(kPress)->Save(kPress, true) == 0;
  };
  // Leaf and Logo get the same colour each time, so any difference between their items comes from
  // how these were added.
  const auto setInks = [&](const char* to) {
    const InkHandle ink = library.Ink("pms1000c", to);
    for (const char* name : {"Leaf", "Logo"})
      if (!inks->AddInk(kBook, {}, *ink, name, TInkDatabase::Existing::replace)) return false;
    return inks->SaveBook(kBook);
  };
  ASSERT_TRUE(inks->CreateBook(kBook, {1, 2, 2}, TQor::InkBookType::Local));
  const Values told{0.2, 1, 0.5, 1}, percents{80, 0, 50, 0};
  // These are the options that an item left at Default has in the two kinds. Logo thus differs
  // from Leaf in being set by the user, not in how it would be converted.
  for (const auto& [type, option] :
       {std::pair(Type::Orlend, Option::BestMatch), {Type::Digital, Option::DigitalOutputProfile}}) {
    SCOPED_TRACE(static_cast<int>(type));
    // The round before has ended with the inks of Sand on kCoated, so both are set back.
    ASSERT_TRUE(setPress(kUncoated) && setInks("Brick"));
    const auto strategy = New(type, kPress);
    ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = {kBook, "Leaf"}}, Option::Default), 0);
    ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = {kBook, "Logo"}, .values = told}, option), 0);
    ASSERT_EQ(strategies->SaveColTransf(strategy, kName, TColTransfFac::Existing::replace), 0);
    strategies->Synchronize();
    const std::string hash = strategies->GetContentHash(kName);
    // The changes add up: the press is replaced while the inks already have the colour of Sand.
    for (const auto& change :
         {std::function([&] { return setInks("Sand"); }), std::function([&] { return setPress(kCoated); })}) {
      const Values before = ValuesOf(*strategies->GetColTransf(kName));
      ASSERT_TRUE(change());
      const auto stored = strategies->GetColTransf(kName, TColTransfFac::Share::copy);
      // This shows that the change mattered to Leaf at all; the comparison with Converted then
      // shows that the new values are the right ones.
      EXPECT_NE(ValuesOf(*stored), before);
      EXPECT_THAT(ValuesOf(*stored),
                  Pointwise(DoubleNear(1e-9), Converted(*stored, library.Ink(kBook, "Leaf"))));
      EXPECT_THAT(ValuesOf(*stored, 1), Pointwise(DoubleNear(1e-9), percents));
    }
    EXPECT_EQ(strategies->GetContentHash(kName), hash);  // nobody has edited it
  }
}

// Two inks of one colour, and each in its own way.
TEST_F(StrategyItems, AreMadeAnewForAnotherPressByTheirOwnOption) {
  constexpr const char* kPress = "House press";
  const auto processes = library.Get()->GetProcFac();
  const auto setPress = [&](const char* to) {
    return processes->FindProc(to)->Copy(kPress)->Save(kPress, true) == 0;
  };
  ASSERT_TRUE(setPress(kUncoated));
  const auto inks = library.Get()->GetInkDatabase();
  ASSERT_TRUE(inks->CreateBook("House colours", {1, 2, 2}, TQor::InkBookType::Local));
  const InkInfo matched("House colours", "Leaf"), stable("House colours", "Logo");
  // With the same colour in both inks, the option is all that can make their values differ.
  for (const InkInfo& ink : {matched, stable})
    ASSERT_TRUE(inks->AddInk("House colours", {}, *library.Ink("pms1000c", "Brick"), ink.GetInkName()));
  // Runs once on each press. The second result has no past on the old one, so it can serve as the
  // model for the stored strategy.
  const auto make = [&] {
    auto strategy = New(Type::Orlend, kPress);
    TStabilizePar par(Type::Orlend);
    par.maxNrInks = {.isOn = true, .count = 2, .deltaE = 100};
    par.totalDeltaE = 100;
    strategy->SetStabilizePar(par);
    EXPECT_EQ(strategy->AdvItemAdd(-1, {.ink = matched}, Option::BestMatch), 0);
    EXPECT_EQ(strategy->AdvItemAdd(-1, {.ink = stable}, Option::StabilizedColorBuild), 0);
    return strategy;
  };
  const auto strategies = library.Get()->GetColTransfFac();
  ASSERT_EQ(strategies->SaveColTransf(make(), "Day", TColTransfFac::Existing::keep), 0);
  ASSERT_TRUE(setPress(kCoated));
  // Both are taken after the press was replaced, but the stored strategy was made and saved while
  // it was still a copy of kUncoated.
  const auto stored = strategies->GetColTransf("Day", TColTransfFac::Share::copy), anew = make();
  // If both options gave the same values here, an item made anew with the option of its neighbour
  // would go unnoticed.
  ASSERT_NE(ValuesOf(*anew), ValuesOf(*anew, 1));
  for (const int item : {0, 1})
    EXPECT_THAT(ValuesOf(*stored, item), Pointwise(DoubleNear(1e-9), ValuesOf(*anew, item))) << item;
}

// Other libraries have the same inks and presses, and perhaps no dot gain for inks that show none.
TEST_F(StrategyItems, KeepTheirValuesInEveryLibraryThatHasTheirInks) {
  const auto inks = library.Get()->GetInkDatabase();
  const InkInfo ofOlderBook("Cellar", "Leaf");
  ASSERT_TRUE(inks->CreateBook("Cellar", {1, 1, 1}, TQor::InkBookType::PositionFile, {}, {},
                               TInkDatabase::BookFormat::resourceFiles) &&
              inks->AddInk("Cellar", {}, *library.Ink("pms1000c", "Brick"), "Leaf") &&
              inks->SaveBook("Cellar"));
  TProcInk::Inks made{.inks = {}, .kInk = 3};
  for (const char* const ink : {"Cyan", "Magenta", "Yellow", "Black"})
    made.inks.push_back(library.Ink("process", ink));
  ASSERT_EQ(std::make_shared<TProcInk>(library.Get(), made)->Save("Cartons", true), 0);

  std::map<std::string, std::vector<Values>> printed;
  const auto valuesOf = [](TColTransf& strategy) {
    return std::vector{ValuesOf(strategy), ValuesOf(strategy, 1), ValuesOf(strategy, 2)};
  };
  for (const char* const press : {kUncoated, "Cartons"})
    for (const bool isOfEarlierProgram : {false, true}) {
      // The name is also the key in printed, by which the later library finds the strategy again.
      const std::string name = std::string(press) + (isOfEarlierProgram ? " last year" : "");
      const auto strategy = New(Type::Orlend, press);
      for (const InkInfo& ink : {kBrick, kMoss, ofOlderBook})
        ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = ink}, Option::Default), 0);
      // This comes after the items are added, so the values to compare are those that follow a
      // later setting.
      strategy->SetDifferenceFunction(TQor::DifferenceFunction::CIE2000);
      const auto strategies = library.Get()->GetColTransfFac();
      ASSERT_EQ(strategies->SaveColTransf(strategy, name, TColTransfFac::Existing::keep), 0);
      // Taken before the file is edited, these are the values that the edited strategies have to
      // give as well.
      printed[name] = valuesOf(*strategy);
      if (!isOfEarlierProgram) continue;
      // Which has kept the values that the strategy made before its settings changed.
      const fs::path file = library.Get()->GetPath("coltrfrm", name, "ctr", "w", FileName::encoded);
      std::string text = ReadFile(file).value();
      // The dot stops at the end of a line, so each expression replaces the rest of one line. With
      // another text behind "Values Made Of", the values 1, 2, 3, 4 written below don't belong to
      // the strategy as it is now and have to be computed again.
      text = std::regex_replace(text, std::regex("Values Made Of=.*"), "Values Made Of=\t0123456789abcdef");
      text =
          std::regex_replace(text, std::regex("\nCustom Values=.*"), "\nCustom Values=\t4 1.0 2.0 3.0 4.0");
      // Without such a line in the file nothing would have been replaced, and the test would run
      // on an unchanged strategy.
      ASSERT_THAT(text, HasSubstr("4 1.0 2.0 3.0 4.0"));
      ASSERT_TRUE(SaveFile(file, text));
    }

  // The file is removed before the second library is opened on the same copy, which therefore has
  // to do without it from the start.
  ASSERT_TRUE(fs::remove(library.copy.root / "r/pit/cromalin.dgc"));
  const auto later = StrategyLibrary::Open(library.copy);
  // There is no tolerance here: values that are kept and values that are computed again must both
  // match to the last digit.
  for (const auto& [name, values] : printed)
    EXPECT_EQ(valuesOf(*later->Get()->GetColTransfFac()->GetColTransf(name)), values) << name;
}

TEST_F(StrategyItems, ChangeWithTheInksThatTheyMayUse) {
  // Counted from 0, green is the sixth of the seven inks.
  constexpr int kGreenChannel = 5;
  // One has 50 percent green and the other 50 percent cyan, so just the first depends on the ink
  // that is about to be excluded.
  const Values withGreen{1, 1, 1, 1, 1, 0.5, 1}, without{0.5, 1, 1, 1, 1, 1, 1};
  const auto strategy = New(Type::Digital, kSevenInks);
  strategy->SetCMYKPolicyForSpecialInks(TQor::CmykPolicy::Off, 0);
  strategy->AdvItemAdd(-1, {.ink = kBrick, .values = withGreen}, Option::CustomValues);
  strategy->AdvItemAdd(-1, {.ink = kSand, .values = without}, Option::CustomValues);
  strategy->AdvItemAdd(-1, {.ink = kGreen}, Option::Default);
  // Green is taken from the inks that items may use. Brick had custom values with green and is
  // converted anew, Sand does without it and keeps its own, and none of the three items may have
  // green left.
  strategy->SetInksForMC({kGreen}, Level::None, Level::WithValues);
  EXPECT_EQ(OptionOf(*strategy, 0), Option::DigitalOutputProfile);
  EXPECT_EQ(OptionOf(*strategy, 1), Option::CustomValues);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(ValuesOf(*strategy, i)[kGreenChannel], 0) << i;

  // All inks may be used again. Level::Converted leaves the custom values of Sand at 50 percent
  // cyan, but makes the converted item of Green anew, which then gets more than half of the green
  // ink.
  strategy->ResetInksForMC(Level::Converted);
  EXPECT_THAT(ValuesOf(*strategy, 1), ElementsAre(50, 0, 0, 0, 0, 0, 0));
  EXPECT_GT(ValuesOf(*strategy, 2)[kGreenChannel], 50);
}

}  // namespace
