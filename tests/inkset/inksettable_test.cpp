/*
 * Checks the tables of ink sets, how a set is recognised from colours or names, and how the ink
 * database sorts and names inks. Most tests go from an InkSet to its inks, change their order or
 * colours and ask for the set or the inks again. Library and Inks share one library that is opened
 * at first use and kept for the whole run.
 */
#include "inkset/inksettable.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "support/library_tree.h"

using TQor::InkInfo;
using TQor::InkSet;
using TQor::InkSetInk;
using Groups = std::vector<std::vector<int>>;
using Lab = std::array<double, 3>;

namespace {

// Without any ink book.
const TLibrary& Library() {
  // The tree is constructed before the library opened from it and so destroyed after it. Both are
  // static, which keeps the returned reference valid for every test.
  static const LibraryTree tree;
  static const auto library = tree.Open();
  return *library->Get();
}

TInkDatabase& Inks() { return *Library().GetInkDatabase(); }

Lab LabOf(InkSetInk ink) { return Inks().GetLab(InkInfo(ink)).value(); }

}  // namespace

TEST(InkSets, TellTheirInks) {
  // The last column shows how extra inks are standardised: orange becomes red and violet becomes
  // blue, so cmykogv ends as CMYKRGB. A set without a fixed list of inks has no letters but can
  // still have a count, as DuoTone has 2. A number outside the enumeration counts -1 inks and
  // comes back unchanged from the standardising.
  struct {
    InkSet set;
    const char *name, *letters;
    int count;
    InkSet standard;
  } cases[] = {{InkSet::CMYK, "CMYK", "cmyk", 4, InkSet::CMYK},
               {InkSet::CMYKO, "CMYKO", "cmyko", 5, InkSet::CMYKR},
               {InkSet::CMYKRV, "CMYKRV", "cmykrv", 6, InkSet::CMYKRB},
               {InkSet::HexaChrome, "HexaChrome", "cmykog", 6, InkSet::CMYKRG},
               {InkSet::IndiChromePlus, "User Defined", "cmykogv", 7, InkSet::CMYKRGB},
               {InkSet::UserDefined, "HP IndiChrome Plus", "", 0, InkSet::UserDefined},
               {InkSet::DuoTone, "DuoTone", "", 2, InkSet::DuoTone},
               {InkSet::RGB, "RGB", "rgb", 3, InkSet::RGB},
               {InkSet::Unknown, "Unknown", "", -1, InkSet::Unknown},
               {static_cast<InkSet>(26), "Unknown", "", -1, static_cast<InkSet>(26)}};
  for (const auto& [set, name, letters, count, standard] : cases) {
    EXPECT_EQ(InkSetNumberToInkSetName(set), name);
    EXPECT_EQ(GetInkAbbreviationsInInkSet(set), letters) << name;
    EXPECT_EQ(GetNrInksInInkSet(set), count) << name;
    EXPECT_EQ(StandardizeInkSetNumber(set), standard) << name;
  }
  // These two functions use the spelling of the enumerators, and the lookup heeds letter case, so
  // "cmyk" is Unknown.
  EXPECT_EQ(TQor::InkSetToName(InkSet::UserDefined), "UserDefined");
  EXPECT_EQ(TQor::InkSetFromName("IndiChromePlus"), InkSet::IndiChromePlus);
  EXPECT_EQ(TQor::InkSetFromName("cmyk"), InkSet::Unknown);
  EXPECT_EQ(GetInksInInkSet(InkSet::CMYKV).back(), InkInfo("ClassicColors", "Violet"));
}

TEST(InkSets, AreRelatedByTheirFirstChannels) {
  using enum InkSet;
  // The five channels CMYKO are shared by sets of five, six and seven inks. The set that was asked
  // about is not in its own result.
  EXPECT_EQ(GetRelatedInkSets(CMYKOG, 5), (std::set{CMYKO, CMYKOGB, CMYKOGV, HexaChrome, IndiChromePlus}));
  EXPECT_EQ(GetRelatedInkSets(CMY, 3).count(CMYKOGV), 1u);
  // CMY has three channels, so there is no fourth one to share and the result is empty.
  EXPECT_TRUE(GetRelatedInkSets(CMY, 4).empty());
  EXPECT_TRUE(GetRelatedInkSets(UserDefined, 0).empty());
}

