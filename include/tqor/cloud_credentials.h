#pragma once

#include <memory>
#include <string>

#include "tqor/export.h"

struct TVanuCloudCredentials;

namespace TQor {

// Those that the library keeps on disk, or those that the host has handed over.
enum class VanuCloudCredentialsType : int { Stored = 0, Session = 1 };

}  // namespace TQor

// With what a repository of shared colours is asked: its domain, and the token of the signed-in user. Copies
// share both, and a change through one is seen through all; whoever changes them keeps other threads away.
//
// The domain is the path of a folder on this machine, or the address of a server:
// "https://colour.example.com", its host alone, or "http://localhost:8080" on this machine. A server's
// certificate has to be one that the system trusts; SSL_CERT_FILE names a file with further ones, such as a
// company's. Proxies are those that https_proxy and no_proxy name.
class TQOR_EXPORT TQorVanuCloudCredentials {
 public:
  TQorVanuCloudCredentials(const std::string& domain, const std::string& token);
  // Handles are shared, never emptied: there is no move.
  TQorVanuCloudCredentials(const TQorVanuCloudCredentials&) = default;
  TQorVanuCloudCredentials& operator=(const TQorVanuCloudCredentials&) = default;

  bool HasToken() const;
  void SetToken(const std::string& token) const;
  const std::string& GetCloudDomain() const;
  void SetCloudDomain(const std::string& domain) const;

  // For the engine itself: a copy of domain and token.
  std::shared_ptr<TVanuCloudCredentials> Get() const;

 private:
  std::shared_ptr<TVanuCloudCredentials> credentials_;
};
