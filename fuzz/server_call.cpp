/*
 * Has a local backend answer a call made from the input, and checks the statuses. The account, its
 * owner and a token are made once, and the input gets the real identifiers in place of two
 * characters, as it couldn't know them. A call may also be refused by an exception, but only with
 * status 422 or 413.
 */
#include <cstdint>
#include <cstdlib>
#include <nlohmann/json.hpp>

#include "platform/cloud/local/administration.h"
#include "platform/files/files.h"
#include "server/answer.h"

namespace {

// A repository in memory, and somebody who may do everything in it.
struct Repository {
  Repository() {
    auto administration = Cloud::Local::Administration::Open(folder.Path().string()).value();
    account = administration.AddAccount("Account", "A").value();
    const std::string owner = administration.AddPrincipal(Cloud::UserType::User, "a", "b", "c").value();
    administration.SetMembership(account.accountId, owner, Cloud::Role::Owner);
    token = administration.IssueToken(owner, std::chrono::hours(1000)).value();
  }

  // Declared first, so the folder is there before the other members and is destroyed after them.
  const TemporaryFolder folder{"/dev/shm"};
  Cloud::UbaInfo account;
  std::string token;
};

void Replace(std::string& text, char placeholder, const std::string& value) {
  // Goes on behind the inserted value, so a placeholder within it is not replaced again. With "xy"
  // for "@", "a@b" becomes "axyb" and the search resumes at 3.
  for (std::size_t at = 0; (at = text.find(placeholder, at)) != text.npos; at += value.size())
    text.replace(at, 1, value);
}

// Parts may have parts of their own, so the check calls itself for each.
void CheckStatuses(const nlohmann::json& answer) {
  const int status = answer.at("status");
  if (status == 400 || status == 420 || status >= 500) std::abort();
  if (answer.contains("parts"))
    for (const auto& part : answer["parts"]) CheckStatuses(part);
}

}  // namespace

// "@" and "#" stand for the identifiers of the account and its repository.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const Repository repository;
  // One storage serves every run, while the backend is made anew for each.
  static const auto storage = std::make_shared<Cloud::Local::Storage>(repository.folder.Path().string());
  std::string call(reinterpret_cast<const char*>(data), size);
  Replace(call, '@', repository.account.accountId);
  Replace(call, '#', repository.account.repositoryId);
  Cloud::Local::LocalBackend backend({}, storage, repository.token);
  try {
    CheckStatuses(nlohmann::json::parse(Server::Call(std::move(call)).Answer(backend).text));
  } catch (const Cloud::Local::Refused& refused) {
    if (refused.status != 422 && refused.status != 413) std::abort();
  }
  return 0;
}
