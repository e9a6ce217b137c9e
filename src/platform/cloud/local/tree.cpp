/*
 * Answers requests on the tree of nodes, which lies in the tables node, property, content, role
 * and access. A request's path is cut down to the names below the root, followed name by name to a
 * node, and the user's rights there are looked up before anything is changed. Changes to an
 * existing node end with Touch, which raises the state that clients compare. Refusals are thrown,
 * and the transaction around the request then rolls back; several methods count on that and check
 * after they have written.
 */
#include "platform/cloud/local/tree.h"

#include <algorithm>

#include "platform/cloud/kinds.h"
#include "platform/cloud/local/search.h"
#include "platform/cloud/local/streams.h"
#include "platform/text/json_text.h"

namespace Cloud::Local {
namespace {

// Looking up a node's rights takes a step for each node above it. An ink lies at the third.
constexpr int kMostLevels = 20;

constexpr std::int64_t kDay = 24 * 60 * 60 * 1000;

Response Done() { return Response(nlohmann::json()); }

// The names below the root of all colour objects.
std::span<const std::string> BelowRoot(const Path& path) {
  // The result points into the path, which must outlive it. The root's own path gives no names,
  // and an empty name anywhere is refused.
  const auto& root = CalibrationRoot().Segments();
  const std::span<const std::string> names = path.Segments();
  if (names.size() < root.size() || !std::ranges::equal(root, names.first(root.size())) ||
      std::ranges::find(names, std::string()) != names.end())
    throw Refused{404, "No node can lie at " + path.ToString()};
  return names.subspan(root.size());
}

std::string Text(const nlohmann::json& value) {
  try {
    // dump() throws on text that is not UTF-8, so CheckText calls this for the check alone and
    // drops the result.
    return value.dump();
  } catch (const nlohmann::json::type_error&) {
    throw Refused{422, "Text that is not UTF-8"};
  }
}

// Not every database keeps zero bytes.
void CheckText(const std::string& text, const char* what, std::size_t longest) {
  if (text.size() > longest)
    throw Refused{413, std::string(what) + " has at most " + std::to_string(longest) + " bytes"};
  if (text.find('\0') != std::string::npos) throw Refused{422, "Text with a zero byte"};
  Text(text);
}

// Of nodes, properties and streams, by which databases find them: not every one takes longer ones.
void CheckKey(const std::string& name) { CheckText(name, "A name", 2000); }

void CheckName(const std::string& name) {
  if (name.empty()) throw Refused{404, "No node can have an empty name"};
  CheckKey(name);
}

// Who may change one object can put none of another kind there, which others would take for their own.
void CheckPlace(const std::string& type, const std::string& parent, const Standing& standing) {
  // A standing without a maker is that of a folder, where the folder decides what fits; inside an
  // object the type of the parent does.
  const bool isFolder = standing.maker.empty();
  if (!(isFolder ? BelongsInFolder(type, standing.folder) : BelongsInObject(type, standing.type)))
    throw Refused{409, "\"" + parent + "\" holds no nodes of the type \"" + type + "\""};
}

}  // namespace

// Gives back the standing it has looked up, so that callers can use its depth, roles or maker
// without a second look.
Standing Tree::Need(Rights right, const Found& node) {
  Standing standing = StandingOf(node.id);
  if (!(standing.rights & right))
    throw Refused{403, "Not allowed on \"" + node.name + "\": " + RightsText(right)};
  return standing;
}

// The root and its folders stay: the path of an object with an empty name is its folder.
void Tree::NeedMovable(const Found& node) {
  if (node.parent.empty() || node.parent == root_)
    throw Refused{403, "The folder \"" + node.name + "\" stays where it is"};
}

template <class... Arguments>
std::optional<Tree::Found> Tree::Read(const char* condition, const Arguments&... arguments) {
  // The condition becomes part of the SQL, so it must be a text from this code; values from
  // requests go in as arguments. Only the first row counts.
  Rows row(database_,
           std::string("SELECT id, parent, name, type, creator, state FROM node WHERE ") + condition,
           arguments...);
  if (!row.Next()) return std::nullopt;
  return Found{row.Text(0), row.Text(1), row.Text(2), row.Text(3), row.Text(4), row.Number(5)};
}

std::optional<Tree::Found> Tree::Child(const std::string& parent, const std::string& name) {
  return Read("parent = ? AND name = ?", parent, name);
}

std::optional<Tree::Found> Tree::Find(Names names) {
  // Without names the result is the root itself. Its row must exist, since the first step down
  // uses its identifier.
  std::optional<Found> found = Read("id = ?", root_);
  for (const std::string& name : names) {
    found = Child(found->id, name);
    if (!found) break;
  }
  return found;
}

// Tells only whether the node is there. Rights are for the caller to check.
Tree::Found Tree::Get(const Path& path) {
  auto found = Find(BelowRoot(path));
  if (!found) throw Refused{404, "No node at " + path.ToString()};
  return *found;
}

// Makes a folder directly below the root when it is missing.
Tree::Parent Tree::GetParentOfNew(Names names) {
  // The names are those of the parent, not of the new node.
  if (names.empty()) throw Refused{403, "Only folders lie directly below the root"};
  auto parent = Find(names);
  // The folder is made before the rights on it are known, since they are looked up by its
  // identifier. If Need then refuses, the rollback takes the folder away again.
  if (!parent && names.size() == 1 && IsFolderOfObjects(names.front()))
    parent = Read("id = ?", Insert(root_, names.front(), "Folder"));
  if (!parent) throw Refused{404, "No node \"" + names.back() + "\" to lie in"};
  Standing standing = Need(kCreate, *parent);
  if (standing.depth >= kMostLevels)
    throw Refused{413, "\"" + parent->name + "\" lies too deep for anything below it"};
  return {*parent, std::move(standing)};
}

// How deep the tree below the node goes: 0 for a node without children, 2 when it has
// grandchildren but nothing below them.
int Tree::LevelsBelow(const std::string& node) {
  Rows row(database_,
           "WITH RECURSIVE below(id, level) AS (SELECT id, 0 FROM node WHERE id = ? UNION ALL "
           "SELECT node.id, level + 1 FROM node JOIN below ON node.parent = below.id) "
           "SELECT coalesce(max(level), 0) FROM below",
           node);
  row.Next();
  return static_cast<int>(row.Number(0));
}

// Checks neither rights nor place. Add has done so before; the folders made by GetParentOfNew and
// ClearAwayLater come from the repository itself.
std::string Tree::Insert(const std::string& parent, const std::string& name, const std::string& type) {
  CheckName(name);
  CheckText(type, "The type of a node", 500);
  if (Child(parent, name)) throw Refused{409, "The name \"" + name + "\" is taken"};
  std::string id = RandomId();
  Change(database_, "INSERT INTO node VALUES (?, ?, ?, ?, ?, 1, ?, ?)", id, view_.account.accountId, parent,
         name, type, Now(), view_.user);
  return id;
}

// The parent comes from GetParentOfNew, which has checked the right to create. A refused property
// undoes the node too, through the rollback.
std::string Tree::Add(const Parent& parent, const std::string& name, const Node& node) {
  CheckPlace(node.Type(), parent.name, parent.standing);
  if (parent.parent == root_ && parent.name == kTemporary) ClearDrafts(parent.id);

  std::string id = Insert(parent.id, name, node.Type());
  for (const Property& property : node.Properties()) Store(id, property);
  return id;
}

// Sets the property whether or not it exists. Rights and Touch are left to the caller, because a
// new node needs no Touch.
void Tree::Store(const std::string& node, const Property& property) {
  if (IsRepositoryField(property.name))
    throw Refused{409, "\"" + property.name + "\" belongs to the repository"};
  CheckKey(property.name);
  const std::string text = Text(property.value);
  CheckRoom(node, property.name, MeasureJson(text).memory);
  Change(
      database_,
      "INSERT INTO property VALUES (?, ?, ?) ON CONFLICT (node, name) DO UPDATE SET value = excluded.value",
      node, property.name, text);
}

// Keeps the large properties of a node within kLargestNode. The property about to be replaced is
// left out of the sum, since its old value goes.
void Tree::CheckRoom(const std::string& node, const std::string& property, std::size_t memory) {
  // Of small values an answer has room for as many as a search has fields.
  constexpr std::size_t kSmall = 100'000, kMostPerCharacter = 40;
  if (memory <= kSmall) return;
  const std::string others = " FROM property WHERE node = ? AND name <> ? AND length(value) > ?";
  // 100,000 / 40 = 2,500: a value of up to so many characters cannot take more than a small one
  // may, so it is not counted.
  constexpr std::int64_t kShort = kSmall / kMostPerCharacter;
  Rows characters(database_, "SELECT coalesce(sum(length(value)), 0)" + others, node, property, kShort);
  characters.Next();
  const auto atLeast = static_cast<std::size_t>(characters.Number(0));
  // Characters serve as a lower bound that needs no parsing. With 20,000,000 bytes new and
  // 5,000,000 characters there, the sum is above 24,000,000 and the refusal is certain. With
  // 3,000,000 characters it is not, and the values have to be read and measured.
  if (memory + atLeast <= kLargestNode) {
    Rows other(database_, "SELECT value" + others, node, property, kShort);
    while (other.Next()) memory += MeasureJson(other.Bytes(0)).memory;
  } else {
    memory += atLeast;
  }
  if (memory > kLargestNode) throw Refused{413, "The node has no room for so large a \"" + property + "\""};
}

// SetProperty compares this state with the client's. A change that left it alone would let a
// client overwrite what it has not seen.
void Tree::Touch(const std::string& node) {
  Change(database_, "UPDATE node SET state = state + 1, modified = ? WHERE id = ?", Now(), node);
}

Response Tree::Do(const Requests::AddNode& request) {
  const Names names = BelowRoot(request.path);
  if (names.empty()) throw Refused{409, "The root exists"};
  // The check above also keeps size() - 1 from wrapping around.
  const Parent parent = GetParentOfNew(names.first(names.size() - 1));
  return Response(nlohmann::json{{"id", Add(parent, names.back(), request.node)}});
}

Response Tree::Do(const Requests::AddNodes& request) {
  // One look at the parent and its rights serves all children. If one child is refused, none is
  // added.
  const Parent parent = GetParentOfNew(BelowRoot(request.path));
  for (const auto& [name, node] : request.children) Add(parent, name, node);
  return Done();
}

Response Tree::Do(const Requests::GetNode& request) {
  const Found node = Get(request.path);
  Need(kRead, node);
  // An object from the start, so that a node without streams answers {} and not null. Uploads that
  // are not completed have no version and are left out.
  nlohmann::json streams = nlohmann::json::object();
  Rows row(database_, "SELECT stream, version, created FROM content WHERE node = ? AND version IS NOT NULL",
           node.id);
  while (row.Next())
    streams[row.Text(0)] = {{"version", row.Number(1)}, {"status", {{"creationDate", row.Number(2)}}}};
  return Response(nlohmann::json{
      {"id", node.id}, {"state", node.state}, {"createdBy", node.creator}, {"content", streams}});
}

Response Tree::Do(const Requests::RenameNode& request) {
  const Found node = Get(request.path);
  NeedMovable(node);
  Need(kWrite, node);
  // Must come before the look for a taken name, which would find the node itself.
  if (request.newName == node.name) return Done();
  CheckName(request.newName);
  if (Child(node.parent, request.newName))
    throw Refused{409, "The name \"" + request.newName + "\" is taken"};
  Change(database_, "UPDATE node SET name = ? WHERE id = ?", request.newName, node.id);
  Touch(node.id);
  return Done();
}

Response Tree::Do(const Requests::MoveNode& request) {
  const Found node = Get(request.path);
  NeedMovable(node);
  // Moving takes the node away from one place and puts it in another: it needs the right to delete
  // here, and GetParentOfNew asks for the right to create there.
  const Rights rights = Need(kDelete, node).rights;
  const Names names = BelowRoot(request.path), target = BelowRoot(request.targetFolder);
  // The target is the node or lies below it when its names begin with the node's. Such a move
  // would make a ring that no path from the root reaches.
  if (target.size() >= names.size() && std::ranges::equal(names, target.first(names.size())))
    throw Refused{409, "\"" + node.name + "\" cannot lie inside itself"};
  const Parent parent = GetParentOfNew(target);
  if (parent.id == node.parent) return Done();
  CheckPlace(node.type, parent.name, parent.standing);
  if (Child(parent.id, node.name)) throw Refused{409, "The name \"" + node.name + "\" is taken"};
  // The depth matters only when the node gets deeper than it was; other moves are spared the walk
  // through all below. A node with two levels below it, moved under a parent of 18 names, would
  // reach 18 + 1 + 2 = 21 and is refused.
  if (target.size() >= names.size() &&
      static_cast<int>(target.size()) + 1 + LevelsBelow(node.id) > kMostLevels)
    throw Refused{413, "\"" + node.name + "\" would lie too deep there"};
  Change(database_, "UPDATE node SET parent = ? WHERE id = ?", parent.id, node.id);
  // Rights depend on the place, so they are looked up again after the change. If the user has any
  // that were missing before, the refusal rolls the move back; losing rights is allowed.
  if (StandingOf(node.id).rights & ~rights)
    throw Refused{403, "Moving \"" + node.name + "\" there would give rights on it"};
  Touch(node.id);
  return Done();
}

// What publications that never ended left there, some at a time: nobody waits for all that somebody put
// there.
void Tree::ClearDrafts(const std::string& folder) {
  // The identifiers are collected first, so that nothing is deleted from under the query. It looks
  // at the first 100 names only, and takes those unchanged for seven days.
  std::vector<std::string> old;
  Rows draft(
      database_,
      "SELECT id FROM (SELECT id, modified FROM node WHERE parent = ? ORDER BY name LIMIT 100) AS first "
      "WHERE modified < ?",
      folder, Now() - 7 * kDay);
  while (draft.Next()) old.push_back(draft.Text(0));
  // All drafts share this allowance. What it does not reach waits until something is next added to
  // the folder.
  std::int64_t left = 1000;
  for (const std::string& id : old)
    if (!DeleteWhole(id, left)) return;
}

// Deletes as much as is left to be deleted, what lies deepest first. Whether the node itself is gone.
bool Tree::DeleteWhole(const std::string& node, std::int64_t& left) {
  // Children with neither children nor streams go in one statement, which is much quicker than one
  // by one. On entry the allowance must not be negative: to SQLite a negative LIMIT means none.
  left -= CountChanged(database_,
                       "DELETE FROM node WHERE id IN (SELECT id FROM node AS child WHERE parent = ? "
                       "AND NOT EXISTS (SELECT 1 FROM node WHERE node.parent = child.id) "
                       "AND NOT EXISTS (SELECT 1 FROM content WHERE content.node = child.id) LIMIT ?)",
                       node, left);
  while (left > 0) {
    // The child may be left half deleted when the allowance runs out; the loop then ends too and
    // reports false. Otherwise the next turn looks for another child.
    if (const auto child = Read("parent = ? LIMIT 1", node)) {
      DeleteWhole(child->id, left);
      continue;
    }
    Rows stream(database_, "SELECT id, size FROM content WHERE node = ? LIMIT 1", node);
    if (!stream.Next()) {
      Change(database_, "DELETE FROM node WHERE id = ?", node);
      --left;
      return true;
    }
    constexpr std::int64_t kLikeANode = 100'000, kUnknown = 900'000'000;  // bytes
    const std::int64_t size = stream.Number(1);
    // Streams cost by their size: one of 5,000,000 bytes takes 1 + 50 = 51. A negative size is the
    // mark of an upload still under way, which counts as the largest, 9,001. This can bring the
    // allowance below zero, which ends the loop.
    left -= 1 + (size < 0 ? kUnknown : size) / kLikeANode;
    Change(database_, "DELETE FROM content WHERE id = ?", stream.Text(0));
  }
  return false;
}

void Tree::Delete(const Found& node) {
  // Older repositories have folders of any name.
  if (node.parent != root_ || IsFolderOfObjects(node.name)) NeedMovable(node);
  Need(kDelete, node);
  std::int64_t left = 10'000;  // about a second
  // What has been deleted so far stays deleted; only the rest is moved out of sight.
  if (!DeleteWhole(node.id, left)) ClearAwayLater(node.id);
}

// Nobody waits for the rest, nor finds it. Its name comes before those of all drafts.
void Tree::ClearAwayLater(const std::string& node) {
  const std::string folder(kTemporary);
  const auto drafts = Child(root_, folder);
  // Without a version these are no longer streams but uploads, and with the time 0 they are the
  // first that PostContent clears away.
  Change(database_, "UPDATE content SET version = NULL, created = 0 WHERE node = ?", node);
  // The time 0 makes the node old enough for ClearDrafts at once. Its identifier in the name keeps
  // it from meeting another of the same name.
  Change(database_, "UPDATE node SET parent = ?, name = ?, modified = 0 WHERE id = ?",
         drafts ? drafts->id : Insert(root_, folder, "Folder"), ' ' + node, node);
}

Response Tree::Do(const Requests::DeleteNode& request) {
  const Found node = Get(request.path);
  // The path may meanwhile lead to a node made after the client last looked. Without an identifier
  // in the request, whatever lies there is deleted.
  if (!request.id.empty() && request.id != node.id)
    throw Refused{412, "Another node lies at " + request.path.ToString()};
  Delete(node);
  return Done();
}

Response Tree::Do(const Requests::DeleteNodeById& request) {
  // A path starts at the root of this account, but an identifier could be that of a node in
  // another, hence the second condition.
  const auto node = Read("id = ? AND account = ?", request.id, view_.account.accountId);
  if (!node) throw Refused{404, "No node with the identifier " + request.id};
  Delete(*node);
  return Done();
}

Response Tree::Do(const Requests::SetProperty& request) {
  const Found node = Get(request.path);
  Need(kWrite, node);
  // A state of -1 asks for no comparison. When two clients have both read state 7, the first to
  // write makes it 8 and the second gets 412.
  if (request.state != -1 && request.state != node.state)
    throw Refused{412, "\"" + node.name + "\" has been changed in the meantime"};
  Store(node.id, request.property);
  Touch(node.id);
  return Done();
}

Response Tree::Do(const Requests::GetProperty& request) {
  const Found node = Get(request.path);
  Need(kRead, node);
  Rows row(database_, "SELECT value FROM property WHERE node = ? AND name = ?", node.id, request.name);
  if (!row.Next()) throw Refused{404, "No property \"" + request.name + "\""};
  auto value = JsonFromText(row.Text(0));
  if (!value) throw Refused{500, "The property \"" + request.name + "\" cannot be read"};
  return Response(std::move(*value));
}

Response Tree::Do(const Requests::DeleteProperty& request) {
  const Found node = Get(request.path);
  Need(kWrite, node);
  // Deleting what is not there succeeds too, but leaves the state as it is.
  if (CountChanged(database_, "DELETE FROM property WHERE node = ? AND name = ?", node.id, request.name))
    Touch(node.id);
  return Done();
}

Response Tree::Do(const Requests::PostContent& request) {
  const Found node = Get(request.path);
  Need(kWrite, node);
  CheckKey(request.stream);
  // Others' uploads that never ended go two by two, since large ones take a second.
  Change(database_,
         "DELETE FROM content WHERE id IN "
         "(SELECT id FROM content WHERE version IS NULL AND created < ? ORDER BY created LIMIT 2)",
         Now() - kDay);
  const std::string id = RandomId();
  // The row starts with neither version nor size. Upload::Add fills in the size, and
  // PostContentStatus gives the version that makes it a stream.
  Change(database_, "INSERT INTO content VALUES (?, ?, ?, NULL, ?, NULL)", id, node.id, request.stream,
         Now());
  return Response(nlohmann::json{{"address", address_ + id}});
}

// Whoever asks for the node is told of them all.
void Tree::CheckStreams(const std::string& node) {
  constexpr int kMost = 1000;
  Rows streams(database_, "SELECT count(*) FROM content WHERE node = ? AND version IS NOT NULL", node);
  streams.Next();
  // Asked before a stream is added, so 999 let one more in and 1,000 do not.
  if (streams.Number(0) >= kMost)
    throw Refused{413, "A node has at most " + std::to_string(kMost) + " streams"};
}

Response Tree::Do(const Requests::PostContentStatus& request) {
  const Found node = Get(request.path);
  Need(kWrite, node);
  const std::string id = IdentifierIn(request.text);
  // Neither NULL nor a negative mark passes size >= 0, so only an upload whose last bytes have
  // arrived can be completed.
  Rows upload(database_,
              "SELECT stream FROM content "
              "WHERE id = ? AND node = ? AND version IS NULL AND size >= 0",
              id, node.id);
  if (!upload.Next()) throw Refused{404, "No such upload"};

  const std::string stream = upload.Text(0);
  Rows last(database_, "SELECT coalesce(max(version), 0) FROM content WHERE node = ? AND stream = ?", node.id,
            stream);
  last.Next();
  // The first stream of a name gets version 1. Only then does the number of streams grow and need
  // its check; a replacement takes the place of the old one.
  const std::int64_t version = last.Number(0) + 1;
  if (version == 1) CheckStreams(node.id);
  // The old stream goes before the new one gets its version, so that a name has one stream at a
  // time. If the size then turns out wrong, the rollback brings the old one back.
  Change(database_, "DELETE FROM content WHERE node = ? AND stream = ? AND version IS NOT NULL", node.id,
         stream);
  // The client may be sending another stream to the same address at this moment.
  if (!CountChanged(database_, "UPDATE content SET version = ?, created = ? WHERE id = ? AND size = ?",
                    version, Now(), id, request.size))
    throw Refused{412, "The upload has another size"};
  Touch(node.id);
  return Done();
}

Response Tree::Do(const Requests::GetContent& request) {
  const Found node = Get(request.path);
  Need(kDownload, node);
  Rows row(database_, "SELECT id FROM content WHERE node = ? AND stream = ? AND version IS NOT NULL", node.id,
           request.stream);
  if (!row.Next()) throw Refused{404, "No stream \"" + request.stream + "\""};
  // The bytes are not sent from here: the client is redirected to an address with the key of its
  // own token.
  return Response(303, address_ + row.Text(0));
}

void Tree::CheckRole(const std::string& role) {
  // This holds even for those who may manage the node.
  if (role == RoleName(Role::Owner)) throw Refused{403, "Nobody changes the owners"};
  for (const Role known : {Role::SuperUsers, Role::ReadOnly, Role::Users})
    if (role == RoleName(known)) return;
  throw Refused{404, "No role \"" + role + "\""};
}

void Tree::CheckPrincipal(const std::string& principal) {
  // A role can itself be a member of a role, so the names of roles need no row in the table
  // member.
  for (const Role role : {Role::Owner, Role::SuperUsers, Role::ReadOnly, Role::Users})
    if (principal == RoleName(role)) return;
  Rows row(database_, "SELECT 1 FROM member WHERE account = ? AND principal = ?", view_.account.accountId,
           principal);
  if (!row.Next()) throw Refused{404, "\"" + principal + "\" does not belong to the account"};
}

void Tree::ChangeRole(const Path& path, const std::string& role, std::vector<std::string> principals,
                      RoleChange change) {
  const Found node = Get(path);
  const Standing standing = Need(kManage, node);
  CheckRole(role);
  const auto holders = standing.roles->find(role);
  // Drops those for whom nothing would change. If A and B hold the role, adding B and C leaves C,
  // and removing B and C leaves B. The holders must be sorted for the binary search.
  std::erase_if(principals, [&](const std::string& principal) {
    const bool holds =
        holders != standing.roles->end() && std::ranges::binary_search(holders->second, principal);
    return holds == (change == RoleChange::Add);
  });
  // Must come before the copy below: a request that changes nothing leaves the node with the roles
  // it inherits.
  if (principals.empty()) return;

  // All inherited roles are copied, not just the one in question, so that the others remain in
  // force once the node has its own.
  if (standing.rolesNode != node.id)  // from now on the node has roles of its own
    Change(database_, "INSERT INTO role SELECT ?, name, principal FROM role WHERE node = ?", node.id,
           standing.rolesNode);
  for (const std::string& principal : principals) {
    // Not asked when removing, so that somebody who has left the account can still be taken out of
    // a role.
    if (change == RoleChange::Add) CheckPrincipal(principal);
    Change(database_,
           change == RoleChange::Add ? "INSERT INTO role VALUES (?, ?, ?) ON CONFLICT DO NOTHING"
                                     : "DELETE FROM role WHERE node = ? AND name = ? AND principal = ?",
           node.id, role, principal);
  }
  Touch(node.id);
}

Response Tree::Do(const Requests::JsonPatchNode& request) {
  std::vector<std::string> principals;
  try {
    // The conversion from JSON throws unless the value is an array of texts.
    principals = request.property.value;
  } catch (const nlohmann::json::type_error&) {
    throw Refused{422, "The members of a role are a list of texts"};
  }
  ChangeRole(request.path, request.property.name, std::move(principals), RoleChange::Add);
  return Done();
}

Response Tree::Do(const Requests::DeletePropertyValues& request) {
  ChangeRole(request.path, request.role, request.principals, RoleChange::Remove);
  return Done();
}

Response Tree::Do(const Requests::GetUserRoles& request) {
  const Standing standing = Need(kRead, Get(request.path));
  // A copy, since the maker is added for the answer only and not to the roles in the database.
  Roles roles = *standing.roles;
  Rows reader(database_, "SELECT 1 FROM member WHERE account = ? AND principal = ? AND role = ?",
              view_.account.accountId, standing.maker, static_cast<std::int64_t>(Role::ReadOnly));
  // The maker of an object counts as an owner without having a row in role, unless the account
  // knows that user as read-only. lower_bound keeps the list sorted.
  if (!standing.maker.empty() && !reader.Next()) {
    auto& owners = roles[RoleName(Role::Owner)];
    owners.insert(std::ranges::lower_bound(owners, standing.maker), standing.maker);
  }
  return Response(nlohmann::json{{"effectiveRoles", roles}});
}

Response Tree::Do(const Requests::GetACL& request) {
  // Need is not called: the answer itself tells users which rights they have, in the first entry.
  // The access list of the node follows.
  const Standing standing = StandingOf(Get(request.path).id);
  const auto entry = [](const std::string& principal, const std::string& rights) {
    return nlohmann::json{{"principal", principal}, {"ace", rights}};
  };
  nlohmann::json entries = nlohmann::json::array({entry(view_.user, RightsText(standing.rights))});
  for (const auto& [principal, rights] : *standing.accessList) entries.push_back(entry(principal, rights));
  return Response(nlohmann::json{{"aces", entries}});
}

Response Tree::Do(const Requests::SetACL& request) {
  // Everybody's searches read it.
  constexpr std::size_t kMostEntries = 100;
  if (request.entries.size() > kMostEntries)
    throw Refused{413, "An access list has at most " + std::to_string(kMostEntries) + " entries"};
  const Found node = Get(request.path);
  Need(kManage, node);
  // The request replaces the whole list, so one without entries leaves it empty.
  Change(database_, "DELETE FROM access WHERE node = ?", node.id);
  std::int64_t position = 0;
  for (const auto& [principal, rights] : request.entries) {
    for (const std::string& text : {principal, rights}) CheckText(text, "Text in an access list", 500);
    // The position counts from 0 and records the order in which the client gave the entries.
    Change(database_, "INSERT INTO access VALUES (?, ?, ?, ?)", node.id, position++, principal, rights);
  }
  Touch(node.id);
  return Done();
}

}  // namespace Cloud::Local
