/*
 * Sends colour objects through a test repository between local libraries that are signed in as
 * different users, and checks what each side then reports. The fixture sets up the repository and
 * two libraries, here and there; what one publishes, the other downloads, updates or removes. Many
 * tests repeat this over a table of object kinds, each with its own functions to make and change
 * an object. Where changes are expected to be published, edit rights are first set on the local
 * copy. Other tests put refusals, accidents, slow transfers or forks between these steps and check
 * that local work survives and that the reason is told.
 */
#include "tqor/cloud_exchange.h"

#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <boost/filesystem/operations.hpp>
#include <csignal>
#include <future>
#include <latch>
#include <nlohmann/json.hpp>
#include <thread>

#include "library/json_files.h"
#include "platform/cloud/testing.h"
#include "platform/text/messages.h"
#include "support/cloud.h"
#include "support/cloud_accident.h"
#include "support/library_tree.h"
#include "support/sample_library.h"
#include "tqor/inkdatabase.h"
#include "tqor/inklimit.h"
#include "tqor/messages.h"
#include "tqor/process.h"

// What host programs do with a repository of shared colours, through exported functions alone.

using Cloud::CheckCredentialsResult;
using Cloud::Role;
using Cloud::Testing::Exchange;
using Cloud::Testing::Refusal;
using Cloud::Testing::ScriptGuard;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using TQor::VanuCloudCredentialsType;
using namespace TQor::Cloud;
using Key = TColorObjectTypeNameAndUBA;
using Library = std::shared_ptr<TQorLibrary>;

namespace {

// A library of one user of the repository.
struct Site {
  // The members are initialised before this body runs, so the library is already open when it gets
  // its credentials. They are set for the session alone; the test of stored credentials relies on
  // that when it expects those to be missing at first.
  Site(const CloudRepository& cloud, const CloudRepository::Person& user) {
    TQorVanuCloudConnectionManager(library).SetSessionCredentials(cloud.Domain(), user.token);
  }

  // Must stay above library: members are initialised in order of declaration, and TQor_Init needs
  // the root of this tree. Destruction runs the other way, so the Site lets go of its library
  // before the copy of the tree goes.
  const SampleCopy tree;
  const Library library = TQor_Init(tree.root.string());
};

// An object of each kind, as hosts make and change it.
struct Kind {
  ColorObjectType type;
  const char* name;
  // Plain function pointers are enough, as the lambdas in kKinds capture nothing. For profiles and
  // ink books make has to run before change, because change opens what was saved under the same
  // name.
  void (*make)(const Library& library, const char* name);
  void (*change)(const Library& library, const char* name);
};

// Builds a new CMYK limit on each call and saves it under the name, so one function serves for
// making (total 300) and changing (total 280). The single inks add up to 90 + 100 + 100 + 100 =
// 390, so both totals really restrict them.
void SaveLimit(const Library& library, const char* name, double total) {
  const auto limit = TQorIL_InkLimitNew(library, TQor::InkSet::CMYK);
  TQorIL_SetValuesFromVisual(limit, QorInkLimit::Step::SingleInks, {90, 100, 100, 100});
  TQorIL_SetValuesFromVisual(limit, QorInkLimit::Step::TotalInk, {total});
  EXPECT_EQ(TQorIL_InkLimitSave(limit, name), 0);
}

// Takes Cyan from the process book and adds it to the given book under another name, then saves
// that book. Making adds Sky and changing adds Sea, so the two versions of a book differ by one
// ink.
void AddInk(const Library& library, const char* book, const char* name) {
  EXPECT_EQ(TIDB_AddInk(library, book, -1, 0, 0, TIDB_GetInk(library, "process", "Cyan"), name, false), 0);
  EXPECT_EQ(TIDB_SaveBook(library, book), 0);
}

// The order matters: some tests pick entry 0 as the profile and entry 1 as the ink limit, and then
// call functions for that type alone. The name with comma, quotes and percent sign takes these
// characters through each test that loops over the table.
const Kind kKinds[] = {
    {ColorObjectType::Profile, "Press of the house",
     [](const Library& library, const char* name) {
       const auto press = TQor_ProcDBNew(library, "Sample press");
       EXPECT_EQ(TQor_ProcSave(press, name, false, nullptr, nullptr), 0);
     },
     [](const Library& library, const char* name) {
       const auto press = TQor_ProcDBNew(library, name);
       EXPECT_EQ(TQor_ProcSetMeasurementCondition(press, "M2"), 0);
       // The third argument is true here and false in make, since by now a profile of this name
       // exists and is to be replaced.
       EXPECT_EQ(TQor_ProcSave(press, name, true, nullptr, nullptr), 0);
     }},
    {ColorObjectType::InkLimitation, "Uncoated, \"300 %\"",
     [](const Library& library, const char* name) { SaveLimit(library, name, 300); },
     [](const Library& library, const char* name) { SaveLimit(library, name, 280); }},
    {ColorObjectType::InkBook, "Brands",
     [](const Library& library, const char* name) {
       EXPECT_EQ(TIDB_CreateInkBook(library, name, name, 1, 2, 2, TQor::InkBookType::Local, true, "M1"), 0);
       AddInk(library, name, "Sky");
     },
     [](const Library& library, const char* name) { AddInk(library, name, "Sea"); }}};

class ColourExchange : public testing::Test {
 protected:
  // Places the object in the north account. Tests that need the south account build their keys
  // themselves.
  Key KeyOf(const Kind& kind) const { return {kind.name, kind.type, cloud.north}; }

