/*
 * Fits polynomials to weighted points through the normal equations and blends the coefficients of
 * two of them. The fit sums both sides of the equations into small matrices, inverts the square
 * one and multiplies. Inversion applies the same row steps to the matrix and to an identity, pivot
 * by pivot in ascending order, since each step counts on the columns before it being done.
 */
#include "platform/curves/calibration/least_squares.h"

#include <algorithm>
#include <cmath>
#include <iomanip>
#include <ostream>

namespace CalvoraLib_Calibration {

std::vector<double> LeastSquaresFit(std::span<const FitPoint> points, int count) {
  Matrix normal(count, count), right(count, 1);
  // Points (0, 1) and (1, 3) with weight 1 and count 2 give the sums {{2, 1}, {1, 1}} and {4, 3},
  // hence 1 + 2x. Fewer than `count` distinct x leave no single solution.
  for (int i = 0; i < count; ++i) {
    for (const auto& [x, y, weight] : points) right[i][0] += weight * std::pow(x, i) * y;
    for (int j = 0; j < count; ++j)
      for (const auto& [x, y, weight] : points) normal[i][j] += weight * std::pow(x, i + j);
  }
  normal.Invert();
  const Matrix solution = normal * right;
  std::vector<double> coefficients(count);
  for (int i = 0; i < count; ++i) coefficients[i] = solution[i][0];
  return coefficients;
}

std::vector<double> BlendCoefficients(std::span<const double> a, std::span<const double> b, double weight) {
  std::vector<double> blend(std::max(a.size(), b.size()));
  for (std::size_t i = 0; i < a.size(); ++i) blend[i] += (1 - weight) * a[i];
  for (std::size_t i = 0; i < b.size(); ++i) blend[i] += weight * b[i];
  return blend;
}

Matrix Matrix::Identity(int size) {
  Matrix identity(size, size);
  for (int i = 0; i < size; ++i) identity[i][i] = 1;
  return identity;
}

Matrix Matrix::operator*(const Matrix& right) const {
  Matrix product(Rows(), right.Columns());
  for (int i = 0; i < product.Rows(); ++i)
    for (int j = 0; j < product.Columns(); ++j)
      for (int k = 0; k < Columns(); ++k) product[i][j] += (*this)[i][k] * right[k][j];
  return product;
}

bool Matrix::IsInvertible() const {
  Matrix rest = *this, inverse = Identity(Rows());
  for (int pivot = 0; pivot < Rows(); ++pivot)
    if (!rest.Eliminate(pivot, inverse)) return false;
  return true;
}

void Matrix::Invert() {
  Matrix inverse = Identity(Rows());
  for (int pivot = 0; pivot < Rows(); ++pivot) Eliminate(pivot, inverse);
  *this = inverse;
}

bool Matrix::Eliminate(int pivot, Matrix& companion) {
  int row = pivot;
  while (row < Rows() && (*this)[row][pivot] == 0) ++row;
  if (row == Rows()) return false;
  if (row != pivot) {
    SwapRows(pivot, row);
    companion.SwapRows(pivot, row);
  }

  const double scale = 1 / (*this)[pivot][pivot];
  for (double& value : (*this)[pivot]) value *= scale;
  for (double& value : companion[pivot]) value *= scale;

  const auto subtract = [pivot](Matrix& matrix, int from, double factor) {
    for (int j = 0; j < matrix.Columns(); ++j) matrix[from][j] -= factor * matrix[pivot][j];
  };
  for (int other = 0; other < Rows(); ++other) {
    if (other == pivot) continue;
    // The scaled pivot can miss 1 by a rounding, as 49 * (1.0 / 49) does, so this division still
    // matters to the last bit. The factor is taken before the subtraction overwrites its entry.
    const double factor = (*this)[other][pivot] / (*this)[pivot][pivot];
    subtract(*this, other, factor);
    subtract(companion, other, factor);
  }
  return true;
}

// Exchanges the numbers in place; swapping the spans themselves would only exchange two views.
void Matrix::SwapRows(int a, int b) { std::ranges::swap_ranges((*this)[a], (*this)[b]); }

std::ostream& operator<<(std::ostream& out, const Matrix& matrix) {
  for (int i = 0; i < matrix.Rows(); ++i) {
    // The width holds for one output, so each value sets it again; the precision stays on the
    // stream.
    for (const double value : matrix[i]) out << std::setw(6) << std::setprecision(3) << value;
    out << '\n';
  }
  return out;
}

}  // namespace CalvoraLib_Calibration
