/*
 * Fills one settings object with primary inks and a secondary ink pair, then reads both back by
 * index, also with indexes out of range and with null settings.
 */
#include "tqor/clean_colors.h"

#include <gmock/gmock.h>

using testing::Pair;

TEST(CleanColors, AreMadeAndAskedByHosts) {
  const auto settings = TQor_CleanColorsSettingsNew();
  for (const int ink : {5, 2}) TQor_CleanColorsSettingsAddPrimary(settings, ink);
  TQor_CleanColorsSettingsAddSecondary(settings, 3, 1);
  EXPECT_EQ(TQor_CleanColorsGetNrPrimaries(settings), 2);
  EXPECT_EQ(TQor_CleanColorsGetNrSecondaries(settings), 1);
  int first = 9, second = 9;
  // The inks went in as 5, 2 but index 0 gives 2 and index 1 gives 5, so reads do not follow the
  // order of adding. Index -1 answers like 0, and 2, past the end, gives 0.
  for (const auto& [index, ink] : {std::pair{-1, 2}, {0, 2}, {1, 5}, {2, 0}}) {
    TQor_CleanColorsGetPrimary(settings, index, &first);
    EXPECT_EQ(first, ink) << index;
  }
  TQor_CleanColorsGetSecondary(settings, 0, &first, &second);
  EXPECT_THAT((std::pair{first, second}), Pair(3, 1));
  TQor_CleanColorsGetSecondary(nullptr, 0, &first, &second);
  EXPECT_THAT((std::pair{first, second}), Pair(0, 0));
}
