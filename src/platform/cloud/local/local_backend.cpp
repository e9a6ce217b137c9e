/*
 * Carries out repository requests, searches, lists and stream transfers, each in one transaction
 * opened by Perform, which consults the test script before and after it. RunOnce signs the user
 * in, locks the repository unless the request only reads, looks for answers kept from an earlier
 * sending, and otherwise hands the request to a Runner. The Runner recurses through bulks with a
 * savepoint for each request it runs, so that a failed one can be undone alone. Searches and lists
 * share Read, which signs in and turns a refusal into a failed response.
 */
#include "platform/cloud/local/local_backend.h"

#include <algorithm>
#include <type_traits>

#include "platform/cloud/local/people.h"
#include "platform/cloud/local/search.h"
#include "platform/cloud/local/streams.h"
#include "platform/cloud/local/tree.h"
#include "platform/cloud/wire.h"
#include "platform/text/json_text.h"

namespace Cloud::Local {
namespace {

bool HasFailed(const RepoAPIFunction& request) { return request.GetResponse().status() >= 400; }

Response NotDone() { return Response(424, "Another request of the same bulk failed"); }

// What has failed by itself keeps its answer.
void AnswerUndone(const Requests::Bulk& bulk) {
  // Children that had succeeded lose their answers, because the rollback of the bulk undoes their
  // work. Nested bulks are searched as well, even below a child that failed.
  for (const auto& [name, child] : bulk.requests) {
    if (!HasFailed(*child)) child->SetResponse(NotDone());
    if (const auto* inner = std::get_if<Requests::Bulk>(&child->Data().what)) AnswerUndone(*inner);
  }
}

// Bytes, about.
std::size_t MemoryOf(const nlohmann::json& value) {
  // The object {"id": "ab"} comes to 32 for itself, 96 + 2 for the name and 32 + 2 for the value,
  // 164 in all.
  constexpr std::size_t kValue = 32, kName = 96;
  std::size_t memory = kValue;
  if (value.is_string()) memory += value.get_ref<const std::string&>().size();
  if (value.is_array())
    for (const auto& element : value) memory += MemoryOf(element);
  if (value.is_object())
    for (const auto& [name, member] : value.items()) memory += kName + name.size() + MemoryOf(member);
  return memory;
}

std::size_t MemoryOf(const Response& response) {
  constexpr std::size_t kResponse = 400;
  return kResponse + (response.status() == 200 ? MemoryOf(response.result()) : response.message().size());
}

// Requests inside one transaction, each with its children.
class Runner {
 public:
  Runner(Database& database, Tree& tree) : database_(database), tree_(tree) {}

  void Run(RepoAPIFunction& request) {
    // Nested requests reuse this name; SQL then means the latest savepoint of that name, which is
    // the innermost.
    Change(database_, "SAVEPOINT request");
    request.SetResponse(Answer(request));
    database_.Take(MemoryOf(request.GetResponse()));
    // ROLLBACK TO leaves the savepoint in place, so RELEASE has to follow in either case. The
    // answer is held in memory and survives the rollback.
    if (HasFailed(request)) Change(database_, "ROLLBACK TO request");
    Change(database_, "RELEASE request");
  }

 private:
  // Only Refused becomes the answer of this one request. TooCostly and Unavailable pass through
  // all the nested requests.
  Response Answer(const RepoAPIFunction& request) try {
    return std::visit(
        [&](const auto& what) {
          if constexpr (std::is_same_v<std::decay_t<decltype(what)>, Requests::Bulk>)
            return RunBulk(what);
          else
            return tree_.Do(what);
        },
        request.Data().what);
  } catch (const Refused& refused) {
    return Response(refused.status, refused.message);
  }

  Response RunBulk(const Requests::Bulk& bulk) {
    for (const auto& [name, child] : bulk.requests) {
      if (!IsRefusedByScript(*child, false)) {
        Run(*child);
        IsRefusedByScript(*child, true);
      }
      // In other modes a failed child keeps its failure and its siblings go on.
      if (bulk.mode != BulkMode::AllOrNothing || !HasFailed(*child)) continue;
      AnswerUndone(bulk);
      // With the child's failure as the bulk's own answer, Run rolls back to the bulk's savepoint.
      // That also undoes siblings whose own savepoints are already released.
      return child->GetResponse();
    }
    return Response(nlohmann::json());
  }

