/*
 * Checks how a process finds out that it belongs to a cloud account and what follows from that.
 * PutRecord writes the metadata file that marks the process named "Press", and Press() makes a new
 * object that has to find it. The order matters: an object is made after the record it should
 * know. From there the tests follow edit rights, the note of local changes, and the refusal to
 * export.
 */
#include <gtest/gtest.h>

#include <boost/filesystem/operations.hpp>
#include <nlohmann/json.hpp>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_state.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "process/tprocempty.h"

using TQor::CloudMetaDataObjectKind;

namespace {

class SharedProcess : public testing::Test {
 protected:
  void PutRecord(int area, const char* node) {
    TQor::TCloudColorObjectMetaData record;
    record.nodeId = node;
    // With equal dates the process counts as unchanged since its upload, which the test of local
    // changes starts from.
    record.lastUploaded = record.localModificationDate = 1000;
    const TQor::CloudState state(*library, "Press", area, CloudMetaDataObjectKind::Process);
    const fs::path file = state.GetFile(JsonFileKind::Current);
    fs::create_directories(file.parent_path());
    ASSERT_TRUE(SaveJsonFile(file, record.ToJson()));
  }

  TProcEmpty Press(int version = 0) {
    ProcHeader header;
    header.name = "Press";
    header.version = version;
    return TProcEmpty(library, std::move(header));
  }

  // Declared before the library, which is built on its path, so the folder also outlives it.
  TemporaryFolder folder;
  std::shared_ptr<TLibrary> library = std::make_shared<TLibrary>(folder.Path(), "");
};

}  // namespace

TEST_F(SharedProcess, IsKnownByTheRecordBesideIt) {
  EXPECT_FALSE(Press().IsCloudCache());
  PutRecord(0, "of w");
  EXPECT_EQ(Press().GetCloudInfo()->nodeId, "of w");
  PutRecord(1, "of r");
  // Both records exist now, and the one in area 1 wins over that in area 0. A process with version
  // 26201 is not matched by either.
  EXPECT_EQ(Press().GetCloudInfo()->nodeId, "of r");
  EXPECT_FALSE(Press(26201).IsCloudCache());
  // An empty node id in area 1 is enough to make the process a plain one, although the record in
  // area 0 still names a node.
  PutRecord(1, "");
  EXPECT_FALSE(Press().IsCloudCache());
}

TEST_F(SharedProcess, MayBeChangedWithTheRightsOfItsAccount) {
  TProcEmpty plain = Press();
  EXPECT_FALSE(plain.IsReadOnly(TProc::CloudRights::counted));
  plain.SetUsedToBeCloud(true);
  EXPECT_TRUE(plain.IsReadOnly(TProc::CloudRights::counted));

  PutRecord(0, "node");
  TProcEmpty shared = Press();
  EXPECT_EQ(shared.GetDefaultSubFolder(), "cloudproc");
  EXPECT_TRUE(shared.IsReadOnly(TProc::CloudRights::counted));
  EXPECT_FALSE(shared.IsReadOnly(TProc::CloudRights::ignored));
  // Only the rights change here; the same object that was read only a moment ago may now be
  // edited.
  shared.GetCloudState().SetEditRights(true);
  EXPECT_FALSE(shared.IsReadOnly(TProc::CloudRights::counted));
}

TEST_F(SharedProcess, RemembersThatItWasEdited) {
  PutRecord(0, "node");
  TProcEmpty shared = Press();
  EXPECT_FALSE(shared.GetCloudInfo()->HasLocalChanges());
  shared.SetEdited(true);
  EXPECT_TRUE(shared.GetCloudInfo()->HasLocalChanges());
  // A second object sees the change too, so it was written to the record and not just kept in
  // memory.
  EXPECT_TRUE(Press().GetCloudInfo()->HasLocalChanges());
}

TEST_F(SharedProcess, CannotBeExported) {
  PutRecord(0, "node");
  const fs::path file = folder.Path() / "press.proc";
  EXPECT_EQ(Press().Export(file, {}), -1);
  EXPECT_FALSE(IsExistingNonDirectory(file));
}