  // Has to be the first member: user, here and there are initialised from it. As members are
  // destroyed in reverse, it also outlives the libraries that are signed in to it.
  CloudRepository cloud;
  const CloudRepository::Person user = cloud.northPeople[Role::Users];
  const Site here{cloud, user};
  // The traveller reaches both the north and the south account, so this library can meet objects
  // of the same name from either one.
  const Site there{cloud, cloud.traveller};
};

}  // namespace

// Takes each kind through its whole life: made, published, downloaded, changed, updated and
// removed. Each step starts from the state that the last one left, so steps on which later ones
// build use ASSERT.
TEST_F(ColourExchange, TellsEachSiteWhatItHas) {
  for (const Kind& kind : kKinds) {
    SCOPED_TRACE(kind.name);
    const Key key = KeyOf(kind);
    // Asks for the state in two ways, through the list of the account and through the query for a
    // single key, and expects the same from both. Exactly one object is listed because each kind
    // has a type of its own and is published once.
    const auto expectState = [&](const Site& site, DownloadState state, bool hasChanges) {
      const auto list = TQor_ListAllCloudColorObjects(site.library, kind.type, cloud.north.accountId);
      // A failed ASSERT leaves this lambda but not the test. Here it keeps list[0] from being read
      // when the list is empty.
      ASSERT_EQ(list.size(), 1u);
      for (const auto& object : {list[0], TQor_GetCloudColorObjectInfo(site.library, key)}) {
        ASSERT_TRUE(object.info);
        EXPECT_EQ(object.info->name, kind.name);
        EXPECT_EQ(object.downloadState, state);
        EXPECT_EQ(object.hasLocalChanges, hasChanges);
      }
    };
    kind.make(here.library, kind.name);
    // The question is about the repository, not the library: the object has just been made locally
    // and the answer is still no.
    EXPECT_FALSE(TQor_CloudColorObjectExists(here.library, key));
    ASSERT_EQ(TQor_PublishColorObjectToCloud(here.library, key, {}).first, PublishResult::Success);
    EXPECT_TRUE(TQor_CloudColorObjectExists(there.library, key));
    expectState(here, DownloadState::Downloaded, false);
    expectState(there, DownloadState::NotDownloaded, false);

    ASSERT_EQ(TQor_DownloadColorObjectFromCloud(there.library, key, {}, {}).first, DownloadResult::Success);
    // A plain download does not replace a copy that is already there. Newer content comes through
    // TQor_DownloadChangedCloudContent, which is used further down.
    EXPECT_EQ(TQor_DownloadColorObjectFromCloud(there.library, key, {}, {}).first,
              DownloadResult::LocalObjectExists);
    expectState(there, DownloadState::Downloaded, false);
    EXPECT_EQ(TQor_CachedCloudColorObjectGetCreator(there.library, kind.name, kind.type).name, "North, Ugo");
    EXPECT_EQ(TQor_CachedCloudColorObjectGetVanuCloudAccountInfo(there.library, kind.name, kind.type),
              cloud.north);

    // From here the two sites drift apart. The publisher goes from Downloaded with local changes
    // to Downloaded without them once it publishes, while the other site becomes NewerInCloud and
    // stays so until it fetches the new version.
    EXPECT_TRUE(TQor_CachedCloudColorObjectSetHasEditRights(here.library, kind.name, kind.type, true));
    kind.change(here.library, kind.name);
    EXPECT_TRUE(TQor_CachedCloudColorObjectHasLocalChanges(here.library, kind.name, kind.type));
    expectState(here, DownloadState::Downloaded, true);
    ASSERT_EQ(TQor_PublishCloudColorObjectChanges(here.library, kind.name, kind.type, {}).first,
              PublishChangesResult::Success);
    expectState(here, DownloadState::Downloaded, false);
    expectState(there, DownloadState::NewerInCloud, false);
    EXPECT_FALSE(TQor_ColorObjectIsUpToDateWithCloud(there.library, kind.name, kind.type));
    EXPECT_EQ(TQor_DownloadChangedCloudContent(there.library, kind.name, kind.type, {}, {}).first,
              DownloadResult::Success);
    expectState(there, DownloadState::Downloaded, false);
    EXPECT_TRUE(TQor_ColorObjectIsUpToDateWithCloud(there.library, kind.name, kind.type));

    // RemoveLocalCopy takes the object from the repository and from the library of the caller.
    // That is why the update that follows finds no local object, rather than reporting a missing
    // one in the repository.
    EXPECT_EQ(TQor_RemoveColorObjectFromCloud(there.library, key, {}, RemoveMode::RemoveLocalCopy),
              DeleteResult::Success);
    EXPECT_FALSE(TQor_CloudColorObjectExists(here.library, key));
    EXPECT_EQ(TQor_DownloadChangedCloudContent(there.library, kind.name, kind.type, {}, {}).first,
              DownloadResult::LocalObjectNotFound);
  }
}

