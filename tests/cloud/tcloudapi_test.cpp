/*
 * Checks TCloudAPI against a test repository that several people use. An object there is a node
 * with properties and content streams, plus a record that names the streams with their versions.
 * Scripts refuse requests or let a colleague act between two of them, and the tests then check
 * that readers see an object whole, that nobody writes over work they have not seen, and that
 * nothing is left behind.
 */
#include "cloud/tcloudapi.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <nlohmann/json.hpp>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_names.h"
#include "cloud/cloud_state.h"
#include "cloud/credentials.h"
#include "cloud/download_data.h"
#include "library/tlibrary.h"
#include "platform/cloud/connection.h"
#include "platform/cloud/testing.h"
#include "platform/text/fold.h"
#include "support/cloud.h"
#include "support/cloud_accident.h"
#include "support/library_tree.h"

using Cloud::Role;
using Cloud::Testing::Exchange;
using Cloud::Testing::Refusal;
using Cloud::Testing::ScriptGuard;
using namespace TQor::Cloud;
using testing::ElementsAre;
using testing::Pair;

namespace {

std::string NameOf(const TContentStreamInfo& stream) {
  return stream.name + " " + std::to_string(stream.version);
}

// The streams differ only by the "!", so a mixture of two publications shows up when they are
// compared. The record is made from the streams' names and versions and arrives as a stream of its
// own, "content".
TObjectContent Content(const std::string& text) {
  return {.properties = {{"caseSensitiveName", "Visual"}, {"versionNumber", 26100}},
          .streams = {{"extra", std::make_shared<const std::string>(text)},
                      {"main", std::make_shared<const std::string>(text + "!")}},
          .makeRecord = [](const std::vector<TContentStreamInfo>& streams) {
            std::string record;
            for (const auto& stream : streams) record += NameOf(stream) + ";";
            return record;
          }};
}

class SharedColours : public testing::Test {
 protected:
  TQor::TCloudAPI As(const CloudRepository::Person& person) const {
    return TQor::TCloudAPI(TVanuCloudCredentials(cloud.Domain(), person.token));
  }
  auto Publish(const std::string& text, const Progress& progress = {}) {
    return author.PublishColorObjectDataWithContentStreams(key, Content(text), progress);
  }
  // Gives an empty map when the download fails, so at() on it throws and the test fails.
  std::map<std::string, std::string> Streams() const {
    const auto download = author.DownloadColorObject(key, {}, {});
    return download.data ? download.data->contentStreams : std::map<std::string, std::string>();
  }
  // How many nodes there are, "Temp" included.
  std::size_t CountNodes() const {
    const auto search = author.GetConnection().GetSearchAPI();
    return search.QueryAndSelect(cloud.north.accountId, Cloud::Query::sEmpty, {}).result().hits.size();
  }

  CloudRepository cloud;
  const TQor::TCloudAPI author = As(cloud.northPeople[Role::Users]);
  const TQor::TCloudAPI colleague = As(cloud.traveller);
  // Spelled in capitals while the content says "Visual": both have to lead to the same object.
  const TQor::TCloudAPI::Key key{"VISUAL", ColorObjectType::InkLimitation, cloud.north};
};

}  // namespace

TEST_F(SharedColours, ArriveWithTheirStreamsAndARecordOfThem) {
  EXPECT_FALSE(author.ColorObjectExists(key));
  EXPECT_EQ(author.DownloadColorObject(key, {}, {}).result, DownloadResult::NotFound);
  const auto published = Publish("one");
  ASSERT_EQ(published.result, PublishResult::Success) << published.message;
  EXPECT_EQ(published.metaData->accountInfo, cloud.north);
  EXPECT_EQ(author.GetColorObjectInfo(key).result()->nodeId, published.metaData->nodeId);
  EXPECT_TRUE(colleague.IsColorObjectUpToDate(key, published.metaData));

  std::vector<int> percents;
  // Asks under a third spelling and for a property that nobody set. The callback returns false,
  // which lets the download go on.
  const auto download = colleague.DownloadColorObject(
      {"visual", key.type, key.accountInfo}, {{"versionNumber", {}}, {"none", {}}}, [&](int percent) {
        percents.push_back(percent);
        return false;
      });
  ASSERT_EQ(download.result, DownloadResult::Success) << download.message;
  EXPECT_THAT(percents, ElementsAre(20, 45, 70, 95, 100));
  EXPECT_THAT(download.data->contentStreams,
              ElementsAre(Pair("content", "extra 1;main 1;"), Pair("extra", "one"), Pair("main", "one!")));
  // The descriptive name comes from the published properties, not from the spelling that was asked
  // for.
  EXPECT_EQ(download.data->properties["descriptiveName"], "Visual");
  EXPECT_EQ(download.data->properties["versionNumber"], 26100);
  // A property that is missing in the cloud comes back with the default given in the request, here
  // null.
  EXPECT_TRUE(download.data->properties["none"].is_null());
  EXPECT_EQ(download.data->metaData->ToJson(), published.metaData->ToJson());
  EXPECT_EQ(Publish("two").result, PublishResult::CloudObjectExists);
}

