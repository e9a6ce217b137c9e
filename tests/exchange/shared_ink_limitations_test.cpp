/*
 * Shares an ink limitation between two sites and checks that both see the same total ink, with
 * accidents during the publication and through a later change. The fixture saves one limitation in
 * the first library, and saving again under the same name serves as the edit. The total read back
 * at a site shows which version it has.
 */
#include <gtest/gtest.h>

#include "cloud/cloud_metadata.h"
#include "exchange/site.h"
#include "support/cloud_accident.h"
#include "tqor/inklimit.h"

using QorInkLimit::Step;
using TQor::Cloud::ColorObjectType;
using TQor::Cloud::DeleteResult;
using TQor::Cloud::DownloadResult;
using TQor::Cloud::PublishChangesResult;
using TQor::Cloud::PublishResult;
using TQor::Cloud::RemoveMode;

namespace {

constexpr const char* kName = "Visual";

class SharedInkLimitations : public TwoSites {
 protected:
  SharedInkLimitations() {
    // Does nothing with the log, so that its lines stay out of the test's output. The destructor
    // takes the function away again.
    TQorIL_SetLogCallBacks(nullptr, [](const char*) {});
    Save(300);
  }
  ~SharedInkLimitations() override { TQorIL_SetLogCallBacks(nullptr, nullptr); }

  // Builds the limitation from nothing each time and stores it under the one name, so a second
  // call with another total changes the object that is already there.
  void Save(double total) {
    const auto limit = TQorIL_InkLimitNew(here.Handle(), TQor::InkSet::CMYK);
    TQorIL_SetValuesFromVisual(limit, Step::SingleInks, {90, 100, 100, 100});
    TQorIL_SetValuesFromVisual(limit, Step::TotalInk, {total});
    ASSERT_EQ(TQorIL_InkLimitSave(limit, kName), 0);
  }
  // Gives -1 when the site has no such limitation, which no saved total equals.
  static int TotalAt(const Site& site) {
    const auto limitation = site.InkLimits().GetInkLimitation(kName);
    return limitation ? limitation->GetDesiredTotalInkLimit() : -1;
  }

  const Site::Key key{kName, ColorObjectType::InkLimitation, cloud.north};
};

}  // namespace

TEST_F(SharedInkLimitations, LimitTheSameEverywhere) {
  TryWithEveryAccident([&](const auto& progress) { here.Publish(key, progress); },
                       [&](const std::string& accident) {
                         // What the publisher believes has to agree with what the other site can
                         // fetch, whatever the accident was.
                         const bool isCopy = here.InkLimits().GetInkLimitation(kName)->IsCloudCache();
                         const auto download = there.Download(key).first;
                         EXPECT_EQ(download == DownloadResult::Success, isCopy) << accident;
                         EXPECT_EQ(TotalAt(there), isCopy ? 300 : -1);
                         if (!isCopy) {
                           EXPECT_EQ(here.Publish(key).first, PublishResult::Success) << accident;
                         }
                         // Takes both sites back to the start for the next accident: no copy
                         // there, and a local object here.
                         there.InkLimits().RemoveInkLimitation(kName);
                         EXPECT_EQ(here.Remove(key, {}, RemoveMode::KeepLocalCopy), DeleteResult::Success);
                         EXPECT_FALSE(here.InkLimits().GetInkLimitation(kName)->IsCloudCache());
                       });
}

TEST_F(SharedInkLimitations, FollowChanges) {
  ASSERT_EQ(here.Publish(key).first, PublishResult::Success);
  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  EXPECT_EQ(there.Download(key).first, DownloadResult::LocalObjectExists);
  EXPECT_EQ(there.DownloadChanges(key).first, DownloadResult::UpToDate);

  Save(280);
  EXPECT_TRUE(here.HasLocalChanges(key));
  ASSERT_EQ(here.PublishChanges(key).first, PublishChangesResult::Success);
  EXPECT_FALSE(here.HasLocalChanges(key));
  // This site has not fetched the total of 280 yet, so it may not publish.
  EXPECT_EQ(there.PublishChanges(key).first, PublishChangesResult::NotUpToDate);
  ASSERT_EQ(there.DownloadChanges(key).first, DownloadResult::Success);
  EXPECT_EQ(TotalAt(there), 280);
  EXPECT_EQ(there.PublishChanges({"none", key.type, key.accountInfo}).first,
            PublishChangesResult::LocalObjectNotFound);
}
