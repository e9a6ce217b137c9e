#include "cloud/publication.h"

#include "cloud/cloud_metadata.h"
#include "platform/cloud/values.h"

namespace TQor::Cloud {

namespace {

// Takes a new object back that was not to be. That goes on when the host has asked to stop.
Outcome<PublishResult> TakeBack(const TCloudAPI& client, const Publication<PublishResult>& publication,
                                const std::string& nodeId, Outcome<PublishResult> outcome) {
  if (nodeId.empty()) return outcome;
  const DeleteResult removed = client.DeleteNodeById(publication.key.accountInfo.repositoryId, nodeId);
  if (removed != DeleteResult::Success && removed != DeleteResult::NotFound)
    outcome.second += publication.texts.cannotTakeBack;
  return outcome;
}

}  // namespace

Outcome<PublishResult> Publish(const TCloudAPI& client, const Publication<PublishResult>& publication,
                               const Progress& progress) {
  using enum PublishResult;
  const auto& [key, take, keep, percents, texts] = publication;
  const Outcome<PublishResult> cancelled{Cancelled, texts.cancelled};
  if (key.accountInfo.IsIncomplete()) return {RepositoryFailed, "No cloud account specified"};
  if (client.ColorObjectExists(key)) return {CloudObjectExists, texts.exists};
  if (IsStopped(progress, percents.begun)) return cancelled;

  TObjectContent content;
  if (auto taken = take(content, progress); taken.first != Success) return taken;
  if (IsStopped(progress, percents.taken)) return cancelled;
  const auto published = client.PublishColorObjectDataWithContentStreams(
      key, content, PartOf(progress, percents.taken, percents.sent));
  const auto takeBack = [&](Outcome<PublishResult> outcome) {
    return TakeBack(client, publication, published.nodeId, std::move(outcome));
  };
  if (published.result != Success) return takeBack({published.result, published.message});
  if (IsStopped(progress, percents.sent)) return takeBack(cancelled);

  auto kept = keep(published, content);
  if (kept.first == LocalUpdateFailed) return kept;
  if (kept.first != Success) return takeBack(std::move(kept));
  return IsStopped(progress, 100) ? cancelled : kept;
}

Outcome<PublishChangesResult> PublishChanges(const TCloudAPI& client,
                                             const Publication<PublishChangesResult>& publication,
                                             const TCloudColorObjectMetaData& local,
                                             const Progress& progress) {
  using enum PublishChangesResult;
  const auto& [key, take, keep, percents, texts] = publication;
  const Outcome<PublishChangesResult> cancelled{Cancelled, texts.cancelled};
  const auto present = client.GetColorObjectInfo(key);
  if (!present) return {CloudObjectNotFound, texts.exists};
  if (present->lastModifiedDate > local.lastUploaded) return {NotUpToDate, texts.isBehind};
  if (IsStopped(progress, percents.begun)) return cancelled;

  TObjectContent content;
  if (auto taken = take(content, progress); taken.first != Success) return taken;
  if (IsStopped(progress, percents.taken)) return cancelled;
  const auto published =
      client.PublishColorObjectChanges(key, content, local, PartOf(progress, percents.taken, percents.sent));
  if (published.result == NotUpToDate) return {NotUpToDate, texts.isBehind};
  if (published.result != Success) return {published.result, published.message};

  auto kept = keep(published, content);
  return kept.first == Success && IsStopped(progress, 100) ? cancelled : kept;
}

}  // namespace TQor::Cloud
