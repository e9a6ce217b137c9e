/*
 * Follows the things that a strategy refers to, such as curves, a press or an ink book, once a
 * site has received them with it and edited them. The fixture makes and publishes everything from
 * one site, here. Tests then run over the table from Needs, whose edit and content functions let
 * one loop treat all kinds alike, and open fresh sites that download a strategy, edit the thing
 * and try to download or publish again. An edit must survive and be reported by name, unless the
 * host chooses UseCloud.
 */
#include <gmock/gmock.h>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_names.h"
#include "cloud/queries.h"
#include "exchange/site.h"
#include "ink/database/tinkdatabase.h"
#include "strategy/tcoltransf_fac.h"

// Things that came along with a strategy, and that the site has edited since.

using TQor::CurveType;
using TQor::Cloud::ColorObjectType;
using TQor::Cloud::DownloadResult;
using TQor::Cloud::PublishChangesResult;
using TQor::Cloud::PublishResult;

namespace {

constexpr const char *kStrategy = "Adverts", *kCurves = "House.icpro", *kPress = "House press",
                     *kCurve = "Gain.dgc", *kNorm = "Aim.dgc", *kBook = "House", *kInk = "Brick";

// Its edits differ by a number; false for one that is refused.
struct Need {
  const char* name;
  ColorObjectType type;
  std::function<bool(const Site&, int number)> edit;
  std::function<std::string(const Site&)> content;
};

// One measured value carries the number: 2 stores 62 at 50. A negative result means failure, and
// the first one ends the chain before the save.
bool EditCurve(const Site& site, int number) {
  const auto& files = site.Curves().GetMavelLibrary();
  const auto curve = MavelDGCNew(files, kCurve);
  return MavelDGCAddMeasuredValue(curve, 50, 60 + number, 0) >= 0 &&
         MavelDGCSetReference(curve, "Aim") >= 0 && MavelResourceSaveAs(curve, "") >= 0;
}
bool EditNorm(const Site& site, int number) {
  const auto draft = MavelDGCNew(site.Curves().GetMavelLibrary());
  return MavelDGCAddMeasuredValue(draft, 50, 60 + number, 0) >= 0 && MavelDGCSaveAsRef(draft, kNorm) >= 0;
}
std::string ContentOf(const Site& site, const char* name, CurveType type) {
  bool failed = false;
  return site.Curves().GetCurve(name, type)->GetContentHash(failed);
}
bool EditPress(const Site& site, int number) {
  const auto press = site.Profiles().FindProc(kPress);
  // The screen is the field that Needs reads back, so it alone tells two edits of the press apart.
  press->SetScreen(std::to_string(number));
  return press->Save(kPress, true) == 0;
}
bool EditInk(const Site& site, int number) {
  const auto inks = site.Library().GetInkDatabase();
  const auto others = inks->GetInks("goec");
  // The ink keeps its name and takes the definition of another from "goec", where the index wraps
  // at the number of inks. In a book that came along with a strategy one of these steps fails, and
  // the result is false.
  return inks->AddInk(kBook, {}, *others[number % others.size()], kInk, TInkDatabase::Existing::replace) &&
         inks->SaveBook(kBook);
}

const std::vector<Need>& Needs() {
  // The norm stands before the curve, since the fixture makes them in this order and EditCurve
  // refers to the norm.
  static const std::vector<Need> needs{
      {kNorm, ColorObjectType::ReferenceCurve, EditNorm,
       [](const Site& site) { return ContentOf(site, kNorm, CurveType::Reference); }},
      {kCurve, ColorObjectType::DotGainCurve, EditCurve,
       [](const Site& site) { return ContentOf(site, kCurve, CurveType::DotGain); }},
      {kPress, ColorObjectType::Profile, EditPress,
       [](const Site& site) { return site.Profiles().FindProc(kPress)->GetHeader().screen; }},
      {kBook, ColorObjectType::InkBook, EditInk, [](const Site& site) {
         bool failed = false;
         return site.Library().GetInkDatabase()->NewInkByName(kBook, kInk)->GetContentHash(failed);
       }}};
  return needs;
}

class EditedNeeds : public TwoSites {
 protected:
  EditedNeeds() {
    // Press and book must exist before the first edits, which look them up; the two curves are
    // made by their edits.
    EXPECT_EQ(here.Profiles().ProcCopy("Sample press", kPress, false), 0);
    EXPECT_TRUE(here.Library().GetInkDatabase()->CreateBook(kBook, {1, 3, 3}, TQor::InkBookType::Local));
    for (const Need& need : Needs()) {
      // Number 1 is what the fixture publishes, so tests have to edit with others to make a
      // change.
      EXPECT_TRUE(need.edit(here, 1));
      EXPECT_EQ(here.Publish({need.name, need.type, cloud.north}).first, PublishResult::Success);
    }
    // Refers to the press, an ink of the book and the curve. The norm matters to the curve
    // strategy below, which uses that curve for cyan.
    const auto strategy = TColTransf::New(here.Library().GetSharedPtr(), TQor::ColTransfType::Classic,
                                          {.product = "dorvu", .source = "crom_offs", .destination = kPress});
    strategy->AdvItemAdd(-1, {.ink = {kBook, kInk}}, TQor::ColTransfInkOption::Default);
    strategy->SetDefaultDGC(kCurve);
    auto& strategies = *here.Library().GetColTransfFac();
    EXPECT_EQ(strategies.SaveColTransf(strategy, kStrategy, TColTransfFac::Existing::keep), 0);
    const auto curves = MavelStrategyNew(here.Curves().GetMavelLibrary(), kCurves);
    std::string node;
    EXPECT_GE(MavelStrategySetDGCNode(curves, "0", "process", "Cyan", kCurve, node), 0);
    EXPECT_GE(MavelResourceSaveAs(curves, ""), 0);
    for (const Site::Key& user : users) {
      const auto [result, message] = here.Publish(user);
      EXPECT_EQ(result, PublishResult::Success) << message;
    }
  }

