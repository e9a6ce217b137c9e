#pragma once

#include <cstdint>
#include <initializer_list>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/cloud/response.h"
#include "platform/cloud/values.h"

namespace Cloud {

class Backend;
struct RequestData;

using Response = TResponse<nlohmann::json>;

// A prepared request. It may be sent any number of times, by one thread at a time.
class RepoAPIFunction {
 public:
  RepoAPIFunction(std::shared_ptr<Backend> backend, std::string repositoryId, RequestData data);

  const Response& operator()();  // sends, also again; a bulk sends its children again too
  // Of the last sending, alone or inside a bulk; there must have been one.
  const Response& GetResponse() const { return response_.value(); }
  // The requests of a bulk. Those of a list are named "000000", "000001", ..., so name order is list order.
  std::map<std::string, std::shared_ptr<RepoAPIFunction>> GetChildFunctions() const;

  // For backends.
  const RequestData& Data() const { return *data_; }
  void SetResponse(Response response);
  void SetResponses(const Response& response);  // the same for everything inside a bulk

 private:
  std::shared_ptr<Backend> backend_;
  std::string repositoryId_;
  std::shared_ptr<const RequestData> data_;
  std::optional<Response> response_;
};
using Request = std::shared_ptr<RepoAPIFunction>;

enum class BulkMode : int {
  Continue = 0,     // in order, on after failures; own status 200
  Independent = 1,  // the same here; a networked backend may run them side by side
  AllOrNothing = 2  // in order; the first failure undoes the rest and is the bulk's own answer
};

// Members prepare a request and send nothing. A request, with all requests inside a bulk, is one transaction:
// everybody else sees all of it or nothing. Results are null unless told. Names compare exactly; a path
// outside CalibrationRoot() or with an empty segment answers 404.
//
// Every change of a node itself (name, parent, properties, streams, roles, access list; not its children)
// raises its state by 1, from 1.
class RepoAPI {
 public:
  RepoAPI(const std::string& domain, const std::string& repositoryId,
          const std::map<std::string, std::string>& headers);
  RepoAPI(std::shared_ptr<Backend> backend, std::string repositoryId);

  // The parent must exist, but a folder directly below CalibrationRoot() is made when first needed; nothing
  // but such folders lies there (403). Result: {"id": text}.
  Request AddNode(const Path& path, const Node& node) const;
  // All or none.
  Request AddNodes(const Path& parent, const std::vector<std::pair<std::string, Node>>& children) const;
  // {"id": text, "state": int, "createdBy": principal id,
  //  "content": {name of each stream: {"version": int from 1, "status": {"creationDate": ms since 1970}}}}
  Request GetNode(const Path& path) const;
  // Both keep identifier, children, properties and streams. Renaming to the present name is 200.
  Request RenameNode(const Path& path, const std::string& newName) const;
  // A node whose roles or access list nobody has changed takes on those of the folder. 403 when the user
  // would gain rights on the node.
  Request MoveNode(const Path& path, const Path& targetFolder) const;
  // With everything below it. 412 when an id is given and another node lies there.
  Request DeleteNode(const Path& path, const std::string& id = {}) const;
  Request DeleteNodeById(const std::string& id) const;

  // 412 unless state is -1 or the node's state at this moment.
  Request SetProperty(const Path& path, const Property& property, int state = -1) const;
  Request GetProperty(const Path& path, const std::string& name) const;  // result: the value
  // 200 when absent: clients repeat what they are not sure of.
  Request DeleteProperty(const Path& path, const std::string& name) const;

  // Storing a stream: PostContent, upload, PostContentStatus with what the upload gave. Only the last changes
  // the node: until then readers get the old version, afterwards the old address answers 404.
  Request PostContent(const Path& path, const std::string& stream) const;  // result: upload information
  Request PostContentStatus(const Path& path, const std::string& text, std::int64_t size) const;
  Request GetContent(const Path& path, const std::string& stream) const;  // 303

  // property: role name, array of principal ids. Present members may be added, absent ones removed.
  Request JsonPatchNode(const Path& path, const Property& property) const;
  Request DeletePropertyValues(const Path& path, const std::string& role,
                               const std::vector<std::string>& principals) const;
  Request GetUserRoles(const Path& path) const;  // {"effectiveRoles": {role: [principal ids, ascending]}}
  // {"aces": [{"principal": id, "ace": rights joined by "|"}]}; first come the asking user's own rights.
  Request GetACL(const Path& path) const;
  // Replaces the list of the node; without entries the one above holds again.
  Request SetACL(const Path& path, const std::vector<std::pair<std::string, std::string>>& entries) const;

  // The children run in the repository of the bulk.
  Request Bulk(BulkMode mode, const std::vector<Request>& requests) const;
  Request Bulk(BulkMode mode, std::initializer_list<Request> requests) const;
  Request Bulk(BulkMode mode, const std::map<std::string, Request>& requests) const;  // runs in name order

 private:
  Request Prepare(RequestData data) const;

  std::shared_ptr<Backend> backend_;
  std::string repositoryId_;
};

// (principal, rights) per entry of a GetACL result; empty when it has none.
std::vector<std::pair<std::string, std::string>> AccessControlListFromJson(const nlohmann::json& result);

}  // namespace Cloud
