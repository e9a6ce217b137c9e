/*
 * Works out who the user is and what they may do with a node. SignIn turns a token into a
 * principal, a View holds that principal's position in one account, and Standings combines the
 * View with the roles and access lists stored along the path from the root. Of caches a Standing
 * for each node and recurses to the parent through At, so a node starts from its parent's Standing
 * and overrides what it stores itself. The cache's memory is charged to the Database and given
 * back when the cache is emptied.
 */
#include "platform/cloud/local/rights.h"

#include <algorithm>
#include <array>
#include <utility>

namespace Cloud::Local {
namespace {

// RightsText writes the names in this order, and RightsOf reads them in any order.
constexpr std::array<std::pair<std::string_view, Rights>, 6> kRightNames{{{"allow-read", kRead},
                                                                          {"allow-write", kWrite},
                                                                          {"allow-delete", kDelete},
                                                                          {"allow-create", kCreate},
                                                                          {"allow-download", kDownload},
                                                                          {"allow-manage-write", kManage}}};
constexpr Rights kAll = kRead | kWrite | kDelete | kCreate | kDownload | kManage;
constexpr Rights kStandardColorData = kRead | kDownload;  // of everybody who is signed in
constexpr std::string_view kRolePrefix = "Role:";

Rights RightsOf(std::string_view text) {
  Rights rights = 0;
  while (!text.empty()) {
    // For "allow-read|allow-write" the first word has 10 characters and 11 are removed with the
    // bar. The last word has no bar behind it, so min keeps the removal within the text. Unknown
    // words add no right.
    const std::string_view word = text.substr(0, text.find('|'));
    for (const auto& [name, right] : kRightNames)
      if (word == name) rights |= right;
    text.remove_prefix(std::min(text.size(), word.size() + 1));
  }
  return rights;
}

// The left join keeps accounts that the user does not belong to. Their role comes back as 4, which
// ReadView compares with Role::None, so this number and the enumeration must agree.
constexpr const char* kViews =
    "SELECT account.id, repository, company, name, standard, coalesce(member.role, 4) FROM account "
    "LEFT JOIN member ON member.account = account.id AND member.principal = ?1 ";

View ReadView(const Rows& row, const std::string& user) {
  View view{.user = user, .group = {}, .account = {}};
  view.account.accountId = row.Text(0);
  view.account.repositoryId = row.Text(1);
  view.account.companyCode = row.Text(2);
  view.account.accountName = row.Text(3);
  view.account.standardColorData = row.Number(4) != 0;
  const auto role = static_cast<Role>(row.Number(5));
  view.account.member = role != Role::None;
  if (view.account.member) view.group = RoleName(role);
  return view;
}

View ViewOne(Database& database, const std::string& user, const std::string& condition,
             const std::string& id) {
  Rows row(database, kViews + condition, user, id);
  if (!row.Next()) throw Refused{404, "No such account"};
  View view = ReadView(row, user);
  // An account with standard colour data is open to those outside it, too; RightsFrom then limits
  // them to reading and downloading.
  if (!view.account.member && !view.account.standardColorData)
    throw Refused{403, "The signed-in user does not belong to the account"};
  return view;
}

// Bytes, about.
std::size_t MemoryOf(const Standing& standing, bool hasOwnLists) {
  constexpr std::size_t kStanding = 500, kEntry = 100;
  std::size_t memory = kStanding;
  // Lists that are inherited are shared with the parent's Standing and were counted there. A node
  // with its own, one role of 3 holders and one entry of 10 + 10 characters, counts 500 + 300 +
  // 120 = 920.
  if (!hasOwnLists) return memory;
  for (const auto& [role, principals] : *standing.roles) memory += kEntry * principals.size();
  for (const auto& [principal, rights] : *standing.accessList)
    memory += kEntry + principal.size() + rights.size();
  return memory;
}

}  // namespace

std::string RightsText(Rights rights) {
  std::string text;
  for (const auto& [name, right] : kRightNames) {
    if (!(rights & right)) continue;
    if (!text.empty()) text += '|';
    text += name;
  }
  return text;
}

const AccessList& FirstAccessList() {
  // Allocated once and never destroyed, so the reference stays valid even while static objects are
  // destroyed at exit.
  static const auto& list =
      *new AccessList{{std::string(kRolePrefix) + RoleName(Role::SuperUsers), RightsText(kAll)},
                      {std::string(kRolePrefix) + RoleName(Role::Users), RightsText(kAll & ~kManage)},
                      {std::string(kRolePrefix) + RoleName(Role::ReadOnly), RightsText(kRead | kDownload)}};
  return list;
}

std::string SignIn(Database& database, const std::string& token) {
  // The temporary hash lives until the call returns, which is as long as the Rows that binds it as
  // a Blob needs it.
  return SignInByHash(database, Sha256(token));
}

std::string SignInByHash(Database& database, std::string_view hash) {
  Rows row(database, "SELECT principal FROM token WHERE hash = ? AND expires > ?", Blob{hash}, Now());
  if (!row.Next()) throw Refused{401, "Not signed in"};
  return row.Text(0);
}

View ViewAccount(Database& database, const std::string& user, const std::string& accountId) {
  return ViewOne(database, user, "WHERE account.id = ?2", accountId);
}

View ViewRepository(Database& database, const std::string& user, const std::string& repositoryId) {
  return ViewOne(database, user, "WHERE repository = ?2", repositoryId);
}

std::vector<View> ViewAll(Database& database, const std::string& user) {
  Rows row(database,
           std::string(kViews) + "WHERE standard = 1 OR member.role IS NOT NULL ORDER BY name, account.id",
           user);
  std::vector<View> views;
  while (row.Next()) views.push_back(ReadView(row, user));
  return views;
}

std::string RootOf(Database& database, const std::string& accountId) {
  Rows row(database, "SELECT id FROM node WHERE account = ? AND type = 'Folder' AND parent IS NULL",
           accountId);
  if (!row.Next()) throw Refused{404, "The account has no nodes"};
  return row.Text(0);
}

const Standing& Standings::Of(const std::string& node) {
  const auto known = known_.find(node);
  if (known != known_.end()) return known->second;
  const Place place = Find(node);
  const Standing standing = At(place);
  const std::size_t memory = MemoryOf(standing, place.storesRights);
  constexpr std::size_t kMostKept = 4'000'000;
  // Plain standings count 500 each, so 8000 fit and the next one empties the cache. This happens
  // only after At has copied the parent's Standing, so the recursion does not depend on entries
  // that vanish here.
  if (memory_ + memory > kMostKept) {
    known_.clear();
    database_.GiveBack(std::exchange(memory_, 0));
  }
  database_.Take(memory);
  memory_ += memory;
  // The reference holds until a later call empties the cache, so callers should copy what they
  // need across calls.
  return known_.emplace(node, standing).first->second;
}

Place Standings::Find(const std::string& node) {
  Rows row(database_,
           std::string("SELECT parent, name, type, creator, ") + kStoresRights + " FROM node WHERE id = ?",
           node);
  if (!row.Next()) throw Refused{404, "No such node"};
  return {node, row.Text(0), row.Text(1), row.Text(2), row.Text(3), row.Number(4) != 0};
}

Standing Standings::At(const Place& place) {
  Standing standing;
  if (!place.parent.empty()) {
    standing = Of(place.parent);
    ++standing.depth;
    // Below the root the first level sets the folder, the second sets maker and type, and deeper
    // nodes inherit all three. In root/Paints/Red/part, the part has the folder "Paints" and the
    // maker of "Red".
    if (standing.folder.empty()) {
      standing.folder = place.name;
    } else if (standing.maker.empty()) {
      standing.maker = place.creator;
      standing.type = place.type;
    }
  }
  if (place.storesRights) ReadStored(place.id, standing);
  // Computed last and never simply inherited, since the maker and the lists may have changed on
  // this level.
  standing.rights = RightsFrom(standing);
  return standing;
}

const Standing* Standings::Inherited(const Place& place) {
  if (place.parent.empty() || place.storesRights) return nullptr;
  const Standing& parent = Of(place.parent);
  // A parent without a maker is the root or a folder directly below it, which lies above the
  // objects. The pointer leads into the cache and lasts no longer than a reference from Of.
  return parent.maker.empty() ? nullptr : &parent;
}

void Standings::ReadStored(const std::string& node, Standing& standing) {
  Roles roles;
  // The holders must arrive in the order in which std::string compares, because RightsFrom looks
  // them up by binary search.
  Rows role(database_, "SELECT name, principal FROM role WHERE node = ? ORDER BY name, principal", node);
  while (role.Next()) roles[role.Text(0)].push_back(role.Text(1));
  // Roles and access list are replaced independently: a node that stores only access entries keeps
  // its parent's roles.
  if (!roles.empty()) {
    standing.rolesNode = node;
    standing.roles = std::make_shared<const Roles>(std::move(roles));
  }

  AccessList accessList;
  Rows entry(database_, "SELECT principal, rights FROM access WHERE node = ? ORDER BY position", node);
  while (entry.Next()) accessList.emplace_back(entry.Text(0), entry.Text(1));
  if (!accessList.empty()) standing.accessList = std::make_shared<const AccessList>(std::move(accessList));
}

Rights Standings::RightsFrom(const Standing& standing) const {
  const Rights everybody = view_.account.standardColorData ? kStandardColorData : 0;
  if (!view_.account.member) return everybody;

  const auto holds = [&](const std::string& role, const std::string& principal) {
    const auto holders = standing.roles->find(role);
    return holders != standing.roles->end() && std::ranges::binary_search(holders->second, principal);
  };
  const bool isReader = view_.group == RoleName(Role::ReadOnly);
  const std::string& owner = RoleName(Role::Owner);
  // Makers and owners get everything, whatever the access list says. A read-only member gains
  // nothing by having made the object, but does by holding the owner role.
  if ((standing.maker == view_.user && !isReader) || holds(owner, view_.user) || holds(owner, view_.group))
    return kAll;

  const bool isNamed =
      std::ranges::any_of(*standing.roles, [&](const auto& role) { return holds(role.first, view_.user); });
  // Being named in some role of the node replaces the roles of the user's group. A user named only
  // under "Editors" profits from "Role:Editors", but not from a role that lists just the group.
  const std::string& member = isNamed ? view_.user : view_.group;
  Rights rights = everybody;
  for (const auto& [principal, text] : *standing.accessList) {
    const bool names = principal.starts_with(kRolePrefix)
                           ? holds(principal.substr(kRolePrefix.size()), member)
                           : principal == view_.user || principal == view_.group;
    // Entries only add up and none takes a right away, so their order does not matter here.
    if (names) rights |= RightsOf(text);
  }
  return rights;
}

}  // namespace Cloud::Local
