#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/cloud/local/database.h"
#include "platform/cloud/local/pages.h"

namespace Cloud::Local {

std::int64_t Now();                       // milliseconds since 1970 UTC
std::string DateText(std::int64_t time);  // 2024-03-01T12:00:00.250Z
std::string RandomId();                   // 36 lower-case characters
std::string Sha256(std::string_view text);

// The database of a repository. Opens a handle at the first request and keeps one for each request in
// progress.
class Storage {
 public:
  using Purpose = Local::Purpose;

  explicit Storage(std::unique_ptr<Store> store) : store_(std::move(store)) {}
  explicit Storage(const std::string& folder);
  ~Storage() { DropIdle(); }

  // Makes what is missing.
  std::optional<Refused> Create();
  // Does the work in one transaction. Nothing when that is on disk; otherwise nothing was changed, unless the
  // connection broke at the very end. The work may be done again from its start, so it leaves no traces but
  // those that the next attempt replaces.
  std::optional<Refused> Transact(Purpose purpose, const std::function<void(Database&)>& work,
                                  Allowance* allowance = nullptr);
  bool HasOneWriter() const { return store_->HasOneWriter(); }
  Pages& GetPages() { return pages_; }

 private:
  std::optional<Refused> TryToTransact(Purpose purpose, const std::function<void(Database&)>& work,
                                       Allowance* allowance);
  void TransactOnce(Purpose purpose, const std::function<void(Database&)>& work, Allowance* allowance);
  std::unique_ptr<Database> Take();
  void Keep(std::unique_ptr<Database> database);
  void DropIdle();

  std::unique_ptr<Store> store_;
  Pages pages_;
  std::mutex mutex_;
  std::vector<std::unique_ptr<Database>> idle_;
};

}  // namespace Cloud::Local
