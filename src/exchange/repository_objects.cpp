#include "exchange/repository_objects.h"

#include <nlohmann/json.hpp>
#include <utility>

#include "cloud/cloud_metadata.h"
#include "exchange/shared_object.h"
#include "platform/cloud/values.h"
#include "platform/text/messages.h"

namespace TQor::Cloud {

namespace {

constexpr int kDone = 200;

TColorObjectInfoWithLocalState WithLocalState(const TLibrary& library,
                                              std::shared_ptr<TColorObjectInfo> object) {
  const auto local = FindSharedObjectAsListed(library, object->type, object->name);
  const auto copy = local ? local->GetCopy() : nullptr;
  if (!IsCopyOf(copy, {object->name, object->type, object->accountInfo}, object->nodeId))
    return {std::move(object)};
  const bool isNewer = object->lastModifiedDate > copy->lastUploaded;
  return {std::move(object), isNewer ? DownloadState::NewerInCloud : DownloadState::Downloaded,
          local->HasLocalChanges()};
}

}  // namespace

TColorObjectInfoWithLocalState FindRepositoryObject(const TLibrary& library,
                                                    const TColorObjectTypeNameAndUBA& key) {
  const auto object = TCloudAPI(library).GetColorObjectInfo(key);
  if (object.status() == kDone) return WithLocalState(library, object.result());
  error_mess_fl("\"" + key.name + "\": " + object.message(), "tqor_cloud");
  return {};
}

std::vector<TColorObjectInfoWithLocalState> ListRepositoryObjects(const TLibrary& library,
                                                                  ColorObjectType type,
                                                                  const std::string& accountId) {
  std::vector<TColorObjectInfoWithLocalState> list;
  auto [objects, status] = TCloudAPI(library).ListAllColorObjects(accountId, type);
  if (status != kDone) return list;
  for (auto& object : objects) list.push_back(WithLocalState(library, std::move(object)));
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
  const bool isThere = published.result == PublishResult::CloudObjectExists;
  return {published.result, isThere ? "Color object already exists" : published.message};
}

DeleteResult DeleteScreen(const TLibrary& library, const TColorObjectTypeNameAndUBA& key,
                          const std::string& nodeId) {
  const TCloudAPI client(library);
  return nodeId.empty() ? client.DeleteColorObject(key, {})
                        : client.DeleteNodeById(key.accountInfo.repositoryId, nodeId);
}

}  // namespace TQor::Cloud
