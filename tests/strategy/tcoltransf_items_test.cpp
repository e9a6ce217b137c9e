/*
 * Exercises the list of ink items that a TColTransf strategy keeps, where an item pairs an ink
 * with an option that decides how the ink is printed. The tests build strategies through the
 * StrategyItems fixture, edit the list by index and read back order, options, values and printed
 * bytes. AdvItemAdd takes values as fractions where 1 means no ink, while AdvItemChange takes
 * percents of ink, the unit in which ValuesOf reports them. An option goes to AdvItemChange as a
 * position in that item's own list, so AdvItemMapOption has to translate it first, and -1 picks
 * the default. Edits answer 0 or -1, and GetError may also hold a warning after an edit that
 * succeeded.
 */
#include <gmock/gmock.h>

#include <boost/filesystem/operations.hpp>
#include <limits>

#include "devicelink/black/tgcrblackgenerationveltrapreset.h"
#include "platform/files/files.h"
#include "platform/text/messages.h"
#include "platform/text/topic_text.h"
#include "strategy/coltransf_ink_simulator.h"
#include "strategy/strategies.h"
#include "strategy/strategy_items.h"
#include "strategy/strategy_transfer.h"
#include "strategy/tcoltransf_fac.h"
#include "tqor/inkdatabase.h"

using testing::DoubleNear;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pointwise;
using TQor::InkInfo;
using Level = TQor::ColTransfRecalculateAdvItem;
using Option = TQor::ColTransfInkOption;
using Type = TQor::ColTransfType;

namespace {

// Option::Default turns into a different option for each kind, and for Orlend and Digital also
// depends on whether stabilized builds are in use. Those two kinds store converted values in the
// item; Classic and Proof leave seven zeros, one for each output channel.
TEST_F(StrategyItems, AreConvertedAsTheKindOfStrategyDoes) {
  using Stabilize = TColTransf::Stabilize;
  // Doubles as the switch: a case with kAny runs with stabilized builds turned off, so its ink
  // limit of 0 plays no part.
  constexpr int kAny = 0;
  const struct {
    Type type;
    int mostInks;  // of stabilized builds
    Option option;
  } cases[] = {
      {Type::Classic, kAny, Option::OutputProfile},     {Type::Orlend, kAny, Option::BestMatch},
      {Type::Orlend, 2, Option::StabilizedColorBuild},  {Type::Digital, kAny, Option::DigitalOutputProfile},
      {Type::Digital, 2, Option::StabilizedColorBuild}, {Type::Proof, kAny, Option::OutputProfile}};
  for (const auto& [type, mostInks, option] : cases) {
    SCOPED_TRACE(testing::Message() << "kind " << static_cast<int>(type) << ", inks " << mostInks);
    const auto strategy = New(type, kSevenInks);
    TStabilizePar par(type);
    // A Delta E limit of 100 is so wide that the colour difference should not rule out a build of
    // two inks, which leaves the ink count as the limit that matters.
    par.maxNrInks = {.isOn = true, .count = mostInks, .deltaE = 100};
    par.totalDeltaE = 100;
    // The parameters and the switch are set before the item is added, because the add settles what
    // Default stands for and the check below reads the result.
    strategy->SetStabilizePar(par);
    strategy->SetUseStabilizeColorBuilds(mostInks != kAny);
    ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kBrick}, Option::Default), 0);
    EXPECT_EQ(OptionOf(*strategy), option);
    const bool converts = type == Type::Orlend || type == Type::Digital;
    const auto expected = converts ? Converted(*strategy, library.Ink("pms1000c", "Brick"),
                                               mostInks == kAny ? Stabilize::no : Stabilize::yes)
                                   : Values(7);
    EXPECT_THAT(ValuesOf(*strategy), Pointwise(DoubleNear(1e-9), expected));
    // The modification time is set just for the kinds that converted the ink, so it also tells
    // whether values were computed.
    EXPECT_EQ(strategy->GetAdvItem(0)->lastModified > 0, converts);
  }
}

// An ink is identified by book and name without regard to case, so "PMS1000C"/"brick" is the same
// ink as kBrick. A refused edit leaves the list as it was, which the second look at the order
// confirms.
TEST_F(StrategyItems, TakeAnInkOnce) {
  const auto strategy = New(Type::Classic);
  const InkInfo lowerCase("PMS1000C", "brick"), noInk("pms1000c", ""), noBook("", "Brick");
  EXPECT_EQ(strategy->AdvItemAdd(0, {.ink = kBrick}, Option::Default), 0);
  // Adding at index 0 inserts before the item there, so Brick followed by Sand gives "Sand Brick".
  // Index -1 appends.
  EXPECT_EQ(strategy->AdvItemAdd(0, {.ink = kSand}, Option::Default), 0);
  EXPECT_EQ(Inks(*strategy), "Sand Brick ");
  EXPECT_EQ(strategy->AdvItemAdd(-1, {.ink = lowerCase}, Option::Default), -1);
  // The message spells the ink as the list holds it, not as the caller wrote it.
  EXPECT_EQ(strategy->GetError().text, "TColTransf::AdvItemAdd : Ink Brick pms1000c already in list");
  // Row 0 is Sand; turning it into Brick would duplicate row 1, so a change is checked against the
  // other rows just as an add is.
  EXPECT_EQ(strategy->AdvItemChange(0, {.ink = lowerCase}, 0), -1);
  EXPECT_EQ(strategy->GetError().text, "TColTransf::AdvItemChange - Ink already in list");
  EXPECT_EQ(strategy->AdvItemChange(2, {}, 0), -1);
  EXPECT_EQ(strategy->GetError().text, "TColTransf::AdvItemChange - Invalid item index");
  // With two items the index 3 lies beyond the end, so the ink is refused instead of being
  // appended. The two adds after it fail because an ink needs both a name and a book.
  EXPECT_EQ(strategy->AdvItemAdd(3, {.ink = kMoss}, Option::Default), -1);
  EXPECT_EQ(strategy->AdvItemAdd(-1, {.ink = noInk}, Option::Default), -1);
  EXPECT_EQ(strategy->AdvItemAdd(-1, {.ink = noBook}, Option::Default), -1);
  EXPECT_EQ(Inks(*strategy), "Sand Brick ");
  EXPECT_EQ(strategy->AdvItemFindInk(lowerCase), 1);
  EXPECT_EQ(strategy->AdvItemFindInk(kMoss), -1);
}

