/*
 * Sends requests to a cloud repository as people of different roles and compares the statuses that
 * come back. A table pairs kinds of request with the roles that may make them; three tests run
 * through that table with different askers, and the others follow one rule each through a short
 * series of requests. A request is built first and sent later, sometimes twice, so what counts are
 * the rights at the time of sending. Objects are set up by somebody with enough rights before the
 * asker's turn, so that a refusal comes from the asker's rights and not from something absent.
 */
#include <gmock/gmock.h>

#include <filesystem>
#include <functional>

#include "platform/cloud/backend.h"
#include "platform/cloud/requests.h"
#include "platform/files/files.h"

namespace {

using Cloud::CalibrationRoot;
using Cloud::Node;
using Cloud::Path;
using Cloud::RepoAPI;
using Cloud::Request;
using Cloud::Role;
using nlohmann::json;
using Person = CloudRepository::Person;

const Path kBooks = CalibrationRoot() / "InkBooks";

// GoogleTest makes a new fixture for each test, so a test may change memberships, tokens and
// access lists without putting them back.
class Rights : public testing::Test {
 protected:
  // The repository is north's whoever asks. A person of another account thus knocks at a foreign
  // door, which the tests use on purpose.
  RepoAPI As(const Person& person) { return folder_.As(person).GetRepoAPI(folder_.north.repositoryId); }
  RepoAPI As(Role role) { return As(folder_.northPeople[role]); }
  std::string Id(Role role) { return folder_.northPeople[role].id; }

