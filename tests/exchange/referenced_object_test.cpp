/*
 * Checks how a referenced object travels through JSON, using an ink book that holds one ink. The
 * library form has to come back equal, while the repository form leaves local fields out and
 * carries cloud fields instead. Input that does not fit is dropped field by field, or as a whole
 * when no known type can be read.
 */
#include "exchange/referenced_object.h"

#include <gtest/gtest.h>

#include <nlohmann/json.hpp>

using nlohmann::json;
using TQor::ReferencedObject;
using enum TQor::ReferencedObjectType;
using For = ReferencedObject::For;
using Key = TQor::ReferencedObjectExtraMetaDataKey;

namespace {

// Fills fields of different kinds, including a list of doubles, a string and an integer as extra
// metadata, so that a round trip which loses or converts one of them shows up as a difference.
ReferencedObject BookWithInk() {
  ReferencedObject ink = ReferencedObject::OfType(Ink);
  ink.info.qorName = "red";
  ink.info.localHash = "abc";
  ink.info.localLastModificationDateWhenHashWasCalculated = 1000;
  ink.info.extraMetaData[Key::Lab] = std::vector<double>{50, 60.5, 30};
  ink.info.extraMetaData[Key::InkBookName] = std::string("spots");
  ReferencedObject book = ReferencedObject::OfType(InkBook);
  book.info.qorName = "spots";
  book.info.cloudObjectStateNr = 7;
  book.info.extraMetaData[Key::NumberOfInksInContentStream] = 1;
  book.allReferencedObjectsAreUnchanged = true;
  book.referencedObjects = {ink};
  return book;
}

}  // namespace

TEST(ReferencedObject, ReadsBackAsItWasWritten) {
  const json document = BookWithInk().ToJson(For::library);
  const auto book = ReferencedObject::FromJson(document);
  ASSERT_TRUE(book);
  EXPECT_EQ(book->ToJson(For::library), document);
  EXPECT_TRUE(book->allReferencedObjectsAreUnchanged);
  EXPECT_EQ(book->info.cloudObjectStateNr, 7);
  ASSERT_EQ(book->referencedObjects.size(), 1u);
  const auto& ink = book->referencedObjects[0].info;
  EXPECT_EQ(ink.localHash, "abc");
  EXPECT_EQ(ink.extraMetaData, BookWithInk().referencedObjects[0].info.extraMetaData);
}

// Local hash and date must be taken over into the cloud fields before writing: "abc" and 1000
// reach the reader only as cloudHash and cloudLastModificationDate.
TEST(ReferencedObject, TellsARepositoryNothingOfTheLocalContent) {
  ReferencedObject book = BookWithInk();
  book.SetCloudStateFromLocalState();
  const std::string text = book.ToJson(For::repository).dump();
  for (const char* key : {"localHash", "localLastModification", "allReferencedObjectsAreUnchanged"})
    EXPECT_EQ(text.find(key), text.npos) << key;
  const auto sent = ReferencedObject::FromJson(json::parse(text));
  EXPECT_EQ(sent->referencedObjects[0].cloudHash, "abc");
  EXPECT_EQ(sent->referencedObjects[0].cloudLastModificationDate, 1000);
}

// Without a type that is a known string there is no object at all, so callers must test the result
// before using it.
TEST(ReferencedObject, TakesWhatItCannotReadAsUnknown) {
  for (const char* none : {"{}", "[]", "3", R"({"type": "strategy"})", R"({"type": ["ink"]})"})
    EXPECT_FALSE(ReferencedObject::FromJson(json::parse(none))) << none;
  // With a known type, each misfit leaves the default in place: the number 3 as name gives "", the
  // string "2" as state gives -1, and 1e300 and null leave the extra metadata as OfType made it.
  // Both entries of the list are dropped, as neither is an object with a type.
  const auto profile = ReferencedObject::FromJson(json::parse(
      R"({"type": "inputProfile", "qorName": 3, "contentStreamStateNr": "2", "referencedObjects": [1, {}],
          "extraMetaData": {"inkSet": 1e300, "measurementCondition": null}})"));
  ASSERT_TRUE(profile);
  EXPECT_EQ(profile->info.qorName, "");
  EXPECT_EQ(profile->info.contentStreamStateNr, -1);
  EXPECT_EQ(profile->info.extraMetaData, ReferencedObject::OfType(InputProfile).info.extraMetaData);
  EXPECT_TRUE(profile->referencedObjects.empty());
}

TEST(ReferencedObject, IsSpelledAsInRecords) {
  using namespace TQor;
  EXPECT_EQ(ReferencedObjectTypeToName(ReferencedObjectType::CalvoraCurveSet), "calvoraCurveSet");
  // Some types have no name in records and give an empty one, which reads back as None and not as
  // that type.
  EXPECT_EQ(ReferencedObjectTypeToName(ReferencedObjectType::CurveStrategy), "");
  EXPECT_EQ(ReferencedObjectTypeFromName(""), ReferencedObjectType::None);
  EXPECT_EQ(ReferencedObjectSubTypeFromName("vanu"), ReferencedObjectSubType::OwnInkBook);
  // Names are matched with regard to case.
  EXPECT_EQ(ReferencedObjectSubTypeFromName("VANU"), ReferencedObjectSubType::None);
  EXPECT_EQ(ReferencedObjectExtraMetaDataKeyToName(ReferencedObjectExtraMetaDataKey::Product), "product");
}
