#pragma once

#include <string>
#include <vector>

#include "platform/cloud/local/rights.h"

namespace Cloud::Local {

SignedInUser DescribeSignedInUser(Database& database, const std::string& user);
// Accounts that the user may read, by name.
std::vector<Account> ListAccounts(Database& database, const std::string& user);
// Members and groups.
std::vector<UserInfo> ListMembers(Database& database, const std::string& accountId);
// Those of the principals that are known.
std::vector<UserInfo> ListPrincipals(Database& database, const std::vector<std::string>& ids);

}  // namespace Cloud::Local
