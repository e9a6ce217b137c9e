/*
 * Checks that rendering intents turn into names and back, where two pairs of numbers share a name.
 */
#include "tqor/rendering.h"

#include <gtest/gtest.h>

#include "library/rendering_intents.h"

using TQor::RenderingIntent;

TEST(RenderingIntents, HaveNamesAndTheNumbersOfOlderHosts) {
  struct {
    int number;
    const char* name;
  } cases[] = {{0, "Relative Colorimetric"},
               {1, "Absolute Colorimetric"},
               {2, "Perceptual"},
               {3, "Relative Colorimetric"},
               {4, "Saturation"},
               {5, "Absolute Colorimetric"}};
  for (const auto& [number, name] : cases) {
    const RenderingIntent intent{number};
    EXPECT_STREQ(TQor_MatchId2MatchName(intent), name);
    // The name alone cannot tell 0 from 3 or 1 from 5, so the way back gives one intent, and both
    // numbers must normalize to it.
    EXPECT_EQ(TQor_MatchName2MatchId(name), NormalizeRenderingIntent(intent));
  }
  // The first number behind the table has no name.
  EXPECT_EQ(TQor_MatchId2MatchName(RenderingIntent{6}), nullptr);
  EXPECT_EQ(TQor_MatchName2MatchId("background"), RenderingIntent::Absolute);
  EXPECT_EQ(TQor_MatchName2MatchId("No Background"), RenderingIntent::Relative);
  EXPECT_EQ(TQor_MatchName2MatchId("other"), RenderingIntent::None);
}
