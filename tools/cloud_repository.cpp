// Sets up a repository of shared colour objects in a folder: accounts, the people in them, and their tokens.

#include <iostream>
#include <map>
#include <string>
#include <vector>

#include "platform/cloud/local/administration.h"

namespace {

using Cloud::Role;
using Cloud::Local::Administration;

constexpr const char* kUsage =
    "cloud_repository FOLDER account NAME COMPANY-CODE [standard]     prints account and repository "
    "identifiers\n"
    "cloud_repository FOLDER user FIRST-NAME LAST-NAME E-MAIL         prints the user's identifier\n"
    "cloud_repository FOLDER equipment NAME KIND                      the same for a printer or another "
    "device\n"
    "cloud_repository FOLDER member ACCOUNT USER ROLE                 owner, superuser, user, readonly or "
    "none\n"
    "cloud_repository FOLDER token USER DAYS                          prints a new token\n"
    "cloud_repository FOLDER revoke USER                              ends all tokens of the user\n"
    "FOLDER is an absolute path on a local disk; it is made when missing. Hosts use it as their cloud "
    "domain.\n";

const std::map<std::string, Role> kRoles{{"owner", Role::Owner},
                                         {"superuser", Role::SuperUsers},
                                         {"user", Role::Users},
                                         {"readonly", Role::ReadOnly},
                                         {"none", Role::None}};

bool Print(const std::optional<std::string>& result) {
  if (result) std::cout << *result << '\n';
  return result.has_value();
}

bool AddAccount(Administration& administration, const std::vector<std::string>& words) {
  const auto account =
      administration.AddAccount(words.at(0), words.at(1), words.size() > 2 && words[2] == "standard");
  if (account) std::cout << account->accountId << ' ' << account->repositoryId << '\n';
  return account.has_value();
}

bool Run(Administration& administration, const std::string& command, const std::vector<std::string>& words) {
  if (command == "account") return AddAccount(administration, words);
  if (command == "user")
    return Print(administration.AddPrincipal(Cloud::UserType::User, words.at(0), words.at(1), words.at(2)));
  if (command == "equipment")
    return Print(administration.AddPrincipal(Cloud::UserType::Equipment, {}, words.at(0), {}, words.at(1)));
  if (command == "member")
    return administration.SetMembership(words.at(0), words.at(1), kRoles.at(words.at(2)));
  if (command == "token")
    return Print(administration.IssueToken(words.at(0), std::chrono::hours(24 * std::stoi(words.at(1)))));
  if (command == "revoke") return administration.RevokeTokens(words.at(0));
  throw std::invalid_argument(command);
}

}  // namespace

int main(int argc, char** argv) try {
  const std::vector<std::string> words(argv + 1, argv + argc);
  const std::string &folder = words.at(0), &command = words.at(1);
  auto administration = Administration::Open(folder);
  if (administration && Run(*administration, command, {words.begin() + 2, words.end()})) return 0;
  std::cerr << "The repository in " << folder << " cannot be changed that way.\n";
  return 1;
} catch (const std::logic_error&) {  // a word is missing or unknown
  std::cerr << kUsage;
  return 2;
}
