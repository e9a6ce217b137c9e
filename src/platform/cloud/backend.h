#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "platform/cloud/content.h"
#include "platform/cloud/repo_api.h"
#include "platform/cloud/search_api.h"
#include "platform/cloud/testing.h"

namespace Cloud {

// One struct per member of RepoAPI, with its arguments.
namespace Requests {

struct AddNode {
  static constexpr const char* kName = "AddNode";
  Path path;
  Node node;
};
struct AddNodes {
  static constexpr const char* kName = "AddNodes";
  Path path;  // of the parent
  std::vector<std::pair<std::string, Node>> children;
};
struct GetNode {
  static constexpr const char* kName = "GetNode";
  Path path;
};
struct RenameNode {
  static constexpr const char* kName = "RenameNode";
  Path path;
  std::string newName;
};
struct MoveNode {
  static constexpr const char* kName = "MoveNode";
  Path path, targetFolder;
};
struct DeleteNode {
  static constexpr const char* kName = "DeleteNode";
  Path path;
  std::string id;
};
struct DeleteNodeById {
  static constexpr const char* kName = "DeleteNodeById";
  std::string id;
};
struct SetProperty {
  static constexpr const char* kName = "SetProperty";
  Path path;
  Property property;
  int state;
};
struct GetProperty {
  static constexpr const char* kName = "GetProperty";
  Path path;
  std::string name;
};
struct DeleteProperty {
  static constexpr const char* kName = "DeleteProperty";
  Path path;
  std::string name;
};
struct PostContent {
  static constexpr const char* kName = "PostContent";
  Path path;
  std::string stream;
};
struct PostContentStatus {
  static constexpr const char* kName = "PostContentStatus";
  Path path;
  std::string text;
  std::int64_t size;
};
struct GetContent {
  static constexpr const char* kName = "GetContent";
  Path path;
  std::string stream;
};
struct JsonPatchNode {
  static constexpr const char* kName = "JsonPatchNode";
  Path path;
  Property property;
};
struct DeletePropertyValues {
  static constexpr const char* kName = "DeletePropertyValues";
  Path path;
  std::string role;
  std::vector<std::string> principals;
};
struct GetUserRoles {
  static constexpr const char* kName = "GetUserRoles";
  Path path;
};
struct GetACL {
  static constexpr const char* kName = "GetACL";
  Path path;
};
struct SetACL {
  static constexpr const char* kName = "SetACL";
  Path path;
  std::vector<std::pair<std::string, std::string>> entries;
};
struct Bulk {
  static constexpr const char* kName = "Bulk";
  BulkMode mode;
  std::map<std::string, Request> requests;
};

}  // namespace Requests

struct RequestData {
  std::variant<Requests::AddNode, Requests::AddNodes, Requests::GetNode, Requests::RenameNode,
               Requests::MoveNode, Requests::DeleteNode, Requests::DeleteNodeById, Requests::SetProperty,
               Requests::GetProperty, Requests::DeleteProperty, Requests::PostContent,
               Requests::PostContentStatus, Requests::GetContent, Requests::JsonPatchNode,
               Requests::DeletePropertyValues, Requests::GetUserRoles, Requests::GetACL, Requests::SetACL,
               Requests::Bulk>
      what;
};

struct Query::Term {
  enum class Kind { Equal, Unequal, All, Any };
  Kind kind;
  Field field{PropertyType::Plain, {}};              // of Equal and Unequal
  nlohmann::json value = nullptr;                    // of Equal and Unequal
  std::vector<std::shared_ptr<const Term>> parts{};  // of All and Any; none is of the same kind
};

struct Account : UbaInfo {
  bool member = false;  // the signed-in user belongs to it
  bool standardColorData = false;
  bool canPublish = false;
};

struct SignedInUser {
  UserInfo user;
  std::vector<std::string> groups;
};

bool OnlyReads(const RepoAPIFunction& request);
bool OnlyRemoves(const RepoAPIFunction& request);
// How a test's script sees the request.
Testing::Exchange Describe(const RepoAPIFunction& request);

// What a repository service does, for the user whose token it was made with. Failures are statuses.
class Backend {
 public:
  virtual ~Backend() = default;

  // Answers the request and all its children.
  virtual void Run(const std::string& repositoryId, RepoAPIFunction& request) = 0;
  virtual TResponse<Hits> Search(const std::string& accountId, const Query& query,
                                 const std::vector<Field>& fields, int limit, const std::string& after) = 0;
  virtual TResponse<SignedInUser> GetSignedInUser() = 0;
  // All that the user may read, by name.
  virtual TResponse<std::vector<Account>> GetAccounts() = 0;
  // The groups too.
  virtual TResponse<std::vector<UserInfo>> GetMembers(const std::string& accountId) = 0;
  // Those known; members and groups of any account.
  virtual TResponse<std::vector<UserInfo>> GetUsers(const std::string& accountId,
                                                    const std::vector<std::string>& ids) = 0;
  virtual UploadResult Upload(const std::string& address, const std::string& content,
                              const std::stop_token& stop) = 0;
  virtual std::pair<int, std::string> Download(const std::string& address) = 0;

  // The error list learns why the repository has refused this.
  template <class Result>
  TResponse<Result> Told(TResponse<Result> answer) const {
    if (answer.status() != 200) Tell(answer.status(), answer.message());
    return answer;
  }
  void Tell(int status, const std::string& reason) const;

  std::string name;  // for messages: see Connection::GetString
};

// Chooses by the domain. Never empty.
std::shared_ptr<Backend> MakeBackend(const std::string& domain,
                                     const std::map<std::string, std::string>& headers);

}  // namespace Cloud
