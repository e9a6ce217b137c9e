/*
 * Checks which channels a strategy prints, in what order, and how the values stored for single
 * inks follow when channels are added, removed or reserved. The channels of the destination come
 * first, then extra inks, then second strikes of channels that must print more than 100 percent. A
 * strategy answers from its settings until InitOutputSpace gets the inks of a job; from then on
 * the answer is cut to what those inks reach. The helpers turn channel lists into one line of text
 * and store values given in percent.
 */
#include <gmock/gmock.h>

#include "strategy/strategies.h"

using testing::ElementsAre;
using testing::Pair;
using TQor::InkInfo;
using Channels = TColTransf::Channels;
using McInks = TColTransf::McInks;
using Option = TQor::ColTransfInkOption;
using Type = TQor::ColTransfType;

namespace {

// The first six are channels of the seven-ink press used below; the last four are spot inks that
// it lacks.
const InkInfo kCyan("process", "Cyan"), kMagenta("process", "Magenta"), kBlack("process", "Black"),
    kOrange("ClassicColors", "Orange"), kGreen("ClassicColors", "Green"), kViolet("ClassicColors", "Violet"),
    kBrick("pms1000c", "Brick"), kSand("pms1000c", "Sand"), kPlum("pms1000c", "Plum"), kMoss("goec", "Moss");

// Leaves out the book, so Brick of "pms1000c" and Brick of "goec" read alike. An empty list gives
// an empty string.
std::string Show(const std::vector<InkInfo>& inks) {
  std::string names;
  for (const InkInfo& ink : inks) names += (names.empty() ? "" : " ") + ink.GetInkName();
  return names;
}

// The channels of the strategy as it is.
std::string ChannelsOf(TColTransf& strategy, Channels channels = Channels::all) {
  return Show(strategy.GetNamesOfOutputInks(channels, McInks::included));
}

std::vector<InkHandle> Job(const StrategyLibrary& library, std::initializer_list<InkInfo> inks) {
  std::vector<InkHandle> job;
  for (const InkInfo& ink : inks) job.push_back(library.Ink(ink.GetBookName(), ink.GetInkName()));
  return job;
}

// Gives the ink its own values, in percent of the first channels.
void SetPercents(TColTransf& strategy, const InkInfo& ink, const std::vector<double>& percents) {
  // AdvItemAdd takes fractions in which 1 is no ink: 30 percent becomes 0.7, 100 becomes 0 and 130
  // becomes -0.3. Channels without a percentage stay blank. The list may not be longer than the
  // number of custom channels, as transform writes without checking the end.
  std::vector<double> values(strategy.GetNrCustomChannels(), 1);
  std::ranges::transform(percents, values.begin(), [](double percent) { return 1 - percent / 100; });
  ASSERT_EQ(strategy.AdvItemAdd(-1, {ink, values}, Option::CustomValues), 0);
}

}  // namespace

TEST(OutputChannels, AreThoseOfTheDestinationAndTheExtraInks) {
  const StrategyLibrary library;
  const auto strategy = library.New(kCoated, kSevenInks);
  EXPECT_EQ(ChannelsOf(*strategy), "Cyan Magenta Yellow Black Orange Green Violet");
  strategy->AddExtraOutputInk(kBrick);
  strategy->AddExtraOutputInk({"PMS1000C", "Sand"});
  EXPECT_EQ(strategy->GetNumberOfOutputInks(), 9);
  EXPECT_EQ(ChannelsOf(*strategy), "Cyan Magenta Yellow Black Orange Green Violet Brick Sand");
  // Reserved inks vanish from this list alone: nine channels less Orange and Green leave seven.
  strategy->SetInksForMC({kOrange, kGreen}, {}, {});
  EXPECT_EQ(Show(strategy->GetNamesOfOutputInks(Channels::all, McInks::excluded)),
            "Cyan Magenta Yellow Black Violet Brick Sand");

  strategy->RemoveExtraOutputInk(kSand);
  // Plum was never added, so the count falls from 9 to 8 through Sand alone.
  strategy->RemoveExtraOutputInk(kPlum);
  EXPECT_EQ(strategy->GetNumberOfOutputInks(), 8);

  // An extra ink needs no entry in its book to become a channel.
  strategy->AddExtraOutputInk({"goec", "Gone"});
  EXPECT_EQ(strategy->GetNumberOfOutputInks(), 9);
  EXPECT_EQ(ChannelsOf(*strategy), "Cyan Magenta Yellow Black Orange Green Violet Brick Gone");
}

