/*
 * Checks that a printing profile published at one site arrives at another with the same content
 * hash and colours, and that refusals, accidents, killed programs and simultaneous edits leave
 * both libraries usable. The sites here and there come from the TwoSites fixture and share one
 * cloud; a profile starts at here only. The usual path is Publish at here, Download at there, then
 * an edit with Save, PublishChanges at here and DownloadChanges at there. Outcomes are judged by
 * result codes, hashes, computed Lab values or the whole content of a library folder taken before
 * and after.
 */
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <nlohmann/json.hpp>
#include <thread>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_state.h"
#include "cloud/download_data.h"
#include "cloud/tcloudapi.h"
#include "exchange/site.h"
#include "process/tprocfac.h"
#include "strategy/tcoltransf.h"
#include "strategy/tcoltransf_fac.h"
#include "support/charts.h"
#include "support/cloud_accident.h"
#include "support/library_tree.h"
#include "tqor/cloud_operations.h"
#include "tqor/inkdatabase.h"
#include "tqor/process.h"

using Cloud::Role;
using TQor::Cloud::DeleteResult;
using TQor::Cloud::DownloadResult;
using TQor::Cloud::PublishChangesResult;
using TQor::Cloud::PublishResult;
using TQor::Cloud::RemoveMode;

namespace {

// A missing profile gives the text "none", so comparing it with the hash of an existing profile
// fails the expectation instead of dereferencing null.
std::string HashOf(const Site& site, const char* name) {
  bool failed = false;
  const auto profile = site.Profiles().FindProc(name);
  return profile ? profile->GetContentHash(failed) : "none";
}

// Computes 64 fixed patches through the profile, so two profiles can be compared by what they
// print. The tone value of an ink is i * (ink + 3) modulo 11, divided by 10, which stays within
// 0.0 and 1.0: patch 5 of ink 2 gives 25 % 11 = 3, hence 0.3. The factor differs from ink to ink,
// so the inks don't run in step.
std::vector<double> ColoursOf(TProc& profile) {
  std::vector<double> device, lab;
  for (int i = 0; i < 64; ++i)
    for (int ink = 0; ink < profile.GetNrInks(); ++ink) device.push_back((i * (ink + 3) % 11) / 10.0);
  // Three Lab values for each of the 64 patches, 192 in all.
  lab.resize(64 * 3);
  EXPECT_EQ(profile.ToLab(device, lab, {}), 0);
  return lab;
}

// Gives here a copy of the sample press under kName while there has nothing of that name, which is
// why a first Download at there can succeed.
class SharedProfiles : public TwoSites {
 protected:
  SharedProfiles() { EXPECT_EQ(here.Profiles().ProcCopy("Sample press", kName, false), 0); }

  static constexpr const char* kName = "Press of the house";
  // Built after the base class, so cloud already exists. One key serves both sites, since it holds
  // just the name, the type and the account of the repository.
  const Site::Key key{kName, TQor::Cloud::ColorObjectType::Profile, cloud.north};
};

}  // namespace

// Publishing and downloading must not alter the profile. The pointer original is taken before
// Publish and used again afterwards, so an object that a caller already holds has to go on
// computing the same colours.
TEST_F(SharedProfiles, PrintTheSameAtEverySite) {
  const auto original = here.Profiles().FindProc(kName);
  const auto colours = ColoursOf(*original);
  const std::string hash = HashOf(here, kName);
  const auto [result, message] = here.Publish(key);
  ASSERT_EQ(result, PublishResult::Success) << message;
  EXPECT_EQ(here.Publish(key).first, PublishResult::AlreadyCloudObject);
  EXPECT_EQ(ColoursOf(*original), colours);

  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  EXPECT_EQ(there.Download(key).first, DownloadResult::LocalObjectExists);
  // The second round repeats all checks after Open, so the link to the repository and the content
  // must outlast the state that the publication or download left in memory.
  for (const bool isReopened : {false, true})
    for (Site* const site : {&here, &there}) {
      if (isReopened) site->Open();
      const auto profile = site->Profiles().FindProc(kName);
      ASSERT_TRUE(profile);
      // Holds for the publisher too: its own profile moves to this folder on publication. After
      // Remove with KeepLocalCopy the folder is "cmn" again, as ArePublishedWholeOrNotAtAll
      // checks.
      EXPECT_EQ(profile->GetDefaultSubFolder(), "cloudproc");
      EXPECT_EQ(HashOf(*site, kName), hash);
      EXPECT_EQ(ColoursOf(*profile), colours);
      EXPECT_FALSE(site->HasLocalChanges(key));
      EXPECT_TRUE(site->IsUpToDate(key));
    }
}

