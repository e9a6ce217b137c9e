/*
 * Copies square matrices from row-major values and inverts them by LU decomposition with full
 * pivoting.
 */
#include "platform/numeric/matrix.h"

Mat mat_new(const double* rows, int n) { return Eigen::Map<const Mat>(rows, n, n); }

std::optional<Mat> mat_invert(const Mat& matrix) {
  const Eigen::FullPivLU<Mat> parts(matrix);
  if (!parts.isInvertible()) return std::nullopt;
  return parts.inverse();
}
