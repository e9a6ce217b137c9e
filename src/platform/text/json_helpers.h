#pragma once

#include <nlohmann/json_fwd.hpp>
#include <string>

namespace JsonHelpers {
// The member, or one static null when the value is no object or lacks it.
const nlohmann::json& FindConstJsonRefInJson(const nlohmann::json& object, const std::string& key);
}  // namespace JsonHelpers
