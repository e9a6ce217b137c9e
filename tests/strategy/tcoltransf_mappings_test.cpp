/*
 * Checks how a strategy puts one ink in the place of another and how it alters the look of a
 * single ink. Mappings are added first, then read back in three ways: by name through MapInk, as
 * an ink object through DoInkMap, and as converted values through ConvertInkSolid. Modifications
 * go through SetInkModification and show in what ModifyInk returns. Every test makes its own
 * library and strategies, so settings don't pass from one test to the next.
 */
#include <gtest/gtest.h>

#include "platform/text/messages.h"
#include "strategy/strategies.h"

using TQor::InkInfo;

namespace {

// All three share a book, so a mapping of that book reaches each of them, while a mapping of Brick
// alone can set it apart.
const InkInfo kBrick("pms1000c", "Brick"), kSand("pms1000c", "Sand"), kPlum("pms1000c", "Plum");

std::string Show(const InkInfo& ink) { return ink.GetBookName() + "/" + ink.GetInkName(); }

// A book of inks that all look the same.
void AddBook(const StrategyLibrary& library, std::string_view name, std::initializer_list<const char*> inks) {
  const auto database = library.Get()->GetInkDatabase();
  // The second number is the length of the list, 4 for "Coated" and 5 for "Uncoated". ASSERT
  // macros need a function returning void; when one fails it ends this helper, but the calling
  // test goes on.
  ASSERT_TRUE(database->CreateBook(name, {1, static_cast<int>(inks.size()), 1}, TQor::InkBookType::Local));
  // With Brick's look given to each ink, only the names can tell which one a mapping has found.
  for (const char* const ink : inks)
    ASSERT_TRUE(database->AddInk(name, {}, *database->NewInkByInfo(kBrick), ink)) << ink;
}

}  // namespace

// A mapping of the ink itself goes first, then those of its book in the order they were added. A
// book mapping counts only if the changed name exists in its destination; otherwise the next one
// is tried, and without a hit the ink stays what it is.
TEST(InkMappings, LeadFromInksOfAJobToOthers) {
  const StrategyLibrary library;
  AddBook(library, "Coated", {"Red C", "C Blue", "Old Grey", "Gold"});
  AddBook(library, "Uncoated", {"Red U", "C Blue", "New Grey", "New Gold U", "Sand"});
  const auto strategy = library.New();
  EXPECT_FALSE(strategy->HasInkMappings());
  // The letter case differs from kBrick, yet the mapping has to apply to it.
  ASSERT_EQ(strategy->AddInkMapping({{"PMS1000C", "brick"}, {"goec", "Petrol"}}), 0);
  ASSERT_EQ(strategy->AddInkBookMapping({"pms1000c", "Uncoated"}), 0);
  ASSERT_EQ(strategy->AddInkBookMapping({"pms1000c", "goec"}), 0);
  // After the two books come the old and new beginning, then the old and new end. Empty old parts
  // fit any name, so "Gold" becomes "New Gold U", while "Red C" would become "New Red C U", which
  // no book has, and falls to the next mapping.
  ASSERT_EQ(strategy->AddInkBookMapping({"coated", "Uncoated", "", "New ", "", " U"}), 0);
  // Beginning and end are exchanged independently: "Red C" has just the end and gives "Red U",
  // "Old Grey" just the beginning and gives "New Grey". "C Blue" has neither and keeps its name.
  ASSERT_EQ(strategy->AddInkBookMapping({"Coated", "Uncoated", "Old ", "New ", " C", " U"}), 0);
  EXPECT_TRUE(strategy->HasInkMappings());

  struct {
    InkInfo from, to;
    const char* why;
  } cases[] = {
      {kBrick, {"goec", "Petrol"}, "by a mapping of its own, though its book has one, too"},
      {kSand, {"Uncoated", "Sand"}, "to the first book that has it"},
      {kPlum, {"goec", "Plum"}, "to the second one"},
      {{"Coated", "Gold"}, {"Uncoated", "New Gold U"}, "with a beginning and an end added"},
      {{"Coated", "Red C"}, {"Uncoated", "Red U"}, "with another end"},
      {{"Coated", "Old Grey"}, {"Uncoated", "New Grey"}, "with another beginning"},
      {{"Coated", "C Blue"}, {"Uncoated", "C Blue"}, "as it is"},
      {{"process", "Cyan"}, {"process", "Cyan"}, "nowhere"},
  };
  for (const auto& [from, to, why] : cases) {
    EXPECT_EQ(Show(strategy->MapInk(from)), Show(to)) << why;
    const InkHandle ink = library.Get()->GetInkDatabase()->NewInkByInfo(from);
    const InkHandle mapped = strategy->DoInkMap(ink);
    ASSERT_TRUE(mapped) << why;
    EXPECT_EQ(Show(mapped->GetInkInfo()), Show(to)) << why;
    // An ink that maps to itself must come back as the same object, not as an equal copy. The two
    // "C Blue" inks differ in their book, so there a new handle is due.
    EXPECT_EQ(mapped == ink, from == to) << why;
  }
}

