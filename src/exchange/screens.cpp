#include "exchange/screens.h"

#include <nlohmann/json.hpp>

#include "platform/cloud/values.h"

namespace TQor::Cloud {

Outcome<PublishResult> PublishScreen(const TLibrary& library, const ScreenKey& screen,
                                     const std::string& mnemonics, const Progress& progress) {
  using enum PublishResult;
  const TCloudAPI::Key key{screen.name, ColorObjectType::Screen, screen.accountInfo};
  if (key.accountInfo.IsIncomplete()) return {RepositoryFailed, "No cloud account specified"};
  const TCloudAPI client(library);
  if (client.ColorObjectExists(key)) return {CloudObjectExists, "Color object already exists"};

  const TObjectContent content{.properties = {{"caseSensitiveName", key.name},
                                              {"descriptiveName", key.name},
                                              {"mnemonics", mnemonics}}};
  auto published = client.PublishColorObjectDataWithContentStreams(key, content, PartOf(progress, 60, 80));
  if (published.result == Success) return {Success, {}};
  if (!published.nodeId.empty() &&
      client.DeleteNodeById(key.accountInfo.repositoryId, published.nodeId) != DeleteResult::Success)
    published.message += " Could not cancel screen publishing and remove screen from cloud.";
  return {published.result, std::move(published.message)};
}

DeleteResult DeleteScreen(const TLibrary& library, const ScreenKey& key, const std::string& nodeId) {
  const TCloudAPI client(library);
  return nodeId.empty() ? client.DeleteColorObject(key, {})
                        : client.DeleteNodeById(key.accountInfo.repositoryId, nodeId);
}

}  // namespace TQor::Cloud
