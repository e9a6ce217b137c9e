#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "tqor/cloud_account.h"
#include "tqor/cloud_credentials.h"
#include "tqor/cloud_objects.h"
#include "tqor/cloud_operations.h"
#include "tqor/export.h"
#include "tqor/kinds.h"
#include "tqor/library.h"

// Sharing the colour objects of a library through a repository: signing in, finding what is there, fetching
// and publishing objects, and telling who may edit them.
//
// Requests go out on the calling thread and take as long as the network does; other threads may use the
// library meanwhile. Copies of shared objects are named as the library names them.

struct TVanuCloudCredentials;

// ---- signing in ----

// With what one library asks a repository. Without a kind, the credentials that the library uses now are
// meant.
class TQOR_EXPORT TQorVanuCloudConnectionManager {
 public:
  using Kind = std::optional<TQor::VanuCloudCredentialsType>;

  explicit TQorVanuCloudConnectionManager(std::shared_ptr<TQorLibrary> library);
  TQorVanuCloudConnectionManager(const TQorVanuCloudConnectionManager&) = default;
  TQorVanuCloudConnectionManager& operator=(const TQorVanuCloudConnectionManager&) = default;
  virtual ~TQorVanuCloudConnectionManager() = default;

  static Cloud::CheckCredentialsResult CheckCredentials(const std::string& domain, const std::string& token);
  Cloud::CheckCredentialsResult CheckCurrentCredentials(Kind kind = {}) const;
  // Domain and token alone. Both are empty for those of a session that there is not.
  TQorVanuCloudCredentials GetCredentials(Kind kind = {}) const;
  TQor::VanuCloudCredentialsType GetCurrentVanuCloudCredentialsType() const;

  // The library uses these until they are cleared, and its stored ones otherwise. The arguments go with every
  // request; "VanuCloud-Token" is the token.
  void SetSessionCredentials(const std::string& domain, const std::string& token) const;
  void SetSessionCredentials(const std::string& domain,
                             const std::map<std::string, std::string>& arguments) const;
  void ClearSessionCredentials() const;
  // False when nothing could be stored.
  bool SetStoredCredentials(const std::string& domain, const std::string& token) const;
  bool EnableStoredCredentials() const;
  bool DisableStoredCredentials() const;
  bool GetStoredCredentialsEnabled() const;

  // The signed-in user; empty when nobody is.
  Cloud::UserInfo GetUserInfo(const std::string& domain, const std::string& token) const;
  Cloud::UserInfo GetUserInfo(Kind kind = {}) const;
  std::vector<std::string> GetGroupMembership() const;  // names
  std::vector<std::string> GetPrincipals() const;       // the user's identifier, then the groups

 private:
  TVanuCloudCredentials GetCredentialsForType(Kind kind) const;

  std::shared_ptr<TLibrary> library_;
};

// `total` counts all users before paging; it may be null.
TQOR_EXPORT std::pair<Cloud::ListOfUsersForUBAResult, std::vector<Cloud::UserInfo>> TQor_GetListOfUsersForUBA(
    std::shared_ptr<TQorLibrary> library, const Cloud::BasicUbaInfo& account,
    const Cloud::PagingSettings& paging, int* total, std::optional<Cloud::UserType> type,
    const std::string& text);
TQOR_EXPORT std::vector<Cloud::UbaInfo> TQor_ListVanuCloudAccounts(std::shared_ptr<TQorLibrary> library,
                                                                   Cloud::CloudAccountFilter filter);
// Whether the read-only part of that subfolder has an entry whose name begins with "HPI".
TQOR_EXPORT bool TQor_HasHpResources(std::shared_ptr<TQorLibrary> library, const std::string& subfolder);

// ---- copies in the library; empty or false for an object that is none ----

TQOR_EXPORT TQor::Cloud::TCreatorInfo TQor_CachedCloudColorObjectGetCreator(
    std::shared_ptr<TQorLibrary> library, const std::string& name, TQor::Cloud::ColorObjectType type);
TQOR_EXPORT Cloud::UbaInfo TQor_CachedCloudColorObjectGetVanuCloudAccountInfo(
    std::shared_ptr<TQorLibrary> library, const std::string& name, TQor::Cloud::ColorObjectType type);
