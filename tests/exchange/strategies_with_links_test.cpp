/*
 * Publishes strategies that print through a device link from one site, downloads them at another,
 * and checks which link that site is left with. The tests work with the sites here and there of
 * the fixture. StoreLink comes before PublishWithLink, since the strategy is made from the link by
 * its name. The links differ in their maximum coverage, so that GetMostInkOfLink tells by one
 * number which of them a library holds.
 */
#include <gmock/gmock.h>

#include "devicelink/tproc_link_fac.h"
#include "exchange/shared_strategies.h"
#include "tqor/devicelink.h"
#include "tqor/devicelink_refinement.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/tqor_db.h"

using TQor::Cloud::DownloadResult;
using TQor::Cloud::PublishChangesResult;
using TQor::Cloud::PublishResult;

namespace {

class StrategiesWithLinks : public SharedStrategies {};

constexpr const char* kLink = "House link";

// Called again with another number, it stands for a site that has changed its link: the name and
// the two profiles stay, and the coverage goes from 300 to 240, say.
void StoreLink(const Site& site, int mostInk, const char* refinement = "") {
  const auto find = [&](const char* profile) { return TQor_ProcDBNew(site.Handle(), profile); };
  const auto link =
      TQor_ProcLinkNew(site.Handle(), "dorvu", find("ISOCoated_v2_eci.icc"), find("Uncoated press.icc"),
                       {.reuse = false, .refinement = refinement, .maxCoverage = mostInk});
  EXPECT_EQ(TQor_ProcLinkSetName(link, kLink) | TQor_ProcLinkSaveInDB(link, 0), 0);
}
int GetMostInkOfLink(const Site& site) {
  return site.Library().GetProcLinkFac()->FindProcLink("dorvu", kLink)->GetProcLinkPar().maxCoverage;
}
// Needs a link that StoreLink has put into the same library. The strategy is saved first because
// Publish gets no more than the key.
void PublishWithLink(const Site& site, const Site::Key& key) {
  const auto strategy = TQor_ColTransfNew(site.Handle(), TQor::ColTransfType::Classic, "dorvu", kLink, {});
  EXPECT_EQ(TQor_ColTransfSave(strategy, key.name.c_str()), 0);
  EXPECT_EQ(site.Publish(key).first, PublishResult::Success);
}

}  // namespace

TEST_F(StrategiesWithLinks, LeaveALinkOfTheirNameToTheSite) {
  const auto strategy = StrategiesOf(here).GetColTransf(kName);
  strategy->SetDeviceLinkPolicy(TQor::ColTransfDeviceLinkPolicy::Cached, {}, {});
  ASSERT_EQ(StrategiesOf(here).SaveColTransf(strategy, {}, TColTransfFac::Existing::keep), 0);
  const auto bytes = Print(here);
  Publish();
  // A link of the site's own, with the name of the strategy that is about to arrive. Neither the
  // download nor the removal of that strategy may touch it.
  const auto link =
      TQor_ProcLinkNew(there.Handle(), "dorvu", TQor_ProcDBNew(there.Handle(), "ISOCoated_v2_eci.icc"),
                       TQor_ProcDBNew(there.Handle(), "Uncoated press.icc"));
  ASSERT_EQ(TQor_ProcLinkSetName(link, kName), 0);
  ASSERT_EQ(TQor_ProcLinkSaveInDB(link, 0), 0);
  const auto [result, message] = there.Download(key);
  ASSERT_EQ(result, DownloadResult::Success) << message;
  EXPECT_EQ(Print(there), bytes);
  EXPECT_EQ(TQorDB_ColTransfRemove(there.Handle(), kName), 0);
  EXPECT_EQ(TQor_ProcLinkDBNew(there.Handle(), "dorvu", kName), link);
}

TEST_F(StrategiesWithLinks, PrintWithTheDeviceLinkThatWasPublishedLast) {
  const Site::Key adverts{"Adverts", key.type, cloud.north}, labels{"Labels", key.type, cloud.north},
      posters{"Posters", key.type, cloud.north};
  StoreLink(here, 300);
  // Posters goes out with the link of 300 and is not downloaded yet. It serves at the end as a
  // late arrival with an old link.
  for (const Site::Key& each : {adverts, labels, posters}) PublishWithLink(here, each);
  for (const Site::Key& each : {adverts, labels})
    EXPECT_EQ(there.Download(each).first, DownloadResult::Success);

  // Both have changed, and only one of them has the new link.
  const auto strategy = StrategiesOf(here).GetColTransf(labels.name);
  strategy->SetOverruleSubstrateColor(kSpots, kSpotInks[0]);
  EXPECT_EQ(StrategiesOf(here).SaveColTransf(strategy, {}, TColTransfFac::Existing::keep), 0);
  PublishParts();
  // Labels brings its own change and still the link of 300. Adverts is published after it, with
  // 280, 260 and at last 240.
  EXPECT_EQ(here.PublishChanges(labels).first, PublishChangesResult::Success);
  // Each time takes a later second, and the others may be one ahead.
  for (const int mostInk : {280, 260, 240}) {
    StoreLink(here, mostInk);
    EXPECT_EQ(here.PublishChanges(adverts).first, PublishChangesResult::Success);
  }
  // Labels comes after Adverts in both rounds, so its older link would show up as 300 if it won
  // over the 240.
  for (const auto& options : {TQor::Cloud::TDownloadOptions(), Replacing()})
    for (const Site::Key& each : {adverts, labels}) {
      EXPECT_EQ(there.DownloadChanges(each, {}, options).second.find(kLink), std::string::npos);
      EXPECT_EQ(GetMostInkOfLink(there), 240) << each.name;
    }
  EXPECT_EQ(there.Download(posters, {}, Replacing()), std::pair(DownloadResult::Success, std::string()));
  EXPECT_EQ(GetMostInkOfLink(there), 240);
}

