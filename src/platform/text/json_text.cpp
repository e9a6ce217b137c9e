#include "platform/text/json_text.h"

#include <nlohmann/json.hpp>
#include <sstream>
#include <string_view>

using nlohmann::json;

namespace {

// Whoever copies or writes a document needs stack for each of its levels; no resource has more than a dozen.
bool HasTooManyLevels(std::string_view text) {
  constexpr int kMostLevels = 1000;
  int level = 0;
  bool inString = false;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    if (c == '"') inString = !inString;
    if (inString) {
      i += c == '\\';  // what follows is part of the string
    } else if (c == '[' || c == '{') {
      if (++level > kMostLevels) return true;
    } else if (c == ']' || c == '}') {
      --level;
    }
  }
  return false;
}

}  // namespace

std::optional<json> JsonFromText(std::string text) try {
  if (HasTooManyLevels(text)) return std::nullopt;
  json document = json::parse(text, nullptr, false);
  // A stream takes far longer, but ends behind the first value.
  if (document.is_discarded()) std::istringstream(std::move(text)) >> document;
  return document;
} catch (const json::exception&) {
  return std::nullopt;
}
