/*
 * Sets up the client with a domain and one connection, both taken from the credentials at
 * construction, and answers which account and repository a request concerns. No answer is kept, so
 * a repeated question is a new call on that connection.
 */
#include "cloud/tcloudapi.h"

#include "cloud/credentials.h"
#include "library/tlibrary.h"
#include "platform/cloud/connection.h"

namespace TQor {

namespace {

// Without any before the library is loaded; then there is nobody to ask.
TVanuCloudCredentials CredentialsOf(const TLibrary& library) {
  const auto credentials = library.GetSessionCredentials();
  return credentials ? *credentials : TVanuCloudCredentials("", "");
}

}  // namespace

TCloudAPI::TCloudAPI(const TLibrary& library) : TCloudAPI(CredentialsOf(library)) {}

// Copies of a client share the one connection made here, as the pointer is shared.
TCloudAPI::TCloudAPI(const TVanuCloudCredentials& credentials)
    : domain_(credentials.CloudDomain),
      connection_(
          std::make_shared<::Cloud::Connection>(credentials.CloudDomain, credentials.ConnectionArguments)) {}

::Cloud::UbaInfo TCloudAPI::GetUbaInfoForAccount(const std::string& accountId) const {
  return connection_->GetVanuCloudAccountAPI().GetUbaInfoForVanuCloudAccount(accountId);
}

std::string TCloudAPI::GetRepositoryOf(const Account& account) const {
  return account.repositoryId.empty() ? GetUbaInfoForAccount(account.accountId).repositoryId
                                      : account.repositoryId;
}

std::shared_ptr<const ::Cloud::UbaInfo> TCloudAPI::GetStandardColorDataAccount() const {
  const ::Cloud::UbaInfo account = connection_->GetVanuCloudAccountAPI().GetUbaInfoForStandardColorData();
  // An incomplete answer becomes null, so callers test the pointer instead of the fields.
  return account.IsIncomplete() ? nullptr : std::make_shared<const ::Cloud::UbaInfo>(account);
}

}  // namespace TQor