// A move takes the item out and puts it back so that it ends at the target index; the others close
// up and keep their relative order.
TEST_F(StrategyItems, KeepTheOrderOfTheUser) {
  const auto strategy = New(Type::Classic);
  for (const InkInfo& ink : {kBrick, kSand, kMoss}) strategy->AdvItemAdd(-1, {.ink = ink}, Option::Default);
  const struct {
    int from, to;
    const char* order;
  } moves[] = {{0, 2, "Sand Moss Brick "}, {2, 1, "Sand Brick Moss "}, {1, 1, "Sand Brick Moss "}};
  // The moves build on one another. From "Brick Sand Moss", 0 to 2 gives "Sand Moss Brick", then 2
  // to 1 gives "Sand Brick Moss", and 1 to 1 succeeds without changing anything.
  for (const auto& [from, to, order] : moves) {
    EXPECT_EQ(strategy->AdvItemMove(from, to), 0);
    EXPECT_EQ(Inks(*strategy), order);
  }
  EXPECT_EQ(strategy->AdvItemMove(0, 3), -1);
  EXPECT_EQ(strategy->GetError().text, "TColTransf::AdvItemMove : Invalid index");
  EXPECT_EQ(strategy->AdvItemDelete(1), 0);
  // Deleting an index that does not exist counts as success and removes nothing, unlike a move,
  // which fails on a bad index.
  EXPECT_EQ(strategy->AdvItemDelete(7), 0);
  EXPECT_EQ(Inks(*strategy), "Sand Moss ");
}

// Follows one item through options with and without values of the user, to show which unit
// applies, what is padded and what is remembered.
TEST_F(StrategyItems, TakeValuesOfTheUser) {
  const auto strategy = New(Type::Classic);
  const Values given{0.2, 1}, percents{20, 30};
  const AdvOptItem::Lab lab{50, 10, -20};
  // Options that rest on told values cannot be added without any. The text checked afterwards is
  // from the second round, since a later error replaces the earlier one.
  for (const Option option : {Option::CustomValues, Option::RefinedOutputProfileValues})
    EXPECT_EQ(strategy->AdvItemAdd(-1, {.ink = kBrick}, option), -1);
  EXPECT_EQ(
      strategy->GetError().text,
      "TColTransf::AdvItemAdd : The option \"Refined Output Profile Values\" needs values for ink Brick "
      "pms1000c");
  ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kBrick, .values = given}, Option::CustomValues), 0);
  // The fraction 0.2 becomes (1 - 0.2) * 100 = 80 percent and 1 becomes 0. The two channels that
  // were not told are filled with 0.
  EXPECT_THAT(ValuesOf(*strategy), ElementsAre(80, 0, 0, 0));

  // The empty ink leaves the item on the ink it has. The option is mapped anew at each call
  // because positions belong to the item's current list.
  const auto change = [&](Option option, std::span<const double> values) {
    return strategy->AdvItemChange(
        0, {.ink = {}, .values = values, .measuredLab = lab, .adjustedTargetLab = lab},
        strategy->AdvItemMapOption(0, option));
  };
  ASSERT_EQ(change(Option::RefinedOutputProfileValues, percents), 0);
  // A change takes percents, so 20 and 30 arrive unchanged, where an add would have read them as
  // fractions. Again the missing channels become 0.
  EXPECT_THAT(ValuesOf(*strategy), ElementsAre(20, 30, 0, 0));
  EXPECT_EQ(strategy->GetAdvItem(0)->measuredLab, lab);
  // The measured colour is kept with this option, but the adjusted target is dropped even though
  // the same call passed it.
  EXPECT_FALSE(strategy->GetAdvItem(0)->adjustedTargetLab);
  // They come back with the next option that needs some.
  ASSERT_EQ(change(Option::DoNotProof, {}), 0);
  // An ink that is not proofed reports zeros, but the told 20 and 30 are remembered behind them.
  EXPECT_THAT(ValuesOf(*strategy), Each(0));
  ASSERT_EQ(change(Option::CustomValues, {}), 0);
  EXPECT_THAT(ValuesOf(*strategy), ElementsAre(20, 30, 0, 0));
}

