#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "tqor/cloud_account.h"

namespace Cloud {
struct Account;
}

namespace Cloud::Local {

class Database;
class Storage;
struct Person;

// Accounts, principals and tokens of a repository, for whoever may write its database: it asks for no token.
// Empty or false: failed, and the error list tells why. Accounts and principals go by identifier or name, the
// latter by e-mail address, too.
class Administration {
 public:
  // Makes folder and database when missing. The folder is an absolute path on a local disk.
  static std::optional<Administration> Open(const std::string& folder);
  static std::optional<Administration> Open(std::shared_ptr<Storage> storage);  // likewise

  // Where there is an account of that name, or a user of that address, the next two answer it.
  std::optional<UbaInfo> AddAccount(const std::string& name, const std::string& companyCode,
                                    bool standardColorData = false);
  // A user or a piece of equipment; the groups are there with the account.
  std::optional<std::string> AddPrincipal(UserType type, const std::string& firstName,
                                          const std::string& lastName, const std::string& email,
                                          const std::string& equipmentType = {});
  // Role::None ends it.
  bool SetMembership(const std::string& account, const std::string& principal, Role role);
  // 64 hexadecimal digits.
  std::optional<std::string> IssueToken(const std::string& principal, std::chrono::seconds lifetime);
  bool RevokeTokens(const std::string& principal);

  std::optional<std::vector<Account>> ListAccounts();  // by name
  std::optional<std::vector<Person>> ListPeople();     // by name, with their roles and tokens

 private:
  explicit Administration(std::shared_ptr<Storage> storage) : storage_(std::move(storage)) {}
  bool Transact(const std::function<void(Database&)>& work);
  bool Remove(const std::function<void(Database&)>& work);  // on a full disk, too
  bool Read(const std::function<void(Database&)>& work);

  std::shared_ptr<Storage> storage_;
};

}  // namespace Cloud::Local
