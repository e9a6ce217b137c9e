/*
 * Publishes curves at one site and fetches them at another, where curves refer to further curves
 * that have to come along. The fixture prepares a dot-gain curve that aims at a reference curve,
 * and the target has to be published before whatever depends on it. Copies are compared by content
 * hash, and the sites are asked whether they are up to date, have local changes or have integrity
 * issues. Some tests break off a transfer on purpose and check that the state left behind is
 * consistent and that the work can be taken up again.
 */
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <boost/filesystem/operations.hpp>
#include <csignal>
#include <sstream>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_state.h"
#include "cloud/tcloudapi.h"
#include "exchange/site.h"
#include "exchange/version_record.h"
#include "support/cloud_accident.h"
#include "tqor/cloud_exchange.h"

using TQor::CurveType;
using TQor::Cloud::ColorObjectType;
using TQor::Cloud::DeleteResult;
using TQor::Cloud::DownloadResult;
using TQor::Cloud::PublishChangesResult;
using TQor::Cloud::PublishResult;
using TQor::Cloud::RemoveMode;
using TQor::Cloud::TDownloadOptions;

namespace {

constexpr const char *kCurve = "gain15.dgc", *kTarget = "target.dgc";

// A dot-gain curve that aims at a reference curve.
class SharedCurves : public TwoSites {
 protected:
  // The second site's own file of that name is removed and the site reopened, so a curve found
  // there later can only come from a download. The target is saved before the curve refers to it,
  // and the curve is saved last so that the reference is stored.
  SharedCurves() {
    fs::remove(thereTree.root.parent_path() / "zel_data_dgc_v010" / kCurve);
    there.Open();
    EXPECT_GE(here.Curves().SaveDGCAsDesiredCurve(kCurve, kTarget), 0);
    EXPECT_EQ(MavelDGCSetReference(Mine()->GetResourceHandle(), "target"), 0);
    EXPECT_GE(here.Curves().ResourceSaveAs(kCurve, CurveType::DotGain), 0);
  }
  std::shared_ptr<TQor::TCurve> Mine() { return here.Curves().GetCurve(kCurve, CurveType::DotGain); }
  std::shared_ptr<TQor::TCurve> Theirs() { return there.Curves().GetCurve(kCurve, CurveType::DotGain); }
  // Has to run before a curve with this target is published, or that is answered with
  // NonCloudReferencedObjects.
  void PublishTarget() {
    const Site::Key target{kTarget, ColorObjectType::ReferenceCurve, cloud.north};
    ASSERT_EQ(here.Publish(target).first, PublishResult::Success);
  }
  static std::string ContentOf(const TQor::TCurve& curve) {
    bool failed = false;
    return curve.GetContentHash(failed);
  }

  const Site::Key key{kCurve, ColorObjectType::DotGainCurve, cloud.north};
};

}  // namespace

TEST_F(SharedCurves, BringAlongWhatTheyNeed) {
  EXPECT_EQ(here.Publish(key).first, PublishResult::NonCloudReferencedObjects);
  // The refused attempt must leave no trace on the local curve.
  EXPECT_FALSE(Mine()->HasObjectsVersionInfo());
  PublishTarget();
  const auto [result, message] = here.Publish(key);
  ASSERT_EQ(result, PublishResult::Success) << message;

  const auto downloaded = there.Download(key);
  ASSERT_EQ(downloaded.first, DownloadResult::Success) << downloaded.second;
  // The second round opens both sites anew, so what held in memory must also hold for what was
  // stored.
  for (const bool isReopened : {false, true}) {
    if (isReopened) here.Open(), there.Open();
    EXPECT_TRUE(there.Curves().DoesCurveExist(kTarget, CurveType::Reference));
    EXPECT_EQ(ContentOf(*Theirs()), ContentOf(*Mine()));
    for (const Site* site : {&here, &there}) {
      EXPECT_TRUE(site->Curves().GetCurve(kCurve, CurveType::DotGain)->GetCloudState().IsCopy());
      EXPECT_TRUE(site->IsUpToDate(key));
      EXPECT_FALSE(site->HasLocalChanges(key));
      for (const bool looksAnew : {false, true})
        EXPECT_FALSE(site->Curves().HasIntegrityIssues(kCurve, CurveType::DotGain, looksAnew));
    }
  }
}

