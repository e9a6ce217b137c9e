/*
 * Checks which clean colours the settings choose for a number of inks, and that they come through
 * text and through a topic of a strategy unchanged.
 */
#include "devicelink/limits/clean_colors_settings.h"

#include <gmock/gmock.h>

#include "platform/text/topic_text.h"

namespace {

using testing::ElementsAre;
using testing::Pair;

TEST(CleanColors, AreCyanMagentaAndYellowWithTheirOverprints) {
  // From three inks on the choice stays the same: a fourth or seventh ink adds neither a primary
  // nor a pair.
  const struct {
    int inks;
    const char *primaries, *secondaries;
  } cases[]{{0, "", ""},
            {1, "0 ", ""},
            {2, "0 1 ", "1-0 "},
            {4, "0 1 2 ", "1-0 2-0 2-1 "},
            {7, "0 1 2 ", "1-0 2-0 2-1 "}};
  for (const auto& [inks, primaries, secondaries] : cases) {
    const TCleanColorsSettings settings(inks);
    EXPECT_EQ(settings.PrimariesToString(), primaries) << inks;
    EXPECT_EQ(settings.SecondariesToString(), secondaries) << inks;
  }
}

TEST(CleanColors, AreReadUpToTheFirstThingThatIsNone) {
  TCleanColorsSettings settings;
  // The second 2 is dropped, x ends the reading before the 1, and the result is sorted.
  settings.PrimariesFromString("2 0 2 x 1");
  EXPECT_THAT(settings.GetPrimaries(), ElementsAre(0, 2));
  // Pairs differ by their order, so both stay; the blanks around the last hyphen end the reading.
  settings.SecondariesFromString("1-0 0-1 2 - 1 ");
  EXPECT_THAT(settings.GetSecondaries(), ElementsAre(Pair(0, 1), Pair(1, 0)));
}

TEST(CleanColors, StandInStrategies) {
  TopicText strategy;
  const std::string topic = "Clean Colors settings";
  const TCleanColorsSettings settings(4);
  settings.WriteRdb(strategy.Add(topic));
  EXPECT_EQ(strategy.Format("="),
            "[Clean Colors settings]\nprimary clean colors=0 1 2 \nSecondary clean colors=1-0 2-0 2-1 \n");
  TCleanColorsSettings read;
  // A missing topic leaves the settings empty and isn't replaced by defaults.
  read.ReadRdb(strategy, "another one");
  EXPECT_TRUE(read.IsEmpty());
  read.ReadRdb(strategy, topic);
  EXPECT_EQ(read, settings);
}

}  // namespace
