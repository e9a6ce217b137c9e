/*
 * Checks that a strategy reaches other sites together with the presses and spot inks it prints
 * with, and follows their later changes. Most tests publish from here, download at there and
 * compare the bytes of the same job at both; further sites on fresh copies of the sample library
 * play newcomers, readers or guests. A download returns a result and a message, and a success may
 * still tell of objects that were kept, could not be read or also affect other strategies.
 * Conflict options decide whether the site's own objects or those of the repository win.
 */
#include <gmock/gmock.h>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_names.h"
#include "cloud/cloud_state.h"
#include "cloud/download_data.h"
#include "cloud/tcloudapi.h"
#include "devicelink/tproc_link_fac.h"
#include "exchange/repository_objects.h"
#include "exchange/shared_strategies.h"
#include "exchange/version_record.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "ink/database/tinkdatabase.h"
#include "strategy/strategy_record.h"
#include "strategy/tcoltransf_fac.h"
#include "support/cloud_accident.h"
#include "support/former_copy.h"
#include "support/library_tree.h"
#include "tqor/devicelink.h"
#include "tqor/devicelink_refinement.h"
#include "tqor/illuminants.h"
#include "tqor/inkdatabase.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_archives.h"
#include "tqor/strategy_items.h"
#include "tqor/strategy_records.h"
#include "tqor/tqor_db.h"

using testing::IsEmpty;
using TQor::Cloud::ColorObjectType;
using TQor::Cloud::DownloadResult;
using TQor::Cloud::PublishChangesResult;
using TQor::Cloud::PublishResult;
using TQor::Cloud::RemoveMode;

TEST_F(SharedStrategies, PrintTheSameAtEverySite) {
  const auto bytes = Print(here);
  // The presses and the book are not in the repository yet. The refusal must also leave no version
  // info on the strategy, as the next line checks.
  EXPECT_EQ(here.Publish(key).first, PublishResult::NonCloudReferencedObjects);
  EXPECT_FALSE(TQor_ColTransfHasObjectsVersionInfo(StrategiesOf(here).GetColTransf(kName)));
  Publish();
  EXPECT_EQ(here.Publish(key).first, PublishResult::AlreadyCloudObject);

  const auto [result, message] = there.Download(key);
  ASSERT_EQ(result, DownloadResult::Success) << message;
  EXPECT_EQ(there.Download(key).first, DownloadResult::LocalObjectExists);
  // The second round asks the same after Open, so neither the print nor the cloud state may depend
  // on what was in memory after the transfer.
  for (const bool isReopened : {false, true})
    for (Site* const site : {&here, &there}) {
      if (isReopened) site->Open();
      EXPECT_EQ(Print(*site), bytes);
      EXPECT_EQ(StrategiesOf(*site).GetContentHash(kName), StrategiesOf(here).GetContentHash(kName));
      EXPECT_FALSE(site->HasLocalChanges(key));
      EXPECT_TRUE(site->IsUpToDate(key));
      const auto strategy = StrategiesOf(*site).GetColTransf(kName);
      EXPECT_THAT(TQor_ColTransfGetReferencedObjectsWithChanges(strategy), IsEmpty());
      EXPECT_FALSE(TQor_ColTransfHasIntegrityIssues(site->Handle(), kName, false));
    }
  // Only the two inks that the strategy names have come, not the rest of the book.
  EXPECT_EQ(there.Library().GetInkDatabase()->GetInks(kSpots).size(), std::size(kSpotInks));
}

TEST_F(SharedStrategies, GoIntoArchivesWithTheInksOfBooksThatTheirSiteHasPublished) {
  const auto bytes = Print(here);
  PublishParts();
  const std::string archive = (hereTree.root / "day").string();
  const auto strategy = StrategiesOf(here).GetColTransf(kName);
  ASSERT_EQ(TQor_ColTransfExport(strategy, archive.c_str()), 0) << strategy->GetError().text;
  const auto arrived = TQor_ColTransfNew(there.Handle(), TQor::ColTransfType::Classic);
  ASSERT_EQ(TQor_ColTransfImport(arrived, archive.c_str()), 0) << arrived->GetError().text;
  ASSERT_EQ(StrategiesOf(there).SaveColTransf(arrived, kName, TColTransfFac::Existing::keep), 0);
  EXPECT_EQ(Print(there), bytes);
  // An archive brings plain copies: the book is a local one at there, without a link to the
  // repository, although here had published it.
  EXPECT_EQ(there.Library().GetInkDatabase()->GetTypeOfBook(kSpots), TQor::InkBookType::Local);

  // Those of others stay with them.
  const SampleCopy tree("/dev/shm");
  const Site reader(cloud, cloud.traveller, tree.root);
  ASSERT_EQ(reader.Download({kSpots, ColorObjectType::InkBook, cloud.north}).first, DownloadResult::Success);
  const auto own =
      TColTransf::New(reader.Library().GetSharedPtr(), TQor::ColTransfType::Classic,
                      {.product = "dorvu", .source = "Sample press", .destination = "crom_offs"});
  own->AdvItemAdd(-1, {.ink = {kSpots, kSpotInks[0]}}, TQor::ColTransfInkOption::Default);
  own->SetName("Own");
  // The export itself returns 0, and the error text names the ink it concerns. A caller that looks
  // only at the return value would miss that.
  EXPECT_EQ(TQor_ColTransfExport(own, archive.c_str()), 0);
  EXPECT_THAT(own->GetError().text, testing::HasSubstr("Brick of the shared book House colours"));
}