TEST_F(SharedCurves, BringTheCurvesOfTheirInks) {
  const Site::Key set{"press.calvset", ColorObjectType::CalvoraCurveSet, cloud.north};
  // Two inks share one curve, so it is needed once though named twice. Kind 0 comes back below
  // among the reference curves and kind 3 among the profiles. The percent sign and the slash in
  // the profile's name must survive the journey.
  std::istringstream content(
      R"({"type":"calvset","inks":[{"book":"process","ink":"Cyan","curve":"gain15.dgc"},
                                {"book":"process","ink":"Renamed","curve":"gain15.dgc"}],
    "objects":[{"name":"target.dgc","kind":0},{"name":"100%/a","kind":3}]})");
  ASSERT_TRUE(here.Curves().WriteCurveFromStream(set.name, CurveType::CalibrationSet, content));
  EXPECT_EQ(here.Profiles().ProcCopy("Sample press", "100%/a", false), 0);
  EXPECT_EQ(here.Publish({"100%/a", ColorObjectType::Profile, cloud.north}).first, PublishResult::Success);
  PublishTarget();
  // Profile and target are shared by now, but the dot-gain curve is not, and one missing reference
  // is enough for a refusal.
  EXPECT_EQ(here.Publish(set).first, PublishResult::NonCloudReferencedObjects);
  ASSERT_EQ(here.Publish(key).first, PublishResult::Success);
  const auto [result, message] = here.Publish(set);
  ASSERT_EQ(result, PublishResult::Success) << message;

  ASSERT_EQ(there.Download(set).first, DownloadResult::Success);
  EXPECT_EQ(ContentOf(*Theirs()), ContentOf(*Mine()));
  const auto listed = TQor::TCloudAPI(there.Library()).ListAllColorObjects({}, set.type).first;
  ASSERT_EQ(listed.size(), 1u);
  // The cast relies on the list having been asked for this one type.
  const auto& info = static_cast<const TQor::Cloud::TCalvoraCurveSetInfo&>(*listed.front().info);
  EXPECT_EQ(info.referencedReferenceCurves, std::vector<std::string>{kTarget});
  EXPECT_EQ(info.referencedProfiles, std::vector<std::string>{"100%/a"});

  // One of them is corrected, and published alone.
  MavelSetAnnotation(Mine()->GetResourceHandle(), "June");
  EXPECT_GE(here.Curves().ResourceSaveAs(kCurve, CurveType::DotGain), 0);
  EXPECT_EQ(here.PublishChanges(key).first, PublishChangesResult::Success);
  // The set itself was not published again. It counts as out of date because a curve it refers to
  // has changed, and fetching changes for the set brings that curve.
  EXPECT_FALSE(there.IsUpToDate(set));
  EXPECT_EQ(there.DownloadChanges(set), std::pair(DownloadResult::Success, std::string()));
  EXPECT_EQ(ContentOf(*Theirs()), ContentOf(*Mine()));
  EXPECT_TRUE(there.IsUpToDate(set));
  EXPECT_FALSE(there.Curves().HasIntegrityIssues(set.name, CurveType::CalibrationSet, true));
}

// Ends a downloading process at about the moment the curve's file appears. A file that is there
// must already be known as a copy, or it would pass for the site's own work with local changes.
TEST_F(SharedCurves, AreCopiesAsSoonAsTheyAreThere) {
  PublishTarget();
  ASSERT_EQ(here.Publish(key).first, PublishResult::Success);
  const fs::path file = thereTree.root.parent_path() / "zel_data_dgc_v010" / kCurve;
  for (int round = 0; round < 5; ++round) {
    const pid_t program = fork();
    if (program == 0) {
      there.Download(key);
      // Leaves at once, without running the exit handlers and the rest of the tests that the child
      // inherited from the test program.
      _exit(0);
    }
    // Waits for the file without pausing, to strike as early as possible. The second condition
    // ends the wait when the process finishes without producing the file.
    while (!fs::exists(file) && waitpid(program, nullptr, WNOHANG) == 0) {
    }
    kill(program, SIGKILL);
    waitpid(program, nullptr, 0);

    // Rounds 0, 2 and 4 open the site anew as after a restart. Rounds 1 and 3 keep it open, so it
    // has to notice by itself what the other process has written.
    if (round % 2 == 0) {
      there.Open();
    } else {  // the program went on beside it
      const auto used = there.Curves().FindUsedCurve(kCurve);
      EXPECT_TRUE(used && used->GetCloudState().IsCopy()) << "round " << round;
    }
    ASSERT_TRUE(there.Curves().GetCurve(kCurve, CurveType::DotGain)->GetCloudState().IsCopy())
        << "round " << round;
    EXPECT_FALSE(there.HasLocalChanges(key));
    EXPECT_EQ(ContentOf(*Theirs()), ContentOf(*Mine()));
    // The next round waits for the file to appear, and would strike before the download began if
    // it were still there.
    ASSERT_TRUE(there.Curves().RemoveCurve(kCurve, CurveType::DotGain));
  }
}

