#pragma once

#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <string>

// The first JSON value of a text from elsewhere; what stands behind it doesn't count. Nothing for damaged
// text, and for more than 1,000 levels.
std::optional<nlohmann::json> JsonFromText(std::string text);
