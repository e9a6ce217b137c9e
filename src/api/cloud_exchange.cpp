/*
 * Connects a host with its cloud accounts and with the colour objects kept in a repository. The
 * manager class chooses whose credentials are used, for the session or stored; the free functions
 * work on a library handle. Questions about repository objects complete the key with WithWholeName
 * and go to TCloudAPI, while work on a local copy first finds its SharedObject. Downloads and
 * publishing run through Exchange, which logs them and pairs the result with a message. Many calls
 * test for a missing library before Exported, because its single fallback value could not tell
 * that case from a failed request.
 */
#include "tqor/cloud_exchange.h"

#include "api/exported.h"
#include "cloud/cloud_metadata.h"
#include "cloud/credentials.h"
#include "cloud/tcloudapi.h"
#include "exchange/repository_objects.h"
#include "exchange/shared_object.h"
#include "platform/cloud/connection.h"

using Cloud::BasicUbaInfo;
using Cloud::CheckCredentialsResult;
using Cloud::ListOfUsersForUBAResult;
using Cloud::Role;
using Cloud::UserInfo;
using Manager = TQorVanuCloudConnectionManager;
using Progress = TQor_CloudProgress;
using TQor::MeasurementCondition;
using TQor::TCloudAPI;
using TQor::VanuCloudCredentialsType;
using namespace TQor::Cloud;
using Key = TColorObjectTypeNameAndUBA;

namespace {

// A repository object is addressed by its name together with its account, so lacking either is
// enough. Callers test this before they send a request.
bool IsIncomplete(const Key& key) { return key.name.empty() || key.accountInfo.IsIncomplete(); }

// Whoever signs in so: a library, or credentials.
auto UsersFor(const auto& who) { return TCloudAPI(who).GetConnection().GetVanuCloudUserAPI(); }

}  // namespace

// ---- signing in ----

Manager::TQorVanuCloudConnectionManager(LibraryHandle library)
    : library_(library ? library->Get() : nullptr) {}

// Hands on library_ even when it is null. The callers in this class use it inside Exported on that
// same library.
TVanuCloudCredentials Manager::GetCredentialsForType(Kind kind) const {
  return GetCredentialsOfKind(library_, kind);
}

// Tries the given pair as it is: no library takes part and nothing is kept. Unreachable is the
// answer prepared for a check that does not complete.
CheckCredentialsResult Manager::CheckCredentials(const std::string& domain, const std::string& token) {
  return Guarded(CheckCredentialsResult::Unreachable,
                 [&] { return UsersFor(TVanuCloudCredentials(domain, token)).CheckCredentials(); });
}

CheckCredentialsResult Manager::CheckCurrentCredentials(Kind kind) const {
  return Exported(library_, CheckCredentialsResult::Missing, [&](TLibrary&) {
    const TVanuCloudCredentials credentials = GetCredentialsForType(kind);
    // Credentials without a domain or without a token cannot sign in, so they are answered as
    // Missing without a request. Missing is also the fallback when there is no library to look in.
    if (credentials.CloudDomain.empty() || credentials.GetToken().empty())
      return CheckCredentialsResult::Missing;
    return UsersFor(credentials).CheckCredentials();
  });
}

TQorVanuCloudCredentials Manager::GetCredentials(Kind kind) const {
  // The pair of empty strings stands for no credentials, so a host should test for empty texts
  // before using the answer.
  return Exported(library_, TQorVanuCloudCredentials("", ""), [&](TLibrary&) {
    const TVanuCloudCredentials credentials = GetCredentialsForType(kind);
    return TQorVanuCloudCredentials(credentials.CloudDomain, credentials.GetToken());
  });
}

VanuCloudCredentialsType Manager::GetCurrentVanuCloudCredentialsType() const {
  return Exported(library_, VanuCloudCredentialsType::Stored,
                  [](TLibrary& library) { return library.GetCredentialsType(); });
}

namespace {

// Shared by both overloads below, whose braces build the credentials either from a token or from a
// map of arguments.
void SetSession(const std::shared_ptr<TLibrary>& library, const TVanuCloudCredentials& credentials) {
  Do(library, [&](TLibrary& l) { l.SetSessionCredentials(credentials); });
}

// Makes a credentials manager for just one call. It is built from the shared pointer, which is why
// the body leaves the TLibrary argument unused. The fallback is false, so for
// GetStoredCredentialsEnabled a false can mean switched off as well as no library.
template <class Body>
bool WithStored(const std::shared_ptr<TLibrary>& library, Body body) {
  return Exported(library, false, [&](TLibrary&) { return body(TStoredCloudCredentialsManager(library)); });
}

}  // namespace

