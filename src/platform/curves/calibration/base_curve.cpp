#include "platform/curves/calibration/base_curve.h"

#include <algorithm>
#include <array>
#include <ranges>

#include "platform/curves/calibration/calibration_params.h"
#include "platform/curves/calibration/least_squares.h"
#include "platform/text/fold.h"

namespace CalvoraLib_Calibration {
namespace {

struct Quadratic {
  double a, b, c;
  double At(double x) const { return (a * x + b) * x + c; }
};
using Family = std::array<Quadratic, 8>;  // A to H

constexpr Family kAt10Percent{{{0.1296, 0.1967, 0.0168},
                               {0.1556, 0.1611, 0.0146},
                               {0.1852, 0.1204, 0.0135},
                               {0.2148, 0.0796, 0.0125},
                               {0.2444, 0.0389, 0.0114},
                               {0.2667, 0.0067, 0.008},
                               {0.2963, -0.0341, 0.007},
                               {0.3259, -0.0748, 0.0059}}};
constexpr Family kAt25Percent{{{0.196457795, 0.452104387, 0.034350754},
                               {0.234495902, 0.411865944, 0.02876121},
                               {0.274382191, 0.368560867, 0.023848081},
                               {0.31429519, 0.325112454, 0.019021269},
                               {0.361012047, 0.275494065, 0.015096852},
                               {0.390209606, 0.243051414, 0.007751844},
                               {0.430159144, 0.199594761, 0.002947801},
                               {0.470002372, 0.156289731, 0.0}}};
constexpr Family kAt75Percent{{{-0.2889, 1.3322, 0.1046},
                               {-0.3407, 1.3519, 0.1193},
                               {-0.3852, 1.363, 0.1358},
                               {-0.4296, 1.3741, 0.1524},
                               {-0.5037, 1.4126, 0.1646},
                               {-0.5333, 1.4133, 0.1817},
                               {-0.5778, 1.4244, 0.1982},
                               {-0.6222, 1.4356, 0.2149}}};

std::vector<double> Through(std::initializer_list<FitPoint> points) {
  return LeastSquaresFit(points, static_cast<int>(points.size()));
}

}  // namespace

CalvoraIngredient::CalvoraIngredient(char letter) : index_(FoldCase(letter) - 'a') {}

double CalvoraIngredient::Get10PercentValue(double at50) const { return kAt10Percent.at(index_).At(at50); }
double CalvoraIngredient::Get25PercentValue(double at50) const { return kAt25Percent.at(index_).At(at50); }
double CalvoraIngredient::Get75PercentValue(double at50) const { return kAt75Percent.at(index_).At(at50); }

CurveFitTo50PercentValue::CurveFitTo50PercentValue(double at50, double at0, double at100,
                                                   const CalvoraIngredient& ingredient)
    : coefficients_(Through({{0, at0},
                             {0.25, ingredient.Get25PercentValue(at50)},
                             {0.5, at50},
                             {0.75, ingredient.Get75PercentValue(at50)},
                             {1, at100}})) {}

CurveFitTo50PercentValue::CurveFitTo50PercentValue(double at50, const CalvoraIngredient& ingredient)
    : coefficients_(Through({{0, 0},
                             {0.1, ingredient.Get10PercentValue(at50)},
                             {0.5, at50},
                             {0.75, ingredient.Get75PercentValue(at50)},
                             {1, 1}})) {}

double CurveFitTo50PercentValue::GetValue(double x) const {
  if (x <= 0) return 0;
  double value = 0;
  for (const double coefficient : coefficients_ | std::views::reverse) value = value * x + coefficient;
  return std::clamp(value, 0.0, 1.0);
}

double CurveFitTo50PercentValue::GetSlope(double x) const {
  double slope = 0;
  for (auto power = coefficients_.size() - 1; power > 0; --power)
    slope = slope * x + static_cast<double>(power) * coefficients_[power];
  return slope;
}

const CurveFitTo50PercentValue& BaseCurveOf(char letter, int number) {
  constexpr auto letters = CCalibrationCurveParams::GetLetterRange();
  constexpr auto numbers = CCalibrationCurveParams::GetNumberRange();
  constexpr int perLetter = numbers.high - numbers.low + 1;
  static const auto& curves = *new auto([=] {
    std::vector<CurveFitTo50PercentValue> all;
    for (char l = letters.low; l <= letters.high; ++l)
      for (int n = numbers.low; n <= numbers.high; ++n)
        all.emplace_back(n / 100.0, 0, 1, CalvoraIngredient(l));
    return all;
  }());
  return curves.at((letter - letters.low) * perLetter + number - numbers.low);
}

}  // namespace CalvoraLib_Calibration
