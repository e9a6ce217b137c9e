#include "server/answer.h"

#include "platform/cloud/wire.h"
#include "platform/text/json_text.h"

using nlohmann::json;

namespace Server {
namespace {

json Run(Cloud::Local::LocalBackend& repository, const json& call) {
  const auto request = Cloud::Wire::ToRequest(call.at("request"));
  repository.RunOnce(call.at("once").get<std::string>(), call.at("repositoryId").get<std::string>(),
                     *request);
  return Cloud::Wire::FromAnswers(*request);
}

json Search(Cloud::Local::LocalBackend& repository, const json& call) {
  return Cloud::Wire::FromAnswer(
      repository.Search(call.at("accountId").get<std::string>(), call.at("query").get<Cloud::Query>(),
                        call.at("fields").get<std::vector<Cloud::Field>>(), call.at("limit").get<int>(),
                        call.at("after").get<std::string>()));
}

json Carry(Cloud::Local::LocalBackend& repository, const std::string& name, const json& call) {
  using Cloud::Wire::FromAnswer;
  if (name == "Run") return Run(repository, call);
  if (name == "Search") return Search(repository, call);
  if (name == "GetSignedInUser") return FromAnswer(repository.GetSignedInUser());
  if (name == "GetAccounts") return FromAnswer(repository.GetAccounts());
  const auto account = call.at("accountId").get<std::string>();
  if (name == "GetMembers") return FromAnswer(repository.GetMembers(account));
  if (name == "GetUsers")
    return FromAnswer(repository.GetUsers(account, call.at("ids").get<std::vector<std::string>>()));
  throw std::invalid_argument("No such call: " + name);
}

}  // namespace

std::string Answer(Cloud::Local::LocalBackend& repository, const std::string& call) try {
  const auto [name, arguments] = Cloud::Wire::OnlyMember(JsonFromText(call).value());
  return Carry(repository, name, arguments).dump();
} catch (const std::exception& failure) {
  throw Cloud::Local::Refused{422, std::string("Not a call: ") + failure.what()};
}

}  // namespace Server
