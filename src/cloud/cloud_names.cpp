#include "cloud/cloud_names.h"

#include <algorithm>
#include <array>
#include <ctime>

#include "platform/cloud/kinds.h"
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

// Without names for what is no type.
::Cloud::Kind KindOf(ColorObjectType type) {
  const auto index = static_cast<std::size_t>(type);
  return index < ::Cloud::kKinds.size() ? ::Cloud::kKinds[index] : ::Cloud::Kind();
}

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

std::string ColorObjectTypeToNodeType(ColorObjectType type) { return std::string(KindOf(type).type); }

std::optional<ColorObjectType> NodeTypeToColorObjectType(std::string_view type) {
  const auto found = std::ranges::find(::Cloud::kKinds, type, &::Cloud::Kind::type);
  if (found == ::Cloud::kKinds.end()) return std::nullopt;
  return static_cast<ColorObjectType>(found - ::Cloud::kKinds.begin());
}

::Cloud::Path ColorObjectPath(std::string_view name, ColorObjectType type) {
  const ::Cloud::Path folder = ::Cloud::CalibrationRoot() / std::string(KindOf(type).folder);
  return name.empty() ? folder : folder / JsonHelpers::ToLower(name);
}

bool TColorObjectTypeNameAndUBA::operator==(const TColorObjectTypeNameAndUBA& other) const {
  return type == other.type && EqualsCi(name, other.name) && accountInfo == other.accountInfo;
}

bool TColorObjectTypeNameAndUBA::operator<(const TColorObjectTypeNameAndUBA& other) const {
  if (type != other.type) return type < other.type;
  const int names = strcmp_ci(name, other.name);
  return names != 0 ? names < 0 : accountInfo < other.accountInfo;
}

std::string FormatIsoDateTime(std::int64_t milliseconds) {
  const std::int64_t fraction = (milliseconds % 1000 + 1000) % 1000;
  const std::time_t seconds = (milliseconds - fraction) / 1000;
  std::tm utc;
  gmtime_r(&seconds, &utc);
  std::array<char, 64> text;
  std::strftime(text.data(), text.size(), "%FT%T.", &utc);
  return text.data() + std::to_string(1000 + fraction).substr(1) + 'Z';
}

std::int64_t ParseIsoDateTime(std::string_view text) {
  constexpr std::size_t kWholeSeconds = std::string_view("1970-01-01T00:00:01").size();
  const std::string whole(text.substr(0, kWholeSeconds));
  std::tm utc{};
  if (text.size() <= kWholeSeconds || !strptime(whole.c_str(), "%Y-%m-%dT%H:%M:%S", &utc)) return 0;
  const std::int64_t time = 1000 * static_cast<std::int64_t>(timegm(&utc));
  if (!FormatIsoDateTime(time).starts_with(whole)) return 0;  // there is no such day, or a digit is missing
  std::string_view fraction = text.substr(kWholeSeconds + 1);
  return time + (text[kWholeSeconds] == '.' ? ScanNumber<int>(fraction).value_or(0) : 0);
}

std::string CanonicalIlluminantName(std::string_view name) {
  return StartsWithCi(name, kFullName) ? EmptyIfUnknown(IlluminantToCloudName(name)) : std::string();
}

std::string IlluminantToCloudName(std::string_view name) {
  for (const std::string_view start : {kFullName, std::string_view("CIE ")})
    if (StartsWithCi(name, start)) name.remove_prefix(start.size());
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
