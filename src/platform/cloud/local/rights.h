#pragma once

#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "platform/cloud/backend.h"
#include "platform/cloud/local/storage.h"

namespace Cloud::Local {

inline constexpr const char* kTemporary = "Temp";  // name of the folder in which objects are put together

// Sets of rights, one bit each.
using Rights = unsigned;
inline constexpr Rights kRead = 1, kWrite = 2, kDelete = 4, kCreate = 8, kDownload = 16, kManage = 32;
std::string RightsText(Rights rights);  // "allow-read|allow-write|..."

// The identifier of the signed-in user; 401 for a missing, unknown, expired or revoked token.
std::string SignIn(Database& database, const std::string& token);

// An account as a user sees it. Who does not belong to it is refused (403), except for standard colour data.
struct View {
  std::string user;
  std::string group;  // the user's group in the account; empty when not a member
  Account account;    // canPublish is not filled in
};
View ViewAccount(Database& database, const std::string& user, const std::string& accountId);
View ViewRepository(Database& database, const std::string& user, const std::string& repositoryId);
std::vector<View> ViewAll(Database& database, const std::string& user);  // by name
// The identifier of the account's root node.
std::string RootOf(Database& database, const std::string& accountId);

using Roles = std::map<std::string, std::vector<std::string>>;        // principals by role, both ascending
using AccessList = std::vector<std::pair<std::string, std::string>>;  // principal and rights

const AccessList& FirstAccessList();  // that an account starts with

// What holds at a node.
struct Standing {
  std::string parent;     // empty for the root
  std::string folder;     // the node directly below the root that this one is or lies in; empty for the root
  std::string rolesNode;  // the nearest node, this one or above, that stores roles
  std::shared_ptr<const Roles> roles = std::make_shared<const Roles>();
  std::shared_ptr<const AccessList> accessList = std::make_shared<const AccessList>();
  Rights rights = 0;  // of the user
};

// The standing of an account's nodes. Remembers what it has read: not to be kept over a change.
class Standings {
 public:
  Standings(Database& database, const View& view) : database_(database), view_(view) {}
  const Standing& Of(const std::string& node);

 private:
  Standing Read(const std::string& node);
  Rights RightsFrom(const Standing& standing) const;

  Database& database_;
  const View& view_;
  std::map<std::string, Standing> known_;
};

}  // namespace Cloud::Local