// A printer may have got the press and the inks by mail, or made the same ones.
TEST_F(SharedStrategies, FollowWhatTheSiteHadBefore) {
  const std::string archive = (hereTree.root / "day").string();
  // Exported before the publication, so the archive holds the first state of the objects, which
  // later counts as an older one.
  ASSERT_EQ(TQor_ColTransfExport(StrategiesOf(here).GetColTransf(kName), archive.c_str()), 0);
  Publish();
  // Replaces the destination press and the colour of the first spot ink and publishes both, but
  // not the strategy that uses them.
  const auto change = [&](const char* press, std::size_t ink) {
    EXPECT_EQ(here.Profiles().FindProc(press)->Copy(kDestination)->Save(kDestination, true), 0);
    const auto inks = here.Library().GetInkDatabase();
    EXPECT_TRUE(inks->GetBook(kSpots)->ReplaceInk(kSpotInks[0], *inks->GetInks("process")[ink]) &&
                inks->SaveBook(kSpots));
    for (const Site::Key& each : {Site::Key{kDestination, ColorObjectType::Profile, cloud.north},
                                  Site::Key{kSpots, ColorObjectType::InkBook, cloud.north}})
      EXPECT_EQ(here.PublishChanges(each).first, PublishChangesResult::Success);
  };
  // Saved as "By mail", so the site has a strategy of its own that uses presses and inks of the
  // same names. This is the name that the messages below mention.
  const auto import = [&](const Site& site) {
    const auto arrived = TQor_ColTransfNew(site.Handle(), TQor::ColTransfType::Classic);
    EXPECT_EQ(TQor_ColTransfImport(arrived, archive.c_str()), 0) << arrived->GetError().text;
    EXPECT_EQ(StrategiesOf(site).SaveColTransf(arrived, "By mail", TColTransfFac::Existing::keep), 0);
  };
  import(there);
  // What came by mail equals what the repository has, so it is taken over without a message.
  EXPECT_EQ(there.Download(key), std::pair(DownloadResult::Success, std::string()));
  EXPECT_TRUE(there.IsUpToDate(key));
  change("Sample press", 0);
  // In the first round only the press and the book have news, in the second the strategy as well.
  // Both must bring the new parts and name the other strategy that prints differently from now on.
  for (const bool isStrategyPublished : {false, true}) {
    SCOPED_TRACE(isStrategyPublished);
    if (isStrategyPublished) {
      change("crom_offs", 1);
      EXPECT_EQ(here.PublishChanges(key).first, PublishChangesResult::Success);
    }
    EXPECT_FALSE(there.IsUpToDate(key));
    EXPECT_EQ(there.DownloadChanges(key),
              std::pair(DownloadResult::Success, std::string("House colours has changed, also for By mail; "
                                                             "Other press has changed, also for By mail")));
    EXPECT_EQ(Print(there), Print(here));
    EXPECT_TRUE(there.IsUpToDate(key));
  }

  // Where they are older from the start, the host decides, and gets the present ones.
  change("Sample press", 2);
  const SampleCopy tree("/dev/shm");
  const Site late(cloud, cloud.traveller, tree.root);
  import(late);
  const std::string kept = "House colours is another one here";
  // Without a decision by the host the press is brought up to date, but the differing book is
  // kept. The message about it comes back with each download, and the strategy stays out of date
  // until Replacing settles it.
  EXPECT_EQ(late.Download(key),
            std::pair(DownloadResult::Success, kept + "; Other press has changed, also for By mail"));
  EXPECT_EQ(late.DownloadChanges(key), std::pair(DownloadResult::Success, kept));
  EXPECT_FALSE(late.IsUpToDate(key));
  EXPECT_EQ(late.DownloadChanges(key, {}, Replacing()),
            std::pair(DownloadResult::Success, std::string("House colours has changed, also for By mail")));
  EXPECT_EQ(Print(late), Print(here));
  EXPECT_TRUE(late.IsUpToDate(key));

  // The same where they are others. No copy of a book has inks that the shared one lacks.
  const SampleCopy otherTree("/dev/shm");
  const Site other(cloud, cloud.traveller, otherTree.root);
  EXPECT_EQ(other.Profiles().ProcCopy("ISOCoated_v2_eci.icc", kDestination, false), 0);
  const auto inks = other.Library().GetInkDatabase();
  EXPECT_TRUE(inks->CreateBook(kSpots, {1, 3, 3}, TQor::InkBookType::Local));
  for (const char* const ink : {kSpotInks[0], "Ink of the site"})
    EXPECT_TRUE(inks->AddInk(kSpots, {}, *inks->GetInks("process")[3], ink));
  EXPECT_TRUE(inks->SaveBook(kSpots));
  // Even with Replacing the site's book cannot give way, because it has an ink that the shared one
  // lacks. The strategy arrives but stays out of date until that ink is removed below.
  EXPECT_THAT(
      other.Download(key, {}, Replacing()),
      testing::Pair(DownloadResult::LinkedObjectsNotUpdated, testing::HasSubstr("no ink Ink of the site")));
  EXPECT_FALSE(other.IsUpToDate(key));
  EXPECT_TRUE(inks->RemoveInk(kSpots, "Ink of the site") && inks->SaveBook(kSpots));
  EXPECT_EQ(other.DownloadChanges(key, {}, Replacing()).first, DownloadResult::Success);
  EXPECT_EQ(Print(other), Print(here));
  EXPECT_TRUE(other.IsUpToDate(key));
}

// As when a backup of the day before has taken its place.
TEST_F(SharedStrategies, TellOfAPressThatTheRepositoryLacks) {
  // The test needs the files of the repository to copy them, so it cannot run where the repository
  // leaves its folder empty.
  if (fs::is_empty(cloud.Folder())) GTEST_SKIP() << "The repository is no folder";
  Publish();
  const Site::Key press{kDestination, ColorObjectType::Profile, cloud.north};
  ASSERT_EQ(there.Download(press).first, DownloadResult::Success);
  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  const TemporaryFolder backup;
  // Copied before the press changes, so the backup stays one version behind what there downloads
  // next.
  fs::copy(cloud.Folder(), backup.Path(), fs::copy_options::recursive | fs::copy_options::overwrite_existing);
  EXPECT_EQ(here.Profiles().FindProc("Sample press")->Copy(kDestination)->Save(kDestination, true), 0);
  EXPECT_EQ(here.PublishChanges(press).first, PublishChangesResult::Success);
  EXPECT_EQ(there.DownloadChanges(key).first, DownloadResult::Success);
  const auto bytes = Print(there);

  // Same user, but from here on there talks to the backup.
  there.Library().SetSessionCredentials({Ostrel::ToUTF8String(backup.Path()), cloud.traveller.token});
  const std::string told = std::string(kDestination) + " is newer here than in the repository";
  EXPECT_FALSE(there.IsUpToDate(key));
  for (const auto& listed : TQor::Cloud::ListRepositoryObjects(there.Library(), press.type, {}))
    EXPECT_EQ(listed.downloadState == TQor::Cloud::DownloadState::NewerInCloud,
              listed.info->name == kDestination);
  // The newer press is kept unless the host asks for the one in the repository; then the print
  // goes back to the former state.
  EXPECT_EQ(there.DownloadChanges(key), std::pair(DownloadResult::Success, told));
  EXPECT_EQ(Print(there), bytes);
  EXPECT_EQ(there.DownloadChanges(key, {}, Replacing()), std::pair(DownloadResult::Success, std::string()));
  EXPECT_NE(Print(there), bytes);
  EXPECT_TRUE(there.IsUpToDate(key));
}

