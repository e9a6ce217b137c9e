#include <boost/filesystem/operations.hpp>

#include "api/exported.h"
#include "cloud/credentials.h"
#include "cloud/stored_credentials.h"
#include "cloud/tcloudapi.h"
#include "tqor/cloud_exchange.h"

// How hosts sign in to a repository of shared colours, and who else is there.

using Cloud::CheckCredentialsResult;
using Cloud::ListOfUsersForUBAResult;
using Cloud::UserInfo;
using LibraryHandle = std::shared_ptr<TQorLibrary>;
using Manager = TQorVanuCloudConnectionManager;
using TQor::TCloudAPI;
using TQor::VanuCloudCredentialsType;

Manager::TQorVanuCloudConnectionManager(LibraryHandle library)
    : library_(library ? library->Get() : nullptr) {}

// The stored ones as they are now: the library may have read them before another program changed them.
TVanuCloudCredentials Manager::GetCredentialsForType(Kind kind) const {
  const VanuCloudCredentialsType current = library_->GetCredentialsType();
  if (kind.value_or(current) == VanuCloudCredentialsType::Stored)
    return TStoredCloudCredentialsManager(library_).GetStoredCredentials();
  const auto session =
      current == VanuCloudCredentialsType::Session ? library_->GetSessionCredentials() : nullptr;
  return session ? *session : TVanuCloudCredentials("", "");
}

CheckCredentialsResult Manager::CheckCredentials(const std::string& domain, const std::string& token) {
  return Guarded(CheckCredentialsResult::Unreachable,
                 [&] { return TCloudAPI(TVanuCloudCredentials(domain, token)).CheckCredentials(); });
}

CheckCredentialsResult Manager::CheckCurrentCredentials(Kind kind) const {
  return Exported(library_, CheckCredentialsResult::Missing, [&](TLibrary&) {
    const TVanuCloudCredentials credentials = GetCredentialsForType(kind);
    if (credentials.CloudDomain.empty() || credentials.GetToken().empty())
      return CheckCredentialsResult::Missing;
    return TCloudAPI(credentials).CheckCredentials();
  });
}

TQorVanuCloudCredentials Manager::GetCredentials(Kind kind) const {
  return Exported(library_, TQorVanuCloudCredentials("", ""), [&](TLibrary&) {
    const TVanuCloudCredentials credentials = GetCredentialsForType(kind);
    return TQorVanuCloudCredentials(credentials.CloudDomain, credentials.GetToken());
  });
}

VanuCloudCredentialsType Manager::GetCurrentVanuCloudCredentialsType() const {
  return Exported(library_, VanuCloudCredentialsType::Stored,
                  [](TLibrary& library) { return library.GetCredentialsType(); });
}

// ---- which credentials count ----

namespace {

void SetSession(const std::shared_ptr<TLibrary>& library, const TVanuCloudCredentials& credentials) {
  Exported(library, false, [&](TLibrary& l) { return l.SetSessionCredentials(credentials), true; });
}

template <class Change>
bool ChangeStored(const std::shared_ptr<TLibrary>& library, Change change) {
  return Exported(library, false, [&](TLibrary&) { return change(TStoredCloudCredentialsManager(library)); });
}

}  // namespace

void Manager::SetSessionCredentials(const std::string& domain, const std::string& token) const {
  SetSession(library_, {domain, token});
}

void Manager::SetSessionCredentials(const std::string& domain,
                                    const std::map<std::string, std::string>& arguments) const {
  SetSession(library_, {domain, arguments});
}

void Manager::ClearSessionCredentials() const {
  Exported(library_, false, [](TLibrary& library) { return library.UseStoredCredentials(), true; });
}

bool Manager::SetStoredCredentials(const std::string& domain, const std::string& token) const {
  return ChangeStored(library_, [&](const auto& store) { return store.SetStoredCredentials(domain, token); });
}

bool Manager::EnableStoredCredentials() const {
  return ChangeStored(library_, [](const auto& store) { return store.EnableStoredCredentials(); });
}

bool Manager::DisableStoredCredentials() const {
  return ChangeStored(library_, [](const auto& store) { return store.DisableStoredCredentials(); });
}

bool Manager::GetStoredCredentialsEnabled() const {
  return ChangeStored(library_, [](const auto& store) { return store.GetStoredCredentialsEnabled(); });
}

// ---- users ----

UserInfo Manager::GetUserInfo(const std::string& domain, const std::string& token) const {
  return Guarded(UserInfo(), [&] { return TCloudAPI(TVanuCloudCredentials(domain, token)).GetUserInfo(); });
}

UserInfo Manager::GetUserInfo(Kind kind) const {
  return Exported(library_, UserInfo(),
                  [&](TLibrary&) { return TCloudAPI(GetCredentialsForType(kind)).GetUserInfo(); });
}

std::vector<std::string> Manager::GetGroupMembership() const {
  return Exported(library_, std::vector<std::string>(),
                  [](TLibrary& library) { return TCloudAPI(library).GetGroupMembership(); });
}

std::vector<std::string> Manager::GetPrincipals() const {
  return Exported(library_, std::vector<std::string>(),
                  [](TLibrary& library) { return TCloudAPI(library).GetPrincipals(); });
}

std::pair<ListOfUsersForUBAResult, std::vector<UserInfo>> TQor_GetListOfUsersForUBA(
    LibraryHandle library, const Cloud::BasicUbaInfo& account, const Cloud::PagingSettings& paging,
    int* total, std::optional<Cloud::UserType> type, const std::string& text) {
  using enum ListOfUsersForUBAResult;
  if (!library) return {NoLocalLibrary, {}};
  return Exported(library, std::pair(RequestFailed, std::vector<UserInfo>()), [&](TLibrary& l) {
    return TCloudAPI(l).GetListOfUsersForAccount(account, paging, total, type, text);
  });
}

std::vector<Cloud::UbaInfo> TQor_ListVanuCloudAccounts(LibraryHandle library,
                                                       Cloud::CloudAccountFilter filter) {
  return Exported(library, std::vector<Cloud::UbaInfo>(),
                  [&](TLibrary& l) { return TCloudAPI(l).ListAccounts(filter); });
}

bool TQor_HasHpResources(LibraryHandle library, const std::string& subfolder) {
  return Exported(library, false, [&](TLibrary& l) {
    const fs::path folder = l.GetPath(subfolder, {}, {}, "r");
    boost::system::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
      if (entry->path().filename().native().starts_with("HPI")) return true;
    return false;
  });
}
