#include "cloud/cloud_names.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdio>

#include "platform/cloud/values.h"
#include "platform/text/fold.h"
#include "platform/text/numbers.h"
#include "platform/text/pairs.h"

namespace TQor {

namespace {

constexpr std::string_view kUnknown = "Unknown";

constexpr std::pair<ColTransfType, std::string_view> kStrategies[] = {{ColTransfType::Classic, "Classic"},
                                                                      {ColTransfType::Orlend, "Orlend"},
                                                                      {ColTransfType::Digital, "Digital"},
                                                                      {ColTransfType::Proof, "Proof"}};

constexpr std::pair<MeasurementCondition, std::string_view> kConditions[] = {
    {MeasurementCondition::M0, "M0"},
    {MeasurementCondition::M1, "M1"},
    {MeasurementCondition::M2, "M2"},
    {MeasurementCondition::M3, "M3"}};

}  // namespace

std::string ColTransfTypeToName(ColTransfType type) {
  return std::string(SecondOf(kStrategies, type, kUnknown));
}

ColTransfType ColTransfTypeFromName(std::string_view name) {
  return FirstOf(kStrategies, name, ColTransfType::Unknown);
}

std::string MeasurementConditionToName(MeasurementCondition condition) {
  return std::string(SecondOf(kConditions, condition, kUnknown));
}

MeasurementCondition MeasurementConditionFromName(std::string_view name) {
  return FirstOf(kConditions, name, MeasurementCondition::None);
}

namespace Cloud {

namespace {

struct TypeNames {
  std::string_view folder, node;
};
constexpr std::pair<ColorObjectType, TypeNames> kTypes[] = {
    {ColorObjectType::InkBook, {"InkBooks", "Color:InkBook"}},
    {ColorObjectType::Profile, {"Profiles", "Color:Profile"}},
    {ColorObjectType::Strategy, {"Strategies", "Color:Strategy"}},
    {ColorObjectType::InkLimitation, {"InkLimitations", "Color:InkLimitation"}},
    {ColorObjectType::DotGainCurve, {"DotGainCurves", "Calibration:DotGainCurve"}},
    {ColorObjectType::ReferenceCurve, {"ReferenceCurves", "Calibration:ReferenceCurve"}},
    {ColorObjectType::CurveStrategy, {"CurveStrategies", "Calibration:CurveStrategy"}},
    {ColorObjectType::CalvoraCurveSet, {"CalvoraCurveSets", "Calibration:CalvoraCurveSet"}},
    {ColorObjectType::Screen, {"Screens", "Calibration:Screen"}}};

constexpr std::string_view kIlluminants[] = {"D50", "D55", "D65", "D75"};
constexpr std::string_view kFullName = "CIE Illuminant ";

constexpr std::string_view kColourSpaces[] = {"xyz", "lab", "spec"};

// The name in its own letter case; empty when it is none of them.
template <std::size_t N>
std::string_view FindIn(const std::string_view (&names)[N], std::string_view name) {
  const auto found = std::ranges::find_if(names, [name](auto known) { return EqualsCi(known, name); });
  return found == std::end(names) ? std::string_view() : *found;
}

}  // namespace

std::string ColorObjectTypeToNodeType(ColorObjectType type) {
  return std::string(SecondOf(kTypes, type).node);
}

::Cloud::Path ColorObjectPath(std::string_view name, ColorObjectType type) {
  const ::Cloud::Path folder = ::Cloud::CalibrationRoot() / std::string(SecondOf(kTypes, type).folder);
  return name.empty() ? folder : folder / JsonHelpers::ToLower(name);
}

std::string FormatIsoDateTime(std::int64_t milliseconds) {
  using namespace std::chrono;
  const sys_time<std::chrono::milliseconds> time{std::chrono::milliseconds(milliseconds)};
  const auto day = floor<days>(time);
  const year_month_day date(day);
  const hh_mm_ss clock(time - day);
  std::array<char, 64> text;
  const int size = std::snprintf(
      text.data(), text.size(), "%04d-%02u-%02uT%02d:%02d:%02d.%03dZ", static_cast<int>(date.year()),
      static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()),
      static_cast<int>(clock.hours().count()), static_cast<int>(clock.minutes().count()),
      static_cast<int>(clock.seconds().count()), static_cast<int>(clock.subseconds().count()));
  return {text.data(), static_cast<std::size_t>(size)};
}

std::int64_t ParseIsoDateTime(std::string_view text) {
  using namespace std::chrono;
  constexpr std::string_view kForm = "0000-00-00T00:00:00";
  const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
  const auto fits = [&](char c, char form) { return form == '0' ? isDigit(c) : c == form; };
  if (text.size() <= kForm.size() || !std::ranges::equal(text.substr(0, kForm.size()), kForm, fits)) return 0;

  const auto number = [text](std::size_t first, std::size_t count) {
    int value = 0;
    for (const char digit : text.substr(first, count)) value = 10 * value + (digit - '0');
    return value;
  };
  const year_month_day date(year(number(0, 4)), month(number(5, 2)), day(number(8, 2)));
  if (!date.ok()) return 0;
  const auto seconds =
      sys_days(date) + hours(number(11, 2)) + minutes(number(14, 2)) + std::chrono::seconds(number(17, 2));

  std::string_view fraction = text.substr(kForm.size());
  std::int64_t thousandths = 0;
  if (fraction.front() == '.' && fraction.size() > 1 && isDigit(fraction[1])) {
    fraction.remove_prefix(1);
    thousandths = ScanNumber<int>(fraction).value_or(0);
  }
  return duration_cast<milliseconds>(seconds.time_since_epoch()).count() + thousandths;
}

std::string CanonicalIlluminantName(std::string_view name) {
  if (!StartsWithCi(name, kFullName)) return {};
  const std::string_view found = FindIn(kIlluminants, name.substr(kFullName.size()));
  return found.empty() ? std::string() : std::string(kFullName).append(found);
}

std::string IlluminantToCloudName(std::string_view name) {
  for (const std::string_view start : {kFullName, std::string_view("CIE ")})
    if (StartsWithCi(name, start)) {
      name.remove_prefix(start.size());
      break;
    }
  const std::string_view found = FindIn(kIlluminants, name);
  return found.empty() ? std::string(kUnknown) : std::string(kFullName).append(found);
}

std::string EmptyIfUnknown(std::string_view text) {
  return EqualsCi(text, kUnknown) ? std::string() : std::string(text);
}

std::string NameOrUnknown(std::string_view text) { return std::string(text.empty() ? kUnknown : text); }

std::pair<std::string, std::string> SplitEntranceProfile(std::string_view text) {
  const std::string_view space = FindIn(kColourSpaces, text);
  if (space.empty()) return {"profile", std::string(text)};
  return {std::string(space), {}};
}

std::string JoinEntranceProfile(std::string_view kind, std::string_view profile) {
  const std::string_view space = FindIn(kColourSpaces, kind);
  return std::string(space.empty() ? profile : space);
}

}  // namespace Cloud
}  // namespace TQor
