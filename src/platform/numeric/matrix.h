#pragma once

#include <Eigen/Dense>
#include <optional>

// A 2 x 2 or 3 x 3 matrix, kept on the stack.
using Mat = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor, 3, 3>;

Mat mat_new(const double* rows, int n);

// Nothing for a singular matrix.
std::optional<Mat> mat_invert(const Mat& matrix);
