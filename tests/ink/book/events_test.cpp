/*
 * Checks how events of an ink book are read from JSON, written back and matched to an ink. Types
 * that are known must have complete data of the right kind, while unknown types are kept as they
 * are. FromJson gives nothing for an event that it cannot take.
 */
#include "ink/book/events.h"

#include <gtest/gtest.h>

using nlohmann::json;
using TQor::InkBook::TEvent;

TEST(InkBookEvents, ComeBackFromTheirFile) {
  // Types are told apart by case: "RemoveInk" is not "removeink", so its data is not checked and
  // has to survive unchanged, like the null of "later".
  for (const char* const text :
       {R"({"type": "addpage", "data": {"inkBookData": {"dimensions": [2, 1, 1]}}})",
        R"({"type": "addink", "version": 1.0, "data": {"inkName": "Red", "inkData": {}, "isReplace": true,
            "solidLabAndRgb": [[255, 0, 0], []]}})",
        R"({"type": "removeink", "version": 1, "data": {"inkName": "Red"}})",
        R"({"type": "moveink", "data": {"inkName": "Red", "newPosition": [1, 2, 3]}})",
        R"({"type": "renameink", "data": {"inkName": "Red", "newInkName": "Warm Red"}})",
        R"({"type": "setinkasdependentstandard", "data": {"inkName": "Red", "masterStandardBookName": "b",
            "masterStandardInkName": "i", "printingParameters": {"press": "p"}}})",
        R"({"type": "RemoveInk", "data": {"what": ["a", "later", "version", "made"]}})",
        R"({"type": "later", "data": null})"}) {
    json stored = json::parse(text);
    const auto event = TEvent::FromJson(stored);
    ASSERT_TRUE(event) << text;
    // The version may be absent, 1 or 1.0 when read. Events are written with version 1, so the
    // expected document gets it too.
    stored["version"] = 1;
    EXPECT_EQ(event->ToJson(), stored);
  }
}

TEST(InkBookEvents, AreLeftOutWhenTheyCannotBeMade) {
  // Some of these differ little from valid events: a position with two numbers instead of three,
  // an addink without solidLabAndRgb, or a version of 1.5.
  for (const char* const text :
       {"null", "[]", R"({"type": "removeink"})", R"({"data": {"inkName": "Red"}})",
        R"({"type": 2, "data": {}})", R"({"type": "removeink", "version": 1.5, "data": {"inkName": "Red"}})",
        R"({"type": "removeink", "version": "1", "data": {"inkName": "Red"}})",
        R"({"type": "removeink", "data": null})", R"({"type": "removeink", "data": ["inkName"]})",
        R"({"type": "removeink", "data": {"inkName": 7}})",
        R"({"type": "moveink", "data": {"inkName": "Red", "newPosition": [1, 2]}})",
        R"({"type": "addink", "data": {"inkName": "Red", "inkData": {}, "isReplace": true}})",
        R"({"type": "setinkasdependentstandard", "data": {"inkName": "Red", "masterStandardBookName": "b",
            "masterStandardInkName": "i", "printingParameters": {"press": 3}}})"})
    EXPECT_FALSE(TEvent::FromJson(json::parse(text))) << text;
}

TEST(InkBookEvents, ConcernTheInkThatHasTheirName) {
  const auto rename = TEvent::Now("renameink", {{"inkName", "Red"}, {"newInkName", "Warm Red"}});
  // After a renaming the ink goes by its new name, so the old one no longer matches. Case is
  // ignored.
  EXPECT_TRUE(rename.ConcernsInk("warm RED"));
  EXPECT_FALSE(rename.ConcernsInk("red"));
  EXPECT_TRUE(TEvent::Now("removeink", {{"inkName", "Red"}}).ConcernsInk("red"));
  // An inkName in the data is not enough: an event of unknown type concerns no ink.
  EXPECT_FALSE(TEvent::Now("later", {{"inkName", "Red"}}).ConcernsInk("red"));
  EXPECT_FALSE(TEvent::Now("addpage", {{"inkBookData", json::object()}}).ConcernsInk(""));
}
