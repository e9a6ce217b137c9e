#pragma once

#include <nlohmann/json_fwd.hpp>

namespace TQor {

// What an ink's data consists of. In JSON documents it is a text, and null for None.
enum class InkDefinition : int { None = -1, Solid, SolidTintsAndOverprints, SolidAndTints };

nlohmann::json InkDefinitionToJson(InkDefinition definition);
InkDefinition InkDefinitionFromJson(const nlohmann::json& value);  // None for anything else

}  // namespace TQor
