/*
 * Inverts a 3 by 3 matrix with a zero at its head and refuses a singular one.
 */
#include "platform/numeric/matrix.h"

#include <gtest/gtest.h>

TEST(Matrix, SolvesAndInvertsWhatIsNotSingular) {
  const double drive[] = {0, 2, 1, 1, 0, 0, 3, 0, 4}, singular[] = {1, 2, 2, 4};
  const Mat matrix = mat_new(drive, 3);
  EXPECT_TRUE((*mat_invert(matrix) * matrix).isIdentity(1e-12));

  EXPECT_FALSE(mat_invert(mat_new(singular, 2)));
}
