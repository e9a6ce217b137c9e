/*
 * Checks the rounding of values and the tables that convert inks, kept by ink set, table name and
 * ink name. Set fills them, ToJson and FromJson carry them to a document and back, and the finders
 * look them up. Incomplete entries are refused by Set and skipped by FromJson, without spoiling
 * their neighbours.
 */
#include "ink/book/conversion_tables.h"

#include <gmock/gmock.h>

#include <nlohmann/json.hpp>

#include "ink/book/round_to_step.h"

using nlohmann::json;
using testing::ElementsAre;
using testing::IsNull;
using testing::Pair;
using testing::Pointee;
using TQor::InkSet;

// The comparison is exact. 1.0005 has no exact binary form, yet it has to count as a half and go
// up to 1.001, and 36.6 must come back as the very same number.
TEST(RoundToStep, KeepsThreeDecimalsAndTakesHalvesAwayFromZero) {
  struct {
    double value, rounded;
  } cases[] = {{0.0005, 0.001}, {-0.0005, -0.001}, {0.5005, 0.501}, {1.0005, 1.001}, {0.12345, 0.123},
               {0.0004, 0},     {36.6, 36.6},      {0, 0},          {-100, -100}};
  for (const auto& [value, rounded] : cases) EXPECT_EQ(RoundToStep(value), rounded) << value;
}

TEST(ConversionTables, ComeBackFromTheirDocumentInOrder) {
  ConversionTables tables;
  // Without tables the document is null, not an object with an empty list.
  EXPECT_TRUE(tables.ToJson().is_null());
  EXPECT_TRUE(tables.Set(InkSet::UserDefined, "b", "Beta", "Red", {0.5005, 1}));
  EXPECT_TRUE(tables.Set(InkSet::CMYKO, "b", "Second", "Red", {7}));
  EXPECT_TRUE(tables.Set(InkSet::CMYKO, "a", "First", "Green", {1, 2, 3}));
  // The same set, table and ink again: these values replace the 7.
  EXPECT_TRUE(tables.Set(InkSet::CMYKO, "b", "Second", "Red", {1, 2}));

  const json document = tables.ToJson();
  // The order does not depend on that of the calls: CMYKO comes before UserDefined and "a" before
  // "b", though both were set the other way round.
  EXPECT_EQ(document, json::parse(R"({"conversionTables": [
    {"inkSet": "CMYKO", "tables": [
      {"tableName": "a", "tableGuiName": "First", "tableData": [{"inkName": "Green", "values": [1.0, 2.0, 3.0]}]},
      {"tableName": "b", "tableGuiName": "Second", "tableData": [{"inkName": "Red", "values": [1.0, 2.0]}]}]},
    {"inkSet": "UserDefined", "tables": [
      {"tableName": "b", "tableGuiName": "Beta", "tableData": [{"inkName": "Red", "values": [0.501, 1.0]}]}]}]})"));

  const auto read = ConversionTables::FromJson(document);
  EXPECT_EQ(read.ToJson(), document);
  EXPECT_THAT(read.GetTables(InkSet::CMYKO), ElementsAre(Pair("a", "First"), Pair("b", "Second")));
  EXPECT_THAT(read.GetTables(InkSet::CMYK), ElementsAre());
  // The lookup takes no ink set. Both sets have a table "b" with Red, and the values of CMYKO are
  // found, not the 0.501 and 1 of UserDefined.
  EXPECT_THAT(read.FindValues("b", "Red"), Pointee(ElementsAre(1, 2)));
  EXPECT_THAT(read.FindValues("a", "Red"), IsNull());
}

TEST(ConversionTables, LeaveOutWhatIsIncomplete) {
  ConversionTables tables;
  // Each call has a single flaw: an ink set that takes no tables, an empty name or no values.
  EXPECT_FALSE(tables.Set(InkSet::Unknown, "a", "A", "Red", {1}));
  EXPECT_FALSE(tables.Set(InkSet::RGB, "a", "A", "Red", {1}));
  EXPECT_FALSE(tables.Set(InkSet::CMYK, "", "A", "Red", {1}));
  EXPECT_FALSE(tables.Set(InkSet::CMYK, "a", "", "Red", {1}));
  EXPECT_FALSE(tables.Set(InkSet::CMYK, "a", "A", "", {1}));
  EXPECT_FALSE(tables.Set(InkSet::CMYK, "a", "A", "Red", {}));
  EXPECT_TRUE(tables.IsEmpty());

  for (const char* const document :
       {"null", "[]", R"({"conversionTables": 7})", R"({"conversionTables": [3, {}]})"})
    EXPECT_TRUE(ConversionTables::FromJson(json::parse(document)).IsEmpty()) << document;
  // The set "cmyk" is not recognised because of its case, or Red would be found with 1. In the
  // other set the null table, the text value and the empty list are dropped, and Blue remains.
  const auto read = ConversionTables::FromJson(json::parse(R"({"conversionTables": [
    {"inkSet": "cmyk", "tables": [{"tableName": "a", "tableGuiName": "A", "tableData": [{"inkName": "Red", "values": [1]}]}]},
    {"inkSet": "CMYK", "tables": [null, {"tableName": "a", "tableGuiName": "A", "tableData": [
      {"inkName": "Red", "values": ["x"]}, {"inkName": "Green", "values": []}, {"inkName": "Blue", "values": [4]}]}]}]})"));
  EXPECT_THAT(read.GetTables(InkSet::CMYK), ElementsAre(Pair("a", "A")));
  EXPECT_THAT(read.FindValues("a", "Red"), IsNull());
  EXPECT_THAT(read.FindValues("a", "Blue"), Pointee(ElementsAre(4)));
}
