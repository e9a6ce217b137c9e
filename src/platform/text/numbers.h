#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

// The number at the start of the text, blanks before it skipped; the text then begins behind it. Nothing when there is none or it does not fit. Decimal, finite, "." as the point. Stands for atoi, atof and "%d", "%lf" in every Part; T is int, std::int64_t or double.
template <class T> std::optional<T> ScanNumber(std::string_view& text);
// Digits as C's "%W.Plf" gives them: "%5.3lf" is FormatFixed(x, 3, 5), "%f" is FormatFixed(x, 6).
std::string FormatFixed(double value, int decimals, int width = 0);

// Number lists in item values. Writing: shortest digits that read back equal, one blank between numbers; when `longest` is given, fewer digits until the text fits.
std::string str_itemstr_from_double(std::span<const double> values, std::size_t longest = std::string::npos);
// Reading: fills the whole span from the first words, any blanks between and before them; false, and zeros for the rest, when a word is missing or is not a number from end to end.
bool str_double_from_itemstr(std::string_view text, std::span<double> values);
bool str_int_from_itemstr(std::string_view text, std::span<std::int32_t> values);
// Moves the text behind its first word and the blanks after that.
void str_go_to_next_word(std::string_view& text);
