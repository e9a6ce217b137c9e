#include "colourdb/colour_names.h"

#include <algorithm>
#include <sstream>

#include "platform/files/files.h"
#include "platform/text/messages.h"
#include "platform/text/words.h"

namespace {

// Up to a comma or an apostrophe.
std::string NameIn(std::string_view text) {
  constexpr std::size_t kLongestName = 256;
  return std::string(CutText(text.substr(0, text.find_first_of(",'")), kLongestName));
}

}  // namespace

std::optional<ColourAbbreviations> ReadColourAbbreviations(const fs::path& file) {
  const auto text = ReadFile(file);
  if (!text) {
    error_mess_fl("cdb_nconv_new : " + Ostrel::ToUTF8String(file) + " cannot be read");
    return std::nullopt;
  }
  ColourAbbreviations abbreviations;
  std::istringstream in(*text);
  for (std::string line; fgetstr(in, line) && !line.empty();) {
    if (line.front() == '#') continue;
    std::string name = NameIn(line);
    std::string_view rest = std::string_view(line).substr(std::min(line.find(','), line.size()));
    rest.remove_prefix(std::min(rest.find_first_not_of(kBlanks, 1), rest.size()));
    std::string abbreviation = NameIn(rest);
    if (name.empty() || abbreviation.empty()) {
      error_mess_fl("cdb_nconv_new : Data '" + line + "' in file " + Ostrel::ToUTF8String(file) + " invalid");
      return std::nullopt;
    }
    abbreviations.emplace(std::move(name), std::move(abbreviation));
  }
  return abbreviations;
}