TEST(InkSets, SeparateIntoGroupsOfFourInks) {
  // Each row is a group and each column a channel of the set. The number is the channel's place
  // among the four inks of that group, and -1 leaves it out. In the second row orange, channel 4,
  // takes place 0 from cyan; green then replaces magenta and violet replaces yellow.
  EXPECT_EQ(GetExtraInkChannelSubstitutions(InkSet::CMYKOGV), (Groups{{0, 1, 2, 3, -1, -1, -1},
                                                                      {-1, 1, 2, 3, 0, -1, -1},
                                                                      {0, -1, 2, 3, -1, 1, -1},
                                                                      {0, 1, -1, 3, -1, -1, 2}}));
  // A set without extra inks needs no substitution and gives no groups.
  EXPECT_TRUE(GetExtraInkChannelSubstitutions(InkSet::CMY).empty());
}

TEST(InkSets, SeparateIntoTheFacesOfTheirGamut) {
  // Here a group has two colours at places 0 and 1 and black at 2. The first three rows mark the
  // remaining colour with -1, the next three with -2, so code that reads the rows must keep these
  // two marks apart. The last row, with all four channels in their own places, comes from
  // LastGroup::allChannels.
  EXPECT_EQ(GetExtraInkChannelSubstitutions2(InkSet::CMYK, LastGroup::allChannels), (Groups{{0, 1, -1, 2},
                                                                                            {-1, 0, 1, 2},
                                                                                            {0, -1, 1, 2},
                                                                                            {-2, 0, 1, 2},
                                                                                            {0, -2, 1, 2},
                                                                                            {0, 1, -2, 2},
                                                                                            {0, 1, 2, 3}}));
  // Green comes between yellow and cyan, so their pair gives way to yellow with green and cyan
  // with green. In the rows with -2 the two colours are the neighbours of the marked ink: magenta
  // and green for cyan, cyan and yellow for green. With LastGroup::none no row holds all channels.
  EXPECT_EQ(GetExtraInkChannelSubstitutions2(InkSet::CMYKG, LastGroup::none), (Groups{{0, 1, -1, 2, -1},
                                                                                      {-1, 0, 1, 2, -1},
                                                                                      {-1, -1, 0, 2, 1},
                                                                                      {0, -1, -1, 2, 1},
                                                                                      {-2, 0, -1, 2, 1},
                                                                                      {0, -2, 1, 2, -1},
                                                                                      {-1, 0, -2, 2, 1},
                                                                                      {0, -1, 1, 2, -2}}));
}

TEST(StandardInks, HaveTheirColours) {
  // The row number is the value of InkSetInk. The table holds whole numbers, so the tolerance of
  // 0.6 leaves room for rounding by up to a half.
  constexpr Lab kLabs[] = {{55, -37, -50}, {48, 74, -3},  {89, -5, 93},  {16, 0, 0},   {48, 68, 46},
                           {66, 58, 84},   {56, -68, 26}, {26, 22, -50}, {27, 48, -56}};
  for (int ink = 0; ink < 9; ++ink)
    for (int i = 0; i < 3; ++i)
      EXPECT_NEAR(LabOf(static_cast<InkSetInk>(ink))[i], kLabs[ink][i], 0.6) << "ink " << ink;
}

TEST(InkSets, AreRecognisedByShiftedColoursInAnyOrder) {
  std::mt19937 random(1);
  std::normal_distribution<double> normal;
  for (int number = 0; number <= 18; ++number)
    for (int turn = 0; turn < 50; ++turn) {
      const auto set = static_cast<InkSet>(number);
      std::vector<InkSetInk> inks = GetInkSetInksInInkSet(set);
      std::ranges::shuffle(inks, random);
      std::vector<std::optional<Lab>> labs;
      for (const InkSetInk ink : inks) {
        const Lab shift{normal(random), normal(random), normal(random)};
        Lab lab = LabOf(ink);
        // Dividing by the length of the random vector and multiplying by 5 moves every ink by
        // exactly 5 Lab units, in a direction that differs from ink to ink.
        for (int i = 0; i < 3; ++i) lab[i] += shift[i] * 5 / std::hypot(shift[0], shift[1], shift[2]);
        labs.push_back(lab);
      }
      // None for every ink means that nothing is known beforehand. The result has to follow the
      // shuffled order, since each answer belongs to the colour at the same index.
      const std::vector<InkSetInk> unknown(inks.size(), InkSetInk::None);
      ASSERT_EQ(RecogniseByColour(unknown, labs), inks) << InkSetNumberToInkSetName(set);
    }
}