TEST_F(SharedStrategies, TellOfAPressThatWasMeasuredAnewThoughOnlyInksHaveNews) {
  Publish();
  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  // Replaces a press that came along with the strategy, so there now prints with one of its own.
  EXPECT_EQ(there.Profiles().FindProc("Sample press")->Copy(kDestination)->Save(kDestination, true), 0);
  const auto inks = here.Library().GetInkDatabase();
  EXPECT_TRUE(inks->GetBook(kSpots)->ReplaceInk(kSpotInks[0], *inks->GetInks("process")[0]) &&
              inks->SaveBook(kSpots));
  EXPECT_EQ(here.PublishChanges({kSpots, ColorObjectType::InkBook, cloud.north}).first,
            PublishChangesResult::Success);
  const std::pair told(DownloadResult::Success, std::string(kDestination) + " is another one here");
  // The first call brings the new ink. The second finds no news, yet still returns Success with
  // the same message instead of UpToDate, because the press goes on differing.
  for (const bool isNew : {true, false}) EXPECT_EQ(there.DownloadChanges(key), told) << isNew;
}

TEST_F(SharedStrategies, AreRefusedWithNothingChangedWhenTheyAreNone) {
  Publish();
  const auto files = ContentOf(thereTree.root);
  for (const char* const text : {"", "{}", "[Process]\nName=\tDay\n"}) {
    const TQor::TCloudAPI client(here.Library());
    // Fetched again for each text, because the change before has made a new version and the next
    // one is handed the metadata it starts from.
    const auto present = client.DownloadColorObject(key, {}, {}).data->metaData;
    const auto damaged = client.PublishColorObjectChanges(
        key, {.properties = {}, .streams = {{"strategyData", std::make_shared<const std::string>(text)}}},
        *present, {});
    ASSERT_EQ(damaged.result, PublishChangesResult::Success) << damaged.message;
    EXPECT_EQ(there.Download(key).first, DownloadResult::LocalStoreFailed) << text;
    EXPECT_TRUE(ContentOf(thereTree.root) == files) << text;
  }
}

TEST_F(SharedStrategies, TellWhenASiteKeepsItsOwnPress) {
  Publish();
  EXPECT_EQ(there.Profiles().ProcCopy("ISOCoated_v2_eci.icc", kDestination, false), 0);
  // The default keeps the site's own press. The download succeeds, but the strategy is reported as
  // inconsistent and out of date, also after Open.
  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  EXPECT_TRUE(TQor_ColTransfHasIntegrityIssues(there.Handle(), kName, false));
  EXPECT_FALSE(there.IsUpToDate(key));
  there.Open();
  EXPECT_TRUE(TQor_ColTransfHasIntegrityIssues(there.Handle(), kName, false));
}

// A press and an ink book may have one name.
TEST_F(SharedStrategies, TellOfAPressOfTheSiteWhenABookOfItsNameComes) {
  // One name now stands for a press and a book in the same repository; only the type in the key
  // tells them apart.
  EXPECT_EQ(here.Profiles().ProcCopy(kDestination, kSpots, false), 0);
  EXPECT_EQ(here.Publish({kSpots, ColorObjectType::Profile, cloud.north}).first, PublishResult::Success);
  const auto strategy = StrategiesOf(here).GetColTransf(kName);
  strategy->SetSrcDstProfiles(kSource, kSpots, {}, {}, {});
  EXPECT_EQ(StrategiesOf(here).SaveColTransf(strategy, {}, TColTransfFac::Existing::keep), 0);
  Publish();
  EXPECT_EQ(there.Profiles().ProcCopy("ISOCoated_v2_eci.icc", kSpots, false), 0);
  // The message must come from the press. The book of the same name arrives without a conflict and
  // must not hide it.
  EXPECT_EQ(there.Download(key),
            std::pair(DownloadResult::Success, std::string(kSpots) + " is another one here"));
}

TEST_F(SharedStrategies, ComeWholeWhereTheSameProfileCanOnlyBeRead) {
  constexpr const char* kShipped = "ISOCoated_v2_eci.icc";
  const auto strategy = StrategiesOf(here).GetColTransf(kName);
  strategy->SetSrcDstProfiles(kShipped, kDestination, {}, {}, {});
  EXPECT_EQ(StrategiesOf(here).SaveColTransf(strategy, {}, TColTransfFac::Existing::keep), 0);
  // The shipped profile is not among the parts published here, and still the strategy is accepted.
  Publish();
  TQor::Cloud::TDownloadOptions all;
  // The host's answer for each conflict; returning true lets the download go on.
  all.decideConflictResolutions = [](auto& resolutions) {
    for (auto& [info, resolution] : resolutions)
      resolution = TQor::ReferencedObjectConflictResolution::UseCloud;
    return true;
  };
  // Both libraries have the same shipped profile, so even an answer that replaces everything has
  // nothing to write to it and nothing to tell.
  EXPECT_EQ(there.Download(key, {}, all), std::pair(DownloadResult::Success, std::string()));
  EXPECT_EQ(Print(there), Print(here));

  const SampleCopy tree("/dev/shm");
  const fs::path profiles = tree.root / "r/icc";
  // Puts another profile in the place of the shipped one before the site is opened on this folder.
  fs::copy_file(profiles / "Uncoated press.icc", profiles / kShipped, fs::copy_options::overwrite_existing);
  const Site other(cloud, cloud.traveller, tree.root);
  // Here the answer asks for a replacement that cannot be made, so the whole download fails
  // instead of leaving a strategy that prints otherwise.
  EXPECT_THAT(other.Download(key, {}, all),
              testing::Pair(DownloadResult::LocalStoreFailed,
                            testing::HasSubstr(std::string(kShipped) +
                                               " is another one here, which can only be read")));
}

TEST_F(SharedStrategies, BringAPressOnceThatIsSourceAndDestination) {
  const auto strategy = StrategiesOf(here).GetColTransf(kName);
  // The strategy refers to one press twice, which must not make the download conflict with the
  // copy it has just brought.
  strategy->SetSrcDstProfiles(kSource, kSource, {}, {}, {});
  EXPECT_EQ(StrategiesOf(here).SaveColTransf(strategy, {}, TColTransfFac::Existing::keep), 0);
  Publish();
  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  EXPECT_EQ(Print(there), Print(here));
  EXPECT_FALSE(TQor_ColTransfHasIntegrityIssues(there.Handle(), kName, true));
}

