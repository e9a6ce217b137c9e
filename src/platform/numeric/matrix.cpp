#include "platform/numeric/matrix.h"

Mat mat_new(const double* rows, int n) { return Eigen::Map<const Mat>(rows, n, n); }

std::optional<Mat> mat_invert(const Mat& matrix) {
  const Eigen::FullPivLU<Mat> parts(matrix);
  if (!parts.isInvertible()) return std::nullopt;
  return parts.inverse();
}

bool mat_solve_set(const Mat& matrix, std::span<double> b) {
  const Eigen::FullPivLU<Mat> parts(matrix);
  if (!parts.isInvertible()) return false;
  Eigen::Map<Eigen::VectorXd> x(b.data(), matrix.rows());
  x = parts.solve(x).eval();
  return true;
}