// When an option that uses values is chosen without telling any, the item takes over the values it
// was printing with. If the previous option printed none, it falls back to the best match.
TEST_F(StrategyItems, FindValuesForAnOptionThatTheUserChooses) {
  const auto strategy = New(Type::Orlend, kSevenInks);
  TStabilizePar par(Type::Orlend);
  par.maxNrInks = {.isOn = true, .count = 2, .deltaE = 100};
  par.totalDeltaE = 100;
  strategy->SetStabilizePar(par);
  const InkHandle brick = library.Ink("pms1000c", "Brick");
  // Both conversions are computed before the item exists, so the expected values cannot be
  // influenced by it.
  const Values best = Converted(*strategy, brick),
               stable = Converted(*strategy, brick, TColTransf::Stabilize::yes);
  ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kBrick}, Option::StabilizedColorBuild), 0);
  EXPECT_THAT(ValuesOf(*strategy), Pointwise(DoubleNear(1e-9), stable));
  // The steps run in order on one item, so an expectation for CustomValues depends on the row
  // before it: best after BestMatch, stable after StabilizedColorBuild, and best again after
  // KeepInOutput, whose seven zeros are not carried over. The temporary Values(7) bound to the
  // reference member lives as long as the array because of the brace initialization.
  const struct {
    Option chosen;
    const Values& values;
  } changes[] = {{Option::BestMatch, best},
                 {Option::CustomValues, best},
                 {Option::StabilizedColorBuild, stable},
                 {Option::CustomValues, stable},
                 {Option::KeepInOutput, Values(7)},
                 {Option::CustomValues, best}};
  for (const auto& [chosen, values] : changes) {
    ASSERT_EQ(strategy->AdvItemChange(0, {}, strategy->AdvItemMapOption(0, chosen)), 0);
    EXPECT_EQ(OptionOf(*strategy), chosen);
    EXPECT_THAT(ValuesOf(*strategy), Pointwise(DoubleNear(1e-9), values)) << static_cast<int>(chosen);
  }
  // A new ink with option -1 starts afresh: the custom values found for Brick are not passed on to
  // Sand, which gets the default option of the kind and its own conversion.
  ASSERT_EQ(strategy->AdvItemChange(0, {.ink = kSand}, -1), 0);
  EXPECT_EQ(OptionOf(*strategy), Option::BestMatch);
  EXPECT_THAT(ValuesOf(*strategy),
              Pointwise(DoubleNear(1e-9), Converted(*strategy, library.Ink("pms1000c", "Sand"))));
}

// The chosen option is the wish of the user and not the outcome. The conversion reports that it
// did not stabilize this ink, yet the item still says StabilizedColorBuild.
TEST_F(StrategyItems, StayStabilizedWhereTheBestMatchIsStable) {
  const auto strategy = New(Type::Orlend);
  strategy->SetStabilizePar(TStabilizePar(Type::Orlend));
  ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kBrick}, Option::StabilizedColorBuild), 0);
  const InkHandle brick = library.Ink("pms1000c", "Brick");
  // Guards the premise: if the default parameters did stabilize Brick, the check below would prove
  // nothing.
  ASSERT_FALSE(strategy->GenerateColorimetricConversion(brick, {}, TColTransf::Stabilize::yes)->isStabilized);
  EXPECT_EQ(OptionOf(*strategy), Option::StabilizedColorBuild);
}

// As strategies convert the ink without an option of its own.
TEST_F(StrategyItems, GetValuesForOptionsThatNeedSome) {
  const InkHandle brick = library.Ink("pms1000c", "Brick");
  for (const Type type : {Type::Classic, Type::Orlend, Type::Digital, Type::Proof}) {
    for (const Option option : GetInkOptions(type)) {
      const AdvOptItem item{.ink = kBrick, .option = option};
      // Options that the strategy converts by itself are left out, as there are no values to be
      // found for them when the option is chosen.
      if (item.IsConverted()) continue;
      SCOPED_TRACE(testing::Message()
                   << "kind " << static_cast<int>(type) << ", " << GetInkOptionName(option));
      // Chosen by a host, and read from a file that tells no values.
      const auto chosen = New(type), read = New(type);
      ASSERT_EQ(chosen->AdvItemAdd(-1, {.ink = kBrick}, Option::Default), 0);
      ASSERT_EQ(chosen->AdvItemChange(0, {}, chosen->AdvItemMapOption(0, option)), 0);
      // The text names ink, book and option number but no values, so reading has to find them the
      // same way as a change does.
      read->ReadText(TopicText::Parse("[Row0]\nInk=Brick\nBook=pms1000c\nOption=" +
                                      std::to_string(static_cast<int>(option))));
      for (TColTransf* const strategy : {chosen.get(), read.get()}) {
        ASSERT_EQ(OptionOf(*strategy), option);
        // Four zeros are the expectation for options that print no values, such as leaving the ink
        // out of the proof.
        Values printed(4);
        // Full ink is byte 255, so dividing by 2.55 gives percents. One byte step is about 0.39
        // percent, which is why the comparison allows 0.4.
        if (item.UsesValues())
          std::ranges::transform(strategy->ConvertInkSolid(kBrick).value(), printed.begin(),
                                 [](int byte) { return byte / 2.55; });
        EXPECT_THAT(ValuesOf(*strategy), Pointwise(DoubleNear(0.4), printed));
        // Having values is not enough; the item must also be complete enough for a job to be
        // prepared from it.
        EXPECT_TRUE(strategy->PrepareJob({.inks = {brick}, .makesTables = false}))
            << strategy->GetError().text;
      }
    }
  }
}

