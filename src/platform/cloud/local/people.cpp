#include "platform/cloud/local/people.h"

#include <algorithm>

#include "platform/cloud/identity_api.h"

namespace Cloud::Local {
namespace {

constexpr const char* kPrincipals = "SELECT id, type, first, last, email, equipment FROM principal ";

UserInfo ReadPrincipal(const Rows& row) {
  UserInfo user;
  user.id = row.Text(0);
  user.type = static_cast<UserType>(row.Number(1));
  user.name = row.Text(3) + ", " + row.Text(2);
  user.email = row.Text(4);
  if (user.type == UserType::Equipment) user.equipmentType = RefineEquipmentType(row.Text(5));
  return user;
}

// Every account has the same four.
std::vector<UserInfo> Groups() {
  std::vector<UserInfo> groups;
  for (const Role role : {Role::Owner, Role::SuperUsers, Role::ReadOnly, Role::Users})
    groups.push_back({.name = RoleName(role), .id = RoleName(role), .email = {}, .type = UserType::Group});
  return groups;
}

}  // namespace

SignedInUser DescribeSignedInUser(Database& database, const std::string& user) {
  SignedInUser signedIn;
  signedIn.user = ListPrincipals(database, {user}).at(0);
  Rows role(database, "SELECT DISTINCT role FROM member WHERE principal = ? ORDER BY role", user);
  while (role.Next()) signedIn.groups.push_back(RoleName(static_cast<Role>(role.Number(0))));
  return signedIn;
}

std::vector<Account> ListAccounts(Database& database, const std::string& user) {
  std::vector<Account> accounts;
  for (const View& view : ViewAll(database, user)) {
    accounts.push_back(view.account);
    accounts.back().canPublish =
        Standings(database, view).Of(RootOf(database, view.account.accountId)).rights & kCreate;
  }
  return accounts;
}

std::vector<UserInfo> ListMembers(Database& database, const std::string& accountId) {
  std::vector<UserInfo> members = Groups();
  Rows row(database, std::string(kPrincipals) + "JOIN member ON member.principal = id WHERE account = ?",
           accountId);
  while (row.Next()) members.push_back(ReadPrincipal(row));
  return members;
}

std::vector<UserInfo> ListPrincipals(Database& database, const std::vector<std::string>& ids) {
  std::vector<UserInfo> principals;
  for (const UserInfo& group : Groups())
    if (std::ranges::find(ids, group.id) != ids.end()) principals.push_back(group);
  for (const std::string& id : ids) {
    Rows row(database, std::string(kPrincipals) + "WHERE id = ?", id);
    if (row.Next()) principals.push_back(ReadPrincipal(row));
  }
  return principals;
}

}  // namespace Cloud::Local
