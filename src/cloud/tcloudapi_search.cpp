/*
 * Finds objects by search queries and downloads their content streams together with the properties
 * that describe them. Lookups by name share one helper that accepts a single hit and gives a
 * status for everything else, some of these statuses being made up locally. Lookups by node id run
 * in batches, and ids that stay missing are tried once more by name, which finds a successor
 * published under it. A download compares the state number before and after fetching and starts
 * over when it has moved, so that streams and properties belong together. Progress callbacks can
 * stop it between the steps.
 */
#include <algorithm>
#include <nlohmann/json.hpp>

#include "cloud/cloud_names.h"
#include "cloud/download_data.h"
#include "cloud/queries.h"
#include "cloud/tcloudapi.h"
#include "platform/cloud/connection.h"
#include "platform/cloud/content.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"

// Finding objects of the repository by name, and fetching them. tcloudapi_list.cpp lists them all.

using ::Cloud::Field;
using ::Cloud::PropertyType;
using ::Cloud::Query;
using nlohmann::json;

namespace TQor {

using Cloud::DownloadResult;
using Cloud::Fields;
using Cloud::IsStopped;
using Cloud::kCancelled;
using Cloud::TDownloaded;
using Cloud::TextOf;

namespace {

constexpr const char *kContent = "content", *kModified = "contentCreationInfo.lastModifiedDate";
constexpr int kDone = 200, kForbidden = 403, kNotFound = 404, kSeveral = 409;
constexpr int kMostHits = 2;                                // which are one too many
constexpr int kNone[] = {kForbidden, kNotFound, kSeveral};  // that the user could fetch

// DownloadColorObject compares this date with the local metadata and later stores it there, so
// both uses have to read the same field.
std::int64_t DateOf(const json& hit) { return Cloud::ParseIsoDateTime(TextOf(hit, kModified)); }

// The query asks for the name in lower case. The spelling with capitals is a field of its own,
// caseSensitiveName, which ReadProperties takes from the hit.
Query HasName(const TCloudAPI::Key& key) {
  return Field(PropertyType::Attribute, "name") == JsonHelpers::ToLower(key.name) &&
         Cloud::IsOfType(key.type);
}

// These fields of the one object with that name; for the other answers see GetColorObjectInfo.
::Cloud::Response FindOne(const ::Cloud::SearchAPI& search, const TCloudAPI::Key& key,
                          const std::vector<Field>& fields, const std::vector<Field>& instead = {}) {
  const std::string& account = key.accountInfo.accountId;
  // This 404 and the 409 below are made here without the server, so that callers can handle them
  // like any other status.
  if (account.empty()) return {kNotFound, "No cloud account specified"};
  const auto found = search.QueryAndSelect(account, HasName(key), fields, kMostHits, {}, instead);
  if (found.status() != kDone) return {found.status(), found.message()};
  const auto& hits = found.result().hits;
  if (hits.empty()) return {kNotFound, "Cloud color object does not exist"};
  if (hits.size() > 1) return {kSeveral, "Multiple cloud color objects with the same name found"};
  return ::Cloud::Response(hits[0]);
}

// The status, ": " and what the repository said.
std::string HttpError(const std::string& what, int status, const std::string& message) {
  return "HTTP error " + what + " " + std::to_string(status) + ": " + message;
}

std::vector<std::string> StreamsOf(const json& hit) {
  std::vector<std::string> streams;
  // A missing version counts as 0, which means that the object has no main stream, though it may
  // still have custom ones. The main stream goes first when there is one.
  if (JsonGetOptionalInt(hit, "contentVersion", 0) > 0) streams.emplace_back(kContent);
  for (std::string& name : JsonGetOptionalStringArray(hit, "customContent", {}))
    streams.push_back(std::move(name));
  return streams;
}

}  // namespace

// Type and account are copied from the key, since the query has already matched them. The object
// returned is newly made and belongs to the caller.
TCloudAPI::FoundObject TCloudAPI::GetColorObjectInfo(const Key& key) const {
  const auto found =
      FindOne(connection_->GetSearchAPI(), key, Cloud::DescriptionFields(), Cloud::BriefFields());
  if (found.status() != kDone) return {found.status(), found.message()};
  auto info = std::make_shared<Cloud::TPresentObject>();
  Cloud::ReadDescription(found.result(), *info);
  info->stateNr = JsonGetOptionalUnsigned(found.result(), "state", 0);
  info->type = key.type;
  // Only the Account part of the larger account record is assigned here. FindNodes, which needs
  // the whole record, looks it up and overwrites it.
  static_cast<Account&>(info->accountInfo) = key.accountInfo;
  return FoundObject(std::move(info));
}

// Whatever cannot be confirmed counts as out of date: no local metadata, a failed search, no
// object or several of that name.
bool TCloudAPI::IsColorObjectUpToDate(const Key& key,
                                      const std::shared_ptr<const TCloudColorObjectMetaData>& local) const {
  if (!local) return false;
  const auto present = GetColorObjectInfo(key);
  return present.status() == kDone &&
         local->IsUpToDateWith(present.result()->nodeId, present.result()->stateNr,
                               present.result()->lastModifiedDate);
}

// Null means that a search failed. An id absent from a returned map was looked for, first by id
// and then by name, without a usable object being found.
std::shared_ptr<const Cloud::TPresentObjects> TCloudAPI::FindNodes(
    const std::map<std::string, Key>& nodes) const {
  constexpr int kMostAtOnce = 50;
  const auto search = connection_->GetSearchAPI();
  const auto fields = Cloud::DescriptionFields(
      Fields(PropertyType::Attribute, {"nodeType"},
             Fields(PropertyType::Plain, {"repo-accountNumber", "repo-repositoryID"})));
  auto present = std::make_shared<Cloud::TPresentObjects>();
  // The inner loop advances the iterator, so 120 ids make queries of 50, 50 and 20. An empty map
  // makes no query and gives an empty result.
  for (auto node = nodes.begin(); node != nodes.end();) {
    Query any = Query::sEmpty;
    for (int count = 0; count < kMostAtOnce && node != nodes.end(); ++count, ++node)
      any = any || Field(PropertyType::Attribute, "nodeId") == node->first;
    // No account is given, as the nodes may belong to several, and therefore account and
    // repository are read from each hit.
    const auto found =
        search.QueryAndSelect({}, any && Cloud::IsPublished(), fields, kMostAtOnce, {}, Cloud::BriefFields());
    if (found.status() != kDone) return nullptr;
    for (const json& hit : found.result().hits) {
      const auto type = Cloud::NodeTypeToColorObjectType(TextOf(hit, "nodeType"));
      // A hit that is no colour object is skipped, so its id is still missing below and is tried
      // by name.
      if (!type) continue;
      Cloud::TPresentObject& info = (*present)[TextOf(hit, "nodeId")];
      Cloud::ReadDescription(hit, info);
      info.stateNr = JsonGetOptionalUnsigned(hit, "state", 0);
      info.type = *type;
      info.accountInfo.accountId = TextOf(hit, "repo-accountNumber");
      info.accountInfo.repositoryId = TextOf(hit, "repo-repositoryID");
    }
  }
  for (const auto& [node, key] : nodes) {
    if (present->contains(node)) continue;
    const auto successor = GetColorObjectInfo(key);
    if (successor.status() == kDone) {
      Cloud::TPresentObject& info = *successor.result();
      // The successor is entered under its own id and under the one asked for, so the nodeId of an
      // entry can differ from its key. Callers that need the very same node must compare the two.
      info.accountInfo = GetUbaInfoForAccount(key.accountInfo.accountId);
      (*present)[node] = (*present)[info.nodeId] = info;
    } else if (!std::ranges::count(kNone, successor.status())) {
      // Other errors discard everything found so far, since a partial map would make existing
      // objects look absent. Statuses in kNone merely leave the id out.
      return nullptr;
    }
  }
  return present;
}

// ---- fetching ----

namespace {

// StreamsOf, ReadProperties and DownloadColorObject read these fields from the hit, so a field
// that they newly need has to be asked for here too.
std::vector<Field> FieldsOfDownload(const std::vector<::Cloud::Property>& more) {
  std::vector<Field> fields =
      Cloud::DescriptionFields(Fields(PropertyType::Integer, {"versionNumber", "contentVersion"},
                                      Fields(PropertyType::Plain, {"customContent", "repo-repositoryID"})));
  for (const ::Cloud::Property& property : more) fields.emplace_back(property.type, property.name);
  return fields;
}

void ReadProperties(const json& hit, const std::vector<::Cloud::Property>& more,
                    std::map<std::string, json>& properties) {
  for (const ::Cloud::Property& property : more)
    properties[property.name] = JsonHelpers::FindConstJsonRefInJson(hit, property.name);
  // The fixed names are written after the requested ones and win if a caller has asked for the
  // same name. An object without a descriptive name gets its plain name for it.
  const std::string name = TextOf(hit, "caseSensitiveName");
  properties["caseSensitiveName"] = name;
  properties["descriptiveName"] = TextOf(hit, "descriptiveName", name);
  properties["versionNumber"] = JsonGetOptionalInt(hit, "versionNumber", 0);
}

// The streams of the node that a search has found. Success, or why not.
Cloud::TDownloaded FetchStreams(const ::Cloud::RepoAPI& repository, const ::Cloud::Path& path,
                                const json& hit, const Cloud::Progress& progress,
                                std::map<std::string, std::string>& fetched) {
  const auto streams = StreamsOf(hit);
  for (const std::string& stream : streams) {
    // The repository does not send the stream itself. It answers 303, with the address in the
    // message, and the bytes are fetched from there in a second step.
    const auto address = (*repository.GetContent(path, stream))();
    if (address.status() != 303)
      return {stream == kContent ? DownloadResult::ContentStreamMissing : DownloadResult::RequestFailed,
              HttpError("getting content stream URL", address.status(), address.message())};
    auto [status, bytes] = ::Cloud::DownloadContent(address.message());
    if (status != 200)
      return {DownloadResult::RequestFailed, HttpError("downloading content stream", status, bytes)};
    fetched[stream] = std::move(bytes);
    // Streams take the span from 20 to 95 percent: three of them report 45, 70 and 95. The list
    // cannot be empty inside the loop, so the division holds.
    const std::size_t percent = 20 + 75 * fetched.size() / streams.size();
    if (IsStopped(progress, static_cast<int>(percent))) return {DownloadResult::Cancelled, kCancelled};
  }
  // An object without streams gets here too and counts as a success with nothing fetched.
  return {};
}

}  // namespace

TDownloaded TCloudAPI::DownloadColorObject(
    const Key& key, const std::vector<::Cloud::Property>& more, const Cloud::Progress& progress,
    const std::shared_ptr<const TCloudColorObjectMetaData>& local) const {
  using enum DownloadResult;
  constexpr int kMostTries = 10;
  const ::Cloud::Path path = Cloud::ColorObjectPath(key.name, key.type);

  // Each round searches anew, because node, state and list of streams may all differ after a
  // change.
  for (int tries = 1;; ++tries) {
    const auto found = FindOne(connection_->GetSearchAPI(), key, FieldsOfDownload(more));
    if (found.status() == kNotFound) return {NotFound, found.message()};
    if (found.status() == kSeveral) return {Ambiguous, found.message()};
    if (found.status() != kDone)
      return {RequestFailed, HttpError("launching query", found.status(), found.message())};
    const json& hit = found.result();
    const auto state = JsonGetOptionalUnsigned(hit, "state", 0);
    // This comes before anything is fetched, so an unchanged object costs one search. In a later
    // round it can also end the download.
    if (local && local->IsUpToDateWith(TextOf(hit, "nodeId"), state, DateOf(hit)))
      return {UpToDate, "Download changes error - Is up to date"};
    const ::Cloud::UbaInfo account = GetUbaInfoForAccount(key.accountInfo.accountId);
    if (account.IsIncomplete())
      return {RequestFailed, "The cloud account cannot be read at " + connection_->GetString()};
    if (IsStopped(progress, 20)) return {Cancelled, kCancelled};

    const auto repository = connection_->GetRepoAPI(TextOf(hit, "repo-repositoryID"));
    const auto data = std::make_shared<Cloud::TColorObjectDownloadData>();
    TDownloaded download = FetchStreams(repository, path, hit, progress, data->contentStreams);
    // A cancelled download ends at once. Other failures wait for the check of the state, since a
    // stream may be missing just because the object was changed meanwhile, and then another round
    // can succeed.
    if (download.result == Cancelled) return download;
    // Somebody may publish others meanwhile: what belongs together comes from one state of the object.
    const auto now = (*repository.GetNode(path))();
    // If the node cannot be read now, it counts as unchanged and the result of the streams
    // decides.
    const bool hasChanged = now.status() == 200 && JsonGetOptionalUnsigned(now.result(), "state", 0) != state;
    // The tenth round does not repeat. A failure of its streams is reported first, and otherwise
    // the ongoing change is.
    if (hasChanged && tries < kMostTries) continue;
    if (download.result != Success) return download;
    if (hasChanged) return {RequestFailed, "The cloud color object is being changed"};

    ReadProperties(hit, more, data->properties);
    // Both dates are that of the hit, so a fresh download does not look as if it had been modified
    // locally.
    data->metaData = std::make_shared<const TCloudColorObjectMetaData>(
        TCloudColorObjectMetaData{.nodeId = TextOf(hit, "nodeId"),
                                  .objectStateNr = state,
                                  .lastUploaded = DateOf(hit),
                                  .localModificationDate = DateOf(hit),
                                  .accountInfo = account,
                                  .creator = Cloud::CreatorOf(hit)});
    // Stopping at this last step still discards the data, although everything has been fetched.
    if (IsStopped(progress, 100)) return {Cancelled, kCancelled};
    return {Success, {}, data};
  }
}

}  // namespace TQor
