#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "platform/cloud/local/rights.h"

namespace Cloud::Local {

SignedInUser DescribeSignedInUser(Database& database, const std::string& user);
// Accounts that the user may read, by name.
std::vector<Account> ListAccounts(Database& database, const std::string& user);
// Members and groups. Who does not belong to the account learns of the groups alone, here and below.
std::vector<UserInfo> ListMembers(Database& database, const View& view);
// Those of them that have these identifiers, once, and who has left the account but not its objects.
std::vector<UserInfo> ListPrincipals(Database& database, const View& view,
                                     const std::vector<std::string>& ids);

// For who administers the repository.
struct Person {
  UserInfo user;
  std::map<std::string, Role> roles;  // by the name of the account
  std::vector<std::int64_t> tokens;   // until when they hold, ascending
};
// Users and equipment, by name.
std::vector<Person> ListPeople(Database& database);
std::vector<Account> ListAllAccounts(Database& database);  // by name, too

// Identifiers of a principal and an account that are named by them, by e-mail address or by name, in any
// letter case. Throw Refused when there is none or several.
std::string FindPrincipal(Database& database, const std::string& text);
std::string FindAccount(Database& database, const std::string& text);

}  // namespace Cloud::Local
