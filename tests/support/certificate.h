#pragma once

#include <chrono>
#include <string>

#include "platform/files/files.h"

// A certificate that has signed itself, and its key, as PEM files in a folder that goes with them.
class Certificate {
 public:
  struct Content {
    std::string names = "DNS:localhost, IP:127.0.0.1";
    std::chrono::hours begin{-1}, end{24};  // from now
  };

  explicit Certificate(const Content& content);
  Certificate() : Certificate(Content()) {}

  std::string File() const { return (folder_.Path() / "certificate.pem").string(); }
  std::string Key() const { return (folder_.Path() / "key.pem").string(); }

 private:
  const TemporaryFolder folder_;
};
