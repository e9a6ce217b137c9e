#include "colourdb/colour_names.h"

#include <functional>
#include <sstream>

#include "platform/files/files.h"
#include "platform/text/messages.h"
#include "platform/text/numbers.h"
#include "platform/text/words.h"

namespace {

// Up to a comma or an apostrophe.
std::string NameIn(std::string_view text) {
  constexpr std::size_t kLongestName = 256;
  return std::string(CutText(text.substr(0, text.find_first_of(",'")), kLongestName));
}

// Hands over the name and what stands behind the first comma; the taker refuses what it can't use.
bool ReadLines(const fs::path& file,
               const std::function<bool(std::string name, std::string_view rest)>& take) {
  const auto text = ReadFile(file);
  if (!text) {
    error_mess_fl("cdb_nconv_new : " + Ostrel::ToUTF8String(file) + " cannot be read");
    return false;
  }
  std::istringstream in(*text);
  for (std::string line; fgetstr(in, line) && !line.empty();) {
    if (line.front() == '#') continue;
    std::string name = NameIn(line);
    const std::size_t comma = line.find(',');
    if (!name.empty() && comma != line.npos &&
        take(std::move(name), std::string_view(line).substr(comma + 1)))
      continue;
    error_mess_fl("cdb_nconv_new : Data '" + line + "' in file " + Ostrel::ToUTF8String(file) + " invalid");
    return false;
  }
  return true;
}

}  // namespace

std::optional<ColourCodes> ReadColourCodes(const fs::path& file) {
  ColourCodes codes;
  const bool areRead = ReadLines(file, [&](std::string name, std::string_view rest) {
    const auto code = ScanNumber<int>(rest);
    if (code) codes.emplace(static_cast<std::uint16_t>(*code), std::move(name));
    return code.has_value();
  });
  return areRead ? std::optional(std::move(codes)) : std::nullopt;
}

std::optional<ColourAbbreviations> ReadColourAbbreviations(const fs::path& file) {
  ColourAbbreviations abbreviations;
  const bool areRead = ReadLines(file, [&](std::string name, std::string_view rest) {
    std::string abbreviation = NameIn(rest.substr(std::min(rest.find_first_not_of(kBlanks), rest.size())));
    const bool isGiven = !abbreviation.empty();
    if (isGiven) abbreviations.emplace(std::move(name), std::move(abbreviation));
    return isGiven;
  });
  return areRead ? std::optional(std::move(abbreviations)) : std::nullopt;
}
