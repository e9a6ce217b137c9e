#pragma once

#include <cstddef>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <string>
#include <string_view>

// What a document takes that is read from a text, which tells before it is read. Damaged text has one, too.
struct JsonExtent {
  int levels = 0;
  std::size_t memory = 0;  // bytes, rather more than fewer
};
JsonExtent MeasureJson(std::string_view text);

// The first JSON value of a text from elsewhere; what stands behind it doesn't count. Nothing for damaged
// text, and for more than 1,000 levels. Nothing else reads JSON: the library by itself minds the host's
// locale.
std::optional<nlohmann::json> JsonFromText(std::string text);