// With Brick leading to Plum and Plum to Brick, a mapping may be applied just once. A second step
// would lead back to the start and the swap would not show.
TEST(InkMappings, ExchangeTwoInksInEveryKindOfStrategy) {
  using Kind = TQor::ColTransfType;
  const StrategyLibrary library;
  for (const Kind kind : {Kind::Classic, Kind::Orlend, Kind::Digital, Kind::Proof})
    for (const bool haveItems : {false, true}) {
      const auto strategy = library.New(kCoated, kUncoated, kind);
      // Both values are taken before the mappings exist, as the reference for the swap. They must
      // differ, or the checks below would pass without any mapping.
      const auto brick = strategy->ConvertInkSolid(kBrick), plum = strategy->ConvertInkSolid(kPlum);
      ASSERT_TRUE(brick && plum && brick != plum);
      ASSERT_EQ(strategy->AddInkMapping({kBrick, kPlum}) + strategy->AddInkMapping({kPlum, kBrick}), 0);
      for (const InkInfo& ink : {kBrick, kPlum})
        if (haveItems) {
          // In the second round both inks also have an item of their own, which must not get in
          // the way of the mapping.
          ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = ink}, TQor::ColTransfInkOption::Default), 0);
        }
      EXPECT_EQ(strategy->ConvertInkSolid(kBrick), plum) << static_cast<int>(kind) << haveItems;
      EXPECT_EQ(strategy->ConvertInkSolid(kPlum), brick) << static_cast<int>(kind) << haveItems;
    }
}

TEST(InkMappings, ToAnInkThatIsGoneAreAnError) {
  const StrategyLibrary library;
  const auto strategy = library.New();
  // Adding succeeds although the destination does not exist; that comes to light when DoInkMap
  // loads the ink.
  ASSERT_EQ(strategy->AddInkMapping({kBrick, {"goec", "Gone"}}), 0);
  EXPECT_FALSE(strategy->DoInkMap(library.Ink("pms1000c", "Brick")));
  EXPECT_EQ(strategy->GetError().text,
            "TColTransf::DoInkMap : Unable to load the mapped output ink goec Gone");
  // The failure stays with the strategy as a whole, not just with the one ink.
  EXPECT_FALSE(strategy->IsUsable());
}

TEST(InkMappings, NeedAllTheirNames) {
  const StrategyLibrary library;
  const auto strategy = library.New();
  const std::string ink = "TColTransf::AddInkMapping : Specified ",
                    book = "TColTransf::AddInkBookMapping : Specified source ink book name is empty";
  const struct {
    std::function<int()> add;
    std::string text;
  } cases[] = {
      {[&] { return strategy->AddInkMapping({}); }, ink + "source ink book name is empty"},
      {[&] {
         // Three names are empty here, and the first of them in the order source book, source ink,
         // destination book, destination ink is the one reported.
         return strategy->AddInkMapping({{"a", ""}, {"", ""}});
       },
       ink + "source ink name is empty"},
      {[&] {
         return strategy->AddInkMapping({{"a", "b"}, {"", "d"}});
       },
       ink + "destination ink book name is empty"},
      {[&] {
         return strategy->AddInkMapping({{"a", "b"}, {"c", ""}});
       },
       ink + "destination ink name is empty"},
      {[&] {
         return strategy->AddInkBookMapping({"", "b"});
       },
       book},
      {[&] {
         return strategy->AddInkBookMapping({"a", ""});
       },
       book},
  };
  for (const auto& [add, text] : cases) {
    // Drops earlier messages, so that the last one after the call belongs to this row.
    TakeMessages();
    EXPECT_EQ(add(), -1);
    EXPECT_EQ(TakeMessages().back().text, text);
  }
  EXPECT_FALSE(strategy->HasInkMappings());
}