TEST_F(SharedProfiles, AreRefusedWithNothingChanged) {
  using enum PublishResult;
  // Taken once and compared at the very end, so it covers every refusal in between.
  const auto before = ContentOf(hereTree.root);
  // An unknown name, a key without an account and a profile whose local side cannot be updated
  // have to be told apart by their results.
  struct {
    Site::Key key;
    PublishResult result;
  } cases[] = {{{"none", key.type, key.accountInfo}, LocalObjectNotFound},
               {{kName, key.type, {}}, RepositoryFailed},
               {{"ISOCoated_v2_eci.icc", key.type, key.accountInfo}, LocalUpdateFailed}};
  for (const auto& [asked, result] : cases) EXPECT_EQ(here.Publish(asked).first, result) << asked.name;
  // The profile exists here but was not published yet, so there is no shared object whose changes
  // could be sent or fetched.
  EXPECT_EQ(here.PublishChanges(key).first, PublishChangesResult::NotCloudObject);
  EXPECT_EQ(here.DownloadChanges(key).first, DownloadResult::NotCloudObject);

  // Another press of that name.
  ASSERT_EQ(there.Profiles().ProcCopy("crom_offs", kName, false), 0);
  // From now on the name is taken in the repository by an unrelated press. So here can neither
  // publish over it nor download over its own profile, and both refusals must leave its files
  // alone.
  ASSERT_EQ(there.Publish(key).first, Success);
  EXPECT_EQ(here.Publish(key).first, CloudObjectExists);
  EXPECT_EQ(here.Download(key).first, DownloadResult::LocalObjectExists);
  EXPECT_TRUE(ContentOf(hereTree.root) == before);
}

// The first function is the operation to be disturbed, the second checks the outcome and then
// brings both sites back to where they began, so that the next accident meets the same conditions.
TEST_F(SharedProfiles, ArePublishedWholeOrNotAtAll) {
  PublishResult result{};
  TryWithEveryAccident([&](const auto& progress) { result = here.Publish(key, progress).first; },
                       [&](const std::string& accident) {
                         const auto profile = here.Profiles().FindProc(kName);
                         ASSERT_TRUE(profile);
                         // A download by the other site shows whether the repository has the
                         // profile. That must agree with what here believes of its own copy, or
                         // one side would count as published without the other.
                         const auto download = there.Download(key).first;
                         EXPECT_EQ(download == DownloadResult::Success, profile->IsCloudCache()) << accident;
                         // Returns 0 when the download has left a profile and -1 when there is
                         // none. It also clears the name at there for the next round.
                         EXPECT_EQ(there.Profiles().RemoveProc(kName),
                                   download == DownloadResult::Success ? 0 : -1);
                         // A failed attempt must leave nothing behind that blocks a plain second
                         // one.
                         if (!profile->IsCloudCache()) {
                           EXPECT_EQ(here.Publish(key).first, PublishResult::Success) << accident;
                         }
                         // Either the attempt or its repetition has succeeded by now, so the cloud
                         // info exists and can be dereferenced.
                         const std::string node = here.Profiles().FindProc(kName)->GetCloudInfo()->nodeId;
                         // Takes the profile out of the repository but keeps it at here, which
                         // makes it an unpublished profile again for the next accident.
                         EXPECT_EQ(here.Remove(key, node, RemoveMode::KeepLocalCopy), DeleteResult::Success);
                         EXPECT_FALSE(here.Profiles().FindProc(kName)->IsCloudCache());
                         EXPECT_EQ(here.Profiles().FindProc(kName)->GetDefaultSubFolder(), "cmn");
                       });
  EXPECT_EQ(result, PublishResult::Success);
}

