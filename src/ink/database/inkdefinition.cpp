/*
 * Turns the kinds of ink definition into texts and back through one table, so that both directions
 * agree.
 */
#include "ink/database/inkdefinition.h"

#include <nlohmann/json.hpp>
#include <string_view>

#include "platform/text/pairs.h"

namespace TQor {

namespace {

constexpr std::pair<InkDefinition, std::string_view> kNames[] = {
    {InkDefinition::Solid, "solid"},
    {InkDefinition::SolidTintsAndOverprints, "solidTintsAndOverprints"},
    {InkDefinition::SolidAndTints, "solidAndTints"}};

}  // namespace

// None is not in the table, so that it has no name and becomes null.
nlohmann::json InkDefinitionToJson(InkDefinition definition) {
  const std::string_view name = SecondOf(kNames, definition);
  return name.empty() ? nlohmann::json() : nlohmann::json(name);
}

// A text that the table lacks gives None, too.
InkDefinition InkDefinitionFromJson(const nlohmann::json& value) {
  if (!value.is_string()) return InkDefinition::None;
  return FirstOf(kNames, value.get_ref<const std::string&>(), InkDefinition::None);
}

}  // namespace TQor
