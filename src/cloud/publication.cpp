#include "cloud/publication.h"

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_state.h"
#include "platform/cloud/values.h"

namespace TQor::Cloud {

namespace {

using NewObject = Publication<PublishResult>;

constexpr int kDone = 200, kNotFound = 404;

// What an earlier attempt has published and could not keep, when nobody has changed it since.
CloudState::Record FindOwn(const TCloudAPI& client, const TCloudAPI::Key& key, const CloudState& state,
                           const TColorObjectInfo& present) {
  const auto started = state.GetStarted();
  if (!started || started->nodeId != present.nodeId) return nullptr;
  const bool isOwn =
      present.lastModifiedDate == started->lastUploaded ||
      (present.lastModifiedDate == started->localModificationDate && client.HasArrived(key, *started));
  if (!isOwn) return nullptr;
  auto own = std::make_shared<TCloudColorObjectMetaData>(*started);
  own->lastUploaded = present.lastModifiedDate;
  own->document = nullptr;
  return own;
}

std::shared_ptr<TObjectContent> MakeContent() {
  auto content = std::make_shared<TObjectContent>();
  content->self = content;
  return content;
}

// Takes a new object back that was not to be. That goes on when the host has asked to stop.
Outcome<PublishResult> TakeBack(const TCloudAPI& client, const NewObject& publication,
                                const std::string& nodeId, Outcome<PublishResult> outcome) {
  const DeleteResult removed = nodeId.empty()
                                   ? DeleteResult::Success
                                   : client.DeleteNodeById(publication.key.accountInfo.repositoryId, nodeId);
  if (removed == DeleteResult::Success || removed == DeleteResult::NotFound)
    publication.state.SetStarted(nullptr);
  else
    outcome.second += publication.texts.cannotTakeBack;
  return outcome;
}

// Brings what an earlier attempt has published to what the object is now.
TPublished<PublishResult> GoOn(const TCloudAPI& client, const NewObject& publication,
                               const TObjectContent& content, const TCloudColorObjectMetaData& started,
                               const Progress& progress) {
  auto changed = client.PublishColorObjectChanges(publication.key, content, started, progress);
  const bool isDone = changed.result == PublishChangesResult::Success;
  // Others may have it already: it is not taken back.
  return {isDone ? PublishResult::Success : PublishResult::RepositoryFailed,
          std::move(changed.message),
          std::move(changed.streams),
          std::move(changed.metaData),
          {}};
}

}  // namespace

Outcome<PublishResult> Publish(const TCloudAPI& client, const NewObject& publication,
                               const Progress& progress) {
  using enum PublishResult;
  const auto& [key, state, take, keep, percents, texts] = publication;
  const Outcome<PublishResult> cancelled{Cancelled, texts.cancelled};
  if (key.accountInfo.IsIncomplete()) return {RepositoryFailed, "No cloud account specified"};
  const auto found = client.GetColorObjectInfo(key);
  if (found.status() != kDone && found.status() != kNotFound) return {RepositoryFailed, found.message()};
  const auto present = found.status() == kDone ? found.result() : nullptr;
  const auto own = present ? FindOwn(client, key, state, *present) : nullptr;
  if (present && !own) return {CloudObjectExists, texts.exists};
  if (IsStopped(progress, percents.begun)) return cancelled;

  const auto shared = MakeContent();
  TObjectContent& content = *shared;
  if (auto taken = take(content, progress); taken.first != Success) return taken;
  if (IsStopped(progress, percents.taken)) return cancelled;
  content.start = [&state](const auto& metaData) { return state.SetStarted(metaData); };
  const Progress sending = PartOf(progress, percents.taken, percents.sent);
  const auto published = own ? GoOn(client, publication, content, *own, sending)
                             : client.PublishColorObjectDataWithContentStreams(key, content, sending);
  const auto takeBack = [&](Outcome<PublishResult> outcome) {
    return own ? outcome : TakeBack(client, publication, published.nodeId, std::move(outcome));
  };
  if (published.result != Success) return takeBack({published.result, published.message});
  if (IsStopped(progress, percents.sent)) return takeBack(cancelled);

  auto kept = keep(published, content);
  if (kept.first == LocalUpdateFailed) return kept;
  if (kept.first != Success) return takeBack(std::move(kept));
  state.SetStarted(nullptr);
  return IsStopped(progress, 100) ? cancelled : kept;
}

Outcome<PublishChangesResult> PublishChanges(const TCloudAPI& client,
                                             const Publication<PublishChangesResult>& publication,
                                             const TCloudColorObjectMetaData& record,
                                             const Progress& progress) {
  using enum PublishChangesResult;
  const auto& [object, state, take, keep, percents, texts] = publication;
  const auto whole = state.GetRecordForRequests();
  const TCloudColorObjectMetaData& local = whole ? *whole : record;
  const TCloudAPI::Key key{object.name, object.type, local.accountInfo};
  const Outcome<PublishChangesResult> cancelled{Cancelled, texts.cancelled};
  const auto found = client.GetColorObjectInfo(key);
  if (found.status() == kNotFound) return {CloudObjectNotFound, found.message()};
  if (found.status() != kDone) return {RepositoryFailed, found.message()};
  const auto& present = found.result();
  const auto own =
      present->lastModifiedDate > local.lastUploaded ? FindOwn(client, key, state, *present) : nullptr;
  if (present->lastModifiedDate > local.lastUploaded && !own) return {NotUpToDate, texts.isBehind};
  if (IsStopped(progress, percents.begun)) return cancelled;

  const auto shared = MakeContent();
  TObjectContent& content = *shared;
  if (auto taken = take(content, progress); taken.first != Success) return taken;
  if (IsStopped(progress, percents.taken)) return cancelled;
  content.start = [&state](const auto& metaData) { return state.SetStarted(metaData); };
  const auto published = client.PublishColorObjectChanges(key, content, own ? *own : local,
                                                          PartOf(progress, percents.taken, percents.sent));
  if (published.result == NotUpToDate) return {NotUpToDate, texts.isBehind};
  if (published.result != Success) return {published.result, published.message};

  auto kept = keep(published, content);
  if (kept.first == Success) state.SetStarted(nullptr);
  return kept.first == Success && IsStopped(progress, 100) ? cancelled : kept;
}

}  // namespace TQor::Cloud
