#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "server/answer.h"

namespace Server {

struct LogLine {
  std::string client;       // its network address
  std::string user;         // empty: not signed in, which streams don't need
  std::vector<Deed> deeds;  // a call, and the changes inside of it
  std::size_t bytes = 0;    // of the request, or of a stream
};

// A line for each deed: time, client, user, bytes, operation, target, status, which is 0 when the client was
// lost. Nothing that clients write can look like another line.
std::string ToText(const LogLine& line);

}  // namespace Server
