/*
 * Checks the sizes of the function lists; the density list also comes without a size pointer.
 */
#include "tqor/colour.h"

#include <gtest/gtest.h>

TEST(HostLists, AreInTheOrderOfTheirNumbers) {
  EXPECT_EQ(TQor_GetDifferenceFunctionListSize(0), 6);
  EXPECT_GT(TQor_GetColorSpaceListSize(), 0);
  int densities = 0;
  EXPECT_EQ(TQor_GetDensityFunctionList(&densities), TQor_GetDensityFunctionList(nullptr));
  EXPECT_EQ(densities, 9);
}
