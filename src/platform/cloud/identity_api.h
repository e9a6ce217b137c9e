#pragma once

#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/cloud/repo_api.h"
#include "tqor/cloud_account.h"

namespace Cloud {

class IamAPI {
 public:
  explicit IamAPI(std::shared_ptr<Backend> backend) : backend_(std::move(backend)) {}

  // Unknown ids are left out; who once belonged to an account stays known.
  TResponse<std::vector<UserInfo>> GetUserInfoForIds(const std::string& accountId,
                                                     const std::vector<std::string>& ids) const;

 private:
  friend std::pair<std::vector<UbaInfo>, int> GetListOfOrganizations(const IamAPI& iam, bool includeAll);
  std::shared_ptr<Backend> backend_;
};

// The user's accounts and 200, or none and the failure. includeAll adds the standard colour data.
std::pair<std::vector<UbaInfo>, int> GetListOfOrganizations(const IamAPI& iam, bool includeAll);

class VanuCloudUserAPI {
 public:
  explicit VanuCloudUserAPI(std::shared_ptr<Backend> backend) : backend_(std::move(backend)) {}

  CheckCredentialsResult CheckCredentials() const;      // an empty token is Refused
  UserInfo GetUserInfo() const;                         // the signed-in user; on failure an empty record
  std::vector<std::string> GetGroupMembership() const;  // group names over all accounts, each once
  std::vector<std::string> GetPrincipals() const;       // own id, then the groups
  // Members and groups whose name or e-mail holds text (A to Z folded), by name, then id; total counts them
  // before paging and may be null.
  std::pair<ListOfUsersForUBAResult, std::vector<UserInfo>> GetListOfUsersForUBA(
      const BasicUbaInfo& account, const PagingSettings& paging, int* total, std::optional<UserType> type,
      const std::string& text) const;

 private:
  std::shared_ptr<Backend> backend_;
};

// An incomplete record or empty list on any failure.
class VanuCloudAccountAPI {
 public:
  explicit VanuCloudAccountAPI(std::shared_ptr<Backend> backend) : backend_(std::move(backend)) {}

  UbaInfo GetUbaInfoForVanuCloudAccount(const std::string& accountId) const;
  UbaInfo GetUbaInfoForStandardColorData() const;
  std::vector<UbaInfo> ListVanuCloudAccounts(CloudAccountFilter filter) const;  // the user's own, by name

 private:
  std::shared_ptr<Backend> backend_;
};

// "printer" in any letter case is Printer, the rest Other.
EquipmentType RefineEquipmentType(const std::string& text);

}  // namespace Cloud
