#pragma once

#include <functional>
#include <memory>
#include <string>

#include "platform/cloud/backend.h"
#include "platform/cloud/local/storage.h"
#include "platform/cloud/testing.h"

namespace Cloud::Local {

// A repository whose storage any number of processes share. Carries requests out on the calling thread.
class LocalBackend : public Backend {
 public:
  // Addresses of streams begin with the domain. Each call has the allowance, if there is one.
  LocalBackend(std::string domain, std::shared_ptr<Storage> storage, std::string token,
               Allowance* allowance = nullptr)
      : domain_(std::move(domain)),
        token_(std::move(token)),
        storage_(std::move(storage)),
        allowance_(allowance) {}

  void Run(const std::string& repositoryId, RepoAPIFunction& request) override {
    RunOnce({}, repositoryId, request);
  }
  // For clients whose answers may get lost: a request that the same user has sent within a day under this
  // text gets its first answers again. Without a text it is run in any case.
  void RunOnce(const std::string& once, const std::string& repositoryId, RepoAPIFunction& request);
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
  // One exchange with the repository: the work in one transaction, between two looks of a test's script.
  std::optional<Refused> Perform(Testing::Exchange exchange, Storage::Purpose purpose,
                                 const std::function<void(Database&)>& work);
  template <class Result, class Work>
  TResponse<Result> Read(const std::string& operation, const std::string& target, Work&& work);

  std::string domain_, token_;
  std::shared_ptr<Storage> storage_;
  Allowance* allowance_;
};

}  // namespace Cloud::Local