// Switching from a converting option to CustomValues without telling values must not change a
// single printed tint, under either way of matching. Once values are told, later settings leave
// them alone.
TEST_F(StrategyItems, GoOnPrintingAsBeforeUntilSomebodyTellsValues) {
  constexpr Option kPrinted[] = {Option::OutputProfile, Option::SmallestDeltaE, Option::BestMatch,
                                 Option::StabilizedColorBuild, Option::DigitalOutputProfile};
  for (const Type type : {Type::Classic, Type::Orlend, Type::Digital, Type::Proof})
    for (const auto match : {TQor::ColTransfMatch::Inks, TQor::ColTransfMatch::Solids})
      for (const Option option : kPrinted) {
        // Not each kind offers each of these options, and one that is missing would be replaced by
        // another and test the wrong thing.
        if (!OffersInkOption(type, option)) continue;
        SCOPED_TRACE(testing::Message() << "kind " << static_cast<int>(type) << ", "
                                        << GetInkOptionName(option) << ", match " << static_cast<int>(match));
        const auto strategy = New(type, kSevenInks);
        strategy->SetInksOrSolidsMatch(match);
        ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kBrick}, option), 0);
        // Printed before the switch, since the change below replaces the option these tints come
        // from.
        const auto before = PrintTints(*strategy);
        ASSERT_EQ(strategy->AdvItemChange(0, {}, strategy->AdvItemMapOption(0, Option::CustomValues)), 0);
        EXPECT_EQ(PrintTints(*strategy), before);

        Values told = ValuesOf(*strategy);
        // Compares the item's percents with the last printed tint in bytes, for example 40 percent
        // with 102. One byte of difference is left for rounding.
        for (std::size_t ink = 0; ink < told.size(); ++ink)
          EXPECT_NEAR(told[ink] * 2.55, before.back()[ink], 1) << ink;
        // One value is changed so that the list differs from what the strategy would find by
        // itself; a silent recalculation would then show.
        told.front() = 12;
        const int custom = strategy->AdvItemGetOptionGUI(0);
        ASSERT_EQ(strategy->AdvItemChange(0, {.ink = {}, .values = told}, custom), 0);
        // A new rendering intent would lead to other conversions, so the exact comparison
        // afterwards shows that told values are not recalculated.
        strategy->SetRenderingIntent(TQor::RenderingIntent::Absolute);
        EXPECT_EQ(ValuesOf(*strategy), told);
      }
}

// The extra output channels follow the items: they appear when an ink is set to be kept, change
// with the ink, and vanish when the option changes or the item is deleted.
TEST_F(StrategyItems, HaveAChannelForAnInkThatIsKept) {
  const auto strategy = New(Type::Classic);
  const auto channels = [&] {
    std::string names;
    for (const auto& extra : strategy->GetSettings().extraOutputInks) names += extra.ink.GetInkName() + " ";
    return names;
  };
  strategy->AdvItemAdd(-1, {.ink = kBrick}, Option::KeepInOutput);
  strategy->AdvItemAdd(-1, {.ink = kMoss}, Option::Default);
  EXPECT_EQ(channels(), "Brick ");
  const int keep = strategy->AdvItemMapOption(1, Option::KeepInOutput);
  strategy->AdvItemChange(1, {}, keep);
  EXPECT_EQ(channels(), "Brick Moss ");
  // The position found for Moss is used again for Plum in the same row. Passing -1 here instead
  // would choose the default option and lose the channel.
  strategy->AdvItemChange(1, {.ink = kPlum}, keep);
  EXPECT_EQ(channels(), "Brick Plum ");
  strategy->AdvItemChange(1, {}, -1);
  EXPECT_EQ(channels(), "Brick ");
  strategy->AdvItemDelete(0);
  EXPECT_EQ(channels(), "");
}

// Orange is already one of the seven inks of this press, so keeping it must not add an eighth
// channel. Its tint goes straight to the channel the press has for it.
TEST_F(StrategyItems, KeepInksOfThePressInItsOwnChannel) {
  for (const Type type : {Type::Classic, Type::Orlend}) {
    const auto strategy = New(type, "CMYKOGV_ClassicColors");
    ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kOrange}, Option::KeepInOutput), 0)
        << strategy->GetError().text;
    EXPECT_EQ(strategy->GetNumberOfOutputInks(), 7);
    const std::vector inks{library.Ink("ClassicColors", "Orange")};
    const auto job = strategy->PrepareJob({.inks = inks, .makesTables = false});
    ASSERT_TRUE(job) << strategy->GetError().text;
    std::array<std::uint8_t, 7> printed{};
    ASSERT_EQ(job->GetOutputSpace().GetNrChannels(), 7);
    // A tint of 200 has to arrive unchanged in the fifth channel, which is O in the order CMYKOGV,
    // with nothing in the others.
    ASSERT_EQ(job->ConvertAligned(std::array<std::uint8_t, 1>{200}.data(), printed.data(), 1), 0);
    EXPECT_THAT(printed, ElementsAre(0, 0, 0, 0, 200, 0, 0));
  }
}

