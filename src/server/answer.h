#pragma once

#include <string>
#include <vector>

#include "platform/cloud/local/local_backend.h"

namespace Server {

// What somebody did, for the log.
struct Deed {
  std::string operation, target;
  int status;

  // What is wrong with the storage, as a full disk, is told beside the target.
  void End(int with, const std::string& message);
};

struct Answered {
  std::string text;
  std::vector<Deed> deeds;  // the call, then all changes inside of it
};

// A call of a client, as JSON; see wire.h. Both functions throw Refused for what is no call.
class Call {
 public:
  explicit Call(std::string text);
  // The repository that it changes; empty when it only reads.
  const std::string& Changes() const { return changes_; }
  // As JSON, too.
  Answered Answer(Cloud::Local::LocalBackend& repository) const;

 private:
  Answered Run(Cloud::Local::LocalBackend& repository) const;

  nlohmann::json document_;
  Cloud::Request request_;  // null for other calls than "Run"
  std::string repository_, once_, changes_;
};

}  // namespace Server