TEST_F(SharedProfiles, AreFinishedByTheNextProgram) {
  // As after a program that was killed when all but the library's part was done.
  ASSERT_EQ(here.Publish(key).first, PublishResult::Success);
  // Read before Move cuts the link, because both the restored state and the final comparison need
  // the former node.
  const auto record = here.Profiles().FindProc(kName)->GetCloudInfo();
  ASSERT_TRUE(here.Profiles().FindProc(kName)->Move(nullptr));
  // Without a note that the publication was begun here, the object in the repository counts as
  // somebody else's.
  EXPECT_EQ(here.Publish(key).first, PublishResult::CloudObjectExists);

  auto& states = here.Library().GetCloudStates();
  // Puts back the note of a started publication. Publish then recognises the node as its own and
  // only finishes the local part; the unchanged nodeId below shows that no second object was made.
  ASSERT_TRUE(states.Get(kName, 0, TQor::CloudMetaDataObjectKind::Process).SetStarted(record));
  const auto [result, message] = here.Publish(key);
  ASSERT_EQ(result, PublishResult::Success) << message;
  EXPECT_EQ(here.Profiles().FindProc(kName)->GetCloudInfo()->nodeId, record->nodeId);
  EXPECT_TRUE(here.IsUpToDate(key));
}

TEST_F(SharedProfiles, GoOnWithTheChangesOfAKilledProgram) {
  const auto edit = [&](const Site& site, const char* screen) {
    const auto profile = site.Profiles().FindProc(kName);
    profile->SetScreen(screen);
    EXPECT_EQ(profile->Save(kName, true), 0);
  };
  // Just before or after the repository has taken them.
  const auto publishAndDie = [&](bool done) {
    // The child has its own copy of the memory but works on the same library files and repository.
    // The parent therefore learns of the child's work only from what is stored there.
    const pid_t program = fork();
    if (program == 0) {
      // The script is called for each exchange with the repository, and returning nullopt lets the
      // exchange pass. With done set, the kill comes after the repository has taken the changes,
      // otherwise just before.
      const Cloud::Testing::ScriptGuard script(
          [done](const Cloud::Testing::Exchange& exchange) -> std::optional<Cloud::Testing::Refusal> {
            // SIGKILL cannot be caught, so no destructor or other cleanup of the child runs.
            if (exchange.operation == "Bulk" && exchange.done == done) raise(SIGKILL);
            return std::nullopt;
          });
      here.PublishChanges(key);
      // Reached only if no matching Bulk request came. _exit leaves without running the exit
      // handlers inherited from the test program, and the normal exit then fails the WIFSIGNALED
      // check below.
      _exit(1);
    }
    int status = 0;
    waitpid(program, &status, 0);
    EXPECT_TRUE(WIFSIGNALED(status));
  };
  ASSERT_EQ(here.Publish(key).first, PublishResult::Success);
  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  edit(here, "first");
  publishAndDie(true);
  edit(here, "second");
  // The repository holds "first", but here was killed before it could finish. It must recognise
  // that version as its own and put "second" on top of it, instead of reporting NotUpToDate.
  EXPECT_EQ(here.PublishChanges(key).first, PublishChangesResult::Success);
  ASSERT_EQ(there.DownloadChanges(key).first, DownloadResult::Success);
  EXPECT_EQ(there.Profiles().FindProc(kName)->GetHeader().screen, "second");

  // A colleague's changes of the very same second are no own ones.
  there.SetEditRights(key);
  edit(here, "third");
  edit(there, "theirs");
  // This time "third" never reaches the repository. The version that there publishes next must not
  // be mistaken for it, so here has to be told that it is not up to date.
  publishAndDie(false);
  EXPECT_EQ(there.PublishChanges(key).first, PublishChangesResult::Success);
  EXPECT_EQ(here.PublishChanges(key).first, PublishChangesResult::NotUpToDate);
}