TEST_F(StrategiesWithLinks, LeaveDeviceLinksToTheStrategiesOfOtherAccounts) {
  // Declared before the site that works in it, so that the folder outlives the library.
  const SampleCopy southTree{"/dev/shm"};
  const Site southern(cloud, cloud.southPeople[Cloud::Role::Users], southTree.root);
  const Site::Key north{"Adverts", key.type, cloud.north}, south{"Labels", key.type, cloud.south};
  StoreLink(here, 300);
  StoreLink(southern, 300);
  PublishWithLink(here, north);
  PublishWithLink(southern, south);
  for (const Site::Key& each : {north, south})
    EXPECT_EQ(there.Download(each), std::pair(DownloadResult::Success, std::string()));

  // Adverts of the northern account wants 240 now, but Labels of the southern one prints with the
  // same link, so 300 stays even where replacing is allowed.
  StoreLink(here, 240);
  EXPECT_EQ(here.PublishChanges(north).first, PublishChangesResult::Success);
  const auto isUsed = testing::HasSubstr("House link is used by Labels");
  // The second round expects the same answer: while the link is held back, the download neither
  // falls silent nor calls itself up to date.
  for (const bool isNew : {true, false})
    EXPECT_THAT(there.DownloadChanges(north, {}, Replacing()), testing::Pair(DownloadResult::Success, isUsed))
        << isNew;
  EXPECT_EQ(GetMostInkOfLink(there), 300);
}

TEST_F(StrategiesWithLinks, FollowTheDeviceLinksThatTheyName) {
  constexpr const char *kRefinement = "House reds", *kNames[] = {"Adverts", "Labels"};
  const auto keyOf = [&](const char* name) { return Site::Key{name, key.type, key.accountInfo}; };
  // Publishes both strategies here, brings them to the other site and joins what the downloads
  // told. An empty text means that neither had anything to report.
  const auto update = [&](const TQor::Cloud::TDownloadOptions& options = {}) {
    std::string told;
    for (const char* name : kNames) {
      EXPECT_EQ(here.PublishChanges(keyOf(name)).first, PublishChangesResult::Success);
      told += there.DownloadChanges(keyOf(name), {}, options).second;
    }
    return told;
  };
  const auto printsTheSame = [&] {
    return std::ranges::all_of(
        kNames, [&](const char* name) { return Print(there, name, {}) == Print(here, name, {}); });
  };

  StoreLink(here, 300);
  for (const char* name : kNames) {
    PublishWithLink(here, keyOf(name));
    EXPECT_EQ(there.Download(keyOf(name)), std::pair(DownloadResult::Success, std::string()));
  }
  EXPECT_TRUE(printsTheSame());
  StoreLink(here, 240);
  EXPECT_EQ(update(), "");
  EXPECT_TRUE(printsTheSame());

  // One that the site has made itself stays until the host gives it up.
  StoreLink(there, 200);
  // The other site has 200 of its own, the repository gets 260. Without the replacing options the
  // 200 stays and is named in the answer, and the prints differ.
  StoreLink(here, 260);
  EXPECT_THAT(update(), testing::HasSubstr("House link is another one here"));
  EXPECT_FALSE(printsTheSame());
  StoreLink(here, 280);
  update(Replacing());
  EXPECT_TRUE(printsTheSame());
  // This time nothing changes here, where the link still has 280. Publishing has to succeed all
  // the same, and the 200 has to be noticed.
  StoreLink(there, 200);
  EXPECT_THAT(update(), testing::HasSubstr("House link is another one here"));
  update(Replacing());
  EXPECT_TRUE(printsTheSame());

  // No repository takes refinements.
  const std::vector<int> corrections(4 * 14, 20);
  const auto refinement = TQor_ProcLinkRefinementNew(here.Handle(), TQor::InkSet::CMYK, corrections.data());
  EXPECT_EQ(TQor_ProcLinkRefinementSave(here.Handle(), refinement, kRefinement), 0);
  StoreLink(here, 280, kRefinement);
  EXPECT_THAT(
      here.PublishChanges(keyOf(kNames[0])),
      testing::Pair(PublishChangesResult::UnsupportedReferencedObjects, testing::HasSubstr(kRefinement)));
}
