#pragma once

#include <map>
#include <optional>
#include <string>

#include "platform/files/paths.h"
#include "platform/text/fold.h"

// Groups of old libraries store their colours under abbreviations. A text file tells which: a line holds a
// name, a comma, and the abbreviation. Lines with "#" are comments, and an empty line ends the list.

using ColourAbbreviations = std::map<std::string, std::string, LessCi>;  // by name

// Nothing, with a message, for a file that cannot be read or has other lines.
std::optional<ColourAbbreviations> ReadColourAbbreviations(const fs::path& file);
