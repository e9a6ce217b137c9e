#include "platform/cloud/local/administration.h"

#include <openssl/rand.h>

#include <array>

#include "platform/cloud/local/people.h"
#include "platform/cloud/local/rights.h"
#include "platform/cloud/local/storage.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "platform/text/words.h"

namespace Cloud::Local {
namespace {

// The node that everything lies below, with the groups in the roles of their names.
void AddRoot(Database& database, const std::string& accountId) {
  const std::string root = RandomId();
  Change(database, "INSERT INTO node VALUES (?, ?, NULL, ?, 'Folder', 1, ?, '')", root, accountId,
         CalibrationRoot().Segments().back(), Now());
  for (const Role role : {Role::Owner, Role::SuperUsers, Role::ReadOnly, Role::Users})
    Change(database, "INSERT INTO role VALUES (?1, ?2, ?2)", root, RoleName(role));
  std::int64_t position = 0;
  for (const auto& [principal, rights] : FirstAccessList())
    Change(database, "INSERT INTO access VALUES (?, ?, ?, ?)", root, position++, principal, rights);
}

std::string RandomToken() {
  std::array<unsigned char, 32> bytes;
  if (RAND_bytes(bytes.data(), bytes.size()) != 1) throw Refused{500, "No random numbers"};
  std::string token;
  for (const unsigned char byte : bytes) {
    constexpr std::string_view digits = "0123456789abcdef";
    token += digits[byte >> 4];
    token += digits[byte & 15];
  }
  return token;
}

bool IsDone(const std::optional<Refused>& refused) {
  if (refused) error_mess_fl(refused->message);
  return !refused;
}

}  // namespace

std::optional<Administration> Administration::Open(const std::string& folder) {
  return Open(std::make_shared<Storage>(folder));
}

std::optional<Administration> Administration::Open(std::shared_ptr<Storage> storage) {
  if (!IsDone(storage->Create())) return std::nullopt;
  return Administration(std::move(storage));
}

bool Administration::Transact(const std::function<void(Database&)>& work) {
  return IsDone(storage_->Transact(Storage::Purpose::Write, work));
}

bool Administration::Remove(const std::function<void(Database&)>& work) {
  return IsDone(storage_->Transact(Storage::Purpose::Remove, work));
}

bool Administration::Read(const std::function<void(Database&)>& work) {
  return IsDone(storage_->Transact(Storage::Purpose::Read, work));
}

std::optional<UbaInfo> Administration::AddAccount(const std::string& name, const std::string& companyCode,
                                                  bool standardColorData) {
  UbaInfo account;
  account.accountId = RandomId();
  account.repositoryId = RandomId();
  account.companyCode = ToUtf8(companyCode);
  account.accountName = ToUtf8(name);
  const bool done = Transact([&](Database& database) {
    for (const Account& known : ListAllAccounts(database))
      if (EqualsCi(known.accountName, account.accountName)) return void(account = known);
    Change(database, "INSERT INTO account VALUES (?, ?, ?, ?, ?)", account.accountId, account.repositoryId,
           account.companyCode, account.accountName, std::int64_t{standardColorData});
    AddRoot(database, account.accountId);
  });
  return done ? std::optional(account) : std::nullopt;
}

std::optional<std::string> Administration::AddPrincipal(UserType type, const std::string& firstName,
                                                        const std::string& lastName, const std::string& email,
                                                        const std::string& equipmentType) {
  if (type != UserType::User && type != UserType::Equipment) return std::nullopt;
  std::string id = RandomId();
  const bool done = Transact([&](Database& database) {
    for (const Person& known : Local::ListPeople(database))
      if (!email.empty() && EqualsCi(known.user.email, ToUtf8(email))) return void(id = known.user.id);
    Change(database, "INSERT INTO principal VALUES (?, ?, ?, ?, ?, ?)", id, static_cast<std::int64_t>(type),
           ToUtf8(firstName), ToUtf8(lastName), ToUtf8(email), ToUtf8(equipmentType));
  });
  return done ? std::optional(id) : std::nullopt;
}

bool Administration::SetMembership(const std::string& account, const std::string& principal, Role role) {
  return Transact([&](Database& database) {
    const std::string principalId = FindPrincipal(database, principal),
                      accountId = FindAccount(database, account);
    if (role == Role::None)
      Change(database, "DELETE FROM member WHERE account = ? AND principal = ?", accountId, principalId);
    else
      Change(database,
             "INSERT INTO member VALUES (?, ?, ?) "
             "ON CONFLICT (account, principal) DO UPDATE SET role = excluded.role",
             accountId, principalId, static_cast<std::int64_t>(role));
  });
}

std::optional<std::string> Administration::IssueToken(const std::string& principal,
                                                      std::chrono::seconds lifetime) {
  std::string token;
  const bool done = Transact([&](Database& database) {
    const std::string principalId = FindPrincipal(database, principal);
    token = RandomToken();
    const std::string hash = Sha256(token);
    Change(database, "INSERT INTO token VALUES (?, ?, ?)", Blob{hash}, principalId,
           Now() + std::chrono::milliseconds(lifetime).count());
  });
  return done ? std::optional(token) : std::nullopt;
}

bool Administration::RevokeTokens(const std::string& principal) {
  return Remove([&](Database& database) {
    Change(database, "DELETE FROM token WHERE principal = ?", FindPrincipal(database, principal));
  });
}

std::optional<std::vector<Account>> Administration::ListAccounts() {
  std::vector<Account> accounts;
  const bool done = Read([&](Database& database) { accounts = ListAllAccounts(database); });
  return done ? std::optional(accounts) : std::nullopt;
}

std::optional<std::vector<Person>> Administration::ListPeople() {
  std::vector<Person> people;
  const bool done = Read([&](Database& database) { people = Local::ListPeople(database); });
  return done ? std::optional(people) : std::nullopt;
}

}  // namespace Cloud::Local