// Follows a job through its three kinds of channels: those of the press, the extra inks that its
// values reach, and second strikes. Moss is reached by no ink of the first job and stays out.
TEST(OutputChannels, OfAJobAreThoseThatItsInksReach) {
  const StrategyLibrary library;
  const auto strategy = library.New();
  strategy->AddExtraOutputInk(kPlum);
  strategy->AddExtraOutputInk(kSand);
  strategy->AddExtraOutputInk(kMoss);
  // The argument is the place among the extra inks, the result the place among the values. Sand
  // gets value 4 and Plum value 5, so Sand comes before Plum in the output, though Plum was added
  // first.
  ASSERT_EQ(strategy->AddExtraOutputInkToCustomValues(1), 4);
  ASSERT_EQ(strategy->AddExtraOutputInkToCustomValues(0), 5);
  const double solid = 100.00001;  // as rounding leaves it
  // Cyan at 130 and black at 101 percent need a second strike. Yellow exceeds 100 only by a
  // rounding error and must not get one.
  SetPercents(*strategy, kBrick, {130, 50, solid, 101, 20});
  // Also asks for more than 100 percent of cyan, which must still add just one second cyan, and
  // brings in Plum through its sixth value.
  SetPercents(*strategy, {"goec", "Brick"}, {120, 0, 0, 0, 0, 10});

  ASSERT_EQ(strategy->InitOutputSpace(Job(library, {kCyan, kBrick, kSand, {"goec", "Brick"}})), 0);
  EXPECT_EQ(ChannelsOf(*strategy), "Cyan Magenta Yellow Black Sand Plum Cyan Black");
  EXPECT_EQ(strategy->GetNumberOfOutputInks(), 8);
  // Each pair holds the channel and its second strike: cyan 0 with 6, black 3 with 7.
  EXPECT_THAT(strategy->GetDoubleStrikeInksInOutput(), ElementsAre(Pair(0, 6), Pair(3, 7)));

  // Another ink in the place of one counts as that.
  ASSERT_EQ(strategy->AddInkMapping({kBlack, kMoss}), 0);
  // Each job starts afresh, so Sand, Plum and the second strikes of the job before are gone.
  ASSERT_EQ(strategy->InitOutputSpace(Job(library, {kBlack})), 0);
  EXPECT_EQ(ChannelsOf(*strategy), "Cyan Magenta Yellow Black Moss");

  ASSERT_EQ(strategy->AddInkMapping({kCyan, {"goec", "Gone"}}), 0);
  // Fails because the mapped ink cannot be loaded, and must leave the channels of the last good
  // job in place.
  EXPECT_EQ(strategy->InitOutputSpace(Job(library, {kCyan})), 1);
  EXPECT_EQ(ChannelsOf(*strategy), "Cyan Magenta Yellow Black Moss") << "as before";
}

// Separates the channels a job can put ink on from those the output has. An unused channel keeps
// its place, so the full list and the count of seven stay the same for each row.
TEST(OutputChannels, MayBeUnusedByAJob) {
  const StrategyLibrary library;
  const std::string all = "Cyan Magenta Yellow Black Orange Green Violet";
  const struct {
    const char* why;
    Type type;
    const char* source;
    std::vector<InkInfo> inks;
    std::string used;
    // Has a default, so that just the one row that chooses a CMYK policy has to name it.
    bool keepsToCmyk = false;
  } cases[] = {
      {"process inks print themselves", Type::Orlend, kSevenInks, {kMagenta, kGreen}, "Magenta Green"},
      {"spot inks print their values", Type::Orlend, kSevenInks, {kBlack, kBrick}, "Magenta Black Orange"},
      {"spot inks alone", Type::Digital, kCoated, {kBrick}, "Magenta Orange"},
      {"a link may print anything", Type::Digital, kCoated, {kCyan}, all},
      {"or what is chosen for it", Type::Digital, kCoated, {kCyan}, "Cyan Magenta Yellow Black", true},
      {"other kinds don't tell", Type::Classic, kSevenInks, {kCyan}, all},
  };
  for (const auto& [why, type, source, inks, used, keepsToCmyk] : cases) {
    const auto strategy = library.New(source, kSevenInks, type);
    if (keepsToCmyk) strategy->ChooseCMYKPolicy(TQor::CmykPolicy::Always);
    // Gives Brick magenta and orange only, which is what the rows with Brick expect, next to the
    // process inks that print themselves.
    SetPercents(*strategy, kBrick, {0, 30, 0, 0, 60});
    std::vector<InkHandle> job;
    for (const InkInfo& ink : inks) job.push_back(library.Ink(ink.GetBookName(), ink.GetInkName()));
    EXPECT_EQ(ChannelsOf(*strategy, Channels::used), all) << "without a job";
    ASSERT_EQ(strategy->InitOutputSpace(job), 0);
    EXPECT_EQ(ChannelsOf(*strategy, Channels::used), used) << why;
    EXPECT_EQ(ChannelsOf(*strategy), all) << why;
    EXPECT_EQ(strategy->GetNumberOfOutputInks(), 7) << why;
  }
}

