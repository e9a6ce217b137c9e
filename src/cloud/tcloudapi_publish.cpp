#include <algorithm>
#include <chrono>
#include <future>
#include <nlohmann/json.hpp>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_names.h"
#include "cloud/download_data.h"
#include "cloud/move_to_place.h"
#include "cloud/request_runner.h"
#include "cloud/tcloudapi.h"
#include "platform/text/digests.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"

// Bringing objects to the repository. Others see an object as it was, or all of the new one.

using ::Cloud::BulkMode;
using ::Cloud::Request;
using JsonHelpers::FindConstJsonRefInJson;
using nlohmann::json;

namespace TQor {

using Cloud::Progress;
using Cloud::PublishChangesResult;
using Cloud::PublishResult;
using Cloud::RequestResult;
using Cloud::RunRepoFunction;
using Cloud::TContentStreamInfo;
using Cloud::TObjectContent;
using Cloud::TPublished;

namespace {

constexpr const char *kRecord = "content", *kModified = "contentCreationInfo.lastModifiedDate";
constexpr const char* kDigests = "sentStreams";
constexpr int kDone = 200, kStopped = 400, kNotFound = 404, kNotTheState = 412;

// Dates are whole seconds, and only a later one is fetched by others.
std::int64_t DateAfter(std::int64_t former) {
  using std::chrono::seconds;
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  return std::max<std::int64_t>(std::chrono::duration_cast<seconds>(now).count(), former / 1000 + 1) * 1000;
}

std::vector<TContentStreamInfo> StreamsOf(const json& node) {
  std::vector<TContentStreamInfo> streams;
  for (const auto& [name, stream] : FindConstJsonRefInJson(node, "content").items())
    streams.push_back({name, JsonGetOptionalInt(stream, "version", -1),
                       JsonGetOptionalInt64(FindConstJsonRefInJson(stream, "status"), "creationDate", 0)});
  return streams;
}

using Bytes = std::shared_ptr<const std::string>;

Bytes Share(const TObjectContent& content, const std::string& bytes) {
  const auto owner = content.self.lock();
  return owner ? Bytes(owner, &bytes) : std::make_shared<const std::string>(bytes);
}

// Sends the bytes of a stream. The request that it leaves puts them in place.
struct SentStream {
  RequestResult result;
  Request complete{};
};
SentStream SendStream(const ::Cloud::RepoAPI& repository, const ::Cloud::Path& path, const std::string& name,
                      const Bytes& bytes, int percent, const Progress& progress) {
  const Request open = repository.PostContent(path, name);
  auto opened = RunRepoFunction(open, "Error opening post content request", {}, percent, progress);
  if (opened.status != kDone) return {std::move(opened)};
  const auto sent = Cloud::Upload(bytes, open->GetResponse().get().result(), percent, progress);
  if (!sent) return {{kStopped, {}}};
  if (sent->status != kDone)
    return {
        {sent->status, "Error uploading content to S3 server, error code " + std::to_string(sent->status)}};
  return {{}, repository.PostContentStatus(path, sent->text, sent->size)};
}

RequestResult StoreStream(const ::Cloud::RepoAPI& repository, const ::Cloud::Path& path,
                          const std::string& name, const Bytes& bytes, int percent,
                          const Progress& progress) {
  auto sent = SendStream(repository, path, name, bytes, percent, progress);
  if (sent.result.status != kDone) return sent.result;
  return RunRepoFunction(sent.complete, "Error opening post content status request", {}, percent, progress);
}

// A new object on its way: a node that nobody else looks for.
class NewNode {
 public:
  NewNode(const ::Cloud::RepoAPI& repository, const TCloudAPI::Key& key)
      : repository_(repository), key_(key), path_(Cloud::GetTemporaryPath(key.name)) {}

  RequestResult Add(const ::Cloud::Node& node, const Progress& progress) {
    const Request add = repository_.AddNode(path_, node);
    auto added = RunRepoFunction(add, "Error adding the node", {}, 25, progress);
    // It may be there though the answer was lost.
    const auto& answer = add->GetResponse().get();
    id_ = JsonGetOptionalString(answer.status() == kDone ? answer.result() : Look(), "id", {});
    return added;
  }

  RequestResult Fill(const TObjectContent& content, const Progress& progress) {
    for (const auto& [name, bytes] : content.streams)
      if (auto stored = StoreStream(repository_, path_, name, Share(content, bytes), 25, progress);
          stored.status != kDone)
        return stored;
    if (!content.makeRecord) return {};
    const Request look = repository_.GetNode(path_);
    auto looked = RunRepoFunction(look, "Error getting node information", {}, 25, progress);
    if (looked.status != kDone) return looked;
    return StoreStream(repository_, path_, kRecord,
                       std::make_shared<const std::string>(
                           content.makeRecord(StreamsOf(look->GetResponse().get().result()))),
                       25, progress);
  }

