#include "platform/numeric/gradations.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

TEST(Gradations, LoseTheClosestOnes) {
  const Gradations list{0, 10, 12, 30, 255};
  EXPECT_THAT(ReduceGradations(list, 4), ElementsAre(0, 12, 30, 255));
  EXPECT_THAT(ReduceGradations(list, 3), ElementsAre(0, 30, 255));
  EXPECT_THAT(ReduceGradations({0, 1, 100, 255}, 3), ElementsAre(0, 100, 255));
}

TEST(Gradations, GetNewOnesInTheWidestGaps) {
  EXPECT_THAT(ExpandGradations({0, 128, 255}, 17),
              ElementsAre(0, 16, 32, 48, 64, 80, 96, 112, 128, 143, 159, 175, 191, 207, 223, 239, 255));
  EXPECT_THAT(ExpandGradations({0, 20, 100, 255}, 5), ElementsAre(0, 20, 100, 177, 255));
}

TEST(Gradations, OfAnInkBecome33Levels) {
  const auto levels = MakeGridLevels(std::vector{0.0, 0.3, 1.0});
  ASSERT_EQ(levels.size(), 33);
  EXPECT_EQ(levels.front(), 0);
  EXPECT_EQ(levels[16], 77 / 255.0);
  EXPECT_EQ(levels.back(), 1);
  EXPECT_EQ(MakeGridLevels(levels), levels);
}