  // A strategy of colours takes the course of its curve, whatever that aims at.
  const Site::Key users[2] = {{kStrategy, ColorObjectType::Strategy, cloud.north},
                              {kCurves, ColorObjectType::CurveStrategy, cloud.north}};
};

}  // namespace

TEST_F(EditedNeeds, AreReplacedWhenTheHostWantsItAlone) {
  // Runs on through all eight rounds, so each edit is new. In the first, the site receives 1 and
  // edits it to 3 while here publishes 2, so the three versions differ.
  int number = 1;
  for (const bool isStrategyChanged : {false, true})
    for (const Need& need : Needs()) {
      // The comparison serves as index: 1, the curve strategy, for the norm and 0, the colour
      // strategy, for the rest.
      const Site::Key& user = users[need.type == ColorObjectType::ReferenceCurve];
      SCOPED_TRACE(std::string(need.name) + (isStrategyChanged ? " and the strategy" : ""));
      ASSERT_EQ(here.PublishChanges(user).first, PublishChangesResult::Success);  // with all that is new
      const SampleCopy tree("/dev/shm");
      const Site site(cloud, cloud.traveller, tree.root);
      ASSERT_EQ(site.Download(user), std::pair(DownloadResult::Success, std::string()));
      const std::string before = need.content(site);
      const bool isEdited = need.edit(site, number + 2);
      // Ink books refuse the edit, and the rest of the round then checks that they update without
      // a conflict.
      EXPECT_EQ(isEdited, need.type != ColorObjectType::InkBook);
      const std::string edited = need.content(site);
      EXPECT_EQ(edited != before, isEdited);

      ASSERT_TRUE(need.edit(here, ++number));
      ASSERT_EQ(here.PublishChanges({need.name, need.type, cloud.north}).first,
                PublishChangesResult::Success);
      if (isStrategyChanged) {
        ASSERT_EQ(here.PublishChanges(user).first, PublishChangesResult::Success);
      }
      if (isEdited) {
        // Without an answer the edit stays, and the message names it.
        const std::string told = site.DownloadChanges(user).second;
        EXPECT_THAT(told, testing::HasSubstr(std::string(need.name) + " was changed here"));
        EXPECT_EQ(need.content(site), edited);
      }
      TQor::Cloud::TDownloadOptions replaces;
      replaces.defaultConflictResolution = TQor::ReferencedObjectConflictResolution::UseCloud;
      // Once the strategy is up to date, the thing itself is asked for.
      const auto [result, message] = isEdited && isStrategyChanged
                                         ? site.Download({need.name, need.type, cloud.north}, {}, replaces)
                                         : site.DownloadChanges(user, {}, replaces);
      EXPECT_EQ(result, DownloadResult::Success) << message;
      EXPECT_THAT(message, testing::Not(testing::HasSubstr(need.name))) << "it is as there";
      EXPECT_EQ(need.content(site), need.content(here));
    }
}

// Though the repository has nothing new.
TEST_F(EditedNeeds, ComeAgainWhenTheHostGivesThemUp) {
  for (const Need& need : Needs()) {
    SCOPED_TRACE(need.name);
    const Site::Key& user = users[need.type == ColorObjectType::ReferenceCurve];
    const SampleCopy tree("/dev/shm");
    const Site site(cloud, cloud.traveller, tree.root);
    ASSERT_EQ(site.Download(user), std::pair(DownloadResult::Success, std::string()));
    // Ink books refuse the edit and so have nothing to give up.
    if (!need.edit(site, 7)) continue;
    const std::string edited = need.content(site);
    // Keeping the edit is no failure: the call succeeds and merely mentions it.
    EXPECT_THAT(site.DownloadChanges(user),
                testing::Pair(DownloadResult::Success,
                              testing::HasSubstr(std::string(need.name) + " was changed here")));
    EXPECT_EQ(need.content(site), edited);
    TQor::Cloud::TDownloadOptions replaces;
    replaces.defaultConflictResolution = TQor::ReferencedObjectConflictResolution::UseCloud;
    EXPECT_EQ(site.DownloadChanges(user, {}, replaces), std::pair(DownloadResult::Success, std::string()));
    EXPECT_EQ(need.content(site), need.content(here));
    // Once the thing is restored, the same call finds nothing more to do.
    EXPECT_EQ(site.DownloadChanges(user, {}, replaces).first, DownloadResult::UpToDate);
  }
}