  // Asks the script about a child before it runs (done is false) and after. A refusal becomes the
  // child's answer; beforehand it also keeps the child from running.
  static bool IsRefusedByScript(RepoAPIFunction& child, bool done) {
    Testing::Exchange exchange = Describe(child);
    exchange.child = true;
    exchange.done = done;
    const auto refusal = Testing::Show(exchange);
    if (refusal) child.SetResponses(Response(refusal->status, refusal->message));
    return refusal.has_value();
  }

  Database& database_;
  Tree& tree_;
};

// A bulk has changed something when it succeeded and so did a request below it that does more than
// read. One failed write next to one good read changes nothing.
bool HasChanged(const RepoAPIFunction& request) {
  if (HasFailed(request)) return false;
  const auto* const bulk = std::get_if<Requests::Bulk>(&request.Data().what);
  if (!bulk) return !OnlyReads(request);
  return std::ranges::any_of(bulk->requests, [](const auto& child) { return HasChanged(*child.second); });
}

bool AnswerAgain(Database& database, const std::string& user, const std::string& once,
                 RepoAPIFunction& request) {
  Rows first(database, "SELECT answers FROM answered WHERE principal = ? AND once = ?", user, once);
  if (!first.Next()) return false;
  // A JSON exception while the stored answers are put into the request is taken to mean that the
  // text belonged to a different request.
  try {
    Wire::SetAnswers(JsonFromText(first.Text(0)).value_or(nullptr), request);
  } catch (const nlohmann::json::exception&) {
    throw Refused{409, "Another request has been sent under this text"};
  }
  return true;
}

void KeepAnswers(Database& database, const std::string& user, const std::string& once,
                 const RepoAPIFunction& request) {
  // In milliseconds, 86,400,000, like the times that Now gives. 250 expired answers take three
  // calls to clear: 100, 100 and 50.
  constexpr std::int64_t kDay = 24 * 60 * 60 * 1000;
  // Some at a time: nobody waits for all that somebody has left.
  Change(database,
         "DELETE FROM answered WHERE (principal, once) IN "
         "(SELECT principal, once FROM answered WHERE at < ? ORDER BY at LIMIT 100)",
         Now() - kDay);
  Change(database, "INSERT INTO answered VALUES (?, ?, ?, ?)", user, once, Now(),
         Wire::FromAnswers(request).dump());
}

}  // namespace

std::optional<Refused> LocalBackend::Perform(Testing::Exchange exchange, Storage::Purpose purpose,
                                             const std::function<void(Database&)>& work) {
  // A refusal here prevents the work altogether. At the second look the transaction is already
  // over, so a refusal changes only what the caller is told.
  if (const auto refusal = Testing::Show(exchange)) return Refused{refusal->status, refusal->message};
  if (auto refused = storage_->Transact(purpose, work, allowance_)) return refused;
  exchange.done = true;
  if (const auto refusal = Testing::Show(exchange)) return Refused{refusal->status, refusal->message};
  return std::nullopt;
}

void LocalBackend::RunOnce(const std::string& once, const std::string& repositoryId,
                           RepoAPIFunction& request) {
  const auto purpose = OnlyReads(request)     ? Storage::Purpose::Read
                       : OnlyRemoves(request) ? Storage::Purpose::Remove
                                              : Storage::Purpose::Write;
  const auto refused = Perform(Describe(request), purpose, [&](Database& database) {
    // Requests that are never reached keep this answer, such as those behind the failure in an
    // all-or-nothing bulk.
    request.SetResponses(NotDone());
    const std::string user = SignIn(database, token_);
    // The lock must come before the search for earlier answers: a twin sent at the same moment
    // waits here until the first is through, then finds its answers instead of doing the work
    // again.
    if (purpose != Storage::Purpose::Read) database.Lock(repositoryId);
    if (!once.empty() && AnswerAgain(database, user, once, request)) return;
    Tree tree(database, BeginAddress(domain_, token_), ViewRepository(database, user, repositoryId));
    Runner(database, tree).Run(request);
    // What has changed nothing may be done again. Nobody who only reads takes room on the disk.
    if (!once.empty() && HasChanged(request)) KeepAnswers(database, user, once, request);
  });
  if (refused) request.SetResponses(Response(refused->status, refused->message));
}

template <class Result, class Work>
TResponse<Result> LocalBackend::Read(const std::string& operation, const std::string& target, Work&& work) {
  Result result;
  const auto refused = Perform({operation, target}, Storage::Purpose::Read, [&](Database& database) {
    result = work(database, SignIn(database, token_));
  });
  return refused ? TResponse<Result>(refused->status, refused->message)
                 : TResponse<Result>(std::move(result));
}

TResponse<Hits> LocalBackend::Search(const std::string& accountId, const Query& query,
                                     const std::vector<Field>& fields, int limit, const std::string& after) {
  return Read<Hits>("QueryAndSelect", accountId, [&](Database& database, const std::string& user) {
    // Without an account the search covers all that the user may view. With one, ViewAccount
    // refuses before anything is searched if the account is unknown or closed to the user.
    const auto views =
        accountId.empty() ? ViewAll(database, user) : std::vector{ViewAccount(database, user, accountId)};
    // Qualified, since the plain name would find this class's own member. The same goes for Upload
    // below.
    return Local::Search(database, storage_->GetPages(), views, query, fields, limit, after);
  });
}

TResponse<SignedInUser> LocalBackend::GetSignedInUser() {
  return Read<SignedInUser>("GetSignedInUser", {}, DescribeSignedInUser);
}

TResponse<std::vector<Account>> LocalBackend::GetAccounts() {
  return Read<std::vector<Account>>("GetAccounts", {}, ListAccounts);
}

TResponse<std::vector<UserInfo>> LocalBackend::GetMembers(const std::string& accountId) {
  return Read<std::vector<UserInfo>>("GetMembers", accountId,
                                     [&](Database& database, const std::string& user) {
                                       return ListMembers(database, ViewAccount(database, user, accountId));
                                     });
}

TResponse<std::vector<UserInfo>> LocalBackend::GetUsers(const std::string& accountId,
                                                        const std::vector<std::string>& ids) {
  return Read<std::vector<UserInfo>>("GetUsers", accountId, [&](Database& database, const std::string& user) {
    return ListPrincipals(database, ViewAccount(database, user, accountId), ids);
  });
}

UploadResult LocalBackend::Upload(const std::string& address, const std::string& content,
                                  const std::stop_token& /*stop*/) {
  const std::string id = IdentifierIn(address);
  const auto refused = Perform({"Upload", address}, Storage::Purpose::Write, [&](Database& database) {
    Change(database, "PRAGMA cache_size=-1000");  // nobody reads here what it writes
    FindUpload(database, address);
    Local::Upload(id, content.size()).Add(database, 0, content);
  });
  if (refused) return {refused->status, refused->message, 0};
  // The second field carries the stream's identifier on success, but the reason on a refusal.
  return {200, id, static_cast<std::int64_t>(content.size())};
}

std::pair<int, std::string> LocalBackend::Download(const std::string& address) {
  const std::string id = IdentifierIn(address);
  std::string content;
  const auto refused = Perform({"Download", address}, Storage::Purpose::Read, [&](Database& database) {
    const auto size = static_cast<std::size_t>(FindStream(database, address).size);
    // Emptied first, so that a repeated run of the work cannot append to what an earlier one had
    // read.
    content.clear();
    // The loop goes on from the length reached, so ReadPart has to append something or throw for
    // it to end. A stream of size 0 skips the loop and gives empty content.
    content.reserve(size);
    while (content.size() < size) ReadPart(database, id, static_cast<std::int64_t>(content.size()), content);
  });
  if (refused) return {refused->status, refused->message};
  return {200, std::move(content)};
}

}  // namespace Cloud::Local
