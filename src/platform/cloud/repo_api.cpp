/*
 * Prepares repository requests and sends them through a Backend. RepoAPI packs the arguments of a
 * call into RequestData, and Prepare joins them with the backend and the repository's identifier;
 * nothing is sent until the request itself is called. The call hands the request to Backend::Run,
 * which must store an answer in it before GetResponse reads it. A bulk is a request whose data
 * hold other requests, so answers spread over a tree.
 */
#include "platform/cloud/repo_api.h"

#include <algorithm>

#include "platform/cloud/backend.h"

namespace Cloud {

// The data are const from here on, so that sending again sends the same request.
RepoAPIFunction::RepoAPIFunction(std::shared_ptr<Backend> backend, std::string repositoryId, RequestData data)
    : backend_(std::move(backend)),
      repositoryId_(std::move(repositoryId)),
      data_(std::make_shared<const RequestData>(std::move(data))) {}

// The reference points into this request and the next sending replaces what it shows; copy the
// answer to keep it.
const Response& RepoAPIFunction::operator()() {
  // Only this request's backend and repository count. Those stored in the children of a bulk are
  // not used when the bulk is sent.
  backend_->Run(repositoryId_, *this);
  // By the other statuses callers find out what is there.
  constexpr int kFailures[] = {401, 403, 500, 503};
  const Response& answer = GetResponse();
  // Looks at the request's own answer alone. A Continue bulk with a child that got 403 answers 200
  // itself, so nothing is told here and the caller has to look at the children.
  if (std::ranges::count(kFailures, answer.status())) backend_->Tell(answer.status(), answer.message());
  return answer;
}

std::map<std::string, Request> RepoAPIFunction::GetChildFunctions() const {
  // Anything but a bulk gives an empty map, which ends the recursions over children. The map is a
  // copy, but its pointers lead to the same requests.
  const auto* bulk = std::get_if<Requests::Bulk>(&data_->what);
  return bulk ? bulk->requests : std::map<std::string, Request>{};
}

void RepoAPIFunction::SetResponse(Response response) { response_ = std::move(response); }

// For an answer that holds for the whole tree, such as a lost connection. Bulks inside bulks are
// reached by the recursion, and earlier answers are overwritten.
void RepoAPIFunction::SetResponses(const Response& response) {
  SetResponse(response);
  for (const auto& [name, child] : GetChildFunctions()) child->SetResponses(response);
}

RepoAPI::RepoAPI(const std::string& domain, const std::string& repositoryId,
                 const std::map<std::string, std::string>& headers)
    : RepoAPI(MakeBackend(domain, headers), repositoryId) {}

RepoAPI::RepoAPI(std::shared_ptr<Backend> backend, std::string repositoryId)
    : backend_(std::move(backend)), repositoryId_(std::move(repositoryId)) {}

// The request shares ownership of the backend, so it can still be sent after this RepoAPI is gone.
Request RepoAPI::Prepare(RequestData data) const {
  return std::make_shared<RepoAPIFunction>(backend_, repositoryId_, std::move(data));
}

Request RepoAPI::AddNode(const Path& path, const Node& node) const {
  return Prepare({Requests::AddNode{path, node}});
}

Request RepoAPI::AddNodes(const Path& parent,
                          const std::vector<std::pair<std::string, Node>>& children) const {
  return Prepare({Requests::AddNodes{parent, children}});
}

Request RepoAPI::GetNode(const Path& path) const { return Prepare({Requests::GetNode{path}}); }

Request RepoAPI::RenameNode(const Path& path, const std::string& newName) const {
  return Prepare({Requests::RenameNode{path, newName}});
}

Request RepoAPI::MoveNode(const Path& path, const Path& targetFolder) const {
  return Prepare({Requests::MoveNode{path, targetFolder}});
}

Request RepoAPI::DeleteNode(const Path& path, const std::string& id) const {
  return Prepare({Requests::DeleteNode{path, id}});
}

Request RepoAPI::DeleteNodeById(const std::string& id) const {
  return Prepare({Requests::DeleteNodeById{id}});
}

Request RepoAPI::SetProperty(const Path& path, const Property& property, int state) const {
  return Prepare({Requests::SetProperty{path, property, state}});
}

Request RepoAPI::GetProperty(const Path& path, const std::string& name) const {
  return Prepare({Requests::GetProperty{path, name}});
}

Request RepoAPI::DeleteProperty(const Path& path, const std::string& name) const {
  return Prepare({Requests::DeleteProperty{path, name}});
}

Request RepoAPI::PostContent(const Path& path, const std::string& stream) const {
  return Prepare({Requests::PostContent{path, stream}});
}

Request RepoAPI::PostContentStatus(const Path& path, const std::string& text, std::int64_t size) const {
  return Prepare({Requests::PostContentStatus{path, text, size}});
}

Request RepoAPI::GetContent(const Path& path, const std::string& stream) const {
  return Prepare({Requests::GetContent{path, stream}});
}

Request RepoAPI::JsonPatchNode(const Path& path, const Property& property) const {
  return Prepare({Requests::JsonPatchNode{path, property}});
}

Request RepoAPI::DeletePropertyValues(const Path& path, const std::string& role,
                                      const std::vector<std::string>& principals) const {
  return Prepare({Requests::DeletePropertyValues{path, role, principals}});
}

Request RepoAPI::GetUserRoles(const Path& path) const { return Prepare({Requests::GetUserRoles{path}}); }

Request RepoAPI::GetACL(const Path& path) const { return Prepare({Requests::GetACL{path}}); }

Request RepoAPI::SetACL(const Path& path,
                        const std::vector<std::pair<std::string, std::string>>& entries) const {
  return Prepare({Requests::SetACL{path, entries}});
}

Request RepoAPI::Bulk(BulkMode mode, const std::vector<Request>& requests) const {
  // The map sorts names as text, where "10" would come before "2". Padded, they are "000010" and
  // "000002" and keep the order of the list, for up to 1,000,000 requests.
  constexpr std::size_t kDigits = 6;
  std::map<std::string, Request> named;
  for (const Request& request : requests) {
    // Every pass adds a new name, so the size is the position in the list. A request listed twice
    // gets two names but remains one object with one answer.
    const std::string number = std::to_string(named.size());
    // The min keeps the unsigned subtraction from wrapping when a number has more than six digits.
    named.emplace(std::string(kDigits - std::min(kDigits, number.size()), '0') + number, request);
  }
  return Bulk(mode, named);
}

// Naming the vector type picks the overload above; passing the list on as it is would call this
// one again without end.
Request RepoAPI::Bulk(BulkMode mode, std::initializer_list<Request> requests) const {
  return Bulk(mode, std::vector<Request>(requests));
}

// The other overloads end here. The requests are shared, not cloned, so after sending the caller's
// own pointers hold the children's answers.
Request RepoAPI::Bulk(BulkMode mode, const std::map<std::string, Request>& requests) const {
  return Prepare({Requests::Bulk{mode, requests}});
}

std::vector<std::pair<std::string, std::string>> AccessControlListFromJson(const nlohmann::json& result) {
  std::vector<std::pair<std::string, std::string>> entries;
  // On JSON that is no object, null included, find gives end(), so the list comes out empty
  // instead of throwing.
  const auto aces = result.find("aces");
  if (aces == result.end() || !aces->is_array()) return entries;
  // A missing member becomes an empty text, but an entry that is no object, or a member that is no
  // text, throws. Rights stay joined, as in "a|b".
  for (const nlohmann::json& entry : *aces)
    entries.emplace_back(entry.value("principal", ""), entry.value("ace", ""));
  return entries;
}

}  // namespace Cloud
