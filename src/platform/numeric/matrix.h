#pragma once

#include <Eigen/Dense>
#include <optional>
#include <span>

// A 2 x 2 or 3 x 3 matrix, kept on the stack.
using Mat = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor, 3, 3>;

Mat mat_new(const double* rows, int n);

// Nothing for a singular matrix.
std::optional<Mat> mat_invert(const Mat& matrix);

// b becomes the x of matrix * x = b. False for a singular matrix, which leaves b as it is.
bool mat_solve_set(const Mat& matrix, std::span<double> b);
