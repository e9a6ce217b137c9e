/*
 * Builds an McUmbrella from the Lab colours of solid inks and an invented overprint rule, and
 * compares its top parts with expected pairs of ink numbers.
 */
#include "separation/mc_umbrella.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

using Lab = McUmbrella::Lab;

constexpr Lab kCyan{55, -37, -50}, kMagenta{48, 74, -3}, kYellow{89, -5, 93}, kOrange{66, 58, 84},
    kBrown{35, 25, 25}, kLavender{90, 8, -14};

std::vector<McPrimaryCombination> PanelsOf(const std::vector<Lab>& solids) {
  // The same ink twice is its solid. Two inks give the mean a and b at 5 below the darker
  // lightness: brown with yellow is {30, 10, 59}.
  const auto overprint = [&](int i, int j) {
    const auto &a = solids[i], &b = solids[j];
    return i == j ? a : Lab{std::min(a[0], b[0]) - 5, (a[1] + b[1]) / 2, (a[2] + b[2]) / 2};
  };
  return McUmbrella(static_cast<int>(solids.size()), overprint).GetTopParts();
}

}  // namespace

TEST(Umbrella, HasAPanelBetweenEveryTwoInksThatStandOut) {
  // Panels are positions in solids and follow rising hue; their order counts in the comparison.
  // Orange, number 3, splits {1, 2} into {1, 3} and {3, 2}, while brown, number 0, is in no panel.
  // A single ink has -1 as its partner.
  const struct {
    const char* name;
    std::vector<Lab> solids;
    std::vector<McPrimaryCombination> panels;
  } cases[] = {
      {"all around", {kCyan, kMagenta, kYellow}, {{0, 1}, {1, 2}, {2, 0}}},
      {"a purer ink between two", {kCyan, kMagenta, kYellow, kOrange}, {{0, 1}, {1, 3}, {3, 2}, {2, 0}}},
      {"a dull ink between two", {kBrown, kCyan, kMagenta, kYellow}, {{1, 2}, {2, 3}, {3, 1}}},
      {"a pale ink between two", {kCyan, kMagenta, kYellow, kLavender}, {{0, 3}, {3, 1}, {1, 2}, {2, 0}}},
      {"on one side only", {kMagenta, kYellow}, {{0, 1}}},
      {"one", {kYellow}, {{0, -1}}},
      {"none", {}, {}},
  };
  for (const auto& [name, solids, panels] : cases) EXPECT_EQ(PanelsOf(solids), panels) << name;
}
