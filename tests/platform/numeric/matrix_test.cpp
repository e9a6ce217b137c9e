#include "platform/numeric/matrix.h"

#include <gtest/gtest.h>

TEST(Matrix, SolvesAndInvertsWhatIsNotSingular) {
  const double drive[] = {0, 2, 1, 1, 0, 0, 3, 0, 4}, singular[] = {1, 2, 2, 4};
  const Mat matrix = mat_new(drive, 3);
  EXPECT_TRUE((*mat_invert(matrix) * matrix).isIdentity(1e-12));

  std::array<double, 3> b{7, 1, 15};
  ASSERT_TRUE(mat_solve_set(matrix, b));
  for (int i = 0; i < 3; ++i) EXPECT_NEAR(b[i], i + 1, 1e-12);

  EXPECT_FALSE(mat_invert(mat_new(singular, 2)));
  EXPECT_FALSE(mat_solve_set(mat_new(singular, 2), std::span(b).first(2)));
  EXPECT_NEAR(b[1], 2, 1e-12) << "left as it was";
}
