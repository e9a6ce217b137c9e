#include "cloud/cloud_metadata.h"

#include <gtest/gtest.h>

#include <boost/filesystem/operations.hpp>
#include <nlohmann/json.hpp>

#include "library/tlibrary.h"
#include "platform/files/files.h"

using namespace TQor;
using nlohmann::json;
using enum CloudMetaDataObjectKind;

class CloudMetaData : public testing::Test {
 protected:
  CloudMetaData() {
    for (const char* area : {"r", "w"}) fs::create_directories(folder_.Path() / area);
  }

  void Write(const json& members) {
    const fs::path path = GetCloudMetaDataPath(library_, "Spot", 0, InkBook, JsonFileKind::Current);
    fs::create_directories(path.parent_path());
    ASSERT_TRUE(SaveFile(path, json{{"cloudMetaData", members}}.dump()));
  }
  json Written() const {
    const auto text = ReadFile(GetCloudMetaDataPath(library_, "Spot", 0, InkBook, JsonFileKind::Current));
    return text ? json::parse(*text).at("cloudMetaData") : json();
  }

  TemporaryFolder folder_;
  const TLibrary library_{folder_.Path(), folder_.Path() / "curves"};
};

TEST_F(CloudMetaData, LiesBesideItsObject) {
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
    EXPECT_EQ(GetCloudMetaDataPath(library_, name, area, object, JsonFileKind::Current),
              folder_.Path() / path);
  EXPECT_TRUE(GetCloudMetaDataPath(library_, "", 0, InkBook, JsonFileKind::Current).empty());
  EXPECT_TRUE(
      GetCloudMetaDataPath(TLibrary(folder_.Path(), {}), "C", 0, Curve, JsonFileKind::Current).empty());
}

TEST_F(CloudMetaData, OfOlderVersionsIsBroughtUpToDateInItsFile) {
  struct {
    json before;
    std::uint32_t state;
    std::int64_t uploaded;
    json after;
  } cases[] = {
      {{{"bookStateNr", 5}, {"lastModified", 1000}, {"id", "n"}}, 5, 1000, {{"versionNumber", 3}}},
      {{{"versionNumber", 2}, {"bookStateNr", 0}, {"lastModified", 1000}}, 0, 0, nullptr},
      {{{"versionNumber", 3}, {"bookStateNr", 5}, {"objectStateNr", 6}, {"lastUploaded", 9}}, 6, 9, nullptr},
      {{{"versionNumber", 5}, {"objectStateNr", "6"}, {"lastUploaded", nullptr}}, 0, 0, nullptr}};
  for (const auto& [before, state, uploaded, after] : cases) {
    Write(before);
    const auto record = LoadCloudMetaData(library_, "Spot", 0, InkBook);
    ASSERT_TRUE(record);
    EXPECT_EQ(record->objectStateNr, state) << before;
    EXPECT_EQ(record->lastUploaded, uploaded) << before;
    if (after.is_null())
      EXPECT_EQ(Written(), before);
    else
      EXPECT_EQ(Written().at("versionNumber"), 3);
  }
}

TEST_F(CloudMetaData, KeepsUnknownMembersWhenItChanges) {
  Write({{"versionNumber", 4}, {"id", "node"}, {"lastUploaded", 1000}, {"futureMember", {1, 2}}});
  const auto record = LoadCloudMetaData(library_, "Spot", 0, InkBook);
  ASSERT_TRUE(record);
  EXPECT_FALSE(record->HasLocalChanges());
  ASSERT_TRUE(SaveCloudMetaData(record->WithLocalModificationDate(1001), library_, "Spot", 0, InkBook));

  const auto changed = LoadCloudMetaData(library_, "Spot", 0, InkBook);
  EXPECT_TRUE(changed->HasLocalChanges());
  EXPECT_EQ(changed->nodeId, "node");
  EXPECT_EQ(Written().at("futureMember"), (json{1, 2}));
}

TEST_F(CloudMetaData, IsWrittenWholeAndRemovedWithItsBackup) {
  TCloudColorObjectMetaData record{.nodeId = "node", .objectStateNr = 3, .lastUploaded = 7};
  record.accountInfo.companyCode = "NORTH";
  record.creator = {"Doe, Jo", "jo@example.com"};
  EXPECT_FALSE(TCloudColorObjectMetaData().HasLocalChanges());
  for (int time = 0; time < 2; ++time) ASSERT_TRUE(SaveCloudMetaData(record, library_, "C", 0, Curve));

  const auto read = LoadCloudMetaData(library_, "C", 0, Curve);
  ASSERT_TRUE(read);
  EXPECT_EQ(read->versionNumber, 4);
  EXPECT_EQ(read->accountInfo, record.accountInfo);
  EXPECT_TRUE(read->creator.Equals(record.creator));
  EXPECT_EQ(read->objectStateNr, 3u);

  RemoveCloudMetaData(library_, "C", 0, Curve);
  EXPECT_FALSE(LoadCloudMetaData(library_, "C", 0, Curve));
  EXPECT_TRUE(fs::is_empty(folder_.Path() / "curves/cloudmetadata"));
}
