#pragma once

#include <cstddef>
#include <initializer_list>
#include <iosfwd>
#include <string>
#include <string_view>

// What counts as blank between words and numbers.
inline constexpr std::string_view kBlanks = " \t\r\n";

// The text without the blanks at both ends; the inside and the letter case stay.
std::string normstr(std::string_view text);

std::string Joined(std::initializer_list<std::string_view> parts);

// The text, or as much of its start as has at most `size` bytes without cutting a UTF-8 character.
std::string_view CutText(std::string_view text, std::size_t size);

// For exported functions that fill a caller's buffer: copies what fits, as `CutText` does, and ends it with a
// zero byte. False when the text was cut. A size of 0 writes nothing.
bool strncpy_w0(char* buffer, std::size_t size, std::string_view text);

// Valid UTF-8 unchanged; otherwise the bytes from 80 up are taken for Windows-1252. For texts of foreign
// files, since the JSON writer throws on anything but UTF-8.
std::string ToUtf8(std::string_view bytes);

// The next line without its LF or CR LF; false at the end.
bool fgetstr(std::istream& in, std::string& line);

// "2025-12-22 18:49:03", UTC.
std::string time_get_date();
