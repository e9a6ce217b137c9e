#include "platform/text/json_helpers.h"

#include <nlohmann/json.hpp>

const nlohmann::json& JsonHelpers::FindConstJsonRefInJson(const nlohmann::json& object,
                                                          const std::string& key) {
  static const auto& missing = *new nlohmann::json;
  const auto member = object.find(key);
  return member == object.end() ? missing : *member;
}
