#include "cloud/credentials.h"

#include <utility>

#include "tqor/cloud_credentials.h"

namespace {

constexpr const char* kToken = "VanuCloud-Token";

}  // namespace

TVanuCloudCredentials::TVanuCloudCredentials(std::string domain, std::string token)
    : CloudDomain(std::move(domain)), ConnectionArguments{{kToken, std::move(token)}} {}

TVanuCloudCredentials::TVanuCloudCredentials(std::string domain, std::map<std::string, std::string> arguments)
    : CloudDomain(std::move(domain)), ConnectionArguments(std::move(arguments)) {}

std::string TVanuCloudCredentials::GetToken() const {
  const auto token = ConnectionArguments.find(kToken);
  return token == ConnectionArguments.end() ? std::string() : token->second;
}

void TVanuCloudCredentials::SetToken(std::string newToken) {
  ConnectionArguments = {{kToken, std::move(newToken)}};
}

TQorVanuCloudCredentials::TQorVanuCloudCredentials(const std::string& domain, const std::string& token)
    : credentials_(std::make_shared<TVanuCloudCredentials>(domain, token)) {}

bool TQorVanuCloudCredentials::HasToken() const { return !credentials_->GetToken().empty(); }

void TQorVanuCloudCredentials::SetToken(const std::string& token) const { credentials_->SetToken(token); }

const std::string& TQorVanuCloudCredentials::GetCloudDomain() const { return credentials_->CloudDomain; }

void TQorVanuCloudCredentials::SetCloudDomain(const std::string& domain) const {
  credentials_->CloudDomain = domain;
}

std::shared_ptr<TVanuCloudCredentials> TQorVanuCloudCredentials::Get() const {
  return std::make_shared<TVanuCloudCredentials>(credentials_->CloudDomain, credentials_->GetToken());
}