TQOR_EXPORT bool TQor_CachedCloudColorObjectHasLocalChanges(std::shared_ptr<TQorLibrary> library,
                                                            const std::string& name,
                                                            TQor::Cloud::ColorObjectType type);
// Tells the library what TQor_HaveEditRightsForCloudColorObjects has answered. A program that has neither
// told that nor published the object itself can't save changes of its copy.
TQOR_EXPORT bool TQor_CachedCloudColorObjectSetHasEditRights(std::shared_ptr<TQorLibrary> library,
                                                             const std::string& name,
                                                             TQor::Cloud::ColorObjectType type, bool rights);
// With the presses, ink books and curves that it needs: where the repository has another one of them, it is
// outdated, too.
TQOR_EXPORT bool TQor_ColorObjectIsUpToDateWithCloud(std::shared_ptr<TQorLibrary> library,
                                                     const std::string& name,
                                                     TQor::Cloud::ColorObjectType type);

// ---- what the repository has ----

TQOR_EXPORT bool TQor_CloudColorObjectExists(std::shared_ptr<TQorLibrary> library,
                                             const TQor::Cloud::TColorObjectTypeNameAndUBA& key);
// The description is a plain TColorObjectInfo for every type; null when there is no such object.
TQOR_EXPORT TQor::Cloud::TColorObjectInfoWithLocalState TQor_GetCloudColorObjectInfo(
    std::shared_ptr<TQorLibrary> library, const TQor::Cloud::TColorObjectTypeNameAndUBA& key);
// Of one account, or of all that the user can read when `accountId` is empty.
TQOR_EXPORT std::vector<TQor::Cloud::TColorObjectInfoWithLocalState> TQor_ListAllCloudColorObjects(
    std::shared_ptr<TQorLibrary> library, TQor::Cloud::ColorObjectType type, const std::string& accountId);

// ---- fetching, publishing and deleting ----

// Told how many percent are done; true asks to stop.
using TQor_CloudProgress = std::function<bool(int percent)>;

// The message tells why it failed, here and below. After success it can tell what the object prints without,
// as a light that only its maker has, and what of it the library keeps for others.
//
// Strategies and curves bring the presses, ink books and curves that they need as the repository has them
// now, also when they are up to date themselves. What the user may not read comes as it was when they were
// published. A press that only came along, and was published since, is a copy of its own afterwards. What the
// library had before, and is the same, becomes a copy with them. Where it has another one, the options
// decide, and the message names it. What came along and was changed here can be published once it is fetched
// by itself: KeepLocal keeps the changes, unless others have published theirs meanwhile.
//
// Somebody else may have removed the shared object of a copy. Then the copy becomes an ordinary local object,
// which can be published anew. The first call that needs the shared one finds out, and tells so: updates
// answer NotFound, or CloudIdMismatch when another object has its name by now, and changes
// CloudObjectNotFound. What only came along stays as it is, and the message names it.

// What the library has of its own under that name, made here or got in an archive, becomes a copy when it is
// the same. Another one stays, which LocalObjectExists tells, unless the options let the repository's take
// its place.
TQOR_EXPORT std::pair<TQor::Cloud::DownloadResult, std::string> TQor_DownloadColorObjectFromCloud(
    std::shared_ptr<TQorLibrary> library, const TQor::Cloud::TColorObjectTypeNameAndUBA& key,
    const TQor::Cloud::TDownloadOptions& options, const TQor_CloudProgress& progress);
// Brings a copy up to date. One without local changes follows another object of its name. One with changes of
// its own, when others have published theirs, is itself among the objects that the options decide about:
// UseCloud gives its changes up. With anything else it stays as it is, which LocalStoreFailed tells.
// Where a backup has taken the place of the repository, copies have versions that it lacks, and are not up to
// date either. They are decided about in the same way, and where they stay they can be published again by
// those who may edit them.
// What came along and is another one here by now stays unless UseCloud gives it up, also when nothing is new
// in the repository: the message names it. What belongs together is stored one after the other, so that jobs
// begin before or after it, as with TQor_Synchronize.
TQOR_EXPORT std::pair<TQor::Cloud::DownloadResult, std::string> TQor_DownloadChangedCloudContent(
    std::shared_ptr<TQorLibrary> library, const std::string& name, TQor::Cloud::ColorObjectType type,
    const TQor::Cloud::TDownloadOptions& options, const TQor_CloudProgress& progress);

