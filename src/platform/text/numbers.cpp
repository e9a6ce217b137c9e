#include "platform/text/numbers.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>

#include "platform/text/words.h"

namespace {

void SkipBlanks(std::string_view& text) {
  text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
}

std::string_view TakeWord(std::string_view& text) {
  SkipBlanks(text);
  const std::string_view word = text.substr(0, text.find_first_of(kBlanks));
  text.remove_prefix(word.size());
  return word;
}

template <class T>
bool FillFromWords(std::string_view text, std::span<T> values) {
  std::ranges::fill(values, T{});
  for (T& value : values) {
    std::string_view word = TakeWord(text);
    const auto number = ScanNumber<T>(word);
    if (!number || !word.empty()) return false;
    value = *number;
  }
  return true;
}

template <class Format>
std::string JoinNumbers(std::span<const double> values, const Format& format) {
  std::string text;
  for (const double value : values) {
    if (!text.empty()) text += ' ';
    text += format(value);
  }
  return text;
}

std::string FormatRounded(double value, int digits) {
  std::array<char, 32> text;
  const auto end = std::to_chars(text.begin(), text.end(), value, std::chars_format::general, digits).ptr;
  return {text.begin(), end};
}

}  // namespace

template <class T>
std::optional<T> ScanNumber(std::string_view& text) {
  std::string_view rest = text;
  SkipBlanks(rest);
  if (rest.size() > 1 && rest[0] == '+' && rest[1] != '-') rest.remove_prefix(1);
  T number{};
  const auto [end, error] = std::from_chars(rest.data(), rest.data() + rest.size(), number);
  if (error != std::errc{}) return std::nullopt;
  if constexpr (std::is_floating_point_v<T>) {
    if (!std::isfinite(number)) return std::nullopt;
  }
  text = {end, rest.data() + rest.size()};
  return number;
}
template std::optional<int> ScanNumber(std::string_view& text);
template std::optional<std::int64_t> ScanNumber(std::string_view& text);
template std::optional<double> ScanNumber(std::string_view& text);

std::optional<double> NumberIn(std::string_view cell) {
  std::string_view rest = cell;
  auto number = ScanNumber<double>(rest);
  std::string plain;
  if (rest.starts_with(',')) {
    plain = cell;
    std::ranges::replace(plain, ',', '.');
    number = ScanNumber<double>(rest = plain);
  }
  return rest.find_first_not_of(kBlanks) == rest.npos ? number : std::nullopt;
}

std::string FormatNumber(double value) {
  const double size = std::abs(value);
  const bool plain = size == 0 || (size >= 1e-5 && size < 1e15);
  std::array<char, 32> text;
  const auto end = std::to_chars(text.begin(), text.end(), value,
                                 plain ? std::chars_format::fixed : std::chars_format::scientific)
                       .ptr;
  return {text.begin(), end};
}

std::string FormatFixed(double value, int decimals, int width) {
  std::array<char, 512> digits;  // up to 309 stand before the point
  const auto end = std::to_chars(digits.begin(), digits.end(), value, std::chars_format::fixed, decimals).ptr;
  std::string text(std::max<std::ptrdiff_t>(width - (end - digits.begin()), 0), ' ');
  return text.append(digits.begin(), end);
}

std::string FormatAtLeast(double value, int decimals, int width) {
  std::string text = FormatFixed(value, decimals, width);
  std::string_view digits = text;
  return ScanNumber<double>(digits) == value ? text : FormatNumber(value);
}

std::string str_itemstr_from_double(std::span<const double> values, std::size_t longest) {
  constexpr int kMostDigits = 17;
  std::string text = JoinNumbers(values, FormatNumber);
  for (int digits = kMostDigits - 1; text.size() > longest && digits > 0; --digits)
    text = JoinNumbers(values, [digits](double value) { return FormatRounded(value, digits); });
  return text;
}

bool str_double_from_itemstr(std::string_view text, std::span<double> values) {
  return FillFromWords(text, values);
}

bool str_int_from_itemstr(std::string_view text, std::span<std::int32_t> values) {
  return FillFromWords(text, values);
}

void str_go_to_next_word(std::string_view& text) {
  TakeWord(text);
  SkipBlanks(text);
}