// An item for a process ink of the source survives a new device link policy and a new destination.
// It is dropped once a different process becomes the source, as the ink then no longer belongs to
// it.
TEST_F(StrategyItems, OfInksOfTheSourceStayUntilAnotherProcessIsTheSource) {
  const auto strategy = New(Type::Classic);
  const InkInfo magenta{"process", "Magenta"};
  ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = magenta}, Option::DoNotProof), 0);
  strategy->SetDeviceLinkPolicy(TQor::ColTransfDeviceLinkPolicy::Cached, "coltrfrmpl", {});
  EXPECT_EQ(strategy->AdvItemFindInk(magenta), 0);
  // The source is passed back under its own name, so that the next call changes the destination
  // alone.
  const std::string source = strategy->GetSrcDstProfileNames().source;
  strategy->SetSrcDstProfiles(source, kSevenInks, {}, {}, {});
  EXPECT_EQ(strategy->AdvItemFindInk(magenta), 0);
  strategy->SetSrcDstProfiles(kSevenInks, kSevenInks, {}, {}, {});
  EXPECT_EQ(strategy->AdvItemFindInk(magenta), -1);
}

// Jobs bring inks that their book has no more, and others that the host made of a name and a colour.
TEST_F(StrategyItems, KeepInksThatNoBookHas) {
  const std::array logo{45.0, 60.0, 30.0};
  // Makes an ink from a Lab colour the way a host does. Without a book the strategy knows it under
  // the book "nonsaveable", as the kept list below expects.
  const auto make = [&](const char* book, const char* name) {
    return TIDB_GetColorInk(library.handle, "lab", logo.data(), 0, book, nullptr, name);
  };
  // Moss is fetched while its book still has it; the handle then stands for a job that carries an
  // ink its book has lost.
  const InkHandle moss = library.Ink("goec", "Moss"), ofPage = make("house", "Logo"),
                  ofNoBook = make(nullptr, "Varnish"), another = make("house", "Other");
  for (const auto type : {Type::Classic, Type::Orlend, Type::Digital, Type::Proof}) {
    const auto strategy = New(type);
    const std::vector<InkInfo> kept{kMoss, {"house", "Logo"}, {"nonsaveable", "Varnish"}};
    for (const InkInfo& ink : kept)
      ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = ink}, Option::KeepInOutput), 0) << strategy->GetError().text;
    // Removed after the item was added, so the strategy has to hold on to an ink that can no
    // longer be looked up.
    library.Get()->GetInkDatabase()->RemoveInk("goec", "Moss");

    const std::vector inks{moss, ofPage, ofNoBook, another};
    // Prepares a job and checks the kept channels and their tints. A failed ASSERT leaves just
    // this lambda, and the test goes on with the next step.
    const auto expectKept = [&](TColTransf& s) {
      const auto job = s.PrepareJob({.inks = inks, .makesTables = false});
      ASSERT_TRUE(job) << s.GetError().text;
      EXPECT_EQ(job->GetOutputSpace().extraInks, kept);
      std::array<std::uint8_t, 7> printed;
      ASSERT_EQ(job->ConvertAligned(std::array<std::uint8_t, 4>{255, 128, 64, 0}.data(), printed.data(), 1),
                0);
      // The first four channels are the process inks and stay empty; the three kept inks follow in
      // item order with their bytes 255, 128 and 64. The fourth ink of the job is not kept, and
      // its tint 0 adds nothing.
      EXPECT_THAT(printed, ElementsAre(0, 0, 0, 0, 255, 128, 64)) << static_cast<int>(type);
    };
    expectKept(*strategy);
    // So do its file and an archive.
    const auto strategies = library.Get()->GetColTransfFac();
    const fs::path archive = library.copy.root / "archive";
    ASSERT_EQ(strategies->SaveColTransf(strategy, "Kept", TColTransfFac::Existing::replace), 0);
    // Saving succeeds, yet GetError carries a warning about the ink that the book lacks. The
    // export below behaves the same way, so the return value and not the text decides about
    // success.
    EXPECT_THAT(strategy->GetError().text, HasSubstr("Ink Logo doesn't exist in book house"));
    const auto stored = TColTransf::Load(library.Get(), type, "Kept");
    expectKept(*stored);
    ASSERT_EQ(ExportStrategy(*stored, archive, {.contents = StrategyExport::inks}), 0)
        << stored->GetError().text;
    EXPECT_THAT(stored->GetError().text, HasSubstr("Logo in book house not found"));
    std::map<std::string, StrategyArchive::Tags> tags;
    const auto imported = TColTransf::New(library.Get(), type);
    ASSERT_EQ(ImportStrategy(*imported, archive, {}, tags), 0) << imported->GetError().text;
    expectKept(*imported);
    // Just the first three inks are asked about, since the fourth has no item that keeps it and
    // would need converting.
    EXPECT_EQ(strategy->NeedsConvert(std::span(inks).first(3), {}), TQor::ColTransfNeedsConvert::None);
    // Closes the book that lost Moss before the next kind adds the same ink again.
    library.Get()->GetInkDatabase()->CloseBook("goec");
  }
}

