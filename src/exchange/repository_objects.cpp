/*
 * Asks a repository for its objects and tells how the copies in a library compare with them. A
 * lookup or a listing first gives each object a local state from its own record, then CompareNeeds
 * corrects that state with one query for what the copies depend on. If that query fails, the
 * result is dropped as a whole, so callers do not get states that were checked halfway. Screens
 * have no local state and are just published and deleted.
 */
#include "exchange/repository_objects.h"

#include <map>
#include <nlohmann/json.hpp>
#include <span>
#include <utility>

#include "cloud/cloud_metadata.h"
#include "curve/tcurvefactory.h"
#include "exchange/shared_object.h"
#include "exchange/version_record.h"
#include "platform/cloud/values.h"
#include "platform/curves/mavel.h"
#include "platform/text/messages.h"

namespace TQor::Cloud {

namespace {

constexpr int kDone = 200;

TColorObjectInfoWithLocalState WithLocalState(const TLibrary& library,
                                              std::shared_ptr<TColorObjectInfo> object,
                                              std::uint32_t stateNr) {
  const auto local = FindSharedObjectAsListed(library, object->type, object->name);
  const auto copy = local ? local->GetCopy() : nullptr;
  // Without a local object the copy is null and counts as no copy, so the result carries the
  // object alone. Past this line, local can be dereferenced.
  if (!IsCopyOf(copy, {object->name, object->type, object->accountInfo}, object->nodeId))
    return {std::move(object)};
  // Has to be computed before the object is moved into the result, since it reads the identifier
  // and the date from it.
  const bool isSame = copy->IsUpToDateWith(object->nodeId, stateNr, object->lastModifiedDate);
  return {std::move(object), isSame ? DownloadState::Downloaded : DownloadState::NewerInCloud,
          local->HasLocalChanges()};
}

// A copy is as old as what it needs. False when the repository does not tell.
bool CompareNeeds(const TLibrary& library, std::span<TColorObjectInfoWithLocalState> objects) {
  using Record = TReferencedObjectsVersionInfo;
  // Pairs each object with its record, so that the answer to the one query can be handed to the
  // records afterwards. The pointers go into the caller's span, which therefore must not be
  // reallocated meanwhile.
  std::vector<std::pair<TColorObjectInfoWithLocalState*, std::shared_ptr<Record>>> records;
  std::map<std::string, TColorObjectTypeNameAndUBA> nodes;
  for (auto& object : objects) {
    // A copy that is already known to be older stays so, whatever it needs; checking it would cost
    // nodes in the query for nothing.
    if (object.downloadState != DownloadState::Downloaded) continue;
    auto record = FindSharedObjectAsListed(library, object.info->type, object.info->name)->LoadRecord();
    if (!record) continue;
    // Merging keeps the entry that is already there, so a node that several copies need is asked
    // for once.
    nodes.merge(record->GetNodes());
    records.emplace_back(&object, std::move(record));
  }
  const auto present = TCloudAPI(library).FindNodes(nodes);
  for (const auto& [object, record] : records) {
    // A failed query hands null to the records. The states that follow from it do not matter,
    // because both callers discard them when this returns false.
    record->SetPresentObjects(present);
    if (!record->IsUpToDate()) object->downloadState = DownloadState::NewerInCloud;
  }
  return present != nullptr;
}

}  // namespace

TColorObjectTypeNameAndUBA WithWholeName(const TLibrary& library, TColorObjectTypeNameAndUBA key) {
  const int curve = CurveTypeToMavelType(CloudColorObjectTypeToCurveType(key.type));
  // The name as given wins if the repository has it. A name that is already whole costs no
  // request, since the comparison comes first.
  std::string whole = Mavel::FileNameOf(key.name, curve);
  // Some curves have none.
  if (whole != key.name && !TCloudAPI(library).ColorObjectExists(key)) key.name = std::move(whole);
  return key;
}

TColorObjectInfoWithLocalState FindRepositoryObject(const TLibrary& library,
                                                    const TColorObjectTypeNameAndUBA& key) {
  const auto object = TCloudAPI(library).GetColorObjectInfo(key);
  if (object.status() == kDone) {
    auto found = WithLocalState(library, object.result(), object.result()->stateNr);
    // The single result is passed as a span of one, so CompareNeeds corrects its state in place
    // before it is returned.
    return CompareNeeds(library, {&found, 1}) ? found : TColorObjectInfoWithLocalState();
  }
  error_mess_fl("\"" + key.name + "\": " + object.message(), "tqor_cloud");
  return {};
}

std::vector<TColorObjectInfoWithLocalState> ListRepositoryObjects(const TLibrary& library,
                                                                  ColorObjectType type,
                                                                  const std::string& accountId) {
  std::vector<TColorObjectInfoWithLocalState> list;
  auto [objects, status] = TCloudAPI(library).ListAllColorObjects(accountId, type);
  if (status != kDone) return list;
  // In a listing the state number comes beside the object, while a single lookup reads it from the
  // object itself.
  for (auto& [object, stateNr] : objects) list.push_back(WithLocalState(library, std::move(object), stateNr));
  // Runs once for the whole list rather than for each object, which keeps the number of requests
  // independent of its length.
  if (!CompareNeeds(library, list)) list.clear();
  return list;
}

Outcome<PublishResult> PublishScreen(const TLibrary& library, const TColorObjectTypeNameAndUBA& screen,
                                     const std::string& mnemonics, const Progress& progress) {
  const TObjectContent content{.properties = {{"caseSensitiveName", screen.name},
                                              {"descriptiveName", screen.name},
                                              {"mnemonics", mnemonics}}};
  const TCloudAPI::Key key{screen.name, ColorObjectType::Screen, screen.accountInfo};
  const auto published =
      TCloudAPI(library).PublishColorObjectDataWithContentStreams(key, content, PartOf(progress, 60, 80));
  // An existing object gets a fixed text; other results keep the message of the repository.
  const bool isThere = published.result == PublishResult::CloudObjectExists;
  return {published.result, isThere ? "Color object already exists" : published.message};
}

DeleteResult DeleteScreen(const TLibrary& library, const TColorObjectTypeNameAndUBA& key,
                          const std::string& nodeId) {
  const TCloudAPI client(library);
  // With an identifier, just the repository of the key is used; its name plays no part.
  return nodeId.empty() ? client.DeleteColorObject(key, {})
                        : client.DeleteNodeById(key.accountInfo.repositoryId, nodeId);
}

}  // namespace TQor::Cloud
