#pragma once

#include <vector>

namespace CalvoraLib_Calibration {

// The family of curves that a letter from A to H stands for: what they print at three inputs, each as a
// function of what they print at 50 percent.
class CalvoraIngredient {
 public:
  explicit CalvoraIngredient(char letter);

  double Get10PercentValue(double at50) const;
  double Get25PercentValue(double at50) const;
  double Get75PercentValue(double at50) const;

 private:
  int index_;
};

// The polynomial of degree 4 that a calibration curve follows between its ends.
class CurveFitTo50PercentValue {
 public:
  // Through the values at 0, 25, 50, 75 and 100 percent.
  CurveFitTo50PercentValue(double at50, double at0, double at100, const CalvoraIngredient& ingredient);
  // Through 0, the values at 10, 50 and 75 percent, and 1.
  CurveFitTo50PercentValue(double at50, const CalvoraIngredient& ingredient);

  double GetValue(double x) const;  // 0 to 1
  double GetSlope(double x) const;
  bool IsEqual(const CurveFitTo50PercentValue& other) const { return coefficients_ == other.coefficients_; }

 private:
  std::vector<double> coefficients_;  // lowest power first
};

// The curve from 0 to 1 of a valid letter, in upper case, and number. All of them are made once and stay.
const CurveFitTo50PercentValue& BaseCurveOf(char letter, int number);

}  // namespace CalvoraLib_Calibration
