#pragma once

#include <map>
#include <string>

// With what a connection to a repository is made. The arguments go with every request.
struct TVanuCloudCredentials {
  TVanuCloudCredentials(std::string domain, std::string token);
  TVanuCloudCredentials(std::string domain, std::map<std::string, std::string> arguments);

  std::string GetToken() const;         // empty without one
  void SetToken(std::string newToken);  // drops all other arguments

  std::string CloudDomain;
  std::map<std::string, std::string> ConnectionArguments;
};
