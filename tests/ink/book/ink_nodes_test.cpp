/*
 * Converts books and inks from their JSON form to the named properties of a cloud service and
 * back, and checks that nothing is lost between the two vocabularies. Found stands between both
 * directions: it gathers the list of properties into one object, the form that the reading
 * functions take. Two tests go the whole way round, one fixes the property names and the values
 * written for missing members, and the last reads properties that are absent or of the wrong kind.
 */
#include "ink/book/ink_nodes.h"

#include <gtest/gtest.h>

#include "ink/book/tint_text.h"

using nlohmann::json;
using namespace TQor;
using namespace TQor::Cloud;

namespace {

// As a search finds them.
json Found(const Properties& properties) {
  // Starts as an object, since an empty list would otherwise leave null. A property that came
  // twice would keep its last value.
  json found = json::object();
  for (const ::Cloud::Property& property : properties) found[property.name] = property.value;
  return found;
}

// The object is taken by value, so the shared constants below stay unchanged; members of the same
// name are overwritten.
json Merged(json object, const json& more) {
  object.update(more);
  return object;
}

// In both samples each member differs from what a missing one is read as, such as version 17000
// against 0, so that a lost member shows in the comparison.
const json kBook{{"bookName", "Spots"},    {"guiName", "All spots"}, {"measurementCondition", "M1"},
                 {"versionNumber", 17000}, {"writeProtected", true}, {"abbreviations", true},
                 {"dimensions", {3, 4, 5}}};
const json kInk{{"inkName", "Warm Red"},
                {"guiName", "warm red"},
                {"mc", "M1"},
                {"entranceProfile", "lab"},
                {"edited", true},
                {"inkDefinition", "solid"},
                {"opacity", 0.5},
                {"abbr", "WR"},
                {"position", {0, 1, 2}},
                {"solidValues", {50.5, 60, -7}},
                {"standardization", {{"standardsType", "master"}}}};

}  // namespace

TEST(InkNodes, BringABookAndItsInksBackAsTheyWere) {
  EXPECT_EQ(PropertiesToInkBookJson(Found(InkBookJsonToProperties(kBook))), kBook);

  // Values that need care on the way. A missing condition is written as the word "Unknown", so an
  // empty one must come back empty and not as that word.
  for (const json& change : {json::object(), json{{"entranceProfile", "press.icc"}}, json{{"mc", ""}},
                             json{{"entranceProfile", ""}}}) {
    const json ink = Merged(kInk, change);
    EXPECT_EQ(PropertiesToInkJson(Found(InkJsonToProperties(ink, nullptr, {}))), ink);
  }
}

TEST(InkNodes, BringEveryTintBackToTheBit) {
  std::vector<TRealInk::Tint> tints;
  for (int step = 0; step <= 1000; ++step) {
    // Step 0 is the bare ground and step 1000 the solid. On black the values fall from 0.0005 by a
    // mere 1e-11 a step, to 0.00049999 at the end.
    TRealInk::Tint& tint = tints.emplace_back(TRealInk::Tint{1 - step / 1000.0, {}, {}, {}});
    tint.onWhite.fill(step / 1000.0), tint.onGrey.fill(step / 2000.0),
        tint.onBlack.fill(0.0005 - step * 1e-11);
  }
  const struct {
    const char* definition;
    json tints;
    std::size_t members;
  } cases[] = {{"solidAndTints", InkBook::TintsOnWhiteToJson(tints), 2},
               {"solidTintsAndOverprints", InkBook::TintsToJson(tints), 4}};
  for (const auto& [definition, stored, members] : cases) {
    const json found = Found(InkJsonToProperties(Merged(kInk, {{"inkDefinition", definition}}), stored, {}));
    // What must come back is the stored text itself, not merely numbers close to it.
    EXPECT_EQ(PropertiesToTintJson(found), stored);
    // Asserted, because indexing a constant array beyond its end is undefined.
    ASSERT_EQ(found["tintsAndOverprintData"].size(), 1001u);
    // Properties count the covered part where a tint counts the free one: step 505 leaves 1 -
    // 0.505 = 0.495 free, which is 50.5 percent of ink.
    EXPECT_EQ(found["tintsAndOverprintData"][505]["tintPercentage"], 50.5);
    // The percentage with one spectrum on white makes two members, with those on three grounds
    // four.
    EXPECT_EQ(found["tintsAndOverprintData"][505].size(), members);
  }
  // The definition decides, not the argument: kInk is "solid", so tints handed over with it are
  // not written.
  EXPECT_FALSE(Found(InkJsonToProperties(kInk, cases[0].tints, {})).contains("tintsAndOverprintData"));
}