TEST_F(ColourExchange, KeepsLocalChangesThatNobodyWantedToReplace) {
  for (const Kind& kind : kKinds) {
    SCOPED_TRACE(kind.name);
    const auto edit = [&](const Site& site) {
      TQor_CachedCloudColorObjectSetHasEditRights(site.library, kind.name, kind.type, true);
      kind.change(site.library, kind.name);
    };
    const auto hasChanges = [&] {
      return TQor_CachedCloudColorObjectHasLocalChanges(here.library, kind.name, kind.type);
    };
    kind.make(here.library, kind.name);
    ASSERT_EQ(TQor_PublishColorObjectToCloud(here.library, KeyOf(kind), {}).first, PublishResult::Success);
    ASSERT_EQ(TQor_DownloadColorObjectFromCloud(there.library, KeyOf(kind), {}, {}).first,
              DownloadResult::Success);

    // The repository has nothing newer, but the question for that fails.
    edit(here);
    // The progress callback is a parameter so that the same update can run once with the callback
    // of each accident and once, at the end, with none.
    const auto update = [&](const TQor_CloudProgress& progress) {
      return TQor_DownloadChangedCloudContent(here.library, kind.name, kind.type, {}, progress).first;
    };
    // The result of the update is ignored, since it may differ from one accident to the next. What
    // has to hold after each of them is that the local changes are still there.
    TryWithEveryAccident([&](const TQor_CloudProgress& progress) { update(progress); },
                         [&](const std::string& accident) { EXPECT_TRUE(hasChanges()) << accident; });
    // With no accident the answer is UpToDate even though the copy was edited: local changes do
    // not count as a newer version in the repository.
    EXPECT_EQ(update({}), DownloadResult::UpToDate);
  }
}

TEST_F(ColourExchange, PublishesChangesOfCopiesWhoseRecordsLackTheRepository) {
  for (const Kind& kind : kKinds) {
    SCOPED_TRACE(kind.name);
    // All kinds are published before any record is rewritten, because the walk below goes through
    // the whole tree at once.
    kind.make(here.library, kind.name);
    ASSERT_EQ(TQor_PublishColorObjectToCloud(here.library, KeyOf(kind), {}).first, PublishResult::Success);
  }
  int records = 0;
  for (const auto& file : fs::recursive_directory_iterator(here.tree.root)) {
    if (file.path().parent_path().filename() != "cloudmetadata" || file.path().extension() != ".json")
      continue;
    // Each record gets version number 3 and loses its repositoryId; the rest of the document stays
    // as it was saved.
    auto document = *LoadJsonFile(file.path());
    document["cloudMetaData"]["versionNumber"] = 3;
    document["cloudMetaData"].erase("repositoryId");
    ASSERT_TRUE(SaveJsonFile(file.path(), document));
    ++records;
  }
  // Exactly one record for each kind must have been rewritten. Without this count, a walk that
  // matched no file would leave the records intact and the checks below would pass without testing
  // anything.
  ASSERT_EQ(records, std::ssize(kKinds));
  for (const Kind& kind : kKinds) {
    SCOPED_TRACE(kind.name);
    TQor_CachedCloudColorObjectSetHasEditRights(here.library, kind.name, kind.type, true);
    kind.change(here.library, kind.name);
    EXPECT_EQ(TQor_PublishCloudColorObjectChanges(here.library, kind.name, kind.type, {}),
              std::pair(PublishChangesResult::Success, std::string()));
    // The account is still known after publishing, although the id of the repository had been
    // erased from the record.
    EXPECT_EQ(TQor_CachedCloudColorObjectGetVanuCloudAccountInfo(here.library, kind.name, kind.type),
              cloud.north);
  }
}

TEST_F(ColourExchange, TellsWhyTheRepositoryDoesNotAnswer) {
  const CloudRepository::Person& stranger = cloud.southPeople[Role::Users];
  // Three causes with the text each must give: an address where no connection succeeds, a token
  // that is refused, and a valid user of another account. The same cause can give different codes:
  // the stranger gets NotAuthorized when publishing an object but Forbidden when publishing
  // changes.
  struct {
    std::string domain, token, why;
    PublishResult published;
    PublishChangesResult changed;
  } cases[] = {{"https://127.0.0.1:1", user.token, "connect", PublishResult::RepositoryFailed,
                PublishChangesResult::RepositoryFailed},
               {cloud.Domain(), "expired", "Not signed in", PublishResult::NotAuthorized,
                PublishChangesResult::RepositoryFailed},
               {cloud.Domain(), stranger.token, "does not belong to the account",
                PublishResult::NotAuthorized, PublishChangesResult::Forbidden}};
  for (const Kind& kind : kKinds) {
    // Done while both sites still have working credentials. One site then holds published copies,
    // needed for updates and changes, and the other holds objects of the same names that it has
    // not published, needed for the attempt to publish.
    kind.make(here.library, kind.name);
    ASSERT_EQ(TQor_PublishColorObjectToCloud(here.library, KeyOf(kind), {}).first, PublishResult::Success);
    kind.make(there.library, kind.name);
  }
  for (const auto& [domain, token, why, published, changed] : cases) {
    for (const Site* site : {&here, &there})
      TQorVanuCloudConnectionManager(site->library).SetSessionCredentials(domain, token);
    // Taking the messages also empties the store. So the messages are taken once before a request,
    // to drop old ones, and again here, to see only what that request has logged.
    const auto expectReason = [&] {
      EXPECT_THAT(TQor_TakeMessages(), AllOf(HasSubstr('"' + domain + '"'), HasSubstr(why)));
    };
    TQor_TakeMessages();
    const auto accounts = TQor_ListVanuCloudAccounts(here.library, Cloud::CloudAccountFilter::All);
    // Only the stranger is signed in and gets a list of accounts. In the other two cases the list
    // is empty, and then a message has to say why.
    EXPECT_EQ(accounts.empty(), token != stranger.token);
    if (accounts.empty()) expectReason();
    for (const Kind& kind : kKinds) {
      SCOPED_TRACE(kind.name + (": " + why));
      TQor_TakeMessages();
      EXPECT_TRUE(TQor_ListAllCloudColorObjects(here.library, kind.type, cloud.north.accountId).empty());
      expectReason();
      // No local object has this name, so the download gets as far as asking the repository
      // instead of ending with LocalObjectExists.
      const Key fresh{"Fresh", kind.type, cloud.north};
      const auto update = TQor_DownloadChangedCloudContent(here.library, kind.name, kind.type, {}, {});
      EXPECT_EQ(update.first, DownloadResult::RequestFailed);
      EXPECT_THAT(update.second, HasSubstr(why));
      const auto download = TQor_DownloadColorObjectFromCloud(here.library, fresh, {}, {});
      EXPECT_EQ(download.first, DownloadResult::RequestFailed);
      EXPECT_THAT(download.second, HasSubstr(why));
      TQor_CachedCloudColorObjectSetHasEditRights(here.library, kind.name, kind.type, true);
      const auto changes = TQor_PublishCloudColorObjectChanges(here.library, kind.name, kind.type, {});
      EXPECT_EQ(changes.first, changed);
      EXPECT_THAT(changes.second, HasSubstr(why));
      const auto publication = TQor_PublishColorObjectToCloud(there.library, KeyOf(kind), {});
      EXPECT_EQ(publication.first, published);
      EXPECT_THAT(publication.second, HasSubstr(why));
    }
  }
}

