/*
 * Answers requests about a tree of nodes kept in a database, with an overload of Do for each kind
 * of request, so that the request's type picks the work. The private helpers share the database,
 * the view of the user and the root's identifier, which the constructor sets. Nodes are handed
 * about as Found, read from the database, or as Parent, where the user's standing goes along.
 */
#pragma once

#include <optional>
#include <span>
#include <string>

#include "platform/cloud/local/rights.h"

namespace Cloud::Local {

// The nodes of one account, for one user, within one transaction. A request that cannot be done throws
// Refused, and may then have done a part of its work.
class Tree {
 public:
  // address: where the repository's streams are found, without their identifiers.
  Tree(Database& database, std::string address, View view)
      : database_(database),
        address_(std::move(address)),
        view_(std::move(view)),
        root_(RootOf(database, view_.account.accountId)) {}

  Response Do(const Requests::AddNode& request);
  Response Do(const Requests::AddNodes& request);
  Response Do(const Requests::GetNode& request);
  Response Do(const Requests::RenameNode& request);
  Response Do(const Requests::MoveNode& request);
  Response Do(const Requests::DeleteNode& request);
  Response Do(const Requests::DeleteNodeById& request);
  Response Do(const Requests::SetProperty& request);
  Response Do(const Requests::GetProperty& request);
  Response Do(const Requests::DeleteProperty& request);
  Response Do(const Requests::PostContent& request);
  Response Do(const Requests::PostContentStatus& request);
  Response Do(const Requests::GetContent& request);
  Response Do(const Requests::JsonPatchNode& request);
  Response Do(const Requests::DeletePropertyValues& request);
  Response Do(const Requests::GetUserRoles& request);
  Response Do(const Requests::GetACL& request);
  Response Do(const Requests::SetACL& request);

 private:
  struct Found {
    std::string id, parent, name, type, creator;  // parent: empty for the root
    std::int64_t state;
  };
  // Being a Found, it can be passed wherever one is expected; the standing travels with it, so
  // that Add needn't work it out again.
  struct Parent : Found {
    Standing standing;
  };
  using Names = std::span<const std::string>;  // the way from the root

  // Worked out anew from the database at every call, so it follows changes of roles made earlier
  // in the transaction, at the price of asking again.
  Standing StandingOf(const std::string& node) { return Standings(database_, view_).Of(node); }
  Standing Need(Rights right, const Found& node);
  void NeedMovable(const Found& node);

  template <class... Arguments>
  std::optional<Found> Read(const char* condition, const Arguments&... arguments);
  std::optional<Found> Child(const std::string& parent, const std::string& name);
  // Names is a span and owns nothing: the strings must outlive the call. An empty optional stands
  // for no node, whereas Get returns a plain Found and has no such result.
  std::optional<Found> Find(Names names);
  Found Get(const Path& path);
  Parent GetParentOfNew(Names names);
  int LevelsBelow(const std::string& node);

  std::string Insert(const std::string& parent, const std::string& name, const std::string& type);
  std::string Add(const Parent& parent, const std::string& name, const Node& node);
  void Store(const std::string& node, const Property& property);
  void CheckRoom(const std::string& node, const std::string& property, std::size_t memory);
  void CheckStreams(const std::string& node);
  void ClearDrafts(const std::string& folder);
  // left is the caller's own count, taken by reference, so several calls can draw on the same one.
  bool DeleteWhole(const std::string& node, std::int64_t& left);
  void Delete(const Found& node);
  void ClearAwayLater(const std::string& node);
  void Touch(const std::string& node);

  void CheckRole(const std::string& role);
  void CheckPrincipal(const std::string& principal);
  enum class RoleChange { Add, Remove };
  void ChangeRole(const Path& path, const std::string& role, std::vector<std::string> principals,
                  RoleChange change);

  Database& database_;
  std::string address_;
  View view_;
  // Must stay declared below view_: members are initialised in the order of declaration, and the
  // constructor reads the account from view_, as its parameter has been moved from by then.
  std::string root_;  // its identifier
};

}  // namespace Cloud::Local
