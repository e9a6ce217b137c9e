/*
 * Checks the getters that read a key from JSON and answer with the caller's default when the value
 * is missing or does not fit. Numbers, texts and arrays each have their own rules for what fits.
 */
#include "platform/text/json_getters.h"

#include <gtest/gtest.h>

#include <limits>
#include <nlohmann/json.hpp>

using namespace TQor;
using nlohmann::json;

TEST(JsonGetters, TakeOnlyWhatFitsTheirType) {
  // Fractions are cut off, so 2.9 gives 2. 5'000'000'000 exceeds an int but fits 64 bits. The
  // largest unsigned value becomes 2^64 as a double, the nearest there is. False counts as 0 for
  // the int getter only.
  struct {
    json value;
    double number;  // what each getter answers, -7 being the default
    int integer;
    std::int64_t integer64;
    bool boolean;  // the default is true
  } cases[] = {{3, 3, 3, 3, true},
               {2.9, 2.9, 2, 2, true},
               {false, -7, 0, -7, false},
               {"2", -7, -7, -7, true},
               {nullptr, -7, -7, -7, true},
               {5'000'000'000, 5e9, -7, 5'000'000'000, true},
               {std::numeric_limits<std::uint64_t>::max(), 0x1p64, -7, -7, true},
               {-1e300, -1e300, -7, -7, true}};
  for (const auto& [value, number, integer, integer64, boolean] : cases) {
    const json object{{"key", value}};
    EXPECT_EQ(JsonGetOptionalNumber(object, "key", -7), number) << value;
    EXPECT_EQ(JsonGetOptionalInt(object, "key", -7), integer) << value;
    EXPECT_EQ(JsonGetOptionalInt64(object, "key", -7), integer64) << value;
    EXPECT_EQ(JsonGetOptionalBool(object, "key", true), boolean) << value;
  }
  EXPECT_EQ(JsonGetOptionalUnsigned({{"key", -1}}, "key", 7), 7u);
  // The last one is an array of "key" and 1, not an object. Anything but an object gives the
  // default, too.
  for (const json& other : {json(), json::object(), json::array(), json("key"), json(1), json{"key", 1}})
    EXPECT_EQ(JsonGetOptionalString(other, "key", "default"), "default") << other;
}

TEST(JsonGetters, TakeArraysWhole) {
  const json object{
      {"empty", json::array()}, {"two", {1, 2}}, {"four", {1, 2, 3, "4"}}, {"texts", {"a", "b"}}};
  EXPECT_EQ(JsonGetOptionalArray(object, "empty", {1}), std::vector<double>());
  EXPECT_EQ(JsonGetOptionalIntArray(object, "two", {}), (std::vector{1, 2}));
  // One element of the wrong type, the text "4", rejects the whole array.
  EXPECT_EQ(JsonGetOptionalIntArray(object, "four", {7}), std::vector{7});
  EXPECT_EQ(JsonGetOptionalStringArray(object, "texts", {}), (std::vector<std::string>{"a", "b"}));
  // A triple takes the first three and does not look at the fourth. Two are too few and give the
  // default.
  EXPECT_EQ(JsonGetOptionalTriple(object, "four", {}), (std::array{1., 2., 3.}));
  EXPECT_EQ(JsonGetOptionalTriple(object, "two", {7, 7, 7}), (std::array{7., 7., 7.}));
}