TEST_F(ColourExchange, TellsWhyAStreamDoesNotArrive) {
  // Refuses the upload alone and lets other operations pass, so publishing gets as far as sending
  // the stream. Both the code 500 and the text of the refusal must then appear in the message.
  const ScriptGuard script([](const Exchange& exchange) {
    return exchange.operation == "Upload" ? std::optional(Refusal{500, "disk is full"}) : std::nullopt;
  });
  kKinds[0].make(here.library, kKinds[0].name);
  EXPECT_EQ(TQor_PublishColorObjectToCloud(here.library, KeyOf(kKinds[0]), {}).second,
            "Error uploading content to the repository, error code 500: disk is full");
}

TEST_F(ColourExchange, KeepsWhatIsEditedWhileChangesArrive) {
  for (const Kind& kind : kKinds) {
    SCOPED_TRACE(kind.name);
    kind.make(here.library, kind.name);
    ASSERT_EQ(TQor_PublishColorObjectToCloud(here.library, KeyOf(kind), {}).first, PublishResult::Success);
    ASSERT_EQ(TQor_DownloadColorObjectFromCloud(there.library, KeyOf(kind), {}, {}).first,
              DownloadResult::Success);
    // The other site publishes a newer version first; otherwise the update below would have
    // nothing to fetch and would never be in the middle of a download.
    TQor_CachedCloudColorObjectSetHasEditRights(there.library, kind.name, kind.type, true);
    kind.change(there.library, kind.name);
    ASSERT_EQ(TQor_PublishCloudColorObjectChanges(there.library, kind.name, kind.type, {}).first,
              PublishChangesResult::Success);

    bool isEdited = false;
    // Uses the progress callback as a way into the middle of the download. std::exchange returns
    // the old value, false on the first call and true afterwards, so the object is edited just
    // once. Returning false lets the download go on.
    const auto edit = [&](int) {
      if (!std::exchange(isEdited, true)) kind.change(here.library, kind.name);
      return false;
    };
    // The copy was unchanged when the update began and is edited by the time it is to be replaced.
    // The update has to give up then, not overwrite the edit.
    EXPECT_EQ(TQor_DownloadChangedCloudContent(here.library, kind.name, kind.type, {}, edit).first,
              DownloadResult::LocalStoreFailed);
    EXPECT_TRUE(TQor_CachedCloudColorObjectHasLocalChanges(here.library, kind.name, kind.type));
  }
}

