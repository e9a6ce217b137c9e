#pragma once

#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "platform/cloud/backend.h"
#include "platform/cloud/local/storage.h"

// Who may do what. The nearest node, the one asked about or one above it, that stores roles says who is in
// them; the nearest that stores an access list says what they may do. A user holds the rights of every entry
// that names him, his group in the account, or "Role:" and a role that he is in. He is in the roles that
// name him, or else in those of his group: so one object can have other editors and readers than the account.
//
// Owners hold all rights: those of the account, and who has made an object, as long as he is no mere reader
// of the account. Who does not belong to the account has none, except for reading standard colour data.
namespace Cloud::Local {

// Sets of rights, one bit each.
using Rights = unsigned;
inline constexpr Rights kRead = 1, kWrite = 2, kDelete = 4, kCreate = 8, kDownload = 16, kManage = 32;
std::string RightsText(Rights rights);  // "allow-read|allow-write|..."

// The identifier of the signed-in user; 401 for a missing, unknown, expired or revoked token.
std::string SignIn(Database& database, const std::string& token);
std::string SignInByHash(Database& database, std::string_view hash);  // of the token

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
  int depth = 0;       // below the root
  std::string folder;  // name of the folder directly below the root that the node is or lies in
  // Who made the object, a node directly in such a folder, that the node is or lies in: one of its owners.
  std::string maker;
  std::string type;       // of that object
  std::string rolesNode;  // the nearest node, this one or above, that stores roles
  std::shared_ptr<const Roles> roles = std::make_shared<const Roles>();
  std::shared_ptr<const AccessList> accessList = std::make_shared<const AccessList>();
  Rights rights = 0;  // of the user
};

// A node as far as its standing depends on it.
struct Place {
  std::string id, parent, name, type, creator;  // parent: empty for the root
  bool storesRights;                            // roles or an access list
};
// The value of storesRights, in a query of the table node.
inline constexpr const char* kStoresRights =
    "EXISTS (SELECT 1 FROM role WHERE role.node = node.id) OR "
    "EXISTS (SELECT 1 FROM access WHERE access.node = node.id)";

// The standing of an account's nodes. Remembers what it has looked up: not to be kept over a change.
class Standings {
 public:
  Standings(Database& database, const View& view) : database_(database), view_(view) {}
  ~Standings() { database_.GiveBack(memory_); }
  Standings(const Standings&) = delete;

  const View& GetView() const { return view_; }
  const Standing& Of(const std::string& node);
  Standing At(const Place& place);
  // That of the node above, when it holds there as well; null otherwise.
  const Standing* Inherited(const Place& place);

 private:
  Place Find(const std::string& node);
  void ReadStored(const std::string& node, Standing& standing);
  Rights RightsFrom(const Standing& standing) const;

  Database& database_;
  const View& view_;
  std::map<std::string, Standing> known_;
  std::size_t memory_ = 0;  // of these
};

}  // namespace Cloud::Local
