#pragma once

#include <string>
#include <string_view>

// The ends of a calibration curve, each of which can have a shape of its own.
enum class CurveEnd { highlight, shadow };

// How a calibration curve treats its ends. As constructed it leaves them to the letter and the number.
//
// A shape code tells how far an end reaches into the curve and how steeply it begins: 12 as the digits 1 and
// 2 (of 9), 11520 as the numbers 15 and 20 (of 99). 0 and 10000 say nothing.
struct FlexibleValues {
  double keep0 = 0;    // inputs up to this one print nothing
  int highlight = 0;   // shape code
  double keep100 = 1;  // above 0: full input prints fully, whatever the maximum
  int shadow = 0;      // shape code
};

template <class T>
struct ValueRange {
  T low, high;
  bool Holds(T value) const { return value >= low && value <= high; }
};

// What a press calibration curve is made from. The text form is its name: "<D50>" or
// "<E45>0.0200000|0.9700000". Tone values are fractions; 0.02 is 2 percent.
//
// A set is linear, and stands for no curve, until values are validated. Refused values stay in the set, with
// the code of the error.
class CCalibrationCurveParams {
 public:
  // The least and the greatest slope of the curve at its ends, in degrees.
  explicit CCalibrationCurveParams(double flatAngle = 5, double steepAngle = 85);

  // These answer 0 or the code of the error.
  int Parse(std::string_view text);
  int Validate(char letter, int number, double minimum, double maximum);
  int Set(bool valid, char letter, int number, double minimum, double maximum);
  int SetFlexible(const FlexibleValues& values);     // changes nothing after an error
  int Assign(const CCalibrationCurveParams& other);  // validates what it takes over
  int Reset();                                       // linear again

  bool IsLinear() const { return !valid_; }
  char GetLetter() const { return letter_; }
  int GetNumber() const { return number_; }  // percent printed at 50 percent input
  double GetMinimum() const { return minimum_; }
  double GetMaximum() const { return maximum_; }
  const FlexibleValues& GetFlexible() const { return flexible_; }
  double GetFlatAngle() const { return flatAngle_; }  // radians
  double GetSteepAngle() const { return steepAngle_; }

  std::string GetText() const;  // "<none>" for a linear set

  static constexpr ValueRange<char> GetLetterRange() { return {'A', 'H'}; }
  static constexpr ValueRange<int> GetNumberRange() { return {20, 70}; }
  static constexpr ValueRange<double> GetKeep0Range() { return {0, 0.25}; }
  static constexpr ValueRange<double> GetKeep100Range() { return {0, 1}; }
  static constexpr ValueRange<int> GetShapeRange() { return {0, 20000}; }
  // These keep a distance from the number, so that the curve can rise.
  ValueRange<double> GetMinimumRange() const;
  ValueRange<double> GetMaximumRange() const;

  static bool IsValidLetter(char letter);  // in either case
  static bool IsValidNumber(int number) { return GetNumberRange().Holds(number); }
  bool IsValidMinimum(double minimum) const { return GetMinimumRange().Holds(minimum); }
  bool IsValidMaximum(double maximum) const { return GetMaximumRange().Holds(maximum); }

 private:
  bool IsFlexible() const;
  double LeastRise() const;

  bool valid_ = false;
  char letter_ = 'D';
  int number_ = 50;
  double minimum_ = 0, maximum_ = 1;
  FlexibleValues flexible_;
  double flatAngle_, steepAngle_;
  int error_ = 0;
};