TEST_F(SharedColours, AreThereWholeOrNotAtAll) {
  // Publishing and deleting once beforehand puts nodes that such a round leaves for good into the
  // count, so that any later difference is a leftover of an accident.
  ASSERT_EQ(Publish("once", {}).result, PublishResult::Success);
  ASSERT_EQ(author.DeleteColorObject(key, {}), DeleteResult::Success);
  const std::size_t before = CountNodes();
  TPublished<PublishResult> published;
  TryWithEveryAccident([&](const Progress& progress) { published = Publish("one", progress); },
                       [&](const std::string& accident) {
                         // An attempt may succeed in spite of its accident; its object has to go
                         // before the nodes are counted.
                         if (published.result == PublishResult::Success) {
                           ASSERT_EQ(author.DeleteColorObject(key, published.metaData->nodeId),
                                     DeleteResult::Success);
                         }
                         EXPECT_EQ(CountNodes(), before) << accident;
                       });
}

TEST_F(SharedColours, ArePublishedWhateverOthersPutTogether) {
  // A colleague already has a node with this object's name in "Temp". Publishing has to get by
  // without it and may not remove it.
  const Cloud::Path taken = Cloud::CalibrationRoot() / "Temp" / "visual";
  const Cloud::Node node({{"caseSensitiveName", "Visual"}}, ColorObjectTypeToNodeType(key.type));
  const auto repository = colleague.GetConnection().GetRepoAPI(cloud.north.repositoryId);
  ASSERT_EQ((*repository.AddNode(taken, node))().status(), 200);
  const auto published = Publish("one");
  EXPECT_EQ(published.result, PublishResult::Success) << published.message;
  EXPECT_EQ((*repository.GetNode(taken))().status(), 200) << "which stays theirs";
}

TEST_F(SharedColours, ArePublishedByWhoeverIsFirst) {
  bool isFirst = true;
  const ScriptGuard other([&](const Exchange& exchange) {
    // The colleague publishes just before the author's first bulk request. std::exchange clears
    // the flag before that call starts, so the colleague's own bulk does not set off another
    // publishing.
    if (exchange.operation == "Bulk" && std::exchange(isFirst, false))
      colleague.PublishColorObjectDataWithContentStreams(key, Content("theirs"), {});
    return std::optional<Refusal>();
  });
  EXPECT_EQ(Publish("mine").result, PublishResult::CloudObjectExists);
  EXPECT_EQ(Streams().at("extra"), "theirs");
}

TEST_F(SharedColours, ChangeAsAWhole) {
  // The record that the next change is based on. It is replaced only after a success, so after a
  // failure the author goes on with the older one, as a real program would.
  auto local = Publish("0").metaData;
  int edits = 0;
  auto former = Streams();
  const auto path = ColorObjectPath(key.name, key.type);
  TryWithEveryAccident(
      [&](const Progress& progress) {
        // Each attempt sends a new number, which tells its content from what was there before.
        const std::string text = std::to_string(++edits);
        const auto changed = author.PublishColorObjectChanges(key, Content(text), *local, progress);
        if (changed.result == PublishChangesResult::Success) local = changed.metaData;
      },
      [&](const std::string& accident) {
        const std::string text = std::to_string(edits);
        const auto present = Streams();
        // After an accident the streams are either all as before or those of this attempt; the
        // next line checks that both streams come from the same publication.
        EXPECT_TRUE(present == former || present.at("extra") == text) << accident;
        EXPECT_EQ(present.at("main"), present.at("extra") + "!");
        // The next attempt works in any case.
        const auto again = author.PublishColorObjectChanges(key, Content(text), *local, {});
        ASSERT_EQ(again.result, PublishChangesResult::Success) << accident << again.message;
        local = again.metaData;
        former = Streams();
        // Reads the node itself to learn the version of "main". The record must name that version
        // for both streams, not the one from before the change.
        const auto node = (*author.GetConnection().GetRepoAPI(cloud.north.repositoryId).GetNode(path))();
        const std::string version = node.result()["content"]["main"]["version"].dump();
        EXPECT_EQ(former.at("content"), "extra " + version + ";main " + version + ";");
      });
}

