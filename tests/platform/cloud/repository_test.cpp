/*
 * Checks what a repository promises its clients: statuses, streams and versions, bulks, names,
 * limits, clearing up, and what holds on a full disk. The fixture makes a new repository for each
 * test and works in it as an ordinary user; As gives the view of another role. Tests of failures
 * compare Content before and after, so that a refused request cannot leave a trace unseen. Where
 * time has to pass or a great many rows are needed, the tests write to the database through
 * Transact.
 */
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/resource.h>

#include <filesystem>
#include <fstream>

#include "platform/cloud/requests.h"
#include "platform/cloud/tasks.h"

namespace {

using Cloud::BulkMode;
using Cloud::CalibrationRoot;
using Cloud::Node;
using Cloud::Path;
using Cloud::Request;
using Cloud::Role;
using Cloud::Local::Database;
using Cloud::Local::Rows;
using nlohmann::json;

const Path kProfiles = CalibrationRoot() / "Profiles";
const Path kTemp = CalibrationRoot() / "Temp";

class Repository : public testing::Test {
 protected:
  Cloud::RepoAPI As(Role role) {
    return folder_.As(folder_.northPeople[role]).GetRepoAPI(folder_.north.repositoryId);
  }

  // Every row of every table.
  std::string Content() {
    // The number of columns of each table. A column beyond the number would not be compared. None
    // is below 3, which the ordering by the first three columns needs.
    const std::map<std::string, int> tables{{"account", 5}, {"principal", 6}, {"token", 3},
                                            {"member", 3},  {"node", 8},      {"property", 3},
                                            {"role", 3},    {"access", 4},    {"content", 6}};
    std::string content;
    folder_.Transact([&](Database& database) {
      for (const auto& [table, columns] : tables) {
        // The fixed order makes two calls comparable, whatever order the rows are stored in.
        Rows row(database, "SELECT * FROM " + table + " ORDER BY 1, 2, 3");
        while (row.Next())
          for (int i = 0; i < columns; ++i) content += row.Text(i) + '\n';
      }
    });
    return content;
  }

