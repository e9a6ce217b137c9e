#include "platform/text/json_text.h"

#include <locale.h>

#include <algorithm>
#include <nlohmann/json.hpp>
#include <sstream>

using nlohmann::json;

JsonExtent MeasureJson(std::string_view text) {
  // Of a value in an array that grew as it was read, of an array or object, and of a name in an object.
  constexpr std::size_t kValue = 32, kContainer = 64, kName = 96;
  JsonExtent extent{.memory = kValue + text.size()};
  int level = 0;
  bool inString = false;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    if (c == '"') inString = !inString;
    if (inString) {
      i += c == '\\';  // what follows is part of the string
    } else if (c == '[' || c == '{') {
      extent.levels = std::max(extent.levels, ++level);
      extent.memory += kContainer;
    } else if (c == ']' || c == '}') {
      --level;
    } else if (c == ',') {
      extent.memory += kValue;
    } else if (c == ':') {
      extent.memory += kName;
    }
  }
  return extent;
}

namespace {

// The JSON library reads numbers by strtod. This gives the thread a locale of its own, as a host may change
// the one of the process at any moment, and "0.5" would be 0 then.
class PlainNumbers {
 public:
  PlainNumbers() = default;
  ~PlainNumbers() { uselocale(before_); }
  PlainNumbers(const PlainNumbers&) = delete;
  PlainNumbers& operator=(const PlainNumbers&) = delete;

 private:
  static locale_t Plain() {
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    return plain;
  }

  locale_t before_ = uselocale(Plain());
};

}  // namespace

std::optional<json> JsonFromText(std::string text) try {
  // Whoever copies or writes a document needs stack for each of its levels; no resource has more than a
  // dozen.
  constexpr int kMostLevels = 1000;
  if (MeasureJson(text).levels > kMostLevels) return std::nullopt;
  const PlainNumbers plain;
  json document = json::parse(text, nullptr, false);
  // A stream takes far longer, but ends behind the first value.
  if (document.is_discarded()) std::istringstream(std::move(text)) >> document;
  return document;
} catch (const json::exception&) {
  return std::nullopt;
}