void Manager::SetSessionCredentials(const std::string& domain, const std::string& token) const {
  SetSession(library_, {domain, token});
}

void Manager::SetSessionCredentials(const std::string& domain,
                                    const std::map<std::string, std::string>& arguments) const {
  SetSession(library_, {domain, arguments});
}

// Ends the use of session credentials by sending the library back to the stored ones; it does not
// touch what is stored.
void Manager::ClearSessionCredentials() const {
  Do(library_, [](TLibrary& library) { library.UseStoredCredentials(); });
}

bool Manager::SetStoredCredentials(const std::string& domain, const std::string& token) const {
  return WithStored(library_, [&](const auto& store) { return store.SetStoredCredentials(domain, token); });
}

bool Manager::EnableStoredCredentials() const {
  return WithStored(library_, [](const auto& store) { return store.SetEnabled(true); });
}

bool Manager::DisableStoredCredentials() const {
  return WithStored(library_, [](const auto& store) { return store.SetEnabled(false); });
}

bool Manager::GetStoredCredentialsEnabled() const {
  return WithStored(library_, [](const auto& store) { return store.GetStoredCredentialsEnabled(); });
}

// Works from the given domain and token alone and needs no library, unlike the overload below,
// which takes the library's credentials of one kind.
UserInfo Manager::GetUserInfo(const std::string& domain, const std::string& token) const {
  return Guarded(UserInfo(), [&] { return UsersFor(TVanuCloudCredentials(domain, token)).GetUserInfo(); });
}

UserInfo Manager::GetUserInfo(Kind kind) const {
  return Exported(library_, UserInfo(),
                  [&](TLibrary&) { return UsersFor(GetCredentialsForType(kind)).GetUserInfo(); });
}

std::vector<std::string> Manager::GetGroupMembership() const {
  return Exported(library_, std::vector<std::string>(),
                  [](TLibrary& library) { return UsersFor(library).GetGroupMembership(); });
}

std::vector<std::string> Manager::GetPrincipals() const {
  return Exported(library_, std::vector<std::string>(),
                  [](TLibrary& library) { return UsersFor(library).GetPrincipals(); });
}

std::pair<ListOfUsersForUBAResult, std::vector<UserInfo>> TQor_GetListOfUsersForUBA(
    LibraryHandle library, const Cloud::BasicUbaInfo& account, const Cloud::PagingSettings& paging,
    int* total, std::optional<Cloud::UserType> type, const std::string& text) {
  using enum ListOfUsersForUBAResult;
  // Told apart from RequestFailed, which is the fallback for a request that does not complete. On
  // this path total is not written.
  if (!library) return {NoLocalLibrary, {}};
  return Exported(library, std::pair(RequestFailed, std::vector<UserInfo>()), [&](TLibrary& l) {
    return UsersFor(l).GetListOfUsersForUBA(account, paging, total, type, text);
  });
}

std::vector<Cloud::UbaInfo> TQor_ListVanuCloudAccounts(LibraryHandle library,
                                                       Cloud::CloudAccountFilter filter) {
  return Exported(library, std::vector<Cloud::UbaInfo>(), [&](TLibrary& l) {
    return TCloudAPI(l).GetConnection().GetVanuCloudAccountAPI().ListVanuCloudAccounts(filter);
  });
}

bool TQor_HasHpResources(LibraryHandle library, const std::string& subfolder) {
  return Exported(library, false, [&](TLibrary& l) { return l.HasHpResources(subfolder); });
}

// ---- copies in the library ----

namespace {

// Finds the stored object and lets ask read it. The answer type is deduced from ask and must be
// default constructible, because a default value stands in when there is no library or no object.
// For a bool question that value is false: HasLocalChanges gives false both for an unchanged
// object and for one that was not found.
template <class Ask>
auto OfCopy(const LibraryHandle& library, const std::string& name, ColorObjectType type, Ask ask) {
  using Answer = std::invoke_result_t<Ask, const SharedObject&>;
  return Exported(library, Answer(), [&](TLibrary& l) {
    const auto object = FindSharedObjectAsStored(l, type, name);
    return object ? ask(*object) : Answer();
  });
}

}  // namespace

TCreatorInfo TQor_CachedCloudColorObjectGetCreator(LibraryHandle library, const std::string& name,
                                                   ColorObjectType type) {
  return OfCopy(library, name, type, [](const SharedObject& object) {
    const auto record = object.GetCopy();
    // An object can be found and yet have no copy record, hence this second default next to the
    // one in OfCopy.
    return record ? record->creator : TCreatorInfo();
  });
}

