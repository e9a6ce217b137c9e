#pragma once

#include <span>
#include <string>
#include <string_view>

// Names as file names, topics and words of a stream. A character that the place does not allow becomes "~"
// and its two hexadecimal digits: "Press A/1" is stored as "Press~20A~2f1".

// Sets of characters that an encoded name must not hold: for file names, topics and words in streams;
inline constexpr std::string_view kNameSet = "$% ./\\*[]@?:|#<>\";";
// for ink names, whose blanks stay or become "_";
inline constexpr std::string_view kInkNameSet = "$%_./\\*[]@?:|#<>\";";
// for ink names in strategy files, and names of processes that are ICC profiles;
inline constexpr std::string_view kNameSetButBlank = "$%./\\*[]@?:|#<>\";";
// for files of ICC profiles;
inline constexpr std::string_view kProfileFileSet = "/\\*?:|<>\"";
// for ink limitations and the look-up of presets.
inline constexpr std::string_view kShortNameSet = "%/\\:*?<>|\"";

// Escapes the characters of the set, control characters, and a "~" that would read as an escape. A name can
// be encoded twice and decoded twice, and lower-casing an encoded name spoils no escape.
std::string TQor_EncodeIllegalCharacters(std::string_view name, std::string_view set = kNameSet);

// The same, but a suffix of the list at the end (in any letter case) stays as it is.
std::string TQor_EncodeIllegalCharactersWithoutSuffix(std::string_view name, std::string_view set,
                                                      std::span<const std::string_view> suffixes);

// The name of a process in the files of device links and strategies. That of an ICC profile keeps its blanks
// and the full stop of its extension.
std::string EncodeProcessName(std::string_view name);

// Undoes one encoding, whatever its set. A name without escapes comes back unchanged.
std::string TQor_DecodeIllegalCharacters(std::string_view name);

// "_" takes the place of what the names of ink books and processes must not hold.
std::string MakeLegalName(std::string_view name);
// A blank takes the place of what ink names must not hold, and of "_". At most 255 bytes.
std::string MakeLegalInkName(std::string_view name);

// The prefix and 16 random lower-case letters and digits, at most 255 bytes (the prefix is cut); safe as a
// file name when the prefix is.
std::string MakeRandomName(std::string_view prefix);
