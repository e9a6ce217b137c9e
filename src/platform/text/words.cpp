/*
 * Trims, joins and cuts text, reads lines, tells the time, and turns bytes of unknown encoding
 * into UTF-8. That conversion first checks the text character by character, and takes it for
 * Windows-1252 only when the check fails. Filling a caller's buffer uses the same cut as
 * shortening a text, so valid UTF-8 isn't split inside a character.
 */
#include "platform/text/words.h"

#include <algorithm>
#include <array>
#include <ctime>
#include <istream>

namespace {

bool IsContinuation(char c) { return (c & 0xc0) == 0x80; }

// Bytes of the UTF-8 character at the start of the text; 0 when none is there.
std::size_t CharacterLength(std::string_view text) {
  // The text must not be empty. As unsigned char, a byte such as e9 compares as 233 and not as a
  // negative number.
  const auto byte = [&](std::size_t i) { return static_cast<unsigned char>(text[i]); };
  const unsigned first = byte(0);
  if (first < 0x80) return 1;
  // 80 to bf only continue a character, c0 and c1 could only begin a needlessly long form of
  // ASCII, and f5 and up lie beyond Unicode.
  const std::size_t length = first < 0xc2 ? 0 : first < 0xe0 ? 2 : first < 0xf0 ? 3 : first < 0xf5 ? 4 : 0;
  if (length == 0 || text.size() < length) return 0;
  if (!std::ranges::all_of(text.substr(1, length - 1), IsContinuation)) return 0;

  const unsigned second = byte(1);
  const bool overlong = (first == 0xe0 && second < 0xa0) || (first == 0xf0 && second < 0x90);
  const bool surrogate = first == 0xed && second >= 0xa0;
  const bool beyondUnicode = first == 0xf4 && second >= 0x90;
  return overlong || surrogate || beyondUnicode ? 0 : length;
}

bool IsUtf8(std::string_view text) {
  while (!text.empty()) {
    const std::size_t length = CharacterLength(text);
    if (length == 0) return false;
    text.remove_prefix(length);
  }
  return true;
}

// Windows-1252 from 80 to 9F; the five bytes it leaves free stand for themselves. Above, it is Unicode.
constexpr std::array<char16_t, 32> kWindows1252{
    0x20ac, 0x0081, 0x201a, 0x0192, 0x201e, 0x2026, 0x2020, 0x2021, 0x02c6, 0x2030, 0x0160,
    0x2039, 0x0152, 0x008d, 0x017d, 0x008f, 0x0090, 0x2018, 0x2019, 0x201c, 0x201d, 0x2022,
    0x2013, 0x2014, 0x02dc, 0x2122, 0x0161, 0x203a, 0x0153, 0x009d, 0x017e, 0x0178};

}  // namespace

std::string normstr(std::string_view text) {
  const std::size_t first = text.find_first_not_of(kBlanks);
  if (first == std::string_view::npos) return {};
  return std::string(text.substr(first, text.find_last_not_of(kBlanks) - first + 1));
}

std::string Joined(std::initializer_list<std::string_view> parts) {
  std::string text;
  for (const std::string_view part : parts) text += part;
  return text;
}

std::string_view CutText(std::string_view text, std::size_t size) {
  // The byte at `size` is the first one left out. While it continues a character, the cut moves
  // back: "é" is c3 a9, so a size of 1 gives an empty text.
  if (text.size() <= size) return text;
  while (size > 0 && IsContinuation(text[size])) --size;
  return text.substr(0, size);
}

bool strncpy_w0(char* buffer, std::size_t size, std::string_view text) {
  if (size == 0) return false;
  const std::string_view copied = CutText(text, size - 1);
  *std::ranges::copy(copied, buffer).out = '\0';
  return copied.size() == text.size();
}

std::string ToUtf8(std::string_view bytes) {
  // One invalid byte decides for the whole text: valid characters elsewhere in it are then
  // converted byte by byte, too.
  if (IsUtf8(bytes)) return std::string(bytes);

  std::string text;
  for (const unsigned char byte : bytes) {
    const unsigned code = byte >= 0x80 && byte < 0xa0 ? kWindows1252[byte - 0x80] : byte;
    if (code < 0x80) {
      text += static_cast<char>(code);
    } else if (code < 0x800) {
      // e9 becomes c3 a9: its upper bits give 3, its lower six 29.
      text += static_cast<char>(0xc0 | code >> 6);
      text += static_cast<char>(0x80 | (code & 0x3f));
    } else {
      text += static_cast<char>(0xe0 | code >> 12);
      text += static_cast<char>(0x80 | (code >> 6 & 0x3f));
      text += static_cast<char>(0x80 | (code & 0x3f));
    }
  }
  return text;
}

bool fgetstr(std::istream& in, std::string& line) {
  if (!std::getline(in, line)) return false;
  // getline takes away the LF alone.
  if (line.ends_with('\r')) line.pop_back();
  return true;
}

std::string time_get_date() {
  const std::time_t now = std::time(nullptr);
  std::tm utc;
  gmtime_r(&now, &utc);
  std::array<char, 32> text;
  // strftime returns the length without the zero byte, which becomes the length of the string.
  return {text.data(), std::strftime(text.data(), text.size(), "%Y-%m-%d %H:%M:%S", &utc)};
}
