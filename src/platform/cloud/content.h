#pragma once

#include <cstdint>
#include <nlohmann/json_fwd.hpp>
#include <stop_token>
#include <string>
#include <utility>

// Whole streams in memory. Neither function sends a token: whoever has the address may use it, until the
// token ends that asked for it. Only addresses that a repository of this library gave are followed; any other
// answers 503.
namespace Cloud {

struct UploadResult {
  int status;
  std::string text;  // goes to PostContentStatus with the size; on failure the error text
  std::int64_t size;
};
// Who no longer wants it on its way through a network stops it; what has arrived by then is of no use.
UploadResult UploadContent(const std::string& content, const nlohmann::json& uploadInformation,
                           const std::stop_token& stop = {});

// 200 and the bytes, or another status and the error text.
std::pair<int, std::string> DownloadContent(const std::string& address);

}  // namespace Cloud