TEST_F(SharedProfiles, KeepWhatIsEditedWhileTheyAreSent) {
  const auto edit = [&](const char* screen) {
    const auto profile = here.Profiles().FindProc(kName);
    profile->SetScreen(screen);
    EXPECT_EQ(profile->Save(kName, true), 0);
  };
  // Runs a publication and saves an edit just before its first upload request is taken. The
  // counter rises only for uploads that are not done, so further uploads of the same publication
  // cause no second edit. The script stays in force until this function returns.
  const auto publishWhileEdited = [&](const char* screen, const auto& publish) {
    int requests = 0;
    const Cloud::Testing::ScriptGuard script(
        [&](const Cloud::Testing::Exchange& exchange) -> std::optional<Cloud::Testing::Refusal> {
          if (exchange.operation == "Upload" && !exchange.done && requests++ == 0) edit(screen);
          return std::nullopt;
        });
    publish();
  };
  // The edit comes too late to be sent and must stay visible as a local change. The first call
  // thus sends the profile without a screen edit while "first" is saved, and the second sends
  // "first" while "second" is saved, which is why there receives "first".
  publishWhileEdited("first", [&] { EXPECT_EQ(here.Publish(key).first, PublishResult::Success); });
  EXPECT_TRUE(here.HasLocalChanges(key));
  publishWhileEdited("second",
                     [&] { EXPECT_EQ(here.PublishChanges(key).first, PublishChangesResult::Success); });
  EXPECT_TRUE(here.HasLocalChanges(key));
  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  EXPECT_EQ(there.Profiles().FindProc(kName)->GetHeader().screen, "first");

  EXPECT_EQ(here.PublishChanges(key).first, PublishChangesResult::Success);
  here.Open();
  EXPECT_FALSE(here.HasLocalChanges(key));
  // An object held since before the update keeps the old content; only a new FindProc gives the
  // new one.
  const auto held = there.Profiles().FindProc(kName);
  ASSERT_EQ(there.DownloadChanges(key).first, DownloadResult::Success);
  EXPECT_EQ(held->GetHeader().screen, "first");
  EXPECT_EQ(there.Profiles().FindProc(kName)->GetHeader().screen, "second");
  EXPECT_EQ(HashOf(there, kName), HashOf(here, kName));
  EXPECT_EQ(there.DownloadChanges(key).first, DownloadResult::UpToDate);
}

TEST_F(SharedProfiles, HaveLocalChangesOnceTheirNewPropertiesAreWritten) {
  ASSERT_EQ(here.Publish(key).first, PublishResult::Success);
  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  // A link reference is written by Flush without making the profile count as changed, unlike the
  // ink type set below.
  here.Profiles().AddLinkReference(kName);
  EXPECT_EQ(here.Profiles().Flush(), 0);
  EXPECT_FALSE(here.HasLocalChanges(key));
  // Both sites make the same correction, but only here may edit the shared profile. At there Flush
  // has to fail with -1, and the refused correction must not appear as a local change.
  for (const Site* const site : {&here, &there}) site->Profiles().FindProc(kName)->SetInkType("corrected");
  EXPECT_EQ(here.Profiles().Flush(), 0);
  EXPECT_TRUE(here.HasLocalChanges(key));
  EXPECT_EQ(there.Profiles().Flush(), -1) << "without the right to edit it";
  EXPECT_FALSE(there.HasLocalChanges(key));
  EXPECT_EQ(here.PublishChanges(key).first, PublishChangesResult::Success);
  EXPECT_EQ(there.DownloadChanges(key).first, DownloadResult::Success);
  EXPECT_EQ(HashOf(there, kName), HashOf(here, kName));
}