  CloudRepository folder_;
};

// The target of an operation. The upload is the text answered by an upload that PostContentStatus
// has not confirmed yet; it stays empty where no operation is expected to get that far.
struct Object {
  Path path;
  std::string id, upload;
};

// Building is kept apart from sending: prepare only returns the request, so one entry serves any
// asker and any object. Roles outside the allowed set are expected to get 403.
struct Operation {
  const char* name;
  std::function<Request(const RepoAPI&, const Object&)> prepare;
  std::set<Role> allowed;
};

const std::set<Role> kEverybody{Role::Owner, Role::SuperUsers, Role::Users, Role::ReadOnly};
const std::set<Role> kWriters{Role::Owner, Role::SuperUsers, Role::Users};
// The requests for managers are those that change who may do what. Someone who makes an object may
// send them for that object too, as its owner.
const std::set<Role> kManagers{Role::Owner, Role::SuperUsers};

// Each entry has to succeed on an object with a property "note", a stream "content" and a pending
// upload, or a 200 could not be told from a failure of another kind. The size 3 for
// PostContentStatus is the length of the uploaded "new". A new operation needs an entry here to be
// covered by the three tests that use the table.
const std::vector<Operation> kOperations{
    {"GetNode", [](auto& r, auto& o) { return r.GetNode(o.path); }, kEverybody},
    {"GetProperty", [](auto& r, auto& o) { return r.GetProperty(o.path, "note"); }, kEverybody},
    {"GetUserRoles", [](auto& r, auto& o) { return r.GetUserRoles(o.path); }, kEverybody},
    {"GetACL", [](auto& r, auto& o) { return r.GetACL(o.path); }, kEverybody},
    {"GetContent", [](auto& r, auto& o) { return r.GetContent(o.path, "content"); }, kEverybody},
    {"AddNode", [](auto& r, auto& o) { return r.AddNode(o.path / "ink", Node("Color:Ink")); }, kWriters},
    {"AddNodes",
     [](auto& r, auto& o) {
       return r.AddNodes(o.path, {{"ink", Node("Color:Ink")}});
     },
     kWriters},
    {"RenameNode", [](auto& r, auto& o) { return r.RenameNode(o.path, "renamed " + o.id); }, kWriters},
    {"MoveNode", [](auto& r, auto& o) { return r.MoveNode(o.path, CalibrationRoot() / "Temp"); }, kWriters},
    {"DeleteNode", [](auto& r, auto& o) { return r.DeleteNode(o.path, o.id); }, kWriters},
    {"DeleteNodeById", [](auto& r, auto& o) { return r.DeleteNodeById(o.id); }, kWriters},
    {"SetProperty",
     [](auto& r, auto& o) {
       return r.SetProperty(o.path, {"note", 2});
     },
     kWriters},
    {"DeleteProperty", [](auto& r, auto& o) { return r.DeleteProperty(o.path, "note"); }, kWriters},
    {"PostContent", [](auto& r, auto& o) { return r.PostContent(o.path, "content"); }, kWriters},
    {"PostContentStatus", [](auto& r, auto& o) { return r.PostContentStatus(o.path, o.upload, 3); },
     kWriters},
    {"JsonPatchNode",
     [](auto& r, auto& o) {
       return r.JsonPatchNode(o.path, {"Calibration Users", {"Calibration ReadOnly"}});
     },
     kManagers},
    {"DeletePropertyValues",
     [](auto& r, auto& o) {
       // The group is a member of the role of the same name from the start, so there is something
       // to take away.
       return r.DeletePropertyValues(o.path, "Calibration Users", {"Calibration Users"});
     },
     kManagers},
    {"SetACL",
     [](auto& r, auto& o) {
       return r.SetACL(o.path, {{"Role:Calibration Users", "allow-read"}});
     },
     kManagers},
};

TEST_F(Rights, EveryRequestNeedsItsRight) {
  // A lifetime of -1 second is over when the token is issued, so the test need not wait.
  const std::string expired = *folder_.Administration().IssueToken(Id(Role::Owner), std::chrono::seconds(-1));
  const Person revoked = folder_.AddPerson("Rolf", "Revoked");
  // As an owner this person could do everything; a 401 can therefore come from the revoked token
  // alone.
  ASSERT_TRUE(folder_.Administration().SetMembership(folder_.north.accountId, revoked.id, Role::Owner));
  ASSERT_TRUE(folder_.Administration().RevokeTokens(revoked.id));

  // One who sends every operation: the status he should get for it, and what has to happen to the
  // object before he asks, which is nothing unless given.
  struct Asker {
    std::string name;
    Person person;
    std::function<int(const Operation&)> expected;
    std::function<void(const Path&)> prepare = [](const Path&) {};
  };
  // Turns a role into the expected status, e.g. Users gives 200 for SetProperty and 403 for
  // SetACL. The inner lambda copies the role because it is called after this one has returned.
  const auto may = [](Role role) {
    return [=](const Operation& operation) { return operation.allowed.contains(role) ? 200 : 403; };
  };
  std::vector<Asker> askers;
  for (const auto& [role, person] : folder_.northPeople)
    askers.push_back({Cloud::RoleName(role), person, may(role)});
  // A role on one object holds there, whatever the group's is.
  const auto name = [&](Role role, const Person& person) {
    // Role and person are copied, as the lambda runs long after the call that made it. A failed
    // assertion in it leaves the lambda only, and the test goes on.
    return [=, this](const Path& path) {
      ASSERT_EQ(Send(As(Role::Owner).JsonPatchNode(path, {Cloud::RoleName(role), {person.id}})).status(),
                200);
    };
  };
  // The first role is the person's in the account, the second the one he gets on the object, and
  // the second decides. It can take away as well as give: a user named as a reader gets 403 for
  // SetProperty, a reader named as a user gets 200.
  for (const auto& [group, role] : {std::pair(Role::Users, Role::ReadOnly),
                                    {Role::SuperUsers, Role::ReadOnly},
                                    {Role::ReadOnly, Role::Users},
                                    {Role::Users, Role::SuperUsers}}) {
    const Person& person = folder_.northPeople[group];
    askers.push_back(
        {Cloud::RoleName(group) + " as " + Cloud::RoleName(role), person, may(role), name(role, person)});
  }
  // The exception to the rule above: an owner of the account keeps all his rights even where he is
  // named as a reader.
  askers.push_back({"an owner as a reader", folder_.northPeople[Role::Owner], may(Role::Owner),
                    name(Role::ReadOnly, folder_.northPeople[Role::Owner])});
  // Being an owner counts in one's own account only, so even reading is refused here.
  askers.push_back({"another account's owner", folder_.southPeople[Role::Owner], [](auto&) { return 403; }});
  const std::map<std::string, std::string> tokens{{"no token", ""},
                                                  {"an expired token", expired},
                                                  {"a revoked token", revoked.token},
                                                  {"an unknown token", "not a token"}};
  // These askers have nothing but a token. It is looked at before any rights, hence 401 for every
  // operation and not 403.
  for (const auto& [name, token] : tokens) askers.push_back({name, {{}, token}, [](auto&) { return 401; }});

  // None of the askers makes the objects himself. A maker owns what he made, so a user would get
  // 200 for SetACL where his role alone gives 403.
  const auto creator = As(folder_.traveller);
  std::string messages;
  for (const Operation& operation : kOperations) {
    for (const Asker& asker : askers) {
      // Every pair of operation and asker gets an object of its own, since deleting, moving or
      // renaming uses it up. The name joins both, e.g. "GetNodeno token", so that no two collide.
      Object object{kBooks / (operation.name + asker.name), {}, {}};
      const auto added = Send(creator.AddNode(object.path, Node({{"note", 1}}, "Color:InkBook")));
      ASSERT_EQ(added.status(), 200) << added.message();
      object.id = added.result().at("id");
      // The role on the object has to be set before the asker's request is sent; the creator can
      // still store content afterwards.
      asker.prepare(object.path);
      ASSERT_EQ(StoreStream(creator, object.path, "content", "old"), 200);
      // A second upload is left unconfirmed, because confirming it is what PostContentStatus is
      // tested for. StoreStream would already have done that step.
      const json target = Send(creator.PostContent(object.path, "content")).result();
      object.upload = Cloud::UploadContent("new", target).text;

      const auto response = Send(operation.prepare(As(asker.person), object));
      // GetContent succeeds with 303 and the address of the bytes, which counts as 200 here.
      const int status = response.status() == 303 ? 200 : response.status();
      // A reader of the account has no place to move his one object to.
      if (asker.name == "Calibration ReadOnly as Calibration Users" &&
          operation.name == std::string("MoveNode"))
        EXPECT_EQ(status, 403);
      else
        EXPECT_EQ(status, asker.expected(operation)) << operation.name << " by " << asker.name;
      // All answers are gathered, refusals included, to search them for tokens at the end. The
      // result is read only after a 200.
      messages += response.message() + (response.status() == 200 ? response.result().dump() : "");
    }
  }

  messages += folder_.As(revoked).GetString();
  std::string stored;
  // Takes the files directly in the folder, not those in folders below it; one that cannot be read
  // adds nothing.
  for (const auto& file : std::filesystem::directory_iterator(folder_.Folder()))
    stored += ReadFile(file.path().string()).value_or("");
  for (const Asker& asker : askers) {
    // An empty text is found at position 0 of any text, so without this line the asker with no
    // token would fail both checks.
    if (asker.person.token.empty()) continue;
    EXPECT_EQ(messages.find(asker.person.token), std::string::npos);
    EXPECT_EQ(stored.find(asker.person.token), std::string::npos);
  }
}

// Whoever may change one object could else put there what others take for their own.
TEST_F(Rights, OnOnePlaceBringNothingThereThatLivesElsewhere) {
  const struct {
    const char *type, *folder, *holder;  // where its nodes lie: directly in a folder, or in objects of a type
  } kinds[] = {{"Color:InkBook", "InkBooks", ""},
               {"Color:Ink", "", "Color:InkBook"},
               {"Color:Profile", "Profiles", ""},
               {"Color:Strategy", "Strategies", ""},
               {"Color:InkLimitation", "InkLimitations", ""},
               {"Calibration:DotGainCurve", "DotGainCurves", ""},
               {"Calibration:ReferenceCurve", "ReferenceCurves", ""},
               {"Calibration:CurveStrategy", "CurveStrategies", ""},
               {"Calibration:CalvoraCurveSet", "CalvoraCurveSets", ""},
               {"Calibration:Screen", "Screens", ""}};
  const auto owner = As(Role::Owner);
  // MoveNode needs something to move, and it keeps its name: moved into a parent, the draft lies
  // at parent / "new", the same path that the other two ways of adding use.
  const Path draft = CalibrationRoot() / "Temp" / "new";
  for (const auto& place : kinds) {
    // A kind without a folder of its own is no place to try, but it still takes part in the inner
    // loop as a newcomer.
    if (!*place.folder) continue;
    const Path folder = CalibrationRoot() / place.folder, object = folder / "object";
    // The object comes first, because half of the parents tried below are the object itself.
    std::vector<Request> requests{owner.AddNode(object, Node(place.type))};
    std::vector<std::pair<Request, int>> expected;
    for (const auto& [type, home, holder] : kinds) {
      const Node node(type);
      // In InkBooks a Color:InkBook belongs directly in the folder and a Color:Ink in the object,
      // a book; any other pair should give 409. In Profiles only a Color:Profile directly in the
      // folder is at home.
      const std::pair<Path, bool> parents[] = {{folder, place.folder == std::string(home)},
                                               {object, place.type == std::string(holder)}};
      for (const auto& [parent, isHome] : parents) {
        requests.push_back(owner.AddNode(draft, node));
        for (const Request& request :
             {owner.AddNode(parent / "new", node), owner.AddNodes(parent, {{"new", node}}),
              owner.MoveNode(draft, parent)}) {
          expected.emplace_back(request, isHome ? 200 : 409);
          // Deleting after each attempt frees the name "new", so that the next one is not refused
          // as a duplicate. Where the attempt was refused, the deletion fails too, which does no
          // harm.
          requests.insert(requests.end(), {request, owner.DeleteNode(parent / "new")});
        }
        // Clears the draft when the move was refused; after a move that went through there is
        // nothing left to delete.
        requests.push_back(owner.DeleteNode(draft));
      }
    }
    // Continue is needed because many of these requests are meant to fail. The 200 is for the
    // whole batch and says nothing of its parts, so their responses are read one by one below.
    ASSERT_EQ(Send(owner.Bulk(Cloud::BulkMode::Continue, requests)).status(), 200);
    for (const auto& [request, status] : expected)
      EXPECT_EQ(request->GetResponse().status(), status)
          << place.folder << ": " << request->GetResponse().message();
  }
  // A folder that does not exist gives 404, unlike a wrong one, which gives 409.
  EXPECT_EQ(Send(owner.AddNode(CalibrationRoot() / "Elsewhere" / "new", Node("Color:Profile"))).status(),
            404);
}

// Repositories of old have taken in anything anywhere.
TEST_F(Rights, OfOwnersReachWhatLiesWhereNothingOfItsKindBelongs) {
  const Path press = CalibrationRoot() / "Profiles" / "press", twin = kBooks / "book" / "press",
             drawer = CalibrationRoot() / "Drawer";
  const auto owner = As(Role::Owner);
  // The note keeps the type a node was made with, which later tells the three nodes named "press"
  // apart when all have the same type.
  for (const auto& [path, type] : {std::pair(press, "Color:Profile"),
                                   {kBooks / "book", "Color:InkBook"},
                                   {twin, "Color:Ink"},
                                   {CalibrationRoot() / "Screens" / "press", "Calibration:Screen"}})
    ASSERT_EQ(Send(owner.AddNode(path, Node({{"note", type}}, type))).status(), 200);
  // Written straight into the database, because AddNode would refuse such places with 409.
  // Afterwards a profile lies in a book and another in a folder named Drawer.
  folder_.Transact([](Cloud::Local::Database& database) {
    Change(database, "UPDATE node SET type = 'Color:Profile' WHERE name = 'press'");
    Change(database, "UPDATE node SET name = 'Drawer' WHERE name = 'Screens'");
  });

  using Cloud::Field;
  using enum Cloud::PropertyType;
  // Three nodes now match type and name, but only the one in Profiles is found; the search passes
  // over those in the wrong places.
  const auto found = folder_.As(folder_.northPeople[Role::Users])
                         .GetSearchAPI()
                         .QueryAndSelect(folder_.north.accountId,
                                         Field(Attribute, "nodeType") == "Color:Profile" &&
                                             Field(Attribute, "name") == "press" &&
                                             Field(Boolean, "isTempCalibrationObject") != true,
                                         {{Text, "note"}});
  EXPECT_EQ(found.result().hits, std::vector<json>({{{"note", "Color:Profile"}}}));
  EXPECT_EQ(Send(owner.GetProperty(twin, "note")).result(), "Color:Ink");
  // What lies in the drawer goes before the drawer, so that each is still at its path when its
  // turn comes.
  for (const Path& path : {twin, drawer / "press", drawer})
    EXPECT_EQ(Send(owner.DeleteNode(path)).status(), 200) << path.ToString();
  // The deletions by path have not touched the node of the same name and type in its proper
  // folder.
  EXPECT_EQ(Send(owner.GetNode(press)).status(), 200);
}

TEST_F(Rights, TheyEndWithTheNextRequest) {
  const Path path = kBooks / "book";
  ASSERT_EQ(Send(As(Role::Owner).AddNode(path, Node("Color:InkBook"))).status(), 200);
  const auto user = As(Role::Users);
  // The same request is sent before and after the change of role, which shows that the rights are
  // not fixed when it is built.
  const auto change = user.SetProperty(path, {"note", 1});
  EXPECT_EQ(Send(change).status(), 200);
  ASSERT_TRUE(
      folder_.Administration().SetMembership(folder_.north.accountId, Id(Role::Users), Role::ReadOnly));
  EXPECT_EQ(Send(change).status(), 403);
  EXPECT_EQ(Send(user.GetNode(path)).status(), 200);
  // Without a role the person is still known, hence 403; only revoking the token turns that into
  // 401. The other way round, the 401 would hide the 403.
  ASSERT_TRUE(folder_.Administration().SetMembership(folder_.north.accountId, Id(Role::Users), Role::None));
  EXPECT_EQ(Send(user.GetNode(path)).status(), 403);
  ASSERT_TRUE(folder_.Administration().RevokeTokens(Id(Role::Users)));
  EXPECT_EQ(Send(user.GetNode(path)).status(), 401);
}

TEST_F(Rights, WhoMakesAnObjectDecidesWhoUsesIt) {
  const Path path = kBooks / "private", ink = path / "ink", other = kBooks / "other";
  const auto creator = As(Role::Users), colleague = As(folder_.traveller), reader = As(Role::ReadOnly);
  for (const auto& [made, type] :
       {std::pair(path, "Color:InkBook"), {ink, "Color:Ink"}, {other, "Color:InkBook"}})
    ASSERT_EQ(Send(creator.AddNode(made, Node(type))).status(), 200);
  // To begin with, the colleague may write because his group has the role of a user on the book.
  EXPECT_EQ(Send(colleague.SetProperty(ink, {"note", 1})).status(), 200);

  // Takes the group off this one book. The maker may do so as its owner, though his role in the
  // account is only that of a user.
  EXPECT_EQ(Send(creator.DeletePropertyValues(path, "Calibration Users", {"Calibration Users"})).status(),
            200);
  EXPECT_EQ(Send(colleague.GetNode(path)).status(), 403);
  EXPECT_EQ(Send(colleague.GetNode(ink)).status(), 403) << "the inks of a book follow the book";
  EXPECT_EQ(Send(colleague.SetProperty(other, {"note", 1})).status(), 200);
  // The readers' group still has its own role on the book, so readers see what a colleague with
  // more rights in the account no longer does.
  EXPECT_EQ(Send(reader.GetNode(path)).status(), 200);

  const std::string guest = folder_.traveller.id;
  // Now the colleague is named himself, as a reader: he can read the ink again through the book,
  // but not change it.
  EXPECT_EQ(Send(creator.JsonPatchNode(path, {"Calibration ReadOnly", {guest}})).status(), 200);
  EXPECT_EQ(Send(colleague.GetNode(ink)).status(), 200);
  EXPECT_EQ(Send(colleague.SetProperty(ink, {"note", 1})).status(), 403);

  // Asked of the ink, the answer shows what it takes over from the book. Calibration Users is
  // absent since its last member was removed.
  const json roles = Send(creator.GetUserRoles(ink)).result().at("effectiveRoles");
  std::vector<std::string> owners{"Owner", Id(Role::Users)}, readers{"Calibration ReadOnly", guest};
  // The ids are known only at run time, so their place beside the group names is not fixed;
  // sorting gives the order to compare with.
  std::ranges::sort(owners);
  std::ranges::sort(readers);
  EXPECT_EQ(roles, json({{"Owner", owners},
                         {"Calibration SuperUsers", {"Calibration SuperUsers"}},
                         {"Calibration ReadOnly", readers}}));

  // Requests that are refused, or that ask for what is already so, must leave this number as it
  // is. The first two cases succeed with 200 and still change nothing.
  const int state = Send(creator.GetNode(path)).result().at("state");
  const struct {
    const char* what;
    Request request;
    int status;
  } cases[] = {
      {"a member once more", creator.JsonPatchNode(path, {"Calibration ReadOnly", {guest}}), 200},
      {"an absent member", creator.DeletePropertyValues(path, "Calibration Users", {guest}), 200},
      {"a stranger",
       creator.JsonPatchNode(path, {"Calibration Users", {folder_.southPeople[Role::Users].id}}), 404},
      {"another owner", creator.JsonPatchNode(path, {"Owner", {guest}}), 403},
      {"an owner less", creator.DeletePropertyValues(path, "Owner", {"Owner"}), 403},
      {"an unknown role", creator.JsonPatchNode(path, {"Calibration Guests", {guest}}), 404},
      {"no text", creator.JsonPatchNode(path, {"Calibration Users", {1}}), 422},
  };
  for (const auto& [what, request, status] : cases) EXPECT_EQ(Send(request).status(), status) << what;
  EXPECT_EQ(Send(creator.GetNode(path)).result().at("state"), state) << "none of them changed anything";
}

TEST_F(Rights, WhoMadeAnObjectOwnsItUntilHeIsAReader) {
  const auto maker = As(Role::Users);
  for (const Operation& operation : kOperations) {
    for (const Role role : {Role::Users, Role::ReadOnly}) {
      // The round before may have left the maker a reader, who could not add the next object.
      ASSERT_TRUE(
          folder_.Administration().SetMembership(folder_.north.accountId, Id(Role::Users), Role::Users));
      Object object{kBooks / (operation.name + Cloud::RoleName(role)), {}, {}};
      object.id = Send(maker.AddNode(object.path, Node({{"note", 1}}, "Color:InkBook"))).result().at("id");
      ASSERT_EQ(StoreStream(maker, object.path, "content", "old"), 200);
      const json target = Send(maker.PostContent(object.path, "content")).result();
      object.upload = Cloud::UploadContent("new", target).text;
      ASSERT_TRUE(folder_.Administration().SetMembership(folder_.north.accountId, Id(Role::Users), role));

      const int status = Send(operation.prepare(maker, object)).status();
      // As a user he may do everything with his own object, SetACL included. As a reader he keeps
      // only what readers may do, although he made it.
      const bool isAllowed = role == Role::Users || operation.allowed.contains(role);
      EXPECT_EQ(status == 303 ? 200 : status, isAllowed ? 200 : 403)
          << operation.name << " " << static_cast<int>(role);
      // Checked for one operation only, as some others have removed or moved the object by now.
      if (std::string(operation.name) != "GetUserRoles") continue;
      const json owners =
          Send(As(Role::Owner).GetUserRoles(object.path)).result().at("effectiveRoles").at("Owner");
      // The comparison with a bool asks for exactly one entry while he is a user and none once he
      // is a reader.
      EXPECT_EQ(std::ranges::count(owners, json(Id(Role::Users))), role == Role::Users);
    }
  }
}

TEST_F(Rights, PeopleAreKnownToTheirAccountAlone) {
  const std::string standard = folder_.standardColorData.accountId, owner = Id(Role::Owner);
  // Makes north's owner a member of a second account, so that he can be asked about there.
  ASSERT_TRUE(folder_.Administration().SetMembership(standard, owner, Role::Owner));
  const Person stranger = folder_.AddPerson("Stella", "Stranger");
  const struct {
    const Person& person;
    const std::string& account;
    int members, known, addresses;  // below 0: the status
  } cases[] = {{folder_.northPeople[Role::ReadOnly], folder_.north.accountId, 9, 2, 2},
               {folder_.northPeople[Role::Owner], standard, 6, 2, 5},
               {stranger, standard, 4, 1, 0},
               {folder_.southPeople[Role::Owner], folder_.south.accountId, 9, 1, 0},
               {stranger, folder_.north.accountId, -403, -403, -403}};
  ASSERT_EQ(Send(As(Role::Users).AddNode(kBooks / "book", Node("Color:InkBook"))).status(), 200);
  // Gives the length of the list, or the status as a negative number, so that one column of the
  // table can hold both: a refusal is -403.
  const auto count = [](const auto& answer, const auto& list) {
    return answer.status() == 200 ? static_cast<int>(list(answer.result()).size()) : -answer.status();
  };
  const auto itself = [](const auto& list) { return list; };
  for (const auto& [person, account, members, known, addresses] : cases) {
    const auto backend = Cloud::MakeBackend(folder_.Domain(), {{"VanuCloud-Token", person.token}});
    EXPECT_EQ(count(backend->GetMembers(account), itself), members);
    // One id comes twice and one belongs to nobody, so of four at most two come back: the person
    // and the role. Someone who may not know the person gets the role alone.
    EXPECT_EQ(count(backend->GetUsers(account, {owner, owner, "Owner", "unknown"}), itself), known);
    const Cloud::Field email(Cloud::PropertyType::Text, "createdByEmail");
    const auto found = backend->Search(account, email != json(), {email}, 100, {});
    EXPECT_EQ(count(found,
                    [](const Cloud::Hits& hits) {
                      std::vector<json> told = hits.hits;
                      // A hit whose address is withheld comes back as an empty object. It is left
                      // out, so that only addresses really told are counted.
                      std::erase_if(told, [](const json& hit) { return hit.empty(); });
                      return told;
                    }),
              addresses);
  }
}

TEST_F(Rights, AnAccessListSaysWhatARoleMayDo) {
  const auto owner = As(Role::Owner), user = As(Role::Users);
  // The first entry of a list holds the asker's own rights; at() throws if there is none.
  const auto rightsOf = [](const RepoAPI& repository, const Path& path) {
    return Cloud::AccessControlListFromJson(Send(repository.GetACL(path)).result()).at(0).second;
  };
  EXPECT_EQ(rightsOf(user, CalibrationRoot()),
            "allow-read|allow-write|allow-delete|allow-create|allow-download");

  const std::vector<std::pair<std::string, std::string>> list{
      {"Role:Calibration Users", "allow-read|allow-write"}, {Id(Role::Users), "allow-manage-write"}};
  ASSERT_EQ(Send(owner.SetACL(CalibrationRoot(), list)).status(), 200);
  auto expected = list;
  // The user's own entry joins what he has by role and by name: read and write from the first,
  // manage-write from the second.
  expected.insert(expected.begin(), {Id(Role::Users), "allow-read|allow-write|allow-manage-write"});
  EXPECT_EQ(Cloud::AccessControlListFromJson(Send(user.GetACL(CalibrationRoot())).result()), expected);
  EXPECT_EQ(rightsOf(As(Role::SuperUsers), CalibrationRoot()), "") << "the list replaces the one before";

  // Even an empty list leaves an owner all his rights, so he cannot lock himself out; a user is
  // left with none.
  ASSERT_EQ(Send(owner.SetACL(CalibrationRoot(), {})).status(), 200);
  EXPECT_EQ(rightsOf(owner, CalibrationRoot()),
            "allow-read|allow-write|allow-delete|allow-create|allow-download|allow-manage-write");
  EXPECT_EQ(rightsOf(user, CalibrationRoot()), "");
}

TEST_F(Rights, WhatHoldsForTheAccountHoldsForObjectsThatWereThereBefore) {
  const Path path = kBooks / "book";
  ASSERT_EQ(Send(As(Role::Users).AddNode(path, Node("Color:InkBook"))).status(), 200);
  const auto owner = As(Role::Owner);
  // The list leaves out the super users and gives users no right to delete. The second request
  // lets the super users in again as members of Calibration Users, which is why SetProperty works
  // for them below.
  const Request requests[] = {
      owner.SetACL(CalibrationRoot(), {{"Role:Calibration Users", "allow-read|allow-write"},
                                       {"Role:Calibration ReadOnly", "allow-read"}}),
      owner.JsonPatchNode(CalibrationRoot(), {"Calibration Users", {"Calibration SuperUsers"}})};
  for (const Request& request : requests) ASSERT_EQ(Send(request).status(), 200);
  EXPECT_EQ(Send(As(Role::SuperUsers).SetProperty(path, {"note", 1})).status(), 200);
  EXPECT_EQ(Send(As(folder_.traveller).DeleteNode(path)).status(), 403);
  EXPECT_EQ(Send(As(Role::Users).DeleteNode(path)).status(), 200) << "who made it stays an owner";
}

TEST_F(Rights, AFolderHidesWhatIsMovedIntoIt) {
  const Path draft = CalibrationRoot() / "Temp" / "book";
  const auto user = As(Role::Users), reader = As(Role::ReadOnly);
  // One book is in the folder before it is hidden and one comes later, to show that both follow
  // the folder.
  for (const Path& path : {draft, kBooks / "other"})
    ASSERT_EQ(Send(user.AddNode(path, Node("Color:InkBook"))).status(), 200);
  const auto hide =
      As(Role::Owner).DeletePropertyValues(kBooks, "Calibration ReadOnly", {"Calibration ReadOnly"});
  ASSERT_EQ(Send(hide).status(), 200);
  ASSERT_EQ(Send(user.MoveNode(draft, kBooks)).status(), 200);
  EXPECT_EQ(Send(reader.GetNode(kBooks / "book")).status(), 403);
  EXPECT_EQ(Send(reader.GetNode(kBooks / "other")).status(), 403);
}

TEST_F(Rights, AMoveGivesNone) {
  const Path own = kBooks / "own", book = kBooks / "book";
  const auto user = As(Role::Users);
  ASSERT_EQ(Send(user.AddNode(own, Node("Color:InkBook"))).status(), 200);
  ASSERT_EQ(Send(As(folder_.traveller).AddNode(book, Node("Color:InkBook"))).status(), 200);
  ASSERT_EQ(Send(user.AddNode(book / "ink", Node("Color:Ink"))).status(), 200);
  // In his own book the ink would be his, so the move would give him rights that he lacks now,
  // although he added the ink himself.
  EXPECT_EQ(Send(user.MoveNode(book / "ink", own)).status(), 403)
      << "the owner of a book owns what lies in it";
  // Moving the whole book gains him nothing, so the role of a user is enough.
  EXPECT_EQ(Send(user.MoveNode(book, CalibrationRoot() / "Temp")).status(), 200);
}

TEST_F(Rights, EverybodyIsAReaderOfStandardColourData) {
  const std::string& id = folder_.standardColorData.repositoryId;
  const Person maker = folder_.AddPerson("Mara", "Maker"), stranger = folder_.AddPerson("Stella", "Stranger");
  ASSERT_TRUE(
      folder_.Administration().SetMembership(folder_.standardColorData.accountId, maker.id, Role::Users));
  const auto owner = folder_.As(maker).GetRepoAPI(id);
  for (const Operation& operation : kOperations) {
    // One object serves both askers, since every operation that would change it is refused. The
    // upload may stay empty because the refusal comes before it matters.
    Object object{kBooks / operation.name, {}, {}};
    object.id = Send(owner.AddNode(object.path, Node({{"note", 1}}, "Color:InkBook"))).result().at("id");
    ASSERT_EQ(StoreStream(owner, object.path, "content", "old"), 200);
    // Neither has a role in this account: one belongs to none, the other owns a different one.
    // Both can read, where a foreign owner gets 403 in north.
    for (const Person& person : {stranger, folder_.northPeople[Role::Owner]}) {
      const int status = Send(operation.prepare(folder_.As(person).GetRepoAPI(id), object)).status();
      EXPECT_EQ(status == 303 ? 200 : status, operation.allowed.contains(Role::ReadOnly) ? 200 : 403)
          << operation.name;
    }
  }
}

}  // namespace
