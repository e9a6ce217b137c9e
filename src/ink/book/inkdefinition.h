#pragma once

#include <nlohmann/json_fwd.hpp>
#include <string>

namespace TQor {

// What an ink's data consists of. In JSON documents it is a text, and null for None.
enum class InkDefinition : int { None = -1, Solid, SolidTintsAndOverprints, SolidAndTints };

nlohmann::json InkDefinitionToJson(InkDefinition definition);
InkDefinition InkDefinitionFromJson(const nlohmann::json& value);  // None for anything else
// The member of a JSON object; `otherwise` only for a missing one.
InkDefinition JsonGetOptionalInkDefinition(const nlohmann::json& object, const std::string& key,
                                           InkDefinition otherwise);

}  // namespace TQor
