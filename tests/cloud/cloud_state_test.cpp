/*
 * Checks that two programs on the same folder agree about an object's cloud record. Two libraries
 * opened on one tree play the programs: one writes through its CloudState, and the other must see
 * the result at its next question.
 */
#include "cloud/cloud_state.h"

#include <gtest/gtest.h>

#include "cloud/cloud_metadata.h"
#include "library/tlibrary.h"
#include "support/library_tree.h"

using TQor::CloudMetaDataObjectKind;
using TQor::TCloudColorObjectMetaData;

namespace {

class SharedObject : public testing::Test {
 protected:
  TQor::CloudState& In(TLibrary& program, const char* name = "Visual", int area = 0) {
    return program.GetCloudStates().Get(name, area, CloudMetaDataObjectKind::InkLimitation);
  }
  // Both dates are the same, so a new record starts out without local changes.
  static auto Record(const char* node, std::int64_t uploaded) {
    return std::make_shared<TCloudColorObjectMetaData>(TCloudColorObjectMetaData{
        .nodeId = node, .lastUploaded = uploaded, .localModificationDate = uploaded});
  }

  LibraryTree tree;
  TLibrary here{tree.root, ""}, other{tree.root, ""};
};

}  // namespace

TEST_F(SharedObject, IsKnownToAllProgramsAtOnce) {
  EXPECT_FALSE(In(here).GetRecord());
  EXPECT_FALSE(In(other).IsCopy());
  for (const char* node : {"first", "second", "third"}) {
    ASSERT_TRUE(In(here).SetRecord(Record(node, 1)));
    // The name in capitals has to reach the same object.
    EXPECT_EQ(In(other, "VISUAL").GetRecord()->nodeId, node);
  }
  ASSERT_TRUE(In(other).SetRecord(nullptr));
  EXPECT_FALSE(In(here).IsCopy());
  // Writing is refused in area 1, and below for an object without a name.
  EXPECT_FALSE(In(here, "Visual", 1).SetRecord(Record("shipped", 1)));
  EXPECT_FALSE(In(here, "").SetRecord(Record("nameless", 1)));
}

TEST_F(SharedObject, CountsAsChangedAlsoInTheSecondOfItsUpload) {
  // 2^50 ms is some 35,000 years after 1970, so the clock reads less than the upload date when the
  // change is marked. The change must count all the same, and the upload date must stay.
  constexpr std::int64_t kAhead = 1LL << 50;
  EXPECT_TRUE(In(here).MarkChanged()) << "there is nothing to tell";
  ASSERT_TRUE(In(here).SetRecord(Record("node", kAhead)));
  EXPECT_FALSE(In(other).HasLocalChanges());
  ASSERT_TRUE(In(here).MarkChanged());
  EXPECT_TRUE(In(other).HasLocalChanges());
  EXPECT_EQ(In(other).GetRecord()->lastUploaded, kAhead);
}
