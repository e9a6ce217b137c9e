#include "platform/cloud/connection.h"

#include <boost/url.hpp>

#include "platform/cloud/backend.h"
#include "platform/cloud/local/local_backend.h"

namespace Cloud {
namespace {

// For every domain at which no repository can be reached.
class Unreachable : public Backend {
 public:
  void Run(const std::string&, RepoAPIFunction& request) override {
    request.SetResponses(Answer<nlohmann::json>());
  }
  WebSocketServer::TResponse<Hits> Search(const std::string&, const Query&, const std::vector<Field>&, int,
                                          const std::string&) override {
    return Answer<Hits>();
  }
  WebSocketServer::TResponse<SignedInUser> GetSignedInUser() override { return Answer<SignedInUser>(); }
  WebSocketServer::TResponse<std::vector<Account>> GetAccounts() override {
    return Answer<std::vector<Account>>();
  }
  WebSocketServer::TResponse<std::vector<UserInfo>> GetMembers(const std::string&) override {
    return Answer<std::vector<UserInfo>>();
  }
  WebSocketServer::TResponse<std::vector<UserInfo>> GetUsers(const std::string&,
                                                             const std::vector<std::string>&) override {
    return Answer<std::vector<UserInfo>>();
  }
  UploadResult Upload(const std::string&, const std::string&) override { return {kStatus, kMessage, 0}; }
  std::pair<int, std::string> Download(const std::string&) override { return {kStatus, kMessage}; }

 private:
  static constexpr int kStatus = 503;
  static constexpr const char* kMessage = "No repository at this domain";

  template <class Result>
  static WebSocketServer::TResponse<Result> Answer() {
    return {kStatus, kMessage};
  }
};

bool IsFolder(const std::string& domain) { return domain.starts_with('/'); }

// An address is the domain of its repository, "?" and an identifier.
std::shared_ptr<Backend> BackendAt(const std::string& address) {
  const std::size_t end = address.rfind('?');
  return MakeBackend(end == std::string::npos ? std::string() : address.substr(0, end), {});
}

}  // namespace

std::shared_ptr<Backend> MakeBackend(const std::string& domain,
                                     const std::map<std::string, std::string>& headers) {
  if (!IsFolder(domain)) return std::make_shared<Unreachable>();
  const auto token = headers.find("VanuCloud-Token");
  return std::make_shared<Local::LocalBackend>(domain,
                                               token == headers.end() ? std::string() : token->second);
}

UploadResult uploadContentStreamToS3Server(const std::string& content,
                                           const nlohmann::json& uploadInformation) {
  const auto found = uploadInformation.find("address");
  const bool isGiven = found != uploadInformation.end() && found->is_string();
  const std::string address = isGiven ? found->get<std::string>() : std::string();
  return BackendAt(address)->Upload(address, content);
}

std::pair<int, std::string> downloadContentStreamFromS3Server(const std::string& address) {
  return BackendAt(address)->Download(address);
}

Connection::Connection(const std::string& domain, const std::map<std::string, std::string>& headers)
    : domain_(domain), backend_(MakeBackend(domain, headers)) {}

std::string Connection::GetString() const {
  if (IsFolder(domain_)) return domain_;
  const bool hasScheme = domain_.find("://") != std::string::npos;
  const std::string text = hasScheme ? domain_ : "//" + domain_;
  const auto address = boost::urls::parse_uri_reference(text);
  if (address.has_error()) return {};
  boost::urls::url shown(*address);
  shown.remove_userinfo().remove_query().remove_fragment();
  return std::string(shown.buffer()).substr(hasScheme ? 0 : 2);
}

}  // namespace Cloud
