// A repository of shared colour objects: its accounts, the people in them and their tokens, and a server for
// clients on other machines.

#include <malloc.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <functional>
#include <iostream>
#include <map>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "platform/cloud/local/administration.h"
#include "platform/cloud/local/people.h"
#include "platform/cloud/local/storage.h"
#include "platform/text/reasons.h"
#include "server/http_server.h"
#include "server/log.h"
#include "server/store.h"

namespace {

using Cloud::Role;
using Cloud::Local::Administration;

constexpr const char* kUsage =
    R"(tqor_repository serve --store STORE --listen ADDRESS --certificate FILE --key FILE
    serves https at an address like 0.0.0.0:443 or [::1]:8443, and logs who does what. When it is told to stop
    (SIGTERM), requests that have begun get half a minute. SIGHUP reads a new certificate. Without one it serves
    http, to this machine alone. A proxy in front of it passes on bodies of 900 MB and the header Authorization,
    and from this machine X-Forwarded-For, which is logged
tqor_repository account --store STORE NAME COMPANY-CODE [standard]
    prints account and repository identifiers, of the account that has the name, if there is one. Everybody who is
    signed in reads a standard account
tqor_repository user --store STORE FIRST-NAME LAST-NAME E-MAIL
    prints the user's identifier, of the one who has the address, if there is one
tqor_repository equipment --store STORE NAME KIND                   the same for a printer or another device
tqor_repository member --store STORE ACCOUNT USER ROLE              owner, superuser, user, readonly or none
tqor_repository token --store STORE USER DAYS                       prints a new token
tqor_repository revoke --store STORE USER                           ends all tokens of the user
tqor_repository accounts --store STORE
    lists identifier, repository, company code and name of each account, and whether it is standard
tqor_repository users --store STORE
    lists identifier, name, e-mail, roles, and until when tokens hold, of each user and device

ACCOUNT is an identifier or a name; USER too, or an e-mail address.

Roles: a "readonly" reads and fetches. A "user" publishes, changes and deletes as well. A "superuser" also says
who else may do what with an object, and so does an "owner", whom nobody can shut out. Whoever publishes an
object is its owner, unless he becomes "readonly". Somebody who is given a role on one object has that one there.

STORE is the absolute path of a folder on a local disk, which hosts on this machine may use as their cloud
domain; others take the server's address. The first account makes it. Whoever copies it takes all of its files,
while no program uses them. This copies it at any time, and the folder BACKUP is a store, too:
    (umask 077; cd BACKUP && rm -f new && sqlite3 STORE/repository.sqlite "VACUUM INTO 'new'" && mv new repository.sqlite)
To restore it, end the server and copy BACKUP/repository.sqlite into a new folder, or into STORE after you have removed
STORE/repository.sqlite-wal: that would ruin it.
Or it is a PostgreSQL database, for several servers: postgresql://USER@HOST/DATABASE. Its password belongs into the
file ~/.pgpass, or another one that PGPASSFILE names, as HOST:PORT:DATABASE:USER:PASSWORD, and not into the command:
everybody on this machine can read that.
)";

const std::map<std::string, Role> kRoles{{"owner", Role::Owner},
                                         {"superuser", Role::SuperUsers},
                                         {"user", Role::Users},
                                         {"readonly", Role::ReadOnly},
                                         {"none", Role::None}};

std::string WordFor(Role role) {
  return std::ranges::find(kRoles, role, &std::pair<const std::string, Role>::second)->first;
}

bool PrintAccounts(Administration& administration) {
  const auto accounts = administration.ListAccounts();
  if (!accounts) return false;
  for (const auto& account : *accounts)
    std::cout << account.accountId << '\t' << account.repositoryId << '\t' << account.companyCode << '\t'
              << account.accountName << (account.standardColorData ? "\tstandard\n" : "\n");
  return true;
}

bool PrintPeople(Administration& administration) {
  const auto people = administration.ListPeople();
  if (!people) return false;
  for (const auto& [user, roles, tokens] : *people) {
    std::cout << user.id << '\t' << user.name << '\t' << user.email << '\t';
    const char* separator = "";
    for (const auto& [account, role] : roles)
      std::cout << std::exchange(separator, ", ") << account << ": " << WordFor(role);
    std::cout << '\t';
    separator = "";
    for (const std::int64_t end : tokens)
      std::cout << std::exchange(separator, ", ") << Cloud::Local::DateText(end);
    std::cout << '\n';
  }
  return true;
}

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
  if (is("accounts", 0)) return PrintAccounts;
  if (is("users", 0)) return PrintPeople;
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
  Server::Log log(STDERR_FILENO);
  Server::Settings settings{.address = TakeOption(words, "--listen").value(),
                            .certificate = TakeOption(words, "--certificate").value_or(""),
                            .key = TakeOption(words, "--key").value_or(""),
                            .log = [&](const std::string& lines) { log.Add(lines); }};
  if (!words.empty()) throw std::invalid_argument(words[0]);
  KeepMemory();
  std::signal(SIGPIPE, SIG_IGN);  // whoever reads the log may end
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