TEST_F(SharedStrategies, ReplaceAPressWhenTheHostWantsIt) {
  const auto bytes = Print(here);
  Publish();
  EXPECT_EQ(there.Profiles().ProcCopy("Sample press", kDestination, false), 0);
  // Whoever prints on the press meanwhile.
  const auto running =
      TColTransf::New(there.Library().GetSharedPtr(), TQor::ColTransfType::Classic,
                      {.product = "dorvu", .source = "crom_offs", .destination = kDestination});
  ASSERT_EQ(running->InitConvert({.inks = running->LoadSrcProc()->GetInks(), .inStep = 4, .outStep = 4}), 0);
  const auto convert = [&running] {
    std::vector<std::uint8_t> in(400), out(400);
    // The cast keeps the lowest 8 bits: at i = 40 the value 280 becomes 24. The 400 bytes are 100
    // pixels of 4 inks.
    for (std::size_t i = 0; i < in.size(); ++i) in[i] = static_cast<std::uint8_t>(i * 7);
    EXPECT_EQ(running->ConvertAligned(in.data(), out.data(), 100), 0);
    return out;
  };
  const auto before = convert();

  const auto files = ContentOf(thereTree.root);
  TQor::Cloud::TDownloadOptions options;
  // With Conflict as the default, a differing press stops the download before anything is written.
  options.defaultConflictResolution = TQor::ReferencedObjectConflictResolution::Conflict;
  EXPECT_EQ(there.Download(key, {}, options).first, DownloadResult::StrategyConflictsBlocked);
  EXPECT_TRUE(ContentOf(thereTree.root) == files);

  options.defaultConflictResolution = TQor::ReferencedObjectConflictResolution::UseCloud;
  ASSERT_EQ(there.Download(key, {}, options).first, DownloadResult::Success);
  // The running conversion keeps the press it was started with; only what is started or printed
  // afterwards uses the new one.
  EXPECT_EQ(convert(), before);
  running->EndConvert();
  EXPECT_EQ(Print(there), bytes);
  EXPECT_FALSE(TQor_ColTransfHasIntegrityIssues(there.Handle(), kName, true));
}

TEST_F(SharedStrategies, FollowChanges) {
  Publish();
  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  const auto strategy = StrategiesOf(here).GetColTransf(kName);
  strategy->SetRenderingIntent(TQor::RenderingIntent::Perceptual);
  EXPECT_EQ(StrategiesOf(here).SaveColTransf(strategy, {}, TColTransfFac::Existing::keep), 0);
  EXPECT_TRUE(here.HasLocalChanges(key));
  // The change is saved at here but not published, so the other site has nothing to fetch yet.
  EXPECT_EQ(there.DownloadChanges(key).first, DownloadResult::UpToDate);
  const auto [result, message] = here.PublishChanges(key);
  ASSERT_EQ(result, PublishChangesResult::Success) << message;
  EXPECT_FALSE(here.HasLocalChanges(key));

  ASSERT_EQ(there.DownloadChanges(key).first, DownloadResult::Success);
  EXPECT_EQ(Print(there), Print(here));
  EXPECT_FALSE(TQor_ColTransfHasIntegrityIssues(there.Handle(), kName, true));
}

TEST_F(SharedStrategies, GoWithoutInksThatJobsBring) {
  Publish();
  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  const auto rename = [&](const char* ink, const char* name) {
    // As programs do that don't ask who needs it.
    const auto inks = here.Library().GetInkDatabase();
    const auto book = inks->GetBook(kSpots);
    // Taken before the removal, because the same ink is added again under the new name.
    const InkHandle known = book->GetInk(ink);
    EXPECT_TRUE(book->RemoveInk(ink) && book->AddInk(*known, {}, name) && inks->SaveBook(kSpots));
    EXPECT_EQ(here.PublishChanges({kSpots, ColorObjectType::InkBook, cloud.north}).first,
              PublishChangesResult::Success);
  };
  const auto strategy = StrategiesOf(here).GetColTransf(kName);
  // The strategy goes on naming Brick, which the book no longer has. Brick serves only jobs that
  // bring it as a spot ink, so the strategy can still be published without it.
  rename(kSpotInks[0], "Clay");
  // Now the strategy itself needs Moss for its substrate colour. Once Moss is renamed below,
  // publishing fails and names the missing ink.
  strategy->SetOverruleSubstrateColor(kSpots, kSpotInks[1]);
  EXPECT_EQ(StrategiesOf(here).SaveColTransf(strategy, {}, TColTransfFac::Existing::keep), 0);
  const auto [result, message] = here.PublishChanges(key);
  EXPECT_EQ(result, PublishChangesResult::Success) << message;
  EXPECT_EQ(there.DownloadChanges(key).first, DownloadResult::Success);
  EXPECT_EQ(StrategiesOf(there).GetContentHash(kName), StrategiesOf(here).GetContentHash(kName));

  rename(kSpotInks[1], "Fern");
  EXPECT_EQ(here.PublishChanges(key),
            std::pair(PublishChangesResult::Error,
                      std::string("Error creating objects version info: the library lacks what Day needs: "
                                  "ink Moss of book House colours")));
}

// Others have no record of the former names.
TEST_F(SharedStrategies, NameRenamedInksAsTheirBooksDo) {
  const fs::path lock = hereTree.root / "w/coltrfrm/Day.lock";
  fs::remove(lock);
  fs::create_directory(lock);  // so that it cannot be saved
  const auto inks = here.Library().GetInkDatabase();
  // Unlike removing and adding an ink, RenameInk lets the strategy find the ink under its new
  // name.
  EXPECT_TRUE(inks->RenameInk(kSpots, kSpotInks[0], "Clay") && inks->SaveBook(kSpots));
  PublishParts();
  // Publishing has to save the strategy with the new ink name first, which the directory in place
  // of the lock file prevents.
  EXPECT_EQ(here.Publish(key).first, PublishResult::Error);
  fs::remove(lock);
  const auto [result, message] = here.Publish(key);
  ASSERT_EQ(result, PublishResult::Success) << message;
  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  // An index of 0 or more means that the strategy at there lists the ink as Clay, the name in the
  // downloaded book.
  EXPECT_GE(TQor_ColTransfAdvItemGetInkIndex(StrategiesOf(there).GetColTransf(kName), "Clay", kSpots), 0);
}