TEST(InkNodes, HaveTheWordsOfOtherClients) {
  // A version given as text is not converted but becomes 0. The other members that are missing
  // still get a property, with an empty or false value.
  const json book = Found(InkBookJsonToProperties({{"bookName", "B"}, {"versionNumber", "17000"}}));
  EXPECT_EQ(book, json({{"caseSensitiveName", "B"},
                        {"descriptiveName", ""},
                        {"measurementCondition", "Unknown"},
                        {"versionNumber", 0},
                        {"applicationWriteProtected", false},
                        {"abbreviations", false},
                        {"dimensions", json::array()}}));

  // The process is written in lower case, and the two colours of the last argument become
  // properties of their own. Tints and standardization, unlike the rest, have no property when
  // they are missing.
  const json ink = Found(InkJsonToProperties({{"inkName", "I"}, {"entranceProfile", "LAB"}}, nullptr,
                                             {{255, 0, 0}, {50, 60, 70}}));
  EXPECT_EQ(ink, json({{"caseSensitiveName", "I"},
                       {"descriptiveName", ""},
                       {"measurementCondition", "Unknown"},
                       {"entranceProfile", "lab"},
                       {"profileName", ""},
                       {"edited", false},
                       {"inkDefinition", ""},
                       {"opacity", 0.0},
                       {"abbreviation", ""},
                       {"position", json::array()},
                       {"solidValues", json::array()},
                       {"solidSRgb", {255, 0, 0}},
                       {"solidLabD50", {50, 60, 70}}}));
}

TEST(InkNodes, AreReadWhateverTheyLack) {
  // A book without a condition has no such member, while an ink gets an empty "mc". With "guiName"
  // it is the other way round: the book has it and the ink does not.
  const json emptyBook{{"bookName", ""},          {"guiName", ""},          {"versionNumber", 0},
                       {"writeProtected", false}, {"abbreviations", false}, {"dimensions", json::array()}};
  const json emptyInk{
      {"inkName", ""},       {"mc", ""},       {"entranceProfile", ""},     {"edited", false},
      {"inkDefinition", ""}, {"opacity", 0.0}, {"position", json::array()}, {"solidValues", json::array()}};
  const json damaged{{"caseSensitiveName", 7},
                     {"descriptiveName", {1}},
                     {"measurementCondition", "UNKNOWN"},
                     {"versionNumber", "1"},
                     {"applicationWriteProtected", "yes"},
                     {"dimensions", "1"},
                     {"position", {"a"}},
                     {"opacity", "b"},
                     {"standardization", json::object()},
                     {"tintsAndOverprintData", {3, "x", nullptr}}};
  // Null, an empty object and members of the wrong kind must all read alike, so that one bad
  // property costs no more than its own value.
  for (const json& properties : {json(), json::object(), damaged}) {
    EXPECT_EQ(PropertiesToInkBookJson(properties), emptyBook);
    EXPECT_EQ(PropertiesToInkJson(properties), emptyInk);
  }
  // Elements that are no tints still count as tints, so the number of steps stays 3.
  EXPECT_EQ(InkBook::TintsFromJson(PropertiesToTintJson(damaged)).size(), 3u);
  // A book without a descriptive name shows its own name, while an ink leaves out a "guiName" that
  // merely repeats its name.
  EXPECT_EQ(PropertiesToInkBookJson({{"caseSensitiveName", "B"}})["guiName"], "B");
  EXPECT_FALSE(
      PropertiesToInkJson({{"caseSensitiveName", "I"}, {"descriptiveName", "I"}}).contains("guiName"));
}