TEST_F(SharedProfiles, ChangeNothingWhenADownloadFails) {
  ASSERT_EQ(here.Publish(key).first, PublishResult::Success);
  auto before = ContentOf(thereTree.root);
  DownloadResult result{};
  TryWithEveryAccident([&](const auto& progress) { result = there.Download(key, progress).first; },
                       [&](const std::string& accident) {
                         if (result == DownloadResult::Success) {
                           EXPECT_EQ(HashOf(there, kName), HashOf(here, kName)) << accident;
                           // Without the removal the next attempt would end with LocalObjectExists
                           // instead of meeting its accident.
                           EXPECT_EQ(there.Profiles().RemoveProc(kName), 0);
                           // Taken anew because the folder after a download and a removal need not
                           // equal the one before the first download.
                           before = ContentOf(thereTree.root);
                         } else {
                           EXPECT_TRUE(ContentOf(thereTree.root) == before) << accident;
                         }
                       });
  EXPECT_EQ(result, DownloadResult::Success);
}

TEST_F(SharedProfiles, AreRefusedWhenTheyAreDamaged) {
  ASSERT_EQ(here.Publish(key).first, PublishResult::Success);
  // Talks to the repository directly, so it can store contents that Site::Publish would not
  // produce.
  const TQor::TCloudAPI client(here.Library());
  const std::string whole = client.DownloadColorObject(key, {}, {}).data->contentStreams.at("content");
  const auto before = ContentOf(thereTree.root);
  using Properties = std::vector<Cloud::Property>;
  const struct {
    const char* name;
    Properties properties;
    std::map<std::string, std::string> streams;
    DownloadResult result;
  } cases[] = {
      {"without content", {}, {{"other", whole}}, DownloadResult::ContentStreamMissing},
      {"empty", {}, {{"content", ""}}, DownloadResult::LocalStoreFailed},
      {"cut", {}, {{"content", whole.substr(0, whole.size() / 2)}}, DownloadResult::LocalStoreFailed},
      {"other bytes", {}, {{"content", std::string(1000, '7')}}, DownloadResult::LocalStoreFailed},
      {"later", {{"versionNumber", 26201}}, {{"content", whole}}, DownloadResult::NewerFormat},
      {"other name", {{"caseSensitiveName", "../x"}}, {{"content", whole}}, DownloadResult::LocalStoreFailed},
      {"no text", {{"caseSensitiveName", 5}}, {{"content", whole}}, DownloadResult::LocalStoreFailed}};
  for (const auto& [name, properties, streams, result] : cases) {
    // The name comes first and the properties of the case are appended. In the cases "other name"
    // and "no text" the property therefore occurs twice, the second time with a value that does
    // not fit the key.
    TQor::Cloud::TObjectContent content{.properties = {{"caseSensitiveName", name}}};
    for (const auto& [stream, bytes] : streams)
      content.streams[stream] = std::make_shared<const std::string>(bytes);
    content.properties.insert(content.properties.end(), properties.begin(), properties.end());
    // Each case has its own name in the repository, so the cases don't stand in each other's way.
    const Site::Key damaged{name, key.type, key.accountInfo};
    ASSERT_EQ(client.PublishColorObjectDataWithContentStreams(damaged, content, {}).result,
              PublishResult::Success);
    EXPECT_EQ(there.Download(damaged).first, result) << name;
  }
  EXPECT_TRUE(ContentOf(thereTree.root) == before);

  // A name is a name, whatever it looks like.
  ASSERT_EQ(here.Profiles().ProcCopy("Sample press", "../x", false), 0);
  // The name that was refused as a property of a differently named object is accepted where the
  // key itself bears it.
  const Site::Key outside{"../x", key.type, key.accountInfo};
  ASSERT_EQ(here.Publish(outside).first, PublishResult::Success);
  EXPECT_EQ(there.Download(outside).first, DownloadResult::Success);
  EXPECT_EQ(HashOf(there, "../x"), HashOf(here, "../x"));
}