TEST_F(ColourExchange, TakesCopiesOfOtherObjectsForNone) {
  const Kind& kind = kKinds[1];
  const Site south(cloud, cloud.southPeople[Role::Users]);
  const Key inSouth{kind.name, kind.type, cloud.south};
  // Puts an object with the same name and type into each of two accounts, so that only the account
  // and the node id tell them apart.
  for (const auto& [site, key] : {std::pair(&here, KeyOf(kind)), {&south, inSouth}}) {
    kind.make(site->library, kind.name);
    ASSERT_EQ(TQor_PublishColorObjectToCloud(site->library, key, {}).first, PublishResult::Success);
  }
  ASSERT_EQ(TQor_DownloadColorObjectFromCloud(there.library, inSouth, {}, {}).first, DownloadResult::Success);
  EXPECT_TRUE(TQor_CachedCloudColorObjectSetHasEditRights(there.library, kind.name, kind.type, true));
  kind.change(there.library, kind.name);
  // With no account given, the list holds the objects of both. Only the one from the south may be
  // shown as downloaded and changed; the one from the north must not be taken for the local copy
  // merely because the names match.
  for (const auto& object : TQor_ListAllCloudColorObjects(there.library, kind.type, {})) {
    const bool isCopied = object.info->accountInfo == cloud.south;
    EXPECT_EQ(object.downloadState, isCopied ? DownloadState::Downloaded : DownloadState::NotDownloaded);
    EXPECT_EQ(object.hasLocalChanges, isCopied);
  }
  // Only that very object is deleted.
  const std::string other = TQor_GetCloudColorObjectInfo(there.library, KeyOf(kind)).info->nodeId;
  // Name and account fit, but the node id belongs to the object in the north, so nothing is
  // removed. The next call gives an empty id, which skips that comparison, and succeeds.
  EXPECT_EQ(TQor_RemoveColorObjectFromCloud(south.library, inSouth, other, RemoveMode::KeepLocalCopy),
            DeleteResult::PreconditionFailed);
  EXPECT_EQ(TQor_RemoveColorObjectFromCloud(south.library, inSouth, {}, RemoveMode::KeepLocalCopy),
            DeleteResult::Success);
  EXPECT_FALSE(TQor_CloudColorObjectExists(south.library, inSouth));
  EXPECT_TRUE(TQorIL_InkLimitDBNew(south.library, kind.name));
  // What is deleted in one account leaves the copy from another one.
  EXPECT_EQ(TQor_RemoveColorObjectFromCloud(there.library, KeyOf(kind), {}, RemoveMode::RemoveLocalCopy),
            DeleteResult::Success);
  EXPECT_TRUE(TQorIL_InkLimitDBNew(there.library, kind.name));
  // The local copy that was kept can be published again under the same key once the old object is
  // gone.
  EXPECT_EQ(TQor_PublishColorObjectToCloud(south.library, inSouth, {}).first, PublishResult::Success);
}

TEST_F(ColourExchange, RefusesWhatIsIncompleteAndSaysWhy) {
  // Each key lacks one thing: nameless has no name, homeless has no account, and screen has a type
  // that the general download and publish functions do not take. Only whole is complete.
  const Key whole{"none", ColorObjectType::Profile, cloud.north}, nameless{"", whole.type, cloud.north},
      homeless{"none", whole.type, {}}, screen{"none", ColorObjectType::Screen, cloud.north};
  TakeMessages();
  // Takes all messages but compares only the last, so a call may log others before it. As the
  // store is emptied each time, a message from an earlier call cannot satisfy the check.
  const auto expectMessage = [](const std::string& text) {
    const auto messages = TakeMessages();
    ASSERT_FALSE(messages.empty());
    EXPECT_EQ(messages.back().text, text);
    EXPECT_EQ(messages.back().source, "tqor_cloud");
  };
  // The first row lacks both library and account and must complain of the library, which shows
  // that this is checked first. Removal returns a code without a text, so why applies to the other
  // two functions only.
  struct {
    Library library;
    Key key;
    DownloadResult download;
    PublishResult publish;
    DeleteResult removal;
    const char* why;
  } cases[] = {{nullptr, homeless, DownloadResult::NoLocalLibrary, PublishResult::NoLocalLibrary,
                DeleteResult::NoLocalLibrary, "No local library"},
               {here.library, homeless, DownloadResult::NotFound, PublishResult::Error,
                DeleteResult::NotFound, "Incomplete UBA info given"},
               {here.library, screen, DownloadResult::UnknownObjectType, PublishResult::UnknownObjectType,
                DeleteResult::NotFound, "Unknown color object type"}};
  for (const auto& [library, key, download, publish, removal, why] : cases) {
    // The row with the screen gets a longer message than the others, for example
    // "TQor_DownloadColorObjectFromCloud : Download error: Unknown color object type". The
    // returned text has neither prefix.
    const bool isAsked = key.type == ColorObjectType::Screen;
    EXPECT_EQ(TQor_DownloadColorObjectFromCloud(library, key, {}, {}), std::pair(download, std::string(why)));
    expectMessage("TQor_DownloadColorObjectFromCloud : " + std::string(isAsked ? "Download error: " : "") +
                  why);
    EXPECT_EQ(TQor_PublishColorObjectToCloud(library, key, {}), std::pair(publish, std::string(why)));
    expectMessage("TQor_PublishColorObjectToCloud : " + std::string(isAsked ? "Publish error: " : "") + why);
    EXPECT_EQ(TQor_RemoveColorObjectFromCloud(library, key, {}, RemoveMode::KeepLocalCopy), removal);
  }
  EXPECT_EQ(TQor_DownloadColorObjectFromCloud(here.library, nameless, {}, {}).first,
            DownloadResult::NotFound);
  EXPECT_EQ(TQor_PublishColorObjectToCloud(here.library, nameless, {}).first,
            PublishResult::LocalObjectNotFound);

  EXPECT_EQ(TQor_HaveAdminRightsForCloudColorObject(nullptr, whole), AdminRightsResult::NoLocalLibrary);
  // Three keys go in but two come out: "none" and "NONE" count as one, so keys are compared
  // without regard to case. A missing library still gives an answer for each distinct key.
  EXPECT_EQ(TQor_HaveEditRightsForCloudColorObjects(
                nullptr, {whole, {"NONE", whole.type, whole.accountInfo}, nameless}),
            (std::map<Key, EditRightsResult>{{whole, EditRightsResult::NoLocalLibrary},
                                             {nameless, EditRightsResult::NoLocalLibrary}}));
  EXPECT_EQ(TQor_GetListOfUsersForUBA(nullptr, cloud.north, {}, nullptr, {}, "").first,
            Cloud::ListOfUsersForUBAResult::NoLocalLibrary);
  EXPECT_EQ(TQor_GetPantoneMeasurementCondition(nullptr, cloud.north), TQor::MeasurementCondition::M0);
}