// Whoever changes a press or a book publishes that alone.
TEST_F(SharedStrategies, FollowTheObjectsThatTheyPrintWith) {
  Publish();
  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  const Site::Key press{kDestination, ColorObjectType::Profile, cloud.north},
      spots{kSpots, ColorObjectType::InkBook, cloud.north};
  const auto inks = here.Library().GetInkDatabase();
  // Hosts adapt a press and put it in the place of the one that they printed with.
  const auto adapt = [&](const char* to) {
    return here.Profiles().FindProc(to)->Copy(kDestination)->Save(kDestination, true) == 0;
  };
  // Pairs each change with the key of the object that has to be published for it. The press is
  // changed twice, from different originals, so that the second change also alters the print.
  const std::pair<Site::Key, std::function<bool()>> changes[] = {
      {press, [&] { return adapt("Sample press"); }},
      {spots,
       [&] {
         return inks->GetBook(kSpots)->ReplaceInk(kSpotInks[0], *inks->GetInks("process")[0]) &&
                inks->SaveBook(kSpots);
       }},
      {press, [&] { return adapt("crom_offs"); }}};
  const auto stateOf = [&] { return TQor::Cloud::FindRepositoryObject(there.Library(), key).downloadState; };
  for (const auto& [changed, change] : changes) {
    SCOPED_TRACE(changed.name);
    const auto before = Print(here);
    ASSERT_TRUE(change());
    EXPECT_NE(Print(here), before);
    EXPECT_EQ(here.PublishChanges(changed).first, PublishChangesResult::Success);
    // The site that made the change already prints with it. The other one is behind, although the
    // strategy itself has no new version in the repository.
    EXPECT_TRUE(here.IsUpToDate(key));
    EXPECT_FALSE(there.IsUpToDate(key));
    EXPECT_EQ(stateOf(), TQor::Cloud::DownloadState::NewerInCloud);

    // Downloading the strategy's changes also fetches the changed press or book. The message is
    // empty because nothing of the site's own was in the way.
    EXPECT_EQ(there.DownloadChanges(key), std::pair(DownloadResult::Success, std::string()));
    EXPECT_EQ(Print(there), Print(here));
    EXPECT_TRUE(there.IsUpToDate(key));
    EXPECT_EQ(stateOf(), TQor::Cloud::DownloadState::Downloaded);
    EXPECT_EQ(there.DownloadChanges(key).first, DownloadResult::UpToDate);
    EXPECT_FALSE(TQor_ColTransfHasIntegrityIssues(there.Handle(), kName, true));
    EXPECT_FALSE(there.HasLocalChanges(key));
  }
  // Who gets the strategy only now.
  const SampleCopy tree("/dev/shm");
  const Site newcomer(cloud, cloud.traveller, tree.root);
  // The strategy was published before the changes, but a newcomer gets the present press and inks
  // with it.
  EXPECT_EQ(newcomer.Download(key), std::pair(DownloadResult::Success, std::string()));
  EXPECT_EQ(Print(newcomer), Print(here));
  EXPECT_TRUE(newcomer.IsUpToDate(key));

  // Who may not read the press has it as it was when the strategy was published, and learns that.
  EXPECT_EQ(here.DownloadChanges(key).first, DownloadResult::UpToDate);
  // Publishes the strategy with the press as it is now, so that a guest who may not read the press
  // itself still gets this state.
  EXPECT_EQ(here.PublishChanges(key).first, PublishChangesResult::Success);
  const auto repository =
      cloud.As(cloud.northPeople[Cloud::Role::SuperUsers]).GetRepoAPI(cloud.north.repositoryId);
  const auto path = TQor::Cloud::ColorObjectPath(press.name, press.type);
  // Only "somebody" may read the press now, so the guest cannot.
  EXPECT_EQ((*repository.SetACL(path, {{"somebody", "allow-read"}}))().status(), 200);
  const SampleCopy guestTree("/dev/shm");
  const Site guest(cloud, cloud.traveller, guestTree.root);
  const std::string hidden =
      std::string(kDestination) + " may not be read in the repository, and may have changed since it came";
  EXPECT_EQ(guest.Download(key), std::pair(DownloadResult::Success, hidden));
  EXPECT_EQ(Print(guest), Print(here));
  // The message comes again on later downloads, since the guest still cannot see whether the press
  // has changed.
  EXPECT_EQ(guest.DownloadChanges(key), std::pair(DownloadResult::Success, hidden));
}

TEST_F(SharedStrategies, FollowAPressThatWasPublishedAnew) {
  Publish();
  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  const Site::Key press{kDestination, ColorObjectType::Profile, cloud.north};
  const auto repository =
      cloud.As(cloud.northPeople[Cloud::Role::Users]).GetRepoAPI(cloud.north.repositoryId);
  // First it is a press that came along, and then a copy.
  for (const char* const next : {"Sample press", "crom_offs", "Sample press"}) {
    SCOPED_TRACE(next);
    const auto path = TQor::Cloud::ColorObjectPath(press.name, press.type);
    // Deletes the press directly in the repository, without telling either site.
    ASSERT_EQ((*repository.DeleteNode(path))().status(), 200);
    // A press that is gone from the repository does not by itself put the strategy out of date.
    EXPECT_TRUE(there.IsUpToDate(key));
    ASSERT_EQ(here.Profiles().FindProc(next)->Copy(kDestination)->Save(kDestination, true), 0);
    // Publish, not PublishChanges: the press becomes a new object under the old name, and the
    // strategies have to follow it there.
    ASSERT_EQ(here.Publish(press).first, PublishResult::Success);
    EXPECT_FALSE(there.IsUpToDate(key));
    EXPECT_EQ(there.DownloadChanges(key), std::pair(DownloadResult::Success, std::string()));
    EXPECT_EQ(Print(there), Print(here));
    EXPECT_TRUE(there.IsUpToDate(key));
  }
}

