// A repository of shared colour objects: its accounts, the people in them and their tokens, and a server for
// clients on other machines.

#include <algorithm>
#include <iostream>
#include <map>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

#include "platform/cloud/local/administration.h"
#include "platform/cloud/local/storage.h"
#include "server/http_server.h"
#include "server/store.h"

namespace {

using Cloud::Role;
using Cloud::Local::Administration;

constexpr const char* kUsage =
    "tqor_repository serve --store FOLDER --listen ADDRESS --certificate FILE --key FILE\n"
    "    serves https at an address like 0.0.0.0:443 or [::1]:8443, until it is told to stop (SIGTERM), and\n"
    "    logs who does what. Without a certificate it serves http, to this machine alone\n"
    "tqor_repository account --store FOLDER NAME COMPANY-CODE [standard]\n"
    "    prints account and repository identifiers\n"
    "tqor_repository user --store FOLDER FIRST-NAME LAST-NAME E-MAIL     prints the user's identifier\n"
    "tqor_repository equipment --store FOLDER NAME KIND                  the same for a printer or another "
    "device\n"
    "tqor_repository member --store FOLDER ACCOUNT USER ROLE             owner, superuser, user, readonly or "
    "none\n"
    "tqor_repository token --store FOLDER USER DAYS                      prints a new token\n"
    "tqor_repository revoke --store FOLDER USER                          ends all tokens of the user\n"
    "FOLDER is an absolute path on a local disk; it is made when missing. Hosts on this machine may use it "
    "as\n"
    "their cloud domain, others take the server's address.\n";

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

// Takes the option and its value out of the words.
std::optional<std::string> TakeOption(std::vector<std::string>& words, const std::string& name) {
  const auto found = std::ranges::find(words, name);
  if (found == words.end()) return std::nullopt;
  std::string value = words.at(found - words.begin() + 1);
  words.erase(found, found + 2);
  return value;
}

int Serve(const std::string& store, std::vector<std::string> words) {
  Server::Settings settings{.address = TakeOption(words, "--listen").value(),
                            .certificate = TakeOption(words, "--certificate").value_or(""),
                            .key = TakeOption(words, "--key").value_or(""),
                            .log = [](const std::string& lines) { std::cerr << lines; }};
  if (!words.empty()) throw std::invalid_argument(words[0]);
  const auto storage = Server::OpenStore(store);
  if (const auto refused = storage->Create()) throw std::runtime_error(refused->message);
  Server::HttpServer server(settings, storage);
  std::cout << server.Address() << std::endl;
  server.Run();
  return 0;
}

}  // namespace

int main(int argc, char** argv) try {
  std::vector<std::string> words(argv + 1, argv + argc);
  const std::string command = words.at(0);
  words.erase(words.begin());
  const std::string store = TakeOption(words, "--store").value();
  if (command == "serve") return Serve(store, words);
  auto administration = Administration::Open(Server::OpenStore(store));
  if (administration && Run(*administration, command, words)) return 0;
  std::cerr << "The repository in " << store << " cannot be changed that way.\n";
  return 1;
} catch (const std::runtime_error& failure) {
  std::cerr << failure.what() << '\n';
  return 1;
} catch (const std::exception&) {  // a word is missing or unknown
  std::cerr << kUsage;
  return 2;
}
