#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "platform/files/paths.h"
#include "platform/text/fold.h"

// Groups of old libraries give their colours codes, or store them under abbreviations. Text files tell which:
// a line holds a name, a comma, and the code or abbreviation. Lines with "#" are comments, and an empty line
// ends the list.

using ColourCodes = std::map<std::uint16_t, std::string>;                // names by code
using ColourAbbreviations = std::map<std::string, std::string, LessCi>;  // by name

// Nothing, with a message, for a file that cannot be read or has other lines.
std::optional<ColourCodes> ReadColourCodes(const fs::path& file);
std::optional<ColourAbbreviations> ReadColourAbbreviations(const fs::path& file);
