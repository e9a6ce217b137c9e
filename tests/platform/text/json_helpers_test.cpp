/*
 * Checks that a lookup gives the value inside the object, not a copy, and a null value when the
 * key or the object is missing.
 */
#include "platform/text/json_helpers.h"

#include <gtest/gtest.h>

#include <nlohmann/json.hpp>

TEST(JsonHelpers, GiveNullForWhateverIsMissing) {
  using JsonHelpers::FindConstJsonRefInJson;
  const nlohmann::json object{{"inks", 4}};
  EXPECT_EQ(&FindConstJsonRefInJson(object, "inks"), &object["inks"]);
  for (const nlohmann::json& value :
       {object, nlohmann::json(), nlohmann::json("text"), nlohmann::json::array({1})})
    EXPECT_TRUE(FindConstJsonRefInJson(value, "pages").is_null()) << value;
}
