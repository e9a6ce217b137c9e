#pragma once

#include <string>
#include <vector>

#include "platform/cloud/local/rights.h"

namespace Cloud::Local {

SignedInUser DescribeSignedInUser(Database& database, const std::string& user);
std::vector<Account> ListAccounts(Database& database,
                                  const std::string& user);  // that he may read, by name
std::vector<UserInfo> ListMembers(Database& database,
                                  const std::string& accountId);  // and the groups
std::vector<UserInfo> ListPrincipals(Database& database,
                                     const std::vector<std::string>& ids);  // the known ones

}  // namespace Cloud::Local