  CloudRepository folder_;
  // Must stay below folder_, which As uses.
  Cloud::RepoAPI repository_ = As(Role::Users);
};

TEST(NewRepository, IsForItsOwnerAlone) {
  namespace fs = std::filesystem;
  const TemporaryFolder place;
  const fs::path root = place.Path().string();
  const auto openToAll = fs::perms(0755);
  for (const char* folder : {"empty", "used"}) {
    fs::create_directories(root / folder);
    // Set explicitly, because the umask can take rights away from a folder that is just being
    // created.
    fs::permissions(root / folder, openToAll);
  }
  std::ofstream(root / "used" / "other") << "x";
  struct {
    const char* folder;
    // A folder that is new or empty is closed to others, while one that already holds a foreign
    // file keeps its rights. The database file is closed in all three cases.
    fs::perms expected;
  } cases[] = {{"new", fs::perms::owner_all}, {"empty", fs::perms::owner_all}, {"used", openToAll}};
  for (const auto& [folder, expected] : cases) {
    ASSERT_TRUE(Cloud::Local::Administration::Open(root / folder)) << folder;
    EXPECT_EQ(fs::status(root / folder).permissions(), expected) << folder;
    EXPECT_EQ(fs::status(root / folder / "repository.sqlite").permissions(), fs::perms(0600)) << folder;
  }
}

TEST_F(Repository, AnObjectKeepsWhatItHoldsWhenItIsRenamedAndMoved) {
  const auto added =
      Send(repository_.AddNode(kTemp / "press_1", Node({{"versionNumber", 26100}}, "Color:Profile")));
  ASSERT_EQ(added.status(), 200) << added.message();
  ASSERT_EQ(StoreStream(repository_, kTemp / "press_1", "content", "profile bytes"), 200);
  ASSERT_EQ(Send(repository_.RenameNode(kTemp / "press_1", "press")).status(), 200);
  ASSERT_EQ(Send(repository_.MoveNode(kTemp / "press", kProfiles)).status(), 200);

  EXPECT_EQ(Send(repository_.GetNode(kTemp / "press")).status(), 404);
  const json node = Send(repository_.GetNode(kProfiles / "press")).result();
  // The identifier is the same under the new name and in the new folder, so the object was moved
  // and not copied.
  EXPECT_EQ(node.at("id"), added.result().at("id"));
  EXPECT_EQ(node.at("state"), 4) << "added, stream stored, renamed, moved";
  EXPECT_EQ(node.at("createdBy"), folder_.northPeople[Role::Users].id);
  EXPECT_EQ(node.at("content").at("content").at("version"), 1);
  // Milliseconds since 1970: the bound lies in November 2023, and a time in seconds would be far
  // below it.
  EXPECT_GT(node.at("content").at("content").at("status").at("creationDate"), 1'700'000'000'000);
  EXPECT_EQ(Send(repository_.GetProperty(kProfiles / "press", "versionNumber")).result(), 26100);
  EXPECT_EQ(ReadStream(repository_, kProfiles / "press", "content"), "profile bytes");
}

TEST_F(Repository, WhatCannotBeDoneHasAStatusAndChangesNothing) {
  // Kept for the case that deletes "other" while naming the identifier of "press".
  const json id = Send(repository_.AddNode(kProfiles / "press", Node("Color:Profile"))).result().at("id");
  ASSERT_EQ(Send(repository_.AddNode(kProfiles / "press" / "part", Node("Part"))).status(), 200);
  ASSERT_EQ(Send(repository_.AddNode(kProfiles / "other", Node("Color:Profile"))).status(), 200);
  const std::string before = Content();

  // The byte C3 begins a character of two bytes, and the second is missing. The other string needs
  // its length, or it would end before the zero.
  const std::string notUtf8 = "\xC3", withZero("a\0b", 3);
  // The same bad name gives 404 where something is looked up and 422 where it would be stored. All
  // requests start from the same content, since none of those before may have changed it.
  const struct {
    const char* what;
    Request request;
    int status;
  } cases[] = {
      {"a missing node", repository_.GetNode(kProfiles / "none"), 404},
      {"a name with a zero byte", repository_.GetNode(kProfiles / withZero), 404},
      {"a path elsewhere", repository_.GetNode({"UB:Resources", "Elsewhere"}), 404},
      {"an empty name", repository_.AddNode(kProfiles / "", Node("Color:Profile")), 404},
      {"a missing parent", repository_.AddNode(kProfiles / "none" / "part", Node("Part")), 404},
      {"a missing property", repository_.GetProperty(kProfiles / "press", "none"), 404},
      {"a missing stream", repository_.GetContent(kProfiles / "press", "content"), 404},
      {"an upload nobody made", repository_.PostContentStatus(kProfiles / "press", "none", 0), 404},
      {"an object directly below the root", repository_.MoveNode(kProfiles / "press", CalibrationRoot()),
       403},
      {"a folder moved", repository_.MoveNode(kProfiles, kTemp), 403},
      {"a folder deleted", repository_.DeleteNode(kProfiles), 403},
      {"the root renamed", repository_.RenameNode(CalibrationRoot(), "other"), 403},
      {"a taken name", repository_.AddNode(kProfiles / "press", Node("Color:Profile")), 409},
      {"a taken name among several",
       repository_.AddNodes(kProfiles, {{"new", Node("Color:Profile")}, {"press", Node("Color:Profile")}}),
       409},
      {"a rename to a taken name", repository_.RenameNode(kProfiles / "other", "press"), 409},
      {"a node inside itself", repository_.MoveNode(kProfiles / "press", kProfiles / "press" / "part"), 409},
      {"a property of the repository's", repository_.SetProperty(kProfiles / "press", {"nodeId", "x"}), 409},
      {"another node's identifier", repository_.DeleteNode(kProfiles / "other", id), 412},
      {"an old state", repository_.SetProperty(kProfiles / "press", {"note", "x"}, 7), 412},
      {"a name that is not UTF-8", repository_.RenameNode(kProfiles / "press", notUtf8), 422},
      {"a new name with a zero byte", repository_.RenameNode(kProfiles / "press", withZero), 422},
      {"a value that is not UTF-8", repository_.SetProperty(kProfiles / "press", {"note", notUtf8}), 422},
  };
  for (const auto& [what, request, status] : cases) EXPECT_EQ(Send(request).status(), status) << what;
  // Also shows that "new" was not left behind by the request that adds several nodes and fails at
  // the second.
  EXPECT_EQ(Content(), before);

  EXPECT_EQ(Send(repository_.RenameNode(kProfiles / "press", "press")).status(), 200);
  EXPECT_EQ(Send(repository_.DeleteProperty(kProfiles / "press", "none")).status(), 200);
  // Content includes the state of each node, so these two requests have not raised it either.
  EXPECT_EQ(Content(), before) << "nothing to do is no failure";
}

TEST_F(Repository, ReadersGetTheOldStreamUntilTheNewOneIsComplete) {
  const Path path = kProfiles / "press";
  ASSERT_EQ(Send(repository_.AddNode(path, Node("Color:Profile"))).status(), 200);
  ASSERT_EQ(StoreStream(repository_, path, "content", "old"), 200);
  // The address of a stream comes as the message of the answer, not as its result.
  const std::string oldAddress = Send(repository_.GetContent(path, "content")).message();

  const json target = Send(repository_.PostContent(path, "content")).result();
  std::string bytes(10'000'001, '\0');  // zeros between letters, more than the database takes at once
  // A letter at each thousandth byte, "a" at 0, "b" at 1000 and "a" again at 26000, so that pieces
  // lost or swapped would show. The last byte, at 10000000, is a "q".
  for (std::size_t i = 0; i < bytes.size(); i += 1'000) bytes[i] = static_cast<char>('a' + i / 1'000 % 26);
  const auto upload = Cloud::UploadContent(bytes, target);
  ASSERT_EQ(upload.status, 200);
  // The upload is complete but not yet announced by PostContentStatus, so nobody can read it, not
  // even at its own address.
  EXPECT_EQ(Cloud::DownloadContent(target.at("address")).first, 404);
  EXPECT_EQ(ReadStream(repository_, path, "content"), "old");
  // A wrong size is refused without spoiling the upload, which the next request announces with the
  // right one.
  EXPECT_EQ(Send(repository_.PostContentStatus(path, upload.text, upload.size - 1)).status(), 412);

  ASSERT_EQ(Send(repository_.PostContentStatus(path, upload.text, upload.size)).status(), 200);
  EXPECT_EQ(ReadStream(repository_, path, "content"), bytes);
  // The replaced version is gone, even for somebody who asked for its address before.
  EXPECT_EQ(Cloud::DownloadContent(oldAddress).first, 404);
  EXPECT_EQ(Cloud::UploadContent("late", target).status, 404) << "a stored version never changes";
  EXPECT_EQ(Send(repository_.GetNode(path)).result().at("content").at("content").at("version"), 2);
}

TEST_F(Repository, AddressesOfStreamsHoldAsLongAsTheTokenThatAskedForThem) {
  const Path path = kProfiles / "press";
  ASSERT_EQ(Send(repository_.AddNode(path, Node("Color:Profile"))).status(), 200);
  ASSERT_EQ(StoreStream(repository_, path, "content", "bytes"), 200);
  const json upload = Send(repository_.PostContent(path, "content")).result();
  const std::string mine = Send(repository_.GetContent(path, "content")).message(),
                    another = Send(As(Role::ReadOnly).GetContent(path, "content")).message();
  // Ends only the tokens of the ordinary user. The address that the reader with the other token
  // asked for goes on working.
  ASSERT_TRUE(folder_.Administration().RevokeTokens(folder_.northPeople[Role::Users].id));
  // The upload was granted while the token was valid, but the token counts at the moment when the
  // bytes arrive.
  EXPECT_EQ(Cloud::UploadContent("late", upload).status, 401);
  EXPECT_EQ(Cloud::DownloadContent(mine).first, 401);
  EXPECT_EQ(Cloud::DownloadContent(another), std::pair(200, std::string("bytes")));
}

TEST_F(Repository, ABulkIsDoneWholeOrAsFarAsItGoes) {
  const Path path = kProfiles / "press";
  ASSERT_EQ(Send(repository_.AddNode(path, Node({{"note", "first"}}, "Color:Profile"))).status(), 200);
  const std::string before = Content();

  const auto add = repository_.AddNode(kTemp / "new", Node("Color:Profile"));
  const auto missing = repository_.DeleteNode(kTemp / "none");
  const auto set = repository_.SetProperty(path, {"note", "second"});
  const auto taken = repository_.AddNode(path, Node("Color:Profile"));
  const auto never = repository_.DeleteNode(path);
  // A bulk within the bulk. Its missing node is no failure of its own, so the outer bulk fails
  // only at the taken name.
  const auto inner = repository_.Bulk(BulkMode::Continue, {missing, set});
  const std::vector<Request> requests{add, inner, taken, never};

  const auto whole = repository_.Bulk(BulkMode::AllOrNothing, requests);
  EXPECT_EQ(Send(whole).status(), 409) << "the first failure is the bulk's answer";
  EXPECT_EQ(Content(), before);
  const auto statuses = [&] {
    std::vector<int> statuses;
    for (const auto& request : {add, inner, missing, set, taken, never})
      statuses.push_back(request->GetResponse().status());
    return statuses;
  };
  // In the order add, inner, missing, set, taken, never. What was done and taken back has 424, and
  // so has the last request, which was not reached. The two that failed by themselves keep their
  // 404 and 409.
  EXPECT_THAT(statuses(), testing::ElementsAre(424, 424, 404, 424, 409, 424));

  // The same request objects are sent again, and GetResponse then gives the new answers. This time
  // the bulk goes on after the 409 and reaches the deletion.
  EXPECT_EQ(Send(repository_.Bulk(BulkMode::Continue, requests)).status(), 200);
  EXPECT_THAT(statuses(), testing::ElementsAre(200, 200, 404, 200, 409, 200));
  EXPECT_EQ(Send(repository_.GetNode(kTemp / "new")).status(), 200);
  EXPECT_EQ(Send(repository_.GetNode(path)).status(), 404) << "the last request deleted it";
}

TEST_F(Repository, NamesMayHoldAnything) {
  const char* const names[] = {"a/b", "..",   ".", "100%25", "it's \"quoted\"; --", "\xF0\x9F\x8E\xA8 ink",
                               " ",   "a%2Fb"};
  // Each name serves as node name, property, value, type, stream and content, and goes through
  // adding, renaming and moving. With "_1" behind it first, the bare name arrives by way of the
  // rename.
  for (const std::string name : names) {
    ASSERT_EQ(
        Send(repository_.AddNode(kTemp / (name + "_1"), Node({{name, name}}, "Color:Profile"))).status(), 200)
        << name;
    ASSERT_EQ(Send(repository_.AddNode(kTemp / (name + "_1") / "part", Node(name))).status(), 200) << name;
    ASSERT_EQ(StoreStream(repository_, kTemp / (name + "_1"), name, name), 200) << name;
    ASSERT_EQ(Send(repository_.RenameNode(kTemp / (name + "_1"), name)).status(), 200) << name;
    ASSERT_EQ(Send(repository_.MoveNode(kTemp / name, kProfiles)).status(), 200) << name;
  }
  const auto search = folder_.As(folder_.northPeople[Role::ReadOnly]).GetSearchAPI();
  const Cloud::Field nameField(Cloud::PropertyType::Attribute, "name");
  for (const std::string name : names) {
    const Cloud::Field own(Cloud::PropertyType::Text, name);
    const auto found = search.QueryAndSelect(folder_.north.accountId, nameField == name, {nameField, own});
    // Exactly one, so the name is compared as it stands, and the percent signs and quotes in it
    // have no meaning for the search.
    ASSERT_EQ(found.result().total, 1) << name;
    EXPECT_EQ(found.result().hits.front(), json({{"name", name}, {name, name}}));
    EXPECT_EQ(ReadStream(repository_, kProfiles / name, name), name);
  }
  // The percent sign is escaped like the slash. Otherwise the names "a/b" and "a%2Fb" would have
  // the same path.
  EXPECT_EQ((kProfiles / "a/b").ToString(), "UB:Resources/Calibration/Global/Profiles/a%2Fb");
  EXPECT_EQ((kProfiles / "a%2Fb").ToString(), "UB:Resources/Calibration/Global/Profiles/a%252Fb");
}

TEST_F(Repository, NamesHaveALength) {
  // Names of nodes, properties and streams may have 2000 characters, types 500. The first request
  // uses each of its limits in full, and those below exceed one by a single character.
  const std::string longest(2000, 'x'), type(500, 'x'), tooLong = longest + 'x';
  const Path path = kTemp / longest;
  EXPECT_EQ(Send(repository_.AddNode(path, Node({{longest, 1}}, type))).status(), 200);
  const Request requests[] = {
      repository_.AddNode(kTemp / tooLong, Node("x")), repository_.AddNode(kTemp / "x", Node(type + 'x')),
      repository_.RenameNode(path, tooLong), repository_.SetProperty(path, {tooLong, 1}),
      repository_.PostContent(path, tooLong)};
  for (const Request& request : requests) EXPECT_EQ(Send(request).status(), 413);
}

TEST_F(Repository, ItsFolderHoldsNothingButTheDatabase) {
  // SQLite puts its journal and other files of its own beside the database, under names that begin
  // with that of the database.
  for (const auto& entry : std::filesystem::directory_iterator(folder_.Folder()))
    EXPECT_THAT(entry.path().filename().string(), testing::StartsWith("repository.sqlite"));
}

TEST_F(Repository, WhoReadsKeepsNobodyFromWriting) {
  // Opens the same folder a second time, so that reader and writer do not share a connection.
  Cloud::Local::Storage reader(folder_.Folder());
  const auto refused = reader.Transact(Cloud::Local::Purpose::Read, [&](Database& database) {
    Rows before(database, "SELECT count(*) FROM node");
    ASSERT_TRUE(before.Next());
    // Sent while the reading transaction is still open. It has to succeed now and not after the
    // reader has ended.
    EXPECT_EQ(Send(repository_.AddNode(kProfiles / "press", Node("Color:Profile"))).status(), 200);
    Rows after(database, "SELECT count(*) FROM node");
    ASSERT_TRUE(after.Next());
    EXPECT_EQ(after.Number(0), before.Number(0)) << "a transaction sees one moment";
  });
  EXPECT_FALSE(refused);
}

TEST_F(Repository, NodesLieOnlySoDeep) {
  Path path = kTemp;
  int status = 200, depth = 1;
  // Each pass goes one level deeper. The bound of 1000 only ends the loop if no limit is met.
  for (; status == 200 && depth < 1000; ++depth)
    status = Send(repository_.AddNode(path = path / "x", Node("x"))).status();
  EXPECT_EQ(status, 413);
  EXPECT_LT(depth, 200);

  ASSERT_EQ(Send(repository_.AddNode(kTemp / "a", Node("x"))).status(), 200);
  ASSERT_EQ(Send(repository_.AddNode(kTemp / "a" / "b", Node("x"))).status(), 200);
  // The last segment of path names the node that was refused, so it is not counted.
  const auto levels = path.Segments().size() - 1;  // that are there
  const Path deepest(std::vector(path.Segments().begin(), path.Segments().begin() + levels));
  // If the path with 100 segments was refused, deepest has 99 and above has 98. Moved there, "a"
  // would lie at 99 and fit, but its "b" would come to 100. Alone, "b" fits.
  const Path above(std::vector(path.Segments().begin(), path.Segments().begin() + levels - 1));
  EXPECT_EQ(Send(repository_.MoveNode(kTemp / "a", deepest)).status(), 413);
  EXPECT_EQ(Send(repository_.MoveNode(kTemp / "a", above)).status(), 413) << "with what lies in it";
  EXPECT_EQ(Send(repository_.MoveNode(kTemp / "a" / "b", above)).status(), 200);
  EXPECT_EQ(Send(repository_.DeleteNode(kTemp / "x")).status(), 200);
}

TEST_F(Repository, WhatWasLeftHalfDoneGoesInTime) {
  // Each name gets an object in "Temp", one in "Profiles" and an upload that is never finished.
  for (const char* name : {"old", "recent"}) {
    ASSERT_EQ(Send(repository_.AddNode(kTemp / name, Node("Color:Profile"))).status(), 200);
    ASSERT_EQ(Send(repository_.AddNode(kProfiles / name, Node("Color:Profile"))).status(), 200);
    ASSERT_EQ(Send(repository_.PostContent(kProfiles / name, "content")).status(), 200);
  }
  folder_.Transact([](Database& database) {
    // Times are in milliseconds, 86400000 to a day. Both objects called "old" become eight days
    // older, the published one included, and their upload two days.
    Change(database, "UPDATE node SET modified = modified - 8 * 86400000 WHERE name = 'old'");
    Change(database,
           "UPDATE content SET created = created - 2 * 86400000 "
           "WHERE node IN (SELECT id FROM node WHERE name = 'old')");
  });
  // Any leftovers are expected to go along with this ordinary addition; nothing else is called to
  // clear them.
  ASSERT_EQ(Send(repository_.AddNode(kTemp / "next", Node("Color:Profile"))).status(), 200);
  EXPECT_EQ(Send(repository_.GetNode(kTemp / "old")).status(), 404);
  EXPECT_EQ(Send(repository_.GetNode(kTemp / "recent")).status(), 200);
  EXPECT_EQ(Send(repository_.GetNode(kProfiles / "old")).status(), 200) << "published objects stay";

  // Starting an upload does the same for unfinished uploads: that of "old" goes, that of "recent"
  // stays, and this one is added.
  ASSERT_EQ(Send(repository_.PostContent(kProfiles / "old", "content")).status(), 200);
  folder_.Transact([](Database& database) {
    Rows uploads(database, "SELECT count(*) FROM content");
    ASSERT_TRUE(uploads.Next());
    EXPECT_EQ(uploads.Number(0), 2) << "the recent and the new upload";
  });
}

TEST_F(Repository, WhatHoldsVeryMuchIsGoneAtOnceAndClearedAwayInTime) {
  const Path book = CalibrationRoot() / "InkBooks" / "book";
  // Kept in a variable, because the same request is sent again after the deletion.
  const auto add = repository_.AddNode(book, Node("Color:InkBook"));
  ASSERT_EQ(Send(add).status(), 200);
  folder_.Transact([](Database& database) {
    // Counts from 1 to 12000 and joins each number with the one node called "book", which gives
    // 12000 inks below it. The values go in by position, so they must follow the order of the
    // table's columns.
    Change(database,
           "INSERT INTO node WITH RECURSIVE ink(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM ink WHERE i < "
           "12000) "
           "SELECT 'ink' || i, account, id, 'ink' || i, 'Color:Ink', state, modified, creator FROM node, ink "
           "WHERE name = 'book'");
  });
  // Counts by identifier, so inks whose book can no longer be reached are found too.
  const auto countInks = [&] {
    std::int64_t count = 0;
    folder_.Transact([&](Database& database) {
      Rows inks(database, "SELECT count(*) FROM node WHERE id LIKE 'ink%'");
      inks.Next();
      count = inks.Number(0);
    });
    return count;
  };
  ASSERT_EQ(Send(repository_.DeleteNode(book)).status(), 200);
  EXPECT_EQ(Send(repository_.GetNode(book)).status(), 404);
  EXPECT_EQ(Send(add).status(), 200) << "the name is free";
  // The deletion has answered although rows are still there, so it did not take the time to clear
  // them all.
  EXPECT_GT(countInks(), 0);
  // Three more changes are enough to clear the rest.
  for (int i = 0; i < 3; ++i)
    ASSERT_EQ(Send(repository_.AddNode(kTemp / std::to_string(i), Node("Color:Profile"))).status(), 200);
  EXPECT_EQ(countInks(), 0);
}

TEST_F(Repository, AFullDiskChangesNothing) {
  const Path path = kProfiles / "press";
  ASSERT_EQ(Send(repository_.AddNode(path, Node("Color:Profile"))).status(), 200);
  const std::string before = Content();
  // A property of a million characters, which cannot be stored within the limit set below.
  const auto set = repository_.SetProperty(path, {"note", std::string(1'000'000, 'x')});

  // Writing beyond the limit raises this signal, which would end the test program. When it is
  // ignored, the write fails with an error instead.
  signal(SIGXFSZ, SIG_IGN);
  rlimit usual;
  getrlimit(RLIMIT_FSIZE, &usual);
  // Only the soft limit is lowered. The hard one stays, so the process can raise its limit again
  // afterwards.
  const rlimit full{.rlim_cur = 200'000, .rlim_max = usual.rlim_max};
  setrlimit(RLIMIT_FSIZE, &full);
  EXPECT_EQ(Send(set).status(), 500);
  setrlimit(RLIMIT_FSIZE, &usual);
  signal(SIGXFSZ, SIG_DFL);

  // Read after the limit is lifted, so this compares what the failed write has left and not how
  // reading fares under it.
  EXPECT_EQ(Content(), before);
  EXPECT_EQ(Send(set).status(), 200);
}

// A failed expectation in the task needs a code of its own, or the test would take it for a
// missing right to mount and skip itself.
constexpr int kMayNotMount = 1, kFailed = 2;  // "unshare" answers the first, too

// On a small disk of its own, in the place where repositories of tests lie.
const TaskName fillADisk("fill a disk", [](const std::vector<std::string>&) {
  // Has to come before the repository is made, which would otherwise lie on the real disk. The
  // mount is seen only in the namespace that "unshare" has made.
  if (mount("none", "/dev/shm", "tmpfs", 0, "size=30m") != 0) return kMayNotMount;
  CloudRepository repository;
  const auto& user = repository.northPeople.at(Role::Users);
  const auto api = repository.As(user).GetRepoAPI(repository.north.repositoryId);
  std::vector<Path> objects;
  const auto addObjects = [&] {
    for (int status = 200; status == 200;) {
      objects.push_back(kProfiles / std::to_string(objects.size()));
      // The answer is ignored. When a name from an earlier round still has its node, the addition
      // is refused, but the node can take the stream.
      Send(api.AddNode(objects.back(), Node("Color:Profile")));
      status = StoreStream(api, objects.back(), "content", std::string(1'000'000, 'x'));
    }
    // The last object has no stream, as it did not fit, and is not counted among the whole ones.
    objects.pop_back();
  };
  const auto removeObjects = [&](std::size_t count) {
    for (; count > 0; --count, objects.pop_back())
      EXPECT_EQ(Send(api.DeleteNode(objects.back())).status(), 200);
  };
  for (int round = 0; round < 5; ++round) {
    addObjects();
    EXPECT_GT(objects.size(), 4);
    removeObjects(4);
  }
  std::ofstream other("/dev/shm/other");  // whatever else writes there
  // Flushing each piece makes a failed write show at once, so the loop ends when the disk takes no
  // more.
  while (other << std::string(1000, 'x') << std::flush) {
  }
  // From here on a deletion has to work without free space to write to, and so has the revocation
  // after it.
  removeObjects(objects.size());
  EXPECT_TRUE(repository.Administration().RevokeTokens(user.id));
  // The expectations failed in another process than the test's, so the exit code has to carry the
  // result across.
  return testing::Test::HasFailure() ? kFailed : 0;
});

TEST(Repositories, CanBeClearedOnAFullDisk) {
  // Resolved here, because the link leads to whatever program reads it.
  const std::string program = std::filesystem::read_symlink("/proc/self/exe");
  // As root of a namespace of its own, an ordinary user may mount a disk where the system allows
  // such namespaces.
  const int result =
      Process("/usr/bin/unshare", {"--map-root-user", "--mount", program, "--task", "fill a disk"}).Wait();
  if (result == kMayNotMount) GTEST_SKIP() << "Nobody may mount a disk here";
  EXPECT_EQ(result, 0);
}

TEST_F(Repository, OfTwoChangesMadeFromTheSameStateOneIsRefused) {
  const Path path = kProfiles / "press";
  ASSERT_EQ(Send(repository_.AddNode(path, Node({{"date", 1}}, "Color:Profile"))).status(), 200);
  auto colleague = As(Role::SuperUsers);
  // Read once for both authors, so both bulks rest on the same state.
  const int state = Send(repository_.GetNode(path)).result().at("state");

  // Uploads the bytes at once but only returns the bulk, so both uploads are there before either
  // bulk is sent.
  const auto publish = [&](const Cloud::RepoAPI& repository, const std::string& author) {
    const auto upload = Cloud::UploadContent(author, Send(repository.PostContent(path, "content")).result());
    return repository.Bulk(
        BulkMode::AllOrNothing,
        {repository.SetProperty(path, {"date", 2}, state), repository.SetProperty(path, {"author", author}),
         repository.PostContentStatus(path, upload.text, upload.size)});
  };
  const auto first = publish(repository_, "first"), second = publish(colleague, "second");
  // The second author is sent first, so it is the first whose state is out of date.
  EXPECT_EQ(Send(second).status(), 200);
  EXPECT_EQ(Send(first).status(), 412);
  EXPECT_EQ(Send(repository_.GetProperty(path, "author")).result(), "second");
  EXPECT_EQ(ReadStream(repository_, path, "content"), "second");
}

}  // namespace
