/*
 * Puts nodes into a local repository and checks which of them a search finds, what the hits carry
 * and how totals and pages come out. Nodes go in through repository_ and are sought through
 * search_, both for the same user of north; some tests also write to the SQLite tables directly,
 * to set up contents and ids of their own choosing. Find expects status 200 and returns the
 * result, while FindAsServersDo asks a backend with bounded time and memory and leaves the status
 * to its caller. A next page is asked for with the nodeId of the last hit so far.
 */
#include <gmock/gmock.h>

#include <sqlite3.h>

#include <random>

#include "platform/cloud/local/local_backend.h"
#include "platform/cloud/requests.h"
#include "server/http_server.h"
#include "server/store.h"

namespace {

using Cloud::CalibrationRoot;
using Cloud::Field;
using Cloud::Node;
using Cloud::Path;
using Cloud::PropertyType;
using Cloud::Query;
using Cloud::Role;
using nlohmann::json;

class Search : public testing::Test {
 protected:
  // An empty after starts with the first hit. A status other than 200 marks the test as failed but
  // doesn't stop it, so the caller still goes on with the result.
  Cloud::Hits Find(const Query& query, const std::vector<Field>& fields = {}, int limit = 10000,
                   const std::string& after = {}) {
    const auto response = search_.QueryAndSelect(folder_.north.accountId, query, fields, limit, after);
    EXPECT_EQ(response.status(), 200) << response.message();
    return response.result();
  }

  // With the room that a server has for each answer.
  auto FindAsServersDo(const Query& query, const std::vector<Field>& fields) {
    // The backend gets only a pointer to the allowance. It is a temporary that ends with the
    // return statement, before this variable does.
    Cloud::Local::Allowance allowance{.time = std::chrono::minutes(1), .memory = Server::Limits().answer};
    return Cloud::Local::LocalBackend({}, Server::OpenStore(folder_.Store()), user_.token, &allowance)
        .Search(folder_.north.accountId, query, fields, 10, {});
  }

