/*
 * Turns the JSON text of a call into work on the repository, and the outcome into JSON and a list
 * of deeds for the log. The constructor parses the text and makes a tree of requests from "Run";
 * other calls stay a document until Answer looks up their name. Changes is settled before Answer,
 * so a caller can first wait for its turn to write. Text that can't be read as a call ends in
 * Refused.
 */
#include "server/answer.h"

#include "platform/cloud/wire.h"
#include "platform/text/json_text.h"

using Cloud::Local::Refused;
using nlohmann::json;

namespace Server {
namespace {

// Status and message come from the response, so the request must have run before.
Deed ToDeed(const Cloud::RepoAPIFunction& request) {
  auto [operation, target, child, done] = Cloud::Describe(request);
  constexpr std::size_t kLongest = 300;  // clients may ask for nodes by names of any length
  if (target.size() > kLongest) target = target.substr(0, kLongest) + "...";
  Deed deed{std::move(operation), std::move(target), 0};
  deed.End(request.GetResponse().status(), request.GetResponse().message());
  return deed;
}

// Only changes at the ends of the tree are told, not the groups around them. The request itself
// isn't added, as Run has already put it first.
void AddChanges(const Cloud::RepoAPIFunction& request, std::vector<Deed>& deeds) {
  for (const auto& [name, child] : request.GetChildFunctions()) {
    if (child->GetChildFunctions().empty() && !Cloud::OnlyReads(*child)) deeds.push_back(ToDeed(*child));
    AddChanges(*child, deeds);
  }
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
  // Read only here: Search reads its own, and the two calls after it need none.
  const auto account = call.at("accountId").get<std::string>();
  if (name == "GetMembers") return FromAnswer(repository.GetMembers(account));
  if (name == "GetUsers")
    return FromAnswer(repository.GetUsers(account, call.at("ids").get<std::vector<std::string>>()));
  throw std::invalid_argument("No such call: " + name);
}

// With those inside of it.
std::size_t CountRequests(const Cloud::RepoAPIFunction& request) {
  const auto* bulk = std::get_if<Cloud::Requests::Bulk>(&request.Data().what);
  // A group counts as well: one with three plain requests makes 4.
  std::size_t count = 1;
  if (bulk)
    for (const auto& [name, child] : bulk->requests) count += CountRequests(*child);
  return count;
}

// What goes wrong is the client's fault.
template <class Work>
auto Read(Work&& work) try {
  return work();
} catch (const std::exception& failure) {
  throw Refused{422, std::string("Not a call: ") + failure.what()};
}

json ToDocument(std::string text) {
  constexpr std::size_t kMostMemory = 64'000'000;
  // Measured before it is parsed, so that a short text with very many values is refused before it
  // takes up their memory.
  if (MeasureJson(text).memory > kMostMemory) throw Refused{413, "The call holds too many values"};
  auto document = JsonFromText(std::move(text));
  if (!document) throw std::invalid_argument("Damaged JSON, or too many levels of it");
  return *std::move(document);
}

}  // namespace

void Deed::End(int with, const std::string& message) {
  status = with;
  // This adds to the target, so a deed ends once: "a" with status 500 and "disk full" becomes "a:
  // disk full", while 404 leaves "a".
  if (status >= 500) target += (target.empty() ? "" : ": ") + message;
}

Call::Call(std::string text) {
  Read([&] {
    document_ = ToDocument(std::move(text));
    const auto& [name, call] = Cloud::Wire::OnlyMember(document_);
    if (name != "Run") return;
    repository_ = call.at("repositoryId").get<std::string>();
    once_ = call.at("once").get<std::string>();
    request_ = Cloud::Wire::ToRequest(call.at("request"));
    // The outermost request counts too, so a group of 10,000 plain ones is refused.
    constexpr std::size_t kMostRequests = 10'000;
    if (CountRequests(*request_) > kMostRequests)
      throw Refused{413, "A call has at most " + std::to_string(kMostRequests) + " requests"};
    if (!Cloud::OnlyReads(*request_)) changes_ = repository_;
    // Everything is read out by now, and Answer goes by request_ from here on; this frees the
    // parsed values.
    document_ = nullptr;
  });
}

Answered Call::Answer(Cloud::Local::LocalBackend& repository) const {
  return Read([&]() -> Answered {
    if (request_) return Run(repository);
    const auto& [name, call] = Cloud::Wire::OnlyMember(document_);
    const json answer = Ask(repository, name, call);
    return {answer.dump(), {{name, call.value("accountId", ""), answer.at("status").get<int>()}}};
  });
}

Answered Call::Run(Cloud::Local::LocalBackend& repository) const {
  repository.RunOnce(once_, repository_, *request_);
  std::vector<Deed> deeds{ToDeed(*request_)};
  AddChanges(*request_, deeds);
  return {Cloud::Wire::FromAnswers(*request_).dump(), std::move(deeds)};
}

}  // namespace Server
