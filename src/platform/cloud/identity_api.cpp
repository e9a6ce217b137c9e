#include "platform/cloud/identity_api.h"

#include <algorithm>
#include <tuple>

#include "platform/cloud/backend.h"
#include "platform/text/fold.h"

namespace Cloud {
namespace {

bool HoldsText(const UserInfo& user, const std::string& foldedText) {
  return JsonHelpers::ToLower(user.name).find(foldedText) != std::string::npos ||
         JsonHelpers::ToLower(user.email).find(foldedText) != std::string::npos;
}

std::vector<Account> AccountsWhere(Backend& backend, bool (*wanted)(const Account&)) {
  const auto response = backend.Told(backend.GetAccounts());
  std::vector<Account> accounts;
  if (response.status() == 200) std::ranges::copy_if(response.result(), std::back_inserter(accounts), wanted);
  return accounts;
}

}  // namespace

TResponse<std::vector<UserInfo>> IamAPI::GetUserInfoForIds(const std::string& accountId,
                                                           const std::vector<std::string>& ids) const {
  return backend_->Told(backend_->GetUsers(accountId, ids));
}

std::pair<std::vector<UbaInfo>, int> GetListOfOrganizations(const IamAPI& iam, bool includeAll) {
  const auto accounts = iam.backend_->Told(iam.backend_->GetAccounts());
  std::vector<UbaInfo> organizations;
  if (accounts.status() != 200) return {organizations, accounts.status()};
  for (const Account& account : accounts.result())
    if (account.member || includeAll) organizations.push_back(account);
  return {organizations, 200};
}

CheckCredentialsResult VanuCloudUserAPI::CheckCredentials() const {
  switch (backend_->Told(backend_->GetSignedInUser()).status()) {
    case 200:
      return CheckCredentialsResult::Valid;
    case 401:
      return CheckCredentialsResult::Refused;
    default:
      return CheckCredentialsResult::Unreachable;
  }
}

UserInfo VanuCloudUserAPI::GetUserInfo() const {
  const auto user = backend_->Told(backend_->GetSignedInUser());
  return user.status() == 200 ? user.result().user : UserInfo{};
}

std::vector<std::string> VanuCloudUserAPI::GetGroupMembership() const {
  const auto user = backend_->Told(backend_->GetSignedInUser());
  return user.status() == 200 ? user.result().groups : std::vector<std::string>{};
}

std::vector<std::string> VanuCloudUserAPI::GetPrincipals() const {
  const auto user = backend_->Told(backend_->GetSignedInUser());
  if (user.status() != 200) return {};
  std::vector<std::string> principals{user.result().user.id};
  principals.insert(principals.end(), user.result().groups.begin(), user.result().groups.end());
  return principals;
}

std::pair<ListOfUsersForUBAResult, std::vector<UserInfo>> VanuCloudUserAPI::GetListOfUsersForUBA(
    const BasicUbaInfo& account, const PagingSettings& paging, int* total, std::optional<UserType> type,
    const std::string& text) const {
  const auto members = backend_->Told(backend_->GetMembers(account.accountId));
  if (members.status() != 200) return {ListOfUsersForUBAResult::RequestFailed, {}};

  std::vector<UserInfo> users = members.result();
  std::erase_if(users, [&, folded = JsonHelpers::ToLower(text)](const UserInfo& user) {
    return (type && user.type != *type) || !HoldsText(user, folded);
  });
  std::ranges::sort(users, {}, [](const UserInfo& user) { return std::tie(user.name, user.id); });

  const int count = static_cast<int>(users.size());
  if (total) *total = count;
  const int first = std::clamp(paging.first, 0, count);
  const int last = paging.count > 0 ? first + std::min(paging.count, count - first) : count;
  return {ListOfUsersForUBAResult::Success, {users.begin() + first, users.begin() + last}};
}

UbaInfo VanuCloudAccountAPI::GetUbaInfoForVanuCloudAccount(const std::string& accountId) const {
  for (const Account& account : AccountsWhere(*backend_, [](const Account&) { return true; }))
    if (account.accountId == accountId) return account;
  return {};
}

UbaInfo VanuCloudAccountAPI::GetUbaInfoForStandardColorData() const {
  const auto standard =
      AccountsWhere(*backend_, [](const Account& account) { return account.standardColorData; });
  return standard.empty() ? UbaInfo{} : UbaInfo(standard.front());
}

std::vector<UbaInfo> VanuCloudAccountAPI::ListVanuCloudAccounts(CloudAccountFilter filter) const {
  const auto own =
      filter == CloudAccountFilter::CanPublish
          ? AccountsWhere(*backend_,
                          [](const Account& account) { return account.member && account.canPublish; })
          : AccountsWhere(*backend_, [](const Account& account) { return account.member; });
  return {own.begin(), own.end()};
}

EquipmentType RefineEquipmentType(const std::string& text) {
  return EqualsCi(text, "printer") ? EquipmentType::Printer : EquipmentType::Other;
}

}  // namespace Cloud