TEST_F(ColourExchange, PublishesScreens) {
  const Key key{"Fine dots", ColorObjectType::Screen, cloud.north};
  std::vector<int> percents;
  // The comma operator records the percentage and then yields false, which lets publishing go on.
  const auto progress = [&](int percent) { return percents.push_back(percent), false; };
  ASSERT_EQ(TQor_PublishScreenToCloud(here.library, key, "FD 200", progress).first, PublishResult::Success);
  // Reports may repeat a value but not fall, and they stay between 60 and 80. If there were none,
  // at(0) would throw and fail the test.
  EXPECT_TRUE(std::ranges::is_sorted(percents));
  EXPECT_GE(percents.at(0), 60);
  EXPECT_LE(percents.back(), 80);
  EXPECT_EQ(TQor_PublishScreenToCloud(there.library, key, "", {}),
            std::pair(PublishResult::CloudObjectExists, std::string("Color object already exists")));

  const auto screens = TQor_ListAllCloudColorObjects(there.library, key.type, {});
  ASSERT_EQ(screens.size(), 1u);
  // The list was asked for screens alone, so the cast to TScreenInfo fits.
  EXPECT_EQ(static_cast<const TScreenInfo&>(*screens[0].info).mnemonics, "FD 200");
  EXPECT_EQ(screens[0].downloadState, DownloadState::NotDownloaded);
  // The key names an object that was never published, yet the node id belongs to "Fine dots". The
  // last check shows that the id decided which screen was removed.
  const Key otherName{"x", key.type, key.accountInfo};
  EXPECT_EQ(TQor_RemoveColorObjectFromCloud(here.library, otherName, screens[0].info->nodeId, {}),
            DeleteResult::Success);
  EXPECT_FALSE(TQor_CloudColorObjectExists(here.library, key));
}

TEST_F(ColourExchange, LetsOwnersTellWhoMayEdit) {
  const Kind& kind = kKinds[1];
  const Key key = KeyOf(kind);
  kind.make(here.library, kind.name);
  ASSERT_EQ(TQor_PublishColorObjectToCloud(here.library, key, {}).first, PublishResult::Success);
  const Site reader(cloud, cloud.northPeople[Role::ReadOnly]),
      head(cloud, cloud.northPeople[Role::SuperUsers]);
  // Asks the repository anew on each call, so the same question can be put before and after the
  // promotion.
  const auto mayEdit = [&] { return TQor_HaveEditRightsForCloudColorObjects(reader.library, {key}).at(key); };
  EXPECT_EQ(mayEdit(), EditRightsResult::CannotEdit);
  EXPECT_EQ(TQor_HaveAdminRightsForCloudColorObject(reader.library, key), AdminRightsResult::NoAdminRights);
  EXPECT_EQ(TQor_HaveAdminRightsForCloudColorObject(head.library, key), AdminRightsResult::HasAdminRights);

  const Cloud::UserInfo user = TQorVanuCloudConnectionManager(reader.library).GetUserInfo();
  // The second role of the pair is the one the user has afterwards, as the last check of the test
  // shows.
  const std::map<Cloud::UserInfo, std::pair<Role, Role>> promotion{{user, {Role::None, Role::Users}}};
  const auto promote = [&](const Site& site) {
    return TQor_SetAccessRightsForCloudColorObjectAndUsers(site.library, key, promotion);
  };
  // The reader has to try first: once the head has succeeded, mayEdit would no longer show whose
  // call had made the difference.
  EXPECT_EQ(promote(reader), ChangeAccessRightsResult::Failed);
  EXPECT_EQ(promote(head), ChangeAccessRightsResult::Success);
  EXPECT_EQ(mayEdit(), EditRightsResult::CanEdit);
  const auto [result, users] = TQor_GetListOfUsersForCloudColorObject(head.library, key);
  EXPECT_EQ(result, TQor::ListOfCloudUsersResult::Success);
  EXPECT_EQ(users.at(user), Role::Users);
}

TEST_F(ColourExchange, KeepsSettingsOfAnAccount) {
  using enum SetHpColorResourcesFlagResult;
  const Site head(cloud, cloud.northPeople[Role::SuperUsers]);
  // A flag that was never set is reported as false with NotFound, which sets it apart from a
  // stored value. An empty account gives Failed instead.
  EXPECT_EQ(TQor_GetHpColorResourceFlag(here.library, cloud.north), std::pair(false, NotFound));
  EXPECT_EQ(TQor_SetHpColorResourceFlag(head.library, cloud.north), Success);
  EXPECT_EQ(TQor_GetHpColorResourceFlag(here.library, cloud.north), std::pair(true, Success));
  EXPECT_EQ(TQor_GetHpColorResourceFlag(here.library, {}), std::pair(false, Failed));

  using TQor::MeasurementCondition;
  const auto set = [&](MeasurementCondition condition) {
    return TQor_SetPantoneMeasurementCondition(head.library, cloud.north, condition);
  };
  EXPECT_EQ(set(MeasurementCondition::M1), SetPantoneMeasurementConditionResult::Success);
  EXPECT_EQ(set(MeasurementCondition::None), SetPantoneMeasurementConditionResult::Failed);
  // Makes a condition from a bare number and expects it to be refused like None. The final query
  // shows that neither refused call has replaced M1.
  EXPECT_EQ(set(MeasurementCondition{4}), SetPantoneMeasurementConditionResult::Failed);
  EXPECT_EQ(TQor_GetPantoneMeasurementCondition(here.library, cloud.north), MeasurementCondition::M1);
}

