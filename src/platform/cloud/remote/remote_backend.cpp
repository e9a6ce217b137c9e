/*
 * Turns requests, searches and stream transfers into HTTP calls and the replies back into statuses
 * and results. Run and Ask take the same path: JSON to text, a post inside Perform, then parsing,
 * while a status other than 200 is passed on as it came. Run leaves the answers in the request and
 * its children through TakeAnswers; Ask returns one typed value. Upload and Download use stream
 * addresses, which PlaceStreams has pointed at this domain when the answers came in.
 */
#include "platform/cloud/remote/remote_backend.h"

#include <functional>
#include <optional>

#include "platform/cloud/remote/http_client.h"
#include "platform/cloud/wire.h"
#include "platform/text/json_text.h"
#include "platform/text/names.h"

using nlohmann::json;

namespace Cloud::Remote {
namespace {

// Shows the exchange to a test's script before and after.
Http::Reply Perform(Testing::Exchange exchange, const std::function<Http::Reply()>& send) {
  // A refusal here means that send is never called, so nothing leaves the machine.
  if (const auto refusal = Testing::Show(exchange)) return {refusal->status, refusal->message};
  Http::Reply reply = send();
  if (reply.status != 200) return reply;
  exchange.done = true;
  // The server has done its work by now. A refusal replaces the 200, so the caller sees a failure
  // although the effect stays, as when an answer is lost.
  if (const auto refusal = Testing::Show(exchange)) return {refusal->status, refusal->message};
  return reply;
}

constexpr const char* kNotUtf8 = "Text that is not UTF-8";
constexpr const char* kNoRepository = "What answers at this domain is no repository";

// Nothing for what is not UTF-8.
std::optional<std::string> ToText(const json& call) try {
  // By default dump throws type_error at invalid UTF-8. Caught here, it becomes 422; further out
  // it would end as 503, as if the server were at fault.
  return call.dump();
} catch (const json::type_error&) {
  return std::nullopt;
}

// The identifier in a stream's address is the server's; where it is, the client knows.
void PlaceStreams(RepoAPIFunction& request, const std::string& domain) {
  // With domain "D", the address "S?abc" becomes "D?abc". Without a "?" substr throws
  // std::out_of_range, which Run answers with 503.
  const auto locate = [&](const std::string& address) { return domain + address.substr(address.rfind('?')); };
  const auto& what = request.Data().what;
  const Response answer = request.GetResponse();
  if (std::holds_alternative<Requests::PostContent>(what) && answer.status() == 200)
    request.SetResponse(Response(json{{"address", locate(answer.result().at("address"))}}));
  // A 303 carries the address in its message, as result() would throw for it.
  if (std::holds_alternative<Requests::GetContent>(what) && answer.status() == 303)
    request.SetResponse(Response(303, locate(answer.message())));
  // The map is a copy but its pointers are shared, so the changes reach the caller's requests,
  // also in nested bulks.
  for (const auto& [name, child] : request.GetChildFunctions()) PlaceStreams(*child, domain);
}

}  // namespace

void TakeAnswers(std::string text, const std::string& domain, RepoAPIFunction& request) {
  // Answers must be set first: PlaceStreams calls GetResponse on the request and everything inside
  // it, which throws where there is none.
  Wire::SetAnswers(JsonFromText(std::move(text)).value(), request);
  PlaceStreams(request, domain);
}

// Whatever fails on the way ends as 503 for the whole tree, also over answers already set. The
// server may still have carried the request out.
void RemoteBackend::Run(const std::string& repositoryId, RepoAPIFunction& request) try {
  // The server does once what comes to it twice because an answer was lost.
  const std::string once = OnlyReads(request) ? std::string() : MakeRandomName("");
  // The value of "once" is part of the text before Http::Post gets it, so repeated sendings carry
  // the same one. Another Run makes a new one.
  const json call{{"repositoryId", repositoryId}, {"request", Wire::FromRequest(request)}, {"once", once}};
  const auto text = ToText({{"Run", call}});
  if (!text) return request.SetResponses(Response(422, kNotUtf8));
  Http::Reply reply = Perform(Describe(request), [&] { return Http::Post(domain_, token_, *text); });
  if (reply.status != 200) return request.SetResponses(Response(reply.status, reply.body));
  TakeAnswers(std::move(reply.body), domain_, request);
} catch (const std::exception&) {
  request.SetResponses(Response(503, kNoRepository));
}

// Sends no "once", unlike Run. As Http::Post may send a call again, only calls that change nothing
// belong here.
template <class Result>
TResponse<Result> RemoteBackend::Ask(const Testing::Exchange& exchange, const json& call) const try {
  const auto text = ToText(call);
  if (!text) return {422, kNotUtf8};
  Http::Reply reply = Perform(exchange, [&] { return Http::Post(domain_, token_, *text); });
  if (reply.status != 200) return {reply.status, reply.body};
  return Wire::ToAnswer<Result>(JsonFromText(std::move(reply.body)).value());
} catch (const std::exception&) {
  return {503, kNoRepository};
}

TResponse<Hits> RemoteBackend::Search(const std::string& accountId, const Query& query,
                                      const std::vector<Field>& fields, int limit, const std::string& after) {
  const json arguments{
      {"accountId", accountId}, {"query", query}, {"fields", fields}, {"limit", limit}, {"after", after}};
  // Test scripts see the name "QueryAndSelect", the server gets "Search"; the two are independent.
  return Ask<Hits>({"QueryAndSelect", accountId}, {{"Search", arguments}});
}

TResponse<SignedInUser> RemoteBackend::GetSignedInUser() {
  return Ask<SignedInUser>({"GetSignedInUser", {}}, {{"GetSignedInUser", json::object()}});
}

TResponse<std::vector<Account>> RemoteBackend::GetAccounts() {
  return Ask<std::vector<Account>>({"GetAccounts", {}}, {{"GetAccounts", json::object()}});
}

TResponse<std::vector<UserInfo>> RemoteBackend::GetMembers(const std::string& accountId) {
  return Ask<std::vector<UserInfo>>({"GetMembers", accountId}, {{"GetMembers", {{"accountId", accountId}}}});
}

TResponse<std::vector<UserInfo>> RemoteBackend::GetUsers(const std::string& accountId,
                                                         const std::vector<std::string>& ids) {
  return Ask<std::vector<UserInfo>>({"GetUsers", accountId},
                                    {{"GetUsers", {{"accountId", accountId}, {"ids", ids}}}});
}

UploadResult RemoteBackend::Upload(const std::string& address, const std::string& content,
                                   const std::stop_token& stop) {
  const Http::Reply reply = Perform({"Upload", address}, [&] { return Http::Put(address, content, stop); });
  if (reply.status != 200) return {reply.status, reply.body, 0};
  // For "D?abc" this returns "abc" and the byte count. Without a "?" npos + 1 is 0, so the whole
  // address is returned.
  return {200, address.substr(address.rfind('?') + 1), static_cast<std::int64_t>(content.size())};
}

// Nothing is caught here or in Upload, so what a test's script throws reaches the caller.
std::pair<int, std::string> RemoteBackend::Download(const std::string& address) {
  Http::Reply reply = Perform({"Download", address}, [&] { return Http::Get(address); });
  return {reply.status, std::move(reply.body)};
}

}  // namespace Cloud::Remote
