#include "server/answer.h"

#include "platform/cloud/wire.h"
#include "platform/text/json_text.h"

using nlohmann::json;

namespace Server {
namespace {

Deed ToDeed(const Cloud::RepoAPIFunction& request) {
  auto [operation, target, child, done] = Cloud::Describe(request);
  return {std::move(operation), std::move(target), request.GetResponse().get().status()};
}

void AddChanges(const Cloud::RepoAPIFunction& request, std::vector<Deed>& deeds) {
  for (const auto& [name, child] : request.GetChildFunctions()) {
    if (child->GetChildFunctions().empty() && !Cloud::OnlyReads(*child)) deeds.push_back(ToDeed(*child));
    AddChanges(*child, deeds);
  }
}

Answered Run(Cloud::Local::LocalBackend& repository, const json& call) {
  const auto request = Cloud::Wire::ToRequest(call.at("request"));
  repository.RunOnce(call.at("once").get<std::string>(), call.at("repositoryId").get<std::string>(),
                     *request);
  std::vector<Deed> deeds{ToDeed(*request)};
  AddChanges(*request, deeds);
  return {Cloud::Wire::FromAnswers(*request).dump(), std::move(deeds)};
}

json Search(Cloud::Local::LocalBackend& repository, const json& call) {
  return Cloud::Wire::FromAnswer(
      repository.Search(call.at("accountId").get<std::string>(), call.at("query").get<Cloud::Query>(),
                        call.at("fields").get<std::vector<Cloud::Field>>(),
                        Cloud::Wire::ToWhole<int>(call.at("limit")), call.at("after").get<std::string>()));
}

json Ask(Cloud::Local::LocalBackend& repository, const std::string& name, const json& call) {
  using Cloud::Wire::FromAnswer;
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

Answered Answer(Cloud::Local::LocalBackend& repository, const std::string& text) try {
  const auto document = JsonFromText(text);
  if (!document) throw std::invalid_argument("Damaged JSON, or too many levels of it");
  const auto& [name, call] = Cloud::Wire::OnlyMember(*document);
  if (name == "Run") return Run(repository, call);
  const json answer = Ask(repository, name, call);
  return {answer.dump(), {{name, call.value("accountId", ""), answer.at("status").get<int>()}}};
} catch (const std::exception& failure) {
  throw Cloud::Local::Refused{422, std::string("Not a call: ") + failure.what()};
}

}  // namespace Server
