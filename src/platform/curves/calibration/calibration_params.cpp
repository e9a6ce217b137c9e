#include "platform/curves/calibration/calibration_params.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>
#include <vector>

#include "platform/text/fold.h"
#include "platform/text/numbers.h"
#include "platform/text/words.h"

namespace {

constexpr std::string_view kLinearText = "<none>";
constexpr double kSetFrom = 1e-8;  // a limit nearer to its default counts as not set

double Radians(double degrees) { return degrees * std::numbers::pi / 180; }

char Upper(char letter) {
  return letter >= 'a' && letter <= 'z' ? static_cast<char>(letter - 'a' + 'A') : letter;
}

std::string Quoted(char letter) { return {'\'', letter, '\''}; }

std::string Percent(double fraction, int decimals) { return FormatFixed(fraction * 100, decimals) + '%'; }

template <class T, class Format>
std::string OutOfRange(const std::string& value, ValueRange<T> range, const Format& format) {
  return value + " out of range (Range: " + format(range.low) + " - " + format(range.high) + ')';
}

std::string WithCommas(const std::vector<std::string>& parts) {
  std::string text;
  for (const auto& part : parts) text += (text.empty() ? "" : ",") + part;
  return text;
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
      return SetError(-200, "Invalid Calvora curve name \"" + std::string(text) + '"');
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
  const auto percent = [](double value) { return Percent(value, 1); };
  if (!IsValidLetter(letter_))
    SetError(-101, OutOfRange("Calvora Letter " + Quoted(letter_), GetLetterRange(), Quoted));
  if (!IsValidNumber(number))
    SetError(-102, OutOfRange("Calvora Number " + std::to_string(number), GetNumberRange(),
                              [](int value) { return std::to_string(value); }));
  if (!IsValidMinimum(minimum))
    SetError(-103, OutOfRange("Calvora Minimum " + percent(minimum), GetMinimumRange(), percent));
  if (!IsValidMaximum(maximum))
    SetError(-103, OutOfRange("Calvora Maximum " + percent(maximum), GetMaximumRange(), percent));
  return error_;
}

int CCalibrationCurveParams::Set(bool valid, char letter, int number, double minimum, double maximum) {
  return valid ? Validate(letter, number, minimum, maximum) : Reset();
}

int CCalibrationCurveParams::SetFlexible(const FlexibleValues& values) {
  if (error_ != 0) return error_;
  flexible_ = values;

  const auto check = [this](int code, const std::string& name, auto value, auto range, const auto& format) {
    if (range.Holds(value)) return true;
    SetError(code,
             OutOfRange("Flexible Calvora Parameter " + name + " (" + format(value) + ')', range, format));
    return false;
  };
  const auto percent = [](double value) { return Percent(value, 3); };
  const auto plain = [](int value) { return std::to_string(value); };
  check(-401, "Keep0", values.keep0, GetKeep0Range(), percent) &&
      check(-402, "Keep100", values.keep100, GetKeep100Range(), percent) &&
      check(-403, "Shape Highlight", values.highlight, GetShapeRange(), plain) &&
      check(-404, "Shape Shadows", values.shadow, GetShapeRange(), plain);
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
  ResetValues();
  return SetError(0, {});
}

void CCalibrationCurveParams::ResetValues() {
  minimum_ = 0;
  maximum_ = 1;
  flexible_ = {};
}

bool CCalibrationCurveParams::IsFlexible() const {
  return flexible_.keep0 > 0 || flexible_.highlight > 0 || flexible_.keep100 < 1 || flexible_.shadow > 0;
}

bool CCalibrationCurveParams::IsMinimumSet() const { return std::abs(minimum_) >= kSetFrom; }

bool CCalibrationCurveParams::IsMaximumSet() const { return std::abs(maximum_ - 1) >= kSetFrom; }

std::string CCalibrationCurveParams::GetText() const {
  if (IsLinear()) return std::string(kLinearText);
  const char* const zero = number_ >= 0 && number_ < 10 ? "0" : "";
  const std::string name = std::string{'<', letter_} + zero + std::to_string(number_) + '>';
  return IsMinMaxSet() || IsFlexible() ? name + GetParameterText() : name;
}

std::string CCalibrationCurveParams::GetParameterText() const {
  const auto fixed = [](double value) { return FormatFixed(value, 7); };
  std::string limits = fixed(minimum_) + '|' + fixed(maximum_);
  if (!IsFlexible()) return limits;
  const auto& [keep0, highlight, keep100, shadow] = flexible_;
  return limits + '|' + fixed(keep0) + '|' + std::to_string(highlight) + '|' + fixed(keep100) + '|' +
         std::to_string(shadow);
}

std::string CCalibrationCurveParams::GetDescription(Style style) const {
  const auto& [keep0, highlight, keep100, shadow] = flexible_;
  if (style == Style::labelled) {
    std::string limits = "Min=" + Percent(minimum_, 2) + ", Max=" + Percent(maximum_, 2);
    if (!IsFlexible()) return limits;
    return limits + ", Keep0%=" + Percent(keep0, 2) + ", Highlight=" + std::to_string(highlight) +
           ", Keep100%=" + (keep100 >= 1 ? '1' : '0') + ", Shadow=" + std::to_string(shadow);
  }

  const std::string space = style == Style::limits ? " " : "";
  std::vector<std::string> parts;
  if (minimum_ > 0) parts.push_back("Min" + space + Percent(minimum_, 2));
  if (maximum_ <= 0.9999) parts.push_back("Max" + space + Percent(maximum_, 2));
  if (style == Style::limits) return WithCommas(parts);
  if (keep0 > 0) parts.push_back('k' + Percent(keep0, 2));
  if (highlight > 0) parts.push_back('h' + std::to_string(highlight));
  if (keep100 < 1) parts.push_back("nosolid");
  if (shadow > 0) parts.push_back('s' + std::to_string(shadow));
  return WithCommas(parts);
}

std::string CCalibrationCurveParams::GetDisplayName(Style style) const {
  constexpr std::size_t kLongest = 299;
  if (IsLinear()) return "LINEAR";
  const std::string prefix = error_ != 0 ? "(INVALID!) " : "";
  const std::string name = std::string{letter_} + " - " + std::to_string(number_);
  const std::string details = IsMinMaxSet() || IsFlexible() ? GetDescription(style) : "";
  std::string text = prefix + (style == Style::detailsOnly ? details : name);
  const bool both = style != Style::nameOnly && style != Style::detailsOnly && !details.empty();
  if (both) text += " (" + details + ')';
  return text.substr(0, kLongest);
}

ValueRange<double> CCalibrationCurveParams::GetMinimumRange() const {
  return {0, valid_ ? number_ / 100.0 - LeastRise() : 0};
}

ValueRange<double> CCalibrationCurveParams::GetMaximumRange() const {
  return {valid_ ? number_ / 100.0 + LeastRise() : 1, 1.099};
}

bool CCalibrationCurveParams::IsValidLetter(char letter) { return GetLetterRange().Holds(Upper(letter)); }

int CCalibrationCurveParams::SetError(int code, std::string text) {
  error_ = code;
  errorText_ = std::move(text);
  return code;
}

// Over half the input range, at twice the flat angle.
double CCalibrationCurveParams::LeastRise() const { return std::tan(2 * flatAngle_) / 2; }
