#include <algorithm>
#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/uuid_io.hpp>
#include <chrono>
#include <nlohmann/json.hpp>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_names.h"
#include "cloud/cloud_state.h"
#include "cloud/queries.h"
#include "cloud/request_runner.h"
#include "cloud/tcloudapi.h"
#include "platform/cloud/kinds.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"
#include "platform/text/pairs.h"

// Bringing objects to the repository. Others see an object as it was, or all of the new one.

using ::Cloud::BulkMode;
using ::Cloud::Request;
using JsonHelpers::FindConstJsonRefInJson;
using nlohmann::json;

namespace TQor {

using Cloud::kUnnoted;
using Cloud::Progress;
using Cloud::PublishChangesResult;
using Cloud::PublishResult;
using Cloud::RequestResult;
using Cloud::RunRepoFunction;
using Cloud::TContentStreamInfo;
using Cloud::TObjectContent;
using Cloud::TPublished;
using Record = std::shared_ptr<const TCloudColorObjectMetaData>;

namespace {

constexpr const char *kRecord = "content", *kPublication = "publicationId";
constexpr int kDone = 200, kStopped = 400, kNotSignedIn = 401, kMayNot = 403, kNotFound = 404, kIsTaken = 409,
              kNotTheState = 412;
constexpr int kNotNoted = -1;  // here, what is on its way
constexpr const char* kIsThere = "Cloud color object already exists";
constexpr int kHalf = 50;  // percent, while streams are sent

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

// The streams of an object on their way to its node. Their bytes are sent first; the requests that this
// leaves put them in place.
class Streams {
 public:
  Streams(const ::Cloud::RepoAPI& repository, const ::Cloud::Path& path, const TObjectContent& content,
          const Progress& progress)
      : repository_(repository), path_(path), content_(content), progress_(progress) {}

  RequestResult Send() {
    for (const auto& [name, bytes] : content_.streams)
      if (auto sent = Send(name, bytes, complete_); sent.status != kDone) return sent;
    return {};
  }

  // Adds those requests, with one for the record of the streams. `present` is the node until then.
  RequestResult Complete(const json& present, std::int64_t date, std::vector<Request>& requests) const {
    requests.insert(requests.end(), complete_.begin(), complete_.end());
    if (!content_.makeRecord) return {};
    auto record = std::make_shared<const std::string>(content_.makeRecord(StreamsAfter(present, date)));
    return Send(kRecord, std::move(record), requests);
  }

 private:
  RequestResult Send(const std::string& name, std::shared_ptr<const std::string> bytes,
                     std::vector<Request>& complete) const {
    const Request open = repository_.PostContent(path_, name);
    auto opened = RunRepoFunction(open, "Error opening post content request", {}, kHalf, progress_);
    if (opened.status != kDone) return opened;
    const auto sent = Cloud::Upload(std::move(bytes), open->GetResponse().result(), kHalf, progress_);
    if (!sent) return {kStopped, {}};
    if (sent->status != kDone)
      return {sent->status, "Error uploading content to the repository, error code " +
                                std::to_string(sent->status) + ": " + sent->text};
    complete.push_back(repository_.PostContentStatus(path_, sent->text, sent->size));
    return {};
  }

  std::vector<TContentStreamInfo> StreamsAfter(const json& present, std::int64_t date) const {
    std::vector<TContentStreamInfo> streams = StreamsOf(present);
    std::erase_if(streams, [](const TContentStreamInfo& stream) { return stream.name == kRecord; });
    for (const auto& [name, bytes] : content_.streams) {
      const auto same = std::ranges::find(streams, name, &TContentStreamInfo::name);
      if (same == streams.end())
        streams.push_back({name, 1, date});
      else
        *same = {name, same->version + 1, date};
    }
    return streams;
  }

