#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

// Numbers as text: decimal, with "." as the point, in any locale.

// The number at the start of the text, blanks before it skipped; the text then begins behind it. Without a
// number, or with one that is not finite or does not fit, nothing, and the text stays. What atoi, atof and
// scanf are to others. T is int, std::int64_t or double.
template <class T>
std::optional<T> ScanNumber(std::string_view& text);

// The number that a word or cell of a table from elsewhere holds, with a decimal comma, too. Nothing for what
// is more or less than a number.
std::optional<double> NumberIn(std::string_view cell);

// The fewest digits that read back equal. An exponent only below 0.00001 and from 1e15 on, so that the number
// reads as an integer, too.
std::string FormatNumber(double value);

// Digits as printf's "%W.Plf" gives them: "%5.3lf" is FormatFixed(x, 3, 5), "%f" is FormatFixed(x, 6).
std::string FormatFixed(double value, int decimals, int width = 0);

// The same where that reads back equal, else as FormatNumber: for files whose readers know such columns.
std::string FormatAtLeast(double value, int decimals, int width = 0);

// Number lists in item values, one blank between numbers. They read back equal, unless `longest` is given:
// then they lose digits until the text has at most so many bytes (one digit always stays).
std::string str_itemstr_from_double(std::span<const double> values, std::size_t longest = std::string::npos);

// Fill the whole span from the first words. When a word is missing or is not a number from end to end: false,
// and zeros from there on.
bool str_double_from_itemstr(std::string_view text, std::span<double> values);
bool str_int_from_itemstr(std::string_view text, std::span<std::int32_t> values);

// Moves the text behind its first word and the blanks after that.
void str_go_to_next_word(std::string_view& text);