TEST_F(SharedProfiles, ArePublishedAsAnotherProgramHasSavedThem) {
  ASSERT_EQ(here.Publish(key).first, PublishResult::Success);
  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  // A second program on the library folder of here, not a third library.
  const Site beside(cloud, cloud.northPeople[Role::SuperUsers], hereTree.root);
  const std::pair<const Site*, const char*> edits[] = {{&here, "first"}, {&beside, "second"}};
  for (const auto& [program, screen] : edits) {
    program->SetEditRights(key);
    const auto profile = program->Profiles().FindProc(kName);
    profile->SetScreen(screen);
    ASSERT_EQ(profile->Save(kName, true), 0);
  }
  // The last Save in the shared folder was "second", by the other program. So here must send what
  // the library now holds, not the "first" it saved itself, and afterwards neither program has
  // anything left to publish.
  EXPECT_EQ(here.PublishChanges(key).first, PublishChangesResult::Success);
  EXPECT_FALSE(beside.HasLocalChanges(key));
  ASSERT_EQ(there.DownloadChanges(key).first, DownloadResult::Success);
  EXPECT_EQ(there.Profiles().FindProc(kName)->GetHeader().screen, "second");
}

TEST_F(SharedProfiles, AreReplacedByPressesOfAnyKind) {
  constexpr const char *kMeasured = "Sample press", *kProfile = "Uncoated press.icc";
  // The second name has a slash, a colon and quotation marks, which cannot all stand in a file
  // name, so the name must survive on its way through both libraries and the repository.
  for (const char* const name : {"Press", "Press 3/4: \"B\""}) {
    const Site::Key shared{name, key.type, key.accountInfo};
    const auto put = [&](const char* press) {
      return here.Profiles().FindProc(press)->Copy(name)->Save(name, true) == 0;
    };
    ASSERT_TRUE(put(kProfile));
    ASSERT_EQ(here.Publish(shared).first, PublishResult::Success);
    ASSERT_EQ(there.Download(shared).first, DownloadResult::Success);
    // Starting from an ICC profile, the kind changes at every step: to measured, back to ICC and
    // to measured again. Both directions are covered, and neither site may keep the former kind.
    for (const char* const next : {kMeasured, kProfile, kMeasured}) {
      SCOPED_TRACE(std::string(name) + " becomes " + next);
      ASSERT_TRUE(put(next));
      EXPECT_TRUE(here.HasLocalChanges(shared));
      EXPECT_EQ(here.PublishChanges(shared).first, PublishChangesResult::Success);
      EXPECT_EQ(there.DownloadChanges(shared).first, DownloadResult::Success);
      for (Site* const site : {&here, &there}) {
        site->Open();
        site->SetEditRights(shared);
        EXPECT_FALSE(site->HasLocalChanges(shared));
        EXPECT_TRUE(site->IsUpToDate(shared));
        EXPECT_EQ(site->Profiles().FindProc(name)->IsICCProc(), next == kProfile);
      }
      EXPECT_EQ(HashOf(there, name), HashOf(here, name));
    }
    // One that was never stored has had another name.
    const auto made = TQor_ProcNew(here.Handle(), {TIDB_GetInk(here.Handle(), "process", "Black")}, 0, "",
                                   nullptr, 0, nullptr, true);
    ASSERT_EQ(TQor_ProcSave(made, name, true), 0);
    EXPECT_EQ(here.PublishChanges(shared).first, PublishChangesResult::Success);
    EXPECT_EQ(there.DownloadChanges(shared).first, DownloadResult::Success);
    EXPECT_EQ(HashOf(there, name), HashOf(here, name));
  }
}

