#pragma once

#include <span>
#include <string>
#include <string_view>

// Sets of characters that an encoded name must not hold.
inline constexpr std::string_view kNameSet = "$% ./\\*[]@?:|#<>\";";          // file names, topics, words in streams: the default nearly everywhere
inline constexpr std::string_view kInkNameSet = "$%_./\\*[]@?:|#<>\";";       // ink names, whose blanks stay or become "_"
inline constexpr std::string_view kNameSetButBlank = "$%./\\*[]@?:|#<>\";";   // ink names in strategy files; process names that end in .icc or .icm
inline constexpr std::string_view kProfileFileSet = "/\\*?:|<>\"";            // ICC profile files
inline constexpr std::string_view kShortNameSet = "%/\\:*?<>|\"";             // ink limitations, preset look-ups

// Escapes exactly the characters of the set (a blank only when it is in it). At most three bytes for one.
std::string TQor_EncodeIllegalCharacters(std::string_view name, std::string_view set = kNameSet);
// The same, but a suffix of the list at the end (in any letter case) stays as it is.
std::string TQor_EncodeIllegalCharactersWithoutSuffix(std::string_view name, std::string_view set, std::span<const std::string_view> suffixes);
// Undoes one encoding, whatever its set. A name without escapes comes back unchanged.
std::string TQor_DecodeIllegalCharacters(std::string_view name);
// The prefix and 16 random letters and digits, at most 255 bytes (the prefix is cut); safe as a file name when the prefix is.
std::string MakeRandomName(std::string_view prefix);
