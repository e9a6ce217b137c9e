#pragma once

#include <nlohmann/json_fwd.hpp>
#include <string>
#include <vector>

#include "platform/cloud/backend.h"

namespace Cloud::Remote {

// A repository behind a server, which checks the token and all rights.
class RemoteBackend : public Backend {
 public:
  RemoteBackend(std::string domain, std::string token)
      : domain_(std::move(domain)), token_(std::move(token)) {}

  void Run(const std::string& repositoryId, RepoAPIFunction& request) override;
  TResponse<Hits> Search(const std::string& accountId, const Query& query, const std::vector<Field>& fields,
                         int limit, const std::string& after) override;
  TResponse<SignedInUser> GetSignedInUser() override;
  TResponse<std::vector<Account>> GetAccounts() override;
  TResponse<std::vector<UserInfo>> GetMembers(const std::string& accountId) override;
  TResponse<std::vector<UserInfo>> GetUsers(const std::string& accountId,
                                            const std::vector<std::string>& ids) override;
  UploadResult Upload(const std::string& address, const std::string& content,
                      const std::stop_token& stop) override;
  std::pair<int, std::string> Download(const std::string& address) override;

 private:
  template <class Result>
  TResponse<Result> Ask(const Testing::Exchange& exchange, const nlohmann::json& call) const;

  std::string domain_, token_;
};

// What the server at a domain answers to a request and all inside of it. Throws a std::exception for what no
// repository would say.
void TakeAnswers(std::string text, const std::string& domain, RepoAPIFunction& request);

}  // namespace Cloud::Remote