  // Gives the node its name and place, and answers what it is there.
  RequestResult Move(json& node, const Progress& progress) {
    const auto move = Cloud::MakeMoveToPlace(repository_, path_, key_.name, key_.type);
    auto moved = RunRepoFunction(move.run, "Error moving temporary node", move.steps, 50, progress);
    if (moved.status == kDone) node = move.look->GetResponse().get().result();
    return moved;
  }

  const std::string& GetId() const { return id_; }

  // Answers the identifier when it may still be there. Nobody can stop this.
  std::string Remove() {
    if (id_.empty()) return {};
    const int status = RunRepoFunction(repository_.DeleteNodeById(id_), {}).status;
    return status == kDone || status == kNotFound ? std::string() : id_;
  }

 private:
  json Look() const {
    const auto found = (*repository_.GetNode(path_))().get();
    return found.status() == kDone ? found.result() : json();
  }

  const ::Cloud::RepoAPI repository_;
  const TCloudAPI::Key& key_;
  const ::Cloud::Path path_;
  std::string id_;
};

}  // namespace

TPublished<PublishResult> TCloudAPI::PublishColorObjectDataWithContentStreams(
    const Key& key, const TObjectContent& content, const Progress& progress) const {
  // Before anything is there that would need it.
  ::Cloud::UbaInfo account = GetUbaInfoForAccount(key.accountInfo.accountId);
  static_cast<Account&>(account) = key.accountInfo;
  const ::Cloud::UserInfo user = GetUserInfo();

  const std::int64_t date = DateAfter(0);
  ::Cloud::Node properties({{"ownedBy", Cloud::CreatorKindName(Cloud::GetCreatorKindSetting())},
                            {kModified, Cloud::FormatIsoDateTime(date)}},
                           Cloud::ColorObjectTypeToNodeType(key.type));
  properties.AddProperties(content.properties);

  NewNode object(connection_->GetRepoAPI(key.accountInfo.repositoryId), key);
  json node;
  RequestResult result = object.Add(properties, progress);
  if (result.status == kDone) result = object.Fill(content, progress);
  TCloudColorObjectMetaData record{.nodeId = object.GetId(),
                                   .lastUploaded = date,
                                   .localModificationDate = date,
                                   .accountInfo = account,
                                   .creator = {user.name, user.email}};
  const auto start = [&] {
    return !content.start || content.start(std::make_shared<const TCloudColorObjectMetaData>(record));
  };
  if (result.status == kDone && !start()) result = {500, "Error saving metadata"};
  if (result.status == kDone) result = object.Move(node, progress);
  if (result.status != kDone)
    return {PublishResult::RepositoryFailed, result.message, {}, {}, object.Remove()};

  record.objectStateNr = JsonGetOptionalUnsigned(node, "state", 0);
  const std::string id = record.nodeId;
  return {PublishResult::Success,
          {},
          StreamsOf(node),
          std::make_shared<const TCloudColorObjectMetaData>(std::move(record)),
          id};
}

// ---- changes ----

namespace {

// The changes of an object, of which the streams are sent: putting them in place is one request.
class Changes {
 public:
  Changes(const ::Cloud::RepoAPI& repository, const ::Cloud::Path& path, const TObjectContent& content)
      : repository_(repository), path_(path), content_(content) {}

  RequestResult SendStreams(const Progress& progress) {
    for (const auto& [name, bytes] : content_.streams) {
      auto sent = SendStream(repository_, path_, name, Share(content_, bytes), 50, progress);
      if (sent.result.status != kDone) return sent.result;
      streams_.emplace_back(name, std::move(sent.complete));
    }
    return {};
  }

  // `present` is the node that these changes are of. 412 when it is another by now. `after` is what it then
  // is.
  RequestResult Put(const json& present, std::int64_t date, json& after, const Progress& progress) {
    std::vector<Request> requests;
    const int state = JsonGetOptionalInt(present, "state", 0);
    // Every one of the others raises the state itself.
    requests.push_back(repository_.SetProperty(path_, {kModified, Cloud::FormatIsoDateTime(date)}, state));
    for (const ::Cloud::Property& property : content_.properties)
      requests.push_back(repository_.SetProperty(path_, property));
    for (const auto& [name, complete] : streams_) requests.push_back(complete);
    if (content_.makeRecord) {
      const auto record =
          std::make_shared<const std::string>(content_.makeRecord(StreamsAfter(present, date)));
      auto sent = SendStream(repository_, path_, kRecord, record, 50, progress);
      if (sent.result.status != kDone) return sent.result;
      requests.push_back(std::move(sent.complete));
    }
    const Request look = repository_.GetNode(path_);
    requests.push_back(look);
    const Request all = repository_.Bulk(BulkMode::AllOrNothing, requests);
    auto put = RunRepoFunction(all, "Error setting Node properties", {}, 50, progress);
    // Whoever stopped it came too late when it is done.
    if (all->GetResponse().get().status() == kDone) {
      after = look->GetResponse().get().result();
      return {};
    }
    return put;
  }

