/*
 * Publishes and deletes screens directly in a repository, without a local object to compare or
 * update. A screen has no content beyond its properties, and its name serves as key, as
 * case-sensitive name and as description.
 */
#include "exchange/screens.h"

#include <nlohmann/json.hpp>

#include "platform/cloud/values.h"

namespace TQor::Cloud {

Outcome<PublishResult> PublishScreen(const TLibrary& library, const ScreenKey& screen,
                                     const std::string& mnemonics, const Progress& progress) {
  const TObjectContent content{.properties = {{"caseSensitiveName", screen.name},
                                              {"descriptiveName", screen.name},
                                              {"mnemonics", mnemonics}}};
  const TCloudAPI::Key key{screen.name, ColorObjectType::Screen, screen.accountInfo};
  const auto published =
      TCloudAPI(library).PublishColorObjectDataWithContentStreams(key, content, PartOf(progress, 60, 80));
  // Replaces the message for a screen that is there already; other results pass on what the
  // repository said.
  const bool isThere = published.result == PublishResult::CloudObjectExists;
  return {published.result, isThere ? "Color object already exists" : published.message};
}

DeleteResult DeleteScreen(const TLibrary& library, const ScreenKey& key, const std::string& nodeId) {
  const TCloudAPI client(library);
  // An empty identifier means deletion by key. Otherwise the node goes by its identifier, and the
  // key gives just the repository.
  return nodeId.empty() ? client.DeleteColorObject(key, {})
                        : client.DeleteNodeById(key.accountInfo.repositoryId, nodeId);
}

}  // namespace TQor::Cloud
