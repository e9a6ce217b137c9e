#include "tqor/cloud_exchange.h"
#include "api/exported.h"
#include "cloud/cloud_metadata.h"
#include "cloud/object_reference.h"
#include "cloud/tcloudapi.h"
#include "exchange/object_owners.h"
#include "exchange/tscreen.h"
#include "ink/database/tinkdatabase.h"
#include "platform/text/pairs.h"

// Colour objects that a library shares through a repository, for hosts.

using Cloud::BasicUbaInfo;
using Cloud::Role;
using Cloud::UserInfo;
using LibraryHandle = std::shared_ptr<TQorLibrary>;
using Progress = TQor_CloudProgress;
using TQor::GetCachedCloudMetaData;
using TQor::MeasurementCondition;
using TQor::TCloudAPI;
using namespace TQor::Cloud;
using Key = TColorObjectTypeNameAndUBA;

namespace {

constexpr int kDone = 200;

bool IsIncomplete(const Key& key) { return key.name.empty() || key.accountInfo.IsIncomplete(); }

}  // namespace

// ---- copies in the library ----

TCreatorInfo TQor_CachedCloudColorObjectGetCreator(LibraryHandle library, const std::string& name,
                                                   ColorObjectType type) {
  return Exported(library, TCreatorInfo(), [&](TLibrary& l) {
    const auto record = GetCachedCloudMetaData(l, name, type);
    return record ? record->creator : TCreatorInfo();
  });
}

Cloud::UbaInfo TQor_CachedCloudColorObjectGetVanuCloudAccountInfo(LibraryHandle library,
                                                                  const std::string& name,
                                                                  ColorObjectType type) {
  return Exported(library, Cloud::UbaInfo(), [&](TLibrary& l) {
    const auto record = GetCachedCloudMetaData(l, name, type);
    return record ? record->accountInfo : Cloud::UbaInfo();
  });
}

bool TQor_CachedCloudColorObjectHasLocalChanges(LibraryHandle library, const std::string& name,
                                                ColorObjectType type) {
  return Exported(library, false, [&](TLibrary& l) { return GetOwner(l, type)->HasLocalChanges(name); });
}

bool TQor_CachedCloudColorObjectSetHasEditRights(LibraryHandle library, const std::string& name,
                                                 ColorObjectType type, bool rights) {
  return Exported(library, false, [&](TLibrary& l) {
    return !name.empty() && GetOwner(l, type)->SetHasEditRights(name, rights);
  });
}

bool TQor_ColorObjectIsUpToDateWithCloud(LibraryHandle library, const std::string& name,
                                         ColorObjectType type) {
  return Exported(library, false, [&](TLibrary& l) { return GetOwner(l, type)->IsUpToDate(name); });
}

// ---- what the repository has ----

namespace {

// A copy of another object that has the same name counts as none.
TColorObjectInfoWithLocalState WithLocalState(const TLibrary& library,
                                              std::shared_ptr<TColorObjectInfo> object) {
  const auto copy = GetCachedCloudMetaData(library, object->name, object->type);
  if (!copy || copy->nodeId != object->nodeId || copy->accountInfo.accountId != object->accountInfo.accountId)
    return {std::move(object)};
  const bool isNewer = object->lastModifiedDate > copy->lastUploaded;
  // Books know what was changed of them, by single inks.
  const bool hasChanges = object->type == ColorObjectType::InkBook
                              ? library.GetInkDatabase()->CachedCloudBookHasLocalChanges(object->name)
                              : copy->HasLocalChanges();
  return {std::move(object), isNewer ? DownloadState::NewerInCloud : DownloadState::Downloaded, hasChanges};
}

}  // namespace

bool TQor_CloudColorObjectExists(LibraryHandle library, const Key& key) {
  return Exported(library, false,
                  [&](TLibrary& l) { return !IsIncomplete(key) && TCloudAPI(l).ColorObjectExists(key); });
}

TColorObjectInfoWithLocalState TQor_GetCloudColorObjectInfo(LibraryHandle library, const Key& key) {
  return Exported(library, TColorObjectInfoWithLocalState(), [&](TLibrary& l) {
    auto object = IsIncomplete(key) ? nullptr : TCloudAPI(l).GetColorObjectInfo(key);
    return object ? WithLocalState(l, std::move(object)) : TColorObjectInfoWithLocalState();
  });
}

std::vector<TColorObjectInfoWithLocalState> TQor_ListAllCloudColorObjects(LibraryHandle library,
                                                                          ColorObjectType type,
                                                                          const std::string& accountId) {
  return Exported(library, std::vector<TColorObjectInfoWithLocalState>(), [&](TLibrary& l) {
    std::vector<TColorObjectInfoWithLocalState> list;
    auto [objects, status] = TCloudAPI(l).ListAllColorObjects(accountId, type, false);
    if (status != kDone) return list;
    for (auto& object : objects) list.push_back(WithLocalState(l, std::move(object)));
    return list;
  });
}