  bool HasDate(std::int64_t date, json& node) const {
    const auto found = (*repository_.GetProperty(path_, kModified))().get();
    if (found.status() != kDone || found.result() != Cloud::FormatIsoDateTime(date)) return false;
    const auto looked = (*repository_.GetNode(path_))().get();
    if (looked.status() == kDone) node = looked.result();
    return looked.status() == kDone;
  }

 private:
  std::vector<TContentStreamInfo> StreamsAfter(const json& present, std::int64_t date) const {
    std::vector<TContentStreamInfo> streams = StreamsOf(present);
    std::erase_if(streams, [](const TContentStreamInfo& stream) { return stream.name == kRecord; });
    for (const auto& [name, complete] : streams_) {
      const auto same = std::ranges::find(streams, name, &TContentStreamInfo::name);
      if (same == streams.end())
        streams.push_back({name, 1, date});
      else
        *same = {name, same->version + 1, date};
    }
    return streams;
  }

  const ::Cloud::RepoAPI repository_;
  const ::Cloud::Path path_;
  const TObjectContent& content_;
  std::vector<std::pair<std::string, Request>> streams_;
};

// What tells these changes from others of the same date.
json DigestsOf(const TObjectContent& content) {
  json digests;
  for (const auto& [name, bytes] : content.streams) digests[name] = SHA256String(bytes);
  return digests;
}

std::shared_ptr<const TCloudColorObjectMetaData> MakeStarted(const TCloudColorObjectMetaData& local,
                                                             const Cloud::TColorObjectInfo& present,
                                                             std::int64_t date, const json& digests) {
  auto started = std::make_shared<TCloudColorObjectMetaData>(local);
  started->nodeId = present.nodeId;
  started->lastUploaded = present.lastModifiedDate;
  started->localModificationDate = date;
  started->document = std::make_shared<const json>(json{{kDigests, digests}});
  return started;
}

}  // namespace

bool TCloudAPI::HasArrived(const Key& key, const TCloudColorObjectMetaData& started) const {
  const json digests = started.document ? FindConstJsonRefInJson(*started.document, kDigests) : json();
  if (digests.empty()) return true;
  const auto download = DownloadColorObject(key, {}, {});
  if (download.result != Cloud::DownloadResult::Success) return false;
  const auto& streams = download.data->contentStreams;
  return std::ranges::all_of(digests.items(), [&streams](const auto& sent) {
    const auto stream = streams.find(sent.key());
    return stream != streams.end() && sent.value() == SHA256String(stream->second);
  });
}

TPublished<PublishChangesResult> TCloudAPI::PublishColorObjectChanges(const Key& key,
                                                                      const TObjectContent& content,
                                                                      const TCloudColorObjectMetaData& local,
                                                                      const Progress& progress) const {
  using enum PublishChangesResult;
  constexpr int kMostTries = 10;
  const auto fail = [](PublishChangesResult result, std::string message) {
    return TPublished<PublishChangesResult>{result, std::move(message), {}, {}, {}};
  };
  const auto repository = connection_->GetRepoAPI(key.accountInfo.repositoryId);
  const ::Cloud::Path path = Cloud::ColorObjectPath(key.name, key.type);
  Changes changes(repository, path, content);
  // Large objects take as long to digest as to send over a fast line.
  auto digesting = std::async([&content] { return DigestsOf(content); });
  if (const auto sent = changes.SendStreams(progress); sent.status != kDone)
    return fail(RepositoryFailed, sent.message);
  const json digests = digesting.get();

  for (int tries = 1;; ++tries) {
    // The node first: whoever publishes before it is seen by his date, and later by the state.
    const Request look = repository.GetNode(path);
    const auto looked = RunRepoFunction(look, "Error getting node information", {}, 50, progress);
    if (looked.status != kDone) return fail(RepositoryFailed, looked.message);
    const auto found = GetColorObjectInfo(key);
    if (found.status() == kNotFound) return fail(CloudObjectNotFound, found.message());
    if (found.status() != kDone) return fail(RepositoryFailed, found.message());
    const auto& present = found.result();
    if (present->lastModifiedDate > local.lastUploaded) return fail(NotUpToDate, {});

    const std::int64_t date = DateAfter(present->lastModifiedDate);
    const auto started = MakeStarted(local, *present, date, digests);
    if (content.start && !content.start(started)) return fail(RepositoryFailed, "Error saving metadata");
    json node;
    auto put = changes.Put(look->GetResponse().get().result(), date, node, progress);
    // Rights may have changed, and nothing else.
    if (put.status == kNotTheState && tries < kMostTries) continue;
    // They may be there though the answer was lost.
    if (put.status != kDone && put.status != kNotTheState && changes.HasDate(date, node) &&
        HasArrived(key, *started))
      put = {};
    if (put.status != kDone) return fail(RepositoryFailed, put.message);

    auto record = std::make_shared<TCloudColorObjectMetaData>(local);
    record->nodeId = JsonGetOptionalString(node, "id", {});
    record->objectStateNr = JsonGetOptionalUnsigned(node, "state", 0);
    record->lastUploaded = record->localModificationDate = date;
    return {Success, {}, StreamsOf(node), record, record->nodeId};
  }
}

}  // namespace TQor
