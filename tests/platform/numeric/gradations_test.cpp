/*
 * Checks that shortening a list drops values close to a neighbour, and that lengthening it divides
 * the widest gaps.
 */
#include "platform/numeric/gradations.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

TEST(Gradations, LoseTheClosestOnes) {
  const Gradations list{0, 10, 12, 30, 255};
  EXPECT_THAT(ReduceGradations(list, 4), ElementsAre(0, 12, 30, 255));
  EXPECT_THAT(ReduceGradations(list, 3), ElementsAre(0, 30, 255));
  // Of the closest pair, 0 and 1, the 1 has to go, because the ends stay.
  EXPECT_THAT(ReduceGradations({0, 1, 100, 255}, 3), ElementsAre(0, 100, 255));
}

TEST(Gradations, GetNewOnesInTheWidestGaps) {
  EXPECT_THAT(ExpandGradations({0, 128, 255}, 17),
              ElementsAre(0, 16, 32, 48, 64, 80, 96, 112, 128, 143, 159, 175, 191, 207, 223, 239, 255));
  // The widest gap, from 100 to 255, has its middle at 177.5, which is cut to 177.
  EXPECT_THAT(ExpandGradations({0, 20, 100, 255}, 5), ElementsAre(0, 20, 100, 177, 255));
}