TEST_F(SharedStrategies, TellOfAPressThatHasLeftTheRepository) {
  Publish();
  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  const Site::Key press{kDestination, ColorObjectType::Profile, cloud.north};
  ASSERT_EQ(here.Profiles().FindProc("Sample press")->Copy(kDestination)->Save(kDestination, true), 0);
  ASSERT_EQ(here.PublishChanges(press).first, PublishChangesResult::Success);
  // The removal comes after a published change, so the strategy in the repository still refers to
  // the press from before that change.
  ASSERT_EQ(here.Remove(press, {}, RemoveMode::KeepLocalCopy), TQor::Cloud::DeleteResult::Success);
  const SampleCopy tree("/dev/shm");
  const Site newcomer(cloud, cloud.traveller, tree.root);
  const std::string gone =
      std::string(kDestination) + " has left the repository, and may have changed before";
  // Both a new site and one that already has the strategy succeed with the press they can get, and
  // are told that it may not be the last one.
  EXPECT_EQ(newcomer.Download(key), std::pair(DownloadResult::Success, gone));
  EXPECT_EQ(there.DownloadChanges(key), std::pair(DownloadResult::Success, gone));
}

TEST_F(SharedStrategies, PrintAsBeforeUntilANewPressIsWhole) {
  Publish();
  const Site::Key press{kDestination, ColorObjectType::Profile, cloud.north};
  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  const char* next = "Sample press";
  std::vector<std::uint8_t> before, now = Print(here);
  // Publishes a changed press, alternating between two originals so that each change alters the
  // print. The exchange makes before the print with the former press and now the one with the new
  // press.
  const auto adapt = [&] {
    EXPECT_EQ(here.Profiles().FindProc(next)->Copy(kDestination)->Save(kDestination, true), 0);
    next = std::string_view(next) == "crom_offs" ? "Sample press" : "crom_offs";
    EXPECT_EQ(here.PublishChanges(press).first, PublishChangesResult::Success);
    before = std::exchange(now, Print(here));
  };
  // Gives the first attempt something to fetch.
  adapt();
  std::pair<DownloadResult, std::string> updated;
  TryWithEveryAccident([&](const auto& progress) { updated = there.DownloadChanges(key, progress); },
                       [&](const std::string& accident) {
                         // Compared by printing, not by result: there prints either as here does
                         // now or exactly as before, never something in between, and the result
                         // must say which.
                         const bool isDone = Print(there) == Print(here);
                         EXPECT_TRUE(isDone || Print(there) == before) << accident;
                         EXPECT_EQ(updated.first == DownloadResult::Success, isDone)
                             << accident << updated.second;
                         EXPECT_TRUE(updated.first != DownloadResult::LinkedObjectsNotUpdated ||
                                     updated.second.starts_with(kDestination))
                             << updated.second;
                         // After a success a new change is needed for the next accident. After a
                         // failure the old one is still waiting to be fetched.
                         if (isDone) adapt();
                       });

  // Who has changed his own copy keeps it, and learns that.
  there.SetEditRights(press);
  const auto own = there.Profiles().FindProc(kDestination);
  own->SetScreen("round");
  EXPECT_EQ(own->Save(kDestination, true), 0);
  // An edited copy is kept by default, and the strategy stays out of date.
  EXPECT_EQ(there.DownloadChanges(key),
            std::pair(DownloadResult::Success, std::string(kDestination) + " was changed here"));
  EXPECT_EQ(there.Profiles().FindProc(kDestination)->GetHeader().screen, "round");
  EXPECT_FALSE(there.IsUpToDate(key));
}

TEST_F(SharedStrategies, TellWhatCannotComeAlong) {
  PublishParts();
  auto& strategies = StrategiesOf(here);
  // Changes a private copy and saves it over the stored strategy, so the object that the library
  // holds is not altered halfway.
  const auto save = [&](const auto& change) {
    const auto strategy = strategies.GetColTransf(kName, TColTransfFac::Share::copy);
    change(*strategy);
    EXPECT_EQ(strategies.SaveColTransf(strategy, kName, TColTransfFac::Existing::replace), 0);
  };
  save([](TColTransf& strategy) { strategy.SetProcLinkRefinementFile("House refinement"); });
  const auto [refused, reason] = here.Publish(key);
  EXPECT_EQ(refused, PublishResult::UnsupportedReferencedObjects);
  EXPECT_THAT(reason, testing::HasSubstr("House refinement"));

  const auto saveLamp = [](const Site& site, double blue) {
    // Only the first value varies, so saving with another number makes a different light under the
    // same name.
    const std::vector<double> power{blue, 80, 100, 120};
    EXPECT_EQ(TQor_IllumSave(site.Handle(), "House lamp", 380, 730, power.data(), power.size(), 0), 0);
  };
  save([&](TColTransf& strategy) {
    // The refinement must go first, since it alone made the publication above fail.
    strategy.SetProcLinkRefinementFile("");
    EXPECT_EQ(strategy.SetProcessGCRByName("GCR medium"), 0) << "which every library has";
    strategy.SetBlackGeneration(TQor::BlackGeneration::SamePure);  // files tell it as a flag of the set, too
    saveLamp(here, 60);
    strategy.SetSrcDstProfiles(kSource, kSource, {}, {}, {});  // its spectra are known under any light
    EXPECT_EQ(strategy.SetIlluminantName("House lamp"), 0);
  });
  EXPECT_EQ(here.Publish(key).first, PublishResult::Success);
  // The light does not travel with the strategy. The download succeeds and tells which light the
  // library lacks.
  const auto [result, message] = there.Download(key);
  EXPECT_EQ(result, DownloadResult::Success);
  EXPECT_THAT(message, testing::HasSubstr("lacks the light House lamp"));
  // Others have a device link of their own, which is made for the light.
  constexpr const char* kTwin = "Twin press";
  EXPECT_EQ(here.Profiles().ProcCopy(kSource, kTwin, false), 0);
  EXPECT_EQ(here.Publish({kTwin, ColorObjectType::Profile, cloud.north}).first, PublishResult::Success);
  const auto digital = TColTransf::New(here.Library().GetSharedPtr(), TQor::ColTransfType::Digital,
                                       {.product = "coltrfrmpl", .source = kSource, .destination = kTwin});
  EXPECT_EQ(digital->SetIlluminantName("House lamp"), 0);
  EXPECT_EQ(strategies.SaveColTransf(digital, "Digital", TColTransfFac::Existing::keep), 0);
  const Site::Key withLink{"Digital", key.type, key.accountInfo};
  EXPECT_EQ(here.Publish(withLink).first, PublishResult::Success);
  // This strategy has to make its own link under the light, so without it the download fails
  // instead of ending with a message.
  EXPECT_THAT(there.Download(withLink), testing::Pair(DownloadResult::LocalStoreFailed,
                                                      testing::HasSubstr("needs the light \"House lamp\"")));

  // The lamps of both sites, as they change.
  const auto other = testing::HasSubstr("The library has its own light House lamp, which is not the same.");
  // The same light at both sites leaves nothing to tell, while different values under the same
  // name do. Once here has the values of there and publishes the strategy again, the message
  // disappears.
  saveLamp(there, 60);
  EXPECT_THAT(there.DownloadChanges(key).second, testing::Not(testing::HasSubstr("House lamp")));
  saveLamp(there, 30);
  EXPECT_THAT(there.DownloadChanges(key), testing::Pair(DownloadResult::Success, other));
  saveLamp(here, 30);
  EXPECT_EQ(here.PublishChanges(key).first, PublishChangesResult::Success);
  EXPECT_EQ(there.DownloadChanges(key), std::pair(DownloadResult::Success, std::string()));
}

