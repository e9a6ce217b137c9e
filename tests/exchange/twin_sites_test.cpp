#include "exchange/twin_sites.h"

#include <gtest/gtest.h>

// bench_twins tries as many as one likes, and shows the shortest road to a difference.
TEST(TwinSites, PrintTheSameOrAreToldWhatDiffers) {
  constexpr int kOperations = 25;
  for (const unsigned seed : {12, 73}) {
    const TwinSites::Run run = TwinSites::Do(seed, TwinSites::First(kOperations));
    EXPECT_EQ(run.difference, "") << "bench_twins " << seed << " " << kOperations << " shows the way";
    EXPECT_GT(run.compared, run.told);
  }
}
