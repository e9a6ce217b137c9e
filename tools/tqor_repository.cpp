// A repository of shared colour objects: its accounts, the people in them and their tokens, and a server for
// clients on other machines.

#include <malloc.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <iostream>
#include <map>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

#include "platform/cloud/local/administration.h"
#include "platform/cloud/local/storage.h"
#include "platform/text/reasons.h"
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
    "FOLDER is an absolute path on a local disk; the first account makes it. Hosts on this machine may use "
    "it as\n"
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

std::chrono::days ToDays(const std::string& word) {
  std::size_t end = 0;
  const int days = std::stoi(word, &end);
  if (end != word.size()) throw std::invalid_argument(word);
  if (days < 1) throw std::runtime_error("A token lasts for one day or more, not for " + word);
  return std::chrono::days(days);
}

// False when it failed.
using Task = std::function<bool(Administration&)>;

Task ToTask(const std::string& command, const std::vector<std::string>& words) {
  const auto is = [&](const char* name, std::size_t count) {
    return command == name && words.size() == count;
  };
  if (is("account", 2) || (is("account", 3) && words[2] == "standard"))
    return [=](Administration& administration) {
      const auto account = administration.AddAccount(words[0], words[1], words.size() == 3);
      return Print(account ? std::optional(account->accountId + ' ' + account->repositoryId) : std::nullopt);
    };
  if (is("user", 3))
    return [=](Administration& administration) {
      return Print(administration.AddPrincipal(Cloud::UserType::User, words[0], words[1], words[2]));
    };
  if (is("equipment", 2))
    return [=](Administration& administration) {
      return Print(administration.AddPrincipal(Cloud::UserType::Equipment, {}, words[0], {}, words[1]));
    };
  if (is("member", 3))
    return [=, role = kRoles.at(words[2])](Administration& administration) {
      return administration.SetMembership(words[0], words[1], role);
    };
  if (is("token", 2))
    return [=, lifetime = ToDays(words[1])](Administration& administration) {
      return Print(administration.IssueToken(words[0], lifetime));
    };
  if (is("revoke", 1))
    return [=](Administration& administration) { return administration.RevokeTokens(words[0]); };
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

void Require(const std::optional<Cloud::Local::Refused>& refused) {
  if (refused) throw std::runtime_error(refused->message);
}

// Only an account begins a repository: any other command that finds none has the wrong store.
std::shared_ptr<Cloud::Local::Storage> FindStore(const std::string& store) {
  auto storage = Server::OpenStore(store);
  Require(storage->Transact(Cloud::Local::Purpose::Read, [](Cloud::Local::Database&) {}));
  return storage;
}

// Streams pass through in pieces of megabytes: memory that goes back to the system after each of them, or to
// an arena of another thread, costs as much as the rest of the work.
void KeepMemory() {
  constexpr int kMegabyte = 1 << 20;
  mallopt(M_ARENA_MAX, 2);
  mallopt(M_MMAP_THRESHOLD, 32 * kMegabyte);
  mallopt(M_TRIM_THRESHOLD, 256 * kMegabyte);
  mallopt(M_TOP_PAD, 16 * kMegabyte);
}

int Serve(const std::string& store, std::vector<std::string> words) {
  Server::Settings settings{.address = TakeOption(words, "--listen").value(),
                            .certificate = TakeOption(words, "--certificate").value_or(""),
                            .key = TakeOption(words, "--key").value_or(""),
                            .log = [](const std::string& lines) { std::cerr << lines; }};
  if (!words.empty()) throw std::invalid_argument(words[0]);
  KeepMemory();
  const auto storage = FindStore(store);
  Require(storage->Create());  // what a repository of old lacks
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
  const Task task = ToTask(command, words);
  auto administration =
      Administration::Open(command == "account" ? Server::OpenStore(store) : FindStore(store));
  if (administration && task(*administration)) return 0;
  // Without its address, which may hold a password.
  std::cerr << "The repository cannot be changed that way.\n" << TakeReasons();
  return 1;
} catch (const std::runtime_error& failure) {
  std::cerr << failure.what() << '\n';
  return 1;
} catch (const std::exception&) {  // a word is missing or unknown
  std::cerr << kUsage;
  return 2;
}