// A kind that lacks the requested option prints the ink with its default and warns that the told
// values are lost. There is no warning where the option exists, nor for Default, which names no
// option that could be missed. The strategy stays usable in each case.
TEST_F(StrategyItems, TellWhenTheirValuesAreDropped) {
  const Values values{0.2, 1, 0.5, 1};
  const struct {
    Type type;
    Option option;
    std::string warning;
  } cases[] = {
      {Type::Orlend, Option::RefinedOnThePress,
       "TColTransf::AdvItemAdd : The strategy has no option \"Refined on the Press\". It prints ink Brick "
       "pms1000c as \"Best Match\", without the values that were told."},
      {Type::Digital, Option::RefinedOnThePress, ""},
      {Type::Orlend, Option::Default, ""}};
  for (const auto& [type, option, warning] : cases) {
    const auto strategy = New(type);
    ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kBrick, .values = values}, option), 0);
    EXPECT_EQ(strategy->GetError().text, warning);
    EXPECT_TRUE(strategy->IsUsable());
  }
}

// Values that are not numbers are refused by both add and change, each with its own prefix in the
// message.
TEST_F(StrategyItems, HaveNumbersForValues) {
  const auto strategy = New(Type::Classic);
  const std::array values{0.5, std::numeric_limits<double>::quiet_NaN(), 1.0, 1.0};
  EXPECT_EQ(strategy->AdvItemAdd(-1, {.ink = kBrick, .values = values}, Option::CustomValues), -1);
  EXPECT_EQ(strategy->GetError().text, "TColTransf::AdvItemAdd : The values are not all numbers");
  // Percents passed to an add are refused, because 100 and 90 lie outside the fractions from 0 to
  // 1 that it takes.
  const std::array percents{0.0, 100.0, 90.0, 0.0};
  EXPECT_EQ(strategy->AdvItemAdd(-1, {.ink = kBrick, .values = percents}, Option::CustomValues), -1);
  ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kBrick}, Option::Default), 0);
  const int custom = strategy->AdvItemMapOption(0, Option::CustomValues);
  EXPECT_EQ(strategy->AdvItemChange(0, {.ink = {}, .values = values}, custom), -1);
  EXPECT_EQ(strategy->GetError().text, "TColTransf::AdvItemChange - The values are not all numbers");
}

// An ink must be known from its book or have been made for a job before an item can name it. This
// holds for adding and for changing, and a failed change leaves Brick in its row.
TEST_F(StrategyItems, AreRefusedForInksThatNobodyHas) {
  const auto strategy = New(Type::Classic);
  const std::string why =
      "There is no ink Bricc in the book pms1000c, and none that was made for a job is called so";
  EXPECT_EQ(strategy->AdvItemAdd(-1, {.ink = {"pms1000c", "Bricc"}}, Option::KeepInOutput), -1);
  EXPECT_EQ(strategy->GetError().text, "TColTransf::AdvItemAdd : " + why);
  ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kBrick}, Option::KeepInOutput), 0);
  EXPECT_EQ(strategy->AdvItemChange(0, {.ink = {"pms1000c", "Bricc"}}, -1), -1);
  EXPECT_EQ(strategy->GetError().text, "TColTransf::AdvItemChange - " + why);
  EXPECT_EQ(Inks(*strategy), "Brick ");

  // Building a strategy from a list of inks is more lenient than a single add: the unknown ink is
  // skipped with a message, while Brick is added and the strategy is usable.
  const auto made = TColTransf::NewBetweenStored(
      library.Get(), Type::Classic, {.product = "dorvu", .source = kCoated, .destination = kUncoated},
      {{"pms1000c", "Bricc"}, kBrick});
  ASSERT_TRUE(made);
  EXPECT_TRUE(made->IsUsable());
  EXPECT_EQ(made->GetError().text, "TColTransf::AdvItemAdd : " + why);
  EXPECT_EQ(Inks(*made), "Brick ");
}

