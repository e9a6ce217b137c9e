/*
 * Turns questions and changes about repository objects and account settings into requests, sends
 * them, and maps the HTTP status of the answers to the result enums that callers see. Rights are
 * read from access lists, where the first entry decides. Bulk questions run in parallel, and their
 * answers are picked up afterwards from the request objects themselves. Role changes are gathered
 * by role before the first of them is sent. A deletion by path that misses can go on by node id,
 * once a search has shown that the node is the object meant.
 */
#include <algorithm>
#include <future>
#include <nlohmann/json.hpp>

#include "cloud/cloud_names.h"
#include "cloud/request_runner.h"
#include "cloud/tcloudapi.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"
#include "platform/text/pairs.h"

// Who may do what with an object, the settings of an account, and removing objects.

using ::Cloud::Property;
using ::Cloud::Request;
using ::Cloud::Role;
using ::Cloud::UserInfo;
using JsonHelpers::FindConstJsonRefInJson;

namespace TQor {

using Cloud::AdminRightsResult;
using Cloud::ChangeAccessRightsResult;
using Cloud::DeleteResult;
using Cloud::EditRightsResult;
using ConditionResult = Cloud::SetPantoneMeasurementConditionResult;
using FlagResult = Cloud::SetHpColorResourcesFlagResult;
using Users = std::map<UserInfo, Role>;

namespace {

constexpr int kDone = 200, kNotAuthorized = 401, kForbidden = 403, kNotFound = 404, kNotTheOne = 412,
              kUnavailable = 503;
constexpr const char *kHpResources = "hpColorResource", *kPantoneCondition = "pantoneMeasurementCondition";
// The order matters to GetListOfUsersForColorObject, where a later role overwrites an earlier one:
// a user who is both Owner and ReadOnly is listed as ReadOnly.
constexpr Role kRoles[] = {Role::Owner, Role::SuperUsers, Role::ReadOnly, Role::Users};

::Cloud::Response Send(const Request& request) { return (*request)(); }

::Cloud::Path PathOf(const TCloudAPI::Key& key) { return Cloud::ColorObjectPath(key.name, key.type); }

// The rights of the user who asks come first. Nothing when they are not told.
std::optional<bool> HasRight(const ::Cloud::Response& response, const char* right) {
  // A status other than 200 is treated like an empty list, so callers cannot tell a failed request
  // from a list without entries unless they check the status first.
  const auto entries = response.status() == kDone ? ::Cloud::AccessControlListFromJson(response.result())
                                                  : std::vector<std::pair<std::string, std::string>>();
  if (entries.empty()) return std::nullopt;
  // The rights of an entry stand in one string, so finding the name of the right anywhere in it is
  // enough.
  return entries[0].second.find(right) != std::string::npos;
}

// The failures are told apart before HasRight, which would answer nothing to all of them.
// Undetermined is thus left for a 200 answer whose access list has no entry.
EditRightsResult EditRightsOf(const ::Cloud::Response& response) {
  using enum EditRightsResult;
  if (response.status() == kNotFound) return NotFound;
  if (response.status() == kNotAuthorized) return NotAuthorized;
  if (response.status() != kDone) return RequestFailed;
  const auto mayWrite = HasRight(response, "allow-write");
  return !mayWrite ? Undetermined : *mayWrite ? CanEdit : CannotEdit;
}

DeleteResult DeleteResultOf(int status) {
  using enum DeleteResult;
  constexpr std::pair<int, DeleteResult> kResults[] = {
      {kDone, Success},        {kNotAuthorized, NotAuthorized},
      {kForbidden, Forbidden}, {kNotTheOne, PreconditionFailed},
      {kNotFound, NotFound},   {kUnavailable, ServiceUnavailable}};
  // A status that the table lacks, such as 500, becomes Error.
  return SecondOf(kResults, status, Error);
}

}  // namespace

// ---- users of an object ----

std::pair<ListOfCloudUsersResult, Users> TCloudAPI::GetListOfUsersForColorObject(const Key& key) const {
  using enum ListOfCloudUsersResult;
  const auto answer = Send(connection_->GetRepoAPI(key.accountInfo.repositoryId).GetUserRoles(PathOf(key)));
  if (answer.status() != kDone) return {answer.status() == kNotFound ? NotFound : RequestFailed, {}};
  // Who has several roles counts by the last one.
  std::map<std::string, Role> roles;
  // Someone with two roles is in this list twice, while the map of roles holds one entry for them.
  std::vector<std::string> ids;
  for (const Role role : kRoles)
    for (std::string& id : JsonGetOptionalStringArray(
             FindConstJsonRefInJson(answer.result(), "effectiveRoles"), ::Cloud::RoleName(role), {})) {
      // The id is copied into the map before the next line moves it away.
      roles[id] = role;
      ids.push_back(std::move(id));
    }
  // The result is built from the users that this service returns, so an id without a user record
  // does not appear in it.
  const auto known = connection_->GetIamAPI().GetUserInfoForIds(key.accountInfo.accountId, ids);
  if (known.status() != kDone) return {RequestFailed, {}};
  Users users;
  for (const UserInfo& user : known.result()) users.emplace(user, roles[user.id]);
  return {Success, std::move(users)};
}

AdminRightsResult TCloudAPI::HaveAdminRights(const Key& key) const {
  using enum AdminRightsResult;
  // A failed request gives Undetermined here, not NoAdminRights, since HasRight has nothing to
  // tell then.
  const auto mayManage = HasRight(
      Send(connection_->GetRepoAPI(key.accountInfo.repositoryId).GetACL(PathOf(key))), "allow-manage-write");
  return !mayManage ? Undetermined : *mayManage ? HasAdminRights : NoAdminRights;
}

// Asks for the access lists in bulks of at most 100 for one repository. With 250 keys of the same
// repository, the loop sends two bulks of 100 and the remaining 50 follow after it.
std::map<TCloudAPI::Key, EditRightsResult> TCloudAPI::HaveEditRightsForColorObjects(
    const std::vector<Key>& keys) const {
  constexpr std::size_t kMostInBulk = 100;
  std::vector<std::future<Cloud::RequestResult>> bulks;
  const auto send = [&](const std::string& repositoryId, std::vector<Request>& waiting) {
    const auto repository = connection_->GetRepoAPI(repositoryId);
    // The exchange leaves the waiting list empty for the next bulk and gives the task requests of
    // its own, since the loop goes on filling that list while the task runs.
    bulks.push_back(std::async(std::launch::async, [repository, requests = std::exchange(waiting, {})] {
      return Cloud::RunRepoFunction(repository.Bulk(::Cloud::BulkMode::Independent, requests), {}, requests);
    }));
  };
  std::map<Key, Request> questions;
  std::map<std::string, std::vector<Request>> byRepository;
  for (const Key& key : keys) {
    const std::string& id = key.accountInfo.repositoryId;
    auto& waiting = byRepository[id];
    // The request is kept twice, in the bulk to be sent and under its key to be read later. For a
    // key given twice both requests are sent, and the later one is read.
    waiting.push_back(questions[key] = connection_->GetRepoAPI(id).GetACL(PathOf(key)));
    if (waiting.size() == kMostInBulk) send(id, waiting);
  }
  for (auto& [id, waiting] : byRepository)
    if (!waiting.empty()) send(id, waiting);
  // The responses below may be read only after every task has ended. An exception thrown in a task
  // comes out of get() here.
  for (auto& bulk : bulks) bulk.get();

  std::map<Key, EditRightsResult> results;
  for (const auto& [key, request] : questions) results[key] = EditRightsOf(request->GetResponse());
  return results;
}

// Sorts the changes into one list of ids for each role. A user who goes from ReadOnly to Users is
// removed from the first and added to the second; one who had None is only added.
ChangeAccessRightsResult TCloudAPI::SetAccessRights(const Key& key, const RoleChanges& changes) const {
  using enum ChangeAccessRightsResult;
  std::map<Role, std::vector<std::string>> added, removed;
  for (const auto& [user, roles] : changes) {
    const auto& [before, after] = roles;
    if (before == after) continue;
    // This returns before any request exists, so a single change of owner among many leaves the
    // whole set unapplied. An owner who stays owner was skipped above.
    if (before == Role::Owner || after == Role::Owner) return OwnerRoleChangeRefused;
    if (before != Role::None) removed[before].push_back(user.id);
    if (after != Role::None) added[after].push_back(user.id);
  }
  const auto repository = connection_->GetRepoAPI(key.accountInfo.repositoryId);
  // Additions come first, so that a user who changes role gets the new one before the old one
  // goes.
  std::vector<Request> requests;
  for (const auto& [role, ids] : added)
    requests.push_back(repository.JsonPatchNode(
        PathOf(key), {::Cloud::RoleName(role), ids, ::Cloud::PropertyType::Members}));
  for (const auto& [role, ids] : removed)
    requests.push_back(repository.DeletePropertyValues(PathOf(key), ::Cloud::RoleName(role), ids));
  const auto isDone = [](const Request& request) { return Send(request).status() == kDone; };
  // Each request is sent when its turn comes, and the first failure ends the sending. Those before
  // it stay in effect, those after it are not sent. Without requests the result is Success.
  return std::ranges::all_of(requests, isDone) ? Success : Failed;
}

// ---- settings of an account, which its root node holds ----

std::pair<bool, FlagResult> TCloudAPI::GetHpColorResourceFlag(const Account& account) const {
  using enum FlagResult;
  if (account.IsIncomplete()) return {false, Failed};
  const auto repository = connection_->GetRepoAPI(account.repositoryId);
  // That the property exists is what counts as the flag; its value is not looked at.
  const int status = Send(repository.GetProperty(::Cloud::CalibrationRoot(), kHpResources)).status();
  return {status == kDone, status == kDone ? Success : status == kNotFound ? NotFound : Failed};
}

FlagResult TCloudAPI::SetHpColorResourceFlag(const Account& account) const {
  if (account.IsIncomplete()) return FlagResult::Failed;
  const auto repository = connection_->GetRepoAPI(account.repositoryId);
  const auto answer = Send(repository.SetProperty(::Cloud::CalibrationRoot(), {kHpResources, true}));
  return answer.status() == kDone ? FlagResult::Success : FlagResult::Failed;
}

MeasurementCondition TCloudAPI::GetPantoneMeasurementCondition(const Account& account) const {
  using enum MeasurementCondition;
  if (account.IsIncomplete()) return None;
  const auto repository = connection_->GetRepoAPI(account.repositoryId);
  const auto found = Send(repository.GetProperty(::Cloud::CalibrationRoot(), kPantoneCondition));
  // An account without the property counts as M2, and so does an empty value below, whereas None
  // tells that the condition could not be read.
  if (found.status() == kNotFound) return M2;
  if (found.status() != kDone) return None;
  // In this JSON library empty() holds for null and for arrays and objects without elements, not
  // for strings, which are looked up by name below.
  if (found.result().empty()) return M2;
  return found.result().is_string() ? MeasurementConditionFromName(found.result().get<std::string>()) : None;
}

ConditionResult TCloudAPI::SetPantoneMeasurementCondition(const Account& account,
                                                          MeasurementCondition condition) const {
  using enum ConditionResult;
  constexpr std::pair<int, ConditionResult> kResults[] = {
      {kDone, Success}, {kNotAuthorized, NotAuthorized}, {kForbidden, Forbidden}, {kNotFound, NotFound}};
  // The test relies on the numeric order of the enumerators, and whatever lies outside M0 to M3 is
  // refused without a request.
  if (account.IsIncomplete() || condition < MeasurementCondition::M0 || condition > MeasurementCondition::M3)
    return Failed;
  const auto repository = connection_->GetRepoAPI(account.repositoryId);
  const Property property{kPantoneCondition, MeasurementConditionToName(condition)};
  return SecondOf(kResults, Send(repository.SetProperty(::Cloud::CalibrationRoot(), property)).status(),
                  Failed);
}

// ---- removing ----

DeleteResult TCloudAPI::DeleteColorObject(const Key& key, const std::string& nodeId) const {
  if (key.accountInfo.IsIncomplete()) return DeleteResult::NotFound;
  const auto repository = connection_->GetRepoAPI(key.accountInfo.repositoryId);
  const int status = Send(repository.DeleteNode(PathOf(key), nodeId)).status();
  // A path may lead to no node, or to one with another id than the one given. Without a node id
  // there is nothing to go on with, and the first status stands.
  const bool isElsewhere = !nodeId.empty() && (status == kNotFound || status == kNotTheOne);
  return isElsewhere && IsListedAs(key, nodeId) ? DeleteNodeById(key.accountInfo.repositoryId, nodeId)
                                                : DeleteResultOf(status);
}

// Lists have it by that name, though its node lies there in other letter case, as no client of ours leaves
// it.
bool TCloudAPI::IsListedAs(const Key& key, const std::string& nodeId) const {
  // The answer is null when a search failed, and then the object is not confirmed and nothing more
  // is deleted.
  const auto present = FindNodes({{nodeId, key}});
  if (!present || !present->contains(nodeId)) return false;
  const Cloud::TColorObjectInfo& listed = present->at(nodeId);
  // FindNodes may file a successor under the id that was asked for, so the id inside the entry has
  // to match as well, or a newer object would be deleted in place of the old one.
  return listed.nodeId == nodeId && listed.type == key.type && EqualsCi(listed.name, key.name);
}

// Looks at neither name nor type, which is why DeleteColorObject calls it only after IsListedAs
// has confirmed both.
DeleteResult TCloudAPI::DeleteNodeById(const std::string& repositoryId, const std::string& nodeId) const {
  return DeleteResultOf(Send(connection_->GetRepoAPI(repositoryId).DeleteNodeById(nodeId)).status());
}

}  // namespace TQor