// The local object becomes a copy of the new one.
TQOR_EXPORT std::pair<TQor::Cloud::PublishResult, std::string> TQor_PublishColorObjectToCloud(
    std::shared_ptr<TQorLibrary> library, const TQor::Cloud::TColorObjectTypeNameAndUBA& key,
    const TQor_CloudProgress& progress);
// Screens are in repositories only.
TQOR_EXPORT std::pair<TQor::Cloud::PublishResult, std::string> TQor_PublishScreenToCloud(
    std::shared_ptr<TQorLibrary> library, const TQor::Cloud::TColorObjectTypeNameAndUBA& key,
    const std::string& mnemonics, const TQor_CloudProgress& progress);
// What was changed of a copy.
TQOR_EXPORT std::pair<TQor::Cloud::PublishChangesResult, std::string> TQor_PublishCloudColorObjectChanges(
    std::shared_ptr<TQorLibrary> library, const std::string& name, TQor::Cloud::ColorObjectType type,
    const TQor_CloudProgress& progress);

// With a node identifier only that very object; another one of that name stays.
TQOR_EXPORT TQor::Cloud::DeleteResult TQor_RemoveColorObjectFromCloud(
    std::shared_ptr<TQorLibrary> library, const TQor::Cloud::TColorObjectTypeNameAndUBA& key,
    const std::string& nodeId, TQor::Cloud::RemoveMode mode);

// ---- users and their rights ----
//
// Somebody with a role of his own in an object has that role there, whatever his group has. A reader of an
// account edits nothing in it, what he made himself included.

TQOR_EXPORT std::pair<TQor::ListOfCloudUsersResult, std::map<Cloud::UserInfo, Cloud::Role>>
TQor_GetListOfUsersForCloudColorObject(std::shared_ptr<TQorLibrary> library,
                                       const TQor::Cloud::TColorObjectTypeNameAndUBA& key);
TQOR_EXPORT TQor::Cloud::AdminRightsResult TQor_HaveAdminRightsForCloudColorObject(
    std::shared_ptr<TQorLibrary> library, const TQor::Cloud::TColorObjectTypeNameAndUBA& key);
TQOR_EXPORT std::map<TQor::Cloud::TColorObjectTypeNameAndUBA, TQor::Cloud::EditRightsResult>
TQor_HaveEditRightsForCloudColorObjects(std::shared_ptr<TQorLibrary> library,
                                        const std::vector<TQor::Cloud::TColorObjectTypeNameAndUBA>& keys);
// For each user the role until now, and the new one. Nobody becomes or stops being an owner.
TQOR_EXPORT TQor::Cloud::ChangeAccessRightsResult TQor_SetAccessRightsForCloudColorObjectAndUsers(
    std::shared_ptr<TQorLibrary> library, const TQor::Cloud::TColorObjectTypeNameAndUBA& key,
    const std::map<Cloud::UserInfo, std::pair<Cloud::Role, Cloud::Role>>& changes);

// ---- settings of an account ----

TQOR_EXPORT std::pair<bool, TQor::Cloud::SetHpColorResourcesFlagResult> TQor_GetHpColorResourceFlag(
    std::shared_ptr<TQorLibrary> library, const Cloud::BasicUbaInfo& account);
TQOR_EXPORT TQor::Cloud::SetHpColorResourcesFlagResult TQor_SetHpColorResourceFlag(
    std::shared_ptr<TQorLibrary> library, const Cloud::BasicUbaInfo& account);
// M0 without a library; None when the repository does not tell.
TQOR_EXPORT TQor::MeasurementCondition TQor_GetPantoneMeasurementCondition(
    std::shared_ptr<TQorLibrary> library, const Cloud::BasicUbaInfo& account);
TQOR_EXPORT TQor::Cloud::SetPantoneMeasurementConditionResult TQor_SetPantoneMeasurementCondition(
    std::shared_ptr<TQorLibrary> library, const Cloud::BasicUbaInfo& account,
    const TQor::MeasurementCondition& condition);
