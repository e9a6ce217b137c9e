#include "platform/text/names.h"

#include <algorithm>
#include <array>
#include <random>

#include "platform/text/fold.h"
#include "platform/text/words.h"

namespace {

constexpr std::string_view kHexDigits = "0123456789abcdef";

// -1 for any other character.
int HexDigit(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  const char folded = FoldCase(c);
  return folded >= 'a' && folded <= 'f' ? folded - 'a' + 10 : -1;
}

bool IsEscape(std::string_view text) {
  return text.size() >= 3 && text[0] == '~' && HexDigit(text[1]) >= 0 && HexDigit(text[2]) >= 0;
}

// Escapes the first `count` bytes; the rest of the name follows them as it is.
std::string EncodeStart(std::string_view name, std::size_t count, std::string_view set) {
  std::string encoded;
  encoded.reserve(name.size() + 16);
  for (std::size_t i = 0; i < count; ++i) {
    const unsigned char c = name[i];
    const bool control = c < 0x20 || c == 0x7f;
    if (control || set.find(name[i]) != std::string_view::npos || IsEscape(name.substr(i))) {
      encoded += '~';
      encoded += kHexDigits[c >> 4];
      encoded += kHexDigits[c & 15];
    } else {
      encoded += name[i];
    }
  }
  return encoded += name.substr(count);
}

std::string ReplaceAny(std::string_view illegal, std::string name, char replacement) {
  std::ranges::replace_if(
      name, [&](char c) { return illegal.find(c) != illegal.npos; }, replacement);
  return name;
}

}  // namespace

std::string TQor_EncodeIllegalCharacters(std::string_view name, std::string_view set) {
  return EncodeStart(name, name.size(), set);
}

std::string TQor_EncodeIllegalCharactersWithoutSuffix(std::string_view name, std::string_view set,
                                                      std::span<const std::string_view> suffixes) {
  const auto suffix =
      std::ranges::find_if(suffixes, [&](std::string_view end) { return EndsWithCi(name, end); });
  return EncodeStart(name, name.size() - (suffix == suffixes.end() ? 0 : suffix->size()), set);
}

std::string EncodeProcessName(std::string_view name) {
  constexpr std::array<std::string_view, 2> kProfiles{".icc", ".icm"};
  const bool isProfile = std::ranges::any_of(kProfiles, [&](std::string_view extension) {
    return name.size() > extension.size() && EndsWithCi(name, extension);
  });
  return isProfile ? TQor_EncodeIllegalCharactersWithoutSuffix(name, kNameSetButBlank, kProfiles)
                   : TQor_EncodeIllegalCharacters(name);
}

std::string TQor_DecodeIllegalCharacters(std::string_view name) {
  std::string decoded;
  decoded.reserve(name.size());
  while (!name.empty()) {
    if (IsEscape(name)) {
      decoded += static_cast<char>(HexDigit(name[1]) * 16 + HexDigit(name[2]));
      name.remove_prefix(3);
    } else {
      const auto plain = std::min(name.find('~', 1), name.size());
      decoded += name.substr(0, plain);
      name.remove_prefix(plain);
    }
  }
  return decoded;
}

std::string MakeLegalName(std::string_view name) { return ReplaceAny(kNameSet, std::string(name), '_'); }

std::string MakeLegalInkName(std::string_view name) {
  constexpr std::size_t kLongestInkName = 255;
  return ReplaceAny(kInkNameSet, std::string(CutText(name, kLongestInkName)), ' ');
}

std::string MakeRandomName(std::string_view prefix) {
  constexpr std::string_view kLetters = "0123456789abcdefghijklmnopqrstuvwxyz";
  constexpr std::size_t kRandom = 16, kLongestFileName = 255;

  std::string name(CutText(prefix, kLongestFileName - kRandom));
  std::random_device source;
  std::uniform_int_distribution<std::size_t> pick(0, kLetters.size() - 1);
  for (std::size_t i = 0; i < kRandom; ++i) name += kLetters[pick(source)];
  return name;
}
