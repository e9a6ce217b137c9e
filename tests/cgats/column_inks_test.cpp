/*
 * Checks the warning for inks whose measured solids look like those of other inks. Each case gives
 * the colour of the paper and one solid for each ink, in the order of kInks, and the text must
 * match exactly, with an empty one for a right sheet.
 */
#include "cgats/column_inks.h"

#include <gtest/gtest.h>

namespace {

using enum TQor::InkSetInk;

// A right sheet that is refused stops a press, and a wrong one that is taken spoils its jobs.
TEST(ExchangedInks, AreToldOnAnyBoard) {
  constexpr std::array kInks{Cyan, Magenta, Violet};
  // Yellow board shifts the solids far: cyan goes from -50 to -8 in b. They can only be judged
  // together with their paper.
  constexpr std::array<double, 3> kWhite{95, 0, -2}, kYellow{91, -4, 47};
  constexpr std::array<double, 3> kCyan{55, -37, -50}, kMagenta{48, 74, -3}, kMagentaOnBlue{45, 40, -23},
      kViolet{25, 40, -50}, kVioletAgain{25.5, 39, -50.3}, kCyanOnYellow{54, -55, -8},
      kMagentaOnYellow{47, 70, 6}, kVioletOnYellow{34, -1, -39};
  // The second case has a bluish magenta that must still pass; the fourth has violet measured
  // twice, slightly differently, so only magenta is named.
  const struct {
    std::array<double, 3> paper;
    std::vector<std::array<double, 3>> solids;
    const char* told;
  } cases[] = {{kWhite, {kCyan, kMagenta, kViolet}, ""},
               {kWhite, {kCyan, kMagentaOnBlue, kViolet}, ""},
               {kWhite,
                {kMagenta, kCyan, kViolet},
                "Cyan measures as Magenta, Magenta measures as Cyan: columns or strips were exchanged. "
                "Compare them with the chart."},
               {kWhite,
                {kCyan, kVioletAgain, kViolet},
                "Magenta measures as Violet: columns or strips were exchanged. Compare them with the chart."},
               {kYellow, {kCyanOnYellow, kMagentaOnYellow, kVioletOnYellow}, ""},
               {kYellow,
                {kMagentaOnYellow, kCyanOnYellow, kVioletOnYellow},
                "Cyan measures as Magenta, Magenta measures as Cyan: columns or strips were exchanged. "
                "Compare them with the chart."}};
  for (const auto& [paper, solids, told] : cases)
    EXPECT_EQ(TellExchangedInks(kInks, GetUsualLooks(kInks), {paper, solids}), told);
}

}  // namespace
