#pragma once

#include <iosfwd>
#include <span>
#include <vector>

namespace CalvoraLib_Calibration {

struct FitPoint {
  double x, y, weight = 1;
};

// The coefficients, lowest power first, of the polynomial that comes closest to the points.
std::vector<double> LeastSquaresFit(std::span<const FitPoint> points, int count);

// (1 - weight) * a + weight * b; coefficients that one of them lacks count as 0.
std::vector<double> BlendCoefficients(std::span<const double> a, std::span<const double> b, double weight);

// A small dense matrix. Its inversion takes the pivots as they stand, so that stored calibrations keep their
// values to the last bit.
class Matrix {
 public:
  Matrix(int rows, int columns) : columns_(columns), data_(static_cast<std::size_t>(rows) * columns) {}
  static Matrix Identity(int size);

  int Rows() const { return static_cast<int>(data_.size()) / columns_; }
  int Columns() const { return columns_; }
  std::span<double> operator[](int row) { return std::span(data_).subspan(Start(row), columns_); }
  std::span<const double> operator[](int row) const { return std::span(data_).subspan(Start(row), columns_); }

  Matrix operator*(const Matrix& right) const;
  bool IsInvertible() const;
  void Invert();  // leaves no meaning in a matrix that is not invertible

  // Makes column `pivot` that of the identity, and does to `companion` what this does to the rows. False,
  // with nothing changed, when no row below offers a pivot.
  bool Eliminate(int pivot, Matrix& companion);
  void SwapRows(int a, int b);

 private:
  std::size_t Start(int row) const { return static_cast<std::size_t>(row) * columns_; }

  int columns_;
  std::vector<double> data_;
};

std::ostream& operator<<(std::ostream& out, const Matrix& matrix);

}  // namespace CalvoraLib_Calibration
