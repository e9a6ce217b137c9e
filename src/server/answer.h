#pragma once

#include <string>
#include <vector>

#include "platform/cloud/local/local_backend.h"

namespace Server {

// What somebody did, for the log.
struct Deed {
  std::string operation, target;
  int status;
};

struct Answered {
  std::string text;
  std::vector<Deed> deeds;  // the call, then all changes inside of it
};

// What the repository answers to the call of a client, both as JSON; see wire.h. Throws Refused for a text
// that is no call.
Answered Answer(Cloud::Local::LocalBackend& repository, const std::string& call);

}  // namespace Server