TEST_F(SharedColours, AreNeverWrittenOverByWhoIsBehind) {
  const auto local = Publish("0").metaData;
  // Starts from the same record as the author, who is behind from then on and must be refused.
  const auto changed = colleague.PublishColorObjectChanges(key, Content("theirs"), *local, {});
  ASSERT_EQ(changed.result, PublishChangesResult::Success) << changed.message;
  EXPECT_GT(changed.metaData->lastUploaded, local->lastUploaded);
  EXPECT_EQ(author.PublishColorObjectChanges(key, Content("mine"), *local, {}).result,
            PublishChangesResult::NotUpToDate);

  // A colleague who comes in between, at every request.
  auto mine = changed.metaData;
  // Each round lets the colleague in before another request of the author, from the first one on.
  for (int number = 1; number < 12; ++number) {
    int count = 0;
    std::shared_ptr<const TQor::TCloudColorObjectMetaData> theirs;
    PublishChangesResult result{};
    {
      const ScriptGuard script([&](const Exchange& exchange) -> std::optional<Refusal> {
        // The count has reached number when the colleague starts, so the colleague's own requests
        // only move it further and cannot set off a second change.
        if (!exchange.child && !exchange.done && ++count == number)
          theirs = colleague.PublishColorObjectChanges(key, Content("theirs"), *mine, {}).metaData;
        return std::nullopt;
      });
      const auto published = author.PublishColorObjectChanges(key, Content("mine"), *mine, {});
      result = published.result;
      if (published.metaData) mine = published.metaData;
    }
    // Once number is beyond the requests of the author, nobody comes in between; theirs stays null
    // and the positions are used up.
    if (!theirs) break;
    EXPECT_EQ(result, PublishChangesResult::NotUpToDate) << number;
    EXPECT_EQ(Streams().at("extra"), "theirs");
    // The colleague's record is the newest one and has to be the base of the next round, or both
    // would be behind.
    mine = theirs;
  }
}

// An author whose connection broke cannot tell from the dates alone whether the newest content is
// their own or a colleague's. This test breaks the connection at one request after another, lets a
// colleague try, and then has the author try again.
TEST_F(SharedColours, AreNotTakenForThoseOfWhoPublishedInTheSameSecond) {
  const LibraryTree tree;
  const TLibrary library(tree.root, "");
  TQor::CloudState state(library, "Visual", 0, TQor::CloudMetaDataObjectKind::InkLimitation);
  TObjectContent content = Content("mine");
  // Gives the publishing a place on disk for its notes, which outlast the broken attempt and serve
  // the next one.
  content.state = &state;
  auto local = Publish("0").metaData;
  int winsOfOthers = 0;
  for (int number = 1; number < 12; ++number) {
    {
      int count = 0;  // The repository is gone from that request on.
      const ScriptGuard script([&](const Exchange& exchange) -> std::optional<Refusal> {
        if (exchange.child || exchange.done || ++count < number) return std::nullopt;
        return Refusal{503, "gone"};
      });
      // The result does not matter: depending on number, the change may or may not have reached
      // the cloud.
      author.PublishColorObjectChanges(key, content, *local, {});
    }
    // Still based on the old record, so it succeeds only if the author's broken attempt did not
    // get through.
    const auto theirs = colleague.PublishColorObjectChanges(key, Content("theirs"), *local, {});
    const auto mine = author.PublishColorObjectChanges(key, content, *local, {});
    const bool isTheirs = theirs.result == PublishChangesResult::Success;
    winsOfOthers += isTheirs;
    // If the colleague won, the author is behind. Otherwise the newest content is the author's
    // own, and repeating the change must succeed instead of being taken for a conflict.
    EXPECT_EQ(mine.result, isTheirs ? PublishChangesResult::NotUpToDate : PublishChangesResult::Success);
    EXPECT_EQ(Streams().at("extra"), isTheirs ? "theirs" : "mine") << number;
    local = isTheirs ? theirs.metaData : mine.metaData;
  }
  // Of the 11 rounds the colleague must win 6 to 10, so both outcomes have been tried.
  EXPECT_GT(winsOfOthers, 5);
  EXPECT_LT(winsOfOthers, 11);
}

