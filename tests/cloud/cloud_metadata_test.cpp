/*
 * Checks the JSON files that hold what is known of an object's copy in the cloud: where they lie,
 * how older forms are read, and what a change or a removal leaves on disk. The tests reach the
 * files through CloudState, or write them directly to put in members that
 * TCloudColorObjectMetaData does not know. Each test gets a temporary folder with a library on it.
 */
#include "cloud/cloud_metadata.h"

#include <gtest/gtest.h>

#include <boost/filesystem/operations.hpp>
#include <nlohmann/json.hpp>

#include "cloud/cloud_state.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"

using namespace TQor;
using nlohmann::json;
using enum CloudMetaDataObjectKind;

class CloudMetaData : public testing::Test {
 protected:
  // The body runs after the members are built, so the library is constructed before r and w exist.
  CloudMetaData() {
    for (const char* area : {"r", "w"}) fs::create_directories(folder_.Path() / area);
  }

  // Bypasses CloudState, so a test decides each member of the file itself. A failed ASSERT in here
  // leaves this helper only, not the test that called it.
  void Write(const json& members) {
    const fs::path path = spot_.GetFile(JsonFileKind::Current);
    fs::create_directories(path.parent_path());
    ASSERT_TRUE(SaveFile(path, json{{"cloudMetaData", members}}.dump()));
  }

  // Has to stay the first member: the library takes its paths from the folder, and spot_ takes the
  // library.
  TemporaryFolder folder_;
  const TLibrary library_{folder_.Path(), folder_.Path() / "curves"};
  CloudState spot_{library_, "Spot", 0, InkBook};
};

TEST_F(CloudMetaData, LiesBesideItsObject) {
  // Area 1 leads to r, 0 and 2 lead to w, but curves go to the curve folder for both areas tried.
  // The colon in the ICC name ends up as ~7e3a, which is ~3a with its tilde escaped once more,
  // while the dot becomes a plain ~2e.
  struct {
    CloudMetaDataObjectKind object;
    const char* name;
    int area;
    const char* path;
  } cases[] = {{InkBook, "Spot 1", 1, "r/idb/cloudmetadata/Spot~201.json"},
               {Process, "a.b", 0, "w/cloudproc/cloudmetadata/a~2eb.json"},
               {ICCProcess, "a:b.icc", 0, "w/cloudproc/cloudmetadata/a~7e3ab~2eicc.json"},
               {Strategy, "S", 2, "w/coltrfrm/cloudmetadata/S.json"},
               {Curve, "C", 1, "curves/cloudmetadata/C.json"},
               {ReferenceCurve, "a/b", 0, "curves/refdgc/cloudmetadata/a~2fb.json"},
               {InkLimitation, "L", 0, "w/inklimit/cloudmetadata/L.json"}};
  for (const auto& [object, name, area, path] : cases)
    EXPECT_EQ(CloudState(library_, name, area, object).GetFile(JsonFileKind::Current), folder_.Path() / path);
  // An empty path is the answer when there is no name, and below when the library has no curve
  // folder.
  EXPECT_TRUE(CloudState(library_, "", 0, InkBook).GetFile(JsonFileKind::Current).empty());
  const TLibrary bare(folder_.Path(), {});
  EXPECT_TRUE(CloudState(bare, "C", 0, Curve).GetFile(JsonFileKind::Current).empty());
}

TEST_F(CloudMetaData, OfOlderVersionsIsUnderstood) {
  // Without a versionNumber the record counts as version 3, and bookStateNr and lastModified fill
  // in for the newer members. A bookStateNr of 0 comes with no upload date, though lastModified is
  // 1000. Where both state numbers are there, objectStateNr wins. Values of the wrong type, such
  // as "6" or null, are read as 0 instead of failing.
  struct {
    json members;
    int version;
    std::uint32_t state;
    std::int64_t uploaded;
  } cases[] = {
      {{{"bookStateNr", 5}, {"lastModified", 1000}, {"id", "n"}}, 3, 5, 1000},
      {{{"versionNumber", 2}, {"bookStateNr", 0}, {"lastModified", 1000}}, 2, 0, 0},
      {{{"versionNumber", 3}, {"bookStateNr", 5}, {"objectStateNr", 6}, {"lastUploaded", 9}}, 3, 6, 9},
      {{{"versionNumber", 5}, {"objectStateNr", "6"}, {"lastUploaded", nullptr}}, 5, 0, 0}};
  for (const auto& [members, version, state, uploaded] : cases) {
    const auto record = TCloudColorObjectMetaData::FromJson({{"cloudMetaData", members}});
    EXPECT_EQ(record.versionNumber, version) << members;
    EXPECT_EQ(record.objectStateNr, state) << members;
    EXPECT_EQ(record.lastUploaded, uploaded) << members;
  }
}

TEST_F(CloudMetaData, KeepsUnknownMembersWhenItChanges) {
  Write({{"versionNumber", 4}, {"id", "node"}, {"lastUploaded", 1000}, {"futureMember", {1, 2}}});
  EXPECT_FALSE(spot_.HasLocalChanges());
  // Rewrites the file, which must carry over futureMember although the record has no field for it.
  ASSERT_TRUE(spot_.MarkChanged());

  EXPECT_TRUE(spot_.HasLocalChanges());
  EXPECT_EQ(spot_.GetRecord()->nodeId, "node");
  const auto text = ReadFile(spot_.GetFile(JsonFileKind::Current));
  EXPECT_EQ(json::parse(text.value()).at("cloudMetaData").at("futureMember"), (json{1, 2}));
}

TEST_F(CloudMetaData, IsWrittenWholeAndRemovedWithItsBackup) {
  TCloudColorObjectMetaData record{.nodeId = "node", .objectStateNr = 3, .lastUploaded = 7};
  record.accountInfo.companyCode = "NORTH";
  record.creator = {"Doe, Jo", "jo@example.com"};
  EXPECT_FALSE(TCloudColorObjectMetaData().HasLocalChanges());
  CloudState curve(library_, "C", 0, Curve);
  // The second write finds a file already there, the case in which a backup can arise. The folder
  // must still be empty after the removal at the end.
  for (int time = 0; time < 2; ++time)
    ASSERT_TRUE(curve.SetRecord(std::make_shared<const TCloudColorObjectMetaData>(record)));

  const auto read = curve.GetRecord();
  ASSERT_TRUE(read);
  // The record above sets no version; 4 is what comes back from the file.
  EXPECT_EQ(read->versionNumber, 4);
  EXPECT_EQ(read->accountInfo, record.accountInfo);
  EXPECT_TRUE(read->creator.Equals(record.creator));
  EXPECT_EQ(read->objectStateNr, 3u);

  EXPECT_TRUE(curve.SetRecord(nullptr));
  EXPECT_FALSE(curve.GetRecord());
  EXPECT_TRUE(fs::is_empty(folder_.Path() / "curves/cloudmetadata"));
}