TEST(InkSets, LeaveOutInksThatAreNoneOfTheirs) {
  using enum InkSetInk;
  // A grey, a second cyan, an ink without a colour, and a dark ink beside a darker one.
  const std::vector<std::optional<Lab>> labs{Lab{60, 3, 3}, Lab{50, -30, -40}, Lab{55, -37, -50},
                                             std::nullopt,  Lab{30, 0, 0},     Lab{12, 2, 0}};
  // The third ink is given as Cyan and stays so, and the similar second one remains None. Of the
  // two dark inks only the one with lightness 12 becomes Black, not the one with 30.
  EXPECT_EQ(RecogniseByColour({None, None, Cyan, None, None, None}, labs),
            (std::vector{None, None, Cyan, None, None, Black}));
}

TEST(InkSets, AreFoundByTheNamesOfTheirInks) {
  for (int number = 0; number <= 18; ++number) {
    const auto set = static_cast<InkSet>(number);
    std::vector<InkInfo> inks = GetInksInInkSet(set);
    // Reversing shows that the order of the inks does not matter. With true the very set is found,
    // with false its standardised form.
    std::ranges::reverse(inks);
    EXPECT_EQ(GetInkSetNumberOfInks(Library(), inks, true), set);
    EXPECT_EQ(GetInkSetNumberOfInks(Library(), inks, false), StandardizeInkSetNumber(set));
  }
  // Without a match by name the count decides for small lists: one unknown ink is MonoChrome and
  // two are DuoTone. No inks at all count as CMYK, while five times cyan is Unknown.
  struct {
    std::vector<InkInfo> inks;
    InkSet set;
  } cases[] = {{{}, InkSet::CMYK},
               {{{"spots", "Gold"}}, InkSet::MonoChrome},
               {{{"spots", "Gold"}, {"spots", "Silver"}}, InkSet::DuoTone},
               {GetInksInInkSet(InkSet::RGB), InkSet::RGB},
               {std::vector<InkInfo>(5, InkInfo(InkSetInk::Cyan)), InkSet::Unknown}};
  for (const auto& [inks, set] : cases) EXPECT_EQ(GetInkSetNumberOfInks(Library(), inks, true), set);
}

TEST(TInkDatabase, SortsInksByHueAndTheDarkestLast) {
  const auto inks = GetInksInInkSet(InkSet::CMYKOG);
  const auto six = Inks().SortInksByLHC(inks);
  // The order holds indices into the given list, here cyan, magenta, orange, yellow, green and at
  // last black. Black gets no hue, hence five hues for six inks. Cyan lies near 233 degrees and
  // yellow near 93, so hues that rise from cyan to yellow cannot be plain angles from 0 to 360.
  EXPECT_EQ(six.order, (std::vector{0, 1, 4, 2, 5, 3}));
  EXPECT_EQ(six.hue.size(), 5u);
  EXPECT_TRUE(std::ranges::is_sorted(six.hue));

  // Without black no ink is set apart: magenta is the darkest of the three but keeps its place,
  // and all three have a hue.
  const auto three = Inks().SortInksByLHC(std::span(inks).first(3));
  EXPECT_EQ(three.order, (std::vector{0, 1, 2}));
  EXPECT_EQ(three.hue.size(), 3u);
}

TEST(TInkDatabase, KnowsStandardInksInAnyLetterCase) {
  EXPECT_EQ(Inks().GetCompleteInkName("PROCESS", "cyan"), "Cyan");
  // The spelling is completed for the process book only; a name from the other book comes back as
  // it was given.
  EXPECT_EQ(Inks().GetCompleteInkName("spots", "cyan"), "cyan");
}
