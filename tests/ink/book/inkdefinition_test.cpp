/*
 * Checks how an ink definition is read from a JSON member and written back.
 */
#include "ink/book/inkdefinition.h"

#include <gtest/gtest.h>

#include <nlohmann/json.hpp>

using namespace TQor;
using nlohmann::json;

TEST(InkDefinition, IsAMemberOfAnyKind) {
  // The given default serves just where the member is missing or the value is no object. A member
  // that is there but unknown, null or in other letter case gives None, which is written as null.
  struct {
    json object;
    InkDefinition definition;
  } cases[] = {{{{"key", "solidAndTints"}}, InkDefinition::SolidAndTints},
               {{{"key", "SolidAndTints"}}, InkDefinition::None},
               {{{"key", nullptr}}, InkDefinition::None},
               {json::object(), InkDefinition::Solid},
               {json(1), InkDefinition::Solid}};
  for (const auto& [object, definition] : cases)
    EXPECT_EQ(JsonGetOptionalInkDefinition(object, "key", InkDefinition::Solid), definition) << object;
  EXPECT_EQ(InkDefinitionToJson(InkDefinition::SolidTintsAndOverprints), "solidTintsAndOverprints");
  EXPECT_TRUE(InkDefinitionToJson(InkDefinition::None).is_null());
}
