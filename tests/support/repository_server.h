#pragma once

#include <memory>
#include <string>

#include "support/certificate.h"
#include "support/process.h"

extern const char* const kRepositoryProgram;

// A server of a repository, in a process of its own, for this machine alone. Its log lies in a folder.
class RepositoryServer {
 public:
  // The library trusts its certificate unless another one is given.
  RepositoryServer(std::string store, const std::string& folder, const Certificate* certificate = nullptr);

  const std::string& Domain() const { return domain_; }
  // Killed, whatever it does, and started again at the same address.
  void Restart();

 private:
  void Start(const std::string& address);

  const Certificate& certificate_;
  const std::string store_, log_;
  std::string domain_;
  std::unique_ptr<Process> process_;
};
