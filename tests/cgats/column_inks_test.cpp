#include "cgats/column_inks.h"

#include <gtest/gtest.h>

namespace {

using enum TQor::InkSetInk;

// A right sheet that is refused stops a press.
TEST(ExchangedInks, AreToldFromInksThatABoardColours) {
  constexpr std::array kInks{Cyan, Magenta, Violet};
  constexpr std::array<double, 3> kCyan{55, -37, -50}, kMagenta{48, 74, -3}, kMagentaOnBlue{45, 40, -23},
      kViolet{25, 40, -50}, kVioletAgain{25.5, 39, -50.3};
  const struct {
    std::array<std::array<double, 3>, 3> solids;
    const char* told;
  } cases[] = {
      {{kCyan, kMagenta, kViolet}, ""},
      {{kCyan, kMagentaOnBlue, kViolet}, ""},
      {{kMagenta, kCyan, kViolet},
       "Cyan measures as Magenta, Magenta measures as Cyan: columns or strips were exchanged."},
      {{kCyan, kVioletAgain, kViolet}, "Magenta measures as Violet: columns or strips were exchanged."}};
  for (const auto& [solids, told] : cases) EXPECT_EQ(TellExchangedInks(kInks, kInks, solids), told);
}

}  // namespace
