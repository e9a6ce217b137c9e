/*
 * Checks profiles that two sites share through the cloud. One site starts with a local copy of a
 * sample press and publishes it, and the other downloads, changes or blocks it. The tests compare
 * colours, content hashes and folder contents to show that both sites end up with the same
 * profile, or that a refused or broken attempt leaves a state from which the next one works.
 */
#include <gtest/gtest.h>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_state.h"
#include "cloud/site.h"
#include "process/tprocfac.h"
#include "support/cloud_accident.h"
#include "support/library_tree.h"
#include "support/sample_library.h"
#include "tqor/cloud_operations.h"

using Cloud::Role;
using TQor::Cloud::DeleteResult;
using TQor::Cloud::DownloadResult;
using TQor::Cloud::PublishChangesResult;
using TQor::Cloud::PublishResult;
using TQor::Cloud::RemoveMode;

namespace {

// A missing profile gives "none", so comparing with a real hash fails instead of crashing.
std::string HashOf(const Site& site, const char* name) {
  bool failed = false;
  const auto profile = site.Profiles().FindProc(name);
  return profile ? profile->GetContentHash(failed) : "none";
}

std::vector<double> ColoursOf(TProc& profile) {
  std::vector<double> device, lab;
  // Ink amounts run from 0 to 1 in steps of 0.1, and each ink has its own multiplier so that they
  // do not all rise together: patch 5 of ink 1 gets 5 * 4 % 11 = 9, so 0.9. The amounts are the
  // same at each call, which lets callers compare the colours exactly.
  for (int i = 0; i < 64; ++i)
    for (int ink = 0; ink < profile.GetNrInks(); ++ink) device.push_back((i * (ink + 3) % 11) / 10.0);
  lab.resize(64 * 3);
  EXPECT_EQ(profile.ToLab(device, lab, {}), 0);
  return lab;
}

class SharedProfiles : public testing::Test {
 protected:
  // Only this site gets the profile; the other one has to download it. The name must be free there
  // for that to succeed.
  SharedProfiles() { EXPECT_EQ(here.Profiles().ProcCopy("Sample press", kName, false), 0); }

  static constexpr const char* kName = "Press of the house";
  // The repository and the two trees come before the sites, which are built from them.
  CloudRepository cloud;
  const SampleCopy hereTree, thereTree;
  Site here{cloud, cloud.northPeople[Role::Users], hereTree.root};
  Site there{cloud, cloud.traveller, thereTree.root};
  const TProcFac::Key key{kName, TQor::Cloud::ColorObjectType::Profile, cloud.north};
};

}  // namespace

TEST_F(SharedProfiles, PrintTheSameAtEverySite) {
  const auto original = here.Profiles().FindProc(kName);
  const auto colours = ColoursOf(*original);
  const std::string hash = HashOf(here, kName);
  const auto [result, message] = here.Profiles().PublishProfileToCloud(key, {});
  ASSERT_EQ(result, PublishResult::Success) << message;
  EXPECT_EQ(here.Profiles().PublishProfileToCloud(key, {}).first, PublishResult::AlreadyCloudObject);
  // The object was fetched before the publishing and has to go on working after its profile moved
  // to the cloud folder.
  EXPECT_EQ(ColoursOf(*original), colours);

  ASSERT_EQ(there.Profiles().DownloadProfileFromCloud(key, {}).first, DownloadResult::Success);
  EXPECT_EQ(there.Profiles().DownloadProfileFromCloud(key, {}).first, DownloadResult::LocalObjectExists);
  // The first round looks at the profiles as the calls left them, the second after each site was
  // opened again, so the state on disk has to agree.
  for (const bool isReopened : {false, true})
    for (Site* const site : {&here, &there}) {
      if (isReopened) site->Open();
      const auto profile = site->Profiles().FindProc(kName);
      ASSERT_TRUE(profile);
      EXPECT_EQ(profile->GetSubFolder(), "cloudproc");
      EXPECT_EQ(HashOf(*site, kName), hash);
      EXPECT_EQ(ColoursOf(*profile), colours);
      EXPECT_FALSE(site->Profiles().CachedCloudProfileHasLocalChanges(kName));
      EXPECT_TRUE(site->Profiles().CachedCloudProfileIsUpToDateWithCloud(kName));
    }
}

