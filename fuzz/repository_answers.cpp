/*
 * Treats the input as what a server sent back. First it is taken whole as the answer to one fixed
 * bulk request of three calls. If it is also JSON, it is converted to four types of answer, one
 * after the other. Each attempt has its own `Try`, so a refusal by one doesn't keep the next from
 * running.
 */
#include <cstdint>
#include <exception>
#include <string>

#include "platform/cloud/connection.h"
#include "platform/cloud/remote/remote_backend.h"
#include "platform/cloud/wire.h"
#include "platform/text/json_text.h"

// Whatever a server says is an answer to each call, or refused.
namespace {

template <class Read>
void Try(Read read) {
  // Only exceptions derived from std::exception count as a refusal; others leave the function.
  try {
    read();
  } catch (const std::exception&) {
  }
}

template <class Result>
void ReadAs(const nlohmann::json& answer) {
  Try([&] { Cloud::Wire::ToAnswer<Result>(answer); });
}

Cloud::Request MakeRequests() {
  const Cloud::RepoAPI repository = Cloud::Connection("https://colour.example", {}).GetRepoAPI("any");
  const Cloud::Path& path = Cloud::CalibrationRoot();
  return repository.Bulk(Cloud::BulkMode::Continue, std::map<std::string, Cloud::Request>{
                                                        {"n", repository.GetNode(path)},
                                                        {"p", repository.PostContent(path, "content")},
                                                        {"g", repository.GetContent(path, "content")}});
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  // Made once, since the requests don't depend on the input.
  static const Cloud::Request requests = MakeRequests();
  const std::string text(reinterpret_cast<const char*>(data), size);
  Try([&] { Cloud::Remote::TakeAnswers(text, "https://colour.example", *requests); });
  const auto answer = JsonFromText(text);
  if (!answer) return 0;
  ReadAs<Cloud::Hits>(*answer);
  ReadAs<Cloud::SignedInUser>(*answer);
  ReadAs<std::vector<Cloud::Account>>(*answer);
  ReadAs<std::vector<Cloud::UserInfo>>(*answer);
  return 0;
}