// An item remembers its conversion table by name and not by position, so tables that are added
// later may shift the list without moving the item to another table.
TEST_F(StrategyItems, StayOnTheTableOfTheirBookWhereverItStands) {
  const auto strategy = New(Type::Digital);
  // Moss is in the table of this book and gets ConversionTable by default; Brick comes from
  // another book and is converted through the profile.
  strategy->SetForPantone(0, "goec");
  for (const InkInfo& ink : {kBrick, kMoss}) strategy->AdvItemAdd(-1, {.ink = ink}, Option::Default);
  EXPECT_EQ(OptionOf(*strategy, 0), Option::DigitalOutputProfile);
  EXPECT_EQ(OptionOf(*strategy, 1), Option::ConversionTable);
  const auto stored = library.Get()->GetInkDatabase()->GetConversionTableValues("coated", "goec", "Moss");
  EXPECT_THAT(ValuesOf(*strategy, 1), Pointwise(DoubleNear(1e-9), Percents(*stored)));

  // Before the other one, and without that ink.
  AddTable(kPlum, TQor::InkSet::CMYK, "another", {1, 0.5, 0.25, 1});
  EXPECT_THAT(strategy->AdvItemGetOptionList(1),
              ElementsAre("Table another", "Coated paper", "Output Profile", "Stabilized Color Build",
                          "Keep in output", "Do not Proof", "Custom Values", "Refined Output Profile Values",
                          "Refined on the Press"));
  EXPECT_EQ(strategy->AdvItemGetOptionGUI(0), 1);
  // The new table sorts before "Coated paper" and pushes it from position 0 to 1. The item reports
  // the new position, and its values still come from the old table.
  EXPECT_EQ(strategy->AdvItemGetOptionGUI(1), 1);
  // Positions count from 0 across the nine entries listed above, which puts "Custom Values" at 6.
  EXPECT_EQ(strategy->AdvItemMapOption(1, Option::CustomValues), 6);
  EXPECT_THAT(ValuesOf(*strategy, 1), Pointwise(DoubleNear(1e-9), Percents(*stored)));
  ASSERT_EQ(strategy->AdvItemChange(1, {}, 6), 0);
  EXPECT_THAT(ValuesOf(*strategy, 1), Pointwise(DoubleNear(1e-9), Percents(*stored)));
  ASSERT_EQ(strategy->AdvItemChange(1, {}, 1), 0);
  EXPECT_EQ(strategy->GetAdvItem(1)->table, "coated");

  // A table without the ink is no choice for it.
  strategy->SetForPantone(0, "goec");
  // Position 0 now means the new table, which has Plum. Its fractions 1, 0.5, 0.25, 1 read as 0,
  // 50, 75 and 0 percent.
  ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kPlum}, Option::Default), 0);
  EXPECT_THAT(ValuesOf(*strategy, 2), ElementsAre(0, 50, 75, 0));
  ASSERT_EQ(strategy->AdvItemChange(2, {.ink = {"goec", "Sand"}}, -1), 0);
  EXPECT_EQ(OptionOf(*strategy, 2), Option::DigitalOutputProfile);

  // There are no tables for these inks.
  strategy->SetSrcDstProfiles(kCoated, kSevenInks, Level::None, {}, {});
  EXPECT_EQ(OptionOf(*strategy, 1), Option::DigitalOutputProfile);
  EXPECT_THAT(ValuesOf(*strategy, 1),
              Pointwise(DoubleNear(1e-9), Converted(*strategy, library.Ink("goec", "Moss"))));
}

// Reading a file does not fail on an item it cannot honour. A missing table or an unsupported
// option leads to the default with one message, and stored values, if there are some, are kept as
// CustomValues.
TEST_F(StrategyItems, FallBackWhereAFileTellsWhatTheyCannotHave) {
  const struct {
    std::string fields;
    Option option;
    bool fallsBack;
  } cases[] = {{"Option=12", Option::StabilizedColorBuild, false},
               {"Option=2\nConvertion Table=coated", Option::ConversionTable, false},
               {"Option=2\nConvertion Table=gone", Option::DigitalOutputProfile, true},
               {"Option=9", Option::DigitalOutputProfile, true},
               {"Option=9\nCustom Values=4  10.0  20.0  30.0  40.0", Option::CustomValues, true}};
  for (const auto& [fields, option, fallsBack] : cases) {
    SCOPED_TRACE(fields);
    const auto strategy = New(Type::Digital);
    // Empties the messages gathered so far, so that the count below belongs to this reading alone.
    TakeMessages();
    strategy->ReadText(TopicText::Parse("[Row0]\nInk=Moss\nBook=goec\n" + fields));
    EXPECT_EQ(OptionOf(*strategy), option);
    const auto messages = TakeMessages();
    // Has to be an ASSERT, as the next lines read the first message and there may be none.
    ASSERT_EQ(messages.size(), fallsBack ? 1u : 0u);
    if (fallsBack) {
      EXPECT_EQ(messages[0].text,
                "AdvOptItem::AdvOptItem : Conversion setting for ink Moss (inkbook: goec) could not be "
                "loaded(not yet supported ? ) - using Default settings");
    }
    // Without stored values they are what the strategy finds.
    if (option == Option::DigitalOutputProfile) {
      EXPECT_THAT(ValuesOf(*strategy),
                  Pointwise(DoubleNear(1e-9), Converted(*strategy, library.Ink("goec", "Moss"))));
    }
  }
}

// The table knows CMYK and green, while the press also has orange and violet. Those two channels
// have to stay at 0, and green must land in its own place and not simply in the fifth.
TEST_F(StrategyItems, LeaveInksFreeThatTheirTableDoesNotKnow) {
  AddTable(kMoss, TQor::InkSet::CMYKG, "with green", {0.9, 0.8, 0.7, 0.6, 0.5});
  const auto strategy = New(Type::Classic, kSevenInks);
  strategy->SetInksForMC({kOrange, kViolet}, {}, {});
  strategy->SetForPantone(0, "goec");
  ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kMoss}, Option::Default), 0);
  // In the order CMYKOGV the fractions 0.9, 0.8, 0.7 and 0.6 become 10, 20, 30 and 40 percent,
  // orange is 0, green is 50 from 0.5, and violet is 0.
  EXPECT_THAT(ValuesOf(*strategy), Pointwise(DoubleNear(1e-9), Values{10, 20, 30, 40, 0, 50, 0}));
}