TEST_F(SharedProfiles, AreRefusedWithNothingChanged) {
  using enum PublishResult;
  // Taken before the refusals and compared at the end: no refused call may touch a file.
  const auto before = ContentOf(hereTree.root);
  // The three ways to fail are a name that does not exist, an account left empty, and an ICC file,
  // which cannot become a cloud profile here.
  struct {
    TProcFac::Key key;
    PublishResult result;
  } cases[] = {{{"none", key.type, key.accountInfo}, LocalObjectNotFound},
               {{kName, key.type, {}}, RepositoryFailed},
               {{"ISOCoated_v2_eci.icc", key.type, key.accountInfo}, LocalUpdateFailed}};
  for (const auto& [asked, result] : cases)
    EXPECT_EQ(here.Profiles().PublishProfileToCloud(asked, {}).first, result) << asked.name;
  EXPECT_EQ(here.Profiles().PublishCloudProfileChanges(kName, {}).first,
            PublishChangesResult::NotCloudObject);
  EXPECT_EQ(here.Profiles().DownloadProfileChangesFromCloud(kName, {}, {}).first,
            DownloadResult::NotCloudObject);

  // Another press of that name.
  ASSERT_EQ(there.Profiles().ProcCopy("crom_offs", kName, false), 0);
  // The other site takes the name in the cloud first, so this site can neither publish its own
  // press nor download over it.
  ASSERT_EQ(there.Profiles().PublishProfileToCloud(key, {}).first, Success);
  EXPECT_EQ(here.Profiles().PublishProfileToCloud(key, {}).first, CloudObjectExists);
  EXPECT_EQ(here.Profiles().DownloadProfileFromCloud(key, {}).first, DownloadResult::LocalObjectExists);
  EXPECT_TRUE(ContentOf(hereTree.root) == before);
}

TEST_F(SharedProfiles, ArePublishedWholeOrNotAtAll) {
  // Lives outside the lambdas and keeps the result of the latest attempt, which has to be a
  // success at the end.
  PublishResult result{};
  TryWithEveryAccident(
      [&](const auto& progress) { result = here.Profiles().PublishProfileToCloud(key, progress).first; },
      [&](const std::string& accident) {
        const auto profile = here.Profiles().FindProc(kName);
        ASSERT_TRUE(profile);
        const auto download = there.Profiles().DownloadProfileFromCloud(key, {}).first;
        // The two sides must agree: the cloud has a whole profile exactly when this site counts
        // its own as a cloud copy.
        EXPECT_EQ(download == DownloadResult::Success, profile->IsCloudCache()) << accident;
        // Clears the other site for the next accident; there is nothing to remove, hence -1, if
        // the download failed.
        EXPECT_EQ(there.Profiles().RemoveProc(kName), download == DownloadResult::Success ? 0 : -1);
        if (!profile->IsCloudCache()) {
          EXPECT_EQ(here.Profiles().PublishProfileToCloud(key, {}).first, PublishResult::Success) << accident;
        }
        // Read only now, because the profile may have been published just above and has no cloud
        // record before that.
        const std::string node = here.Profiles().FindProc(kName)->GetCloudInfo()->nodeId;
        // Brings the profile back to a local one in cmn, so that each accident meets the same
        // start.
        EXPECT_EQ(here.Profiles().RemoveProfileFromCloud(key, node, RemoveMode::KeepLocalCopy),
                  DeleteResult::Success);
        EXPECT_FALSE(here.Profiles().FindProc(kName)->IsCloudCache());
        EXPECT_EQ(here.Profiles().FindProc(kName)->GetSubFolder(), "cmn");
      });
  EXPECT_EQ(result, PublishResult::Success);
}

