#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>

#include "platform/files/paths.h"
#include "tqor/cloud_credentials.h"

class FileLock;
class TLibrary;

// With what a connection to a repository is made. The arguments go with every request.
struct TVanuCloudCredentials {
  TVanuCloudCredentials(std::string domain, std::string token);
  TVanuCloudCredentials(std::string domain, std::map<std::string, std::string> arguments);

  std::string GetToken() const;         // empty without one
  void SetToken(std::string newToken);  // drops all other arguments

  std::string CloudDomain;
  std::map<std::string, std::string> ConnectionArguments;
};

// An empty text stands for none.
struct TStoredCloudCredentials {
  std::string domain, token;
  bool enabled = false;
};

// The credentials that a library keeps on disk, enciphered with the keys of this installation.
class TStoredCloudCredentialsManager {
 public:
  explicit TStoredCloudCredentialsManager(std::shared_ptr<TLibrary> library) : library_(std::move(library)) {}

  fs::path GetStoreFilePath() const;
  // Empty ones while none are stored; nothing when the file cannot be read, as under other keys.
  std::optional<TStoredCloudCredentials> Read() const;
  // Without the token while they are disabled.
  TVanuCloudCredentials GetStoredCredentials() const;

  // The library takes over what these store at once, unless it has the credentials of a session. False when
  // nothing is stored: a value with a line feed never is.
  bool SetStoredCredentials(const std::string& domain, const std::string& token) const;
  // A file that cannot be read stays as it is, and the answer is false.
  bool SetEnabled(bool enabled) const;
  bool GetStoredCredentialsEnabled() const;

 private:
  // Whoever changes the store holds this; empty when there can be none.
  std::shared_ptr<FileLock> Lock() const;
  bool Write(const TStoredCloudCredentials& stored) const;

  std::shared_ptr<TLibrary> library_;
};

// Those of that kind, without one those that the library uses now. Stored ones are read again: the library
// may have read them before another program changed them. Empty for a session that there is not.
TVanuCloudCredentials GetCredentialsOfKind(const std::shared_ptr<TLibrary>& library,
                                           std::optional<TQor::VanuCloudCredentialsType> kind);