Cloud::UbaInfo TQor_CachedCloudColorObjectGetVanuCloudAccountInfo(LibraryHandle library,
                                                                  const std::string& name,
                                                                  ColorObjectType type) {
  return OfCopy(library, name, type, [](const SharedObject& object) {
    const auto record = object.GetCopy();
    return record ? record->accountInfo : Cloud::UbaInfo();
  });
}

bool TQor_CachedCloudColorObjectHasLocalChanges(LibraryHandle library, const std::string& name,
                                                ColorObjectType type) {
  return OfCopy(library, name, type, [](const SharedObject& object) { return object.HasLocalChanges(); });
}

bool TQor_CachedCloudColorObjectSetHasEditRights(LibraryHandle library, const std::string& name,
                                                 ColorObjectType type, bool rights) {
  return OfCopy(library, name, type,
                [&](const SharedObject& object) { return object.SetHasEditRights(rights); });
}

bool TQor_ColorObjectIsUpToDateWithCloud(LibraryHandle library, const std::string& name,
                                         ColorObjectType type) {
  // A false covers an outdated copy as well as an object that could not be found.
  return OfCopy(library, name, type, [](const SharedObject& object) { return object.IsUpToDate(); });
}

// ---- what the repository has ----

bool TQor_CloudColorObjectExists(LibraryHandle library, const Key& key) {
  return Exported(library, false, [&](TLibrary& l) {
    // The test for an incomplete key comes first and so spares the request. WithWholeName needs
    // the open library, which is why the key is completed inside the body.
    return !IsIncomplete(key) && TCloudAPI(l).ColorObjectExists(WithWholeName(l, key));
  });
}

TColorObjectInfoWithLocalState TQor_GetCloudColorObjectInfo(LibraryHandle library, const Key& key) {
  return Exported(library, TColorObjectInfoWithLocalState(), [&](TLibrary& l) {
    // An incomplete key gives the same default info as a missing library, so the result has to be
    // checked for content before use.
    return IsIncomplete(key) ? TColorObjectInfoWithLocalState()
                             : FindRepositoryObject(l, WithWholeName(l, key));
  });
}

std::vector<TColorObjectInfoWithLocalState> TQor_ListAllCloudColorObjects(LibraryHandle library,
                                                                          ColorObjectType type,
                                                                          const std::string& accountId) {
  return Exported(library, std::vector<TColorObjectInfoWithLocalState>(),
                  [&](TLibrary& l) { return ListRepositoryObjects(l, type, accountId); });
}

// ---- fetching, publishing and deleting ----

namespace {

constexpr const char *kNoLibrary = "No local library", *kIncomplete = "Incomplete UBA info given";

// What takes long: the log tells when it begins and how it ends.
template <class Result>
class Exchange {
 public:
  using Answer = std::pair<Result, std::string>;

  // Logs the start, so the functions below create their Exchange before testing anything, and a
  // refusal also appears in the log after its start. The activity is worded to fit both lines:
  // "started publishing object X" and "succeeded publishing object X".
  Exchange(const char* function, std::string activity, const char* failure)
      : function_(function), activity_(std::move(activity)), failure_(failure) {
    // Reads the member and not the parameter, which has been moved from by now.
    dbg("started " + activity_);
  }

  // Writes the message to the error log under the function's name, as in
  // "TQor_PublishScreenToCloud : No local library", and returns it to the host without that name.
  Answer Refuse(Result result, const std::string& message) const {
    error_mess_fl(function_ + " : " + message, "tqor_cloud");
    return {result, message};
  }

