#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>

#include "cloud/progress.h"
#include "platform/cloud/connection.h"
#include "platform/cloud/content.h"

// How prepared requests are sent. Only source files include this: requests are JSON.
namespace TQor::Cloud {

// 200 without a message: all succeeded. 400 without one: the progress function asked to stop, also when the
// request was carried out. Who undoes something asks the request's own response, and gives no progress
// function.
struct RequestResult {
  int status = 200;
  std::string message;  // the context, ": " and what the repository said
};

// Sends the first request and waits for it and for those that go with it, as the children of a bulk. Requests
// that are to come later are repeated for two minutes; the progress function is asked every 200 ms meanwhile.
RequestResult RunRepoFunction(const ::Cloud::Request& first, const std::string& context,
                              std::span<const ::Cloud::Request> more = {}, int percent = 100,
                              const Progress& progress = {});

// Sends the bytes of a stream. Nothing when the progress function, asked every 200 ms, wants to stop: what is
// on its way then arrives in vain, for nobody puts it in place.
std::optional<::Cloud::UploadResult> Upload(std::shared_ptr<const std::string> bytes,
                                            const nlohmann::json& uploadInformation, int percent,
                                            const Progress& progress);

}  // namespace TQor::Cloud