TEST_F(SharedProfiles, AreFinishedByTheNextProgram) {
  // As after a program that was killed when all but the library's part was done.
  ASSERT_EQ(here.Profiles().PublishProfileToCloud(key, {}).first, PublishResult::Success);
  // Taken while the profile is still a cloud copy, because the next step makes it a local one.
  const auto record = here.Profiles().FindProc(kName)->GetCloudInfo();
  ASSERT_EQ(here.Profiles().FindProc(kName)->ConvertCloudCacheToLocal(), 0);
  // Without a note of a started publishing, the node in the cloud counts as somebody else's.
  EXPECT_EQ(here.Profiles().PublishProfileToCloud(key, {}).first, PublishResult::CloudObjectExists);

  auto& states = here.Library().GetCloudStates();
  // With the note, the same call recognises the node as its own and finishes the work. The node id
  // below shows that no second node was made.
  ASSERT_TRUE(states.Get(kName, 0, TQor::CloudMetaDataObjectKind::Process).SetStarted(record));
  const auto [result, message] = here.Profiles().PublishProfileToCloud(key, {});
  ASSERT_EQ(result, PublishResult::Success) << message;
  EXPECT_EQ(here.Profiles().FindProc(kName)->GetCloudInfo()->nodeId, record->nodeId);
  EXPECT_TRUE(here.Profiles().CachedCloudProfileIsUpToDateWithCloud(kName));
}

TEST_F(SharedProfiles, KeepWhatIsEditedWhileTheyAreSent) {
  const auto edit = [&](const char* screen) {
    const auto profile = here.Profiles().FindProc(kName);
    profile->SetScreen(screen);
    EXPECT_EQ(profile->Save(kName, true), 0);
  };
  const auto publishWhileEdited = [&](const char* screen, const auto& publish) {
    int requests = 0;
    // Saves an edit just before the first upload of a publishing is carried out. The counter is
    // raised last in the condition and starts at 0 for each publishing, so there is one edit each
    // time.
    const Cloud::Testing::ScriptGuard script(
        [&](const Cloud::Testing::Exchange& exchange) -> std::optional<Cloud::Testing::Refusal> {
          if (exchange.operation == "Upload" && !exchange.done && requests++ == 0) edit(screen);
          return std::nullopt;
        });
    publish();
  };
  publishWhileEdited("first", [&] {
    EXPECT_EQ(here.Profiles().PublishProfileToCloud(key, {}).first, PublishResult::Success);
  });
  // What was sent is the content from before the edit, so the edit must still count as a local
  // change.
  EXPECT_TRUE(here.Profiles().CachedCloudProfileHasLocalChanges(kName));
  // This publishing sends "first" while "second" is saved locally, and so the other site downloads
  // "first" below.
  publishWhileEdited("second", [&] {
    EXPECT_EQ(here.Profiles().PublishCloudProfileChanges(kName, {}).first, PublishChangesResult::Success);
  });
  EXPECT_TRUE(here.Profiles().CachedCloudProfileHasLocalChanges(kName));
  ASSERT_EQ(there.Profiles().DownloadProfileFromCloud(key, {}).first, DownloadResult::Success);
  EXPECT_EQ(there.Profiles().FindProc(kName)->GetHeader().screen, "first");

  // Nobody edits now: "second" goes out and no local change is left, also after opening again.
  EXPECT_EQ(here.Profiles().PublishCloudProfileChanges(kName, {}).first, PublishChangesResult::Success);
  here.Open();
  EXPECT_FALSE(here.Profiles().CachedCloudProfileHasLocalChanges(kName));
  // An object held across a download keeps the old content; only a new FindProc gives the new one.
  const auto held = there.Profiles().FindProc(kName);
  ASSERT_EQ(there.Profiles().DownloadProfileChangesFromCloud(kName, {}, {}).first, DownloadResult::Success);
  EXPECT_EQ(held->GetHeader().screen, "first");
  EXPECT_EQ(there.Profiles().FindProc(kName)->GetHeader().screen, "second");
  EXPECT_EQ(HashOf(there, kName), HashOf(here, kName));
  EXPECT_EQ(there.Profiles().DownloadProfileChangesFromCloud(kName, {}, {}).first, DownloadResult::UpToDate);
}
