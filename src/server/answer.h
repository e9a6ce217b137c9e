#pragma once

#include <string>

#include "platform/cloud/local/local_backend.h"

namespace Server {

// What the repository answers to the call of a client, both as JSON; see wire.h. Throws Refused for a text
// that is no call.
std::string Answer(Cloud::Local::LocalBackend& repository, const std::string& call);

}  // namespace Server
