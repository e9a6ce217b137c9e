/*
 * Sends a screen, here a name and its mnemonics, to a cloud repository, or deletes it there. The
 * factory makes a TScreen for the length of one publishing and passes the account of its key on.
 * Publishing answers with a result and a text, deleting with a result alone.
 */
#include "exchange/tscreen.h"

#include <nlohmann/json.hpp>

#include "cloud/tcloudapi.h"
#include "platform/cloud/values.h"

using TQor::Cloud::DeleteResult;
using TQor::Cloud::PublishResult;

namespace TQor {

std::vector<::Cloud::Property> TScreen::GetCloudProperties() const {
  return {{"caseSensitiveName", name_}, {"descriptiveName", name_}, {"mnemonics", mnemonics_}};
}

std::pair<PublishResult, std::string> TScreen::PublishToCloud(const ::Cloud::BasicUbaInfo& account,
                                                              const Cloud::Progress& progress) const {
  using enum PublishResult;
  const TCloudAPI::Key key{name_, Cloud::ColorObjectType::Screen, account};
  // Answered before a client is made, so an incomplete account asks nothing of the repository.
  if (account.IsIncomplete()) return {RepositoryFailed, "No cloud account specified"};
  const TCloudAPI client(*GetLibrary());
  if (client.ColorObjectExists(key)) return {CloudObjectExists, "Color object already exists"};

  Cloud::TObjectContent content;
  content.properties = GetCloudProperties();
  auto published =
      client.PublishColorObjectDataWithContentStreams(key, content, Cloud::PartOf(progress, 60, 80));
  if (published.result == Success) return {Success, {}};
  // A failure that comes with a node may have left something there, so the node is deleted again.
  // If that fails too, the text says so, while the result stays that of the publishing.
  if (!published.nodeId.empty() &&
      client.DeleteNodeById(account.repositoryId, published.nodeId) != DeleteResult::Success)
    published.message += " Could not cancel screen publishing and remove screen from cloud.";
  return {published.result, std::move(published.message)};
}

}  // namespace TQor

std::pair<PublishResult, std::string> TScreenFactory::PublishScreenToCloud(
    const Key& key, std::string mnemonics, const TQor::Cloud::Progress& progress) const {
  return TQor::TScreen(GetLibrary(), key.name, std::move(mnemonics))
      .PublishToCloud(key.accountInfo, progress);
}

DeleteResult TScreenFactory::DeleteScreenFromCloud(const Key& key, const std::string& nodeId) const {
  const TQor::TCloudAPI client(*GetLibrary());
  return nodeId.empty() ? client.DeleteColorObject(key, {})
                        : client.DeleteNodeById(key.accountInfo.repositoryId, nodeId);
}
