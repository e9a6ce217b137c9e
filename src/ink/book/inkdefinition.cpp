/*
 * Turns ink definitions into JSON texts and back through one table, so that both directions agree.
 */
#include "ink/book/inkdefinition.h"

#include <nlohmann/json.hpp>
#include <string_view>

#include "platform/text/pairs.h"

namespace TQor {

namespace {

// None has no row here and so is written as null.
constexpr std::pair<InkDefinition, std::string_view> kNames[] = {
    {InkDefinition::Solid, "solid"},
    {InkDefinition::SolidTintsAndOverprints, "solidTintsAndOverprints"},
    {InkDefinition::SolidAndTints, "solidAndTints"}};

}  // namespace

nlohmann::json InkDefinitionToJson(InkDefinition definition) {
  const std::string_view name = SecondOf(kNames, definition);
  return name.empty() ? nlohmann::json() : nlohmann::json(name);
}

InkDefinition InkDefinitionFromJson(const nlohmann::json& value) {
  // Checked first, as get_ref throws for a value that is no string.
  if (!value.is_string()) return InkDefinition::None;
  return FirstOf(kNames, value.get_ref<const std::string&>(), InkDefinition::None);
}

InkDefinition JsonGetOptionalInkDefinition(const nlohmann::json& object, const std::string& key,
                                           InkDefinition otherwise) {
  const auto member = object.find(key);
  // A member that is there but null reads as None, even when `otherwise` is Solid.
  return member == object.end() ? otherwise : InkDefinitionFromJson(*member);
}

}  // namespace TQor