// The book of the press is nobody else's.
TEST_F(SharedStrategies, TellInksThatTheSiteHasMadeUnderTheNamesOfAPress) {
  Publish();
  // Gives a site a book Cellar with one neutral ink Slate. The lightness is the only difference
  // between the two sites.
  const auto putInk = [](const Site& site, double lightness) {
    const double lab[] = {lightness, 0, 0};
    EXPECT_EQ(TIDB_CreateInkBook(site.Handle(), "Cellar"), 0);
    EXPECT_EQ(TIDB_AddInk(site.Handle(), "Cellar", -1, 0, 0, TIDB_GetColorInk(site.Handle(), "lab", lab),
                          "Slate", true),
              0);
    EXPECT_EQ(TIDB_SaveBook(site.Handle(), "Cellar"), 0);
  };
  putInk(here, 30);
  const auto press = TQor_ProcNew(here.Handle(), {TIDB_GetInk(here.Handle(), "Cellar", "Slate")}, -1, "",
                                  nullptr, 0, nullptr, true);
  ASSERT_EQ(TQor_ProcSave(press, kDestination, true), 0);
  EXPECT_EQ(here.PublishChanges({kDestination, ColorObjectType::Profile, cloud.north}).first,
            PublishChangesResult::Success);
  // The book Cellar is missing at there, and still the press comes with its ink and without a
  // message.
  EXPECT_EQ(there.Download(key), std::pair(DownloadResult::Success, std::string()));
  // Nothing changes in the repository. The site creates its own Slate with lightness 60 instead of
  // 30, and the next call has to say that the press prints with that ink.
  putInk(there, 60);
  EXPECT_THAT(there.DownloadChanges(key),
              testing::Pair(DownloadResult::Success,
                            testing::HasSubstr(std::string(kDestination) +
                                               " prints with the library's own ink Slate of book Cellar")));
}

TEST_F(SharedStrategies, BringAgainWhatTheSiteHasRemoved) {
  Publish();
  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  // Removes the press although the strategy still uses it. The strategy then counts as out of
  // date, and fetching its changes brings the press back.
  EXPECT_EQ(there.Profiles().RemoveProc(kSource, TProcFac::InUse::removeToo), 0);
  EXPECT_FALSE(there.IsUpToDate(key));
  EXPECT_EQ(there.DownloadChanges(key), std::pair(DownloadResult::Success, std::string()));
  EXPECT_EQ(Print(there), Print(here));
}

TEST_F(SharedStrategies, AreNotEditedByFollowingTheirPress) {
  Publish();
  const Site::Key press{kDestination, ColorObjectType::Profile, cloud.north};
  // Downloaded by itself first, so that the press can be updated on its own later, independently
  // of the strategy.
  ASSERT_EQ(there.Download(press).first, DownloadResult::Success);
  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  there.SetEditRights(key);
  const auto correct = [&](const char* screen) {
    const auto process = here.Profiles().FindProc(kDestination);
    process->SetScreen(screen);
    EXPECT_EQ(process->Save(kDestination, true), 0);
    EXPECT_EQ(here.PublishChanges(press).first, PublishChangesResult::Success);
  };
  correct("round");
  EXPECT_EQ(there.DownloadChanges(press).first, DownloadResult::Success);
  // Following the press does not count as an edit of the strategy, although the strategy was made
  // for the former version and the integrity check says so.
  EXPECT_FALSE(there.HasLocalChanges(key));
  EXPECT_TRUE(TQor_ColTransfHasIntegrityIssues(there.Handle(), kName, true));

  correct("square");
  EXPECT_EQ(here.PublishChanges(key).first, PublishChangesResult::Success);
  TQor::Cloud::TDownloadOptions undecided;
  // Conflict would stop the download if the site had a press of its own here. Its copy is only an
  // older version of the shared one, so there is nothing to decide.
  undecided.defaultConflictResolution = TQor::ReferencedObjectConflictResolution::Conflict;
  const auto [result, message] = there.DownloadChanges(key, {}, undecided);
  EXPECT_EQ(result, DownloadResult::Success) << message;
  // The strategy's download has brought the press up to date as well.
  EXPECT_EQ(there.DownloadChanges(press).first, DownloadResult::UpToDate);
  EXPECT_FALSE(there.HasLocalChanges(key));
  EXPECT_FALSE(TQor_ColTransfHasIntegrityIssues(there.Handle(), kName, true));
}