TEST(ExtraOutputInks, HaveAPlaceAmongTheValuesOfInks) {
  const StrategyLibrary library;
  const auto strategy = library.New();
  for (const InkInfo& ink : {kPlum, kSand, kMoss}) strategy->AddExtraOutputInk(ink);
  SetPercents(*strategy, kBrick, {25, 50, 75, 100});
  // Returns a copy read anew at each call, so every check sees the values as they are by then.
  const auto values = [&] { return strategy->GetSettings().items.front().values; };

  // The result is the place of the ink's value behind the four of the press: Moss gets 4, Plum 5.
  // Asking again for Moss gives 4 once more and adds nothing, and new values start at 0.
  EXPECT_EQ(strategy->AddExtraOutputInkToCustomValues(2), 4);
  EXPECT_EQ(strategy->AddExtraOutputInkToCustomValues(0), 5);
  EXPECT_EQ(strategy->AddExtraOutputInkToCustomValues(2), 4) << "again";
  EXPECT_THAT(values(), ElementsAre(25, 50, 75, 100, 0, 0));
  // Here the values are percentages, as they are stored, unlike the fractions that SetPercents
  // hands over. Six different numbers show below which one a removal takes.
  ASSERT_EQ(strategy->AdvItemChange(0, {kBrick, std::vector<double>{1, 2, 3, 4, 5, 6}},
                                    strategy->AdvItemMapOption(0, Option::CustomValues)),
            0);
  EXPECT_EQ(strategy->RemoveExtraOutputInkFromCustomValues(1), 0) << "which has none";
  // Takes out Moss's value, the 5, and Plum's 6 moves up from place 5 to 4, which the next call
  // for Plum confirms.
  EXPECT_EQ(strategy->RemoveExtraOutputInkFromCustomValues(2), 0);
  EXPECT_THAT(values(), ElementsAre(1, 2, 3, 4, 6));
  EXPECT_EQ(strategy->AddExtraOutputInkToCustomValues(0), 4);
  // Removing the extra ink itself takes its value along. Two extra inks remain, so 2 is now just
  // past the end.
  strategy->RemoveExtraOutputInk(kPlum);
  EXPECT_THAT(values(), ElementsAre(1, 2, 3, 4));
  for (const int index : {-1, 2}) {
    EXPECT_EQ(strategy->AddExtraOutputInkToCustomValues(index), -1);
    EXPECT_EQ(strategy->RemoveExtraOutputInkFromCustomValues(index), -1);
  }
}

TEST(InksForMC, AreFreeOfConvertedColours) {
  const StrategyLibrary library;
  const auto strategy = library.New(kCoated, kSevenInks);
  EXPECT_THAT(strategy->GetMcChannelMask(), ElementsAre());
  EXPECT_EQ(strategy->GetDstInkSetExcludingInksMC(true), TQor::InkSet::CMYKOGV);
  ASSERT_EQ(strategy->SetInksForMC({kOrange, kViolet}, {}, {}), 0);
  // True marks a channel that converted colours may use. Orange and Violet are reserved, which
  // leaves the four process inks and Green. With nothing reserved the mask is empty rather than
  // all true.
  EXPECT_THAT(strategy->GetMcChannelMask(), ElementsAre(true, true, true, true, false, true, false));
  EXPECT_EQ(strategy->GetDstInkSetExcludingInksMC(true), TQor::InkSet::CMYKG);
  strategy->ResetInksForMC({});
  EXPECT_THAT(strategy->GetMcChannelMask(), ElementsAre());
}

TEST(InksForMC, ChangeInksThatUseThem) {
  const StrategyLibrary library;
  const auto strategy = library.New(kCoated, kSevenInks);
  // Brick uses orange and Sand uses green, so reserving orange may touch Brick's values but not
  // Sand's.
  SetPercents(*strategy, kBrick, {0, 30, 0, 0, 60});
  SetPercents(*strategy, kSand, {0, 30, 0, 0, 0, 60});
  std::vector<std::pair<int, int>> done;
  const auto progress = [&](int total, int count) { done.emplace_back(total, count); };
  using enum TQor::ColTransfRecalculateAdvItem;
  ASSERT_EQ(strategy->SetInksForMC({kOrange}, None, All, progress), 0);
  // Progress tells the total first and then the count. Both items are counted, though just one of
  // them gets new values.
  EXPECT_THAT(done, ElementsAre(Pair(2, 1), Pair(2, 2)));
  EXPECT_NE(strategy->GetAdvItem(0)->option, Option::CustomValues);
  EXPECT_EQ(strategy->GetAdvItem(1)->option, Option::CustomValues);
  ASSERT_EQ(strategy->SetInksForMC({kOrange}, None, All, progress), 0);
  EXPECT_EQ(done.size(), 2u) << "nothing has changed";
}
