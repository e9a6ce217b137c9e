/*
 * Tells who is who: describes the signed-in user, lists accounts and principals as far as a View
 * allows, and for administration lists everybody and resolves a name to an identifier. Principals
 * are read through one shared column list and ReadPrincipal, which joins their names as "last,
 * first"; SpokenName takes that form apart again. The functions keep no state of their own and
 * work on the caller's Database. Who cannot be found or is ambiguous is reported by throwing
 * Refused.
 */
#include "platform/cloud/local/people.h"

#include <set>

#include "platform/cloud/identity_api.h"
#include "platform/text/fold.h"
#include "platform/text/reasons.h"

namespace Cloud::Local {
namespace {

// ReadPrincipal takes these columns by position, so the two have to change together. The trailing
// space lets a condition be appended.
constexpr const char* kPrincipals = "SELECT id, type, first, last, email, equipment FROM principal ";

UserInfo ReadPrincipal(const Rows& row) {
  UserInfo user;
  user.id = row.Text(0);
  user.type = static_cast<UserType>(row.Number(1));
  // The separator is written even when the first name is empty, as SpokenName depends on finding
  // it.
  user.name = row.Text(3) + ", " + row.Text(2);
  user.email = row.Text(4);
  if (user.type == UserType::Equipment) user.equipmentType = RefineEquipmentType(row.Text(5));
  return user;
}

// Every account has the same four.
std::vector<UserInfo> Groups() {
  std::vector<UserInfo> groups;
  // Name and identifier are the same, so ListPrincipals can pick groups by identifier just like
  // people.
  for (const Role role : {Role::Owner, Role::SuperUsers, Role::ReadOnly, Role::Users})
    groups.push_back({.name = RoleName(role), .id = RoleName(role), .email = {}, .type = UserType::Group});
  return groups;
}

// "Ugo North" for "North, Ugo". A device has one name.
std::string SpokenName(const UserInfo& user) {
  // In "North, Ugo" the separator is at 5, so the last name is the first 5 characters and the
  // first name starts at 7. "Printer, " leaves the first name empty and gives "Printer".
  const std::size_t comma = user.name.rfind(", ");
  const std::string last = user.name.substr(0, comma), first = user.name.substr(comma + 2);
  return first.empty() ? last : first + ' ' + last;
}

// No match gives 404 together with the known names. Several give 409 and list the identifiers,
// with which the caller can ask again unambiguously.
std::string TheOnly(const std::set<std::string>& ids, const char* kind, const std::string& text,
                    const std::vector<std::string>& known) {
  if (ids.empty()) throw Refused{404, ThereIsNo(kind, text, known)};
  if (ids.size() == 1) return *ids.begin();
  std::string message = "\"" + text + "\" means more than one " + kind + ":";
  for (const std::string& id : ids) message += ' ' + id;
  throw Refused{409, message};
}

}  // namespace

SignedInUser DescribeSignedInUser(Database& database, const std::string& user) {
  SignedInUser signedIn;
  Rows row(database, std::string(kPrincipals) + "WHERE id = ?", user);
  if (!row.Next()) throw Refused{401, "Not signed in"};
  signedIn.user = ReadPrincipal(row);
  // Roles from all accounts are taken together, so an owner of two accounts has that group once.
  Rows role(database, "SELECT DISTINCT role FROM member WHERE principal = ? ORDER BY role", user);
  while (role.Next()) signedIn.groups.push_back(RoleName(static_cast<Role>(role.Number(0))));
  return signedIn;
}

std::vector<Account> ListAccounts(Database& database, const std::string& user) {
  std::vector<Account> accounts;
  for (const View& view : ViewAll(database, user)) {
    accounts.push_back(view.account);
    // The right to create in the account's root folder decides. Standings depend on the view, so
    // each account needs its own.
    accounts.back().canPublish =
        Standings(database, view).Of(RootOf(database, view.account.accountId)).rights & kCreate;
  }
  return accounts;
}

std::vector<UserInfo> ListMembers(Database& database, const View& view) {
  std::vector<UserInfo> members = Groups();
  if (!view.account.member) return members;
  Rows row(database, std::string(kPrincipals) + "JOIN member ON member.principal = id WHERE account = ?",
           view.account.accountId);
  while (row.Next()) members.push_back(ReadPrincipal(row));
  return members;
}

std::vector<UserInfo> ListPrincipals(Database& database, const View& view,
                                     const std::vector<std::string>& ids) {
  // As a set, so that an identifier asked for twice counts once and the sizes can be compared
  // below.
  const std::set<std::string> wanted(ids.begin(), ids.end());
  std::vector<UserInfo> principals = ListMembers(database, view);
  std::erase_if(principals, [&](const UserInfo& principal) { return !wanted.contains(principal.id); });
  if (!view.account.member || principals.size() == wanted.size()) return principals;

  // What remains are identifiers that no member or group has: with a and b wanted and a found,
  // only b is looked up.
  std::set<std::string> former = wanted;
  for (const UserInfo& principal : principals) former.erase(principal.id);
  for (const std::string& id : former) {
    // Somebody who neither created a node of this account nor holds a role on one is left out
    // without an error.
    Rows row(
        database,
        std::string(kPrincipals) +
            "WHERE id = ?1 AND (EXISTS (SELECT 1 FROM node WHERE account = ?2 AND creator = ?1) OR EXISTS "
            "(SELECT 1 FROM role JOIN node ON node.id = role.node WHERE account = ?2 AND principal = ?1))",
        id, view.account.accountId);
    if (row.Next()) principals.push_back(ReadPrincipal(row));
  }
  return principals;
}

std::vector<Person> ListPeople(Database& database) {
  std::vector<Person> people;
  Rows row(database, std::string(kPrincipals) + "ORDER BY last, first, id");
  while (row.Next()) people.push_back({ReadPrincipal(row), {}, {}});
  for (Person& person : people) {
    Rows role(database,
              "SELECT name, role FROM member JOIN account ON account.id = member.account WHERE principal = ?",
              person.user.id);
    while (role.Next()) person.roles.emplace(role.Text(0), static_cast<Role>(role.Number(1)));
    Rows token(database, "SELECT expires FROM token WHERE principal = ? AND expires > ? ORDER BY expires",
               person.user.id, Now());
    while (token.Next()) person.tokens.push_back(token.Number(0));
  }
  return people;
}

std::vector<Account> ListAllAccounts(Database& database) {
  std::vector<Account> accounts;
  Rows row(database, "SELECT id, repository, company, name, standard FROM account ORDER BY name, id");
  while (row.Next()) {
    Account& account = accounts.emplace_back();
    account.accountId = row.Text(0);
    account.repositoryId = row.Text(1);
    account.companyCode = row.Text(2);
    account.accountName = row.Text(3);
    account.standardColorData = row.Number(4) != 0;
  }
  return accounts;
}

std::string FindPrincipal(Database& database, const std::string& text) {
  std::set<std::string> ids;
  std::vector<std::string> names;
  Rows row(database, kPrincipals);
  while (row.Next()) {
    const UserInfo user = ReadPrincipal(row);
    names.push_back(SpokenName(user));
    // An exact identifier wins at once, even if names have matched before. Otherwise all rows are
    // read, since a second match must be noticed.
    if (user.id == text) return text;
    // Without the check for empty text, it would match principals that have no e-mail address.
    // Both "North, Ugo" and "Ugo North" are accepted, and the set counts somebody who matches in
    // several ways once.
    if ((!text.empty() && EqualsCi(user.email, text)) || EqualsCi(user.name, text) ||
        EqualsCi(names.back(), text))
      ids.insert(user.id);
  }
  return TheOnly(ids, "user", text, names);
}

std::string FindAccount(Database& database, const std::string& text) {
  std::set<std::string> ids;
  std::vector<std::string> names;
  for (const Account& account : ListAllAccounts(database)) {
    // As with principals, an identifier outranks names, so an account whose name is shared can
    // still be reached.
    if (account.accountId == text) return text;
    names.push_back(account.accountName);
    if (EqualsCi(account.accountName, text)) ids.insert(account.accountId);
  }
  return TheOnly(ids, "account", text, names);
}

}  // namespace Cloud::Local
