/*
 * Checks how grey made of the first three inks is traded for the black at index 3 and back, on
 * plain lists of amounts where 1 is a solid. The functions change the list in place, and inks
 * after the black stay as they are in these trades.
 */
#include "separation/ink_amounts.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

using Amounts = std::vector<double>;

void ExpectNear(const Amounts& found, const Amounts& expected) {
  ASSERT_EQ(found.size(), expected.size());
  for (std::size_t i = 0; i < found.size(); ++i) EXPECT_NEAR(found[i], expected[i], 1e-12) << "ink " << i;
}

}  // namespace

// The least of the three colours moves to black as far as there is room. From 0.5, 0.5, 0.5 and
// 0.9 only 0.1 can move. The way back ends likewise when an ink is solid, here cyan at 0.9.
TEST(InkAmounts, TradeGreyForBlackAsFarAsTheInksGo) {
  const struct {
    Amounts withGrey, withBlack;
  } cases[] = {
      {{0.5, 0.4, 0.2, 0.1, 0.7}, {0.3, 0.2, 0, 0.3, 0.7}},
      {{1, 0.6, 0.5, 0.3}, {0.5, 0.1, 0, 0.8}},
      {{0, 0, 0, 0}, {0, 0, 0, 0}},
  };
  for (const auto& [withGrey, withBlack] : cases) {
    Amounts amounts = withGrey;
    ReplaceGreyByBlack(amounts);
    ExpectNear(amounts, withBlack);
  }
  Amounts nearlyBlack{0.5, 0.5, 0.5, 0.9}, nearlySolid{0.9, 0, 0, 0.5};
  ReplaceGreyByBlack(nearlyBlack);
  ExpectNear(nearlyBlack, {0.4, 0.4, 0.4, 1});
  ReplaceBlackByGrey(nearlySolid);
  ExpectNear(nearlySolid, {1, 0.1, 0.1, 0.4});
}

TEST(InkAmounts, TakeAnySaturation) {
  const struct {
    Amounts amounts;
    double saturation;
    Amounts expected;
  } cases[] = {
      {{0.6, 0.3, 0, 0}, 1, {0.6, 0.3, 0, 0}}, {{0.6, 0.3, 0, 0}, 0.5, {0.3, 0.15, 0, 0.15}},
      {{0.6, 0.3, 0, 0}, 0, {0, 0, 0, 0.3}},   {{0, 0.8, 0, 0}, 1, {0, 0.8, 0, 0}},  // a single ink
      {{0, 0, 0.004, 0}, 1, {0, 0, 0.004, 0}},                                       // next to nothing
      {{0, 0, 0, 0}, 1, {0, 0, 0, 0}},
  };
  for (const auto& [amounts, saturation, expected] : cases) {
    Amounts found = amounts;
    BalanceTowardsGrey(found, saturation);
    ExpectNear(found, expected);
  }
}

TEST(InkAmounts, GrowInProportionForBlack) {
  Amounts amounts{0.2, 0.3, 0, 0.5, 0, 0, 0.4};
  // The indices name the inks that grow. The largest takes the black of 0.5 on top of its 0.4,
  // which is a factor of 2.25, and the others grow by the same.
  RemoveBlackProportionally(amounts, {6, 0, 1});
  ExpectNear(amounts, {0.45, 0.675, 0, 0, 0, 0, 0.9});
}