// ---- fetching, publishing and deleting ----

namespace {

constexpr const char *kNoLibrary = "No local library", *kIncomplete = "Incomplete UBA info given";

// What takes long: the log tells when it begins and how it ends.
template <class Result>
class Exchange {
 public:
  using Answer = std::pair<Result, std::string>;

  Exchange(const char* function, std::string activity, const char* failure)
      : function_(function), activity_(std::move(activity)), failure_(failure) {
    dbg("started " + activity_);
  }

  Answer Refuse(Result result, const std::string& message) const {
    error_mess_fl(function_ + " : " + message, "tqor_cloud");
    return {result, message};
  }

  template <class Body>
  Answer Run(const LibraryHandle& library, Body body) const {
    Answer answer = Exported(library, Answer(Result::Error, "Unexpected error"), body);
    if (answer.first != Result::Success) return Refuse(answer.first, failure_ + answer.second), answer;
    dbg("succeeded " + activity_);
    return answer;
  }

 private:
  const std::string function_, activity_, failure_;
};

}  // namespace

std::pair<DownloadResult, std::string> TQor_DownloadColorObjectFromCloud(LibraryHandle library,
                                                                         const Key& key,
                                                                         const TDownloadOptions& options,
                                                                         const Progress& progress) {
  using enum DownloadResult;
  const Exchange<DownloadResult> exchange("TQor_DownloadColorObjectFromCloud",
                                          "downloading object " + key.name, "Download error: ");
  if (!library) return exchange.Refuse(NoLocalLibrary, kNoLibrary);
  if (IsIncomplete(key)) return exchange.Refuse(NotFound, kIncomplete);
  return exchange.Run(
      library, [&](TLibrary& l) { return GetOwner(l, key.type)->DownloadNew(key, options, progress); });
}

std::pair<DownloadResult, std::string> TQor_DownloadChangedCloudContent(LibraryHandle library,
                                                                        const std::string& name,
                                                                        ColorObjectType type,
                                                                        const TDownloadOptions& options,
                                                                        const Progress& progress) {
  const Exchange<DownloadResult> exchange("TQor_DownloadChangedCloudContent",
                                          "downloading changes for object " + name,
                                          "Download changes error: ");
  if (!library) return exchange.Refuse(DownloadResult::NoLocalLibrary, kNoLibrary);
  return exchange.Run(
      library, [&](TLibrary& l) { return GetOwner(l, type)->DownloadChanges(name, options, progress); });
}

std::pair<PublishResult, std::string> TQor_PublishColorObjectToCloud(LibraryHandle library, const Key& key,
                                                                     const Progress& progress) {
  using enum PublishResult;
  const Exchange<PublishResult> exchange("TQor_PublishColorObjectToCloud", "publishing object " + key.name,
                                         "Publish error: ");
  if (!library) return exchange.Refuse(NoLocalLibrary, kNoLibrary);
  if (key.accountInfo.IsIncomplete()) return exchange.Refuse(Error, kIncomplete);
  return exchange.Run(library, [&](TLibrary& l) { return GetOwner(l, key.type)->Publish(key, progress); });
}

std::pair<PublishResult, std::string> TQor_PublishScreenToCloud(LibraryHandle library, const Key& key,
                                                                const std::string& mnemonics,
                                                                const Progress& progress) {
  using enum PublishResult;
  const Exchange<PublishResult> exchange("TQor_PublishScreenToCloud", "publishing object " + key.name,
                                         "Publish error: ");
  if (!library) return exchange.Refuse(NoLocalLibrary, kNoLibrary);
  if (key.accountInfo.IsIncomplete()) return exchange.Refuse(Error, kIncomplete);
  return exchange.Run(library, [&](TLibrary& l) {
    return TScreenFactory(l.GetSharedPtr()).PublishScreenToCloud(key, mnemonics, progress);
  });
}

std::pair<PublishChangesResult, std::string> TQor_PublishCloudColorObjectChanges(LibraryHandle library,
                                                                                 const std::string& name,
                                                                                 ColorObjectType type,
                                                                                 const Progress& progress) {
  const Exchange<PublishChangesResult> exchange("TQor_PublishCloudColorObjectChanges",
                                                "publishing changes for object " + name,
                                                "Publish changes error: ");
  if (!library) return exchange.Refuse(PublishChangesResult::NoLocalLibrary, kNoLibrary);
  return exchange.Run(library,
                      [&](TLibrary& l) { return GetOwner(l, type)->PublishChanges(name, progress); });
}