TEST_F(SharedColours, TellWhoMayEditManyOfThemInFewRequests) {
  ASSERT_EQ(Publish("one").result, PublishResult::Success);
  std::vector<TQor::TCloudAPI::Key> keys{key};
  for (int i = 0; i < 200; ++i) keys.push_back({"none " + std::to_string(i), key.type, key.accountInfo});
  std::atomic<int> requests = 0;
  const ScriptGuard script([&](const Exchange& exchange) -> std::optional<Refusal> {
    // Counts requests once, before they are done, and leaves out the children of bulks.
    requests += !exchange.child && !exchange.done;
    return std::nullopt;
  });
  const auto rights = author.HaveEditRightsForColorObjects(keys);
  // 201 keys in three requests: they are asked for in groups, not one by one.
  EXPECT_EQ(requests, 3);
  EXPECT_EQ(rights.size(), keys.size());
  for (const auto& [each, right] : rights)
    EXPECT_EQ(right, each == key ? EditRightsResult::CanEdit : EditRightsResult::NotFound) << each.name;
}

TEST_F(SharedColours, AreListedFewAtATimeWhenTheirDescriptionsAreLong) {
  ASSERT_EQ(Publish("one").result, PublishResult::Success);
  const TQor::TCloudAPI::Key other{"Other", key.type, key.accountInfo};
  ASSERT_EQ(author.PublishColorObjectDataWithContentStreams(other, Content("two"), {}).result,
            PublishResult::Success);
  int refusals = 0;
  const ScriptGuard script([&](const Exchange& exchange) -> std::optional<Refusal> {
    // Only listing requests use up refusals, and none are refused while the objects are being
    // published, since the count is still 0.
    if (exchange.operation != "QueryAndSelect" || exchange.done || refusals == 0) return std::nullopt;
    --refusals;
    return Refusal{413, "The answer is too large: ask for less at once"};
  });
  // Each refusal has to make the next request ask for less. Both names must arrive in either case,
  // and no refusal may be left over, which would mean that the listing stopped asking early.
  for (const int count : {3, 4}) {  // until they come one by one; the fourth time one is too large by itself
    refusals = count;
    std::vector<std::string> names;
    for (const auto& object : author.ListAllColorObjects({}, key.type).first)
      names.push_back(JsonHelpers::ToLower(object.info->name));
    EXPECT_THAT(names, testing::UnorderedElementsAre("visual", "other")) << count;
    EXPECT_EQ(refusals, 0);
  }
}

TEST_F(SharedColours, CanBeRemovedWhateverTheirNodesAreCalled) {
  const auto mine = Publish("one").metaData;
  const auto repository = author.GetConnection().GetRepoAPI(cloud.north.repositoryId);
  const Cloud::Node node({{"caseSensitiveName", "Visual"}}, ColorObjectTypeToNodeType(key.type));
  // Puts a second node beside the first, with the same descriptive name but a node name in
  // capitals, so the name alone does not tell which one is meant.
  const auto add = repository.AddNode(ColorObjectPath("", key.type) / "VISUAL", node);
  const std::string twin = (*add)().result().at("id");
  // An id that fits none of the nodes is refused, and the right id under another object's name
  // finds nothing.
  EXPECT_EQ(author.DeleteColorObject(key, "none"), DeleteResult::PreconditionFailed);
  EXPECT_EQ(author.DeleteColorObject({"Other", key.type, key.accountInfo}, twin), DeleteResult::NotFound);
  // The id decides: the twin goes, and the author's own node is still found under the same key.
  EXPECT_EQ(author.DeleteColorObject(key, twin), DeleteResult::Success);
  EXPECT_EQ(author.GetColorObjectInfo(key).result()->nodeId, mine->nodeId);
  EXPECT_EQ(author.DeleteColorObject(key, mine->nodeId), DeleteResult::Success);
}
