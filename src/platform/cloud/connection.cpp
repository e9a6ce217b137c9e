#include "platform/cloud/connection.h"

#include <boost/url.hpp>

#include "platform/cloud/backend.h"
#include "platform/cloud/local/local_backend.h"
#include "platform/cloud/remote/remote_backend.h"
#include "platform/parallel/forks.h"

namespace Cloud {
namespace {

bool IsFolder(const std::string& domain) { return domain.starts_with('/'); }

// Without what may be secret.
std::string NameOf(const std::string& domain) {
  if (IsFolder(domain)) return domain;
  const bool hasScheme = domain.find("://") != std::string::npos;
  const std::string text = hasScheme ? domain : "//" + domain;
  const TQor::NoFork whole;  // Boost makes what it needs with the first address
  const auto address = boost::urls::parse_uri_reference(text);
  if (address.has_error()) return {};
  boost::urls::url shown(*address);
  shown.remove_userinfo().remove_query().remove_fragment();
  return std::string(shown.buffer()).substr(hasScheme ? 0 : 2);
}

// An address is the domain of its repository, "?" and an identifier.
std::shared_ptr<Backend> BackendAt(const std::string& address) {
  const std::size_t end = address.rfind('?');
  return MakeBackend(end == std::string::npos ? std::string() : address.substr(0, end), {});
}

}  // namespace

std::shared_ptr<Backend> MakeBackend(const std::string& domain,
                                     const std::map<std::string, std::string>& headers) {
  const auto header = headers.find("VanuCloud-Token");
  const std::string token = header == headers.end() ? std::string() : header->second;
  std::shared_ptr<Backend> backend;
  if (IsFolder(domain))
    backend = std::make_shared<Local::LocalBackend>(domain, std::make_shared<Local::Storage>(domain), token);
  else
    backend = std::make_shared<Remote::RemoteBackend>(domain, token);
  backend->name = NameOf(domain);
  return backend;
}

UploadResult UploadContent(const std::string& content, const nlohmann::json& uploadInformation,
                           const std::stop_token& stop) {
  const auto found = uploadInformation.find("address");
  const bool isGiven = found != uploadInformation.end() && found->is_string();
  const std::string address = isGiven ? found->get<std::string>() : std::string();
  return BackendAt(address)->Upload(address, content, stop);
}

std::pair<int, std::string> DownloadContent(const std::string& address) {
  return BackendAt(address)->Download(address);
}

Connection::Connection(const std::string& domain, const std::map<std::string, std::string>& headers)
    : backend_(MakeBackend(domain, headers)) {}

std::string Connection::GetString() const { return backend_->name; }

}  // namespace Cloud
