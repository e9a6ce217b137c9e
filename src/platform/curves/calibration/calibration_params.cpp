#include "platform/curves/calibration/calibration_params.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "platform/text/fold.h"
#include "platform/text/numbers.h"
#include "platform/text/words.h"

namespace {

constexpr std::string_view kLinearText = "<none>";
constexpr int kNoName = -200;
constexpr double kSetFrom = 1e-8;  // a limit nearer to its default counts as not set

double Radians(double degrees) { return degrees * std::numbers::pi / 180; }

char Upper(char letter) {
  return letter >= 'a' && letter <= 'z' ? static_cast<char>(letter - 'a' + 'A') : letter;
}

// The values in a curve's name, as far as they can be read one after the other.
struct NamedValues {
  char letter = 0;
  int number = 0;
  double minimum = 0, maximum = 1;
  FlexibleValues flexible;
  int count = 0;
};

NamedValues ReadName(std::string_view text) {
  NamedValues values;
  const auto bracket = text.find('<');
  if (bracket == text.npos) return values;
  // Only a name with words before the bracket may have blanks around its values.
  const auto skipBlanks = [&text, allowed = bracket > 0] {
    if (allowed) text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
  };
  const auto read = [&](std::string_view separator, auto& value) {
    skipBlanks();
    if (!text.starts_with(separator)) return false;
    text.remove_prefix(separator.size());
    const auto number = ScanNumber<std::remove_reference_t<decltype(value)>>(text);
    if (!number) return false;
    value = *number;
    ++values.count;
    return true;
  };

  text.remove_prefix(bracket + 1);
  skipBlanks();
  if (text.empty()) return values;
  values.letter = text.front();
  values.count = 1;
  text.remove_prefix(1);
  auto& [keep0, highlight, keep100, shadow] = values.flexible;
  read("", values.number) && read(">", values.minimum) && read("|", values.maximum) && read("|", keep0) &&
      read("|", highlight) && read("|", keep100) && read("|", shadow);
  return values;
}

}  // namespace

CCalibrationCurveParams::CCalibrationCurveParams(double flatAngle, double steepAngle)
    : flatAngle_(Radians(flatAngle)), steepAngle_(Radians(steepAngle)) {}

int CCalibrationCurveParams::Parse(std::string_view text) {
  Reset();
  if (EqualsCi(text, kLinearText)) return 0;
  const NamedValues values = ReadName(text);
  switch (values.count) {
    case 2:
    case 3:
    case 4:
      return Validate(values.letter, values.number, values.minimum, values.maximum);
    case 8:
      Validate(values.letter, values.number, values.minimum, values.maximum);
      return SetFlexible(values.flexible);
    default:
      return error_ = kNoName;
  }
}

int CCalibrationCurveParams::Validate(char letter, int number, double minimum, double maximum) {
  Reset();
  if (letter == '<') return 0;
  valid_ = true;
  letter_ = Upper(letter);
  number_ = number;
  minimum_ = minimum;
  maximum_ = maximum;

  // Of several errors the last one counts.
  if (!IsValidLetter(letter_)) error_ = -101;
  if (!IsValidNumber(number)) error_ = -102;
  if (!IsValidMinimum(minimum) || !IsValidMaximum(maximum)) error_ = -103;
  return error_;
}

int CCalibrationCurveParams::Set(bool valid, char letter, int number, double minimum, double maximum) {
  return valid ? Validate(letter, number, minimum, maximum) : Reset();
}

int CCalibrationCurveParams::SetFlexible(const FlexibleValues& values) {
  if (error_ != 0) return error_;
  flexible_ = values;
  const auto& [keep0, highlight, keep100, shadow] = flexible_;
  error_ = !GetKeep0Range().Holds(keep0)       ? -401
           : !GetKeep100Range().Holds(keep100) ? -402
           : !GetShapeRange().Holds(highlight) ? -403
           : !GetShapeRange().Holds(shadow)    ? -404
                                               : 0;
  return error_;
}

int CCalibrationCurveParams::Assign(const CCalibrationCurveParams& other) {
  const CCalibrationCurveParams source = other;  // which may be this set
  flatAngle_ = source.flatAngle_;
  steepAngle_ = source.steepAngle_;
  Set(source.valid_, source.letter_, source.number_, source.minimum_, source.maximum_);
  return source.valid_ && source.IsFlexible() ? SetFlexible(source.flexible_) : error_;
}

int CCalibrationCurveParams::Reset() {
  valid_ = false;
  letter_ = 'D';
  number_ = 50;
  minimum_ = 0;
  maximum_ = 1;
  flexible_ = {};
  return error_ = 0;
}

bool CCalibrationCurveParams::IsFlexible() const {
  return flexible_.keep0 > 0 || flexible_.highlight > 0 || flexible_.keep100 < 1 || flexible_.shadow > 0;
}

std::string CCalibrationCurveParams::GetText() const {
  if (IsLinear()) return std::string(kLinearText);
  const char* const zero = number_ >= 0 && number_ < 10 ? "0" : "";
  const std::string name = std::string{'<', letter_} + zero + std::to_string(number_) + '>';
  if (std::abs(minimum_) < kSetFrom && std::abs(maximum_ - 1) < kSetFrom && !IsFlexible()) return name;
  const auto fixed = [](double value) { return FormatFixed(value, 7); };
  const std::string withLimits = name + fixed(minimum_) + '|' + fixed(maximum_);
  if (!IsFlexible()) return withLimits;
  const auto& [keep0, highlight, keep100, shadow] = flexible_;
  return withLimits + '|' + fixed(keep0) + '|' + std::to_string(highlight) + '|' + fixed(keep100) + '|' +
         std::to_string(shadow);
}

ValueRange<double> CCalibrationCurveParams::GetMinimumRange() const {
  return {0, valid_ ? number_ / 100.0 - LeastRise() : 0};
}

ValueRange<double> CCalibrationCurveParams::GetMaximumRange() const {
  return {valid_ ? number_ / 100.0 + LeastRise() : 1, 1.099};
}

bool CCalibrationCurveParams::IsValidLetter(char letter) { return GetLetterRange().Holds(Upper(letter)); }

// Over half the input range, at twice the flat angle.
double CCalibrationCurveParams::LeastRise() const { return std::tan(2 * flatAngle_) / 2; }