  const ::Cloud::RepoAPI& repository_;
  const ::Cloud::Path& path_;
  const TObjectContent& content_;
  const Progress& progress_;
  std::vector<Request> complete_;
};

// Whether the repository now has the changes that went with that record. Dates are whole seconds: somebody
// else may have published at the same one.
bool HasArrived(const ::Cloud::RepoAPI& repository, const ::Cloud::Path& path,
                const TCloudColorObjectMetaData& started) {
  const std::string id = started.document ? Cloud::TextOf(*started.document, kPublication) : std::string();
  const auto present = (*repository.GetProperty(path, kPublication))();
  return !id.empty() && present.status() == kDone && present.result() == id;
}

// What an earlier attempt has published and could not keep, when nobody has changed it since.
Record FindOwn(const ::Cloud::RepoAPI& repository, const TCloudAPI::Key& key, const TObjectContent& content,
               const Cloud::TColorObjectInfo& present) {
  const Record started = content.state ? content.state->GetStarted() : nullptr;
  if (!started || started->nodeId != present.nodeId) return nullptr;
  const bool isOwn = present.lastModifiedDate == started->lastUploaded ||
                     (present.lastModifiedDate == started->localModificationDate &&
                      HasArrived(repository, Cloud::ColorObjectPath(key.name, key.type), *started));
  if (!isOwn) return nullptr;
  auto own = std::make_shared<TCloudColorObjectMetaData>(*started);
  own->lastUploaded = present.lastModifiedDate;
  own->document = nullptr;
  return own;
}

// What lies there is not published yet.
::Cloud::Path TemporaryPath(const std::string& name) {
  return ::Cloud::CalibrationRoot() / std::string(::Cloud::kTemporary) / name;
}

std::string MakeId() { return to_string(boost::uuids::random_generator()()); }

bool Start(const TObjectContent& content, const TCloudColorObjectMetaData& record) {
  return !content.state ||
         content.state->SetStarted(std::make_shared<const TCloudColorObjectMetaData>(record));
}

// Who may not add objects, and who may not change this one.
constexpr std::pair<int, PublishResult> kRefusals[] = {{kNotSignedIn, PublishResult::NotAuthorized},
                                                       {kMayNot, PublishResult::NotAuthorized},
                                                       {kNotNoted, PublishResult::Error}};
constexpr std::pair<int, PublishChangesResult> kRefusedChanges[] = {
    {kMayNot, PublishChangesResult::Forbidden}};
PublishResult ResultOf(int status, PublishResult otherwise) { return SecondOf(kRefusals, status, otherwise); }
PublishChangesResult ResultOf(int status, PublishChangesResult otherwise) {
  return SecondOf(kRefusedChanges, status, otherwise);
}

// A host that asks to stop leaves no message.
template <class Result>
TPublished<Result> Failure(const RequestResult& why) {
  const bool isStopped = why.status == kStopped && why.message.empty();
  return isStopped ? TPublished<Result>{Result::Cancelled, Cloud::kCancelled}
                   : TPublished<Result>{ResultOf(why.status, Result::RepositoryFailed), why.message};
}

RequestResult AddChildren(const ::Cloud::RepoAPI& repository, const ::Cloud::Path& parent,
                          const TObjectContent& content, const Progress& progress) {
  constexpr std::size_t kMostAtOnce = 100;
  const auto& children = content.children;
  RequestResult added;
  for (std::size_t first = 0; first < children.size() && added.status == kDone; first += kMostAtOnce) {
    const auto begin = children.begin() + first;
    const auto count = std::min(kMostAtOnce, children.size() - first);
    added = RunRepoFunction(repository.AddNodes(parent, {begin, begin + count}), "Error adding nodes", {},
                            static_cast<int>(10 + 40 * first / children.size()), progress);
  }
  return added;
}

// Puts a new object together at a place where nobody else looks, and all of it where it belongs at once. The
// record learns the identifier of its node as soon as that is known, and the state in the end.
RequestResult PublishFrom(const std::string& draft, const ::Cloud::RepoAPI& repository,
                          const TCloudAPI::Key& key, const TObjectContent& content, const Progress& progress,
                          TCloudColorObjectMetaData& record) {
  const std::string type = Cloud::ColorObjectTypeToNodeType(key.type), name = JsonHelpers::ToLower(key.name);
  const ::Cloud::Path place = TemporaryPath(draft);
  const Request add =
      repository.AddNode(place, Cloud::MakeNode(content.properties, type, record.lastUploaded));
  auto done = RunRepoFunction(add, "Error adding the node of " + key.name, {}, 10, progress);
  // It may be there though somebody has asked to stop.
  const auto& answer = add->GetResponse();
  if (answer.status() == kDone) record.nodeId = Cloud::TextOf(answer.result(), "id");
  if (done.status == kDone) done = AddChildren(repository, place, content, progress);
  Streams streams(repository, place, content, progress);
  if (done.status == kDone) done = streams.Send();
  std::vector<Request> requests;
  if (done.status == kDone) done = streams.Complete({}, record.lastUploaded, requests);
  if (done.status != kDone) return done;
  if (!Start(content, record)) return {kNotNoted, kUnnoted};

  // It takes its name only there: others may have something of that name where it was put together.
  const ::Cloud::Path folder = Cloud::ColorObjectPath({}, key.type);
  requests.push_back(repository.MoveNode(place, folder));
  requests.push_back(repository.RenameNode(folder / draft, name));
  requests.push_back(repository.GetNode(Cloud::ColorObjectPath(name, key.type)));
  const Request all = repository.Bulk(BulkMode::AllOrNothing, requests);
  done = RunRepoFunction(all, "Error moving temporary node", {}, 75, progress);
  if (done.status == kDone)
    record.objectStateNr = JsonGetOptionalUnsigned(requests.back()->GetResponse().result(), "state", 0);
  return done;
}

}  // namespace

TPublished<PublishResult> TCloudAPI::PublishColorObjectDataWithContentStreams(
    const Key& key, const TObjectContent& content, const Progress& progress) const {
  using enum PublishResult;
  const auto repository = connection_->GetRepoAPI(key.accountInfo.repositoryId);
  const auto found = GetColorObjectInfo(key);
  if (found.status() == kDone) {
    const Record own = FindOwn(repository, key, content, *found.result());
    if (!own) return {CloudObjectExists, kIsThere};
    // Which of its parts have changed since is for their owner to find out.
    if (content.streams.empty()) return {Success, {}, WithChangeNow(*own)};
    // Others may have it already: it is not taken back.
    auto changed = PublishColorObjectChanges(key, content, *own, progress);
    constexpr std::pair<PublishChangesResult, PublishResult> kSame[] = {
        {PublishChangesResult::Success, Success},
        {PublishChangesResult::Forbidden, NotAuthorized},
        {PublishChangesResult::Cancelled, Cancelled}};
    return {SecondOf(kSame, changed.result, RepositoryFailed), changed.message, changed.metaData};
  }
  if (found.status() != kNotFound) return Failure<PublishResult>({found.status(), found.message()});

  // Before anything is there that would need it.
  const ::Cloud::UserInfo user = connection_->GetVanuCloudUserAPI().GetUserInfo();
  const std::int64_t date = DateAfter(0);
  TCloudColorObjectMetaData record{.nodeId = {},
                                   .lastUploaded = date,
                                   .localModificationDate = date,
                                   .accountInfo = GetUbaInfoForAccount(key.accountInfo.accountId),
                                   .creator = {user.name, user.email}};
  static_cast<Account&>(record.accountInfo) = key.accountInfo;
  const std::string draft = JsonHelpers::ToLower(key.name) + '_' + MakeId();
  const auto published = PublishFrom(draft, repository, key, content, progress, record);
  if (published.status != kDone) {
    // Somebody may have published one meanwhile.
    auto failure = published.status == kIsTaken ? TPublished<PublishResult>{CloudObjectExists, kIsThere}
                                                : Failure<PublishResult>(published);
    // Nobody can stop this.
    const Request remove = record.nodeId.empty() ? repository.DeleteNode(TemporaryPath(draft))
                                                 : repository.DeleteNodeById(record.nodeId);
    const int status = RunRepoFunction(remove, {}).status;
    if (status != kDone && status != kNotFound)
      failure.message += " Could not cancel publishing and remove the object from cloud.";
    else if (content.state)
      content.state->SetStarted(nullptr);
    return failure;
  }
  return {Success, {}, std::make_shared<const TCloudColorObjectMetaData>(std::move(record))};
}

namespace {

// Puts changes in the place of what the node was when it was asked for, and asks for it again.
RequestResult PutChanges(const ::Cloud::RepoAPI& repository, const ::Cloud::Path& path,
                         const TObjectContent& content, const Streams& streams, const Request& node,
                         const TCloudColorObjectMetaData& started, const Progress& progress) {
  const std::int64_t date = started.localModificationDate;
  const json before = node->GetResponse().result();
  // Every one of the others raises the state itself.
  std::vector<Request> requests{
      repository.SetProperty(path, Cloud::DateProperty(date), JsonGetOptionalInt(before, "state", 0)),
      repository.SetProperty(path, {kPublication, Cloud::TextOf(*started.document, kPublication)})};
  for (const ::Cloud::Property& property : content.properties)
    requests.push_back(repository.SetProperty(path, property));
  if (auto sent = streams.Complete(before, date, requests); sent.status != kDone) return sent;
  requests.push_back(node);
  const Request all = repository.Bulk(BulkMode::AllOrNothing, requests);
  auto put = RunRepoFunction(all, "Error setting Node properties", {}, kHalf, progress);
  // Whoever stopped it came too late when it is done.
  return all->GetResponse().status() == kDone ? RequestResult() : put;
}

}  // namespace

TPublished<PublishChangesResult> TCloudAPI::PublishColorObjectChanges(const Key& key,
                                                                      const TObjectContent& content,
                                                                      const TCloudColorObjectMetaData& copy,
                                                                      const Progress& progress) const {
  using enum PublishChangesResult;
  constexpr int kMostTries = 10;
  const auto repository = connection_->GetRepoAPI(key.accountInfo.repositoryId);
  TCloudColorObjectMetaData local = copy;
  std::shared_ptr<const Cloud::TPresentObject> present;
  // Success when these changes may follow what is there.
  const auto look = [&]() -> TPublished<PublishChangesResult> {
    const auto found = GetColorObjectInfo(key);
    if (found.status() == kNotFound) return {CloudObjectNotFound, found.message()};
    if (found.status() != kDone) return Failure<PublishChangesResult>({found.status(), found.message()});
    present = found.result();
    if (!EqualsCi(present->nodeId, local.nodeId))
      return {CloudObjectNotFound, "Another cloud color object has that name"};
    if (local.IsUpToDateWith(present->nodeId, present->stateNr, present->lastModifiedDate)) return {};
    return {NotUpToDate, "Local color object is not up to date with the cloud version"};
  };
  auto seen = look();
  if (seen.result == NotUpToDate)
    if (const Record own = FindOwn(repository, key, content, *present)) {
      local = *own;
      seen = {};
    }
  if (seen.result != Success) return seen;
  if (content.properties.empty() && content.streams.empty())
    return {Success, {}, std::make_shared<const TCloudColorObjectMetaData>(local)};

  const ::Cloud::Path path = Cloud::ColorObjectPath(key.name, key.type);
  Streams streams(repository, path, content, progress);
  if (const auto sent = streams.Send(); sent.status != kDone) return Failure<PublishChangesResult>(sent);

  for (int tries = 1;; ++tries) {
    // The node first: whoever publishes before it is seen by his date, and later by the state.
    const Request node = repository.GetNode(path);
    const auto got = RunRepoFunction(node, "Error getting node information", {}, kHalf, progress);
    if (got.status != kDone) return Failure<PublishChangesResult>(got);
    if (seen = look(); seen.result != Success) return seen;

    const std::int64_t date = DateAfter(present->lastModifiedDate);
    TCloudColorObjectMetaData started = local;
    started.nodeId = present->nodeId;
    started.lastUploaded = present->lastModifiedDate;
    started.localModificationDate = date;
    started.document = std::make_shared<const json>(json{{kPublication, MakeId()}});
    if (!Start(content, started)) return {Error, kUnnoted};

    const auto put = PutChanges(repository, path, content, streams, node, started, progress);
    // Rights may have changed, and nothing else.
    if (put.status == kNotTheState && tries < kMostTries) continue;
    // They may be there though the answer was lost.
    const auto isThere = [&] {
      const auto now = GetColorObjectInfo(key);
      return now.status() == kDone && now.result()->lastModifiedDate == date &&
             HasArrived(repository, path, started) && (*node)().status() == kDone;
    };
    if (put.status != kDone && (put.status == kNotTheState || !isThere()))
      return Failure<PublishChangesResult>(put);

    const json& after = node->GetResponse().result();
    local.objectStateNr = JsonGetOptionalUnsigned(after, "state", 0);
    local.lastUploaded = local.localModificationDate = date;
    return {Success, {}, std::make_shared<const TCloudColorObjectMetaData>(local)};
  }
}

}  // namespace TQor
