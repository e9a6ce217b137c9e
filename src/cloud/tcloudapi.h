#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "cloud/progress.h"
#include "platform/cloud/response.h"
#include "platform/cloud/values.h"
#include "tqor/cloud_account.h"
#include "tqor/cloud_objects.h"
#include "tqor/cloud_operations.h"
#include "tqor/kinds.h"

class TLibrary;
struct TVanuCloudCredentials;

namespace Cloud {
class Connection;
}  // namespace Cloud

namespace TQor {

class CloudState;
struct TCloudColorObjectMetaData;

namespace Cloud {

struct TColorObjectDownloadData;  // download_data.h

template <class Result>
using Outcome = std::pair<Result, std::string>;  // and why, unless it is Success

// What an object is made of in a repository: what searches find it by, and whole files by name. Its owner
// takes both as they are at one moment, before the first request: no lock is held while a repository is
// asked, so hosts may go on editing.
struct TObjectContent {
  std::vector<::Cloud::Property> properties;
  // An upload that nobody waits for goes on reading them.
  std::map<std::string, std::shared_ptr<const std::string>> streams{};
  // Makes the stream "content" of an object whose main file is another one: a record that names the versions
  // which the other streams get. Called once, before anybody else sees any of them.
  std::function<std::string(const std::vector<TContentStreamInfo>& streams)> makeRecord{};
  // Nodes below a new object, as the inks of a book are.
  std::vector<std::pair<std::string, ::Cloud::Node>> children{};
  // Of the local object. It notes what is started before others see any of it; when a program was killed, or
  // could not keep what it had published, the next attempt goes on with that. Who keeps it ends that note.
  CloudState* state = nullptr;
};

template <class Result>
struct TPublished {
  Result result{};
  std::string message{};
  std::shared_ptr<const TCloudColorObjectMetaData> metaData{};  // to keep beside the local object; or null
};

// What was published, or is on its way, but the library cannot keep that.
inline constexpr const char* kUnnoted = "Error saving metadata";

struct TPresentObject : TColorObjectInfo {
  std::uint32_t stateNr = 0;  // of its node
};
using TPresentObjects = std::map<std::string, TPresentObject>;  // by their nodes

struct TDownloaded {
  DownloadResult result{};
  std::string message{};
  std::shared_ptr<TColorObjectDownloadData> data{};  // only after success
};

}  // namespace Cloud

// A client of the repository of shared colours, made for one operation and used by one thread. It keeps the
// credentials that were valid then. Requests take as long as the network does: no lock is held around them.
class TCloudAPI {
 public:
  using Key = Cloud::TColorObjectTypeNameAndUBA;
  using Account = ::Cloud::BasicUbaInfo;

  explicit TCloudAPI(const TLibrary& library);
  explicit TCloudAPI(const TVanuCloudCredentials& credentials);

  // ---- who asks, and where: tcloudapi.cpp ----
  const std::string& GetDomain() const { return domain_; }
  ::Cloud::UbaInfo GetUbaInfoForAccount(const std::string& accountId) const;
  // Asked for only when the account lacks it, as those of old records do. Empty when that fails.
  std::string GetRepositoryOf(const Account& account) const;
  std::shared_ptr<const ::Cloud::UbaInfo> GetStandardColorDataAccount() const;  // null when unknown

  // ---- finding and fetching: tcloudapi_search.cpp, tcloudapi_list.cpp ----
  // The one object of that name. 404 tells that there is none, and 409 that there are several. Any other
  // status is why the repository does not tell: the object may well be there.
  using FoundObject = ::Cloud::TResponse<std::shared_ptr<Cloud::TPresentObject>>;
  FoundObject GetColorObjectInfo(const Key& key) const;
  bool ColorObjectExists(const Key& key) const { return GetColorObjectInfo(key).status() == 200; }
  // Whether the repository tells that it has what the local copy with that record has.
  bool IsColorObjectUpToDate(const Key& key,
                             const std::shared_ptr<const TCloudColorObjectMetaData>& local) const;
  // Those of these nodes that the user may read, in any account. In the place of one that is gone stands what
  // has its name by now. Null when the repository does not tell.
  std::shared_ptr<const Cloud::TPresentObjects> FindNodes(const std::map<std::string, Key>& nodes) const;
  // With the values of `more` among the properties; null for what the object lacks. Given the record of the
  // local copy, UpToDate for what is no newer: fetching that again would undo local changes.
  Cloud::TDownloaded DownloadColorObject(
      const Key& key, const std::vector<::Cloud::Property>& more, const Cloud::Progress& progress,
      const std::shared_ptr<const TCloudColorObjectMetaData>& local = {}) const;
  // What users own in the accounts of this one, and the status. An empty account stands for all of them.
  struct Listed {
    std::shared_ptr<Cloud::TColorObjectInfo> info;
    std::uint32_t stateNr = 0;  // of its node
  };
  std::pair<std::vector<Listed>, int> ListAllColorObjects(const std::string& accountId,
                                                          Cloud::ColorObjectType type) const;

  // ---- publishing: tcloudapi_publish.cpp ----
  // Whatever was made is gone after a failure. Children that an earlier attempt has published stay as they
  // are.
  Cloud::TPublished<Cloud::PublishResult> PublishColorObjectDataWithContentStreams(
      const Key& key, const Cloud::TObjectContent& content, const Cloud::Progress& progress) const;
  // `local` is the record of the copy that was changed. NotUpToDate, with nothing changed, when somebody else
  // has published since, and CloudObjectNotFound when another object has the name by now. Streams that the
  // content leaves out stay; without any content this is a question.
  Cloud::TPublished<Cloud::PublishChangesResult> PublishColorObjectChanges(
      const Key& key, const Cloud::TObjectContent& content, const TCloudColorObjectMetaData& local,
      const Cloud::Progress& progress) const;

  // ---- rights and settings: tcloudapi_rights.cpp ----
  std::pair<ListOfCloudUsersResult, std::map<::Cloud::UserInfo, ::Cloud::Role>> GetListOfUsersForColorObject(
      const Key& key) const;
  Cloud::AdminRightsResult HaveAdminRights(const Key& key) const;
  std::map<Key, Cloud::EditRightsResult> HaveEditRightsForColorObjects(const std::vector<Key>& keys) const;
  // For each user the role until now, and the new one.
  using RoleChanges = std::map<::Cloud::UserInfo, std::pair<::Cloud::Role, ::Cloud::Role>>;
  Cloud::ChangeAccessRightsResult SetAccessRights(const Key& key, const RoleChanges& changes) const;

  // These fail for an incomplete account.
  std::pair<bool, Cloud::SetHpColorResourcesFlagResult> GetHpColorResourceFlag(const Account& account) const;
  Cloud::SetHpColorResourcesFlagResult SetHpColorResourceFlag(const Account& account) const;
  MeasurementCondition GetPantoneMeasurementCondition(const Account& account) const;
  Cloud::SetPantoneMeasurementConditionResult SetPantoneMeasurementCondition(
      const Account& account, MeasurementCondition condition) const;

  // PreconditionFailed when an id is given and another object has the name by now.
  Cloud::DeleteResult DeleteColorObject(const Key& key, const std::string& nodeId) const;
  Cloud::DeleteResult DeleteNodeById(const std::string& repositoryId, const std::string& nodeId) const;

  // For what has requests of its own, and for what is told of users and accounts.
  const ::Cloud::Connection& GetConnection() const { return *connection_; }

 private:
  bool IsListedAs(const Key& key, const std::string& nodeId) const;

  std::string domain_;
  std::shared_ptr<const ::Cloud::Connection> connection_;
};

}  // namespace TQor