// Two programs on one library and one elsewhere.
TEST_F(SharedProfiles, ConvergeWhenSeveralProgramsPublishAtOnce) {
  ASSERT_EQ(here.Publish(key).first, PublishResult::Success);
  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  Site beside(cloud, cloud.northPeople[Role::SuperUsers], hereTree.root);
  Site* const programs[] = {&here, &beside, &there};
  for (Site* const program : programs) program->SetEditRights(key);
  // With UseCloud a program that lost the race drops its own edit and takes the one in the
  // repository.
  TQor::Cloud::TDownloadOptions givesUp;
  givesUp.defaultConflictResolution = TQor::ReferencedObjectConflictResolution::UseCloud;
  std::atomic<int> published = 0;
  for (int round = 0; round < 10; ++round) {
    std::vector<std::thread> threads;
    // The pointer and the round are captured by value because the loop goes on while the threads
    // run. Everything else is captured by reference, which holds because the threads are joined
    // before the round ends.
    for (Site* const program : programs)
      threads.emplace_back([&, program, round] {
        program->Library().Synchronize();
        const auto profile = program->Profiles().FindProc(kName);
        profile->SetScreen(std::to_string(round) + (program == &here ? " here" : " elsewhere"));
        profile->Save(kName, true);
        const auto result = program->PublishChanges(key).first;
        if (result == PublishChangesResult::Success) ++published;
        // Whoever was overtaken takes over the winner's version, so that it can publish again in
        // the next round. Other results are left to the rounds that follow.
        if (result == PublishChangesResult::NotUpToDate) program->DownloadChanges(key, {}, givesUp);
      });
    for (auto& thread : threads) thread.join();
  }
  // Three programs make 30 attempts in 10 rounds; at least as many as there are rounds must get
  // through.
  EXPECT_GE(published, 10);
  // Whoever is still behind learns of it, and takes over what won.
  for (Site* const program : programs) {
    program->Library().Synchronize();
    if (!program->IsUpToDate(key)) {
      EXPECT_EQ(program->DownloadChanges(key, {}, givesUp).first, DownloadResult::Success);
    } else if (program->HasLocalChanges(key)) {
      EXPECT_EQ(program->PublishChanges(key).first, PublishChangesResult::Success);
    }
  }
  // A publication in the loop above can leave a program behind that was visited before it, for
  // instance here when there publishes last. This second pass only fetches, so it puts nobody
  // behind again.
  for (Site* const program : programs) {
    program->Library().Synchronize();
    if (!program->IsUpToDate(key)) {
      program->DownloadChanges(key, {}, givesUp);
    }
  }
  for (Site* const program : programs) program->Library().Synchronize();
  EXPECT_EQ(HashOf(here, kName), HashOf(there, kName));
  EXPECT_EQ(HashOf(beside, kName), HashOf(there, kName));
}

namespace {

// What a strategy prints that keeps its device link in a file.
std::vector<std::uint8_t> Print(TColTransf& strategy) {
  // Source and destination need the same number of inks here, since one step serves both sides and
  // out is as large as in. Four inks give 2000 bytes. The input i * i % 251 is the same on every
  // call: byte 20 is 400 % 251 = 149.
  ConversionRequest request;
  request.inks = strategy.LoadSrcProc()->GetInks();
  request.inStep = request.outStep = std::ssize(request.inks);
  EXPECT_EQ(strategy.InitConvert(request), 0) << strategy.GetError().text;
  constexpr int kPixels = 500;
  std::vector<std::uint8_t> in(kPixels * request.inks.size()), out(in.size());
  for (std::size_t i = 0; i < in.size(); ++i) in[i] = static_cast<std::uint8_t>(i * i % 251);
  EXPECT_EQ(strategy.ConvertAligned(in.data(), out.data(), kPixels), 0);
  strategy.EndConvert();
  return out;
}

std::shared_ptr<TColTransf> SaveStrategy(const Site& site, const char* source) {
  const auto strategy = TColTransf::New(site.Library().GetSharedPtr(), TQor::ColTransfType::Classic,
                                        {.product = "dorvu", .source = source, .destination = "crom_offs"});
  strategy->SetName("Day");
  // A stored link made from the old press could outlive that press, which is the case that
  // ChangeTheStrategiesThatUseThem needs.
  strategy->SetDeviceLinkPolicy(TQor::ColTransfDeviceLinkPolicy::Cached, {}, {});
  EXPECT_EQ(site.Library().GetColTransfFac()->SaveColTransf(strategy, {}, TColTransfFac::Existing::keep), 0)
      << strategy->GetError().text;
  return strategy;
}

}  // namespace