// ---- signing in ----

TEST_F(ColourExchange, AsksWithStoredCredentialsOrThoseOfTheSession) {
  using enum VanuCloudCredentialsType;
  // The fixture has signed this library in for the session only, so Session is the current type
  // and the stored credentials are missing.
  const TQorVanuCloudConnectionManager manager(here.library);
  EXPECT_EQ(manager.GetCurrentVanuCloudCredentialsType(), Session);
  EXPECT_EQ(manager.CheckCurrentCredentials(), CheckCredentialsResult::Valid);
  EXPECT_EQ(manager.CheckCurrentCredentials(Stored), CheckCredentialsResult::Missing);
  EXPECT_EQ(manager.GetUserInfo().id, user.id);

  // The stored token belongs to another user than that of the session, so the id tells which
  // credentials are in use. The session comes first as long as it has a token; once it is cleared,
  // the stored ones take over.
  ASSERT_TRUE(manager.SetStoredCredentials(cloud.Domain(), cloud.traveller.token));
  EXPECT_EQ(manager.GetUserInfo().id, user.id);
  manager.ClearSessionCredentials();
  EXPECT_EQ(manager.GetUserInfo().id, cloud.traveller.id);
  EXPECT_EQ(manager.GetPrincipals().at(0), cloud.traveller.id);
  EXPECT_FALSE(manager.GetCredentials(Session).HasToken());
  EXPECT_EQ(TQor_ListVanuCloudAccounts(here.library, Cloud::CloudAccountFilter::All).size(), 2u);

  // With both kinds gone there is no token left, but the domain is still known. The last check
  // passes its own domain and token and so depends on neither kind.
  ASSERT_TRUE(manager.DisableStoredCredentials());
  EXPECT_EQ(manager.CheckCurrentCredentials(), CheckCredentialsResult::Missing);
  EXPECT_EQ(manager.GetCredentials().GetCloudDomain(), cloud.Domain());
  EXPECT_EQ(manager.CheckCredentials(cloud.Domain(), "x"), CheckCredentialsResult::Refused);
}

TEST_F(ColourExchange, AnswersChildrenThatAreForkedWhileOthersAsk) {
  const TQorVanuCloudConnectionManager manager(here.library);
  const auto ask = [&] { return manager.CheckCurrentCredentials() == CheckCredentialsResult::Valid; };
  // Declared after manager and ask, so it is destroyed before them. Each jthread asks its thread
  // to stop and joins it on destruction, which also ends the loops when an ASSERT leaves the test
  // early.
  std::vector<std::jthread> others;
  for (int i = 0; i < 4; ++i)
    others.emplace_back([&](const std::stop_token& stop) {
      while (!stop.stop_requested()) EXPECT_TRUE(ask());
    });
  for (int i = 0; i < 10; ++i) {
    const pid_t child = fork();
    if (child == 0) {
      // A child has only the thread that called fork, so a lock held by one of the others at that
      // moment would never be released in it. The alarm ends a child that hangs after 10 seconds,
      // which makes its status non-zero.
      alarm(10);
      _exit(ask() ? 0 : 1);
    }
    // Starts at -1 so that a waitpid that fails cannot be taken for a child that exited with 0.
    int status = -1;
    waitpid(child, &status, 0);
    ASSERT_EQ(status, 0);
  }
}

TEST_F(ColourExchange, HoldsUpNoForksWhileAnotherProgramWrites) {
  const Kind& kind = kKinds[1];
  kind.make(here.library, kind.name);
  std::array<int, 2> told{};
  ASSERT_EQ(pipe(told.data()), 0);
  const pid_t writer = fork();
  if (writer == 0) {
    // The child holds a transaction open for up to 20 seconds. The single byte it writes, the
    // terminator of the empty string, tells the parent that the transaction has begun.
    cloud.Transact([&](const auto&) {
      if (write(told[1], "", 1) == 1) sleep(20);
    });
    _exit(0);
  }
  char begun = 1;
  // Blocks until the writer is inside its transaction, so that publishing starts only when the
  // repository is already busy.
  ASSERT_EQ(read(told[0], &begun, 1), 1);
  auto publishing = std::async(std::launch::async, [&] {
    return TQor_PublishColorObjectToCloud(here.library, KeyOf(kind), {}).first;
  });
  // Gives the publishing thread time to reach the point where it waits for the writer; a fork made
  // before that would prove little.
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  const auto before = std::chrono::steady_clock::now();
  const pid_t child = fork();
  if (child == 0) _exit(0);
  // The limit of 5 seconds is far below the 20 that the writer sleeps, so a fork that had to wait
  // for the writer would exceed it.
  EXPECT_LT(std::chrono::steady_clock::now() - before, std::chrono::seconds(5));
  // Killing the writer ends its transaction early and lets the publishing thread go on, so this
  // comes before publishing.get(), which waits for that thread. waitpid then collects both
  // children.
  for (const pid_t program : {writer, child}) {
    kill(program, SIGKILL);
    waitpid(program, nullptr, 0);
  }
  EXPECT_EQ(publishing.get(), PublishResult::Success);
}