TEST_F(SharedStrategies, BringCorrectionsAlsoToWhatTheSiteHasMade) {
  // Two shared strategies that use the same presses and inks.
  const char* const kNames[] = {kName, "Night"};
  const auto inks = here.Library().GetInkDatabase();
  const auto correct = [&](std::size_t ink, const char* screen) {
    const auto press = here.Profiles().FindProc(kSource);
    press->SetScreen(screen);
    EXPECT_EQ(press->Save(kSource, true), 0);
    EXPECT_TRUE(inks->GetBook(kSpots)->ReplaceInk(kSpotInks[0], *inks->GetInks("process")[ink]));
    EXPECT_TRUE(inks->SaveBook(kSpots));
    EXPECT_EQ(here.PublishChanges({kSource, ColorObjectType::Profile, cloud.north}).first,
              PublishChangesResult::Success);
    EXPECT_EQ(here.PublishChanges({kSpots, ColorObjectType::InkBook, cloud.north}).first,
              PublishChangesResult::Success);
    for (const char* name : kNames) {
      const auto [result, message] = here.PublishChanges({name, key.type, key.accountInfo});
      EXPECT_EQ(result, PublishChangesResult::Success) << message;
    }
  };
  EXPECT_EQ(StrategiesOf(here).SaveColTransf(StrategiesOf(here).GetColTransf(kName), kNames[1],
                                             TColTransfFac::Existing::keep),
            0);
  Publish();
  EXPECT_EQ(here.Publish({kNames[1], key.type, key.accountInfo}).first, PublishResult::Success);
  for (const char* name : kNames)
    EXPECT_EQ(there.Download({name, key.type, key.accountInfo}).first, DownloadResult::Success);

  using Answer = std::pair<DownloadResult, std::string>;
  correct(0, "round");
  // The first download already updates the parts that both strategies use. The second must still
  // succeed, and neither message mentions the other strategy, since both come from the repository.
  for (const char* name : kNames) {
    EXPECT_EQ(there.DownloadChanges({name, key.type, key.accountInfo}), Answer(DownloadResult::Success, ""));
    EXPECT_EQ(Print(there), Print(here));
    EXPECT_EQ(there.Profiles().FindProc(kSource)->GetHeader().screen, "round");
  }
  EXPECT_FALSE(TQor_ColTransfHasIntegrityIssues(there.Handle(), kName, true));

  const auto own = TColTransf::New(there.Library().GetSharedPtr(), TQor::ColTransfType::Classic,
                                   {.product = "dorvu", .source = kSource, .destination = "crom_offs"});
  EXPECT_EQ(StrategiesOf(there).SaveColTransf(own, "Own", TColTransfFac::Existing::keep), 0);
  correct(1, "square");
  // "Own" was made at this site and uses the same source press, so the host is told that its print
  // changes too.
  EXPECT_EQ(there.DownloadChanges(key),
            Answer(DownloadResult::Success, std::string(kSource) + " has changed, also for Own"));
  EXPECT_EQ(there.Profiles().FindProc(kSource)->GetHeader().screen, "square");
}

TEST_F(SharedStrategies, BringPressesAndInksThatCanBeSharedThemselves) {
  const Site::Key press{kSource, ColorObjectType::Profile, cloud.north},
      spots{kSpots, ColorObjectType::InkBook, cloud.north};
  const auto inks = here.Library().GetInkDatabase(), copies = there.Library().GetInkDatabase();
  Publish();
  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  const auto bytes = Print(there);
  // The press and the inks are already present as parts of the strategy. Downloading them by
  // themselves turns them into shared objects instead of ending with LocalObjectExists.
  for (const Site::Key& part : {press, spots}) {
    const auto [result, message] = there.Download(part);
    EXPECT_EQ(result, DownloadResult::Success) << message;
    EXPECT_TRUE(there.IsUpToDate(part));
  }
  // The strategy had brought two inks of the book; now the rest is there as well, without any
  // effect on the print.
  EXPECT_EQ(copies->GetInks(kSpots).size(), inks->GetInks(kSpots).size());
  EXPECT_EQ(Print(there), bytes);

  // An ink that the strategy still needs.
  EXPECT_EQ(there.Remove(spots, {}, RemoveMode::KeepLocalCopy), TQor::Cloud::DeleteResult::Success);
  MakeFormerCopy(*copies->GetJsonBookFactory(), kSpots);
  EXPECT_EQ(here.PublishChanges(spots).first, PublishChangesResult::CloudObjectNotFound);
  EXPECT_TRUE(inks->RemoveInk(kSpots, kSpotInks[0]) && inks->SaveBook(kSpots));
  EXPECT_EQ(here.Publish(spots).first, PublishResult::Success);
  // The book now in the repository lacks Brick, which the strategy at there still uses. Taking it
  // over would break that strategy, so the download is refused with a hint and the print stays as
  // it was.
  EXPECT_THAT(there.Download(spots),
              testing::Pair(DownloadResult::LocalObjectExists,
                            testing::HasSubstr(std::string("remove it from ") + kSpots)));
  EXPECT_EQ(Print(there), bytes);
}

TEST_F(SharedStrategies, ArePublishedWholeOrNotAtAll) {
  PublishParts();
  PublishResult published{};
  TryWithEveryAccident(
      [&](const auto& progress) { published = here.Publish(key, progress).first; },
      [&](const std::string& accident) {
        auto& strategies = StrategiesOf(here);
        // Tells whether here regards the strategy as published. The download at there must agree:
        // Success with a record, NotFound without.
        const auto local = GetCloudState(*strategies.GetLibrary(), kName).GetRecordOfCopy();
        EXPECT_EQ(there.Download(key).first, local ? DownloadResult::Success : DownloadResult::NotFound)
            << accident;
        EXPECT_EQ(StrategiesOf(there).DeleteColTransf(kName), local ? 0 : -1) << accident;
        if (!local) {
          EXPECT_EQ(here.Publish(key).first, PublishResult::Success) << accident;
        }
        EXPECT_EQ(here.Remove(key, {}, RemoveMode::KeepLocalCopy), TQor::Cloud::DeleteResult::Success);
        // No record may remain, or the next attempt would not start from an unpublished strategy.
        EXPECT_FALSE(FindRecord(strategies.GetLibrary(), kName));
      });
  EXPECT_EQ(published, PublishResult::Success);
}

TEST_F(SharedStrategies, AreFetchedWithEverythingOrNotAtAll) {
  Publish();
  DownloadResult fetched{};
  TryWithEveryAccident(
      [&](const auto& progress) { fetched = there.Download(key, progress).first; },
      [&](const std::string& accident) {
        // The strategy and its source press have to be present exactly when the download reports
        // success; a press left over from a failed attempt would show here.
        EXPECT_EQ(StrategiesOf(there).Exists(kName), fetched == DownloadResult::Success) << accident;
        EXPECT_EQ(there.Profiles().FindProc(kSource) != nullptr, fetched == DownloadResult::Success)
            << accident;
        if (fetched != DownloadResult::Success) return;
        // Deletes the strategy and then both presses, so that the next attempt has to bring them
        // again. The ink book stays at the site.
        EXPECT_EQ(StrategiesOf(there).DeleteColTransf(kName), 0);
        for (const char* name : {kSource, kDestination})
          EXPECT_EQ(there.Profiles().RemoveProc(name, TProcFac::InUse::removeToo), 0);
      });
  EXPECT_EQ(fetched, DownloadResult::Success);
}