TEST_F(SharedProfiles, ChangeTheStrategiesThatUseThem) {
  ASSERT_EQ(here.Publish(key).first, PublishResult::Success);
  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  const auto held = SaveStrategy(there, kName);
  const auto before = Print(*held);

  // The press is measured anew, and prints with less dot gain.
  const TCgats chart(Measure(Press("cmyk", {.gain = 0.03}), StandardChart(), {.wavelengths = 31}));
  std::string error;
  ASSERT_TRUE(here.Profiles().MakeProcFromCGATS(
      {.tables = {&chart}, .inkSet = TQor::InkSet::CMYK, .name = kName, .replaces = true}, nullptr, &error))
      << error;
  EXPECT_TRUE(here.HasLocalChanges(key));
  ASSERT_EQ(here.PublishChanges(key).first, PublishChangesResult::Success);

  std::vector<int> percents;
  // Returning false lets the download go on. The percentages must never fall and must end at 100.
  const auto [result, message] = there.DownloadChanges(key, [&](int percent) {
    percents.push_back(percent);
    return false;
  });
  ASSERT_EQ(result, DownloadResult::Success) << message;
  EXPECT_TRUE(std::ranges::is_sorted(percents));
  EXPECT_EQ(percents.back(), 100);
  // Fetched anew from the library. The print must differ from the old one and equal that of a
  // strategy freshly made at here, which shows that the link was rebuilt from the new press.
  const auto now = Print(*there.Library().GetColTransfFac()->GetColTransf("Day"));
  EXPECT_FALSE(now == before);
  EXPECT_TRUE(now == Print(*SaveStrategy(here, kName)));
}

// Who fetches a press of inks alone lacks their book.
TEST_F(SharedProfiles, AreSentAgainWithTheInksThatTheyAreMadeOf) {
  const Site::Key book{"House", TQor::Cloud::ColorObjectType::InkBook, cloud.north};
  const auto putInk = [&](double lightness) {
    const double lab[] = {lightness, 0, 0};
    return TIDB_AddInk(here.Handle(), "House", -1, 0, 0, TIDB_GetColorInk(here.Handle(), "lab", lab), "Ruby",
                       true) |
           TIDB_SaveBook(here.Handle(), "House");
  };
  ASSERT_EQ(TIDB_CreateInkBook(here.Handle(), "House") | putInk(30), 0);
  const auto press = TQor_ProcNew(here.Handle(), {TIDB_GetInk(here.Handle(), "House", "Ruby")}, -1, "",
                                  nullptr, 0, nullptr, true);
  ASSERT_EQ(TQor_ProcSave(press, kName, true), 0);
  ASSERT_EQ(here.Publish(book).first, PublishResult::Success);
  ASSERT_EQ(here.Publish(key).first, PublishResult::Success);
  // Changes the ink after the press was published, and only the book is published again.
  ASSERT_EQ(putInk(60), 0);
  EXPECT_EQ(here.PublishChanges(book).first, PublishChangesResult::Success);

  ASSERT_EQ(there.Download(key).first, DownloadResult::Success);
  // For this call 0 is the full ink. The expected lightness is 60, that of the changed ink, not
  // the 30 it had when the press was published.
  const double solid = 0;
  double lab[3] = {};
  EXPECT_EQ(TQor_ProcToLAB(TQor_ProcDBNew(there.Handle(), kName), false, &solid, lab), 0);
  EXPECT_NEAR(lab[0], 60, 0.1);
}
