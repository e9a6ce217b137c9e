/*
 * Gives all deeds of one request the same prefix, so its lines agree on time, client, user and
 * bytes, and only operation, target and status differ.
 */
#include "server/log_line.h"

#include <nlohmann/json.hpp>

#include "platform/text/words.h"

namespace Server {
namespace {

// In quotation marks, as printable ASCII.
std::string Quoted(const std::string& text) {
  // Escapes line ends too; invalid UTF-8 is replaced where dump would otherwise throw.
  return nlohmann::json(text).dump(-1, ' ', true, nlohmann::json::error_handler_t::replace);
}

}  // namespace

std::string ToText(const LogLine& line) {
  const std::string who = Joined({time_get_date(), " ", line.client, " ", line.user.empty() ? "-" : line.user,
                                  " ", std::to_string(line.bytes), " "});
  std::string text;
  for (const auto& [operation, target, status] : line.deeds)
    text += Joined({who, operation, " ", Quoted(target), " ", std::to_string(status), "\n"});
  return text;
}

}  // namespace Server
