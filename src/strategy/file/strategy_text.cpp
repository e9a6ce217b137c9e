/*
 * Turns values into the item texts of a strategy file and back, with one overload for each form,
 * so that TopicWriter and TopicReader find the right one by type. Written lists are kept within
 * the length that older engines can take. Reading reports no errors: a number that can't be
 * scanned becomes 0, or ends its list.
 */
#include "strategy/file/strategy_text.h"

#include "platform/text/names.h"
#include "platform/text/numbers.h"

namespace {

constexpr std::size_t kLongest = 255;  // that older engines have room for

// Blanks at the start of an item would be escaped, which other readers may not know.
std::string ToTenths(std::string text, std::span<const double> values) {
  for (const double value : values) text += FormatAtLeast(value, 1, text.empty() ? 0 : 4) + "  ";
  return text;
}

}  // namespace

std::string ToText(const std::string& text, Text form) {
  if (form == Text::plain) return text;
  if (form == Text::process) return EncodeProcessName(text);
  return TQor_EncodeIllegalCharacters(text, form == Text::name ? kNameSet : kNameSetButBlank);
}

std::string ToText(double value, Decimals form) { return FormatAtLeast(value, form.count); }

std::string ToText(const std::vector<double>& values) { return str_itemstr_from_double(values, kLongest); }

// With values four characters wide, 41 of them take 4 + 41 * 6 = 250 characters and keep their
// columns; 42 would take 256, so they are written the other way, into the 251 that the count
// leaves.
std::string ToText(const std::vector<double>& values, CountedTenths) {
  const std::string count = std::to_string(values.size()) + "  ";
  std::string text = ToTenths(count, values);
  if (text.size() > kLongest) text = count + str_itemstr_from_double(values, kLongest - count.size());
  return text;
}

std::string ToText(const std::array<double, 3>& values, Tenths) { return ToTenths({}, values); }

std::int64_t ToNumber(std::string_view text) { return ScanNumber<std::int64_t>(text).value_or(0); }

void FromText(std::string_view text, std::string& value, Text form) {
  value = form == Text::plain ? std::string(text) : TQor_DecodeIllegalCharacters(text);
}

void FromText(std::string_view text, double& value, Decimals) {
  value = ScanNumber<double>(text).value_or(0);
}

void FromText(std::string_view text, std::vector<double>& values) {
  values.clear();
  while (const auto value = ScanNumber<double>(text)) values.push_back(*value);
}

// The count has to be scanned first, or it would pass for a value. It cuts the list but never
// fills it up: "3  1.0  2.0" gives two values.
void FromText(std::string_view text, std::vector<double>& values, CountedTenths) {
  const auto count = static_cast<std::size_t>(ScanNumber<int>(text).value_or(0));
  FromText(text, values);
  values.resize(std::min(values.size(), count));
}

void FromText(std::string_view text, std::span<double> values) { str_double_from_itemstr(text, values); }