TEST_F(ColourExchange, FindsFoldersOfHpResources) {
  // Neither the lower-case "hpi.icc" nor the bare "HP" counts, while "HPI 1.icc" does. A folder
  // that does not exist answers false as well.
  for (const char* const name : {"hpi.icc", "HP"}) SaveFile(here.tree.root / "r/icc" / name, "");
  EXPECT_FALSE(TQor_HasHpResources(here.library, "icc"));
  EXPECT_FALSE(TQor_HasHpResources(here.library, "none"));
  SaveFile(here.tree.root / "r/icc/HPI 1.icc", "");
  EXPECT_TRUE(TQor_HasHpResources(here.library, "icc"));
}

TEST_F(ColourExchange, TellsNobodyTheToken) {
  const std::string secret = "4711 ought to stay secret";
  // Debug output is switched on so that as much as possible is logged and searched. The former
  // setting is put back once the output has been captured.
  const bool wasOn = dbg_switch(true);
  testing::internal::CaptureStderr();
  TakeMessages();
  // Gathers all that could show a token: returned texts, logged messages, error output, and the
  // paths and contents of files. It is searched once, at the end.
  std::string told;
  // Whether these calls succeed does not matter here, only what they say. It can therefore run
  // with any credentials, and again on objects left by an earlier round.
  const auto exchangeAll = [&] {
    for (const Kind& kind : kKinds) {
      const Key key = KeyOf(kind);
      told += TQor_PublishColorObjectToCloud(here.library, key, {}).second;
      told += TQor_PublishCloudColorObjectChanges(here.library, kind.name, kind.type, {}).second;
      told += TQor_DownloadColorObjectFromCloud(there.library, key, {}, {}).second;
      told += TQor_DownloadChangedCloudContent(there.library, kind.name, kind.type, {}, {}).second;
    }
  };
  for (const Kind& kind : kKinds) kind.make(here.library, kind.name);
  const TQorVanuCloudConnectionManager manager(here.library);
  // The second address carries the secret within itself, so a message that merely quotes the
  // address would show it too.
  for (const char* const host :
       {"https://127.0.0.1:1/", "https://me:4711 ought to stay secret@colours.example"}) {
    manager.SetSessionCredentials(host, secret);
    exchangeAll();
  }
  manager.SetSessionCredentials(cloud.Domain(), secret);
  exchangeAll();
  // Now a valid token is used, so that requests which succeed are covered as well. The session has
  // to be cleared, as it would otherwise come before the stored credentials.
  ASSERT_TRUE(manager.SetStoredCredentials(cloud.Domain(), user.token));
  manager.ClearSessionCredentials();
  exchangeAll();
  // Requests that fail on their way tell most.
  {
    const ScriptGuard script([](const Exchange& exchange) -> std::optional<Refusal> {
      // Child exchanges and queries pass, so the calls get beyond looking things up and fail at a
      // later request.
      if (exchange.child || exchange.operation == "QueryAndSelect") return std::nullopt;
      return Refusal{500, "broken"};
    });
    exchangeAll();
  }
  for (const LoggedMessage& message : TakeMessages()) told += message.text;
  told += testing::internal::GetCapturedStderr();
  dbg_switch(wasOn);
  // Shows that output was really gathered. With an empty text the searches below would find no
  // token and pass without meaning.
  EXPECT_THAT(told, HasSubstr("succeeded publishing object Brands"));

  for (const fs::path& folder : {here.tree.root, there.tree.root, fs::path(cloud.Folder())})
    for (const auto& [path, content] : ContentOf(folder)) told += path.native() + content;
  for (const std::string& token : {secret, user.token, cloud.traveller.token})
    EXPECT_EQ(told.find(token), std::string::npos);
}

// ---- stopping ----

TEST_F(ColourExchange, StopsASlowUploadAtOnce) {
  const Kind& kind = kKinds[0];
  const Key key = KeyOf(kind);
  kind.make(here.library, kind.name);
  // Atomic because the script sets it while the upload runs and the progress callback reads it,
  // which may happen on different threads.
  std::atomic<bool> hasBegun = false;
  // A gate that opens once. After count_down each later wait returns at once, so the second upload
  // is not held up although the script is still in force.
  std::latch mayGoOn(1);
  // Declared after the flag and the latch that it refers to, so the script is withdrawn before
  // they are destroyed.
  const ScriptGuard script([&](const Exchange& exchange) -> std::optional<Refusal> {
    if (exchange.operation != "Upload" || exchange.done) return std::nullopt;
    hasBegun = true;
    mayGoOn.wait();
    return std::nullopt;
  });
  // Returning true asks for a stop, so publishing is broken off as soon as the upload has begun.
  // The latch is opened only after that call returns; if it waited for the upload to end, the test
  // would hang.
  const auto stop = [&](int) { return hasBegun.load(); };
  // It answers while the upload still waits.
  EXPECT_NE(TQor_PublishColorObjectToCloud(here.library, key, stop).first, PublishResult::Success);
  EXPECT_FALSE(TQor_CloudColorObjectExists(here.library, key));

  mayGoOn.count_down();
  // The same key can be published and downloaded afterwards, so the stopped attempt has left
  // nothing behind that blocks it.
  EXPECT_EQ(TQor_PublishColorObjectToCloud(here.library, key, {}).first, PublishResult::Success);
  EXPECT_EQ(TQor_DownloadColorObjectFromCloud(there.library, key, {}, {}).first, DownloadResult::Success);
}