  int added_ = 0;
  // The order of these members matters: user_ refers into folder_, and the two interfaces below
  // are made from both while the fixture is constructed.
  CloudRepository folder_;
  const CloudRepository::Person& user_ = folder_.northPeople[Role::Users];
  Cloud::RepoAPI repository_ = folder_.As(user_).GetRepoAPI(folder_.north.repositoryId);
  Cloud::SearchAPI search_ = folder_.As(user_).GetSearchAPI();
};

TEST_F(Search, HitsLackWhatIsNestedTooDeeply) {
  const Path path = CalibrationRoot() / "Profiles" / "press";
  ASSERT_EQ(Send(repository_.AddNode(path, Node({{"inkList", "deep"}, {"format", "icc"}}, "Color:Profile")))
                .status(),
            200);
  // As many closing brackets follow, which makes 400,000 characters of valid JSON; only the depth
  // is unusual.
  constexpr int kLevels = 200'000;
  folder_.Transact([](Cloud::Local::Database& database) {
    Change(database, "UPDATE property SET value = ? WHERE name = 'inkList'",
           std::string(kLevels, '[') + std::string(kLevels, ']'));
  });

  const auto hits = Find(Field(PropertyType::Attribute, "name") == "press",
                         {{PropertyType::Nested, "inkList"}, {PropertyType::Text, "format"}})
                        .hits;
  // The unreadable property is left out, but the node is still a hit and keeps its other field.
  // Asked for by itself, the same property is an error.
  EXPECT_EQ(hits, (std::vector<json>{{{"format", "icc"}}}));
  EXPECT_EQ(Send(repository_.GetProperty(path, "inkList")).status(), 500);
}

TEST_F(Search, HitsCarryWhatTheNodeHasOfTheFields) {
  const Path path = CalibrationRoot() / "InkBooks" / "book";
  const json standard = {{"masterStandard", {{"inkName", "Warm Red"}, {"bookName", "Solids"}}}, {"kind", 2}};
  const auto added = Send(repository_.AddNode(
      path, Node({{"standardization", standard}, {"contentCreationInfo.lastModifiedDate", "now"}},
                 "Color:InkBook")));
  for (const char* stream : {"preview", "content", "atlas"})
    ASSERT_EQ(StoreStream(repository_, path, stream, "x"), 200);
  // A second store of "content" makes its version 2, which contentVersion must show below. The
  // other two streams are listed by name in customContent, sorted and without "content".
  ASSERT_EQ(StoreStream(repository_, path, "content", "y"), 200);

  const Field id(PropertyType::Attribute, "nodeId");
  // Two of the fields have no value: "missing" isn't on the node, and "standardization.kind.none"
  // looks below a number. Both must be absent from the hit rather than null. Nested fields come
  // back as one object under "standardization", holding just the parts asked for, so bookName is
  // not in it; the dotted name of a Text field stays a single key.
  json hit =
      Find(id == added.result().at("id"), {id,
                                           {PropertyType::Attribute, "nodeType"},
                                           {PropertyType::Integer, "state"},
                                           {PropertyType::Attribute, "createdBy"},
                                           {PropertyType::Text, "createdByFirstName"},
                                           {PropertyType::Text, "createdByLastName"},
                                           {PropertyType::Text, "createdByEmail"},
                                           {PropertyType::Plain, "repo-accountNumber"},
                                           {PropertyType::Plain, "repo-repositoryID"},
                                           {PropertyType::Boolean, "isTempCalibrationObject"},
                                           {PropertyType::Integer, "contentVersion"},
                                           {PropertyType::Json, "customContent"},
                                           {PropertyType::Text, "contentCreationInfo.lastModifiedDate"},
                                           {PropertyType::Text, "missing"},
                                           {PropertyType::Attribute, "modificationDate"},
                                           {PropertyType::Nested, "standardization.masterStandard.inkName"},
                                           {PropertyType::Nested, "standardization.kind"},
                                           {PropertyType::Nested, "standardization.kind.none"}})
          .hits.at(0);
  // The time differs with each run, so only its form is checked, down to three digits of a second,
  // and it is removed before the whole hit is compared.
  const std::string date = hit.at("modificationDate");
  EXPECT_THAT(date, testing::MatchesRegex("20..-..-..T..:..:..\\....Z"));
  hit.erase("modificationDate");
  EXPECT_EQ(hit, json({{"nodeId", added.result().at("id")},
                       {"nodeType", "Color:InkBook"},
                       {"state", 5},
                       {"createdBy", user_.id},
                       {"createdByFirstName", "Ugo"},
                       {"createdByLastName", "North"},
                       {"createdByEmail", "Ugo@North.example"},
                       {"repo-accountNumber", folder_.north.accountId},
                       {"repo-repositoryID", folder_.north.repositoryId},
                       {"isTempCalibrationObject", false},
                       {"contentVersion", 2},
                       {"customContent", {"atlas", "preview"}},
                       {"contentCreationInfo.lastModifiedDate", "now"},
                       {"standardization", {{"masterStandard", {{"inkName", "Warm Red"}}}, {"kind", 2}}}}));

  // Each total is 0 or 1, as the book is the one node in question. The stored kind is the integer
  // 2 and must equal 2.0, whereas comparing an absent field with null finds nothing. In the last
  // case an empty query stands on one side of && and of ||: it must drop out of both, leaving the
  // comparison of the id.
  const struct {
    const char* what;
    Query query;
    int total;
  } cases[] = {
      {"nested texts ignore case",
       Field(PropertyType::Nested, "standardization.masterStandard.inkName") == "warm RED", 1},
      {"other texts don't", Field(PropertyType::Text, "contentCreationInfo.lastModifiedDate") == "Now", 0},
      {"numbers are equal by value", Field(PropertyType::Nested, "standardization.kind") == 2.0, 1},
      {"a missing field equals nothing", Field(PropertyType::Text, "missing") == json(), 0},
      {"an empty query adds nothing", Query::sEmpty && (id == added.result().at("id") || Query::sEmpty), 1},
  };
  for (const auto& [what, query, total] : cases) EXPECT_EQ(Find(query).total, total) << what;
}

TEST_F(Search, FindsWhatTheUserMayReadInEveryAccount) {
  const auto south = folder_.As(folder_.southPeople[Role::Users]).GetRepoAPI(folder_.south.repositoryId);
  const Path path = CalibrationRoot() / "Profiles" / "press", draft = CalibrationRoot() / "Temp" / "press";
  ASSERT_EQ(Send(repository_.AddNode(path, Node("Color:Profile"))).status(), 200);
  ASSERT_EQ(Send(repository_.AddNode(draft, Node("Color:Profile"))).status(), 200);
  ASSERT_EQ(Send(south.AddNode(path, Node("Color:Profile"))).status(), 200);

  const Query profiles = Field(PropertyType::Attribute, "nodeType") == "Color:Profile";
  const Query published = Field(PropertyType::Boolean, "isTempCalibrationObject") != true;
  // Puts total and failure into one number: a refusal comes out as its negative status, such as
  // -403, and can't be mistaken for a total.
  const auto total = [&](const CloudRepository::Person& person, const std::string& account,
                         const Query& query) {
    const auto response = folder_.As(person).GetSearchAPI().QueryAndSelect(account, query, {});
    return response.status() == 200 ? response.result().total : -response.status();
  };
  EXPECT_EQ(total(user_, folder_.north.accountId, profiles), 2);
  EXPECT_EQ(total(user_, folder_.north.accountId, profiles && published), 1);
  // With an empty account the search covers all accounts that the person may read: one published
  // profile for this user, but two for the traveller, from north and south.
  EXPECT_EQ(total(user_, {}, profiles && published), 1);
  EXPECT_EQ(total(folder_.traveller, {}, profiles && published), 2);
  EXPECT_EQ(total(user_, {}, Field(PropertyType::Attribute, "nodeType") == "Color:Ink"), 3)
      << "standard colour data";
  EXPECT_EQ(total(user_, folder_.south.accountId, profiles), -403);
  EXPECT_EQ(total(user_, "none", profiles), -404);

  // Taking this value off the profile hides it from the traveller, whose total in north becomes 0,
  // while the user of north still finds it.
  ASSERT_EQ(Send(repository_.DeletePropertyValues(path, "Calibration Users", {"Calibration Users"})).status(),
            200);
  EXPECT_EQ(total(user_, {}, profiles && published), 1);
  EXPECT_EQ(total(folder_.traveller, folder_.north.accountId, profiles && published), 0);
}

// Conditions over the fields "a" to "c" with the values 0 to 2, and what they mean.
struct Condition {
  Query query;
  // Judges a node's properties in memory, without the database. It must mean the same as query,
  // since the paging test takes its expected hits from it.
  std::function<bool(const json&)> holds;
};

// Ends in a single comparison at depth 0, or earlier by a chance of one in four; otherwise it
// joins two conditions of one depth less. A depth of 4 thus gives at most 16 comparisons.
Condition RandomCondition(std::mt19937& random, int depth) {
  if (depth == 0 || random() % 4 == 0) {
    const std::string name(1, static_cast<char>('a' + random() % 3));
    const int value = static_cast<int>(random() % 3);
    const Field field(PropertyType::Integer, name);
    // A property that the node lacks reads as -1, which is outside the values 0 to 2. So == fails
    // for it and != holds, and the search is expected to agree: a node without "a" satisfies a !=
    // 1. The lambdas copy name and value because they outlive this call.
    if (random() % 2)
      return {field == value, [=](const json& node) { return node.value(name, -1) == value; }};
    return {field != value, [=](const json& node) { return node.value(name, -1) != value; }};
  }
  // Two declarations in a row fix which half draws its random numbers first; as operands of one
  // expression the order would be open, and the conditions could differ between compilers.
  const Condition a = RandomCondition(random, depth - 1), b = RandomCondition(random, depth - 1);
  if (random() % 2)
    return {a.query && b.query, [=](const json& node) { return a.holds(node) && b.holds(node); }};
  return {a.query || b.query, [=](const json& node) { return a.holds(node) || b.holds(node); }};
}

TEST_F(Search, FindsWhatALoopOverAllNodesFindsInPagesOfAnySize) {
  std::mt19937 random(20);
  // The map sorts by id, and so does the expected list made from it. Comparing the lists therefore
  // also checks that hits come in the order of nodeId, on which paging relies.
  std::map<std::string, json> nodes;  // properties by node
  std::vector<Path> parents{CalibrationRoot() / "InkBooks" / "book"};
  ASSERT_EQ(Send(repository_.AddNode(parents[0], Node("Color:InkBook"))).status(), 200);
  for (int i = 0; i < 80; ++i) {
    // Must start as an object: a node may get none of the three properties, and value() throws on
    // null.
    json values = json::object();
    std::vector<Cloud::Property> properties;
    for (const char* name : {"a", "b", "c"})
      if (random() % 4) properties.push_back({name, values[name] = random() % 3});
    // Any node made so far can be the parent, so the inks lie at many depths. The book is a parent
    // too but is not in nodes, and the queries leave it out by its type.
    const Path path = parents[random() % parents.size()] / std::to_string(i);
    const auto added = Send(repository_.AddNode(path, Node(properties, "Color:Ink")));
    ASSERT_EQ(added.status(), 200) << added.message();
    nodes[added.result().at("id")] = values;
    parents.push_back(path);
  }

  const Field id(PropertyType::Attribute, "nodeId");
  const Query inks = Field(PropertyType::Attribute, "nodeType") == "Color:Ink";
  const std::vector<Field> fields{id};
  // The unknown id in the middle must neither end the list of alternatives nor add a hit. The next
  // query mixes an id with a field of another kind.
  EXPECT_EQ(Find(inks && (id == nodes.begin()->first || id == "none" || id == nodes.rbegin()->first)).total,
            2);
  EXPECT_EQ(Find(inks && (id == nodes.begin()->first || Field(PropertyType::Plain, "name") == "none")).total,
            1);
  for (int round = 0; round < 15; ++round) {
    const Condition condition = RandomCondition(random, 4);
    std::vector<json> expected;
    for (const auto& [id, values] : nodes)
      if (condition.holds(values)) expected.push_back({{"nodeId", id}});
    // Pages of one, pages whose last may be partly filled, and one page with room for all 80 nodes
    // must add up to the same list.
    for (const int limit : {1, 7, 1000}) {
      std::vector<json> found;
      for (std::string last;;) {
        const Cloud::Hits page = Find(inks && condition.query, fields, limit, last);
        // The total counts all matches, not those left after last, so it is the same on each page,
        // even on the empty one that ends the loop.
        ASSERT_EQ(page.total, expected.size());
        if (page.hits.empty()) break;
        found.insert(found.end(), page.hits.begin(), page.hits.end());
        last = found.back().at("nodeId");
      }
      ASSERT_EQ(found, expected) << "round " << round << ", pages of " << limit;
    }
  }
}

TEST_F(Search, PagesGoOnToWhatWasAddedMeanwhile) {
  const Path folder = CalibrationRoot() / "Profiles";
  const auto add = [&](int count) {
    for (int i = 0; i < count; ++i)
      ASSERT_EQ(Send(repository_.AddNode(folder / std::to_string(added_++), Node("Color:Profile"))).status(),
                200);
  };
  add(4);
  const Query profiles = Field(PropertyType::Attribute, "nodeType") == "Color:Profile";
  const std::vector<Field> fields{{PropertyType::Attribute, "nodeId"}};
  EXPECT_EQ(Find(profiles, fields, 2).total, 4);
  int found = 0;
  std::string last;
  for (Cloud::Hits page = Find(profiles, fields, 2); !page.hits.empty();
       page = Find(profiles, fields, 2, last)) {
    found += static_cast<int>(page.hits.size());
    last = page.hits.back().at("nodeId");
    EXPECT_GE(page.total, found);
    // True once, after the first page. The new row copies an existing profile but has the id 'z',
    // to sort behind the ids already there; a later page must then bring it, giving 2 + 2 + 1 = 5.
    if (found == 2)
      folder_.Transact([](Cloud::Local::Database& database) {
        Change(database,
               "INSERT INTO node SELECT 'z', account, parent, 'z', type, state, modified, creator FROM node "
               "WHERE type = 'Color:Profile' ORDER BY id LIMIT 1");
      });
  }
  EXPECT_EQ(found, 5);
}

// Takes many times its length, once it is read.
json Dense(int memory) { return json(memory / 100, json::array()); }

TEST_F(Search, AnswersWhateverWasTakenIn) {
  constexpr int kFields = 99;  // and the one that it is found by
  const Path path = CalibrationRoot() / "Profiles" / "press";
  ASSERT_EQ(Send(repository_.AddNode(path, Node("Color:Profile"))).status(), 200);
  std::vector<Field> fields;
  // The name is the number of fields accepted so far, so a refused value doesn't use up its name
  // and the next one tries it again.
  const auto set = [&](int memory) {
    const std::string name = std::to_string(fields.size());
    const int status = Send(repository_.SetProperty(path, {name, Dense(memory)})).status();
    if (status == 200) fields.emplace_back(PropertyType::Json, name);
    return status;
  };
  int status = 200;
  while (status == 200 && fields.size() < kFields) status = set(5'000'000);
  // The loop has to end with a refusal and not because all 99 fields were taken. Small values must
  // still fit after it.
  EXPECT_EQ(status, 413);
  EXPECT_GT(fields.size(), 3);
  while (fields.size() < kFields) ASSERT_EQ(set(99'000), 200) << "it goes on having small ones";

  // Asks for all accepted values at once: what the repository took in must also fit into the room
  // for one answer.
  const auto found = FindAsServersDo(Field(PropertyType::Attribute, "name") == "press", fields);
  ASSERT_EQ(found.status(), 200) << found.message();
  EXPECT_EQ(found.result().hits.at(0).size(), kFields);
}

TEST_F(Search, FindsThingsAmongThoseThatTakeMuchRoom) {
  const Path folder = CalibrationRoot() / "Profiles";
  for (int i = 0; i < 40; ++i)
    ASSERT_EQ(Send(repository_.AddNode(folder / std::to_string(i),
                                       Node({{"kind", Dense(1'600'000)}}, "Color:Profile")))
                  .status(),
              200);
  ASSERT_EQ(Send(repository_.AddNode(folder / "press", Node({{"kind", "mine"}}, "Color:Profile"))).status(),
            200);
  // Written to the table directly: 600,000 empty arrays in one value, against 16,000 in each of
  // the other large ones.
  folder_.Transact([](Cloud::Local::Database& database) {  // which older repositories have taken in
    Change(database, "UPDATE property SET value = ? WHERE node = (SELECT id FROM node WHERE name = '7')",
           Dense(60'000'000).dump());
  });
  // Both ways of comparing must get past the large values of "kind" to the one node that matches.
  for (const PropertyType type : {PropertyType::Text, PropertyType::Nested}) {
    const auto found = FindAsServersDo(Field(type, "kind") == "mine", {{PropertyType::Attribute, "name"}});
    ASSERT_EQ(found.status(), 200) << found.message();
    EXPECT_EQ(found.result().hits, std::vector<json>({{{"name", "press"}}}));
  }
}

TEST_F(Search, NothingStaysOfIt) {
  std::mt19937 random(1);
  const auto ask = [&] {
    Query query;
    // The sequence of 50 names differs from query to query, with 4 to the power of 50 possible
    // ones. Anything that stayed behind for each form of query would add up.
    for (int term = 0; term < 50; ++term) {
      const char* const names[] = {"nodeType", "name", "nodeId", "parentNodeId"};
      query = query && Field(PropertyType::Attribute, names[random() % 4]) == "x";
    }
    Find(query);
  };
  for (int i = 0; i < 50; ++i) ask();
  // Measured after 50 queries, so that what is set up once or kept within bounds is already there.
  // The 500 that follow may add less than 100,000 bytes, or 200 for each.
  const auto before = sqlite3_memory_used();
  for (int i = 0; i < 500; ++i) ask();
  EXPECT_LT(sqlite3_memory_used(), before + 100'000);
}

}  // namespace