// The chain has two steps: the strategy uses the dot-gain curve, which aims at the target. Only
// the target is changed later, yet asking for changes of the strategy must bring it.
TEST_F(SharedCurves, FollowATargetThroughTheCurvesThatCameWithThem) {
  const Site::Key target{kTarget, ColorObjectType::ReferenceCurve, cloud.north},
      strategy{"House.icpro", ColorObjectType::CurveStrategy, cloud.north};
  const auto& files = here.Curves().GetMavelLibrary();
  const auto house = MavelStrategyNew(files, strategy.name);
  std::string node;
  ASSERT_GE(MavelStrategySetDGCNode(house, "0", "process", "Cyan", kCurve, node), 0);
  ASSERT_GE(MavelResourceSaveAs(house, ""), 0);
  PublishTarget();
  // The curve is published before the strategy that refers to it.
  for (const auto& each : {key, strategy}) {
    const auto [result, message] = here.Publish(each);
    ASSERT_EQ(result, PublishResult::Success) << message;
  }
  ASSERT_EQ(there.Download(strategy).first, DownloadResult::Success);
  // Builds a new curve with one measured value at 50 and stores it over the target, then publishes
  // the target alone.
  const auto changeTarget = [&](double middle) {
    const auto draft = MavelDGCNew(files);
    MavelDGCAddMeasuredValue(draft, 50, middle, 0);
    EXPECT_GE(MavelDGCSaveAsRef(draft, kTarget), 0);
    EXPECT_EQ(here.PublishChanges(target).first, PublishChangesResult::Success);
  };
  const auto targetAt = [](const Site& site) {
    return ContentOf(*site.Curves().GetCurve(kTarget, CurveType::Reference));
  };

  // What the site has made itself follows, too.
  const auto own = MavelDGCNew(there.Curves().GetMavelLibrary(), "own.dgc");
  ASSERT_EQ(MavelDGCSetReference(own, "target"), 0);
  ASSERT_GE(MavelResourceSaveAs(own, ""), 0);
  changeTarget(60);
  // The curve made at this site uses the same target and is affected by the change as well, so the
  // answer names it.
  EXPECT_EQ(there.DownloadChanges(strategy),
            std::pair(DownloadResult::Success, std::string("target.dgc has changed, also for own.dgc")));
  EXPECT_EQ(targetAt(there), targetAt(here));
  EXPECT_TRUE(there.IsUpToDate(strategy));
}

// The name with and without extension means the same object: published and removed under the short
// one, it is then asked for under the full one and must be gone.
TEST_F(SharedCurves, AreCalledWithOrWithoutTheirExtension) {
  const Site::Key called{"gain15", key.type, cloud.north};
  PublishTarget();
  ASSERT_EQ(here.Publish(called).first, PublishResult::Success);
  EXPECT_TRUE(TQor_CloudColorObjectExists(there.Handle(), called));
  EXPECT_EQ(there.Download(called).first, DownloadResult::Success);
  EXPECT_EQ(ContentOf(*Theirs()), ContentOf(*Mine()));
  EXPECT_EQ(there.Remove(called, {}, RemoveMode::RemoveLocalCopy), DeleteResult::Success);
  EXPECT_FALSE(TQor_CloudColorObjectExists(here.Handle(), key));
}

