#pragma once

#include <map>
#include <memory>
#include <string>

#include "platform/cloud/identity_api.h"
#include "platform/cloud/repo_api.h"
#include "platform/cloud/search_api.h"

namespace Cloud {

// The way to one repository service, made once per operation: it sends nothing and opens nothing by itself.
// What it hands out are cheap copies that share it and work from several threads at once.
//
// A domain that begins with "/" is the folder of a repository, any other the address of a server, such as
// https://colour.example.com. Children of a fork may send requests, too, whatever was on its way meanwhile.
class Connection {
 public:
  // The token is the header "VanuCloud-Token".
  Connection(const std::string& domain, const std::map<std::string, std::string>& headers);

  RepoAPI GetRepoAPI(const std::string& repositoryId) const { return RepoAPI(backend_, repositoryId); }
  SearchAPI GetSearchAPI() const { return SearchAPI(backend_); }
  IamAPI GetIamAPI() const { return IamAPI(backend_); }
  VanuCloudUserAPI GetVanuCloudUserAPI() const { return VanuCloudUserAPI(backend_); }
  VanuCloudAccountAPI GetVanuCloudAccountAPI() const { return VanuCloudAccountAPI(backend_); }
  // For messages: the folder, or the domain without user information, query and fragment.
  std::string GetString() const;

 private:
  std::shared_ptr<Backend> backend_;
};

}  // namespace Cloud