TEST_F(EditedNeeds, CanBePublishedOnceTheyAreCopies) {
  for (const Need& need : Needs()) {
    if (need.type == ColorObjectType::InkBook) continue;  // its inks stay as they came
    SCOPED_TRACE(need.name);
    const Site::Key key{need.name, need.type, cloud.north};
    const SampleCopy tree("/dev/shm"), lateTree("/dev/shm");
    // The same person at two sites, each with its own library. Both edit the version they
    // received, to 5 and 7, and site is the first to publish.
    const Site site(cloud, cloud.traveller, tree.root), late(cloud, cloud.traveller, lateTree.root);
    const Site::Key& user = users[need.type == ColorObjectType::ReferenceCurve];
    for (const Site* const each : {&site, &late}) {
      ASSERT_EQ(each->Download(user).first, DownloadResult::Success);
      ASSERT_TRUE(need.edit(*each, each == &site ? 5 : 7));
    }
    const std::string edited = need.content(site);
    // What merely came along with a strategy is no copy yet and can't be published.
    EXPECT_THAT(site.PublishChanges(key).second, testing::HasSubstr("Download it first"));

    // Downloading the thing itself makes it a copy but must keep the edit, which then counts as a
    // local change.
    ASSERT_EQ(site.Download(key).first, DownloadResult::Success);
    EXPECT_EQ(need.content(site), edited);
    EXPECT_TRUE(site.HasLocalChanges(key));
    site.SetEditRights(key);
    const auto [result, message] = site.PublishChanges(key);
    EXPECT_EQ(result, PublishChangesResult::Success) << message;
    EXPECT_EQ(here.DownloadChanges(key).first, DownloadResult::Success);
    EXPECT_EQ(need.content(here), edited);
    ASSERT_TRUE(need.edit(site, 6));
    EXPECT_TRUE(site.HasLocalChanges(key)) << "it is a copy like others";

    // Who has changed the one from before would undo that.
    const auto refused = late.Download(key);
    // late still has an edit of the first version, while the repository now holds the one from
    // site. The refusal leaves it without a copy, so 7 doesn't replace 5.
    EXPECT_EQ(refused.first, DownloadResult::LocalStoreFailed);
    EXPECT_THAT(refused.second, testing::HasSubstr("others may have published theirs"));
    EXPECT_FALSE(late.Share(key)->GetCopy());
  }
}

TEST_F(EditedNeeds, FollowTheRepositoryWhereTheStrategyWasPublishedFromACopy) {
  const Site::Key& user = users[0];
  const auto repository =
      cloud.As(cloud.northPeople[Cloud::Role::Users]).GetRepoAPI(cloud.north.repositoryId);
  int number = 1;
  for (const Need& need : Needs()) {
    if (need.type == ColorObjectType::ReferenceCurve) continue;  // the strategy does without it
    SCOPED_TRACE(need.name);
    const SampleCopy tree("/dev/shm");
    const Site site(cloud, cloud.traveller, tree.root);
    ASSERT_EQ(site.Download(user).first, DownloadResult::Success);
    site.SetEditRights(user);
    auto& strategies = *site.Library().GetColTransfFac();
    // The strategy is saved again and published from this site, so the repository holds its
    // version. Only then does the thing change.
    const auto strategy = strategies.GetColTransf(kStrategy, TColTransfFac::Share::copy);
    ASSERT_EQ(strategies.SaveColTransf(strategy, kStrategy, TColTransfFac::Existing::replace), 0);
    ASSERT_EQ(site.PublishChanges(user), std::pair(PublishChangesResult::Success, std::string()));
    ASSERT_TRUE(site.IsUpToDate(user));

    const Site::Key key{need.name, need.type, cloud.north};
    const std::int64_t before = here.Share(key)->GetCopy()->lastUploaded;
    ASSERT_TRUE(need.edit(here, ++number));
    ASSERT_EQ(here.PublishChanges(key).first, PublishChangesResult::Success);
    // By somebody whose clock is behind.
    const auto path = TQor::Cloud::ColorObjectPath(key.name, key.type);
    // Dates the new version just one unit after the former, whatever the time of its publishing.
    // The site must still notice it, although it has published the strategy since the former
    // version.
    ASSERT_EQ((*repository.SetProperty(path, TQor::Cloud::DateProperty(before + 1)))().status(), 200);
    EXPECT_FALSE(site.IsUpToDate(user));
    // Nothing was edited on this site, so the new version comes without an answer or a message.
    EXPECT_EQ(site.DownloadChanges(user), std::pair(DownloadResult::Success, std::string()));
    EXPECT_EQ(need.content(site), need.content(here));
  }
}