TEST_F(SharedCurves, KeepTheLocalTargetAndSaySo) {
  PublishTarget();
  ASSERT_EQ(here.Publish(key).first, PublishResult::Success);
  // The second site gets a target of the same name but with other content before the download,
  // which makes a conflict.
  ASSERT_GE(there.Curves().SaveDGCAsDesiredCurve("identity.dgc", kTarget), 0);
  const std::string own = ContentOf(*there.Curves().GetCurve(kTarget, CurveType::Reference));

  TDownloadOptions undecided;
  undecided.defaultConflictResolution = TQor::ReferencedObjectConflictResolution::Conflict;
  // Left undecided, the conflict stops the whole download, so not even the curve itself arrives.
  EXPECT_EQ(there.Download(key, {}, undecided).first, DownloadResult::CurveConflictsBlocked);
  EXPECT_FALSE(there.Curves().DoesCurveExist(kCurve, CurveType::DotGain));
  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  EXPECT_EQ(ContentOf(*there.Curves().GetCurve(kTarget, CurveType::Reference)), own);
  // With the usual options the download succeeds and the local target stays. The curve then aims
  // at something other than what it was published with, which is reported as an integrity issue
  // and takes exactly this one curve out of the filtered list.
  EXPECT_TRUE(there.Curves().HasIntegrityIssues(kCurve, CurveType::DotGain, false));
  const std::vector expected{std::pair(std::string(kCurve), CurveType::DotGain)};
  EXPECT_EQ(there.Curves().ListAllWithIntegrityIssues(), expected);
  EXPECT_EQ(there.Curves().ListAllResources(TCurveFactory::WithIssues::leftOut).size(),
            there.Curves().ListAllResources().size() - 1);
}

// After each accident the second site must either get the curve, with the publisher also knowing
// it as shared, or neither may be the case.
TEST_F(SharedCurves, ArePublishedWholeOrNotAtAll) {
  PublishTarget();
  TryWithEveryAccident(
      [&](const auto& progress) { here.Publish(key, progress); },
      [&](const std::string& accident) {
        const bool isThere = there.Download(key).first == DownloadResult::Success;
        EXPECT_EQ(isThere, Mine()->GetCloudState().IsCopy()) << accident;
        EXPECT_EQ(Mine()->HasObjectsVersionInfo(), isThere) << accident;
        if (!isThere) {
          // A broken attempt must not stand in the way of the next one.
          EXPECT_EQ(here.Publish(key).first, PublishResult::Success) << accident;
        }
        // Takes both sites back to the start for the next accident. The publisher keeps its local
        // curve because it has to be published again, and the node id is read from its record
        // while it is still a copy.
        there.Curves().RemoveCurve(kCurve, CurveType::DotGain);
        EXPECT_EQ(here.Remove(key, Mine()->GetCloudState().GetRecord()->nodeId, RemoveMode::KeepLocalCopy),
                  DeleteResult::Success);
        EXPECT_FALSE(Mine()->GetCloudState().IsCopy());
      });
}

TEST_F(SharedCurves, FollowChangesWithoutLosingOwnOnes) {
  PublishTarget();
  ASSERT_EQ(here.Publish(key).first, PublishResult::Success);
  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  TryWithEveryAccident(
      [&, edits = 0](const auto& progress) mutable {
        // The counter goes up with each try, so the content differs each time and there is
        // something to publish.
        MavelSetAnnotation(Mine()->GetResourceHandle(), std::to_string(++edits));
        EXPECT_GE(here.Curves().ResourceSaveAs(kCurve, CurveType::DotGain), 0);
        // Nothing newer is there, whatever a question for it answers.
        here.DownloadChanges(key);
        EXPECT_TRUE(here.HasLocalChanges(key));
        here.PublishChanges(key, progress);
      },
      [&](const std::string& accident) {
        // Local changes that remain mean the accident came before the publishing was complete, so
        // it is repeated. If none remain, the edit must already be available, and the download
        // below proves it in both cases.
        if (here.HasLocalChanges(key)) {
          EXPECT_EQ(here.PublishChanges(key).first, PublishChangesResult::Success) << accident;
        }
        const auto [result, message] = there.DownloadChanges(key);
        EXPECT_EQ(result, DownloadResult::Success) << accident << message;
        EXPECT_EQ(ContentOf(*Theirs()), ContentOf(*Mine())) << accident;
        EXPECT_FALSE(there.Curves().HasIntegrityIssues(kCurve, CurveType::DotGain, true));
      });
}