TEST(InkModifications, ChangeTheirInkAlone) {
  const StrategyLibrary library;
  const auto strategy = library.New();
  const auto lightness = [](const InkHandle& ink) {
    return (*ink->GetLabValue(nullptr, nullptr, TInk::RelativeTo::light))[0];
  };
  // One entry, at 100 percent, that shifts the lightness and leaves the other two Lab values
  // alone.
  const auto lighter = [](const InkInfo& ink, double by) {
    return TInkModification{ink, {{100, {by, 0, 0}}}};
  };
  const InkHandle brick = library.Ink("pms1000c", "Brick"), sand = library.Ink("pms1000c", "Sand");
  EXPECT_EQ(strategy->ModifyInk(brick), brick);
  ASSERT_EQ(strategy->SetInkModification(lighter(kBrick, 20)), 0);
  ASSERT_EQ(strategy->SetInkModification(lighter(kPlum, 1)), 0);
  // Setting Brick again, in other letter case, replaces its entry in place: the list keeps two
  // entries with Brick in front, and the shift is 10, neither 20 nor 30.
  ASSERT_EQ(strategy->SetInkModification(lighter({"PMS1000C", "BRICK"}, 10)), 0);

  // A reference, so the check at the end of the test sees the later removals as well.
  const auto& all = strategy->GetSettings().inkModifications;
  ASSERT_EQ(all.size(), 2u);
  EXPECT_EQ(all[0].ink, kBrick);
  EXPECT_NEAR(lightness(strategy->ModifyInk(brick)), lightness(brick) + 10, 0.1);
  EXPECT_EQ(strategy->ModifyInk(sand), sand);
  EXPECT_FALSE(strategy->ModifyInk(nullptr));

  // Removing an entry that was never set counts as success.
  EXPECT_EQ(strategy->RemoveInkModification(kSand), 0);
  EXPECT_EQ(strategy->RemoveInkModification(kBrick), 0);
  EXPECT_EQ(strategy->ModifyInk(brick), brick);

  // Files tell of tints that no ink has.
  const InkHandle orange = library.Ink("ClassicColors", "Orange");
  // Taken as they are, these would give fractions of -0.2 and 1.3, whereas the tints of an ink
  // have to stay within 0 and 1.
  for (const double percentage : {-20.0, 130.0}) {
    ASSERT_EQ(strategy->SetInkModification({orange->GetInkInfo(), {{percentage, {5, 0, 0}}}}), 0);
    const InkHandle modified = strategy->ModifyInk(orange);
    ASSERT_TRUE(modified);
    for (const TRealInk::Tint& tint : modified->GetRealInk()->GetTints()) {
      EXPECT_GE(tint.fraction, 0);
      EXPECT_LE(tint.fraction, 1);
    }
    EXPECT_EQ(strategy->InitConvert({.inks = {orange}}), 0);
  }
  EXPECT_EQ(strategy->RemoveInkModification(orange->GetInkInfo()), 0);

  // One has no ink name, the other no entry to apply; both are refused.
  for (const auto& bad : {lighter({"pms1000c", ""}, 1), TInkModification{kBrick}})
    EXPECT_EQ(strategy->SetInkModification(bad), -1);
  EXPECT_EQ(strategy->RemoveInkModification({}), -1);
  // Plum's entry alone is left: Brick's and Orange's were removed and the refused ones never got
  // in.
  EXPECT_EQ(all.size(), 1u);
}