  // For work on one object: finds it inside the open library and leaves the logging to the
  // overload below. The body is called only with an object that exists; otherwise the answer is
  // UnknownObjectType, which then goes through the same failure path as any other result.
  template <class Body>
  Answer Run(const LibraryHandle& library, const std::string& name, ColorObjectType type, Body body) const {
    return Run(library, [&](TLibrary& l) {
      const auto object = FindSharedObjectAsStored(l, type, name);
      return object ? body(*object) : Answer(Result::UnknownObjectType, "Unknown color object type");
    });
  }
  // For work that needs only the library. Result must have the values Success and Error.
  template <class Body>
  Answer Run(const LibraryHandle& library, Body body) const {
    Answer answer = Exported(library, Answer(Result::Error, "Unexpected error"), body);
    // Refuse is called here only for its log line; the comma expression then returns the original
    // answer. So the log shows "Publish error: " in front of the reason, while the host receives
    // the reason alone.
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
  // Tested here because Run would give the general Error for it, and the host is to learn that the
  // library is missing.
  if (!library) return exchange.Refuse(NoLocalLibrary, kNoLibrary);
  // Without a full name and account there is nothing to look for, so the result is NotFound and no
  // request is sent.
  if (IsIncomplete(key)) return exchange.Refuse(NotFound, kIncomplete);
  // The local object is looked up under the name just as the host gave it; the account goes only
  // to Download.
  return exchange.Run(library, key.name, key.type, [&](const SharedObject& object) {
    return object.Download(key.accountInfo, options, FromHost(progress));
  });
}

std::pair<DownloadResult, std::string> TQor_DownloadChangedCloudContent(LibraryHandle library,
                                                                        const std::string& name,
                                                                        ColorObjectType type,
                                                                        const TDownloadOptions& options,
                                                                        const Progress& progress) {
  const Exchange<DownloadResult> exchange("TQor_DownloadChangedCloudContent",
                                          "downloading changes for object " + name,
                                          "Download changes error: ");
  // The host gives a name and a type but no account, so there is no key to test for completeness
  // here.
  if (!library) return exchange.Refuse(DownloadResult::NoLocalLibrary, kNoLibrary);
  return exchange.Run(library, name, type, [&](const SharedObject& object) {
    return object.DownloadChanges(options, FromHost(progress));
  });
}

std::pair<PublishResult, std::string> TQor_PublishColorObjectToCloud(LibraryHandle library, const Key& key,
                                                                     const Progress& progress) {
  using enum PublishResult;
  const Exchange<PublishResult> exchange("TQor_PublishColorObjectToCloud", "publishing object " + key.name,
                                         "Publish error: ");
  if (!library) return exchange.Refuse(NoLocalLibrary, kNoLibrary);
  // Only the account is tested, and the result is Error, where a download answers NotFound for an
  // incomplete key.
  if (key.accountInfo.IsIncomplete()) return exchange.Refuse(Error, kIncomplete);
  return exchange.Run(library, key.name, key.type, [&](const SharedObject& object) {
    return object.Publish(key.accountInfo, FromHost(progress));
  });
}

std::pair<PublishResult, std::string> TQor_PublishScreenToCloud(LibraryHandle library, const Key& key,
                                                                const std::string& mnemonics,
                                                                const Progress& progress) {
  using enum PublishResult;
  const Exchange<PublishResult> exchange("TQor_PublishScreenToCloud", "publishing object " + key.name,
                                         "Publish error: ");
  if (!library) return exchange.Refuse(NoLocalLibrary, kNoLibrary);
  if (key.accountInfo.IsIncomplete()) return exchange.Refuse(Error, kIncomplete);
  // Uses the overload of Run that takes only the library: a screen is published by PublishScreen
  // from the key and the mnemonics, without looking up a SharedObject.
  return exchange.Run(library,
                      [&](TLibrary& l) { return PublishScreen(l, key, mnemonics, FromHost(progress)); });
}

std::pair<PublishChangesResult, std::string> TQor_PublishCloudColorObjectChanges(LibraryHandle library,
                                                                                 const std::string& name,
                                                                                 ColorObjectType type,
                                                                                 const Progress& progress) {
  const Exchange<PublishChangesResult> exchange("TQor_PublishCloudColorObjectChanges",
                                                "publishing changes for object " + name,
                                                "Publish changes error: ");
  if (!library) return exchange.Refuse(PublishChangesResult::NoLocalLibrary, kNoLibrary);
  return exchange.Run(library, name, type,
                      [&](const SharedObject& object) { return object.PublishChanges(FromHost(progress)); });
}

// Returns a bare result without a message and does not use Exchange, so this function writes no
// start or success line itself.
DeleteResult TQor_RemoveColorObjectFromCloud(LibraryHandle library, const Key& key, const std::string& nodeId,
                                             RemoveMode mode) {
  using enum DeleteResult;
  if (!library) return NoLocalLibrary;
  if (IsIncomplete(key)) return NotFound;
  return Exported(library, Error, [&](TLibrary& l) {
    // Screens take their own path, and DeleteScreen is not given the mode, so mode matters only
    // for the other types.
    if (key.type == ColorObjectType::Screen) return DeleteScreen(l, key, nodeId);
    return SharedObject::Remove(l, key, nodeId, mode);
  });
}

// ---- users and their rights ----

std::pair<TQor::ListOfCloudUsersResult, std::map<UserInfo, Role>> TQor_GetListOfUsersForCloudColorObject(
    LibraryHandle library, const Key& key) {
  using enum TQor::ListOfCloudUsersResult;
  // The empty map comes with every failure here, so the host must read the result first: an empty
  // map says nothing about the users unless the request succeeded.
  if (!library) return {NoLocalLibrary, {}};
  if (IsIncomplete(key)) return {NotFound, {}};
  return Exported(library, std::pair(RequestFailed, std::map<UserInfo, Role>()), [&](TLibrary& l) {
    return TCloudAPI(l).GetListOfUsersForColorObject(WithWholeName(l, key));
  });
}

AdminRightsResult TQor_HaveAdminRightsForCloudColorObject(LibraryHandle library, const Key& key) {
  using enum AdminRightsResult;
  if (!library) return NoLocalLibrary;
  return Exported(library, Undetermined, [&](TLibrary& l) {
    // Undetermined covers an incomplete key as well as a request that does not complete, and so
    // must not be read as a lack of rights.
    return IsIncomplete(key) ? Undetermined : TCloudAPI(l).HaveAdminRights(WithWholeName(l, key));
  });
}

std::map<Key, EditRightsResult> TQor_HaveEditRightsForCloudColorObjects(LibraryHandle library,
                                                                        const std::vector<Key>& keys) {
  // Prepares an answer for each requested key in advance, so that the host finds all its keys in
  // the map even when nothing could be asked. The value tells a missing library from a failed
  // request.
  std::map<Key, EditRightsResult> unanswered;
  for (const Key& key : keys)
    unanswered[key] = library ? EditRightsResult::RequestFailed : EditRightsResult::NoLocalLibrary;
  return Exported(library, std::move(unanswered), [&](TLibrary& l) {
    // Keeps the completed keys in the order of keys, so that index i links both forms. The
    // repository is asked with the completed key, but the answer is filed under the host's own
    // key, which the host can look up. A key given twice ends as one entry.
    std::vector<Key> whole;
    for (const Key& key : keys) whole.push_back(WithWholeName(l, key));
    const auto found = TCloudAPI(l).HaveEditRightsForColorObjects(whole);
    std::map<Key, EditRightsResult> rights;
    // at throws when the reply lacks a key, where operator[] would not work on a const map. One
    // unanswered key thus ends the whole body instead of leaving a gap in the rights.
    for (std::size_t i = 0; i < keys.size(); ++i) rights[keys[i]] = found.at(whole[i]);
    return rights;
  });
}

ChangeAccessRightsResult TQor_SetAccessRightsForCloudColorObjectAndUsers(
    LibraryHandle library, const Key& key, const std::map<UserInfo, std::pair<Role, Role>>& changes) {
  using enum ChangeAccessRightsResult;
  if (!library) return NoLocalLibrary;
  return Exported(library, Failed, [&](TLibrary& l) {
    // Failed stands both for an incomplete key, which is not sent, and for changes that did not go
    // through.
    return IsIncomplete(key) ? Failed : TCloudAPI(l).SetAccessRights(WithWholeName(l, key), changes);
  });
}

// ---- settings of an account ----

std::pair<bool, SetHpColorResourcesFlagResult> TQor_GetHpColorResourceFlag(LibraryHandle library,
                                                                           const BasicUbaInfo& account) {
  // The fallback pairs false with Failed, so the flag means something only after the second value
  // has been checked.
  return Exported(library, std::pair(false, SetHpColorResourcesFlagResult::Failed),
                  [&](TLibrary& l) { return TCloudAPI(l).GetHpColorResourceFlag(account); });
}

SetHpColorResourcesFlagResult TQor_SetHpColorResourceFlag(LibraryHandle library,
                                                          const BasicUbaInfo& account) {
  return Exported(library, SetHpColorResourcesFlagResult::Failed,
                  [&](TLibrary& l) { return TCloudAPI(l).SetHpColorResourceFlag(account); });
}

MeasurementCondition TQor_GetPantoneMeasurementCondition(LibraryHandle library, const BasicUbaInfo& account) {
  using enum MeasurementCondition;
  // Without a library the answer is M0, while None is the fallback for a request that does not
  // complete. An M0 can therefore come back without the account having been asked.
  if (!library) return M0;
  return Exported(library, None,
                  [&](TLibrary& l) { return TCloudAPI(l).GetPantoneMeasurementCondition(account); });
}

SetPantoneMeasurementConditionResult TQor_SetPantoneMeasurementCondition(
    LibraryHandle library, const BasicUbaInfo& account, const MeasurementCondition& condition) {
  // The condition is passed on unchanged, and Failed is also the answer prepared for a missing
  // library, which has no value of its own in this call.
  return Exported(library, SetPantoneMeasurementConditionResult::Failed, [&](TLibrary& l) {
    return TCloudAPI(l).SetPantoneMeasurementCondition(account, condition);
  });
}