// Leaving out one output ink at a time sets its channel to 0 in the converted item, and resetting
// brings back exactly the earlier values, so the restriction leaves nothing behind.
TEST_F(StrategyItems, LeaveEveryInkFreeThatTheyAreToldTo) {
  for (const Type type : {Type::Orlend, Type::Digital}) {
    const auto strategy = New(type);
    ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kBrick}, Option::Default), 0);
    for (int channel = 0; channel < 4; ++channel) {
      SCOPED_TRACE(testing::Message() << "kind " << static_cast<int>(type) << ", channel " << channel);
      const Values before = ValuesOf(*strategy);
      // The level Converted makes the strategy recalculate its converted items at once; the value
      // is read right after this call.
      strategy->SetInksForMC({strategy->GetNamesOfDstProcInks()[channel]}, Level::None, Level::Converted);
      EXPECT_EQ(ValuesOf(*strategy)[channel], 0);
      strategy->ResetInksForMC(Level::Converted);
      EXPECT_EQ(ValuesOf(*strategy), before);
    }
  }
}

// A target colour adjusted by the user replaces the ink's own reference colour while the item uses
// RefinedOnThePress, and goes away with that option.
TEST_F(StrategyItems, AimAtTheColourThatTheUserAdjusted) {
  const AdvOptItem::Lab target{40, 30, 20};
  const InkHandle brick = library.Ink("pms1000c", "Brick");
  const auto strategy = New(Type::Digital);
  const auto lab = [&] {
    return strategy->GetInkSimulator().GetReferenceLab(brick, TColTransf::Mappings::applied).value();
  };
  // Taken before an item exists, as the colour to which the ink has to return.
  const auto own = lab();
  // Parentheses make four entries of 0.5; braces would make the two entries 4 and 0.5.
  const Values given(4, 0.5);
  ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kBrick, .values = given, .adjustedTargetLab = target},
                                 Option::RefinedOnThePress),
            0);
  EXPECT_THAT(lab(), Pointwise(DoubleNear(0.5), target));
  ASSERT_EQ(strategy->AdvItemChange(0, {}, -1), 0);
  // Compared exactly, because dropping the target has to restore the ink's own colour and not
  // something close to it. The converted values below would also differ if the old target were
  // still in use.
  EXPECT_EQ(lab(), own);
  EXPECT_THAT(ValuesOf(*strategy), Pointwise(DoubleNear(1e-9), Converted(*strategy, brick)));
}

// With a black generation preset for the process inks, the item of a spot ink has to agree with
// the unified conversion, so that the list shows the values that conversion gives.
TEST_F(StrategyItems, ShareTheLinkOfProcessInksUnderABlackPreset) {
  const auto strategy = New(Type::Digital);
  strategy->SetProcessGCRParam(TGcrBlackGenerationVeltraPreset(library.Get(), "Mine").MakeSet());
  ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kBrick}, Option::Default), 0);
  EXPECT_EQ(OptionOf(*strategy), Option::DigitalOutputProfile);
  const auto values = strategy->GetUnifiedConversion(library.Ink("pms1000c", "Brick"));
  EXPECT_THAT(ValuesOf(*strategy), Pointwise(DoubleNear(1e-9), Percents(values.value())));
}

// Cyan can be an item while the source is kScreen. When a source is chosen that prints with Cyan
// itself, that item is dropped, while the spot ink Brick stays.
TEST_F(StrategyItems, GoWithTheInksOfTheSource) {
  const auto strategy = library.New(kScreen, kUncoated);
  for (const InkInfo& ink : {kCyan, kBrick}) strategy->AdvItemAdd(-1, {.ink = ink}, Option::Default);
  EXPECT_EQ(Inks(*strategy), "Cyan Brick ");
  strategy->SetSrcDstProfiles(kCoated, kUncoated, Level::None, {}, {});
  EXPECT_EQ(Inks(*strategy), "Brick ");
}

// The export writes one line for each item in columns of fixed width, with the title of the book
// instead of its short name. Blue has neither told values nor a measured colour, so its line ends
// after the option.
TEST_F(StrategyItems, AreListedInATextFile) {
  const auto strategy = New(Type::Classic);
  const Values given{0, 0.875, 1, 1};
  // The fractions 0, 0.875, 1 and 1 are written as 100.0, 12.5, 0.0 and 0.0 percent, followed by
  // the measured Lab. One decimal is kept, so 50.04 becomes 50.0.
  strategy->AdvItemAdd(-1, {.ink = kBrick, .values = given, .measuredLab = {{50.04, -10, 20}}},
                       Option::CustomValues);
  strategy->AdvItemAdd(-1, {.ink = kBlue}, Option::SmallestDeltaE);
  const fs::path file = library.copy.root / "items.txt";
  ASSERT_EQ(strategy->AdvItemExport(file), 0);
  EXPECT_EQ(ReadFile(file),
            "Brick                         Spot colours, coated          Custom Values                 "
            "100.0      12.5       0.0       0.0      50.0     -10.0      20.0     \n"
            "Blue                          ClassicColors                 Smallest CIELAB Delta E       \n");
  // A folder that does not exist is not created; the export fails instead.
  EXPECT_EQ(strategy->AdvItemExport(library.copy.root / "no folder" / "items.txt"), -1);
}

}  // namespace