DeleteResult TQor_RemoveColorObjectFromCloud(LibraryHandle library, const Key& key, const std::string& nodeId,
                                             RemoveMode mode) {
  using enum DeleteResult;
  if (!library) return NoLocalLibrary;
  if (IsIncomplete(key)) return NotFound;
  return Exported(library, Error,
                  [&](TLibrary& l) { return GetOwner(l, key.type)->Remove(key, nodeId, mode); });
}

// ---- users and their rights ----

std::pair<TQor::ListOfCloudUsersResult, std::map<UserInfo, Role>> TQor_GetListOfUsersForCloudColorObject(
    LibraryHandle library, const Key& key) {
  using enum TQor::ListOfCloudUsersResult;
  if (!library) return {NoLocalLibrary, {}};
  if (IsIncomplete(key)) return {NotFound, {}};
  return Exported(library, std::pair(RequestFailed, std::map<UserInfo, Role>()),
                  [&](TLibrary& l) { return TCloudAPI(l).GetListOfUsersForColorObject(key); });
}

AdminRightsResult TQor_HaveAdminRightsForCloudColorObject(LibraryHandle library, const Key& key) {
  using enum AdminRightsResult;
  if (!library) return NoLocalLibrary;
  return Exported(library, Undetermined, [&](TLibrary& l) {
    return IsIncomplete(key) ? Undetermined : TCloudAPI(l).HaveAdminRights(key);
  });
}

std::map<Key, EditRightsResult> TQor_HaveEditRightsForCloudColorObjects(LibraryHandle library,
                                                                        const std::vector<Key>& keys) {
  std::map<Key, EditRightsResult> unanswered;
  for (const Key& key : keys)
    unanswered[key] = library ? EditRightsResult::RequestFailed : EditRightsResult::NoLocalLibrary;
  return Exported(library, std::move(unanswered),
                  [&](TLibrary& l) { return TCloudAPI(l).HaveEditRightsForColorObjects(keys); });
}

ChangeAccessRightsResult TQor_SetAccessRightsForCloudColorObjectAndUsers(
    LibraryHandle library, const Key& key, const std::map<UserInfo, std::pair<Role, Role>>& changes) {
  using enum ChangeAccessRightsResult;
  if (!library) return NoLocalLibrary;
  return Exported(library, Failed, [&](TLibrary& l) {
    return IsIncomplete(key) ? Failed : TCloudAPI(l).SetAccessRights(key, changes);
  });
}

// ---- settings of an account ----

namespace {

constexpr std::pair<int, SetHpColorResourcesFlagResult> kFlagResults[] = {
    {kDone, SetHpColorResourcesFlagResult::Success}, {404, SetHpColorResourcesFlagResult::NotFound}};
constexpr std::pair<int, SetPantoneMeasurementConditionResult> kConditionResults[] = {
    {kDone, SetPantoneMeasurementConditionResult::Success},
    {401, SetPantoneMeasurementConditionResult::NotAuthorized},
    {403, SetPantoneMeasurementConditionResult::Forbidden},
    {404, SetPantoneMeasurementConditionResult::NotFound}};

}  // namespace

std::pair<bool, SetHpColorResourcesFlagResult> TQor_GetHpColorResourceFlag(LibraryHandle library,
                                                                           const BasicUbaInfo& account) {
  using enum SetHpColorResourcesFlagResult;
  return Exported(library, std::pair(false, Failed), [&](TLibrary& l) {
    const auto [isSet, status] = TCloudAPI(l).GetHpColorResourceFlag(account);
    return std::pair(isSet, SecondOf(kFlagResults, status, Failed));
  });
}

SetHpColorResourcesFlagResult TQor_SetHpColorResourceFlag(LibraryHandle library,
                                                          const BasicUbaInfo& account) {
  using enum SetHpColorResourcesFlagResult;
  return Exported(library, Failed, [&](TLibrary& l) {
    return TCloudAPI(l).SetHpColorResourceFlag(account) == kDone ? Success : Failed;
  });
}

MeasurementCondition TQor_GetPantoneMeasurementCondition(LibraryHandle library, const BasicUbaInfo& account) {
  using enum MeasurementCondition;
  if (!library) return M0;
  return Exported(library, None,
                  [&](TLibrary& l) { return TCloudAPI(l).GetPantoneMeasurementCondition(account); });
}

SetPantoneMeasurementConditionResult TQor_SetPantoneMeasurementCondition(
    LibraryHandle library, const BasicUbaInfo& account, const MeasurementCondition& condition) {
  using enum SetPantoneMeasurementConditionResult;
  if (condition < MeasurementCondition::M0 || condition > MeasurementCondition::M3) return Failed;
  return Exported(library, Failed, [&](TLibrary& l) {
    return SecondOf(kConditionResults, TCloudAPI(l).SetPantoneMeasurementCondition(account, condition),
                    Failed);
  });
}
